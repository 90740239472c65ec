/*
 * Prepares the taking back or correcting of something posted. Each operation hands `reversal` a
 * kind, a path and a way to read its rows, and the preparer it gets finds which row is meant. The
 * result is a draft alone, which points to the source by id and name. `posted` and `postedSale`
 * give the rows the codes by which people name them, and the returns of goods use both as well.
 */
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { receiptNumberIn } from '../../../public/shared/receipt-number.ts';
import { JOURNAL } from '../accounts/journal-list.ts';
import { PURCHASES } from '../purchases/purchases.ts';
import { SALES } from '../sales/sales.ts';
import { ADJUSTMENTS } from '../stock/stock-adjustments.ts';
import { TRANSFERS } from '../stock/stock-transfers.ts';
import type { Named } from './names.ts';
import { codesOf, wordsFor } from './payments.ts';
import type { Kind, Preparation, Preparer } from './preparation.ts';

/** What was posted, and is taken back or put right as a whole. */
export const REVERSALS = {
  'sale.reverse': reversal('Sale', '/sales/-/reverse', (call, asked) =>
    SALES.rows(call, { ...asked, status: 'posted' }).map(postedSale),
  ),
  'purchase.reverse': reversal('Purchase', '/purchases/-/reverse', (call, asked) =>
    PURCHASES.rows(call, { ...asked, status: 'posted' }).map(({ id, bill_no, purchase_date, total, supplier_name }) =>
      posted(id, bill_no, purchase_date, total, supplier_name),
    ),
  ),
  'inventory.reverse': reversal(
    'Stock adjustment',
    '/stock-adjustments/-/reverse',
    (call, asked) =>
      ADJUSTMENTS.rows(call, asked)
        .filter(({ status }) => status !== 'void')
        .map(({ id, adjustment_no, date, reason }) => posted(id, adjustment_no, date, reason)),
    { source_kind: 'adjustment' },
  ),
  'inventory.transferreverse': reversal(
    'Stock transfer',
    '/stock-transfers/-/reverse',
    (call, asked) =>
      TRANSFERS.rows(call, asked)
        .filter(({ status, reverses_id }) => status === 'posted' && !reverses_id)
        .map(({ id, transfer_no, transfer_date, reason }) => posted(id, transfer_no, transfer_date, reason)),
    { source_kind: 'transfer' },
  ),
  'bank.reverse': reversal('Bank movement', '/cashbook/-/reverse', (call, asked) => entries(call, asked, 'cashbook')),
  'journal.reverse': reversal('Journal entry', '/journal/-/reverse', (call, asked) => entries(call, asked, 'manual')),
  'journal.correct': reversal('Journal entry', '/journal/-/correct', (call, asked) => entries(call, asked, 'manual'), {
    action: 'correct',
  }),
} satisfies Partial<Record<Operation, Preparer>>;

type Call = Preparation['call'];
interface Asked {
  readonly q?: string;
  readonly limit: number;
}

/**
 * The limit of one query. `namedOrLatest` makes two, so a reference can bring up to twice as many
 * rows.
 */
export const LATEST = 20;

/** Whoever names none, or writes its number wrongly, has one of the latest in mind. */
export function namedOrLatest<Row extends { readonly id: unknown }>(
  said: string | null | undefined,
  rowsOf: (asked: Asked) => readonly Row[],
): readonly Row[] {
  // Without a reference no search is made, and the latest alone are offered.
  const named = said ? rowsOf({ q: said, limit: LATEST }) : [];
  // Rows found by name come first and aren't repeated: 7 found, and 9, 8, 7 as the latest, gives
  // 7, 9, 8.
  const latest = rowsOf({ limit: LATEST }).filter(({ id }) => !named.some((one) => one.id === id));
  return [...named, ...latest];
}

function reversal(
  kind: Kind,
  path: string,
  rowsOf: (call: Call, asked: Asked) => readonly Named[],
  terms: object = {},
): Preparer {
  return {
    request: () => ['POST', path],
    prepare(preparation) {
      const { call, command } = preparation;
      const said = command.reference;
      const rows = namedOrLatest(said, (asked) => rowsOf(call, asked));
      // The words are fitted to the rows at hand, so the rows have to be read first.
      const found = preparation.find({ key: 'entity', kind, said: said && wordsFor(said, rows), rows });
      if (!found) return undefined;
      // The usual action; `journal.correct` replaces it through `terms`.
      const source = { source_id: found.id, source_reference: found.name, action: 'reverse' as const };
      // The date is today's, whatever date the command bears. `terms` must be spread last, or its
      // `action` would be lost.
      return { draft: { ...source, date: call.today, currency: call.tenant.currency, ...terms } };
    },
  };
}

/**
 * Facts that are null or empty drop out of the second line, so a missing name leaves no stray dot
 * between the others.
 */
export const posted = (id: unknown, number: unknown, ...facts: readonly unknown[]): Named => ({
  id: String(id),
  name: String(number),
  secondary: facts.filter(Boolean).join(' · '),
  codes: codesOf(String(number)),
});

/** The customer's paper may bear the number of a till, and people name the sale by that. */
export function postedSale({ id, invoice_no, notes, sale_date, total, customer_name }: SaleRow): Named {
  // The till's number is read out of the notes; where there is none, it is missing from both the
  // facts and the codes.
  const receipt = receiptNumberIn(notes);
  const sale = posted(id, invoice_no, receipt, sale_date, total, customer_name);
  // These codes replace those from `posted`, which know the invoice number alone.
  return { ...sale, codes: [invoice_no, receipt].flatMap((number) => (number ? codesOf(String(number)) : [])) };
}

type SaleRow = ReturnType<typeof SALES.rows>[number];

/** Entries that nobody has taken back yet. */
function entries(call: Call, asked: Asked, source_type: string): readonly Named[] {
  // An entry counts as taken back once a reversal names its id as the source. This asks the book
  // once for each row.
  const isLeft = (id: unknown) =>
    !call.book.get("SELECT 1 FROM journal_entries WHERE source_type = 'reversal' AND source_id = ?", [String(id)]);
  // The sifting comes after the limit, so fewer rows may remain than were asked for. Entries other
  // than manual ones must be their own source, which leaves out those that belong to another
  // record.
  return JOURNAL.rows(call, { ...asked, source_type })
    .filter(({ id, source_id }) => isLeft(id) && (source_type === 'manual' || source_id === id))
    .map(({ id, reference, date, total, memo }) => posted(id, reference, date, total, memo));
}
