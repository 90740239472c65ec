import { part as partOf } from '../../core/part.ts';
import { type PersonsPlace, personsPlace } from '../../core/persons-place.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { codeIn } from '../../shared/scanned-code.ts';
import { knownName } from '../../shared/search-text.ts';
import type { Bill } from './bill.ts';
import type { Goods } from './goods.ts';
import type { TillPage } from './page.ts';
import { productLine, readProducts } from './products.ts';

/** Sells what nobody has entered yet by its name and price, for whoever may enter goods. What there is of it can be entered later. */
export interface NewItem {
  /** Shows the fields for a new item, or hides them. `isWanted`: nothing on the list was found for what is sought. */
  offer(isWanted: boolean): void;
  /** Whoever types a name that nothing has, and Enter, goes on with its price. */
  price(text: string): 'shown' | undefined;
}

export const mayAddGoods = () => globalThis.ZarlenBusinessAccess?.may('POST', '/products') ?? true;

export function bindNewItem(page: TillPage, bill: Bill, { search, comes }: Pick<Goods, 'search' | 'comes'>): NewItem {
  const { root, get, post, toast, active } = page;
  const form = root.querySelector<HTMLFormElement>('[data-new-item]');
  if (!form) return { offer() {}, price: () => undefined };
  const name = partOf<HTMLInputElement>(form, '[name="newName"]');
  const price = partOf<HTMLInputElement>(form, '[name="newPrice"]');
  /** What stands in the field without anybody having typed it there. */
  let proposed = '';

  /** The name follows what is sought, but for one that was typed. A code is no name: it goes with the item as its barcode. */
  function propose(): void {
    if (name.value !== proposed || button.disabled) return;
    const text = search.value.trim();
    proposed = codeIn(text) ? '' : text;
    name.value = proposed;
  }

  // On a slow line, the answer for the last letters comes long after them.
  search.addEventListener('input', propose);

  const button = partOf<HTMLButtonElement>(form, '.btn--primary');
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    if (!button.disabled && bill.isOpen()) void comes(add(form));
  });

  async function add(filled: HTMLFormElement): Promise<boolean> {
    const called = name.value.trim();
    const sought = search.value;
    button.disabled = true;
    // What is typed or scanned from now on is the next thing, and no part of the price.
    search.value = '';
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    const place = personsPlace();
    try {
      const terms = {
        name: called,
        selling_price: typedNumber(price.value),
        barcode: codeIn(sought),
        negative_stock: 'allow',
      };
      const wanted = knownName(called);
      const alike = readProducts(await get(`/products?q=${encodeURIComponent(wanted)}`));
      const known = alike.find((product) => knownName(product.name) === wanted);
      if (known) toast(['{item} is on the list already, at its own price.', { item: known.name }], 'info');
      const [product] = known ? [] : readProducts([await post('/products', terms)]);
      if (!active()) return false;
      filled.reset();
      proposed = '';
      const isAdded = product !== undefined && bill.add(productLine(product));
      if (!search.value) find(known?.name ?? '', place);
      return isAdded;
    } catch (error) {
      toast(reasonOf(error), 'error');
      if (search.value) return false;
      search.value = sought;
      place.leadTo(price);
      return false;
    } finally {
      button.disabled = false;
    }
  }

  function find(text: string, place: PersonsPlace): void {
    search.value = text;
    place.leadTo(search);
    search.dispatchEvent(new Event('input', { bubbles: true }));
  }

  return {
    offer(isWanted) {
      form.hidden = !isWanted;
      if (isWanted) propose();
    },
    price(text) {
      if (codeIn(text)) return undefined;
      proposed = text;
      name.value = text;
      form.hidden = false;
      price.focus();
      // One may stand there that was meant for something else.
      price.select();
      return 'shown';
    },
  };
}
