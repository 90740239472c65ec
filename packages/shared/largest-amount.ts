/**
 * The most that one amount may be, in minor units: a million millions of rupees. Nobody has that much; who typed it has scanned a
 * barcode into the field, and a few such amounts would come to more than numbers hold exactly.
 */
export const LARGEST_AMOUNT = 99_999_999_999_999;

/** The same for what is typed: a barcode has as many digits in a currency without decimals. */
export const largestTyped = (decimals: number): number => Math.min(LARGEST_AMOUNT, 10 ** (12 + decimals) - 1);
