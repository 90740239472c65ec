/*
 * Adds up the nine boxes of a UK VAT return for a period and records that somebody reviewed them.
 * A reading takes what was already reported for the days, or else prepares the working: the VAT
 * profile decides the basis, the period's entries are counted under its scheme, late lines of
 * earlier periods join them, and what stays open is listed as an exception. The finished working
 * is hashed, and that digest ties a review to its figures: recording is refused when the digest
 * has moved or an exception is left. Amounts stay bigint pence until they are written out as text.
 */
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { day, readBody, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { entriesOf } from '../documents.ts';
import { readAdvance } from '../money/payments.ts';
import { type PayableKind, paidOf, SETTLEMENT } from '../money/settlements.ts';
import { needOrder } from '../statements/account-sums.ts';
import { sha256Of } from './digest.ts';
import { type EvidenceRequest, latestEvidence, type Payload, recordEvidence, UNFILED } from './evidence.ts';
import { sha256Text } from './review-proof.ts';
import type { Box, Counted } from './vat-boxes.ts';
import { CLAIMS, type Claim, claimsOn, debtOf, standingOf, waitEnds } from './vat-debts.ts';
import { namesOf, type VatDays } from './vat-entries.ts';
import { vatProof } from './vat-facts.ts';
import { owedExpenses } from './vat-owed-expenses.ts';
import { readPeriod, type VatException } from './vat-period.ts';
import { type Basis, basisOf, profileOn, type VatProfile } from './vat-profile.ts';
import { keepReported, lateWorking, reportedWorking } from './vat-reported.ts';
import { annualAccounting, applyScheme } from './vat-schemes.ts';
import { sourceStream } from './vat-sources.ts';

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>;

/**
 * The nine boxes of a period, in exact pence, each with the lines that add up to it. What the books or the evidence leave open is
 * named as an exception; the boxes then only hold what is settled.
 */
export function readWorking(call: Reading, days: VatDays) {
  // A reported working wins, and nothing is then calculated anew, so later changes to the books
  // don't alter what this returns for the same days.
  const working = reportedOf(call, days) ?? prepare(call, days).working;
  const review = latestEvidence(call, reviewStream(days));
  // The stored review holds the digest its reviewer saw. Once the working hashes to something
  // else, the review is still told, but as no longer current.
  const current = review?.payload.working_digest === working.working_digest;
  const { exceptions, coverage, journal_evidence: journals = [] } = working;
  // Exceptions about the profile or the scheme may have no entry, hence the filter before names
  // are looked up.
  const named = [
    ...[...exceptions, ...coverage].map(({ entry_id }) => entry_id),
    ...journals.map((journal: Payload) => journal.original_entry_id),
  ].filter(Boolean);
  return {
    ...working,
    ...(review && { recorded_review: { current, revision: review.revision } }),
    // A review is of the figures, whatever their documents and accounts are called.
    names: namesOf(call, named),
  };
}

/**
 * Taken from what prepare returns, so a field added there also becomes part of what a reported
 * working is assumed to have.
 */
type Working = ReturnType<typeof prepare>['working'];

/**
 * The cast checks nothing at run time: a reported working must have the shape that prepare gives
 * now.
 */
const reportedOf = (call: Reading, days: VatDays) => reportedWorking(call, days) as Working | undefined;

/** What counts in a period by itself, under the scheme of its days, and which documents and money leave something open. */
function workOut(call: Reading, days: VatDays) {
  const { profile, problems } = profileOf(call, days);
  const basis = basisOf(profile);
  const period = readPeriod(call, days);
  // The scheme decides which boxes a line counts in. Lines it gives no box are dropped below, but
  // exceptions are kept from all three places: the period, the scheme and the open payments.
  const { counted, exceptions } = applyScheme(call, profile, days, period);
  return {
    profile,
    problems,
    basis,
    period,
    lines: counted.filter(({ boxes }) => boxes.length > 0),
    exceptions: [...period.exceptions, ...exceptions, ...openPayments(call, days, basis)],
  };
}

function prepare(call: Reading, days: VatDays) {
  needOrder(days);
  if (call.tenant.currency !== 'GBP') {
    refuse(
      409,
      'UK_VAT_CURRENCY',
      'The books of this business are not kept in pounds, so they have no UK VAT working.',
    );
  }
  const own = workOut(call, days);
  // The callback lets an earlier period be worked out by the same rules as this one, under the
  // profile of its own days.
  const late = lateWorking(call, days, (earlier) => workOut(call, earlier));
  const { profile, problems, basis, period } = own;
  // Late lines go behind the period's own. The drilldown refers to positions in this array, so it
  // must not be reordered or filtered between here and the sources.
  const lines = [...own.lines, ...late.lines];
  const journals = period.journals.filter(({ isTakenBack }) => !isTakenBack);

  // A line counts in each box it names, by its tax or its net as SUMS says. One that names box1
  // and box4 adds its tax to both and leaves the net amount as it was.
  const add = (box: Box) =>
    sum(lines.filter(({ boxes }) => boxes.includes(box)).map((line) => (SUMS[box] === 'tax' ? line.tax : line.net)));
  const [due, claimed] = [add('box1'), add('box4')];
  // Above zero is payable. With 20000 due and 25000 claimed, net is -5000: box5 shows 5000 and the
  // direction says reclaimable, as box5 itself has no sign.
  const net = due - claimed;
  // Gives either a text, which is the code of an exception, or an object with figures to show; the
  // two typeof checks below tell them apart.
  const annual = annualAccounting(profile, days, net);
  const badDebts = readBadDebts(call, days);
  // Box3 is box1 again because box2 is zero here. If box2 ever gets an amount, box3, the net and
  // the drilldown of box3 and box5 have to follow.
  const boxes = {
    box1: due,
    // Northern Ireland's goods have boxes of their own; evidence of such goods stays an exception.
    box2: 0n,
    box3: due,
    box4: claimed,
    box5: magnitude(net),
    box6: add('box6'),
    box7: add('box7'),
    box8: 0n,
    box9: 0n,
  };
  // Positions in the sources of the lines behind the named boxes. A line in both box1 and box4 is
  // listed once for box5.
  const at = (...names: Box[]) =>
    lines.flatMap(({ boxes: own }, index) => (names.some((name) => own.includes(name)) ? [index] : []));
  // Everything in this object goes into the digest, so a new or renamed field changes the digest
  // of a working that is prepared again and makes its earlier reviews out of date. Amounts are
  // written as text to stay exact.
  const working = {
    ...days,
    currency: 'GBP',
    ...UNFILED,
    boxes_minor: Object.fromEntries(Object.entries(boxes).map(([box, amount]) => [box, String(amount)])),
    direction: net > 0n ? 'payable to HMRC' : net < 0n ? 'reclaimable from HMRC' : 'nil',
    exceptions: [
      ...problems,
      ...own.exceptions,
      ...late.exceptions,
      ...(typeof annual === 'string' ? [{ code: annual }] : []),
      ...badDebts.exceptions,
      ...(basis === 'invoice' && profile.scheme !== 'flat_rate' ? unpaidSuppliers(call, days) : []),
    ],
    sources: lines.map(tellLine),
    drilldown: {
      box1: at('box1'),
      box2: [],
      box3: at('box1'),
      box4: at('box4'),
      box5: at('box1', 'box4'),
      box6: at('box6'),
      box7: at('box7'),
      box8: [],
      box9: [],
    },
    coverage: [...new Set([...period.coverage, ...late.lines.map(({ entryId }) => entryId)])].map((entry_id) => ({
      entry_id,
    })),
    accounting: {
      ledger: { outputTaxMinor: String(period.ledger.output), inputTaxMinor: String(period.ledger.input) },
    },
    timing_difference_minor: {
      output: String(period.ledger.output - due),
      input: String(period.ledger.input - claimed),
    },
    ...(typeof annual === 'object' && { annual_accounting: annual }),
    ...(badDebts.documents.length > 0 && { bad_debt_relief: badDebts.told(lines) }),
    ...(journals.length > 0 && {
      journal_evidence: journals.map(({ evidence: { id, source_entry_id, payload } }) => ({
        entry_id: source_entry_id,
        evidence_id: id,
        effective_date: payload.tax_point,
        ...Object.fromEntries(JOURNAL_FACTS.flatMap((name) => (payload[name] ? [[name, payload[name]]] : []))),
      })),
    }),
  };
  // The digest is made before it is added, so it never covers itself. The review and the names are
  // added later by readWorking and don't count either.
  return { working: { ...working, working_digest: sha256Of(working) }, own, late };
}

/**
 * Only the boxes that are added up from lines. Box3 and box5 are derived from these, and the other
 * three are fixed at zero.
 */
const SUMS: Readonly<Record<Box, 'tax' | 'net'>> = { box1: 'tax', box4: 'tax', box6: 'net', box7: 'net' };

/**
 * Copied from the payload of a journal's evidence where they have a value; an empty one is left
 * out altogether.
 */
const JOURNAL_FACTS = [
  'source_kind',
  'policy',
  'reviewer',
  'reason',
  'source_reference',
  'evidence_sha256',
  'original_entry_id',
  'original_evidence_id',
  'effect',
] as const;

const tellLine = ({ entryId, treatment, taxPoint, net, tax, reversalOf }: Counted) => ({
  entry_id: entryId,
  treatment,
  tax_point: taxPoint,
  net_minor: String(net),
  tax_minor: String(tax),
  ...(reversalOf && { derived_reversal_of: reversalOf }),
});

/** The scheme that holds for the whole period, and what speaks against one. */
function profileOf(call: Reading, { from, to }: VatDays): { profile: VatProfile; problems: VatException[] } {
  // Only the two ends of the period are looked up. If registration begins within it, the first day
  // has no profile and that of the last day is used, with an exception.
  const [first, last] = [profileOn(call, from), profileOn(call, to)];
  const profile = first ?? last;
  if (!profile) return { profile: ORDINARY, problems: [{ code: 'UK_VAT_PROFILE_REQUIRED' }] };
  // Days are compared as text in year-month-day order. A profile that ends on the last day of the
  // period covers it in full and raises nothing.
  const hasEnded = profile.effective_to && profile.effective_to < to;
  return {
    profile,
    problems: [
      ...(first ? [] : [{ code: 'UK_VAT_REGISTRATION_STARTS_IN_PERIOD', accounting_date: profile.effective_from }]),
      ...(first && last?.scheme !== first.scheme ? [{ code: 'UK_VAT_SCHEME_CHANGES_IN_PERIOD' }] : []),
      ...(hasEnded
        ? [{ code: 'UK_VAT_REGISTRATION_ENDS_IN_PERIOD', accounting_date: String(profile.effective_to) }]
        : []),
    ],
  };
}

/**
 * A stand-by for days without a profile, so that the lines can still be counted. It has a scheme
 * and nothing else, despite its type.
 */
const ORDINARY = { scheme: 'standard_accrual' } as VatProfile;

/** The debts for which VAT was got back, with what has to be repaid since. */
function readBadDebts(call: Reading, { from, to }: VatDays) {
  const claims = claimsOn(call, 'bad_debt', null, to);
  // A document can have several claims and repayments; the set makes sure it is judged once, with
  // all of them together.
  const originals = new Set(claims.map(({ evidence }) => String(evidence.payload.original_entry_id)));
  const exceptions: VatException[] = [];
  const documents = [...originals].flatMap((entryId) => {
    const original = latestEvidence(call, sourceStream(entryId));
    if (!original) return [];
    const debt = debtOf(call, 'bad_debt', original);
    const own = claims.filter(({ evidence }) => evidence.payload.original_entry_id === entryId);
    const standing = standingOf('bad_debt', debt, own, to);
    const isOpen = standing.due > standing.repaid;
    // With 2000 due and 500 repaid, the exception names 2000 as required and 500 as posted, not
    // the 1500 between them.
    if (isOpen) {
      exceptions.push({
        code: 'UK_VAT_BAD_DEBT_REPAYMENT_REQUIRED',
        accounting_date: to,
        entry_id: entryId,
        required_minor: String(standing.due),
        posted_minor: String(standing.repaid),
      });
    }
    // A settled debt is told only in a period that has a claim or repayment of its own. An open
    // one is told in each later period until it is repaid.
    if (!isOpen && own.every(({ day: on }) => on < from)) return [];
    return {
      family: debt.source.family,
      document_id: debt.source.documentId,
      document_no: debt.source.documentNo,
      tax_point: debt.taxPoint,
      due_date: debt.dueDate,
      vat_minor: String(debt.vat),
      claim_date: standing.claimedOn,
      outstanding_at_claim_minor: String(standing.unpaid),
      relief_minor: String(standing.relief),
      paid_after_claim_minor: String(standing.paidAfter),
      repaid_minor: String(standing.repaid),
      repayment_required_minor: String(standing.due > 0n ? standing.due : 0n),
    };
  });
  const total = (lines: readonly Counted[], policy: string) =>
    String(sum(lines.filter(({ treatment }) => treatment === policy).map(({ tax }) => tax)));
  return {
    exceptions,
    documents,
    // A function, because the totals come from the counted lines, late ones included, which the
    // caller has at hand.
    told: (lines: readonly Counted[]) => ({
      box4_minor: total(lines, CLAIMS.bad_debt.claim),
      box1_minor: total(lines, CLAIMS.bad_debt.back),
      documents,
    }),
  };
}

/**
 * VAT that was claimed back has to be repaid once a supplier is unpaid for six months. It is claimed again when the supplier is
 * paid or the document taken back.
 */
function unpaidSuppliers(call: Reading, { to }: VatDays): VatException[] {
  // The kind and the inner query become part of the SQL text, so they must be fixed text from this
  // code; tenant and day are bound as ?1 and ?2. Payments after the end of the period don't count
  // as paid.
  const unpaid = (kind: PayableKind, from: string) => `SELECT '${kind}' AS kind, d.id FROM (${from}) d
    WHERE d.total_minor > ${paidOf(kind, 'd.id', 'p.payment_date <= ?2')}`;
  const rows = call.book.all(
    `${unpaid('purchase', "SELECT id, total_minor FROM purchases WHERE tenant_id = ?1 AND supplier_id IS NOT NULL AND tax_minor > 0 AND status <> 'void' AND purchase_date <= date(?2, '-6 months')")}
     UNION ALL ${unpaid('bill', "SELECT id, total_minor FROM server_documents WHERE tenant_id = ?1 AND kind = 'bill' AND status NOT IN ('draft', 'void') AND document_date <= date(?2, '-6 months')")}`,
    [call.tenant.id, to],
  );
  const claims = claimsOn(call, 'unpaid_supplier', null, to);
  const originalOf = ({ evidence }: Claim) => String(evidence.payload.original_entry_id);
  // The query finds what is unpaid now. Documents with earlier claims are added because one that
  // was paid since is no longer found there, yet its VAT may have to be reclaimed.
  const entries = new Set([
    ...claims.map(originalOf),
    ...rows.map(({ kind, id }) => entriesOf(call, String(kind), String(id))[0] ?? ''),
  ]);
  return [...entries].flatMap((entryId) => {
    const evidence = latestEvidence(call, sourceStream(entryId));
    if (evidence?.payload.status !== 'reviewed') return [];
    const debt = debtOf(call, 'unpaid_supplier', evidence);
    const own = claims.filter((claim) => originalOf(claim) === entryId);
    const { due, repaid } = standingOf('unpaid_supplier', debt, own, to);
    // The sign is the other way round from bad debts: below zero asks for a repayment, above zero
    // for a reclaim. Due -2000 with nothing repaid gives a repayment of 2000.
    const back = due - repaid;
    // Only a repayment has to wait for the day of waitEnds, and it is asked for from that day on.
    // A reclaim is asked for at once.
    if (back === 0n || (back < 0n && waitEnds(debt) > to)) return [];
    const what = back < 0n ? 'REPAYMENT' : 'RECLAIM';
    return {
      code: `UK_VAT_UNPAID_SUPPLIER_${what}_REQUIRED`,
      accounting_date: debt.dueDate,
      entry_id: entryId,
      required_minor: String(magnitude(back)),
    };
  });
}

/**
 * Money whose VAT the books can't tell, as it is set against no document yet. What a customer pays ahead is due at once; where VAT
 * counts by what is paid, so is everything else.
 */
function openPayments(call: Reading, { from, to }: VatDays, basis: Basis): VatException[] {
  const isByInvoice = basis === 'invoice';
  const owed = isByInvoice ? undefined : owedExpenses(call);
  // Finds payments larger than what is set against documents or refunded: 10000 received, 6000
  // allocated and 1000 refunded leaves 3000 open. By invoice, only advances count, and an
  // allocation to a document dated after the period doesn't cover them. On the other bases, every
  // allocation counts whatever its date; money paid out is looked at only on the paid basis.
  return (
    call.book
      .all(
        `SELECT p.id, p.payment_date AS day FROM payments p LEFT JOIN server_document_details d ON d.id = p.id
       WHERE p.tenant_id = ?1 AND p.payment_date BETWEEN ?2 AND ?3 AND p.sync_state <> 'deleted' AND p.method <> ?4
         AND (p.direction = 'receipt' OR ?5) AND (d.details ->> 'is_advance' OR ?6) AND p.amount_minor > (
           SELECT COALESCE(SUM(a.amount_minor), 0) FROM payment_allocations a LEFT JOIN sales s ON s.id = a.sale_id
             WHERE a.payment_id = p.id AND (s.sale_date <= ?3 OR ?6)
         ) + (
           SELECT COALESCE(SUM(a.amount_minor), 0) FROM payment_document_allocations a
             LEFT JOIN server_documents s ON s.id = a.document_id WHERE a.payment_id = p.id AND (s.document_date <= ?3 OR ?6)
         ) + (
           SELECT COALESCE(SUM(part.value ->> 'amount_minor'), 0) FROM server_documents r, json_each(r.content, '$.refunded') part
             WHERE r.party_id = p.party_id AND r.kind = 'refund' AND r.status <> 'void' AND part.value ->> 'payment_id' = p.id
               AND r.document_date <= ?3)
       ORDER BY p.payment_date, p.rowid`,
        [call.tenant.id, from, to, SETTLEMENT, basis === 'paid' ? 1 : 0, isByInvoice ? 0 : 1],
      )
      // Money that was paid too much and went back was for no supply.
      .filter(
        ({ id }) =>
          !owed?.payments.has(String(id)) && (isByInvoice || readAdvance(call, String(id)).available_minor !== '0'),
      )
      .map(({ id, day: on }) => ({
        code: isByInvoice ? 'UK_VAT_DEPOSIT_TAX_POINT_UNSUPPORTED' : 'UK_VAT_PAYMENT_WITHOUT_DOCUMENT',
        accounting_date: String(on),
        entry_id: entriesOf(call, 'payment', String(id))[0] ?? String(id),
      }))
      .filter(({ entry_id }) => !owed || !paidOpeningBalance(call, entry_id, owed.openings))
  );
}

/**
 * Whether somebody reviewed that a payment settled what was owed before these books began. More than that it can't have
 * settled.
 */
function paidOpeningBalance(call: Reading, entryId: string, toSuppliers: ReadonlySet<string>): boolean {
  const { payload } = latestEvidence(call, sourceStream(entryId)) ?? {};
  // The reviewer's word alone is not enough: the amounts are checked below as well.
  if (payload?.status !== 'reviewed' || payload.source_kind !== 'exclusion') return false;
  // The balance is debits less credits of the party's final opening entries, cast to text so that
  // it reaches BigInt without passing through a floating-point number.
  const party = call.book.get(
    `SELECT p.id AS payment, p.party_id AS id, p.direction, p.payment_date AS day, (SELECT CAST(COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS TEXT) FROM journal_lines l
       JOIN journal_entries o ON o.id = l.journal_entry_id AND o.source_type = 'opening_balance' AND o.state = 'final'
       WHERE l.party_id = p.party_id) AS owed
     FROM journal_entries e JOIN payments p ON p.id = e.source_id WHERE e.id = ?`,
    [entryId],
  );
  if (!party) return false;
  // The same money may have paid expenses on account, too.
  if (party.direction === 'disbursement') return toSuppliers.has(String(party.payment));
  // Includes the payment itself and those before it, since they all draw on the same opening
  // balance.
  const unsettled = call.book
    .all(
      "SELECT id FROM payments WHERE party_id = ? AND direction = ? AND payment_date <= ? AND sync_state <> 'deleted'",
      [party.id ?? null, party.direction ?? null, party.day ?? null],
    )
    .map(({ id }) => BigInt(readAdvance(call, String(id)).available_minor));
  // With 50000 owed, a first payment with 30000 unallocated passes. A later one with 25000 brings
  // the sum to 55000 and stays an exception.
  return sum(unsettled) <= BigInt(String(party.owed));
}

/**
 * Both days are part of the key, so a review holds for exactly this period and not for one that
 * overlaps it.
 */
const reviewStream = ({ from, to }: VatDays) => `review:${from}:${to}`;

const review = record({
  from: day,
  to: day,
  working_digest: sha256Text,
  reviewer: text(200, { min: 1 }),
  qualification: text(200, { min: 1 }),
  ...vatProof,
});

/** Records that somebody reviewed exactly the working that the books give now. */
export function recordPeriodReview(call: Call, request: EvidenceRequest & { readonly data: Payload }) {
  const { working_digest: seen, ...data } = readBody(review, request.data);
  const stream = { stream: reviewStream(data), kind: 'review', stale: 'UK_VAT_STALE' };
  return recordEvidence(call, stream, request, () => {
    const days = { from: data.from, to: data.to };
    const reported = reportedOf(call, days);
    // The working is made again inside the recording, by the same choice as in readWorking;
    // otherwise the two digests could not agree.
    const made = reported ? { working: reported } : prepare(call, days);
    const { working_digest, exceptions } = made.working;
    // Compared before the exceptions, so that somebody with an outdated working is told to prepare
    // it again first.
    if (working_digest !== seen) {
      refuse(
        409,
        'UK_VAT_WORKING_CHANGED',
        'The books or their evidence changed meanwhile. Prepare the working again.',
      );
    }
    if (exceptions.length > 0) {
      refuse(422, 'UK_VAT_WORKING_INCOMPLETE', 'Resolve every exception of this working before you record a review.');
    }
    // Only a freshly prepared working has `own`. One that was already reported is not kept a
    // second time.
    if ('own' in made) keepReported(call, days, made);
    // The request is kept whole, with the digest that readWorking later compares.
    return { payload: request.data };
  });
}
