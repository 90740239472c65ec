import { part } from '../../../core/part.ts';
import { tell } from '../../../core/phrases.ts';
import type { ReferenceSlot } from '../../../services/sale-reference-load.ts';
import { send } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Bill } from '../../pos/bill.ts';
import type { TaxRules } from '../../pos/ticket.ts';
import type { SaleFields } from './form.ts';
import type { SaleReferences } from './references.ts';
import { narrowServices, noServices, readService, type Service, serviceTile } from './services.ts';

type Mark = Parameters<NonNullable<typeof globalThis.DodevaVtartup>['mark']>[0];

/** Times the start of the form. */
export const mark = (reached: Mark): void => globalThis.DodevaVtartup?.mark(reached);

interface Shown {
  readonly root: HTMLElement;
  readonly fields: SaleFields;
  readonly bill: Bill;
  showProducts(answer: unknown): void;
  services(): readonly Service[];
  rules(): TaxRules | undefined;
}

/** Stand before what keeps its place only once they are there. */
const COMING: Readonly<Partial<Record<string, string>>> = {
  locations: '#saleLocationField',
  products: '[data-coming]:has(#prodResults)',
  services: '#serviceResults',
};

const NO_PRODUCTS = 'Products unavailable. Retry above; this draft is kept.';

/** Shows what the form has read, each answer where it belongs, or that it didn't come. */
export function answerShower({
  root,
  fields,
  bill,
  showProducts,
  services,
  rules,
}: Shown): (slot: ReferenceSlot) => void {
  const SHOWN: Readonly<Partial<Record<keyof SaleReferences, (rows: readonly unknown[]) => void>>> = {
    customers(rows) {
      fields.customer.show(rows, bill.ticket().customerId);
      bill.restoreCustomer();
      mark('sale-customers-ready');
      // The shell may have opened this form for a customer, and waits for the list to choose them.
      send(window, 'zarlen:sale-customers-ready');
    },
    locations(rows) {
      fields.place.show(rows);
      mark('sale-locations-ready');
    },
    products(rows) {
      showProducts(rows);
      narrowServices(root, services());
      mark('sale-catalogue-ready');
    },
    services(rows) {
      const tiles = rows.map((row) => serviceTile(readService(row)));
      part(root, '#serviceResults').innerHTML = tiles.join('') || noServices();
      narrowServices(root, services());
      mark('sale-services-ready');
    },
  };

  let isPriced = true;
  function price(): void {
    isPriced = true;
    const known = rules();
    if (known) mark('sale-tax-ready');
    fields.followRules();
    bill.setTax(known ?? null);
  }

  return ({ name, status, value, error }) => {
    const coming = (status === 'ready' || error) && COMING[name];
    if (coming) root.querySelector(coming)?.removeAttribute('data-coming');
    if (status === 'ready') SHOWN[name as keyof SaleReferences]?.(value as readonly unknown[]);
    else if (name === 'customers') fields.customer.tell(error ? 'failed' : 'loading');
    else if (error && name === 'locations') fields.place.tellFailed();
    else if (error && name === 'products') tell(part(root, '#prodResults'), NO_PRODUCTS);
    else if (error && name === 'services') tell(part(root, '#serviceResults'), reasonOf(error));
    // Six reads begin together, and the bill is priced anew once for all of them.
    if (isPriced) queueMicrotask(price);
    isPriced = false;
  };
}
