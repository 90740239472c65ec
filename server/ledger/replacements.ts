import { type Replaced, replacedIn } from '../../packages/database/posting/instead.ts';
import { readPayload } from '../../packages/database/posting/read-payload.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { decodeHlc } from '../../packages/shared/hlc.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { ENTERED_RIGHTLY } from '../../public/shared/reversible-entries.ts';
import { checkAccess } from '../business/access.ts';
import { mayCorrect } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { needPermission } from '../business/roles.ts';
import { id, list, optional, record } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { openDayFrom } from './accounts/periods.ts';
import { reversalDay } from './accounts/reversal-day.ts';
import { keepDetails, readDetails, replacedWith } from './document-details.ts';
import type { Posted } from './documents.ts';
import type { LedgerCall } from './feed.ts';
import { applyPart } from './money/payments.ts';
import { findPayable } from './money/settlements.ts';
import type { PurchasePapers } from './purchases/purchases.ts';
import { reverseTrade } from './reversals.ts';
import { replacing } from './stock/counted-since.ts';
import { postLateCosts } from './stock/late-costs.ts';
import { isOwnChange, reverseStockAdjustment } from './stock/stock-adjustments.ts';
import { reverseStockTransfer } from './stock/stock-transfers.ts';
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
type Kind = Trade | 'stock_adjustment' | 'stock_transfer';

const isTrade = (kind: Kind): kind is Trade => kind === 'sale' || kind === 'purchase';

interface Right {
  readonly id: string;
  readonly day: string | null | undefined;
  readonly partyId?: string | null | undefined;
  readonly replaces: Replaced | null | undefined;
}

/** A document that may be the wrong one, whatever its kind. */
interface Found {
  readonly kind: string;
  readonly number: string;
  readonly status: string;
  readonly date: string;
  readonly partyId: string | null;
  /** When it was written down, in milliseconds. */
  readonly entered: number;
}

export function findEntered({ book }: Pick<LedgerCall, 'book'>, id: string): Found | undefined {
  const row = book.get(
    `SELECT 'sale' AS kind, invoice_no AS number, status, sale_date AS date, customer_id AS party, hlc, NULL AS at
       FROM sales WHERE id = ?1
     UNION ALL SELECT 'purchase', bill_no, status, purchase_date, supplier_id, hlc, NULL FROM purchases WHERE id = ?1
     UNION ALL SELECT kind, number, status, document_date, party_id, NULL, created_at FROM server_documents WHERE id = ?1`,
    [id],
  );
  return (
    row && {
      ...{ kind: String(row.kind), number: String(row.number), status: String(row.status), date: String(row.date) },
      partyId: row.party == null ? null : String(row.party),
      entered: decodeHlc(String(row.hlc))?.physical ?? Date.parse(String(row.at)),
    }
  );
}

/**
 * Posts what names another document in the place of that one, which was entered wrongly and is taken back: it never happened, and this
 * one did when it was thought to have. What was paid since for the wrong one pays for this.
 */
