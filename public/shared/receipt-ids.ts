/**
 * A sale may be paid from several accounts, with a receipt for each. The first has the payment's own id, the others have
 * ids formed from it, so that device and server give the same receipts the same ids however often the sale is sent.
 */

/** The text whose SHA-256 digest makes the id of a further receipt; the first of these has the number 1. */
export const receiptSeed = (paymentId: string, at: number): string => `${paymentId}:split-payment:${at}`;

/** The id in a digest of 64 lower-case hexadecimal digits. */
export const receiptIdOf = (digest: string): string =>
  [
    digest.slice(0, 8),
    digest.slice(8, 12),
    `7${digest.slice(13, 16)}`,
    `8${digest.slice(17, 20)}`,
    digest.slice(20, 32),
  ].join('-');
