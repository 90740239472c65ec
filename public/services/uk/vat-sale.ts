/*
 * Draws the form that records a sale and gathers the VAT evidence for each of its lines.
 * `saleForm` fetches customers and products together, and `drawSale` builds the form from them and
 * from any unsaved input. The set `lines` is the shared state: adding and removing change it, the
 * rule loader fills the selects of whatever stands in it, and `read` turns it into the document
 * and its evidence. Services are fetched only once a line needs them, and one request serves the
 * lines that wait for it.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { phoneText } from '../../shared/search-text.ts';
import { type Fields, fieldsOf, isList, isText } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import { offerRecords } from './offer-records.ts';
import { reviewedRules, SALE_RULES } from './vat-rules.ts';
import { keptLine, lineFacts, SALE_SUPPLY, supplyFacts } from './vat-supply.ts';
import type { VatView } from './vat-view.ts';
import { londonToday } from './workspace-frame.ts';

const PATH = '/compliance/uk-vat/sales';
const MOST_LINES = 200;

/**
 * The parts of one line on the form. The functions read the controls when called, so they give
 * what stands there at that moment.
 */
interface SaleLine {
  readonly group: HTMLElement;
  readonly rule: HTMLSelectElement;
  readonly kind: () => string;
  /** As it stands on the sale. */
  readonly goods: () => Fields;
  /** As VAT counts it. */
  readonly said: () => Fields;
}

/** Posts a sale together with the VAT that was reviewed for each of its lines. */
export async function saleForm(view: VatView): Promise<void> {
  const isShown = view.begin();
  view.show('Loading current-business customers and products…');
  try {
    // Both lists are needed: if either request fails, the message below takes the place of the
    // form.
    const [customers, products] = await Promise.all([view.get('/customers'), view.get('/products')]);
    if (!isShown()) return;
    drawSale(view, isShown, { customers: choicesOf(customers), products: choicesOf(products) });
  } catch (error) {
    if (isShown()) view.show(`Original sale form unavailable. ${reasonOf(error)}`);
  }
}

interface Catalogue {
  readonly customers: readonly SearchedChoice[];
  readonly products: readonly SearchedChoice[];
}

