import { part } from '../../../core/part.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { fmt, html, safeHtml, ui } from '../../../core.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { goodsTile } from '../../../services/till/goods-tile.ts';
import { normalizeSearch, textFinder } from '../../../shared/search-text.ts';
import type { ServiceCartLine } from '../../pos/ticket.ts';

/** Work that is sold like goods, without any stock. */
export interface Service {
  readonly id: string;
  readonly name: string;
  readonly code: string;
  readonly price: string;
  readonly isTaxable: boolean;
  readonly currency: string;
}

export const serviceTile = ({ id, name, price, currency }: Service): string =>
  goodsTile({
    name,
    price: fmt.money(price, currency || undefined),
    stock: 0n,
    isFree: true,
    notes: [inMarkup('Service · no stock').markup],
    mark: safeHtml(html`data-service="${id}"`),
  });

/** The services that are called so, or the one with this code. */
export function servicesNamed(services: readonly Service[], text: string): readonly Service[] {
  const [wanted, holds] = [normalizeSearch(text), textFinder(text)];
  const coded = services.filter(({ code }) => wanted !== '' && normalizeSearch(code) === wanted);
  return coded.length > 0 ? coded : services.filter(({ name }) => holds(name));
}

/** What is looked for among the goods may be a service. Where none is called so, all stay in sight. */
export function narrowServices(root: HTMLElement, services: readonly Service[]): void {
  const text = part<HTMLInputElement>(root, '[name="search"]').value;
  const named = new Set(servicesNamed(services, text).map(({ id }) => id));
  for (const tile of root.querySelectorAll<HTMLElement>('[data-service]')) {
    tile.hidden = named.size > 0 && !named.has(tile.dataset.service ?? '');
  }
  // Where only services were found, "no products" would stand above them.
  const goods = part(root, '#prodResults');
  goods.hidden = text.trim() !== '' && named.size > 0 && !goods.querySelector('[data-product]');
}

export const noServices = (): string =>
  ui.empty({ title: 'No services yet', hint: 'Create a service to add non-stock work.' });

export function readService(row: unknown): Service {
  const { id, name, code, price_exact, price, taxable, currency, pricing_model, hourly_rate_exact } = fieldsOf(row);
  // By the hour, the quantity counts hours; the fixed price is zero then.
  const hourly = pricing_model === 'hourly' ? hourly_rate_exact : undefined;
  return {
    id: String(id),
    name: String(name),
    code: String(code ?? ''),
    price: String(hourly ?? price_exact ?? price),
    isTaxable: taxable !== false,
    currency: String(currency ?? ''),
  };
}

/** One of it, for a bill. */
export const serviceLine = ({ id, name, price, isTaxable }: Service): ServiceCartLine => ({
  service_id: id,
  name,
  unit: 'service',
  unit_price: price,
  zero_rated: false,
  non_taxable: !isTaxable,
  qty: '1',
});
