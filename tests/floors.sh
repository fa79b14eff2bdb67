#!/bin/sh
# A file includes from its own folder and from lower floors only (the README's table of folders), so that each can be
# understood without its neighbours. Those of the lowest floor know each other. Argument: src/.
cd "$1" && grep -r '^ *# *include "' . | awk -F'[/"]' '
    BEGIN {
        count = split("base img oslib platform drivers | devicedriver zent pictures process | link focus renderer |" \
                      " camera display | correction virtual_device | device | core parameters | api", floors, "|")
        for (i = 1; i <= count; i++) {
            split(floors[i], folders, " ")
            for (j in folders)
                floor[folders[j]] = i
        }
    }
    {
        included = substr($0, index($0, "\"") + 1)
        sub(/\/.*/, "", included)
        known = $2 in floor && included in floor
        nextDoor = floor[included] == floor[$2] && included != $2 && floor[$2] > 1
        if (!known || nextDoor || floor[included] > floor[$2]) {
            print "goes up or next door, or is on no floor: " $0
            failed = 1
        }
    }
    END { exit failed || NR == 0 }'
