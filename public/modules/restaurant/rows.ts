import { isDigits } from '../../../packages/shared/exact-text.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import {
  type FieldTable,
  isBoolean,
  isCount,
  isCurrencyCode,
  isFilledText,
  isText,
  listOf,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { afterTable, isOrderStatus, isTakenBack, type OrderStatus } from '../../shared/restaurant-orders.ts';

/** How the pages of a restaurant read the server's answers. */

const UNAVAILABLE = 'Restaurant data is unavailable.';
const NO_RECORDS = 'Restaurant records unavailable.';
const NO_TERMS = 'Saved restaurant terms unavailable.';
const NO_AMOUNTS = 'Restaurant amounts are unavailable.';

const rowsOf = <Table extends FieldTable>(table: Table) =>
  listOf(
    recordOf({ id: must(isDocumentId, NO_RECORDS), version: must(isCount, NO_RECORDS), ...table }, NO_RECORDS),
    UNAVAILABLE,
  );
const name = must(isFilledText, NO_RECORDS);
const active = must(isBoolean, NO_RECORDS);
const minor = must(isDigits, NO_AMOUNTS);
const currency = must(isCurrencyCode, NO_AMOUNTS);
const text = optional(must(isText, NO_TERMS));

export const readTables = rowsOf({ name, active, seats: must(isCount, NO_RECORDS), order_id: text });
export type DiningTable = ReturnType<typeof readTables>[number];

/** A server of an earlier release doesn't tell what is zero-rated, nor how much of it can still be ordered. */
export const readMenu = rowsOf({
  name,
  active,
  unit_minor: minor,
  currency,
  is_taxable: optional(active),
  left: optional(must(isText, NO_RECORDS)),
});
export type MenuItem = ReturnType<typeof readMenu>[number];

const dish = recordOf({ name, quantity: name, preparation_note: text }, NO_RECORDS);

/** Copies that a device kept from an earlier release lack the dishes, and what became of the sale. */
export const readOrders = rowsOf({
  title: name,
  status: must(isOrderStatus, NO_RECORDS),
  billing_status: text,
  table_name: text,
  created_at: text,
  terms: optional(listOf(dish, NO_RECORDS)),
});
export type OrderRow = ReturnType<typeof readOrders>[number];

const term = recordOf(
  {
    name: must(isFilledText, NO_TERMS),
    quantity: must(isFilledText, NO_TERMS),
    unit_minor: minor,
    preparation_note: text,
    is_taxable: (value) => value !== false,
  },
  NO_TERMS,
);

const settlement = recordOf(
  {
    sale_id: optional(must(isDocumentId, NO_TERMS)),
    invoice_no: must(isFilledText, NO_TERMS),
    status: must(isFilledText, NO_TERMS),
    payment_method: must(isFilledText, NO_TERMS),
    total_minor: minor,
    change_minor: minor,
  },
  NO_TERMS,
);

const round = recordOf({ id: must(isDocumentId, NO_TERMS), title: must(isText, NO_TERMS) }, NO_TERMS);

export const readOrder = recordOf(
  {
    id: must(isDocumentId, NO_TERMS),
    version: must(isCount, NO_TERMS),
    title: must(isText, NO_TERMS),
    status: must(isOrderStatus, NO_TERMS),
    status_reason: text,
    table_id: text,
    table: optional(recordOf({ name: must(isText, NO_TERMS) }, NO_TERMS)),
    currency,
    net_minor: minor,
    terms: listOf(term, NO_TERMS),
    /** What the same guests have ordered besides, and not paid yet. */
    also_open: (answer) => listOf(must(isText, NO_TERMS), NO_TERMS)(answer ?? []),
    /** The same orders, for whoever wants to see them. */
    rounds: (answer) => listOf(round, NO_TERMS)(answer ?? []),
    settlement: optional(settlement),
  },
  NO_TERMS,
);
export type Order = ReturnType<typeof readOrder>;

const STATES: Readonly<Record<OrderStatus, readonly [word: string, tone: BadgeTone]>> = {
  open: ['Open', 'plain'],
  sent: ['Sent to kitchen', 'info'],
  preparing: ['In preparation', 'warn'],
  ready: ['Ready to serve', 'ok'],
  served: ['Served', 'info'],
  settled: ['Paid', 'ok'],
  cancelled: ['Cancelled', 'plain'],
};

export const stateWord = (status: OrderStatus) => STATES[status][0];

/** `saleStatus`: that of the sale as which the order was paid. */
export function stateBadge(status: OrderStatus, saleStatus?: string | null): TrustedMarkup {
  const [word, tone] = isTakenBack(status, saleStatus) ? (['Reversed', 'warn'] as const) : STATES[status];
  return badge(word, tone);
}

/** Where the guests sit: a name of the business's own. */
export const seatOf = (table: string | null | undefined): string | TrustedMarkup => table || inMarkup('Takeaway');

/** Most orders are called as their table, further ones of the same guests with their round. */
export const namesTable = (title: string, table: string | null | undefined): boolean =>
  afterTable(title, table) !== undefined;

/** Markup that names an order and where its guests sit. */
export const whereOf = (title: string, table: string | null | undefined): string =>
  namesTable(title, table) ? html`${ownText(title)}` : html`${ownText(title)} · ${ownText(seatOf(table))}`;
