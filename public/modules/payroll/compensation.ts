/*
 * Shows what an employee is paid from which day on, and lets new terms be saved or old ones
 * withdrawn. The history is read before the view opens, and each record is drawn with a last day
 * worked out against the whole history. Setting reads the history once more, fills the form from
 * the terms that hold on the chosen day, and turns what was typed into minor units and basis
 * points. The body is posted only after a confirmation that names its days and main amounts. A
 * save and a withdrawal both hand on `showAgain`, which reads everything afresh.
 */
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { openRecordView } from '../../components/record-view.ts';
import { withdraw } from '../../components/withdraw.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isFilledText, listOf } from '../../services/answers/answer-reading.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { heldOn, lastDayOf } from '../../shared/held-terms.ts';
import { amountField, choiceField, dayField, type Employee, readAmount } from './employee-fields.ts';
import { BASES } from './payslips.ts';
import { majorText, money } from './run-rows.ts';
import { percentToBps } from './typed-amounts.ts';

/**
 * The id is encoded so that a slash or question mark in it can't change which path is asked.
 * Withdrawing appends the record's own id behind this path.
 */
export const compensationPath = (id: string) => `/employees/${encodeURIComponent(id)}/compensation`;
/**
 * The records stay loose fields with unknown values, so amounts and rates go through String,
 * Number or BigInt before they are used.
 */
export const readHistory = listOf(fieldsOf, 'Compensation unavailable');

/** What an instruction says: from which day on, how much is paid or kept back, and what its review sends the change through. */
interface Instructed {
  /**
   * Counts as the day to look up only when it is filled text; otherwise the fiscal today is taken.
   */
  readonly date?: unknown;
  /**
   * In major units, as somebody would type it: it goes into the form field without conversion. The
   * same holds for `deducted`.
   */
  readonly amount?: unknown;
  readonly deducted?: unknown;
  /**
   * Opens the form's dialog in place of `page.dialog`.
   */
  readonly dialog?: () => Dialog;
}

/**
 * The instruction does nothing while the history is shown. It is kept until "Set compensation" is
 * pressed, and then fills in the form.
 */
export async function openCompensation(page: Page, employee: Employee, instructed: Instructed = {}): Promise<void> {
  const dialog = page.dialog();
  const history = readHistory(await dialog.get(compensationPath(employee.id)));
  // Leaves the instruction out: after a change, the same day and amounts must not be filled in a
  // second time.
  const showAgain = () => openCompensation(page, employee);
  const { closing } = openRecordView(dialog, {
    title: ['Compensation of {name}', { name: employee.name }],
    draw(body) {
      const records = history.map(
        (record) => html`<div data-record="${record.id}"><p><b>${dateMarkup(record.effective_from)}</b> ${
          lastDay(record, history)
            ? inMarkup(['through {date}', { date: fmt.date(lastDay(record, history)) }])
            : inMarkup('onwards')
        } · ${ownText(amountOf(record, 'base_salary_minor') || money('0'))} · ${inMarkup(BASES[String(record.pay_basis ?? 'period')] ?? 'Basis unavailable')}
          ${safeHtml(partsOf(record))}</p>
          ${rowActions(rowAction('withdraw', 'Withdraw', { posts: '/employees/:id/compensation' }))}</div>`,
      );
      body.innerHTML = html`<p class="muted">${inMarkup('Configured pay by effective date. These settings do not record wages or cash payments.')}</p>
        ${safeHtml(records.join('') || html`<p>${inMarkup('No compensation configured.')}</p>`)}`;
    },
    buttons: actionButton('set', 'Set compensation', { isMain: true, posts: '/employees/:id/compensation' }),
    actions: {
      async set() {
        // Somebody else may have set it meanwhile.
        const latest = readHistory(await dialog.get(compensationPath(employee.id)));
        // Takes `latest`, not `history`: the form's starting values and the revision it sends
        // along come from this list. `changed` stands last, so nothing in the instruction can
        // replace it.
        setCompensation(page, employee, latest, { ...instructed, changed: closing(showAgain) });
      },
      withdraw: (agreed) =>
        withdraw(dialog, `${compensationPath(employee.id)}/${encodeURIComponent(agreed)}`, closing(showAgain)),
    },
  });
}

/**
 * Brings a record into the shape that `heldOn` and `lastDayOf` take, and carries the record along
 * so that a match leads back to it. A missing or empty end becomes null, which means open.
 */
const termsOf = (record: Fields) => ({
  from: String(record.effective_from),
  to: record.effective_to ? String(record.effective_to) : null,
  record,
});

/**
 * The whole history goes in, this record included, because later terms can matter to when these
 * end.
 */
