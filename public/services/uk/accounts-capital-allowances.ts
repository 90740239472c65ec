/*
 * Draws the capital allowances part of the accounts and turns what stands in it back into facts
 * for the server. Saved facts fill the fields and rows first, and the two buttons add blank rows
 * to the same list. Each row leaves behind a function that reads its own fields, so nothing is
 * checked while people type. Only `read` checks: the period first, then the opening pools, then
 * the rows. Amounts stay text in pence all the way. What is lacking goes to `tools.fail`, and the
 * code after such a call counts on it not to return.
 */
import {
  type AllowanceAddition,
  type AllowanceDisposal,
  type CapitalAllowanceFacts,
  isPence,
} from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { choiceField, digitsField, type RowList, rowList, savedRows, typed } from './accounts-fields.ts';
import type { SourceTools } from './accounts-sources.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

const POOL_CHOICES = [
  ['main', 'Main pool (18%)'],
  ['special', 'Special rate pool (6%)'],
] as const;

/**
 * The first of each pair is what a saved row holds in `claim`, so a changed value would no longer
 * match rows saved before. The second is only read by people.
 */
const ADDITION_CHOICES = [
  ['aia', 'Annual investment allowance'],
  ['full_expensing', 'Full expensing (new main pool plant)'],
  ['fya_50', '50% first-year allowance (new special rate plant)'],
  ['pool', 'Into the pool'],
] as const;

/**
 * The same four values as for additions, in another order. A disposal keeps its choice as
 * `original_claim`.
 */
const DISPOSAL_CHOICES = [
  ['pool', 'Pooled'],
  ['aia', 'Annual investment allowance'],
  ['full_expensing', 'Full expensing'],
  ['fya_50', '50% first-year allowance'],
] as const;

/** What the facts of deferred tax are drawn with, and where they say what they lack. */
export interface FactsEditor {
  readonly helpers: PreparationTools;
  readonly tools: Pick<SourceTools, 'fail' | 'notice'>;
}

/** Reads an exact amount, or says which one isn't. */
export const exactReader =
  ({ fail }: Pick<SourceTools, 'fail'>) =>
  (text: string, what: string): string =>
    isPence(text) ? text : fail(`Enter an exact amount in pence for ${what}.`);

/** Additions and disposals share one list: they are numbered, and counted, together. */
type AllowanceRow = { readonly addition: () => AllowanceAddition } | { readonly disposal: () => AllowanceDisposal };

