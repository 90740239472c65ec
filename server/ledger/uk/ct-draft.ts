/*
 * Checks the form of a submitted Corporation Tax draft and gives it back typed. Small readers for
 * evidence, adjustments, register rows and reliefs are put together once, when the module loads,
 * into one reader for the draft, which `ctDraft` runs before it reads the optional allocation.
 * Amounts stay text here and become bigint where they are reckoned with. Sums, periods and reviews
 * aren't judged: a draft that doesn't add up passes, and the computation answers it with blockers.
 */
import {
  type AccountsAllocation,
  ADJUSTMENT_CODES,
  ALLOCATION_METHODS,
  type CTDraft,
  REGIMES,
  RELIEF_STATES,
  RESIDENCES,
  REVIEW_STATES,
  type ReliefApplication,
} from '../../../public/shared/uk/ct-data.ts';
import { day, flag, id, list, Misfit, oneOf, record, text, whole } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';
import { penceText as pence, reviewed } from './review-proof.ts';

const ROWS = { max: 100 };
const said = text(2000, { min: 1 });

const evidence = reviewed(record({ review_state: oneOf(...REVIEW_STATES) }));
const reliefState = record({ state: oneOf(...RELIEF_STATES), evidence });

/**
 * Lets 0 to 99999 pass as text: "12" and the number 12 both give "12", while "012", "-1" and "1.5"
 * are refused. The computation hands the result to BigInt, which throws on text that is no whole
 * number.
 */
const count: Reader<string> = (value) => {
  if (!/^(0|[1-9]\d{0,4})$/.test(String(value))) throw new Misfit('must be a whole number');
  return String(value);
};

const adjustment = record({
  id,
  adjustment_code: oneOf(...ADJUSTMENT_CODES),
  sign: oneOf('add', 'deduct'),
  amount_minor: pence,
  statutory_basis: said,
  transaction_reference: id,
  source_line_id: id,
  period_start: day,
  period_end: day,
  evidence,
});

const registerRow = reviewed(
  record({
    id,
    origin_period_id: id,
    opening_minor: pence,
    used_minor: pence,
    closing_minor: pence,
    statutory_basis: said,
    transaction_reference: said,
    status: oneOf('reviewed_unsupported'),
  }),
);

/**
 * Both kinds of relief carry these fields. Their sum is checked later, in `reliefProblem`: the
 * origin amount must equal external use, previous use, applied and remaining together.
 */
const RELIEF = {
  id,
  origin_period_id: id,
  origin_amount_minor: pence,
  external_previous_use_minor: pence,
  previously_used_minor: pence,
  applied_minor: pence,
  remaining_minor: pence,
  eligibility_basis: said,
  statutory_basis: said,
  review_state: oneOf(...REVIEW_STATES),
};

const allowance = reviewed(
  record({
    ...RELIEF,
    kind: oneOf('capital_allowance'),
    source_entry_id: id,
    source_line_id: id,
    asset_reference: said,
    pool_reference: said,
    method: oneOf('externally_assessed'),
    opening_twdv_minor: pence,
    closing_twdv_minor: pence,
  }),
);

const loss = reviewed(
  record({
    ...RELIEF,
    kind: oneOf('loss_brought_forward'),
    origin_event_id: id,
    trade_reference: said,
    loss_vintage: oneOf('post_2017_04_01'),
    qualifying_profit_minor: pence,
    restriction_limit_minor: pence,
    same_trade_continues: flag,
    ownership_change: flag,
    group_relief: flag,
  }),
);

const relief: Reader<ReliefApplication> = (value) => {
  // Reads `kind` alone first, so that the rest is judged by the reader of that one kind and not
  // against both.
  const { kind } = record({ kind: oneOf('capital_allowance', 'loss_brought_forward') })(value);
  return kind === 'capital_allowance' ? allowance(value) : loss(value);
};

const allocation: Reader<AccountsAllocation> = reviewed(
  record({
    accounts_period_id: id,
    method: oneOf(...ALLOCATION_METHODS),
    pre_trading_treatment: oneOf('reviewed_nil_no_chargeable_activity'),
    statutory_basis: said,
    review_state: oneOf(...REVIEW_STATES),
    period_ids: list(id, { max: 30 }),
  }),
);

const DRAFT = reviewed(
  record({
    period_id: id,
    foundation_revision: whole(),
    tax_expense_account_id: id,
    ct_payable_account_id: id,
    company: record({ residence: oneOf(...RESIDENCES), regime: oneOf(...REGIMES), evidence }),
    period_evidence: record({ trade_commenced_on: day, evidence }),
    exempt_distributions_minor: pence,
    profits_evidence: evidence,
    associated_companies: record({
      count,
      basis: oneOf('distinct_companies_in_period'),
      unchanged_throughout_period: flag,
      evidence,
    }),
    adjustments: list(adjustment, ROWS),
    losses: reliefState,
    capital_allowances: reliefState,
    loss_register: list(registerRow, ROWS),
    allowance_register: list(registerRow, ROWS),
    relief_applications: list(relief, ROWS),
  }),
);

/** The editor's draft, by its form alone. Whether it agrees with the books is told by the working. */
export const ctDraft: Reader<CTDraft> = (value) => {
  const draft = DRAFT(value);
  // The allocation may be missing, so `DRAFT` doesn't name it and it is taken from the raw value.
  // This comes after `DRAFT` because taking a field from null would throw a TypeError. A missing
  // allocation stays missing; null counts as given and goes to the reader.
  const { accounts_allocation } = value as Partial<CTDraft>;
  return accounts_allocation === undefined
    ? draft
    : { ...draft, accounts_allocation: record({ accounts_allocation: allocation })(value).accounts_allocation };
};
