/*
 * Draws the fieldset for deferred tax and turns what stands in it into one DeferredTaxFacts
 * record. The controls begin with the saved values, and nothing is judged until `read` runs; the
 * first value that is missing or inexact then ends the reading through `tools.fail`. The tax
 * written-down value comes either from its own field or from the capital allowances, as a tick box
 * decides. Revalued assets and other timing differences are lists of rows, where each row brings
 * its own reader and the list calls them in order.
 */
import {
  type DeferredTaxFacts,
  isPence,
  type Revaluation,
  type TimingDifference,
} from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { capitalAllowances, exactReader, type FactsEditor } from './accounts-capital-allowances.ts';
import { choiceField, digitsField, type RowList, rowList, savedRows, showIf, typed } from './accounts-fields.ts';
import type { Fields } from './preparation-tools.ts';

/**
 * The main rate stands first because `choiceField` falls back on the first key when the saved one
 * is unknown or missing.
 */
const RATE_CHOICES = [
  ['main', 'Main rate 25%'],
  ['small_profits', 'Small profits rate 19%'],
  ['marginal_average', 'Reviewed marginal relief average'],
] as const;

/**
 * The empty key comes first, so a new row starts undecided; the row's reader refuses it.
 */
const DIRECTION_CHOICES = [
  ['', 'Choose taxable or deductible'],
  ['taxable', 'Taxable'],
  ['deductible', 'Deductible'],
] as const;

/** In parts per million. */
const FIXED_RATES = { main: '250000', small_profits: '190000' } as const;

export interface DeferredTax {
  readonly el: HTMLFieldSetElement;
  /** Fails with a sentence at the first thing that isn't complete and exact. */
  read(): DeferredTaxFacts;
}

/** The reviewed facts from which the server measures the provision for deferred tax. */
export function deferredTax(editor: FactsEditor, parent: HTMLElement, saved: Fields): DeferredTax {
  const { helpers, tools } = editor;
  const el = helpers.section(parent, 'Deferred tax facts');
  const fields = helpers.grid(el);
  const writtenDown = digitsField(
    helpers,
    fields,
    'Tax written-down value of fixed assets (GBP pence)',
    saved.tax_written_down_value_minor,
  );
  // Starts at 0 where nothing was saved, so a company without losses has nothing to fill in. The
  // written-down value above has no such default.
  const losses = digitsField(
    helpers,
    fields,
    'Unused trading losses carried forward (GBP pence)',
    saved.losses_carried_forward_minor || '0',
  );
  // Only a stored `true` ticks the box; a missing key or the text 'true' leaves it clear.
  const tick = (label: string, key: string) => helpers.check(el, label, saved[key] === true);
  const areLossesProbable = tick('Recovery of the losses is probable', 'losses_recovery_probable');
  const isAssetProbable = tick('Recovery of a net deferred tax asset is probable', 'asset_recovery_probable');

  const basis = choiceField(helpers, el, 'Rate expected on reversal', RATE_CHOICES, saved.rate_basis);
  // The saved rate is put back only if it was a marginal average. With the main rate, `rate_ppm`
  // holds 250000 from FIXED_RATES, which would otherwise turn up here as if somebody had typed it.
  const marginal = digitsField(
    helpers,
    el,
    'Marginal average rate in parts per million, e.g. 235000 for 23.5%',
    saved.rate_basis === 'marginal_average' ? saved.rate_ppm : '',
  );
  const rateSource = helpers.field(el, 'Enacted rate source', 'text', saved.rate_source_reference);

  const savedAllowances = fieldsOf(saved.capital_allowances);
  // The presence of the key decides, not its content: `read` writes either `capital_allowances` or
  // `tax_written_down_value_minor`, so the key tells which way was saved.
  const isComputed = helpers.check(
    el,
    'Compute the tax written-down value from capital allowances',
    'capital_allowances' in saved,
  );
  const allowances = capitalAllowances(editor, el, savedAllowances);
  const revaluations = revaluedAssets(editor, el, savedRows(saved, 'revaluations'));
  const differences = timingDifferences(editor, el, savedRows(saved, 'other_differences'));

  function showAsked(): void {
    showIf(basis.read() === 'marginal_average', marginal);
    showIf(isComputed.checked, allowances.el);
    showIf(!isComputed.checked, writtenDown);
  }
  for (const control of [basis.control, isComputed]) control.addEventListener('change', showAsked);
  // No change event comes for saved values, so the first showing is done by hand.
  showAsked();

  const exact = exactReader(tools);

  return {
    el,
    // The order of these reads settles which complaint comes first: the rows, then the rate
    // source, the rate, the written-down value and the losses.
    read() {
      const other_differences = differences.read();
      const revalued = revaluations.read();
      const rate_source_reference = typed(rateSource) || tools.fail('Name the enacted rate source.');
      const rate_basis = basis.read();
      // With 'main' this is '250000' from the table, and the hidden marginal field isn't read at
      // all. With 'marginal_average', 23.5% has to be typed as 235000.
      const rate_ppm =
        rate_basis === 'marginal_average'
          ? exact(typed(marginal), 'the marginal average rate')
          : FIXED_RATES[rate_basis];
      // Just one of the two keys goes into the record. The field that isn't asked is not read, so
      // leftovers in it can't stop the reading.
      const value = isComputed.checked
        ? { capital_allowances: allowances.read() }
        : { tax_written_down_value_minor: exact(typed(writtenDown), 'the tax written-down value') };
      // Without revalued assets the `revaluations` key is left out altogether, while
      // `other_differences` is there even when it is empty.
      return {
        ...value,
        losses_carried_forward_minor: exact(typed(losses), 'losses carried forward'),
        losses_recovery_probable: areLossesProbable.checked,
        asset_recovery_probable: isAssetProbable.checked,
        other_differences,
        rate_basis,
        rate_ppm,
        rate_source_reference,
        ...(revalued.length > 0 && { revaluations: revalued }),
      };
    },
  };
}

