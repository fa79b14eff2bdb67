#!/bin/sh
# A file includes only from its own floor and from lower ones (the README's table of folders). Argument: src/.
cd "$1" && grep -r '^ *# *include "' . | awk -F'[/"]' '
    BEGIN {
        count = split("base img oslib platform drivers | devicedriver zent pictures process | link focus | camera |" \
                      " device core correction renderer display parameters virtual_device | api", floors, "|")
        for (i = 1; i <= count; i++) {
            split(floors[i], folders, " ")
            for (j in folders)
                floor[folders[j]] = i
        }
    }
    {
        included = substr($0, index($0, "\"") + 1)
        sub(/\/.*/, "", included)
        if (!($2 in floor) || !(included in floor) || floor[included] > floor[$2]) {
            print "goes up, or is on no floor: " $0
            failed = 1
        }
    }
    END { exit failed || NR == 0 }'
