/*
 * Draws the retained relief and allocation evidence as tables of labels and texts. The lists below
 * decide which members appear, in which order and under which label, while `factReader` picks the
 * format from the member's name. Data that is absent is shown as unavailable and not as zero. An
 * amount that is present but not exact throws instead, and that ends the drawing.
 */
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import { exactReader } from './ct-exact-figures.ts';
import type { UKFields } from './fields.ts';

/** The reliefs that a tax period used, and how the profit in the accounts belongs to it. */
export function renderUKCTEvidenceWorking(
  parent: HTMLElement,
  { relief_register_digest, relief_applications: reliefs, accounts_allocation }: Fields,
  tools: Pick<UKFields, 'table' | 'amount'>,
): void {
  // `table` is called on its own from here on, without `tools` before it, so an implementation
  // mustn't rely on `this`.
  const { table } = tools;
  const read = factReader(tools);
  // A member that the source lacks still gets its row, since `read` turns undefined into a text.
  // Gaps in the evidence stay visible that way.
  const rows = (source: Fields, facts: Facts) =>
    facts.map(([label, name]) => [label, read(name, source[name])] as const);

  table(parent, 'Relief register evidence', [
    ['Register digest', read('relief_register_digest', relief_register_digest)],
    ['Applications', countOf(reliefs)],
  ]);
  // The kind picks both the title and the middle group of rows. Shared facts come first and the
  // review last, so both kinds read alike. A value that isn't a list draws no tables here.
  for (const relief of rowsIn(reliefs)) {
    const isAllowance = relief.kind === 'capital_allowance';
    const title = `Retained ${isAllowance ? 'capital allowance' : 'brought-forward loss'} application`;
    table(parent, title, rows(relief, [...RELIEF, ...(isAllowance ? ALLOWANCE : LOSS), ...REVIEW]));
  }

  // A missing allocation still gets a table under the usual title, so that it is seen to be
  // missing. The rest of the function reads its members, hence the return.
  if (!accounts_allocation) {
    table(parent, ALLOCATION_TITLE, [['Allocation evidence', UNAVAILABLE]]);
    return;
  }
  const allocation = fieldsOf(accounts_allocation);
  const accounts = fieldsOf(allocation.accounts_period);
  // The id comes from the nested accounts period if it has one, else from the allocation itself.
  // `??` falls back for null and undefined only, so an empty id in the nested record is kept and
  // shown as unavailable.
  table(parent, ALLOCATION_TITLE, [
    ['Original accounts period', read('id', accounts.id ?? allocation.accounts_period_id)],
    ['Accounts dates', datesOf(accounts)],
    ...rows(allocation, ALLOCATION),
    ['Reconciliation', RECONCILED.get(allocation.reconciled) ?? UNAVAILABLE],
    ['Allocation blockers', blockersOf(allocation.blockers)],
    ...rows(allocation, REVIEW),
  ]);
  for (const period of rowsIn(allocation.allocations)) {
    table(parent, `Allocated CT period ${read('period_id', period.period_id)}`, [
      ['CT dates', datesOf(period)],
      ...rows(period, ALLOCATED),
    ]);
  }
}

/** Labels with the members that they show. */
type Facts = readonly (readonly [label: string, name: string])[];

/**
 * A name here does two jobs: it finds the member and chooses its format. `applied_minor` is shown
 * as money because of its ending, `origin_key` as plain text.
 */
const RELIEF: Facts = [
  ['Application ID', 'id'],
  ['Original relief identity', 'origin_key'],
  ['Original period', 'origin_period_id'],
  ['Original relief', 'origin_amount_minor'],
  ['Previous external use', 'external_previous_use_minor'],
  ['Previous retained use', 'previously_used_minor'],
  ['Applied this period', 'applied_minor'],
  ['Cumulative use', 'cumulative_used_minor'],
  ['Remaining relief', 'remaining_minor'],
  ['Eligibility assessment', 'eligibility_basis'],
  ['Statutory basis', 'statutory_basis'],
  ['Assessment', 'assessment'],
];

const ALLOWANCE: Facts = [
  ['Original asset journal', 'source_entry_id'],
  ['Original asset journal line', 'source_line_id'],
  ['Asset reference', 'asset_reference'],
  ['Pool reference', 'pool_reference'],
  ['Assessment method', 'method'],
  ['Opening TWDV', 'opening_twdv_minor'],
  ['Closing TWDV', 'closing_twdv_minor'],
];