function drawSale(view: VatView, isShown: () => boolean, { customers, products }: Catalogue): void {
  // One sale and one receipt, however often the form is sent.
  const [saleId, paymentId] = [view.platform.random.uuid(), view.platform.random.uuid()];
  const unsaved = view.unsaved(PATH);
  const [kept, keptFacts] = [fieldsOf(unsaved?.document), fieldsOf(unsaved?.data)];
  const lines = new Set<SaleLine>();
  // Counts the lines ever added and does not go down on removal, so a heading number is not used
  // twice. It is not the `line_no` that is sent.
  let added = 0;
  // Holds the promise and not its result, so a second service line added during the request waits
  // for the same answer.
  let services: Promise<readonly SearchedChoice[]> | undefined;

  const { form, save } = view.form({ kind: 'sale', path: PATH, label: 'Record sale with VAT evidence', read });
  form.append(element('h3', {}, 'Record an original UK sale'));
  view.note(
    form,
    'The existing sale calculator posts revenue, VAT, stock/COGS and any receipt atomically with one VAT event. Prices are exact pence under the selected reviewed rule’s inclusive/exclusive mode. This operational sale requires a reviewed same-day tax point; formal invoices support a separate tax-point posting. An offline original stays encrypted here until it can be reconciled.',
  );
  const head = view.grid(form);
  const customer = recordChoice(view, head, 'Sale customer', 'Choose the original customer');
  customer.offer(customers, kept.customer_id);
  // Kept facts are spread last, so a kept invoice date wins over today's.
  const supply = supplyFacts(view, SALE_SUPPLY, head, { invoice_date: londonToday(view.platform), ...keptFacts });
  const discount = pence(view, head, 'Whole-sale discount (GBP pence)', kept.discount_minor ?? '0');
  const received = pence(view, head, 'Amount received now (GBP pence;0 for credit)', kept.amount_received_minor ?? '0');
  const method = view.select(
    head,
    'Receipt method',
    [
      ['cash', 'Cash'],
      ['bank', 'Bank'],
    ],
    kept.payment_method,
  );
  const facts = supply.explain(form);
  const area = element('div', {});
  const rules = reviewedRules(view, SALE_RULES, {
    day: () => supply.taxPoint.value,
    selects: () => [...lines].map(({ rule }) => rule),
    isShown,
  });
  // A rule holds for a day, so a new tax point clears the chosen rules and drops an answer still
  // on its way for the old one.
  supply.taxPoint.addEventListener('change', rules.forget);
  const add = view.button('Add original sale line', () => {
    if (lines.size >= MOST_LINES) view.say('Use at most200 original lines.');
    else addLine().focus();
  });
  form.append(area, element('div', { class: 'toolbar' }, add, rules.button, save));
  const keptLines = isList(kept.lines) ? kept.lines.map(fieldsOf) : [];
  view.show(form);
  // The evidence is found by position plus one. This fits because `read` writes document lines and
  // evidence in the same order and numbers them from 1.
  for (const [at, line] of keptLines.entries()) addLine(line, keptLine(keptFacts, 'line_no', at + 1));
  if (keptLines.length === 0) addLine();
  view.lock();

  function addLine(known: Fields = {}, said?: Fields): HTMLElement {
    const group = view.section(area, `Original sale line ${++added}`);
    const grid = view.grid(group);
    const type = view.select(
      grid,
      'Sale line type',
      [
        ['', 'Choose product or service'],
        ['product', 'Product'],
        ['service', 'Service'],
      ],
      known.kind,
    );
    const product = recordChoice(view, grid, 'Sale line product', 'Choose an original product');
    product.offer(products, known.product_id);
    const service = recordChoice(view, grid, 'Sale line service', 'Choose an original service');
    const description = view.field(grid, 'Sale line service description', 'text', known.description);
    description.maxLength = 500;
    const quantity = view.field(grid, 'Sale line exact quantity', 'text', known.quantity ?? '1', true);
    quantity.inputMode = 'decimal';
    const price = pence(view, grid, 'Sale line unit amount (GBP pence)', known.unit_amount_minor);
    const off = pence(view, grid, 'Sale line discount (GBP pence)', known.discount_minor ?? '0');
    const { rule, read: readSaid } = lineFacts(view, SALE_SUPPLY, grid, 'Sale line', said);
    const line: SaleLine = {
      group,
      rule,
      kind: () => type.value,
      // Anything but a product takes the service branch. A line without a type does not get that
      // far, because `read` refuses it first.
      goods: () => ({
        kind: type.value,
        ...(type.value === 'product'
          ? { product_id: product.select.value }
          : { service_id: service.select.value, description: description.value.trim() }),
        quantity: quantity.value.trim(),
        unit_amount_minor: price.value.trim(),
        discount_minor: off.value.trim(),
      }),
      said: readSaid,
    };
    lines.add(line);
    group.append(
      view.button('Remove this sale line', () => {
        // Taking the line out of the set keeps it out of `read` and of the rule loader, and a
        // service list still loading for it is ignored.
        lines.delete(line);
        group.remove();
        // The pressed button has just left the page, so the focus needs a new place.
        add.focus();
      }),
    );

    // Switches the controls before it waits for anything, so the unused ones are off at once. It
    // catches a failed request itself, which is why the callers can drop its promise.
    async function applyType(): Promise<void> {
      const isService = type.value === 'service';
      need(product.select, type.value === 'product');
      need(service.select, isService);
      need(description, isService);
      if (!isService) return;
      services ??= readServices(view);
      try {
        const offered = await services;
        // The form may have been left, or this line removed, while the services were loading.
        if (!isShown() || !lines.has(line)) return;
        service.offer(offered, known.service_id);
      } catch (error) {
        // The next change tries again.
        services = undefined;
        if (!isShown() || !lines.has(line)) return;
        view.say(
          'Services unavailable. Enable and review the service catalogue before choosing a service line.',
          reasonOf(error),
        );
      }
    }
    type.addEventListener('change', () => void applyType());
    void applyType();
    // Handed back so that the button can put the focus on the new line's first control.
    return type;
  }

  function read() {
    const standing = [...lines];
    // Must come before the ordering below: a line that is neither product nor service would match
    // no filter and silently drop out of the sale.
    if (standing.some((line) => !line.kind())) throw new Error('Choose each original line type.');
    if (standing.length === 0) throw new Error('Retain at least one original line.');
    // The sale numbers its goods before its services, and the evidence goes by the numbers.
    const ordered = ['product', 'service'].flatMap((kind) => standing.filter((line) => line.kind() === kind));
    // Lines entered as service, product, service go out as product 1, service 2, service 3. Both
    // lists are made from `ordered`, so each `line_no` points at its own goods.
    return {
      document: {
        id: saleId,
        sale_date: supply.date.value,
        currency: 'GBP',
        customer_id: customer.select.value,
        discount_minor: discount.value.trim(),
        amount_received_minor: received.value.trim(),
        payment_id: paymentId,
        payment_method: method.value,
        lines: ordered.map((line) => line.goods()),
      },
      data: { ...facts(), lines: ordered.map((line, at) => ({ line_no: at + 1, ...line.said() })) },
    };
  }
}

/**
 * The amount is typed and sent as pence without conversion: "1250" means £12.50.
 */
function pence(view: VatView, parent: Element, label: string, value: unknown): HTMLInputElement {
  const field = view.field(parent, label, 'text', value, true);
  field.inputMode = 'numeric';
  return field;
}

/**
 * Required and disabled go together: the browser does not validate a disabled control, so the
 * unused half of a line can't block sending.
 */
function need(control: HTMLInputElement | HTMLSelectElement, isNeeded: boolean): void {
  control.required = isNeeded;
  control.disabled = !isNeeded;
}

function recordChoice(view: VatView, parent: Element, label: string, first: string) {
  const select = view.select(parent, label, [['', first]]);
  return {
    select,
    offer(choices: readonly SearchedChoice[], value?: unknown): void {
      offerRecords(select, label, choices);
      // The kept record is set only after the choices are in, as a select can't take a value it
      // has no option for. A choice already made is left alone.
      if (value && !select.value) select.value = String(value);
    },
  };
}

async function readServices(view: VatView): Promise<readonly SearchedChoice[]> {
  const answer = await view.get('/services');
  if (!isList(answer)) throw new Error('The current service catalogue cannot be verified.');
  // Drops only services marked inactive with an explicit `false`; one that says nothing about it
  // is still offered.
  return choicesOf(answer.filter((service) => fieldsOf(service).active !== false));
}

/** The records of a list, or of a page of one, by the names that people know. */
function choicesOf(answer: unknown): readonly SearchedChoice[] {
  const rows = isList(answer) ? answer : fieldsOf(answer).rows;
  if (!isList(rows)) throw new Error('The source catalogue cannot be verified.');
  return rows.map((row) => {
    const { id, name, display_name: displayed, sku, barcode, phone } = fieldsOf(row);
    // The name falls back to the display name and then to the id. The last part joins stock code,
    // barcode and phone, leaving out those that are missing.
    return [String(id), String(name || displayed || id), [sku, barcode, phoneText(phone)].filter(isText).join(' ')];
  });
}
