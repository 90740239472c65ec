/** How people write the money of a country, beside its code. */
const SIGNS: Readonly<Record<string, string>> = { PKR: 'rs\\.?|₨|روپے', GBP: '£', USD: '\\$', EUR: '€' };

/**
 * An amount as people and spreadsheets write it, without what isn't part of the number: "Rs. 1,250/-", "(500.00)" for what is
 * below zero, a dash for nothing. Only the money of the business is taken: rupees are no pounds.
 */
export function writtenAmount(text: string, currency = ''): string {
  const sign = [SIGNS[currency], currency].filter(Boolean).join('|') || '(?!)';
  const number = text
    .replace(/\s*\/[-=]$/, '')
    .replace(new RegExp(`^(-?)(?:${sign})\\s*`, 'i'), '$1')
    .replace(new RegExp(`(?<=\\d)\\s*(?:${sign})$`, 'i'), '');
  return number.replace(/^\(([\d.,]+)\)$/, '-$1').replace(/^[-–—]$/, '0');
}