const lastDay = (record: Fields, history: readonly Fields[]) => lastDayOf(termsOf(record), history.map(termsOf));

/** What is agreed besides the base pay, a line each. */
function partsOf(record: Fields): string {
  // The currency stands on the record, not inside the nested defaults. Without the third argument,
  // `amountOf` would look for it in the nested fields and pass on the text "undefined".
  const total = (field: string) => amountOf(fieldsOf(record[field]), 'total_minor', record.currency);
  // In basis points, hundredths of a percent: 1250 is shown as 12.50%. A missing rate counts as 0
  // and leaves its line out.
  const rate = Number(fieldsOf(record.employer_contribution_defaults).rate_bps ?? 0);
  const parts = [
    ['Overtime per hour', amountOf(record, 'overtime_rate_minor')],
    ['Allowances per payroll period', total('allowance_defaults')],
    ['Deductions per payroll period', total('deduction_defaults')],
    ['Employer contribution per period', total('employer_contribution_defaults')],
    ['Employer contribution (% of gross)', rate === 0 ? '' : `${(rate / 100).toFixed(2)}%`],
  ] as const;
  // An empty value drops its line together with the label, so a record with base pay alone adds
  // nothing here.
  return parts.map(([label, value]) => (value ? html`<br>${inMarkup(label)} ${ownText(value)}` : '')).join('');
}

/** Nothing where nothing was agreed. */
function amountOf(record: Fields, field: string, currency: unknown = record.currency): string {
  // BigInt keeps large amounts exact where a number would round them. Missing and null count as 0,
  // while text such as "12.5" throws. Because 0 gives an empty text, the caller that shows base
  // pay puts `money('0')` in its place.
  const minor = BigInt(String(record[field] ?? 0));
  return minor === 0n ? '' : minorMoney(minor, String(currency));
}

/**
 * The first word of each pair is what is sent as `pay_basis`, the second is what is read on the
 * screen. A changed first word would no longer match the basis of records already saved.
 */
const CHOICES = [
  ['period', 'Fixed period pay'],
  ['calendar_period', 'Period pay prorated by calendar days'],
  ['daily', 'Daily rate — recorded present days'],
  ['hourly', 'Hourly rate — recorded regular minutes'],
] as const;

