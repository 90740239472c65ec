/*
 * Builds the register of posted payroll runs, as a printable model and as CSV rows. Both go
 * through readRegister, which checks the runs and gives each figure twice: as exact minor units
 * for adding up and as text for showing. A single row can also be read afresh from the server,
 * with its currency looked up on the way. That path stops when the caller's list is no longer
 * current.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';
import { fieldsOf, readRows, refuse } from '../answers/answer-reading.ts';
import { fiscalMoment } from '../fiscal-date.ts';
import type { DocumentIdentity } from './letterhead.ts';
import { sumOf } from './paper-source.ts';
import { type PayrollRead, readPayrollCurrency, underLetterhead } from './payroll-document.ts';
import { type PayrollMoney, payrollAmounts, payrollMinor, readPayrollRun } from './payroll-run.ts';

/** A run as the server has it now, and its row in the list on the screen. */
export interface PayrollEntry {
  readonly run: unknown;
  readonly summary: unknown;
}

/** One run in the CSV file; the names are the headings. */
export type PayrollCsvRow = Readonly<Record<'Run' | 'From' | 'To' | 'Currency' | PayrollFigure, string>>;

/**
 * Taken from the table below, so a figure added there becomes a required CSV heading as well.
 */
type PayrollFigure = (typeof FIGURES)[number][0];

/**
 * The order matters: a figure's position here is its index in `minor` and `amounts`, and its place
 * among the columns.
 */
const FIGURES = [
  ['Gross', 'gross_minor'],
  ['Tax', 'tax_withheld_minor'],
  ['Net accrued', 'net_pay_minor'],
  ['Cash settled', 'net_paid_minor'],
  ['Net remaining', 'net_remaining_minor'],
] as const;

/**
 * Exactly 100 runs pass and 101 are refused, not cut short. The register's party line names the
 * same number in words.
 */
const MOST_RUNS = 100;

/** All runs whose wages are in the books. */
export function payrollRegisterModel(
  entries: readonly PayrollEntry[],
  currency: string,
  money: PayrollMoney,
  identity: DocumentIdentity,
): AccountingDocumentModel {
  const runs = readRegister(entries, currency, money);
  const columns = FIGURES.map(([name]) => name);
  // Column 0 holds the run and its period, so the five figures are amount columns 1 to 5. Totals
  // add minor units, not the written amounts. That works across periods because payrollAmounts has
  // refused any run whose currency scale differs from the present one.
  return underLetterhead(identity, {
    title: say('Posted payroll register'),
    party: say('Posted and paid runs in the displayed latest 100 runs'),
    currency,
    date: say(['Generated {time}', { time: fiscalMoment() }]),
    columns: ['Run / period', ...columns],
    columnWidths: [123, ...columns.map(() => 80)],
    amountColumns: columns.map((_, at) => at + 1),
    rows: runs.map(({ number, period, amounts }) => [
      `${number} · ${say(['{from} to {to}', { from: period.start, to: period.end }])}`,
      ...amounts,
    ]),
    totals: columns.map((name, at) => [name, money.format(sumOf(runs.map(({ minor }) => minor[at] ?? 0n)), currency)]),
    notes: say('Calculated and reversed runs are excluded. Accrued wages and recorded cash settlement are separate.'),
  });
}

export function payrollRegisterCsvRows(
  entries: readonly PayrollEntry[],
  currency: string,
  money: PayrollMoney,
): PayrollCsvRow[] {
  return readRegister(entries, currency, money).map(({ number, period, amounts }) => {
    const figures = FIGURES.map(([name], at) => [name, amounts[at]]);
    const { start: From, end: To } = period;
    // Object.fromEntries loses the exact keys, hence the cast; FIGURES supplies the five that the
    // type asks for.
    return { Run: number, From, To, Currency: currency, ...Object.fromEntries(figures) } as PayrollCsvRow;
  });
}

/** Reads one run anew. Nothing once `isCurrent` is false: the list that asked for it is gone. */
export async function readPayrollRegisterRow(
  summary: unknown,
  read: PayrollRead,
  money: PayrollMoney,
  isCurrent: () => boolean = () => true,
): Promise<PayrollCsvRow | undefined> {
  if (!isCurrent()) return undefined;
  const { id } = fieldsOf(summary);
  if (!isUuid(id)) refuse('Selected payroll run identity is unavailable');
  const run = await read(`/payroll/runs/${id}`);
  // Asked again after the wait, as the list may have changed while the request was under way.
  if (!isCurrent()) return undefined;

  // Inside the currency lookup there is no way to hand back undefined, so a change noticed there
  // rejects the promise. Callers must expect both outcomes.
  const mustBeCurrent = () => isCurrent() || refuse('The payroll review changed');
  const { slips } = readPayrollRun(run, summary);
  const currency = await readPayrollCurrency(slips, async (path) => {
    mustBeCurrent();
    const answer = await read(path);
    mustBeCurrent();
    return answer;
  });
  // The one-entry register applies the posted-or-paid rule here, so a run that is only calculated
  // is refused after its reads, not before them.
  return isCurrent() ? payrollRegisterCsvRows([{ run, summary }], currency, money)[0] : undefined;
}

function readRegister(entries: readonly PayrollEntry[], currency: string, money: PayrollMoney) {
  // Null, undefined and an empty list are all refused, so a register without runs is never
  // produced.
  if (!entries?.length || entries.length > MOST_RUNS) refuse('A complete posted payroll register is unavailable');
  const seen = new Set<unknown>();
  return readRows(
    entries,
    ({ run, summary }) => {
      const { record, number, status, period } = readPayrollRun(run, summary);
      const isPosted = isUuid(record.journal_entry_id) && (status === 'posted' || status === 'paid');
      // A repeated run would count twice in the totals: a net of 500 listed two times would add
      // 1000.
      if (!isPosted || seen.has(record.id)) refuse('Posted payroll register source has changed');
      seen.add(record.id);
      const fields = FIGURES.map(([, field]) => record[field]);
      const write = payrollAmounts(currency, period, money);
      // payrollMinor is wrapped because map would otherwise pass the index as its second
      // parameter, the refusal sentence.
      return { number, period, minor: fields.map((field) => payrollMinor(field)), amounts: fields.map(write) };
    },
    'entries',
  );
}
