/*
 * Puts a list above the fields of a schedule row, so that one choice fills in ids and what belongs
 * to them. `periodFinder` draws on the context that is already there; `lineFinder` fetches
 * journals when its first row is drawn and keeps them for later rows. Both rely on `finder` to
 * keep list and fields in step: a choice writes the fields, and typing in them clears the choice.
 */
import { reasonOf } from '../../shared/reason-of.ts';
import type { JournalSources } from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { chooseLate } from './accounts-choices.ts';
import { savedRows, savedText } from './accounts-fields.ts';
import { signedEffect } from './accounts-sources.ts';
import { periodText, taxPeriods } from './ct-evidence-fields.ts';
import { inWords } from './fields.ts';
import type { Choices, PreparationEditor, PreparationTools, RowControl, ScheduleOptions } from './preparation-tools.ts';

type Help = NonNullable<ScheduleOptions['help']>;

/** Nobody knows ids by heart: a list above the fields fills them in. Whoever types there instead leaves the list. */
function finder(
  tools: PreparationTools,
  parent: HTMLElement,
  label: string,
  { choices, filled, fill }: Finding,
): HTMLSelectElement {
  // The list starts at whatever the last field holds, so that field must contain the same kind of
  // id as the choices. For posted lines that is the line's id, not the journal's.
  const chooser = tools.select(parent, label, [['', 'Choose, or enter it below'], ...choices], filled.at(-1)?.value);
  chooser.addEventListener('change', () => {
    // Going back to the blank choice leaves the fields as they are.
    if (chooser.value) fill(chooser.value);
  });
  for (const control of filled) {
    // Setting `value` from code fires no input event. `fill` can therefore write these fields
    // without clearing the choice that it was called for.
    control.addEventListener('input', () => {
      chooser.value = '';
    });
  }
  return chooser;
}

interface Finding {
  readonly choices: Choices;
  /** The last one holds the value that is chosen. */
  readonly filled: readonly RowControl[];
  readonly fill: (chosen: string) => void;
}

/** Finds the declared period from which an unused relief comes. */
export const periodFinder =
  ({ context, tools }: Pick<PreparationEditor, 'context' | 'tools'>): Help =>
  (parent, control) => {
    const origin = control('origin_period_id');
    finder(tools, parent, 'Declared origin period', {
      choices: taxPeriods(context).map((period) => [String(period.id), periodText(period)]),
      filled: [origin],
      fill(id) {
        origin.value = id;
      },
    });
  };

type Editor = Pick<PreparationEditor, 'context' | 'period' | 'tools' | 'get'>;

/** Finds the posted line that an adjustment takes out of the profit. The journals are read with the first adjustment. */
export function lineFinder(editor: Editor): Help {
  const { tools } = editor;
  // The promise is kept, not its result, so a second row drawn while the requests are still
  // running waits for the same ones. A failure is kept as well, and later rows then show the same
  // note.
  let reading: Promise<ReadonlyMap<string, PostedLine>> | undefined;
  return async (parent, control) => {
    reading ??= readLines(editor);
    try {
      const lines = await reading;
      // The row may have been removed during the wait. One that is no longer in the document is
      // left alone.
      if (parent.isConnected) drawLineFinder(tools, parent, lines, control);
    } catch (error) {
      if (parent.isConnected) tools.note(parent, `The posted lines are unavailable. ${reasonOf(error)}`);
    }
  };
}

/** A cost or an income that a tax adjustment can take out again. */
interface PostedLine {
  readonly id: string;
  readonly journalId: string;
  readonly isIncome: boolean;
  /**
   * Pence as digits without a sign; `isIncome` tells the direction.
   */
  readonly amount: string;
  readonly text: string;
}

