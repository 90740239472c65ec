import { actionButton } from '../../components/actions.ts';
import {
  type ChangeEnds,
  heldBody,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRecordView } from '../../components/record-view.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { readServiceRecord, type ServiceJob } from '../../services/service-record-contract.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { statusBadge, statusPhrase } from './job-status.ts';

/** Shows a job as it is saved, with what can be done next. */
export async function openJob(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const job = readServiceRecord(await dialog.get(`/jobs/${id}`), id, false);
  const steps = stepsOf(job, may);
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: job.job_no }],
    state: statusBadge(job.status),
    draw(body) {
      drawJob(body, job);
      if (!job.sale_id) return;
      const sale = `#/sales?id=${encodeURIComponent(job.sale_id)}`;
      body.insertAdjacentHTML('beforeend', html`<a class="btn" href="${sale}">${inMarkup('Open sale')}</a>`);
    },
    buttons: steps.map(({ status, label }) => actionButton(status, label)).join(''),
    actions: Object.fromEntries(
      steps.map(({ status }) => [
        status,
        () =>
          status === 'invoiced'
            ? invoiceJob(page, job, may, saved)
            : changeStatus(page, job, status, { saved, kept: close }),
      ]),
    ),
  });
  const saved = closing(() => changed());
}

interface Step {
  readonly status: string;
  readonly label: string;
}

const START: Step = { status: 'in_progress', label: 'Start work' };
const COMPLETE: Step = { status: 'completed', label: 'Complete job' };
const CANCEL: Step = { status: 'cancelled', label: 'Cancel job' };
const INVOICE: Step = { status: 'invoiced', label: 'Review job invoice' };

function stepsOf({ status, sale_id }: ServiceJob, may: Permits): readonly Step[] {
  if (sale_id || status === 'cancelled') return [];
  const isCompleted = status === 'completed';
  const open = isCompleted ? [] : status === 'in_progress' ? [COMPLETE] : [START, COMPLETE];
  return [...(isCompleted && may('invoice.create') ? [INVOICE] : []), ...(may('job.create') ? [...open, CANCEL] : [])];
}

const customerOf = ({ customer_name, customer_id }: ServiceJob) => String(customer_name ?? customer_id);
const totalOf = ({ total, currency }: ServiceJob) => fmt.money(String(total), currency);

/** What the work is, and what it comes to. */
function drawJob(host: HTMLElement, job: ServiceJob): void {
  host.insertAdjacentHTML(
    'beforeend',
    html`<p><b>${ownText(job.title)}</b><br>${ownText(customerOf(job))} · <span class="num">${totalOf(job)}</span></p>`,
  );
  const { currency } = job;
  const rows = job.lines.map((line, at) => ({ ...line, id: String(at), currency }));
  LINES.draw(host, { rows });
}

type Line = ServiceJob['lines'][number] & { readonly id: string; readonly currency: string };

const LINES = recordTable<Line>('Work lines', [
  { title: 'Service', cell: ({ service_name: name }) => name },
  { title: 'Quantity', cell: ({ quantity_exact: quantity }) => quantity, isFigure: true },
  { title: 'Unit price', cell: ({ unit_price: price, currency }) => fmt.amount(price, currency), isFigure: true },
  {
    title: 'Discount amount',
    cell: ({ discount, currency }) => fmt.amount(String(discount), currency),
    isFigure: true,
  },
  { title: 'Tax amount', cell: ({ tax_amount: tax, currency }) => fmt.amount(String(tax), currency), isFigure: true },
]);

/** The same above the fields of a form. */
const termsOf = (job: ServiceJob) => ({
  terms: html`<div data-job></div>`,
  ready: (form: HTMLFormElement) => drawJob(part(form, '[data-job]'), job),
});

function changeStatus(page: Page, job: ServiceJob, pressed: string, ends: ChangeEnds): Promise<void> {
  const key = `status:${job.id}`;
  // A change whose outcome is open goes first, whatever was pressed.
  const status = heldBody<{ readonly status: string }>(key)?.status ?? pressed;
  return reviewedOperationForm(page.dialog(), {
    title: 'Change job status',
    key,
    method: 'PATCH',
    path: `/jobs/${job.id}/status`,
    ...termsOf(job),
    note: html`<p>${inMarkup('New status')}: ${statusBadge(status)}</p>`,
    danger: status === 'cancelled',
    body: () => ({ expected_revision: job.revision, status }),
    describe: () => [statusPhrase('Change {name} to {status}. No invoice or payment is posted.', job.job_no, status)],
    ...ends,
  });
}

/** An invoice charges the tax of its own day, so the job is shown as it is invoiced on the day that is chosen. */
function invoiceJob(page: Page, saved: ServiceJob, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const { id } = saved;
  let job = saved;
  let day = '';
  let reading: Promise<void> | undefined;
  const typedDay = (form: HTMLFormElement) => part<HTMLInputElement>(form, '[name="invoice_date"]').value;
  async function reread(form: HTMLFormElement): Promise<void> {
    day = typedDay(form);
    const asked = day;
    const present = readServiceRecord(await dialog.get(`/jobs/${id}?invoice_date=${asked}`), id, false);
    if (!dialog.active() || asked !== day) return;
    job = present;
    const host = part(form, '[data-job]');
    host.replaceChildren();
    drawJob(host, job);
  }

  return reviewedOperationForm(dialog, {
    title: 'Post completed job invoice',
    key: `invoice:${id}`,
    path: `/jobs/${id}/invoice`,
    ...termsOf(job),
    fields: operationField(
      'Invoice date',
      html`<input type="date" name="invoice_date" required value="${fiscalToday()}">`,
    ),
    preview(form) {
      if (!typedDay(form) || day === typedDay(form)) return reading === undefined;
      const mine = reread(form)
        .catch((error) => page.toast(reasonOf(error), 'error'))
        .finally(() => {
          if (reading !== mine) return;
          reading = undefined;
          form.dispatchEvent(new Event('input'));
        });
      reading = mine;
      return false;
    },
    reread,
    body: (typed) => ({
      expected_revision: job.revision,
      invoice_date: String(typed.get('invoice_date')),
      expected_total: String(job.total),
    }),
    describe: ({ invoice_date }) => [
      `${customerOf(job)} · ${totalOf(job)} · ${fmt.date(invoice_date)}`,
      'Check the quantities, prices, discounts and tax of the job. The customer then owes it to you, and the payment is entered separately. No stock moves.',
    ],
    // The customer may be there to pay: the job leads to its sale.
    saved: (answer) => Promise.all([changed(), answer && openJob(page, id, may, changed)]),
  });
}
