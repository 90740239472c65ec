import { type FiscalPeriod, readFiscalPeriod } from '../../../packages/accounting-core/offline-sales-context.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { type Fields, isText, refuse } from '../answers/answer-reading.ts';
import { ledgerSummary } from '../ledger-summary-contract.ts';
import { readDueSums } from '../parties/due-sums.ts';
import { directorMetrics } from './director-metrics.ts';
import { type Settled, settled } from './panel-read.ts';

/** What only the server knows of the business's targets and controls. */
export interface DirectorKnowledge {
  readonly settings: Fields;
  /** What customers should have paid by now. */
  readonly overdue: bigint;
  readonly budget: MonthBudget;
  /** The days up to which bank accounts were reconciled, the latest last. */
  readonly reconciled: readonly string[];
  readonly periods: readonly FiscalPeriod[];
  /** Journals that look as if they were posted twice, or at night. */
  readonly suspicious: number;
  readonly entries: readonly LargeEntry[];
}

/** What each source of the director's view says, or why it says nothing. */
export type DirectorSources = { readonly [Name in keyof DirectorKnowledge]: Settled<DirectorKnowledge[Name]> };

export interface MonthBudget {
  readonly accounts: number;
  readonly limit: bigint;
  readonly spent: bigint;
}

/** An entry that somebody else posted, from the amount on of which the director wants to know. */
export interface LargeEntry {
  readonly entry_date: string;
  readonly posted_at: string;
  readonly reference: string;
  readonly memo: string;
  readonly posted_by: string;
  readonly total: string;
}

const UNREADABLE = 'the answer could not be read';
export const BUDGETS_ARE_OFF = 'Budgets are part of Advanced Accounting, which is switched off';

interface Question {
  get(path: string): Promise<unknown>;
  readonly currency: string;
  /** YYYY-MM. */
  readonly month: string;
  /** The settings of the business as they were known before. */
  readonly settings: Fields | null | undefined;
  /** Whether there is a screen on which bank accounts are reconciled. */
  readonly canReconcile: boolean;
}

/** Asks for all of it side by side. Each source is there or says why not, whatever became of the others. */
export async function askDirectorSources({
  get,
  currency,
  month,
  canReconcile,
  ...known
}: Question): Promise<DirectorSources> {
  const ask = <Value>(path: string, read: (answer: unknown) => Value) => settled(async () => read(await get(path)));
  const settings = ask('/settings', (answer) => (isRecord(answer) ? answer : refuse(UNREADABLE)));
  const ownSettings = settings.then((answer) => (answer.ok ? answer.value : known.settings));
  const modules = ask('/modules', (answer) =>
    rowsOf(answer).some(({ id, enabled }) => id === 'advanced-accounting' && enabled === true),
  );
  const budget = modules.then((hasBudgets): Promise<Settled<MonthBudget>> | Settled<MonthBudget> => {
    if (!hasBudgets.ok) return hasBudgets;
    if (!hasBudgets.value) return { ok: false, reason: BUDGETS_ARE_OFF, isForRole: false };
    return ask(`/budgets?period=${month}`, (answer) => readBudget(answer, currency));
  });
  const entries = ownSettings.then((settings) => {
    const threshold = encodeURIComponent(directorMetrics.targets(settings).largeEntry);
    return ask(`/reports/director-controls?days=7&threshold=${threshold}`, readLargeEntries);
  });
  const overdue = settled(async () =>
    ledgerSummary.minor((await readDueSums(get, currency, false)).overdue.amount, currency),
  );
  const reconciled = canReconcile ? ask('/reconciliations', readReconciled) : settled(async () => []);
  const periods = ask('/fiscal-periods', (answer) =>
    rowsOf(answer).map((row) => readFiscalPeriod(row) ?? refuse(UNREADABLE)),
  );
  const suspicious = ask('/journal/anomalies', (answer) => {
    const count = isRecord(answer) ? answer.count : undefined;
    return Number.isSafeInteger(count) ? Number(count) : refuse(UNREADABLE);
  });
  return {
    settings: await settings,
    overdue: await overdue,
    budget: await budget,
    reconciled: await reconciled,
    periods: await periods,
    suspicious: await suspicious,
    entries: await entries,
  };
}

/** The large entries that nobody has reviewed. The day alone is what earlier releases kept of a review. */
export function unreviewed(entries: readonly LargeEntry[], settings: Fields | null | undefined): LargeEntry[] {
  const { director_large_reviewed_to: seen, director_large_reviewed_at: day = '' } = settings ?? {};
  return entries.filter(({ posted_at, entry_date }) => (seen ? posted_at > String(seen) : entry_date > String(day)));
}

const rowsOf = (answer: unknown): Fields[] =>
  Array.isArray(answer) && answer.every(isRecord) ? answer : refuse(UNREADABLE);

function readBudget(answer: unknown, currency: string): MonthBudget {
  const budgets = rowsOf(isRecord(answer) ? answer.budgets : undefined);
  const total = (name: string) => {
    try {
      return sum(budgets.map((budget) => ledgerSummary.minor(budget[name], currency)));
    } catch {
      return refuse('a budget figure is unreadable');
    }
  };
  return { accounts: budgets.length, limit: total('limit_amount'), spent: total('actual_spent') };
}

const readReconciled = (answer: unknown): string[] =>
  rowsOf(answer)
    .filter(({ status }) => status === 'completed')
    .map(({ statement_date }) => (isText(statement_date) ? statement_date.slice(0, 10) : refuse(UNREADABLE)))
    .sort();

function readLargeEntries(answer: unknown): LargeEntry[] {
  return rowsOf(isRecord(answer) ? answer.large_entries : undefined).map((row) => {
    const text = (name: string) => String(row[name] ?? '');
    const { entry_date, posted_at, total } = row;
    if (![entry_date, posted_at, total].every(isText)) return refuse(UNREADABLE);
    return {
      entry_date: text('entry_date'),
      posted_at: text('posted_at'),
      reference: text('reference'),
      memo: text('memo'),
      posted_by: text('posted_by'),
      total: text('total'),
    };
  });
}
