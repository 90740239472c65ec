import { choicesOf, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { operationalPartyPicker, type WorkCustomer } from '../../components/operations/customer-field.ts';
import { readServiceTax } from '../../components/operations/due-tax.ts';
import {
  heldBody,
  keepOperation,
  namesIn,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import { type PricedWork, servicePrice, workNet } from '../../components/operations/work-lines.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, minorOf } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { readServiceRecord } from '../../services/service-record-contract.ts';
import { pageMoney } from '../../shared/money.ts';

interface WorkLine extends PricedWork {
  service_id: string;
  tax_amount: string;
}

type JobBody = WorkCustomer & {
  readonly title: string;
  readonly status: 'draft';
  readonly lines: readonly WorkLine[];
};

const FORM = { key: 'new-job', path: '/jobs' };

/** Writes down work for a customer. It is invoiced once it is completed. */
export async function newJob(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const [services, customer, tax] = await Promise.all([
    choicesOf(dialog, 'services'),
    operationalPartyPicker(dialog),
    // Without the rates, the person knows the tax.
    readServiceTax(dialog, fiscalToday()).catch(() => ({ on: () => 0n, inside: () => 0n })),
  ]);
  if (services.length === 0) throw new Error('Create a service in the catalogue first.');
  const serviceName = namesIn(services);
  let lines: LineEditor<WorkLine>;
  const insideOf = (line: WorkLine) =>
    services.find(({ id }) => id === line.service_id)?.taxable === false ? 0n : tax.inside([workNet(line)]);
  /** Whoever types the tax that the price holds already adds nothing. */
  const onTop = (line: WorkLine): WorkLine => {
    const [typed, inside] = [moneyString(line.tax_amount), insideOf(line)];
    return inside > 0n && pageMoney().toMinorExact(typed) === inside ? { ...line, tax_amount: '0' } : line;
  };
  const draft = await keepOperation(FORM, () => lines.all());

  return reviewedOperationForm<JobBody>(dialog, {
    title: 'New service job',
    ...FORM,
    draft,
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off">`))}
        ${safeHtml(customer.field)}
      </div>
      <h3>${inMarkup('Work lines')}</h3>
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('Add work line')}</button>`,
    ready(form) {
      lines = lineEditor<WorkLine>(part(form, '[data-lines]'), {
        columns: [
          {
            label: 'Service',
            field: 'service_id',
            choices: () => [['', say('Choose service')], ...offered(services)],
            check({ service_id }) {
              if (!service_id) throw new Error('Choose a service for every work line.');
            },
          },
          { label: 'Quantity', field: 'quantity', check: ({ quantity }) => saleQuantity(quantity) },
          { label: 'Unit price', field: 'unit_price', check: ({ unit_price }) => moneyString(unit_price) },
          { label: 'Discount amount', field: 'discount', check: ({ discount }) => moneyString(discount) },
          {
            label: 'Tax amount',
            field: 'tax_amount',
            isTax: true,
            check: ({ tax_amount }) => moneyString(tax_amount),
          },
          { label: 'Line Total', show: (line) => totalOf(onTop(line)) },
        ],
        lines: heldBody<JobBody>(FORM.key)?.lines ?? draft.before?.lines ?? [NEW_LINE],
        remove: 'Remove line',
        least: 1,
        entered(line, field) {
          if (field === 'tax_amount') return;
          const service = services.find(({ id }) => id === line.service_id);
          if (field === 'service_id') line.unit_price = servicePrice(service);
          line.tax_amount = taxOf(line, (net) => (service?.taxable === false ? 0n : tax.on(net) + tax.inside([net])));
        },
      });
      part(form, '[data-add]').addEventListener('click', () => lines.add(NEW_LINE));
    },
    body(typed) {
      lines.check();
      return {
        title: String(typed.get('title')).trim(),
        ...customer.chosenIn(typed),
        status: 'draft',
        lines: lines.all().map((line) => ({ ...onTop(line), quantity: saleQuantity(line.quantity) })),
      };
    },
    describe: ({ title, lines: work, ...others }) => [
      `${title} · ${customer.nameOf(others)}`,
      ...work.map(
        (line) =>
          [
            insideOf(line) > 0n
              ? '{service} · {quantity} × {price} · discount {discount} · {tax} of tax in it'
              : '{service} · {quantity} × {price} · discount {discount} · tax {tax}',
            {
              service: serviceName(line.service_id),
              quantity: line.quantity,
              price: `${summaryCurrency()} ${line.unit_price}`,
              discount: line.discount,
              tax: insideOf(line) > 0n ? pageMoney().format(insideOf(line)) : line.tax_amount,
            },
          ] as const,
      ),
      'Save a draft job only. No invoice, payment or stock movement.',
    ],
    verify: async (answer, { body }) => isSavedAs(dialog, String(fieldsOf(answer).id), body),
    unverified: 'Saved job terms differ. Keep this request for review.',
    saved,
  });
}

const NEW_LINE: WorkLine = { service_id: '', quantity: '1', unit_price: '', discount: '0', tax_amount: '0' };

/** It follows the price, and can still be typed. */
function taxOf(line: WorkLine, taxOn: (net: bigint) => bigint): string {
  try {
    const tax = taxOn(workNet(line));
    return tax > 0n ? pageMoney().format(tax) : '0';
  } catch {
    // The line is not whole yet.
    return line.tax_amount;
  }
}

const totalOf = ({ tax_amount: tax, ...line }: WorkLine): string => {
  const money = pageMoney();
  return fmt.money(money.format(workNet(line) + money.toMinorExact(moneyString(tax))));
};

/** Reads the job again: the server made its own lines of what was sent. */
async function isSavedAs(dialog: Dialog, id: string, sent: JobBody): Promise<boolean> {
  const { title, customer_id, currency, lines } = readServiceRecord(await dialog.get(`/jobs/${id}`), id, false);
  const isSame = (line: WorkLine, saved = fieldsOf(undefined)) =>
    saved.service_id === line.service_id &&
    saleQuantity(saved.quantity_exact) === line.quantity &&
    (['unit_price', 'discount', 'tax_amount'] as const).every(
      (name) => minorOf(saved[name], currency, undefined) === minorOf(line[name], currency, undefined),
    );
  return (
    title === sent.title &&
    customer_id === sent.customer_id &&
    lines.length === sent.lines.length &&
    sent.lines.every((line, at) => isSame(line, lines[at]))
  );
}
