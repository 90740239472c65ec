#!/bin/sh
# Copies all books while people work, into a folder that is named after the moment and holds what the data folder needs.
set -eu
umask 077
data=${ZARLEN_DATA:-/var/lib/zarlen}
copies=${ZARLEN_COPIES:-/var/backups/zarlen}
gap=$(realpath "$(dirname "$0")/number-gap.sql")
named='20??-??-??_??-??-??'

mkdir -p "$copies"
cd "$copies"
new=$(date +%Y-%m-%d_%H-%M-%S)
# The last copy, and in the lines below it how the files of each book were then.
last=$(head -n 1 states 2>/dev/null || true)
failed=
# So many kilobytes must be free for a book: as many as the largest has, and a gigabyte that is left to others.
needed=$(du -k "$data"/*.sqlite "$data"/businesses/*.sqlite 2>/dev/null | sort -n | tail -n 1 | cut -f 1)
needed=$((needed + 1000000))

# Makes that room, if need be in place of the oldest copies.
has_room() {
  while [ "$(df --output=avail . | tail -n 1)" -lt "$needed" ]; do
    oldest=$(ls -d $named 2>/dev/null | head -n 1)
    [ -n "$oldest" ] && [ "$oldest" != "$last" ] || return 1
    rm -r "$oldest"
  done
}

# Without the open transaction it would begin anew at each sale.
copy_open() {
  [ "$1" = people.sqlite ] && finish=.quit || finish=".read '$gap'"
  sqlite3 -cmd '.timeout 10000' "$data/$1" 'begin; select 1 from sqlite_schema limit 1' \
    ".backup 'unfinished/$1'" ".open 'unfinished/$1'" "$finish" >/dev/null
}

keep_last() { ln "$last/$1" "unfinished/$1" 2>/dev/null; }

copy() {
  state=$(stat --printf '%n %i %s %y ' "$data/$1" "$data/$1-wal" 2>/dev/null || true)
  # What nobody has written to since takes no further room.
  if grep -qsxF "$state" states && keep_last "$1" || { has_room && copy_open "$1"; }; then
    echo "$state" >>unfinished.states
    return
  fi
  miss "$1"
  keep_last "$1" || cp "$last/$1" "unfinished/$1" 2>/dev/null || true
}

# What the server keeps beside a book never changes, and may go at any moment.
copy_backup() {
  keep_last "$1" || { has_room && cp "$data/$1" "unfinished/$1"; } || [ ! -e "$data/$1" ] || miss "$1"
}

miss() {
  echo "$data/$1 could not be copied to $copies. There is too little room, or the file is damaged." >&2
  failed=yes
  rm -f "unfinished/$1"*
}

rm -rf unfinished
mkdir -p unfinished/businesses
echo "$new" >unfinished.states
cp "$data/server.key" unfinished
# First the people: of whoever signs up meanwhile, the copy may have the book alone, but never the name alone.
copy people.sqlite
for book in "$data"/businesses/*.sqlite; do
  [ ! -e "$book" ] || copy "businesses/${book##*/}"
  for backup in "${book%sqlite}"backup-*; do
    [ ! -e "$backup" ] || copy_backup "businesses/${backup##*/}"
  done
done
[ -e unfinished/people.sqlite ]
sync -f unfinished
mv -T unfinished "$new"
mv unfinished.states states

# The last eight stay, and the last one of each day for two weeks.
ls -d $named | sort -r | awk '
  { day = substr($0, 1, 10); ends_day = !(day in days); days[day]; count += ends_day }
  NR > 8 && !(ends_day && count <= 14)' | xargs -r rm -r

if [ "$(stat -c %d .)" = "$(stat -c %d "$data")" ]; then
  echo "The copies lie on the disk of the books. ZARLEN_COPIES in /etc/zarlen.conf can name a folder on another one."
fi
[ -z "$failed" ]
