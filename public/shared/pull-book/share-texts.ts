/** What the rows of a book, and the lines that were sold, have in common with others. */
const OF_ROWS = ['dt', 'st', 'res', 'sy', 'party', 'cust'];
const OF_LINES = ['c', 'n', 'revm', 'cogsm'];

type Row = Record<string, unknown> & { readonly sln?: readonly Row[] };

/**
 * Gives what makes rows that were read from JSON share their texts, also with those before. Else each would keep texts of its own for
 * its day, its customer and its goods: in five years four times as much as the goods themselves take up.
 */
export function textSharing(): (rows: readonly object[]) => void {
  const texts = new Map<string, string>();
  function share(row: Row, fields: readonly string[]): void {
    for (const field of fields) {
      const text = row[field];
      if (typeof text !== 'string') continue;
      const known = texts.get(text);
      if (known === undefined) texts.set(text, text);
      else row[field] = known;
    }
  }
  return (rows) => {
    for (const row of rows as readonly Row[]) {
      share(row, OF_ROWS);
      // Where a text is looked for the first time, a browser takes five times as long. Later, one tap would wait for the ids of all years.
      if (row.uid) row.uid = texts.get(String(row.uid)) ?? row.uid;
      for (const line of row.sln ?? []) share(line, OF_LINES);
    }
  };
}
