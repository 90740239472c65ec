/** The fields of rows, and of sold lines, whose texts are the same in many others. */
const OF_ROWS = ['dt', 'st', 'res', 'sy', 'party', 'cust'];
const OF_LINES = ['c', 'n', 'revm', 'cogsm'];

type Row = Record<string, unknown> & { readonly sln?: readonly Row[] };

/**
 * Gives a function that makes rows from JSON share equal texts, also with earlier rows. Otherwise each would keep its own texts
 * for its day, customer and goods: after five years, four times as much memory as the goods themselves take.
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
      // The first lookup of a text takes a browser five times as long. Later, a tap would have to wait for the ids of all years.
      if (row.uid) row.uid = texts.get(String(row.uid)) ?? row.uid;
      for (const line of row.sln ?? []) share(line, OF_LINES);
    }
  };
}
