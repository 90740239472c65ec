/*
 * Draws the profit and loss statement into its tab and reads it again when the days, the
 * comparison or the refresh button ask for it. drawPL holds the chosen range, preset and mode in
 * local variables; the handlers change these first and then call load, which takes them as they
 * are at that moment. A load checks the days, asks for one or two periods, has reportMoney prove
 * the figures, shows the markup and only then reports what can be exported. If just the comparison
 * fails, the current period is still shown, but nothing is reported.
 */
import { phoneFilters, wordOptions } from '../../components/filters.ts';
import { presetName, statementHeader } from '../../components/statements/statement-header.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, icons, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { comparisonRange, type DayRange, profitLossComparison } from '../../services/report-comparison.ts';
import { unknownCostsNote } from '../../services/reports/unknown-costs.ts';
import { comparisonMarkup } from './comparison.ts';
import { type CellFigure, reportMoney } from './report-money.ts';
import { queryOf, rangeText, type StatementScope, statementRange } from './statement-scope.ts';
import { type StatementRequest, type StatementTab, showStatement } from './statement-tab.ts';
import {
  accountRow,
  dateField,
  figureCell,
  isNegative,
  needFields,
  onChoice,
  readStatement,
  rowsIn,
  type Section,
  statementTable,
  type Tone,
  totalRow,
} from './statement-table.ts';

/**
 * Only names the answer for readStatement and needFields. The request itself is put together in
 * readPeriods, so a new address has to be changed in both places.
 */
const PATH = 'GET /ledger/pl';

/**
 * The first word of a pair is the value of the select and travels as `mode` to comparisonRange and
 * profitLossComparison; the second is what people read.
 */
const MODES = [
  ['none', 'No comparison'],
  ['previous-period', 'Previous equal-length period'],
  ['previous-year', 'Previous year'],
] as const;

/**
 * One list gives the type, the buttons and the lookup of a clicked button, so a name added here
 * also needs its days in getPresetRange; otherwise it would get those of Last Month.
 */
const PRESETS = ['This Month', 'Last Month', 'This Year', 'All'] as const;
type Preset = (typeof PRESETS)[number];

/** The days of a preset. `today` is the business's. */
export function getPresetRange(preset: Preset, today: string): StatementScope {
  const month = today.slice(0, 7);
  if (preset === 'This Month') return { from: `${month}-01`, to: today };
  if (preset === 'This Year') return { from: `${today.slice(0, 4)}-01-01`, to: today };
  if (preset === 'All') return {};
  // The first of the month is read as midnight UTC and written back in UTC, so the local time zone
  // can't move the day. For today = 2024-03-15, 2024-03-01 less one day is 2024-02-29, which gives
  // 2024-02-01 to 2024-02-29. In January the same step leads into December of the year before.
  const last = new Date(Date.parse(`${month}-01`) - 86_400_000).toISOString().slice(0, 10);
  return { from: `${last.slice(0, 7)}-01`, to: last };
}

