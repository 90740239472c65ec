/*
 * Draws the evidence for spreading an accounts period over the tax periods it covers, and returns
 * the function that reads it. One checkbox governs the whole: while it is off, the reader gives
 * undefined whatever the fields hold. Saved evidence fills the fields, and covered periods that
 * are no longer on record keep a box of their own.
 */
import type { AccountsAllocation } from '../../shared/uk/ct-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { keptChoice, savedRows, savedTexts, showIf } from './accounts-fields.ts';
import {
  type CTEvidenceOptions,
  periodField,
  periodText,
  reviewField,
  taxPeriods,
  type Unchecked,
} from './ct-evidence-fields.ts';

/** How the profit of an accounts period belongs to the tax periods that it covers. Its reader gives nothing while it isn't used. */
export function accountsAllocation(
  parent: HTMLElement,
  { saved: { accounts_allocation: retained }, context, helpers }: CTEvidenceOptions,
): () => Unchecked<AccountsAllocation> | undefined {
  const saved = fieldsOf(retained);
  const group = helpers.section(parent, 'Accounts to Corporation Tax period allocation');
  // Starts ticked exactly when evidence was saved before.
  const isUsed = helpers.check(group, 'Use accounts allocation evidence', Boolean(retained));
  const evidence = helpers.section(group, 'Original accounts and covered CT periods');
  helpers.note(
    evidence,
    'Choose the original accounts period and every covered CT period. Profit before tax and pre-trading amounts come from the server ledger snapshot. A fractional penny or incomplete coverage blocks reconciliation.',
  );
  const declared = savedRows(context, 'accounts_periods');
  const accounts = periodField(helpers, evidence, 'Original accounts period', declared, saved.accounts_period_id);
  const method = keptChoice(helpers, evidence, 'Accounts allocation method', METHODS, saved.method);
  const preTrading = keptChoice(helpers, evidence, 'Pre-trading treatment', PRE_TRADING, saved.pre_trading_treatment);
  const basis = helpers.field(evidence, 'Allocation statutory basis', 'textarea', saved.statutory_basis, true);
  const review = reviewField(helpers, evidence, saved.review_state);

  const periods = taxPeriods(context);
  const covered = savedTexts(saved, 'period_ids');
  const gone = covered
    .filter((id) => !periods.some((period) => period.id === id))
    .map((id) => ({ id, label: `Retained original ${id}`, start: 'unknown', end: 'unknown' }));
  const choices = helpers.section(evidence, 'Covered CT periods');
  const boxes = [...periods, ...gone].map((period) => {
    const id = String(period.id);
    return { id, box: helpers.check(choices, `Include ${periodText(period)}`, covered.includes(id)) };
  });
  const proof = helpers.proof(evidence, 'Accounts allocation', saved);

  const show = () => showIf(isUsed.checked, evidence);
  isUsed.addEventListener('change', show);
  // Called once by hand, since setting the box from saved data fires no change event.
  show();

  // Unticking doesn't empty the fields, so ticking the box again brings the same evidence back.
  // `period_ids` follows the order of the boxes, not the order in which they were ticked.
  return () =>
    isUsed.checked
      ? {
          accounts_period_id: accounts.value,
          method: method.value,
          pre_trading_treatment: preTrading.value,
          statutory_basis: basis.value.trim(),
          review_state: review.value,
          period_ids: boxes.filter(({ box }) => box.checked).map(({ id }) => id),
          ...proof.read(),
        }
      : undefined;
}

const METHODS = [
  ['time_apportioned_days', 'Time apportioned by days'],
  ['reviewed_actual_transactions', 'Reviewed actual transactions'],
] as const;

/**
 * There is a single treatment to choose, so an amount for pre-trading activity can't be declared
 * here.
 */
const PRE_TRADING = [
  ['reviewed_nil_no_chargeable_activity', 'Explicitly reviewed nil — no chargeable pre-trading activity'],
] as const;
