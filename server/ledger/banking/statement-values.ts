/** How banks write days and amounts. Nothing is guessed: what doesn't fit the chosen layout is no value. */

import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import type { DATE_FORMATS } from '../../../public/shared/statement-dates.ts';

const MONTHS = 'janfebmaraprmayjunjulaugsepoctnovdec';

/** Reads days of one layout, whatever time stands behind them. Many banks leave out zeros and the century. */
export function dayReader(format: (typeof DATE_FORMATS)[number]): (text: string) => string | undefined {
  const layout = format
    .replace(/[./-]/g, '\\$&')
    .replace('YYYY', format.startsWith('YYYY') ? '(?<year>\\d{4})' : '(?<year>\\d{4}|\\d\\d)')
    .replace('MMM', '(?<name>[A-Za-z]{3,9})')
    .replace('MM', format === 'YYYYMMDD' ? '(?<month>\\d\\d)' : '(?<month>\\d\\d?)')
    .replace('DD', format === 'YYYYMMDD' ? '(?<day>\\d\\d)' : '(?<day>\\d\\d?)');
  const pattern = new RegExp(`^${layout}(?:[T ,]+\\d\\d?[:.]\\d\\d.*)?$`);
  return (text) => {
    const { year = '', name, month = '', day = '' } = pattern.exec(text)?.groups ?? {};
    const at = name ? MONTHS.indexOf(name.slice(0, 3).toLowerCase()) : 0;
    const number = name ? String(at % 3 === 0 ? at / 3 + 1 : 0) : month;
    const found = `${year.padStart(4, '20')}-${number.padStart(2, '0')}-${day.padStart(2, '0')}`;
    return isCalendarDay(found) ? found : undefined;
  };
}

const SIGNED = /^([+-]?)(?:[A-Z]{2,3}\.?|[₨₹$€£])?([+-]?)([\d.,]+)([+-]?)(CR|DR)?\.?$/i;
const MAX_DIGITS = 15;

/**
 * Reads amounts as minor units: "Rs. 1,250.50", "1.250,50-", "(1,250.50)", "12,34,567.00 Dr". An amount with the other
 * separator, or with more decimals than the currency, is none.
 */
export function amountReader(decimal: '.' | ',', decimals: number): (text: string) => number | undefined {
  const group = decimal === '.' ? ',' : '\\.';
  const figure = new RegExp(`^(\\d*|\\d{1,3}(?:${group}\\d{2,3})*${group}\\d{3})(?:\\${decimal}(\\d*))?$`);
  return (text) => {
    const plain = text.replace(/[\s'’]/g, '').replace(/[−–]/g, '-');
    const inner = /^\((.*)\)$/.exec(plain)?.[1];
    const [, before, behind, digits = '', after, side] = SIGNED.exec(inner ?? plain) ?? [];
    const [, whole = '', fraction = ''] = figure.exec(digits) ?? [];
    const minor = whole.replace(/\D/g, '') + fraction.slice(0, decimals).padEnd(decimals, '0');
    if (!(whole || fraction) || /[1-9]/.test(fraction.slice(decimals)) || minor.length > MAX_DIGITS) return undefined;
    const isOut = inner !== undefined || [before, behind, after].includes('-') || side?.toUpperCase() === 'DR';
    return isOut ? 0 - Number(minor) : Number(minor);
  };
}