/** What a period earned and spent, beside an earlier one if somebody asks for it. */
export async function drawPL({ host, params, open, report }: StatementTab): Promise<void> {
  const asked = { from: params.get('from') ?? '', to: params.get('to') ?? '' };
  // Who asks for empty days means all of them.
  let preset: Preset | undefined = params.has('from') || params.has('to') ? undefined : 'This Month';
  let range: StatementScope = preset ? getPresetRange(preset, fiscalToday()) : asked;
  let mode = 'none';

  const load = open(async (request) => {
    if (Boolean(asked.from) !== Boolean(asked.to)) refuse('Provide both statement From and To dates.');
    // Runs before any request. The ids are those of the date fields in controlsMarkup, so that a
    // ScopeError can mark the right ones.
    statementRange(range, 'plFrom', 'plTo');
    const { answer, prior, error: failure } = await readPeriods(request, range, mode);
    // The raw comparison is split off, so that `current` holds one period only and the export gets
    // a comparison only after it has passed compare.
    const { comparison, ...current } = readStatement(answer, PATH, 'Profit & Loss', 'groups', 'net', 'expense');
    needFields(current.groups, `${PATH}.groups`, 'Income', 'Expense');
    // Throws if the statement can't be proved, and so has to stand before showStatement.
    const figure = reportMoney(current, 'pl', range);
    // Without a failure and without a prior range the result is { error: undefined }, which means
    // that no comparison was asked for.
    const compared = prior && failure === undefined ? compare(current, comparison, prior, mode) : { error: failure };
    showStatement(host, profitLossMarkup(current, figure, { range, preset, mode, compared }));
    // showStatement keeps the old controls and drops the new ones, so the pressed state in the
    // fresh markup would be lost without this.
    paintControls();
    // Ends before report, so a statement whose comparison failed can't be exported until a load
    // succeeds, for instance with No comparison.
    if (compared.error !== undefined) return;
    const { previous } = compared;
    const data = { ...current, income: current.income_total };
    report({
      data: previous ? { ...data, comparison: { mode, previous, consistency: SINGLE_SNAPSHOT } } : data,
      range: rangeText(range),
    });
  });

  /** The fields themselves stay from one statement to the next. */
  function paintControls(): void {
    // When preset is undefined no button matches, and all of them show as not pressed.
    for (const button of host.querySelectorAll<HTMLElement>('[data-preset]')) {
      button.ariaPressed = String(button.dataset.preset === preset);
    }
  }

  onChoice(host, (field, value) => {
    if (field === 'plCompare') mode = value;
    else {
      // A day changed by hand ends the preset, even if the days happen to be the same. Changing
      // the comparison leaves it alone.
      preset = undefined;
      // Every field other than plCompare and plFrom lands in `to`, so a new field among the
      // controls needs a branch of its own.
      range = { ...range, [field === 'plFrom' ? 'from' : 'to']: value };
      paintControls();
    }
    return load();
  });
  // Listens on the host, which outlives the markup inside it; closest also finds the button when
  // the click hits the icon within.
  host.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-preset], #plRefresh') : null;
    if (!button) return;
    // The refresh button has no data-preset, so nothing is found and the same range is simply read
    // again.
    const chosen = PRESETS.find((one) => one === button.dataset.preset);
    if (chosen) {
      preset = chosen;
      range = getPresetRange(chosen, fiscalToday());
      // All has no days, so the default turns both into '' and the fields are emptied.
      for (const [id, day = ''] of [
        ['plFrom', range.from],
        ['plTo', range.to],
      ] as const) {
        const field = part<HTMLInputElement>(host, `#${id}`);
        field.value = day;
        // A value set by code fires no event by itself. This one doesn't bubble, so a bubbling
        // listener on the host won't hear it.
        field.dispatchEvent(new Event('input'));
      }
      paintControls();
    }
    void load();
  });
  await load();
}

/**
 * The answer must carry this word before its two periods are compared, and the exported comparison
 * carries it on.
 */
const SINGLE_SNAPSHOT = 'single-snapshot';

/** Both periods in one answer, from one state of the books. Without the earlier one the current one still counts. */
async function readPeriods({ get, active }: StatementRequest, range: StatementScope, mode: string) {
  // Open days are left out of the query by queryOf.
  const ask = (days: Readonly<Record<string, string | undefined>>) => get(`/ledger/pl${queryOf(days)}`);
  let prior: DayRange | null = null;
  let error: unknown;
  try {
    prior = comparisonRange({ from: range.from, to: range.to }, mode);
    // The await has to stay inside the try: a returned promise that fails later would pass by the
    // catch and take the current period with it.
    if (prior) return { answer: await ask({ ...range, compare_from: prior.from, compare_to: prior.to }), prior };
  } catch (refusal) {
    // If something else was asked meanwhile, a second request would be wasted, so the failure goes
    // straight up.
    if (!active()) throw refusal;
    error = refusal;
  }
  // Reached without a comparison or after a failed one. Asks for the current days alone; if this
  // fails too, the whole load fails.
  return { answer: await ask({ ...range }), prior, error };
}

/**
 * Either empty, or previous and rows together, or an error.
 */
interface Compared {
  readonly previous?: Fields;
  readonly rows?: ReturnType<typeof profitLossComparison>;
  readonly error?: unknown;
}

/**
 * Hands a failure back as a value instead of throwing, because a bad earlier period must not take
 * the current statement off the screen.
 */
function compare(current: Fields, comparison: unknown, prior: DayRange, mode: string): Compared {
  try {
    const { consistency, previous: answer } = fieldsOf(comparison);
    if (consistency !== SINGLE_SNAPSHOT) {
      refuse('Comparison requires matching server support for a single ledger snapshot.');
    }
    const previous = fieldsOf(answer);
    // Called for its checks alone: the earlier period must pass the same proof, for exactly the
    // days in `prior`.
    reportMoney(previous, 'pl', { ...prior });
    return { previous, rows: profitLossComparison(current, previous, mode) };
  } catch (error) {
    return { error };
  }
}

