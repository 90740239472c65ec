import { divRound, sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { Evidence } from './evidence.ts';
import { type Settled, settledOn } from './vat-debts.ts';
import { latestOf } from './vat-entries.ts';
import { owedExpenses } from './vat-owed-expenses.ts';
import type { Side } from './vat-posted-source.ts';
import { type Basis, basesOf } from './vat-profile.ts';
import { type Moved, type ReturnedCredit, returnedCredits } from './vat-returned-money.ts';
import { linesOf } from './vat-sources.ts';

/** What falls on one payment of a document. All parts of an amount add up to it, whatever is rounded. */
export interface PaidPart {
  readonly day: string;
  of(whole: bigint): bigint;
}

/**
 * For schemes that count a supply when it is paid: gives the parts of each document by its payments, or the code of what can't be
 * told from the books. Nothing for what counts on its tax point: a supply keeps to the scheme of its day, so that none counts twice
 * where the scheme changes. What is unpaid when the business leaves such a scheme counts on that day.
 */
export function paidParts(call: Reading, to: string): PartsOf | undefined {
  const bases = basesOf(call);
  if (!bases.some(({ from, basis }) => basis !== 'invoice' && from <= to)) return undefined;
  const settled: Map<string, readonly Settled[]> = settledOn(call);
  for (const [id, paid] of owedExpenses(call).paid) settled.set(id, [...(settled.get(id) ?? []), ...paid]);
  const returned = returnedCredits(call);
  return (evidence) => {
    const entry = call.book.get(ENTRY, [evidence.source_entry_id]);
    if (!entry) return [];
    const taxPoint = String(evidence.payload.tax_point);
    const original = entry.follows ? latestOf(call, String(entry.follows)) : undefined;
    const side = linesOf(evidence)[0]?.side ?? 'output';
    const until = paidUntil(bases, String(original?.payload.tax_point ?? taxPoint), side);
    if (!until || (original && taxPoint >= until)) return undefined;
    const isByHand = entry.type === 'manual' || entry.type === 'recurring_journal';
    if (entry.is_owed === 0 || isByHand) return [{ day: String(entry.entry_date), of: (whole) => whole }];
    // Taking back a document counts nothing itself: what it had counted is taken off with its payments.
    if (entry.is_reversal === 1) return [];
    // A credit is no payment. The VAT counts by what is still paid of the document.
    if (entry.type === 'credit_note' || entry.type === 'credit_redemption') return [];
    if (entry.type === 'return') {
      const credit = returned.get(String(entry.source_id));
      const isTold = credit && (credit.unpaid === 0n || hasOneTreatment(original));
      return isTold ? returnedParts(credit, until) : UNPROVEN;
    }
    const total = sum(linesOf(evidence).map(({ posted_row: row }) => BigInt(row.line_net) + BigInt(row.charged_tax)));
    const isPayable = ['sale', 'invoice', 'purchase', 'bill', 'expense'].includes(String(entry.type));
    if (!isPayable || total <= 0n) return UNPROVEN;

    const documentId = String(entry.source_id);
    const known = (settled.get(documentId) ?? []).filter(({ day }) => day < until);
    const credited = sum(known.filter(({ by }) => by === 'credit').map(({ amount }) => amount));
    // Only what happened before `until`, day by day, so that earlier days stay as they were reported.
    const paid = known.filter(({ by }) => by === 'money').sort((one, other) => one.day.localeCompare(other.day));
    const rest = { day: until, amount: total - credited - amountOf(paid) };
    const isTakenBack = entry.taken_back_on !== null && String(entry.taken_back_on) < until;
    return partsBy(total, isTakenBack ? paid : [...paid, rest]);
  };
}

const UNPROVEN = 'UK_VAT_CASH_PAYMENT_UNPROVEN';

const amountOf = (moved: readonly Moved[]): bigint => sum(moved.map(({ amount }) => amount));

/** Each part ends where the next one begins. */
function partsBy(total: bigint, moved: readonly Moved[]): PaidPart[] {
  let before = 0n;
  return moved.map(({ day, amount }) => {
    const start = before;
    const end = before + amount;
    before = end;
    return { day, of: (whole) => divRound(whole * end, total) - divRound(whole * start, total) };
  });
}

/** Returned goods take their VAT back when their money goes back. What was never paid had brought none. */
function returnedParts({ total, unpaid, wentBack, takenBackOn }: ReturnedCredit, until: string): PaidPart[] {
  const before = wentBack.filter(({ day }) => day < until);
  const rest = { day: until, amount: total - unpaid - amountOf(before) };
  const hasRest = rest.amount > 0n && !(takenBackOn && takenBackOn < until);
  return partsBy(total, hasRest ? [...before, rest] : before);
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;
type PartsOf = (evidence: Evidence) => PaidPart[] | string | undefined;

/** `follows`: the entry of what was taken back by this one, or came back. `taken_back_on`: when taking this one back counts. */
const ENTRY = `
  SELECT e.entry_date, COALESCE(o.source_type, e.source_type) AS type, e.source_id, e.source_type = 'reversal' AS is_reversal,
    EXISTS (SELECT 1 FROM journal_lines l WHERE l.journal_entry_id = e.id AND l.party_id IS NOT NULL) AS is_owed,
    COALESCE(o.id, (SELECT s.id FROM server_documents r
      JOIN journal_entries s ON s.source_id = r.source_id AND s.source_type IN ('sale', 'purchase')
      WHERE r.id = e.source_id AND r.kind = 'return')) AS follows,
    (SELECT COALESCE(v.payload ->> 'tax_point', r.entry_date) FROM journal_entries r
      LEFT JOIN server_uk_latest_evidence v ON v.kind = 'source' AND v.source_entry_id = r.id
      WHERE r.source_type = 'reversal' AND r.source_id = e.id) AS taken_back_on
  FROM journal_entries e LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id WHERE e.id = ?`;

const NEVER = '9999-12-31';

/** Until when something that was supplied on a day counts as it is paid; nothing where it counts on its tax point. */
function paidUntil(bases: ReturnType<typeof basesOf>, day: string, side: Side): string | undefined {
  const isByPayment = ({ basis }: { readonly basis: Basis }) =>
    basis === 'paid' || (basis === 'paid_sales' && side === 'output');
  const [own, ...later] = bases.slice(
    Math.max(
      0,
      bases.findLastIndex(({ from }) => from <= day),
    ),
  );
  if (!own || !isByPayment(own)) return undefined;
  return later.find((one) => !isByPayment(one))?.from ?? NEVER;
}

/** Whether all lines are treated alike: otherwise nobody knows what a payment of a part is for. */
const hasOneTreatment = (evidence: Evidence | undefined): boolean =>
  new Set(linesOf(evidence).map(({ treatment }) => treatment)).size === 1;
