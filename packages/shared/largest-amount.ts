/**
 * The most that one amount may be, in minor units: a million millions of rupees. Nobody has that much; who typed it has scanned a
 * barcode into the field, and a few such amounts would come to more than numbers hold exactly.
 */
export const LARGEST_AMOUNT = 99_999_999_999_999;