function setCompensation(
  page: Page,
  employee: Employee,
  history: readonly Fields[],
  { date, amount, deducted, dialog: begin = page.dialog, changed }: Instructed & { changed(): unknown },
): void {
  // The form sends a full set of terms, not just what was changed: a field left alone sends back
  // the value it was filled with.
  const dialog = begin();
  // This is the instructed day where there is one. An instruction for 2025-03-01 thus starts from
  // the terms that hold on that day, not from those of the present.
  const today = isFilledText(date) ? date : fiscalToday();
  // Where no terms hold on that day, the first record of the history serves as the pattern. With
  // no history at all, the empty record lets each field fall back to its default.
  const now = heldOn(history.map(termsOf), today)?.record ?? history[0] ?? {};
  // Whoever came with a file has no pay yet, and is paid from the first day.
  const first = isFilledText(employee.hire_date) ? employee.hire_date : today;
  // For the form's text fields, so a missing total is shown as zero and not left empty as in the
  // history.
  const total = (field: string) => majorText(String(fieldsOf(now[field]).total_minor ?? 0));
  const rate = Number(fieldsOf(now.employer_contribution_defaults).rate_bps ?? 0);
  // Whether it comes on top of what is kept back already, or in its place, nobody has said.
  const isFirstDeduction = Number(fieldsOf(now.deduction_defaults).total_minor ?? 0) === 0;
  openRecordDialog(dialog, {
    isNew: history.length === 0,
    title: 'Set compensation',
    fields: html`<p>${ownText(employee.name)}</p><div class="grid2">
      ${dayField('effective_from', 'Effective from', date ?? now.effective_from ?? first, true)}
      ${dayField('effective_to', 'Effective until (optional)', now.effective_to)}
      ${choiceField('pay_basis', 'Pay basis', CHOICES, now.pay_basis)}
      ${amountField('base', 'Base pay or daily/hourly rate', String(amount ?? (now.base_salary_minor === undefined ? '' : majorText(now.base_salary_minor))))}
      ${amountField('overtime', 'Overtime per hour', majorText(now.overtime_rate_minor ?? '0'))}
      ${amountField('allowances', 'Allowances per payroll period', total('allowance_defaults'))}
      ${amountField('deductions', 'Deductions per payroll period', deducted && isFirstDeduction ? String(deducted) : total('deduction_defaults'))}
      ${amountField('employer', 'Employer contribution per period', total('employer_contribution_defaults'))}
      ${amountField('employer_rate', 'Employer contribution (% of gross)', (rate / 100).toFixed(2))}</div>
      ${safeHtml(deducted && !isFirstDeduction ? html`<p class="note">${inMarkup([ALSO_DEDUCTED, { amount: fmt.money(String(deducted), summaryCurrency()) }])}</p>` : '')}
      <p class="muted">${inMarkup('Calendar proration uses this payroll period’s days. Missing attendance does not count as absence. Partial multi-day leave needs individual dated records.')}
      ${inMarkup('Allowances, deductions and employer contributions are for the whole period, also when somebody joins, leaves or takes unpaid leave in it.')}
      ${inMarkup('Employer contributions add to employer cost; they do not reduce employee take-home pay. Tax rates are configured separately.')}</p>`,
    submit: 'Save compensation',
    bodyOf(typed) {
      // The days are kept as the text of the date inputs, YYYY-MM-DD. An empty end stays an empty
      // text here and becomes null in the body.
      const [from, to] = [String(typed.get('effective_from')), String(typed.get('effective_to'))];
      // Days written this way sort as text in calendar order, so no parsing is needed. An end on
      // the first day itself passes, which makes terms of a single day possible.
      if (to && to < from) throw new WrongField('effective_to', 'End date must follow the effective date');
      const rate_bps = percentToBps(typed.get('employer_rate'));
      // Compared with undefined and not just tested for truth, because 0 is a valid rate.
      if (rate_bps === undefined) {
        throw new WrongField(
          'employer_rate',
          'Employer percentage must be between 0 and 100 with at most two decimal places',
        );
      }
      // Terms are told apart by their first day. If one with this day exists, its revision goes
      // along as `expected_revision`; a new first day sends null.
      const same = history.find(({ effective_from }) => effective_from === from);
      // What else stands in these records is kept.
      const kept = (field: string) => fieldsOf((same ?? now)[field] ?? {});
      return {
        effective_from: from,
        effective_to: to || null,
        expected_revision: same?.revision ?? null,
        currency: summaryCurrency(),
        pay_basis: String(typed.get('pay_basis')),
        base_salary_minor: readAmount(typed, 'base'),
        overtime_rate_minor: readAmount(typed, 'overtime'),
        allowance_defaults: { ...kept('allowance_defaults'), total_minor: readAmount(typed, 'allowances') },
        deduction_defaults: { ...kept('deduction_defaults'), total_minor: readAmount(typed, 'deductions') },
        employer_contribution_defaults: {
          ...kept('employer_contribution_defaults'),
          total_minor: readAmount(typed, 'employer'),
          rate_bps,
        },
      };
    },
    async save(body) {
      // The question shows the body as it will be sent, already in minor units and formatted
      // again. Terms with an end get a further sentence on what holds afterwards.
      const isSure = await confirmReviewedAction(dialog.active, {
        title: 'Save compensation configuration?',
        message: [
          say([
            body.effective_to
              ? 'From {date} through {end} · Base {base} · Deductions {deductions}. Review all components. This changes future calculations, not existing posted wages or cash.'
              : 'From {date} · Base {base} · Deductions {deductions}. Review all components. This changes future calculations, not existing posted wages or cash.',
            {
              end: fmt.date(body.effective_to),
              date: fmt.date(body.effective_from),
              base: money(body.base_salary_minor),
              deductions: money(String(body.deduction_defaults.total_minor ?? 0)),
            },
          ]),
          ...(body.effective_to ? [say(afterwards(history, body.effective_from, body.effective_to))] : []),
        ].join(' '),
        confirmText: 'Save compensation',
      });
      // Declining is thrown, so the post below isn't reached and the save doesn't end as a
      // success.
      if (!isSure) throw new Error('Compensation was not saved');
      await dialog.post(compensationPath(employee.id), body);
    },
    saved: 'Compensation saved',
    changed,
  });
}

const ALSO_DEDUCTED =
  'You asked to deduct {amount}. Some is deducted already: enter both together, or the new amount alone.';

/** What holds once an agreement with a last day is over. Who leaves has to be entered as such. */
function afterwards(history: readonly Fields[], from: string, to: string): Phrase {
  // Terms with the same first day are left out, since the ones being saved stand in for them.
  // Otherwise the old version could be named as what comes next.
  const others = history.filter(({ effective_from }) => effective_from !== from).map(termsOf);
  // Asks about the day after the end: for terms through 2025-06-30 that is 2025-07-01.
  const next = heldOn(others, calendarShift(to, 1))?.record;
  return next
    ? [
        'After that, base {base} holds. For somebody who leaves, enter their last day at work under "Edit".',
        { base: money(next.base_salary_minor) },
      ]
    : 'After that, no pay is agreed.';
}
