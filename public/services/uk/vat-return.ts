/*
 * Lets the user pick a posted GBP sale, loads the quantities and VAT evidence of its lines, and
 * draws a form that sends back what was returned. `returnForm` first offers the sales, and `load`
 * then fetches the context of the chosen one and hands it to `creditForm`. Unsaved input selects
 * its sale again and fills the form once. As the user can move on or choose another sale during a
 * request, each answer is checked against what is on screen before it is drawn.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isFilledList, isList, sameId } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import { inWords } from './fields.ts';
import { offerChoices } from './offer-choices.ts';
import { offerRecords } from './offer-records.ts';
import type { VatView } from './vat-view.ts';
import { londonToday } from './workspace-frame.ts';

const PATH = '/compliance/uk-vat/returns';

/** Takes goods of a posted sale back, with the VAT that they were sold with. */
export async function returnForm(view: VatView): Promise<void> {
  const isShown = view.begin();
  const unsaved = view.unsaved(PATH);
  const keptSale = String(fieldsOf(unsaved?.document).sale_id ?? '');
  const chooser = element('form', { 'data-no-draft': '' });
  const sale = view.select(chooser, 'Original UK goods sale', [['', 'Loading original sales…']]);
  sale.dataset.ukVatReturnSale = '';
  const review = element(
    'button',
    { type: 'submit', class: 'btn', disabled: '', 'data-uk-vat-return-load': '' },
    'Review original return lines',
  );
  const details = element('div', {});
  chooser.append(review);
  chooser.addEventListener('submit', (event) => {
    event.preventDefault();
    if (sale.value) void load();
  });
  // What stands below belongs to the sale that was chosen before.
  sale.addEventListener('change', () => details.replaceChildren());
  view.show(chooser, details);

  try {
    const sales = await readSales(view);
    if (!isShown()) return;
    offerChoices(sale, [['', 'Choose an original GBP sale']]);
    offerRecords(sale, 'Original UK goods sale', sales, (typed) => readSales(view, typed));
    // A kept sale that is not among those offered is not selected, and then the load below is
    // skipped too.
    if (sales.some(([id]) => id === keptSale)) sale.value = keptSale;
    review.disabled = false;
    view.lock();
  } catch (error) {
    if (isShown()) details.replaceChildren(`Original sales unavailable. ${reasonOf(error)}`);
    return;
  }
  // Only this first load gets the unsaved input. Pressing the button later calls `load` without it
  // and draws an empty form.
  if (keptSale && sale.value === keptSale) await load(unsaved);

  async function load(kept: Fields = {}): Promise<void> {
    const id = sale.value;
    // Compares with the sale that was asked for: if the choice moves from one sale to another
    // during the request, the lines of the first must not appear under the second.
    const isLatest = () => isShown() && sale.value === id;
    review.disabled = true;
    details.replaceChildren('Loading the original quantities and reviewed VAT evidence…');
    try {
      const context = readContext(
        await view.get(`/compliance/uk-vat/sales/${encodeURIComponent(id)}/return-context`),
        id,
      );
      if (isLatest()) details.replaceChildren(creditForm(view, id, context, kept));
    } catch (error) {
      if (isLatest()) details.replaceChildren(`Original return cannot be prepared. ${reasonOf(error)}`);
    } finally {
      // Tests `isShown` and not `isLatest`: after a change of sale during the request the button
      // must still be enabled again, or the new sale could not be loaded.
      if (isShown()) {
        review.disabled = false;
        view.lock();
      }
    }
  }
}

/** The newest sales whose goods can come back, or the newest of those that hold these words. */
async function readSales(view: VatView, typed = ''): Promise<readonly SearchedChoice[]> {
  // The status and currency filter runs on this answer, so fewer than 100 sales may be left to
  // choose from. Without typed words no `q` is sent.
  const sales = await view.get(`/sales?limit=100${typed && `&q=${encodeURIComponent(typed)}`}`);
  if (!isList(sales)) throw new Error('The original sale list is unavailable.');
  return sales
    .map(fieldsOf)
    .filter(({ status, currency }) => status === 'posted' && currency === 'GBP')
    .map(({ id, invoice_no: number, sale_date: day, total_exact: total, customer_name: customer }) => [
      String(id),
      `${number} · ${day} · GBP ${total}`,
      String(customer ?? ''),
    ]);
}

const SELLABLE = [
  ['yes', 'Yes'],
  ['no', 'No, it goes out as a loss'],
] as const;

