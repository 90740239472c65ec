const RUPEES = /^(-?)(?:rs\.?|pkr|₨)\s*/i;

/**
 * An amount as people and spreadsheets write it, without what isn't part of the number: "Rs. 1,250/-", "(500.00)" for what is
 * below zero, a dash for nothing. Rupees are only taken for the money of a business that keeps its books in them.
 */
export function writtenAmount(text: string, currency: string | undefined): string {
  const number = currency === 'PKR' ? text.replace(RUPEES, '$1').replace(/\s*\/-$/, '') : text;
  return number.replace(/^\(([\d.,]+)\)$/, '-$1').replace(/^[-–—]$/, '0');
}