/** What was bought and sold, from which the server works out the tax written-down value. */
export function capitalAllowances({ helpers, tools }: FactsEditor, parent: HTMLElement, saved: Fields) {
  const exact = exactReader(tools);
  const { period, opening } = { period: fieldsOf(saved.period), opening: fieldsOf(saved.opening) };
  const el = helpers.section(parent, 'Capital allowances');
  const fields = helpers.grid(el);
  const start = helpers.field(fields, 'Capital allowance period start', 'date', period.start);
  const end = helpers.field(fields, 'Capital allowance period end', 'date', period.end);
  // An opening pool that is missing or empty in the saved facts starts as 0. The amounts in the
  // rows get no such start.
  const openingField = (label: string, key: string) => digitsField(helpers, fields, label, opening[key] || '0');
  const main = openingField('Opening main pool (GBP pence)', 'main_minor');
  const special = openingField('Opening special rate pool (GBP pence)', 'special_minor');
  // Only a saved `true` ticks a box, here and in the rows: a missing value or the text "true"
  // leaves it empty.
  const smallPools = helpers.check(el, 'Write off small pools of GBP 1,000 or less', saved.claim_small_pools === true);

  // The limit is for both kinds of row: 150 additions leave room for 50 disposals.
  const rows: RowList<AllowanceRow> = rowList(helpers, el, {
    most: 200,
    // Goes to the notice and not through `fail`: a row is being added here, and there is no
    // reading to break off.
    full: () => {
      tools.notice.textContent = 'At most 200 capital allowance rows are retained here.';
    },
  });

  const add = (kept: Fields = {}) =>
    rows.add('Addition', (row) => {
      const grid = helpers.grid(row);
      const asset = helpers.field(grid, 'Asset', 'text', kept.reference);
      const bought = helpers.field(grid, 'Date bought', 'date', kept.date);
      const pool = choiceField(helpers, grid, 'Pool', POOL_CHOICES, kept.pool);
      const cost = digitsField(helpers, grid, 'Cost (GBP pence)', kept.cost_minor);
      const isNew = helpers.check(row, 'New and unused', kept.new_unused === true);
      const isCar = helpers.check(row, 'A car', kept.car === true);
      const claim = choiceField(helpers, row, 'Claim', ADDITION_CHOICES, kept.claim);
      // Runs at each reading, not when the row is drawn, so it takes the fields as they stand
      // then. The name is checked before the cost, because the message about the cost names the
      // asset.
      const addition = () => {
        const [reference, date] = [typed(asset), typed(bought)];
        if (!reference || !date) tools.fail('Name and date each capital allowance addition.');
        const cost_minor = exact(typed(cost), `the cost of ${reference}`);
        const flags = { new_unused: isNew.checked, car: isCar.checked };
        return { reference, date, cost_minor, pool: pool.read(), ...flags, claim: claim.read() };
      };
      // The key tells `read` which kind of row this is. The list gets the function uncalled, so
      // collecting the rows checks none of them yet.
      return () => ({ addition });
    });

  const dispose = (kept: Fields = {}) =>
    rows.add('Disposal', (row) => {
      const grid = helpers.grid(row);
      const asset = helpers.field(grid, 'Asset', 'text', kept.reference);
      const sold = helpers.field(grid, 'Date sold', 'date', kept.date);
      const pool = choiceField(helpers, grid, 'Pool', POOL_CHOICES, kept.pool);
      const proceeds = digitsField(helpers, grid, 'Proceeds (GBP pence)', kept.proceeds_minor);
      const cost = digitsField(helpers, grid, 'Original cost (GBP pence)', kept.original_cost_minor);
      const claim = choiceField(helpers, grid, 'How it was claimed', DISPOSAL_CHOICES, kept.original_claim);
      const disposal = () => {
        const [reference, date] = [typed(asset), typed(sold)];
        if (!reference || !date) tools.fail('Name and date each capital allowance disposal.');
        const proceeds_minor = exact(typed(proceeds), `the proceeds of ${reference}`);
        const original_cost_minor = exact(typed(cost), `the original cost of ${reference}`);
        const amounts = { proceeds_minor, original_cost_minor };
        return { reference, date, ...amounts, pool: pool.read(), original_claim: claim.read() };
      };
      return () => ({ disposal });
    });

  // Additions come before disposals, whatever their order was on the screen: rows entered as
  // addition, disposal, addition come back as addition, addition, disposal.
  for (const row of savedRows(saved, 'additions')) add(row);
  for (const row of savedRows(saved, 'disposals')) dispose(row);
  // Wrapped so that nothing the button may pass on is taken for a saved row.
  el.append(
    helpers.button('Add capital allowance addition', () => add()),
    helpers.button('Add capital allowance disposal', () => dispose()),
  );

  return {
    el,
    read(): CapitalAllowanceFacts {
      const dates = { start: typed(start), end: typed(end) };
      if (!dates.start || !dates.end) tools.fail('Give the capital allowance period.');
      const pools = {
        main_minor: exact(typed(main), 'the opening main pool'),
        special_minor: exact(typed(special), 'the opening special rate pool'),
      };
      const read = rows.read();
      // All additions are read before any disposal. If row 1 is a disposal without a date and row
      // 2 an addition without one, the addition is reported first. Within each kind the order of
      // the list stays.
      return {
        period: dates,
        opening: pools,
        claim_small_pools: smallPools.checked,
        additions: read.flatMap((row) => ('addition' in row ? row.addition() : [])),
        disposals: read.flatMap((row) => ('disposal' in row ? row.disposal() : [])),
      };
    },
  };
}
