import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import { orderState } from '../../shared/order-states.ts';
import {
  dayOr,
  type Fields,
  isIdentityText,
  isList,
  isPresent,
  must,
  optional,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { type PaperAmounts, paperAmounts } from './paper-source.ts';

/** The record on the screen. Its paper is made of what the server has now, and only while it is still the same one. */
export interface DocumentSelection {
  readonly id: string;
  /** The number that people know it by. */
  readonly reference: string;
  readonly currency: string;
}

const MOST_LINES = 500;

export const documentDay = dayOr('Document date is unavailable');

export const amountsOf = (currency: string, date: string): PaperAmounts =>
  paperAmounts(currency, date, 'Document amount cannot be negative');

/** The record, once it is the one that was selected. */
export function selectedSource(record: unknown, numberField: string, selection: DocumentSelection): Fields {
  if (!isRecord(record) || Object.keys(record).length === 0) refuse('Document source is unavailable');
  const changed = () => refuse('Selected document identity or currency has changed');
  if (!isUuid(record.id) || record.id !== selection.id) changed();
  const number = must(isIdentityText, 'Public document number is unavailable')(record[numberField]);
  if (number !== selection.reference || record.currency !== selection.currency) changed();
  must(isIdentityText, 'Document currency is unavailable')(record.currency);
  return record;
}

export function partyOf(record: Fields, nameField: 'customer_name' | 'supplier_name'): string {
  const { party_id: id, party_name: name } = record;
  if (!isPresent(id)) return say('Walk-in customer');
  must(isUuid, 'Document party identity is unavailable')(id);
  return must(isIdentityText, 'Document party name is unavailable')(name ?? record[nameField]);
}

/** What all orders say of themselves. `about` follows the sentence that tells what the paper is. */
export function readOrderTerms(order: Fields): { date: string; about: string } {
  if (!orderState(order.status)) refuse('Order status is unavailable');
  const date = documentDay(order.order_date);
  const expected = optional(documentDay)(order.expected_date);
  const notes = order.notes === '' ? null : optional(must(isIdentityText, 'Order notes is unavailable'))(order.notes);
  const said = [
    say(['Status: {status}.', { status: say(String(order.status)) }]),
    expected && say(['Expected date: {date}.', { date: expected }]),
    notes && say(['Notes: {notes}', { notes }]),
  ];
  return { date, about: said.filter(Boolean).join(' ') };
}

/** No line is read before all are known to be lines. */
export function readOrderLines<Line>(items: unknown, read: (line: Fields) => Line): Line[] {
  if (!isList(items) || items.length === 0 || items.length > MOST_LINES) refuse('Document lines are unavailable');
  const lines = readRows(
    items,
    (line, isNew): Fields =>
      isRecord(line) && isUuid(line.id) && isNew(line.id) ? line : refuse('Document line identity is unavailable'),
    'items',
  );
  return readRows(lines, read, 'items');
}

export function productOf({ product_id: id, product_name: name }: Fields): string {
  must(isUuid, 'Order product identity is unavailable')(id);
  return must(isIdentityText, 'Product name is unavailable')(name);
}