interface Shown {
  readonly range: StatementScope;
  readonly preset: Preset | undefined;
  readonly mode: string;
  readonly compared: Compared;
}

function profitLossMarkup(statement: Fields, figure: CellFigure, { range, preset, mode, compared }: Shown): string {
  const { net, expense, income_total } = statement;
  const summary = fieldsOf(statement.summary);
  const groups = fieldsOf(statement.groups);
  const tone = isNegative(net) ? 'loss' : 'gain';
  // An empty list still gives one row, spanning both columns of the table, so that the section
  // says why it is bare.
  const accounts = (list: unknown, none: string, color: Tone) => {
    const rows = rowsIn(list).map((row) => accountRow(row, [figureCell(figure(row.amount), color)]));
    return rows.length > 0 ? rows : [html`<tr><td colspan="2" class="muted">${inMarkup(none)}</td></tr>`];
  };
  // The subtotal is the amount the statement gives; the rows above are not added up here.
  const section = (title: string, rows: readonly string[], total: string, amount: unknown): Section => ({
    title,
    rows: [
      ...rows,
      html`<tr class="stmt-subtotal"><th scope="row">${inMarkup(total)}</th>${figureCell(figure(amount))}</tr>`,
    ],
  });
  const card = (label: string, amount: unknown, below: string, belowAmount: unknown, color?: Tone) =>
    html`<div class="stmt-card">
      <h3>${inMarkup(label)}</h3>
      <p class="stmt-card__figure"><span class="num ${color ? `stmt-${color}` : ''}" data-no-i18n>${figure(amount)}</span></p>
      <p class="muted">${inMarkup(below)}: ${ownText(figure(belowAmount))}</p>
    </div>`;

  const uncosted = unknownCostsNote(Number(statement.uncosted_goods ?? 0)).markup;
  const header = statementHeader({
    title: inMarkup('Profit & Loss'),
    currency: String(statement.currency),
    ...range,
    controls: safeHtml(controlsMarkup(range, preset, mode)),
  });
  const cards =
    card('Sales revenue', summary.gross_sales, 'Sales returns', summary.returns) +
    card('Cost of Goods Sold', summary.cogs, 'Gross Profit', summary.gross_profit) +
    card('Net Income / Profit', net, 'Total Expenses', expense, tone);
  const table = statementTable({
    label: 'Profit and loss rows',
    columns: ['Account', 'Amount'],
    sections: [
      section(
        'Income',
        accounts(groups.Income, 'No revenue accounts posted in this date range', 'gain'),
        'Total income',
        income_total,
      ),
      section(
        'Cost of goods sold and expenses',
        accounts(groups.Expense, 'No expense accounts posted in this date range', 'loss'),
        'Total expenses',
        expense,
      ),
    ],
    footer: totalRow(inMarkup(isNegative(net) ? 'Net loss' : 'Net profit'), figureCell(figure(net), tone)),
  });
  return `${header}${comparisonMarkup(compared.rows, compared.error)}<div class="stmt-cards">${cards}</div>${uncosted}${table}`;
}

/**
 * Fills the controls for the first drawing. Later ones keep the controls already on the page, so
 * the handlers and paintControls have to bring those up to date.
 */
function controlsMarkup({ from = '', to = '' }: StatementScope, preset: Preset | undefined, mode: string): string {
  const presets = PRESETS.map(
    (name) =>
      html`<button type="button" class="chip chip--btn" data-preset="${name}" aria-pressed="${name === preset}">${presetName(name)}</button>`,
  );
  return html`<div class="preset-chips" role="group" aria-label="Statement period">${safeHtml(presets.join(''))}</div>
    ${safeHtml(
      phoneFilters(
        dateField('plFrom', 'From date', 'From date', from),
        dateField('plTo', 'To date', 'To date', to),
        html`<label class="f">${inMarkup('Compare')}<select id="plCompare" aria-label="Compare">${wordOptions(MODES, mode)}</select></label>`,
        html`<button type="button" class="btn" id="plRefresh" aria-label="Refresh figures" title="Refresh figures">${safeHtml(icons.refresh)}</button>`,
      ),
    )}`;
}
