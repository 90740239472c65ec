import { MORE_HAS_LEFT, type Replaced, replacedIn } from '../../packages/database/posting/instead.ts';
import { readPayload } from '../../packages/database/posting/read-payload.ts';
import { localStockOnHandScaled } from '../../packages/database/posting/stock-on-hand.ts';
import type { SqlValue } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { decodeHlc } from '../../packages/shared/hlc.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { ENTERED_RIGHTLY } from '../../public/shared/reversible-entries.ts';
import { checkAccess } from '../business/access.ts';
import { mayCorrect } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { needPermission } from '../business/roles.ts';
import { id, list, optional, record } from '../http/read.ts';
import { Refusal, refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { openDayFrom } from './accounts/periods.ts';
import { reversalDay } from './accounts/reversal-day.ts';
import { keepDetails, readDetails } from './document-details.ts';
import { findDocument, type Posted } from './documents.ts';
import type { LedgerCall } from './feed.ts';
import { applyPart } from './money/payments.ts';
import { findPayable } from './money/settlements.ts';
import { findOwn } from './own-documents.ts';
import type { PurchasePapers } from './purchases/purchases.ts';
import { reverseTrade } from './reversals.ts';
import { keepingCounts } from './stock/counted-since.ts';
import { postLateCosts } from './stock/late-costs.ts';
import { leavePlace } from './stock/settling.ts';
import { isOwnChange, reverseStockAdjustment } from './stock/stock-adjustments.ts';
import { noteReplaced, tellMoment } from './stock/timeline.ts';

/** How a sale or a purchase names the one in whose place it is entered. */
export const replacement = {
  replaces: optional(id),
  /** The money that came with that one and is stated anew. */
  replaced_payments: optional(list(record({ id }), { max: 100 })),
};

export const replacedBy = (body: { readonly replaces: string | undefined }) => replacedIn(readPayload(body));

/** Whoever may not take a document back by themselves asks for it, and for this, too. */
export const mayReplace = ({ role, body }: Pick<Call, 'role'> & { readonly body: { replaces: string | undefined } }) =>
  body.replaces === undefined || mayCorrect(role);

type Trade = 'sale' | 'purchase';
type Kind = Trade | 'stock_adjustment';

interface Right {
  readonly id: string;
  readonly day: string | null | undefined;
  readonly partyId?: string | null | undefined;
  readonly replaces: Replaced;
}

/** A document that may be the wrong one, whatever its kind. */
interface Found {
  readonly number: string;
  readonly status: unknown;
  readonly day: string;
  readonly partyId: SqlValue | undefined;
  /** When it was written down, in milliseconds. */
  readonly entered: number;
}

function find(call: LedgerCall, kind: Kind, id: string | null | undefined): Found | undefined {
  if (kind === 'stock_adjustment') {
    const own = id ? findOwn(call, kind, id) : undefined;
    return own && { ...own, day: own.date, entered: Date.parse(own.createdAt) };
  }
  const row = findDocument(call, kind, id);
  return (
    row && {
      number: String(row.invoice_no ?? row.bill_no),
      status: row.status,
      day: String(row.sale_date ?? row.purchase_date),
      partyId: row.customer_id ?? row.supplier_id,
      entered: decodeHlc(String(row.hlc))?.physical ?? 0,
    }
  );
}

/**
 * Posts a sale, a purchase or a change of the stock in the place of one that was entered wrongly, which is taken back: that one never
 * happened, and this one did when it was thought to have. What was paid since for the wrong one pays for this.
 */
export function postInstead(call: LedgerCall, kind: Kind, right: Right, post: () => Posted): Posted {
  const { id, replaces } = right;
  const wrong = find(call, kind, replaces.id);
  if (find(call, kind, id)) return post();
  if (!wrong) refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind.replaceAll('_', ' ')] }]);
  const { number } = wrong;
  const present = rightNumber(call, kind, replaces.id);
  if (present) refuse(409, 'DOCUMENT_VOID', [ENTERED_RIGHTLY, { number: present }]);
  if (wrong.status === 'void') refuse(409, 'DOCUMENT_VOID', ['{number} was taken back.', { number }]);
  if (!(kind === 'stock_adjustment' ? isOwnChange(call, replaces.id) : standsAlone(call, kind, replaces.id))) {
    refuse(409, 'DOCUMENT_IN_USE', [
      '{number} belongs to an order, a delivery or other work. Take it back, then enter it there again.',
      { number },
    ]);
  }
  const takeBack = () => {
    const own = { ...call, params: { id: replaces.id } };
    keepingCounts(own, () =>
      kind === 'stock_adjustment'
        ? reverseStockAdjustment(call, replaces.id)
        : reverseTrade(call, kind, replaces.id, { withPayments: replaces.payments }),
    );
    // Nobody is asked whether something else was entered in its place.
    noteReplaced(call.book, replaces.id);
    keepDetails(call, replaces.id, { replaced_by: id });
    if ('session' in call) recordChange(call as Call, { entity: kind, id: replaces.id, action: 'reverse' });
  };
  const at = momentOf(call, kind, replaces.id, wrong, right.day ?? call.today);
  if (at !== undefined) tellMoment(call.book, id, at);
  const paid = kind === 'stock_adjustment' ? [] : paidSince(call, kind, replaces);
  // What was sold comes back first, and whoever buys on credit owes only one of both. What was bought or found may have left since.
  const goesLast = mayHaveLeft(call, kind, replaces.id);
  if (goesLast) leavePlace(call.book, kind, replaces.id);
  else takeBack();
  if (kind === 'purchase') keepPapers(call, { from: replaces.id, to: id });
  const posted = post();
  if (goesLast) needEnough(takeBack);
  if (kind === 'stock_adjustment') return posted;
  if (wrong.partyId === right.partyId) for (const part of paid) payWith(call, kind, id, part);
  else if (paid.length > 0) call.warnings?.push({ code: 'PAID_BY_ANOTHER', message: PAID_BY_ANOTHER, matches: paid });
  return posted;
}

