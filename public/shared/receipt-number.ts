import type { SqlStatements } from '../../packages/database/sqlite-like.ts';

/**
 * A till sells without a connection, so it numbers its receipts itself, and the server numbers the sale anew
 * (`server/ledger/document-numbers.ts`). The notes of the sale keep the till's number, so that the sale is found by the number on the
 * customer's paper.
 */
export const receiptNote = (number: string): string => `Receipt ${number}`;

/** Undefined for a sale that wasn't made at a till, also where a person has noted "Receipt attached". */
export const receiptNumberIn = (notes: unknown): string | undefined =>
  typeof notes === 'string' ? /^Receipt ([A-Z]{1,8}-\d{1,16})$/.exec(notes)?.[1] : undefined;

/** The number by which people know a sale: the one on the customer's paper, or else the ledger's. The search knows both. */
export const calledSale = (number: string, notes: unknown): string => receiptNumberIn(notes) ?? number;

/** What a note says of a sale, such as that it was taken back, by the number on the customer's paper. */
export const byReceipt = (note: unknown, number: unknown, receipt: string | undefined): string | null =>
  note == null ? null : receipt ? String(note).replace(String(number), receipt) : String(note);

/**
 * What the numbers of a till begin with: INV at the first one of a business, INVB at the second, INVAA at the 27th. Each counts for
 * itself, so no two papers have one number, whether the tills are connected or not.
 */
export function seriesOf(prefix: string, till: number): string {
  let letters = '';
  for (let left = till > 1 ? till : 0; left > 0; left = Math.floor((left - 1) / 26)) {
    letters = String.fromCharCode(65 + ((left - 1) % 26)) + letters;
  }
  return prefix + letters;
}

/** The server's own numbers have six digits at least. A till that comes to as many puts a zero before them: INV-0100000. */
export const tillNumber = (series: string, count: number): string => `${series}-${count < 100_000 ? '' : 0}${count}`;

/** A till that must sell before the server has told its series counts in one of four letters, which nobody else has: INVQXKD-1043. */
export const unknownTill = (random: { fraction(): number }): number =>
  FOUR_LETTERS + Math.floor(random.fraction() * 26 ** 4);

const FOUR_LETTERS = 26 + 26 ** 2 + 26 ** 3 + 1;

/**
 * Which till of the business this device is, by the numbers that it has given; 0 when neither the server nor a paper says so. One that
 * earlier releases have numbered is of the first series.
 */
export const tillIn = ({ till, inv }: Readonly<Record<string, unknown>>): number => Number(till) || (inv ? 1 : 0);

/** The highest number of a series that a till has given in the latest sales of a book; 0 where there is none. */
export function lastReceiptIn(db: SqlStatements, series: string, latest: number): number {
  const start = receiptNote(`${series}-`);
  const last = db.get(
    `SELECT MAX(CAST(substr(notes, ?2) AS INTEGER)) AS number
     FROM (SELECT notes FROM sales ORDER BY rowid DESC LIMIT ?3)
     WHERE notes GLOB ?1 || '[0-9]*' AND substr(notes, ?2) NOT GLOB '*[^0-9]*' AND length(notes) < ?2 + 15`,
    [start, start.length + 1, latest],
  );
  return Number(last?.number ?? 0);
}