function drawLineFinder(
  tools: PreparationTools,
  parent: HTMLElement,
  lines: ReadonlyMap<string, PostedLine>,
  control: (key: string) => RowControl,
): void {
  const [journal, line] = [control('transaction_reference'), control('source_line_id')];
  const [category, sign, amount] = [control('adjustment_code'), control('sign'), control('amount_minor')];
  const label = 'Posted cost or income';
  const textOf = ({ id, text }: PostedLine) => [id, text] as const;
  const kept = lines.get(line.value);
  // The full amount of the line last chosen. It tells an amount that was filled in from a part
  // that somebody typed.
  let whole = kept?.amount ?? '';
  // At first the list holds only the saved line, if it is among those read. The others are handed
  // to `chooseLate` below.
  const chooser = finder(tools, parent, label, {
    choices: kept ? [textOf(kept)] : [],
    filled: [journal, line],
    fill(id) {
      const chosen = lines.get(id);
      if (!chosen) return;
      journal.value = chosen.journalId;
      line.value = chosen.id;
      sign.value = chosen.isIncome ? 'deduct' : 'add';
      // Income settles the category. A cost only moves it away from exempt income, so a row
      // already set to depreciation keeps that.
      if (chosen.isIncome) category.value = 'exempt_income';
      else if (category.value === 'exempt_income') category.value = 'disallowable_expense';
      // A part of it that somebody has typed stays.
      if (!amount.value || amount.value === whole) amount.value = chosen.amount;
      // Updated even if the amount was left alone. After a line of 12000, choosing one of 5000
      // turns an untouched 12000 into 5000, while a typed 3000 stays; either way the next
      // comparison is with 5000.
      whole = chosen.amount;
    },
  });
  chooseLate(chooser, label, lines.size, () => [...lines.values()].map(textOf));
}

const journalsIn = ({ entries = [] }: Partial<JournalSources>) => entries;

/** From the accounts that the tax period begins with. */
async function readLines({ context, period, tools, get }: Editor): Promise<ReadonlyMap<string, PostedLine>> {
  const accounts = new Map(savedRows(context, 'accounts').map((account) => [savedText(account, 'id'), account]));
  // Keeps each accounts period that shares at least a day with the tax period. ISO dates sort
  // correctly as text. For a tax period from 2025-04-01 to 2026-03-31, accounts for the calendar
  // year 2025 are in, and accounts that end on 2025-03-31 are out.
  const periods = savedRows(context, 'accounts_periods').filter(
    ({ start, end }) => String(start) <= period.end && String(end) >= period.start,
  );
  // One failed request rejects them all, so the list is either complete or replaced by the note in
  // `lineFinder`.
  const answers = await Promise.all(
    periods.map(({ id }) => get(`/compliance/uk-accounts/sources?${new URLSearchParams({ period_id: String(id) })}`)),
  );
  const journals = answers.flatMap((answer) => journalsIn(fieldsOf(answer)));
  // Collected over all the answers before any line is looked at, since a reversal can lie in a
  // later accounts period than the journal it reverses.
  const reversed = new Set(journals.map(({ reversal_of }) => reversal_of));
  const lines = new Map<string, PostedLine>();
  for (const { id: journalId, entry_date, source_type, lines: posted } of journals) {
    // This drops the reversed journal. The reversal itself passes, but its lines have the opposite
    // effect and fail the test of signs below. Tax postings are left out by their source.
    if (reversed.has(journalId) || source_type === 'corporation_tax') continue;
    for (const line of posted) {
      const { type, code, name } = accounts.get(line.account_id) ?? {};
      const effect = signedEffect(line) ?? '0';
      const isIncome = type === 'Income' && effect.startsWith('-');
      // Costs count when positive and income when negative. An expense of "12000" stays, income of
      // "-5000" becomes 5000 with `isIncome` set, and an expense of "-300" or income of "200" is
      // skipped. So is a line whose account isn't in the context, as it has no type.
      if (!isIncome && (type !== 'Expense' || effect === '0' || effect.startsWith('-'))) continue;
      const amount = effect.replace('-', '');
      const text = [entry_date, `${code} ${name}`, tools.amount(amount), inWords(source_type || 'journal')].join(' · ');
      // Keyed by the line's id, so a line that comes in two answers is listed once.
      lines.set(line.id, { id: line.id, journalId, isIncome, amount, text });
    }
  }
  return lines;
}