/** What a device doesn't know of a purchase it can't state anew. */
function keepPapers(call: LedgerCall, { from, to }: { readonly from: string; readonly to: string }): void {
  const { due_date, supplier_bill_no, notes } = readDetails<PurchasePapers>(call, from);
  keepDetails(call, to, { due_date, supplier_bill_no, notes });
}

/** Whether goods that a document brought may not be there any more to be taken back, where that is refused. */
function mayHaveLeft({ book }: LedgerCall, kind: Kind, id: string): boolean {
  if (kind !== 'stock_adjustment') return kind === 'purchase';
  return book
    .all(
      `SELECT m.* FROM stock_movements m JOIN products p ON p.id = m.product_id AND p.negative_stock = 'deny'
       WHERE m.source_type = ? AND m.source_id = ? AND m.qty_delta_scaled > 0`,
      [kind, id],
    )
    .some(
      ({ product_id, warehouse_id, qty_delta_scaled: found }) =>
        localStockOnHandScaled(book, String(product_id), String(warehouse_id)) < Number(found),
    );
}

/** The document that was entered in the place of another one, or of the one that had taken its place; itself where there is none. */
function rightOne(call: LedgerCall, id: string): string {
  const { replaced_by: right } = readDetails<{ readonly replaced_by: string }>(call, id);
  return right ? rightOne(call, right) : id;
}

/** By which number people find what took a document's place. */
export function rightNumber(call: LedgerCall, kind: Kind, id: string): string | null {
  const right = rightOne(call, id);
  return right === id ? null : String(find(call, kind, right)?.number);
}

/** What a device was paid for a document, before it heard of the right one, pays for that. */
export function paysFor(call: LedgerCall, kind: Trade, id: string | null | undefined): string | null | undefined {
  const right = id && rightOne(call, id);
  const [named, now] = [id, right].map((one) => find(call, kind, one));
  return now && now.partyId === named?.partyId ? right : id;
}