export function postInstead(call: LedgerCall, kind: Kind, right: Right, post: () => Posted): Posted {
  const { id, replaces } = right;
  if (!replaces || findEntered(call, id)) return post();
  const wrong = findEntered(call, replaces.id);
  if (wrong?.kind !== kind) {
    refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind.replaceAll('_', ' ')] }]);
  }
  const { number } = wrong;
  const present = rightNumber(call, replaces.id);
  if (present) refuse(409, 'DOCUMENT_VOID', [ENTERED_RIGHTLY, { number: present }]);
  if (wrong.status === 'void') refuse(409, 'DOCUMENT_VOID', ['{number} was taken back.', { number }]);
  if (!(isTrade(kind) ? standsAlone(call, kind, replaces.id) : isOwnChange(call, replaces.id))) {
    refuse(409, 'DOCUMENT_IN_USE', [
      '{number} belongs to an order, a delivery or other work. Take it back, then enter it there again.',
      { number },
    ]);
  }
  const takeBack = () => {
    if (kind === 'stock_adjustment') reverseStockAdjustment(call, replaces.id);
    else if (kind === 'stock_transfer') reverseStockTransfer(call, replaces.id);
    else reverseTrade(call, kind, replaces.id, { withPayments: replaces.payments });
    // Nobody is asked whether something else was entered in its place.
    noteReplaced(call.book, replaces.id);
    keepDetails(call, replaces.id, { replaced_by: id });
    if ('session' in call) recordChange(call as Call, { entity: kind, id: replaces.id, action: 'reverse' });
  };
  keepDetails(call, id, { replaces: replaces.id });
  const at = momentOf(call, kind, replaces.id, wrong, right.day ?? call.today);
  if (at !== undefined) tellMoment(call.book, id, at);
  const paid = isTrade(kind) ? paidSince(call, kind, replaces) : [];
  if (kind === 'purchase') keepPapers(call, { from: replaces.id, to: id });
  // Whoever buys on credit owes only one of both.
  const posted = replacing({ ...call, params: { id: replaces.id } }, takeBack, post);
  if (!isTrade(kind)) return posted;
  if (wrong.partyId === (right.partyId ?? null)) for (const part of paid) payWith(call, kind, id, part);
  else if (paid.length > 0) call.warnings?.push({ code: 'PAID_BY_ANOTHER', message: PAID_BY_ANOTHER, matches: paid });
  return posted;
}

/** What a device doesn't know of a purchase it can't state anew. */
function keepPapers(call: LedgerCall, { from, to }: { readonly from: string; readonly to: string }): void {
  const { due_date, supplier_bill_no, notes } = readDetails<PurchasePapers>(call, from);
  keepDetails(call, to, { due_date, supplier_bill_no, notes });
}

/** The document that was entered in the place of another one, or of the one that had taken its place; itself where there is none. */
function rightOne(call: LedgerCall, id: string): string {
  const { replaced_by: right } = readDetails<{ readonly replaced_by: string }>(call, id);
  return right ? rightOne(call, right) : id;
}

/** The one that was entered wrongly first, where one took the place of another. */
function firstOne(call: LedgerCall, id: string): string {
  const wrong = replacedWith(call, id);
  return wrong ? firstOne(call, wrong) : id;
}

/** By which number people find what took a document's place. */
export function rightNumber(call: LedgerCall, id: string): string | null {
  const right = rightOne(call, id);
  return right === id ? null : String(findEntered(call, right)?.number);
}

/** What a device was paid for a document, before it heard of the right one, pays for that. */
export function paysFor(call: LedgerCall, id: string | null | undefined): string | null | undefined {
  const right = id && rightOne(call, id);
  if (!right || right === id) return id;
  return findEntered(call, right)?.partyId === findEntered(call, id)?.partyId ? right : id;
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
  const { date: wrongDay } = wrong;
  // Who corrects it once more may name its first day again.
  const entered = findEntered(call, firstOne(call, id))?.entered ?? wrong.entered;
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

/**
 * What is more than due stays on the party's account. Money that came for the wrong one by its name came for this: whoever takes this back
 * is told of it.
 */
function payWith(call: LedgerCall, kind: Trade, id: string, { paymentId, amountMinor }: Paid): void {
  const named = `$.${kind}Id`;
  call.book.run(
    'UPDATE payments SET request_intent = json_set(request_intent, ?1, ?2) WHERE id = ?3 AND request_intent ->> ?1 IS NOT NULL',
    [named, id, paymentId],
  );
  const { totalMinor, paidMinor } = findPayable(call, kind, id);
  const part = Math.min(amountMinor, totalMinor - paidMinor);
  if (part > 0) applyPart(call, paymentId, { id: uuidv7(), kind, documentId: id, amountMinor: part });
}
