import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { divRound, magnitude, sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { accountByCode } from '../accounts/journal.ts';
import { majorText } from '../amounts.ts';
import { latestEvidence } from './evidence.ts';
import { type ClaimKind, claimsOn, debtOf, needClaimDay, standingOf } from './vat-debts.ts';
import { type KeptRule, ruleOfReview, VAT_TREATMENTS } from './vat-facts.ts';
import { type JournalData, readCapitalGoods, type VatJournal } from './vat-journal-entry.ts';
import { ADJUSTMENTS, type Adjustment, adjustmentPolicies, debitOf } from './vat-journal-proof.ts';
import type { Side } from './vat-posted-source.ts';
import { linesOf, SELF_CHARGED, sourceStream, type VatLine } from './vat-sources.ts';

/** Journals that adjust VAT, each under a policy that says what it may move and, where the books know it, exactly how much. */

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>;

type Amount = (call: Reading, journal: VatJournal, data: JournalData) => bigint;

/** How much an adjustment has to move. Policies that aren't here are checked in the working of their period. */
const NEEDS: Readonly<Record<string, Amount>> = {
  capital_goods_adjustment: (_call, _journal, data) => capitalGoodsOf(data),
  bad_debt_relief: claimed('bad_debt'),
  bad_debt_relief_repayment: givenBack('bad_debt'),
  unpaid_supplier_repayment: claimed('unpaid_supplier'),
  unpaid_supplier_reclaim: givenBack('unpaid_supplier'),
};

/** What an adjustment moved, once it is found right. Refuses one that is not. */
export function checkAdjustment(call: Reading, journal: VatJournal, data: JournalData, keptRule: unknown) {
  const { policy } = data;
  if (!adjustmentPolicies(journal).includes(policy)) {
    refuse(422, 'UK_VAT_ADJUSTMENT_POLICY_UNSUPPORTED', 'This journal does not move what such an adjustment moves.');
  }
  if (policy === 'control_reclassification') return { effect: reclassify(call, journal, data, keptRule) };
  if (policy === 'reverse_charge') return { moved_minor: String(selfCharge(call, journal, data, keptRule)) };
  const { moves, sign = 1n } = ADJUSTMENTS[policy] as Adjustment;
  const needs = NEEDS[policy];
  const moved = journal.moved[moves] * sign;
  if (needs) needExact(call, needs(call, journal, data), moved);
  return { moved_minor: String(moved) };
}

function needExact(call: Reading, expected: bigint, moved: bigint): void {
  if (expected === moved) return;
  const [right, wrong] = [expected, moved].map((amount) => `GBP ${majorText(call, amount)}`);
  refuse(422, 'UK_VAT_ADJUSTMENT_AMOUNT', `This adjustment comes to exactly ${right}; the journal moves ${wrong}.`);
}

/** The reviewed evidence of the supply that an adjustment is about, as it stands now. */
function originalOf(call: Reading, { original_entry_id: entryId, original_evidence_id: evidenceId }: JournalData) {
  const evidence = entryId && evidenceId ? latestEvidence(call, sourceStream(entryId)) : undefined;
  const isOrdinary = evidence?.payload.status === 'reviewed' && !evidence.payload.source_kind;
  if (!evidence || !isOrdinary || linesOf(evidence).length === 0) {
    refuse(422, 'UK_VAT_ORIGINAL_REQUIRED', 'Choose an ordinary original supply with reviewed evidence.');
  }
  if (evidence.id !== evidenceId) {
    refuse(409, 'UK_VAT_ORIGINAL_CHANGED', 'The evidence of the original supply was changed meanwhile. Load it again.');
  }
  return evidence;
}

/** What can be claimed back of an unpaid debt. After a first claim, that is only what had been paid and was taken back. */
function claimed(kind: ClaimKind): Amount {
  return (call, journal, data) => {
    const { debt, standing } = standingBefore(call, kind, journal, data);
    needClaimDay(kind, debt, journal.date);
    const open = standing.repaid - standing.due;
    if (standing.claimedOn && open <= 0n) {
      refuse(409, 'UK_VAT_DEBT_CLAIMED', 'VAT on this document was adjusted before.');
    }
    return open;
  };
}

function givenBack(kind: ClaimKind): Amount {
  return (call, journal, data) => {
    const { standing } = standingBefore(call, kind, journal, data);
    if (!standing.claimedOn) refuse(422, 'UK_VAT_DEBT_NOT_CLAIMED', 'No VAT was adjusted on this document before.');
    return standing.due - standing.repaid;
  };
}

/** How the VAT of a debt stands without this journal. */
function standingBefore(call: Reading, kind: ClaimKind, { id, date }: VatJournal, data: JournalData) {
  const debt = debtOf(call, kind, originalOf(call, data));
  const others = claimsOn(call, kind, debt.source.entryId, date).filter(
    ({ evidence }) => evidence.source_entry_id !== id,
  );
  return { debt, standing: standingOf(kind, debt, others, date) };
}

const MILLION = 1_000_000n;

/** How long the use of a capital item is watched, and from which cost on, in pence. */
const CAPITAL_ITEMS = {
  land_building: { intervals: 10n, from: 25_000_000n },
  computer: { intervals: 5n, from: 5_000_000n },
  aircraft: { intervals: 5n, from: 5_000_000n },
  ship: { intervals: 5n, from: 5_000_000n },
} as const;

/**
 * What changes in the VAT on a capital item: one interval's part of it, by the change in its taxable use since the first one. Once it
 * is sold, the intervals that are left count as wholly taxable or wholly exempt, as the sale was.
 */
export function capitalGoodsOf({ capital_goods }: Pick<JournalData, 'capital_goods'>): bigint {
  const { kind, cost_minor, input_vat_minor, original_use_ppm, interval_use_ppm, interval_number, disposal } =
    readCapitalGoods(capital_goods);
  const { intervals, from } = CAPITAL_ITEMS[kind];
  const [cost, vat, original, use] = [cost_minor, input_vat_minor, original_use_ppm, interval_use_ppm].map(BigInt) as [
    bigint,
    bigint,
    bigint,
    bigint,
  ];
  const interval = BigInt(interval_number);
  if (cost < from) refuse(422, 'UK_VAT_CAPITAL_COST', 'This item costs too little for the Capital Goods Scheme.');
  if (vat * 5n > cost + 5n) refuse(422, 'UK_VAT_CAPITAL_VAT', 'The VAT on this item is more than 20% of its cost.');
  if (original > MILLION || use > MILLION) refuse(422, 'UK_VAT_CAPITAL_USE', 'A use lies between 0 and 1000000.');
  if (interval < 2n || interval > intervals) {
    refuse(422, 'UK_VAT_CAPITAL_INTERVAL', `Only the intervals 2 to ${intervals} of this item are adjusted.`);
  }
  const afterSale = disposal ? ((disposal === 'taxable' ? MILLION : 0n) - original) * (intervals - interval) : 0n;
  return divRound(vat * (use - original + afterSale), intervals * MILLION);
}

function lineOf(call: Reading, data: JournalData, keptRule: unknown) {
  const original = originalOf(call, data);
  const line = linesOf(original).find(({ line_key }) => line_key === data.original_line_key);
  if (!line || !data.replacement_rate_review_id) {
    refuse(422, 'UK_VAT_ORIGINAL_REQUIRED', 'Choose the original source line and the reviewed rule of its control.');
  }
  const rule = ruleOfReview(call, data.replacement_rate_review_id, data.tax_point, keptRule);
  return { original, line, rule };
}

/** The account that holds the VAT of a rule. */
const controlOf = (call: Reading, side: Side, rule: KeptRule | null): string =>
  (side === 'output' ? rule?.snapshot.payable_account_id : rule?.snapshot.receivable_account_id) ??
  accountByCode(call, side === 'output' ? AccountCode.TaxPayable : AccountCode.TaxReceivable);

/** The buyer charges itself the VAT that the supplier would have charged, and claims it back in the same journal. */
function selfCharge(call: Reading, journal: VatJournal, data: JournalData, keptRule: unknown): bigint {
  const { original, line, rule } = lineOf(call, data, keptRule);
  const rate = VAT_TREATMENTS[line.treatment as keyof typeof VAT_TREATMENTS];
  if (line.side !== 'input' || !SELF_CHARGED.includes(line.treatment) || rule.rate_ppm !== rate) {
    refuse(422, 'UK_VAT_NOT_SELF_CHARGED', 'The original line is no reverse charge at the rate of this rule.');
  }
  if (journal.date !== original.payload.tax_point) {
    refuse(422, 'UK_VAT_TAX_POINT', `This journal belongs on the original tax point, ${original.payload.tax_point}.`);
  }
  needLegs(journal, [controlOf(call, 'output', rule), controlOf(call, 'input', rule)]);
  needExact(call, notionalVat(line), journal.moved.output);
  return journal.moved.output;
}

/** The VAT that a buyer accounts for on a line that charges none. */
export const notionalVat = ({ net_minor, treatment }: Pick<VatLine, 'net_minor' | 'treatment'>): bigint =>
  SELF_CHARGED.includes(treatment)
    ? divRound(BigInt(net_minor) * BigInt(VAT_TREATMENTS[treatment as keyof typeof VAT_TREATMENTS]), MILLION)
    : 0n;

/** VAT that goes from the account on which it was posted to that of another rule. */
function reclassify(call: Reading, journal: VatJournal, data: JournalData, keptRule: unknown) {
  const { line, rule } = lineOf(call, data, keptRule);
  const [from, to] = [line.rate_review, rule].map((one) => controlOf(call, line.side, one)) as [string, string];
  if (from === to) refuse(422, 'UK_VAT_SAME_CONTROL', 'Both rules keep their VAT on the same account.');
  needLegs(journal, [from, to]);
  const arrived = sum(journal.lines.filter(({ account_id }) => account_id === to).map(debitOf));
  const moved = line.side === 'input' ? arrived : -arrived;
  needExact(call, BigInt(line.tax_minor), moved);
  return { amount_minor: String(magnitude(moved)), from_account_id: from, to_account_id: to, box_delta_minor: '0' };
}

function needLegs({ lines }: VatJournal, accounts: readonly string[]): void {
  if (lines.every(({ account_id }) => accounts.includes(account_id))) return;
  refuse(422, 'UK_VAT_CONTROL_DIFFERS', 'This journal stands on other accounts than those of the reviewed rules.');
}
