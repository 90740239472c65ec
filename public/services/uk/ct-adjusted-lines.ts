/*
 * Gives each tax adjustment a list of posted costs and income, and fills the adjustment's fields
 * from the line that is chosen. `lineFinder` keeps one shared reading of the journals, and
 * `readLines` turns them into a map by line id. Reversed journals, Corporation Tax journals and
 * lines that are neither a positive cost nor a negative income are left out of it.
 */
import { reasonOf } from '../../shared/reason-of.ts';
import type { JournalSources } from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../values/answer-reading.ts';
import { chooseLate } from './accounts-choices.ts';
import { savedRows, savedText } from './accounts-fields.ts';
import { signedEffect } from './accounts-sources.ts';
import { inWords } from './fields.ts';
import type { PreparationEditor, ScheduleOptions } from './preparation-tools.ts';

/** A cost or an income that a tax adjustment can take out again. */
interface PostedLine {
  readonly id: string;
  readonly journalId: string;
  readonly isIncome: boolean;
  /**
   * Without its sign; `isIncome` carries the direction instead.
   */
  readonly amount: string;
  readonly text: string;
}

type Finder = Pick<PreparationEditor, 'context' | 'period' | 'tools' | 'get'>;

/**
 * Nobody knows the ids of journals and their lines by heart: each adjustment has a list of the posted ones, which fills them in.
 * The journals are read with the first adjustment.
 */
export function lineFinder(about: Finder): NonNullable<ScheduleOptions['help']> {
  const { tools } = about;
  const label = 'Posted cost or income';
  let reading: Promise<ReadonlyMap<string, PostedLine>> | undefined;
  return async (place, control) => {
    // The promise is kept, not its result, so adjustments opened while the journals are still
    // loading share that one reading.
    reading ??= readLines(about);
    try {
      const lines = await reading;
      // The adjustment may have been removed during the wait, and then there is nothing left to
      // fill.
      if (!place.isConnected) return;
      const { sign, amount, journal, line, category } = {
        ...{ category: control('adjustment_code'), sign: control('sign'), amount: control('amount_minor') },
        ...{ journal: control('transaction_reference'), line: control('source_line_id') },
      };
      const textOf = ({ id, text }: PostedLine) => [id, text] as const;
      const kept = lines.get(line.value);
      // The list starts with just the saved line; the full set is handed to `chooseLate` as a
      // function.
      const choices = [['', 'Choose it here, or enter its UUIDs below'], ...(kept ? [textOf(kept)] : [])] as const;
      const chooser = tools.select(place, label, choices, kept?.id);
      chooseLate(chooser, label, lines.size, () => [...lines.values()].map(textOf));
      chooser.addEventListener('change', () => {
        const chosen = lines.get(chooser.value);
        // Going back to the empty choice finds no line and leaves the fields as they are.
        if (!chosen) return;
        journal.value = chosen.journalId;
        line.value = chosen.id;
        amount.value = chosen.amount;
        sign.value = chosen.isIncome ? 'deduct' : 'add';
        // An income line sets the category outright. A cost line replaces it only if it still says
        // exempt income, so a more exact cost category that was picked by hand survives.
        if (chosen.isIncome) category.value = 'exempt_income';
        else if (category.value === 'exempt_income') category.value = 'disallowable_expense';
      });
      // An id typed by hand may no longer fit the chosen line, so the list is reset. Values set by
      // the chooser above fire no input event and don't trigger this.
      for (const typed of [journal, line]) {
        typed.addEventListener('input', () => {
          chooser.value = '';
        });
      }
    } catch (error) {
      if (place.isConnected) tools.note(place, `The posted lines are unavailable. ${reasonOf(error)}`);
    }
  };
}

const journalsIn = ({ entries = [] }: Partial<JournalSources>) => entries;

/** From the accounts that the tax period begins with. */
async function readLines({ context, period, tools, get }: Finder): Promise<ReadonlyMap<string, PostedLine>> {
  const accounts = new Map(savedRows(context, 'accounts').map((account) => [savedText(account, 'id'), account]));
  // Keeps accounts periods that share at least one day with the tax period, both ends included.
  // Accounts from 2025-01-01 to 2025-12-31 overlap a tax period from 2025-04-01 to 2026-03-31.
  // Comparing as text works because such dates sort in calendar order.
  const periods = savedRows(context, 'accounts_periods').filter(
    ({ start, end }) => String(start) <= period.end && String(end) >= period.start,
  );
  // If one of these requests fails the whole reading fails, so a partial list is never offered.
  const answers = await Promise.all(
    periods.map(({ id }) => get(`/compliance/uk-accounts/sources?${new URLSearchParams({ period_id: String(id) })}`)),
  );
  const journals = answers.flatMap((answer) => journalsIn(fieldsOf(answer)));
  // Ids of the journals that another journal reverses; the loop skips them.
  const reversed = new Set(journals.map(({ reversal_of }) => reversal_of));
  const lines = new Map<string, PostedLine>();
  for (const { id: journalId, entry_date, source_type, lines: posted } of journals) {
    if (reversed.has(journalId) || source_type === 'corporation_tax') continue;
    for (const line of posted) {
      const { type, code, name } = accounts.get(line.account_id) ?? {};
      const effect = signedEffect(line) ?? '0';
      const isIncome = type === 'Income' && effect.startsWith('-');
      // Income counts when its effect is negative and a cost when it is positive. An income line
      // of '-2500' is kept with the amount '2500', while a cost line of '-2500' is dropped.
      if (!isIncome && (type !== 'Expense' || effect === '0' || effect.startsWith('-'))) continue;
      const amount = effect.replace('-', '');
      const text = [entry_date, `${code} ${name}`, tools.amount(amount), inWords(source_type || 'journal')].join(' · ');
      // Keyed by line id, so a line that comes back for two accounts periods is listed once.
      lines.set(line.id, { id: line.id, journalId, isIncome, amount, text });
    }
  }
  return lines;
}