function revaluedAssets({ helpers, tools }: FactsEditor, parent: HTMLElement, saved: readonly Fields[]) {
  const area = helpers.section(parent, 'Revalued assets');
  // The limit counts the rows that are present. After one of 50 is removed another can be added,
  // and its title says 51, since numbers go on.
  const rows: RowList<Revaluation> = rowList(helpers, area, {
    most: 50,
    full: () => say(tools, 'At most 50 revaluations are retained.'),
  });
  const add = (kept: Fields = {}) =>
    rows.add('Revalued asset', (row) => {
      const grid = helpers.grid(row);
      const name = helpers.field(grid, 'Revalued asset', 'text', kept.description);
      const amount = digitsField(helpers, grid, 'Revalued amount (GBP pence)', kept.revalued_amount_minor);
      const base = digitsField(helpers, grid, 'Tax base (GBP pence)', kept.tax_base_minor);
      return () => {
        // Read before the amounts, because their messages name the asset by this description.
        const description = typed(name) || tools.fail('Describe each revalued asset.');
        const exact = (text: string, what: string) =>
          isPence(text) ? text : tools.fail(`Enter an exact ${what} in pence for ${description}.`);
        return {
          description,
          revalued_amount_minor: exact(typed(amount), 'revalued amount'),
          tax_base_minor: exact(typed(base), 'tax base'),
        };
      };
    });
  for (const row of saved) add(row);
  // Has to be a direct child of `area`: when a row is removed, `rowList` moves the focus to the
  // first button directly under the parent.
  area.append(helpers.button('Add revalued asset', () => add()));
  return rows;
}

function timingDifferences({ helpers, tools }: FactsEditor, parent: HTMLElement, saved: readonly Fields[]) {
  const area = helpers.section(parent, 'Other timing differences');
  const rows: RowList<TimingDifference> = rowList(helpers, area, {
    most: 50,
    full: () => say(tools, 'At most 50 other timing differences are retained.'),
    // Without this the button would take its words from the row's label and say "Remove other
    // timing difference".
    remove: () => 'Remove timing difference',
  });
  const add = (kept: Fields = {}) =>
    rows.add('Other timing difference', (row) => {
      const grid = helpers.grid(row);
      const way = choiceField(helpers, grid, 'Direction', DIRECTION_CHOICES, kept.direction);
      const amount = digitsField(helpers, grid, 'Amount (GBP pence)', kept.amount_minor);
      const words = helpers.field(grid, 'Description', 'text', kept.description);
      return () => {
        const direction = way.read() || tools.fail('Choose taxable or deductible for each other timing difference.');
        const amount_minor = typed(amount);
        // Which way the difference works is told by `direction`, not by a minus, and a difference
        // of 0 is refused as well.
        if (!isPence(amount_minor) || amount_minor === '0') {
          tools.fail('Enter an exact nonzero amount in pence for each other timing difference.');
        }
        const description = typed(words) || tools.fail('Describe each other timing difference.');
        return { description, direction, amount_minor };
      };
    });
  for (const row of saved) add(row);
  area.append(helpers.button('Add timing difference', () => add()));
  return rows;
}

/**
 * Shows a message without ending anything, unlike `tools.fail`: a click on the button of a full
 * list leaves the rows as they are.
 */
function say({ notice }: FactsEditor['tools'], text: string): void {
  notice.textContent = text;
}