const LOSS: Facts = [
  ['Original loss event', 'origin_event_id'],
  ['Trade reference', 'trade_reference'],
  ['Loss vintage', 'loss_vintage'],
  ['Same trade continues', 'same_trade_continues'],
  ['Ownership change', 'ownership_change'],
  ['Group relief', 'group_relief'],
  ['Qualifying profit', 'qualifying_profit_minor'],
  ['Restriction limit', 'restriction_limit_minor'],
];

/**
 * Shared by the relief tables and the allocation table, so a row added here appears in both.
 */
const REVIEW: Facts = [
  ['Review state', 'review_state'],
  ['Reviewer', 'reviewer'],
  ['Source reference', 'source_reference'],
  ['Evidence SHA-256', 'evidence_sha256'],
];

const ALLOCATION_TITLE = 'Accounts to CT period allocation';

const ALLOCATION: Facts = [
  ['Original accounts snapshot SHA-256', 'accounts_snapshot_sha256'],
  ['Accounts profit before tax', 'accounts_pbt_minor'],
  ['Pre-trading profit before tax', 'pre_trading_pbt_minor'],
  ['Trading profit before tax', 'trading_pbt_minor'],
  ['Trading days', 'trading_days'],
  ['Allocation method', 'method'],
  ['Pre-trading treatment', 'pre_trading_treatment'],
  ['Statutory basis', 'statutory_basis'],
];

/**
 * The same share is shown twice, exact and in whole pence. A third of 1000 pence has the exact
 * form "1000/3 GBP pence — retained exactly", which no whole number of pence can give.
 */
const ALLOCATED: Facts = [
  ['Allocated days', 'days'],
  ['Exact allocated profit before tax', 'pbt_rational_minor'],
  ['Whole-penny allocated profit before tax', 'pbt_minor'],
];

const UNAVAILABLE = 'Unavailable — not established';
/**
 * Members named here are answered with yes or no. A new decision must be added, or `true` would be
 * shown as the bare word.
 */
const DECISIONS = ['same_trade_continues', 'ownership_change', 'group_relief'];
/**
 * A `Map` compares its keys without conversion, so only the booleans are found. The text "true"
 * isn't, and falls through to the wording for an open decision.
 */
const DECIDED = new Map<unknown, string>([
  [true, 'Yes — reviewed'],
  [false, 'No — reviewed'],
]);
const RECONCILED = new Map<unknown, string>([
  [true, 'Reconciled'],
  [false, 'Not reconciled'],
]);

/** A member's name tells what it is: pence, a fraction of them, a decision or a text. */
function factReader(tools: Pick<UKFields, 'amount'>) {
  const { pence, fraction } = exactReader(tools, {
    figure: 'Exact CT evidence amount is unavailable.',
    fraction: 'Exact CT evidence amount is unavailable.',
    denominator: 'Exact CT allocation denominator is unavailable.',
  });
  // The order of the tests matters. Decisions come before the check for null, so a missing one
  // reads "Not assessed" and not as unavailable. `_rational_minor` comes before `_minor` because
  // it ends in that as well: `pbt_rational_minor` would otherwise reach `pence`, which throws for
  // an object. A zero amount, "0", is shown as an amount.
  return (name: string, value: unknown): string => {
    if (DECISIONS.includes(name)) return DECIDED.get(value) ?? 'Not assessed';
    if (value === undefined || value === null) return UNAVAILABLE;
    if (name.endsWith('_rational_minor')) return fraction(value);
    if (name.endsWith('_minor')) return pence(value);
    return value === '' ? UNAVAILABLE : String(value);
  };
}

const rowsIn = (value: unknown): Fields[] => (isList(value) ? value.map(fieldsOf) : []);

/**
 * Half a range isn't shown: with a start but no end the dates count as unavailable.
 */
const datesOf = ({ start, end }: Fields): string => (start && end ? `${start} to ${end}` : UNAVAILABLE);

/**
 * No list and an empty list mean different things: the first says that nothing is known, the
 * second that no application was retained, which isn't a review with a nil result.
 */
function countOf(reliefs: unknown): string {
  if (!isList(reliefs)) return UNAVAILABLE;
  return reliefs.length === 0
    ? 'No applications retained — use the separate explicit relief assessment'
    : `${reliefs.length} retained applications`;
}

function blockersOf(blockers: unknown): string {
  if (!isList(blockers)) return UNAVAILABLE;
  return blockers.length === 0 ? 'No allocation blockers retained' : blockers.join(' · ');
}
