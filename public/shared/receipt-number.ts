import type { SqlStatements } from '../../packages/database/sqlite-like.ts';

/**
 * A till sells without a connection, so it numbers its receipts itself, and the server numbers the sale anew. The notes of the
 * sale keep the till's number, so that the sale is found by the number on the customer's paper.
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

const START = receiptNote('INV-');

/**
 * The highest number that a till has given in the latest sales of a book; 0 where there is none. Numbers rise, and to read the sales
 * of all years takes long.
 */
export const lastReceiptIn = (db: SqlStatements, latest: number): number =>
  Number(
    db.get(
      `SELECT MAX(CAST(substr(notes, ${START.length + 1}) AS INTEGER)) AS number
       FROM (SELECT notes FROM sales ORDER BY rowid DESC LIMIT ${latest})
       WHERE notes GLOB '${START}[0-9]*' AND substr(notes, ${START.length + 1}) NOT GLOB '*[^0-9]*' AND length(notes) < 28`,
    )?.number ?? 0,
  );
