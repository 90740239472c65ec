import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { WithholdingCertificate } from '../../../public/services/papers/withholding-certificate.ts';
import { type FilerStatus, isInForce, withheldFrom } from '../../../public/shared/withholding.ts';
import { readSettings } from '../../business/settings.ts';
import { refuse } from '../../http/refusal.ts';
import { accountByCode, type ReversalTerms } from '../accounts/journal.ts';
import { majorText, moneyText } from '../amounts.ts';
import { keepDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { findDocument, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { applyPart, partsOf, takeOff, type WithheldDetails } from '../money/payments.ts';
import {
  type AllocatedPayment,
  type Allocation,
  findPayable,
  isAdvance,
  postAllocatedPayment,
  reopenPaid,
  SETTLEMENT,
} from '../money/settlements.ts';
import {
  documentOf,
  followersOf,
  keepDocument,
  type OwnDocument,
  ownDocuments,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { readParty } from '../parties.ts';
import { needLatest, needSame } from '../versions.ts';
import { voidDocument } from '../voids.ts';
import { type ReviewedWithholdingRule, withholdingRules } from './withholding-rules.ts';

/**
 * Tax that is kept back from a supplier's payment. The supplier gets the rest; the tax settles the same documents and is owed
 * to the tax office from then on. Each deduction has a certificate, which never changes: a correction is another one that
 * names it.
 */
interface Certificate {
  readonly payment_no: string;
  readonly issued_on: string;
  /** The payment by which the tax settles what was owed; none where nothing had to be kept back. */
  readonly tax_payment_id: string | null;
  readonly gross_minor: number;
  readonly rule_id: string;
  readonly section: string;
  readonly filer_status: string;
  readonly rate_ppm: string;
  /** The supplier and the business as they were called then. */
  readonly supplier: Named;
  readonly business: Named;
  readonly corrects: { readonly id: string; readonly number: string } | null;
  readonly reason: string | null;
}

interface Named {
  readonly name: string;
  readonly address: string | null;
  readonly tax_number: string | null;
}

const KIND = 'withholding';

/** How tax is kept back: the rule, and who the supplier is for the tax office. */
export interface Deduction {
  /** The id of the certificate. */
  readonly id: string;
  readonly ruleId: string;
  readonly filerStatus: FilerStatus;
  readonly taxNumber: string | null;
}

/** What a payment to this supplier can be subject to. The latest certificate says what they were last time. */
export function withholdingTerms(call: LedgerCall, supplierId: string) {
  const supplier = readParty(call, supplierId, 'supplier');
  const row = call.book.get(
    `SELECT content FROM server_documents WHERE party_id = ? AND kind = '${KIND}' ORDER BY rowid DESC LIMIT 1`,
    [supplierId],
  );
  const last = row && (JSON.parse(String(row.content)) as Certificate);
  return {
    party_id: supplierId,
    currency: call.tenant.currency,
    rules: withholdingRules(call),
    section: last?.section ?? null,
    filer_status: last?.filer_status ?? null,
    tax_number: last?.supplier.tax_number ?? supplier.tax_number ?? null,
  };
}

interface WithheldTax extends Deduction {
  readonly taxMinor: number;
  /** The day by whose rule it is, where the payment is entered anew on another. */
  readonly ruledOn?: string;
}

/** How tax was kept back of a payment, for whoever is paid in the same way in place of its supplier. */
export function sameDeduction(call: LedgerCall, paymentId: string, partyId: string): WithheldTax | undefined {
  const certificate = certificatesOf(call, paymentId).find(({ status }) => status === 'posted');
  if (!certificate) return undefined;
  const { rule_id: ruleId, filer_status } = certificate.content;
  const { tax_number } = withholdingTerms(call, partyId);
  return {
    id: uuidv7(),
    ruleId,
    filerStatus: filer_status as FilerStatus,
    taxNumber: tax_number ? String(tax_number) : null,
    taxMinor: certificate.totalMinor,
    ruledOn: certificate.date,
  };
}

/** Posts a payment of which `taxMinor` is kept back. Its amount is what the supplier gets; the allocations count both. */
export function payWithholding(
  call: LedgerCall,
  payment: AllocatedPayment,
  { taxMinor, ruledOn = payment.date, ...deduction }: WithheldTax,
): Posted {
  const grossMinor = payment.amountMinor + taxMinor;
  const { money, tax } = shareOut(payment.allocations, taxMinor, grossMinor);
  const posted = postAllocatedPayment(call, { ...payment, allocations: money });
  const asked = { ...deduction, taxMinor, paymentId: payment.id };
  const known = repeatedOwn(call, KIND, deduction.id, asked);
  if (posted.replayed || known) {
    needSame(posted.replayed && known !== undefined);
    return posted;
  }
  const rule = ruleFor(call, deduction, ruledOn);
  const due = withheldFrom(BigInt(grossMinor), rule);
  if (due !== BigInt(taxMinor) || taxMinor === 0) {
    refuse(409, 'WITHHOLDING_CHANGED', [
      'By the rule of section {section}, {amount} is withheld from this payment. Review it again.',
      { section: rule.section, amount: moneyText(call, due) },
    ]);
  }
  const { id: paymentId, partyId, date, reference, isAdvance } = payment;
  const number = nextNumber(call, PREFIX);
  const terms = { partyId, date, reference, isAdvance, number, amountMinor: taxMinor, allocations: tax };
  const tax_payment_id = postTax(call, terms, paymentId);
  issue(call, { deduction, rule, number, asked, paymentId, date, taxMinor, tax_payment_id, grossMinor });
  return posted;
}

const PREFIX = 'WHT';

/** Issues another certificate for the same payment. Where other tax was due, the difference is posted today. */
export function correctCertificate(
  call: LedgerCall,
  paymentId: string,
  { reason, corrects, ...deduction }: Deduction & { readonly reason: string; readonly corrects: string },
): { replayed: boolean } {
  const asked = { ...deduction, reason, corrects, paymentId };
  if (repeatedOwn(call, KIND, deduction.id, asked)) return { replayed: true };
  const earlier =
    certificatesOf(call, paymentId).find(({ status }) => status === 'posted') ??
    refuse(409, 'NO_CERTIFICATE', 'There is no certificate in force for this payment.');
  needLatest(earlier.number, earlier.id, corrects);
  const { content, date, totalMinor } = earlier;
  const rule = ruleFor(call, deduction, date);
  const taxMinor = Number(withheldFrom(BigInt(content.gross_minor), rule));
  const number = nextNumber(call, PREFIX);
  const tax_payment_id =
    taxMinor === totalMinor ? content.tax_payment_id : postOtherTax(call, earlier, { taxMinor, number, reason });
  updateDocument(call, earlier, { status: 'corrected' });
  const { id, number: earlierNumber } = earlier;
  issue(call, {
    deduction,
    rule,
    number,
    asked,
    paymentId,
    date,
    taxMinor,
    tax_payment_id,
    reason,
    grossMinor: content.gross_minor,
    corrects: { id, number: earlierNumber },
  });
  return { replayed: false };
}

type TakenBack = Partial<Pick<ReversalTerms, 'memo' | 'date'>>;

/** Takes back the tax that was kept back of a payment, together with the payment. */
export function takeBackWithheld(call: LedgerCall, paymentId: string, { memo, date }: TakenBack): void {
  const certificate = certificatesOf(call, paymentId).find(({ status }) => status === 'posted');
  if (!certificate) return;
  takeBackTax(call, certificate, { memo, date });
  updateDocument(call, certificate, { status: 'void' });
}

/** The tax settles what the supplier is owed, and is owed to the tax office from then on. */
function postTax(
  call: LedgerCall,
  tax: Omit<AllocatedPayment, 'id' | 'direction' | 'method' | 'cashAccountId'>,
  paymentId: string,
): string {
  const id = uuidv7();
  const owed = {
    direction: 'disbursement',
    method: SETTLEMENT,
    cashAccountId: accountByCode(call, AccountCode.WithholdingTaxPayable),
  } as const;
  postAllocatedPayment(call, { ...tax, ...owed, id });
  keepDetails(call, id, { withheld_from: paymentId } satisfies WithheldDetails);
  keepDetails(call, paymentId, { tax_payment_id: id } satisfies WithheldDetails);
  return id;
}

function takeBackTax(call: LedgerCall, { content }: OwnDocument<Certificate>, terms: TakenBack): void {
  const { tax_payment_id: taxPaymentId } = content;
  if (!taxPaymentId) return;
  if (isAdvance(call, taxPaymentId) && partsOf(call, taxPaymentId).length > 0) {
    refuse(409, 'ADVANCE_APPLIED', 'This advance is applied to documents. Release it from them first.');
  }
  voidDocument(call, 'payment', taxPaymentId, terms);
  reopenPaid(call, taxPaymentId);
}

/** Today, in the place of what was kept back before. The supplier has got the same money. */
function postOtherTax(
  call: LedgerCall,
  earlier: OwnDocument<Certificate>,
  { taxMinor, number, reason }: { taxMinor: number; number: string; reason: string },
): string | null {
  const isAhead = isAdvance(call, String(earlier.sourceId));
  // What an advance had settled by its tax, the other tax settles below.
  const { tax_payment_id: before } = earlier.content;
  for (const part of isAhead && before ? partsOf(call, before) : []) takeOff(call, part);
  takeBackTax(call, earlier, { memo: reason, date: call.today });
  const payment = findDocument(call, 'payment', earlier.sourceId);
  const paymentId = String(payment?.id);
  if (taxMinor === 0) {
    keepDetails(call, paymentId, { tax_payment_id: null } satisfies WithheldDetails);
    return null;
  }
  let left = taxMinor;
  // What no document needs stays on the supplier's account: they were paid too much.
  const allocations = partsOf(call, paymentId).flatMap(({ kind, documentId, amountMinor: paid }) => {
    const { totalMinor, paidMinor } = findPayable(call, kind, documentId);
    const share = Math.ceil((paid * taxMinor) / Number(payment?.amount_minor));
    const amountMinor = Math.min(share, totalMinor - paidMinor, left);
    left -= amountMinor;
    return amountMinor > 0 ? [{ kind, id: documentId, amountMinor }] : [];
  });
  const partyId = String(earlier.partyId);
  const tax = { partyId, number, amountMinor: taxMinor, date: call.today, reference: reason, isAdvance: isAhead };
  const id = postTax(call, { ...tax, allocations: isAhead ? [] : allocations }, paymentId);
  for (const { kind, id: documentId, amountMinor } of isAhead ? allocations : []) {
    applyPart(call, id, { id: uuidv7(), kind, documentId, amountMinor });
  }
  return id;
}

/** Every document is settled by money and tax in the proportion of the payment. */
function shareOut(allocations: readonly Allocation[], taxMinor: number, grossMinor: number) {
  let settled = 0n;
  const taxOn = (minor: bigint) => (minor * BigInt(taxMinor)) / BigInt(grossMinor);
  const parts = allocations.map((part) => {
    const before = taxOn(settled);
    settled += BigInt(part.amountMinor);
    return { part, tax: Number(taxOn(settled) - before) };
  });
  const given = (amountOf: (one: (typeof parts)[number]) => number) =>
    parts.map((one) => ({ ...one.part, amountMinor: amountOf(one) })).filter(({ amountMinor }) => amountMinor > 0);
  return { money: given(({ part, tax }) => part.amountMinor - tax), tax: given(({ tax }) => tax) };
}

function ruleFor(call: LedgerCall, { ruleId, filerStatus }: Deduction, day: string): ReviewedWithholdingRule {
  const rule = withholdingRules(call).find(({ id }) => id === ruleId);
  if (!rule || !isInForce(rule, day) || !['any', filerStatus].includes(rule.filer_status)) {
    refuse(422, 'WITHHOLDING_RULE_NOT_IN_FORCE', ['This withholding rule is not in force on {date}.', { date: day }]);
  }
  if (rule.review_state !== 'recorded') {
    refuse(422, 'WITHHOLDING_RULE_UNREVIEWED', [
      'The review of the withholding rule of section {section} isn’t recorded yet. The owner does it under Settings → Accounting & Taxes.',
      { section: rule.section },
    ]);
  }
  return rule;
}

function issue(
  call: LedgerCall,
  {
    deduction,
    rule,
    asked,
    number,
    paymentId,
    date,
    taxMinor,
    grossMinor,
    tax_payment_id,
    corrects = null,
    reason = null,
  }: {
    deduction: Deduction;
    rule: ReviewedWithholdingRule;
    asked: object;
    number: string;
    paymentId: string;
    date: string;
    taxMinor: number;
    grossMinor: number;
    tax_payment_id: string | null;
    corrects?: Certificate['corrects'];
    reason?: string | null;
  },
): void {
  const payment = findDocument(call, 'payment', paymentId);
  const supplier = readParty(call, String(payment?.party_id), 'supplier');
  const { business_name = '', address: from, ntn } = readSettings(call.tenant);
  keepDocument<Certificate>(call, {
    id: deduction.id,
    kind: KIND,
    number,
    date,
    sourceId: paymentId,
    totalMinor: taxMinor,
    asked,
    partyId: String(supplier.id),
    content: {
      issued_on: call.today,
      payment_no: String(payment?.payment_no),
      tax_payment_id,
      gross_minor: grossMinor,
      rule_id: rule.id,
      section: rule.section,
      rate_ppm: rule.is_exempt ? '0' : rule.rate_ppm,
      filer_status: deduction.filerStatus,
      supplier: {
        name: String(supplier.display_name),
        address: supplier.address == null ? null : String(supplier.address),
        tax_number: deduction.taxNumber,
      },
      business: { name: business_name, address: from || null, tax_number: ntn || null },
      corrects,
      reason,
    },
  });
}

const certificatesOf = (call: LedgerCall, paymentId: string) => followersOf<Certificate>(call, KIND, paymentId);

/** Every certificate of a payment as it was issued, the latest first. */
export function tellCertificates(call: LedgerCall, paymentId: string) {
  const issued = certificatesOf(call, paymentId);
  return issued.map(
    (certificate): ReadAs<Omit<WithholdingCertificate, 'supplier' | 'business'>> => ({
      ...tellCertificate(call, certificate),
      corrected_by: issued.find(({ content }) => content.corrects?.id === certificate.id)?.number ?? null,
    }),
  );
}

function tellCertificate(
  call: LedgerCall,
  { id, number, status, date, totalMinor, ...rest }: OwnDocument<Certificate>,
) {
  const { gross_minor, tax_payment_id: _, ...content } = rest.content;
  return {
    id,
    number,
    status,
    payment_date: date,
    payment_id: rest.sourceId,
    supplier_id: rest.partyId,
    ...content,
    currency: rest.currency,
    gross: majorText(call, gross_minor),
    tax: majorText(call, totalMinor),
  };
}

/**
 * What was kept back from the payments of a period, by the certificates in force, and what is owed for it at its end. A
 * correction is posted on its own day, so what the accounts say of a period may differ from its certificates by it.
 */
export function withheldIn(call: LedgerCall, from: string, to: string) {
  const { book, tenant } = call;
  const { columns, join, where } = ownDocuments(KIND);
  const certificates = book
    .all(
      `SELECT ${columns} FROM server_documents r ${join}
       WHERE ${where} AND r.status = 'posted' AND r.total_minor > 0 AND COALESCE((
         SELECT MAX(t.counts_on) FROM server_late_tax t JOIN journal_entries e ON e.id = t.entry_id
         WHERE e.source_type = 'payment' AND e.source_id = r.source_id), r.document_date) BETWEEN ? AND ?
       ORDER BY r.document_date, r.rowid`,
      [from, to],
    )
    .map((row) => documentOf<Certificate>(row));
  const posted = book.get(
    `SELECT CAST(COALESCE(SUM(l.credit_minor - l.debit_minor), 0) AS TEXT) AS owed,
       CAST(COALESCE(SUM(l.credit_minor - l.debit_minor)
         FILTER (WHERE COALESCE(t.counts_on, e.entry_date) BETWEEN ?1 AND ?4
           AND COALESCE(o.source_type, e.source_type) = 'payment'), 0) AS TEXT) AS withheld
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
       LEFT JOIN server_late_tax t ON t.entry_id = e.id
       LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id
     WHERE l.tenant_id = ?2 AND l.account_id = ?3 AND e.entry_date <= ?4 AND e.state <> 'superseded'`,
    [from, tenant.id, accountByCode(call, AccountCode.WithholdingTaxPayable), to],
  );
  const certified = certificates.reduce((total, { totalMinor }) => total + BigInt(totalMinor), 0n);
  return {
    owed: majorText(call, String(posted?.owed)),
    withheld: majorText(call, certified),
    corrections: majorText(call, BigInt(String(posted?.withheld)) - certified),
    certificates: certificates.map((certificate) => tellCertificate(call, certificate)),
  };
}
