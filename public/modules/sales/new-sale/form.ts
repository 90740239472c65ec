/*
 * Joins customer, place, terms and named receipts into one object through which the page reads a
 * ticket, shows one, clears it and checks it. Each group keeps its own state; this code passes
 * values between them and asks for the tax rules anew whenever it needs them. Receipts from an
 * earlier visit have to be read in before the bill is made, because reading the form takes them
 * from there. Once receipts are named, they decide the tender and lock the ordinary payment
 * controls.
 */
import { part } from '../../../core/part.ts';
import { tell } from '../../../core/phrases.ts';
import { fmt } from '../../../core.ts';
import { summaryCurrency } from '../../../services/financial-summary.ts';
import { validators } from '../../../services/response-validators.ts';
import type { BillForm } from '../../pos/bill-form.ts';
import type { TillPage } from '../../pos/page.ts';
import { type OpenTicket, receiptsTotal, type TaxRules } from '../../pos/ticket.ts';
import { bindCustomer, bindPlace, type CustomerField, type PlaceField } from './choices.ts';
import { bindReceipts, readSource } from './receipts.ts';
import { bindTerms } from './terms.ts';

/** The fields that an invoice has beyond those of the till. */
export interface SaleFields {
  readonly customer: CustomerField;
  readonly place: PlaceField;
  /** The classification and the rate of the day, where nobody has chosen others. */
  followRules(): void;
  /** What the named receipts can be paid into belongs before the bill is made. */
  readSources(left: OpenTicket | undefined): Promise<void>;
  readonly form: Omit<BillForm, 'check' | 'drawn'>;
  check(): void;
  drawn(ticket: OpenTicket): void;
}

interface Surroundings {
  /** The sale was written down by others. */
  readonly isInstructed: boolean;
  rules(): TaxRules | undefined;
  placeChanged(): void;
}

const NO_SOURCES = 'This device doesn’t know your cash and bank accounts yet. Connect and sync. Your invoice is kept.';

export function bindFields(page: TillPage, { isInstructed, rules, placeChanged }: Surroundings): SaleFields {
  const { root, review } = page;
  const customer = bindCustomer(root);
  const place = bindPlace(root, placeChanged);
  const terms = bindTerms(root);
  const receipts = bindReceipts(root);
  const date = part<HTMLInputElement>(root, '#saleDate');
  const followRules = () => terms.followRules(rules(), date.value);
  for (const field of [date, part(root, '#saleTreatment')]) field.addEventListener('input', followRules);

  async function readSources(left: OpenTicket | undefined): Promise<void> {
    if (!left?.receipts?.length) return;
    // A sale that was already sent is shown with its own receipts and without asking for the
    // accounts, so a failed request can't keep it from opening.
    if (review.intent) return receipts.replace(left.receipts);
    // Only a failed request gets this message. An answer of the wrong shape fails in the validator
    // below, with its own error.
    const sources = await page.get('/payment-sources').catch((cause) => {
      throw new Error(NO_SOURCES, { cause });
    });
    receipts.replace(left.receipts, validators.array(sources, 'GET /payment-sources').map(readSource));
  }

  return {
    customer,
    place,
    followRules,
    readSources,
    form: {
      send: () => 'Save Invoice',
      money: fmt.money,
      sending: 'Saving invoice…',
      hasRates: true,
      // Later keys win: with receipts of 30 and 20 the tender becomes their sum, 50, over whatever
      // the terms hold. Without receipts the spread of false adds nothing.
      read() {
        const named = receipts.all();
        const paid = named.length > 0 && { tender: receiptsTotal(named, summaryCurrency() ?? '', date.value) || '0' };
        return { ...terms.read(), placeId: place.value(), receipts: named, ...paid };
      },
      // The place is only noted here; its list selects it when it is next drawn.
      show(ticket) {
        terms.show(ticket, isInstructed);
        place.choose(ticket.placeId ?? '');
      },
      // The chosen place isn't reset, so the next bill sells from the same one.
      clear() {
        terms.clear();
        receipts.replace([]);
        part(root, '[data-asked]').replaceChildren();
      },
      // Forgetting comes first, since the rules fill in only what nobody has chosen.
      forget() {
        terms.forget();
        followRules();
      },
    },
    // The first problem found is thrown, so the person hears of one at a time.
    check() {
      customer.check();
      place.check();
      if (!date.value) throw new Error('Choose the invoice date');
    },
    drawn({ tender }) {
      const unusual = terms.unusual(rules(), date.value);
      const line = part(root, '[data-unusual]');
      line.hidden = unusual.length === 0;
      tell(line, ...unusual);
      const isNamed = receipts.all().length > 0;
      if (isNamed) part<HTMLInputElement>(root, '[data-paid] input').value = tender;
      if (isNamed) part(root, '[data-change]').hidden = true;
      const ways = '#payMethod button, [data-paid] :is(input, button)';
      // Set on every drawing, so the controls come back once no receipt is named.
      for (const control of root.querySelectorAll<HTMLButtonElement>(ways)) control.disabled = isNamed;
    },
  };
}
