/**
 * A till sells without a connection, so it numbers its receipts itself, and the server numbers the sale anew. The notes of the
 * sale keep the till's number: they go wherever the sale goes, and whoever holds the customer's paper finds the sale by it.
 */
export const receiptNote = (number: string): string => `Receipt ${number}`;

/** Undefined for a sale that wasn't made at a till, also where a person has noted "Receipt attached". */
export const receiptNumberIn = (notes: unknown): string | undefined =>
  typeof notes === 'string' ? /^Receipt ([A-Z]{1,8}-\d{1,16})$/.exec(notes)?.[1] : undefined;

/** What people call a sale: by the number on the customer's paper, with that of the ledger beside it where it is another. */
export const calledSale = (number: string, notes: unknown): string => {
  const paper = receiptNumberIn(notes);
  return paper && paper !== number ? `${paper} · ${number}` : number;
};
