import { readBody } from '../../http/read.ts';
import { Refusal, refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { TAX_ENTRY } from './ct-books.ts';
import { type EvidenceRequest, latestEvidence, type Payload, recordEvidence, UNFILED } from './evidence.ts';
import { adjustmentPolicies, checkAdjustment } from './vat-adjustments.ts';
import { type JournalData, type JournalLine, journalData, readJournal, type VatJournal } from './vat-journal-entry.ts';
import { readSource } from './vat-posted-source.ts';
import { sourceStream } from './vat-sources.ts';

/** What the system posts by itself is no supply: its document is another entry, or there is none. */
const NON_SUPPLIES: Readonly<Record<string, string>> = {
  payment: 'payment_of_documents',
  advance_applied: 'payment_of_documents',
  refund: 'payment_of_documents',
  cashbook: 'transfer_between_own_accounts',
  write_off: 'written_off_debt',
  opening_balance: 'opening_balance',
  depreciation: 'depreciation',
  asset_disposal: 'scrapped_asset',
  rental_deposit: 'returnable_deposit',
  [TAX_ENTRY]: 'corporation_tax',
  payroll_run: 'wages',
  payroll_payment: 'wages',
  payroll_tax: 'wages',
  employee_advance: 'wages',
  employee_advance_write_off: 'wages',
  sale_cogs: 'movement_of_stock',
  stock_cost: 'movement_of_stock',
  stock_adjustment: 'movement_of_stock',
  delivery_challan: 'movement_of_stock',
  production_issue: 'movement_of_stock',
  production_labor: 'movement_of_stock',
  production_overhead: 'movement_of_stock',
  production_completion: 'movement_of_stock',
};

/** Entries of these kinds need no evidence, unless they moved VAT. */
export const isPlacedBySystem = (sourceType: string): boolean => Object.hasOwn(NON_SUPPLIES, sourceType);

/** Written by hand it is the same, as long as it stands on no other accounts than these, and on those that hold money. */
const BY_ACCOUNTS: Readonly<Record<string, readonly string[]>> = {
  // The last one holds what production counted as wages, until payroll has paid them.
  wages: ['6100', '6110', '2110', '2120', '2130', '2140', '1150', '2210'],
  depreciation: ['6400', '1590'],
  written_off_debt: ['6500', '1190', '1100'],
  payment_of_documents: ['1100', '2000'],
};

/** Where costs wait that belong to another month are neither these assets nor, but for accrued expenses, debts. */
const OTHER_ASSETS: readonly string[] = ['1100', '1150', '1160', '1190', '1200', '1300', '1350', '1500', '1590'];
const ACCRUED = '2200';

/** Debts of another kind than loans: some wait for a supply, and wages and taxes have ways of their own. */
const OTHER_DEBTS: readonly string[] = ['2000', '2110', '2120', '2130', '2140', '2150', '2160', '2170', ACCRUED];

/** As what a journal is proved to be no supply, by where it comes from and by the accounts on which it stands. */
export function exclusionPolicies(call: Pick<ReadCall, 'book' | 'tenant'>, journal: VatJournal): string[] {
  const { sourceType, lines, moved } = journal;
  const movesVat = lines.some(({ control }) => control !== null);
  const known = NON_SUPPLIES[sourceType];
  if (known) return !movesVat || sourceType === 'opening_balance' ? [known] : [];

  const money = new Set(moneyAccountsEver(call).map(({ id: account }) => account));
  const others = lines.filter(({ account_id }) => !money.has(account_id));
  const hasMoney = others.length < lines.length;
  const areAll = (fits: (line: JournalLine) => boolean) => others.length > 0 && others.every(fits);
  // Paying a return, or being paid for one, takes down what stood on both accounts. VAT that is paid to claim it back does not.
  const settlesReturn = areAll(({ control }) => control !== null) && moved.output <= 0n && moved.input <= 0n;
  const isTiming = areAll(
    ({ type, code, control }) =>
      control === null &&
      (type === 'Expense' || code === ACCRUED || (type === 'Asset' && !OTHER_ASSETS.includes(code))),
  );
  const movesCosts = others.some(({ type }) => type === 'Expense') && others.some(({ type }) => type !== 'Expense');
  return [
    ...(others.length === 0 ? ['transfer_between_own_accounts'] : []),
    ...(hasMoney && areAll(({ type }) => type === 'Equity') ? ['capital_and_drawings'] : []),
    ...(hasMoney && areAll(isLoan) ? ['loan_or_repayment'] : []),
    ...(settlesReturn ? ['settlement_of_vat_return'] : []),
    ...Object.entries(BY_ACCOUNTS).flatMap(([policy, codes]) =>
      areAll(({ code }) => codes.includes(code)) ? [policy] : [],
    ),
    ...(!hasMoney && isTiming && movesCosts ? ['accrual_or_prepayment'] : []),
    ...(!hasMoney && areAll(({ type }) => type === 'Expense') ? ['reclassification_of_costs'] : []),
    ...(!hasMoney && areAll(({ type }) => type === 'Income') ? ['reclassification_of_income'] : []),
  ];
}

const isLoan = ({ type, code, control }: JournalLine): boolean =>
  type === 'Liability' && control === null && !OTHER_DEBTS.includes(code);

export function tellJournal(call: Pick<ReadCall, 'book' | 'tenant'>, entryId: string) {
  const journal = readJournal(call, entryId);
  const evidence = latestEvidence(call, sourceStream(entryId));
  const isSupply = readSource(call, entryId).lines.length > 0;
  return {
    entry: {
      id: entryId,
      entry_date: journal.date,
      reversal_of: journal.reversalOf,
      lines: journal.lines.map(({ account_id, label, debit_minor, credit_minor }) => ({
        account_id,
        account_label: label,
        debit_minor,
        credit_minor,
      })),
    },
    exclusion_policies: isSupply ? [] : exclusionPolicies(call, journal),
    adjustment_policies: isSupply ? [] : adjustmentPolicies(journal),
    revision: evidence?.revision ?? 0,
    source_digest: journal.digest,
    currency_verified: journal.isSterling,
    reversed: journal.isReversed,
    ...(evidence && { evidence }),
    ...UNFILED,
  };
}

export function recordJournal(call: Call, entryId: string, request: EvidenceRequest & { readonly data: Payload }) {
  const stream = { stream: sourceStream(entryId), kind: 'source', stale: 'UK_VAT_STALE' };
  return recordEvidence(call, stream, request, (latest) => {
    const data = readBody(journalData, request.data);
    const journal = readJournal(call, entryId);
    if (readSource(call, entryId).lines.length > 0) {
      refuse(
        409,
        'UK_VAT_SUPPLY_DOCUMENT',
        'This entry belongs to a supply document. Review its source evidence instead.',
      );
    }
    if (data.source_digest !== journal.digest) {
      refuse(409, 'UK_VAT_SOURCE_CHANGED', 'This is not the journal that was reviewed. Open it again.');
    }
    if (data.tax_point !== journal.date) refuse(422, 'UK_VAT_TAX_POINT', 'A journal counts on its own day.');
    const kept = latest?.payload.replacement_rate_review_id;
    const found = checkJournal(call, journal, data, kept);
    if (found instanceof Refusal && data.status === 'reviewed') throw found;
    const known = found instanceof Refusal ? { exceptions: [found.code] } : found;
    return { payload: { ...request.data, ...known }, source_entry_id: entryId };
  });
}

/**
 * What reviewed evidence of a journal comes to; or why it can't be reviewed. The working asks again, as the books go on: the rule
 * that the evidence has kept may be reviewed anew by then.
 */
export function checkJournal(
  call: Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>,
  journal: VatJournal,
  data: JournalData,
  keptRule: unknown,
): { readonly moved_minor?: string; readonly effect?: object } | Refusal {
  try {
    if (!journal.isSterling) refuse(422, 'UK_VAT_CURRENCY', 'This journal is not in pounds.');
    if (journal.isReversed || journal.reversalOf) {
      refuse(422, 'UK_VAT_JOURNAL_REVERSED', 'This journal was taken back, or takes another one back.');
    }
    if (data.source_kind === 'adjustment') return checkAdjustment(call, journal, data, keptRule);
    if (exclusionPolicies(call, journal).includes(data.policy)) return {};
    refuse(422, 'UK_VAT_EXCLUSION_PROOF_REQUIRED', 'This journal is not proved to be what the policy says.');
  } catch (error) {
    if (error instanceof Refusal) return error;
    throw error;
  }
}