function needEnough(takeBack: () => void): void {
  try {
    takeBack();
  } catch (error) {
    if (error instanceof Refusal && error.code === 'INSUFFICIENT_STOCK') refuse(409, error.code, MORE_HAS_LEFT);
    throw error;
  }
}

const PAID_BY_ANOTHER =
  'These payments stay with whoever was named before. If they are of the new one, take them back and enter them there.';

/** False for the bill of an order or of other work, which has to be billed there again, for what has a delivery challan, and a medicine's lot. */
export const standsAlone = ({ book }: Pick<LedgerCall, 'book'>, kind: Trade, id: string): boolean =>
  book.get(
    kind === 'sale'
      ? `SELECT 1 FROM server_billings WHERE sale_id = ?1
         UNION ALL SELECT 1 FROM server_documents WHERE source_id = ?1 AND kind = 'delivery_challan' AND status <> 'void'`
      : `SELECT 1 FROM server_documents WHERE kind = 'delivery_note' AND content ->> 'purchase_id' = ?1
         UNION ALL SELECT 1 FROM server_medicine_lots WHERE id = ?1`,
    [id],
  ) === undefined;

/** Whoever enters something rightly takes the wrong one back. */
export function needReversible(call: Call, kind: string, replaces: string | undefined): void {
  if (!replaces) return;
  checkAccess(call.tenant, call.role, 'POST', `/${kind}s/${replaces}/reverse`, {});
  // What a device has posted can't wait for approval.
  if (call.isPushed) needPermission(call.role, 'correction.approve', 'A manager must take the wrong one back.');
}

/**
 * When the goods of the right one moved: as the books had it, or, if the day was wrong, when that one was entered. Undefined where that
 * was on another day. What belongs to a closed month gets today's date or that of the first open day.
 */
function momentOf(call: LedgerCall, kind: Kind, id: string, wrong: Found, day: string): number | undefined {
  postLateCosts(call);
  const moved = call.book.get(
    'SELECT MIN(server_moment) AS at FROM stock_movements WHERE source_type = ? AND source_id = ? AND server_moment > 0',
    [kind, id],
  );
  if (moved?.at == null) return undefined;
  const { day: wrongDay, entered } = wrong;
  if (wrongDay !== day && businessDay(new Date(entered), call.tenant.timezone) === day) return entered * 1000;
  return [openDayFrom(call, wrongDay), reversalDay(call, wrongDay)].includes(day) ? Number(moved.at) : undefined;
}

interface Paid {
  readonly kind: 'payment';
  readonly number: string;
  readonly date: string;
  readonly paymentId: string;
  readonly amountMinor: number;
}

function paidSince({ book }: LedgerCall, kind: Trade, { id, payments }: Replaced): Paid[] {
  return book
    .all(
      `SELECT a.payment_id, a.amount_minor, p.payment_no, p.payment_date FROM payment_allocations a
       JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' WHERE a.${kind}_id = ? ORDER BY p.hlc`,
      [id],
    )
    .map(({ payment_id, amount_minor, payment_no, payment_date }) => ({
      ...{ kind: 'payment' as const, number: String(payment_no), date: String(payment_date) },
      ...{ paymentId: String(payment_id), amountMinor: Number(amount_minor) },
    }))
    .filter(({ paymentId }) => !payments.includes(paymentId));
}

/** What is more than due stays on the party's account. */
function payWith(call: LedgerCall, kind: Trade, id: string, { paymentId, amountMinor }: Paid): void {
  const { totalMinor, paidMinor } = findPayable(call, kind, id);
  const part = Math.min(amountMinor, totalMinor - paidMinor);
  if (part > 0) applyPart(call, paymentId, { id: uuidv7(), kind, documentId: id, amountMinor: part });
}