interface Context {
  readonly lines: readonly Fields[];
  /** From where the money can go back to a customer whom nobody knows, and where it is. */
  readonly sources: readonly Fields[];
  /**
   * Empty when the answer names no account; `creditForm` then offers no choice of where the money
   * goes back from.
   */
  readonly paidInto: string;
}

function readContext(answer: unknown, id: string): Context {
  const { sale_id, lines, refund_from: sources, paid_into } = fieldsOf(answer);
  // Refuses an answer about another sale or without lines, since the return is built on these
  // lines. The refund accounts are optional and become an empty list.
  if (!sameId(sale_id, id) || !isFilledList(lines)) throw new Error('Original goods-line evidence is unavailable.');
  const paidInto = String(paid_into ?? '');
  return { lines: lines.map(fieldsOf), sources: isList(sources) ? sources.map(fieldsOf) : [], paidInto };
}

function creditForm(
  view: VatView,
  saleId: string,
  { lines, sources, paidInto }: Context,
  kept: Fields,
): HTMLFormElement {
  // Made once for each drawn form, so sending the same form again carries the same document id.
  const documentId = view.platform.random.uuid();
  const [document, data] = [fieldsOf(kept.document), fieldsOf(kept.data)];
  const keptItems = isList(document.items) ? document.items.map(fieldsOf) : [];
  // `read` is handed over before the fields exist and uses them when called, so it must not run
  // until the rest of this function has finished.
  const { form, save } = view.form({ kind: 'return', path: PATH, label: 'Post original goods return', read });

  const date = view.field(form, 'Return credit date', 'date', document.return_date ?? londonToday(view.platform), true);
  view.note(
    form,
    'VAT treatment, rate, discounts and control accounts are inherited from this original sale. Enter only quantities actually returned. No current-rate recalculation is applied.',
  );
  const typed = lines.map(({ original_line_id, name, quantity, already_returned_quantity: back, ...line }) => {
    const group = view.section(form, String(name));
    view.note(group, `Original quantity ${quantity} · Already returned ${back} · ${inWords(line.treatment)}`);
    view.note(group, `Original net ${view.amount(line.net_minor)} · original VAT ${view.amount(line.tax_minor)}`);
    // Matched by line id and not by position, because `read` leaves out lines with nothing
    // returned: the first kept item may belong to the third line.
    const before = keptItems.find((item) => item.original_line_id === original_line_id)?.quantity;
    const field = view.field(group, `Quantity to return: ${name}`, 'text', before);
    field.inputMode = 'decimal';
    // Takes "0", "12" and "0.125", but not "012", ".5" or "1.23456". The browser does not test an
    // empty field against a pattern, so lines that were not returned can stay blank.
    field.pattern = '(?:0|[1-9][0-9]*)(?:\\.[0-9]{1,4})?';
    field.title = 'A quantity with at most four decimals';
    return { original_line_id, field };
  });
  const sellable = view.select(form, 'Can it be sold again?', SELLABLE, document.is_spoilt ? 'no' : 'yes');
  const accounts = sources.map(({ id, name }): [string, string] => [String(id), String(name)]);
  // Starts at the kept account, or else at the one the money was paid into. Where there is no
  // choice, `read` leaves `cash_account_id` out.
  const source =
    paidInto && accounts.length > 0
      ? view.select(form, 'The money goes back from', accounts, String(document.cash_account_id ?? paidInto))
      : undefined;
  const reason = view.field(form, 'Reason for the original goods return', 'textarea', data.reason, true);
  const evidence = view.evidence(form, 'Return', data);
  form.append(save);
  return form;

  function read() {
    // "0" says that nothing came back.
    const items = typed
      .map(({ original_line_id, field }) => ({ original_line_id, quantity: field.value.trim() }))
      .filter(({ quantity }) => /[1-9]/.test(quantity));
    // Blank, "0" and "0.00" hold no digit from 1 to 9 and were dropped above, while "0.5" stays. A
    // return with no lines left stops here.
    if (items.length === 0) throw new Error('Enter a quantity for at least one original line.');
    // One date serves as both the return date and the tax point. `is_spoilt` is sent only when the
    // goods can't be sold again.
    return {
      document: {
        id: documentId,
        sale_id: saleId,
        return_date: date.value,
        items,
        ...(source && { cash_account_id: source.value }),
        ...(sellable.value === 'no' && { is_spoilt: true }),
      },
      data: { tax_point: date.value, reason: reason.value.trim(), ...evidence() },
    };
  }
}
