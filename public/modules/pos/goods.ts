import { keepingFocus } from '../../core/keep-focus.ts';
import { oneStop } from '../../core/one-stop.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { writeList } from '../../core/write-list.ts';
import { debounce } from '../../core.ts';
import { printedCode } from '../../shared/printed-code.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { repeated } from '../../shared/repeated.ts';
import { openCameraBarcodeScanner } from '../cameraScanner.ts';
import type { Bill } from './bill.ts';
import { categoryTab, moreGoods, noProducts, productTile } from './markup.ts';
import { field, part, type TillPage } from './page.ts';
import { productLine, productNamed, productWithCode, readProducts, type TillProduct } from './products.ts';
import { soldId } from './ticket.ts';

/** The catalogue, and the ways from it to the bill. */
export interface Goods {
  readonly search: HTMLInputElement;
  loadProducts(): Promise<void>;
  /** Offers these groups of goods, each with its id and name. */
  offerCategories(categories: readonly Category[]): void;
  /** Reads the same again, for goods whose price or stock has changed. Says nothing when it can't. */
  refresh(): Promise<void>;
  /** Puts on the bill what a person typed. */
  addTyped(text: string): Promise<void>;
  /** Puts the product with exactly this code on the bill, and says so. */
  addScanned(code: string): Promise<void>;
  /** The product with exactly this barcode or code, in stock or not. */
  find(code: string): Promise<TillProduct | undefined>;
  /**
   * Waits for what was typed or scanned and is still looked up; false when some of it didn't get on the bill, or somebody waits
   * for it already. What comes meanwhile belongs to the `next` bill.
   */
  arrived(next: string[]): Promise<boolean>;
  focusFirstTile(): void;
}

interface GoodsOptions {
  /** Where the goods lie that are sold; the main place when it gives none. */
  place?(): string;
  /** What the camera says it scans for. */
  readonly scanTitle?: string;
  /** Sells what is called so and is no product; of several, it leaves the choice to the person. */
  addOther?(text: string): 'added' | 'shown' | undefined;
  /** How an item that is missing gets there. */
  readonly toAdd?: string;
  /** Hears whether nothing was found, and by which text. */
  found?(isAny: boolean, text: string): void;
  /** Reads what the tiles show. Only the newest answer is given to `show`. */
  load?(path: string, show: (answer: unknown) => void): Promise<void>;
}

export interface Category {
  readonly id: string;
  readonly name: string;
}

const MOST_TILES = 24;
const AFTER_TYPING_MS = 250;

export function createGoods(
  page: TillPage,
  bill: Bill,
  {
    place = () => '',
    scanTitle = 'Scan Barcode for POS Cart',
    addOther,
    toAdd,
    found: tellFound,
    load,
  }: GoodsOptions = {},
): Goods {
  const { root, toast } = page;
  const search = field(page, 'search');
  const tiles = part(page, '[data-tiles]');
  let shown: readonly TillProduct[] = [];
  let shownFor: string | undefined;
  /** On a slow line, its goods may only come later. */
  let askedFor = '';
  let end = '';
  let first: Element | null = null;
  let category = '';
  let revision = 0;
  const coming = new Set<Promise<boolean>>();
  let forNext: string[] | undefined;

  const pathOf = (text: string, more = '') => {
    const at = place();
    return `/products?q=${encodeURIComponent(text)}&sort=sold${more}${at && `&location=${encodeURIComponent(at)}`}`;
  };
  // A whole code comes first, however many goods have it in their names.
  const ask = async (text: string) =>
    readProducts(await page.get(pathOf(printedCode(text), `&pageSize=${MOST_TILES}`)));

  function loadProducts(): Promise<void> {
    const text = search.value.trim();
    askedFor = text;
    // A shop may have thousands of goods; only so many are drawn.
    const wanted = `&pageSize=${MOST_TILES}${category && `&category=${category}`}`;
    return (load ?? loadNewest)(pathOf(text, wanted), (answer) => show(text, readProducts(answer)));
  }

  async function loadNewest(path: string, showAnswer: (answer: unknown) => void): Promise<void> {
    revision += 1;
    const own = revision;
    const answer = await page.get(path);
    if (own === revision) showAnswer(answer);
  }

  function show(text: string, found: readonly TillProduct[]): void {
    shown = found.slice(0, MOST_TILES);
    shownFor = text;
    bill.restock(found);
    tiles.removeAttribute('aria-busy');
    end = shown.length === MOST_TILES ? moreGoods(text) : '';
    if (shown.length === 0) end = noProducts(text, toAdd);
    tellFound?.(shown.length > 0, text);
    draw();
  }

  /** A page may have written something else in their place, such as why there are none. */
  const areShown = () => first !== null && tiles.firstElementChild === first;

  /** What is on the bill is marked. A tile that is replaced under the finger isn't pressed: what didn't change stays. */
  function draw(): void {
    const twins = repeated(shown.map(({ name }) => name));
    const quantities = new Map(bill.ticket().cart.map((line) => [soldId(line), line.qty]));
    const drawn = shown.map((product) => productTile(product, quantities.get(product.id), twins.has(product.name)));
    if (!areShown()) tiles.replaceChildren();
    keepingFocus(tiles, () => writeList(tiles, end ? [...drawn, end] : drawn));
    first = tiles.firstElementChild;
  }

  async function refresh(): Promise<void> {
    if (!page.active() || search.value.trim() !== shownFor) return;
    await loadProducts().catch(() => {});
  }

  async function reload(): Promise<void> {
    if (!page.active()) return;
    try {
      await loadProducts();
    } catch (error) {
      toast(reasonOf(error), 'error');
    }
  }

  function addFound(product: TillProduct): boolean {
    if (product.isInStock) return bill.add(productLine(product));
    toast(['"{name}" is out of stock', { name: product.name }], 'warn');
    return false;
  }

  const notFound = (code: string) => toast(['No active product matching "{code}"', { code }], 'warn');

  /** Looks up what was scanned or typed, and tells whether it is on the bill; nothing is added once that is closed. */
  async function lookUp(text: string, add: (found: readonly TillProduct[]) => boolean): Promise<boolean> {
    try {
      const found = await ask(text);
      if (!bill.isOpen()) return false;
      bill.restock(found);
      return add(found);
    } catch (error) {
      toast(['Search error: {reason}', { reason: reasonOf(error) }], 'error');
      return false;
    }
  }

  async function look(text: string, add: (found: readonly TillProduct[]) => boolean): Promise<void> {
    if (forNext) return void forNext.push(text);
    const own = lookUp(text, add);
    coming.add(own);
    await own;
    coming.delete(own);
  }

  const addScanned = (code: string) =>
    look(code, (found) => {
      const product = productWithCode(code, found);
      if (!product) notFound(code);
      if (!product || !addFound(product)) return false;
      toast(['Added 1x "{name}"', { name: product.name }]);
      return true;
    });

  const addTyped = (text: string) => {
    search.value = text;
    // What is scanned next takes its place.
    search.select();
    return look(text, (found) => {
      const product = productNamed(text, found);
      const isOwnText = search.value.trim() === text;
      const other = found.length === 0 ? addOther?.(text) : undefined;
      if (other === 'shown') return false;
      if (product || other === 'added') {
        if (product && !addFound(product)) return false;
        if (!isOwnText) return true;
        search.value = '';
        if (shownFor !== '' || askedFor !== '') void reload();
        return true;
      }
      if (found.length > 0 && isOwnText) {
        revision += 1;
        show(text, found);
        focusFirstTile();
      } else {
        notFound(text);
      }
      return false;
    });
  };

  const focusFirstTile = () => tiles.querySelector<HTMLElement>('.prod:not([aria-disabled])')?.focus();

  oneStop(tiles);
  tiles.addEventListener('click', ({ target }) => {
    const tile = target instanceof Element ? target.closest<HTMLElement>('[data-product]') : null;
    if (!tile || !bill.isOpen()) return;
    const product = shown.find(({ id }) => id === tile.dataset.product);
    if (product?.isInStock) bill.add(productLine(product));
    else toast('Item unavailable; search again', 'warn');
  });
  bill.follow(() => {
    if (areShown()) draw();
  });
  root.querySelector('[data-categories]')?.addEventListener('click', ({ target }) => {
    const tab = target instanceof Element ? target.closest<HTMLElement>('[data-category]') : null;
    if (!tab) return;
    category = tab.dataset.category ?? '';
    for (const other of root.querySelectorAll<HTMLElement>('[data-category]')) {
      other.classList.toggle('on', other === tab);
      other.setAttribute('aria-pressed', String(other === tab));
    }
    void reload();
  });
  search.addEventListener(
    'input',
    debounce(() => {
      if (search.value.trim() !== shownFor) void reload();
    }, AFTER_TYPING_MS),
  );
  root.querySelector('[data-scan]')?.addEventListener('click', () => {
    if (!bill.isOpen()) return;
    openCameraBarcodeScanner({
      title: scanTitle,
      onScan: (code) => void addScanned(code),
    });
  });

  return {
    search,
    loadProducts,
    offerCategories(categories) {
      const tabs = part(page, '[data-categories]');
      const names = categories.map(({ id, name }) => categoryTab(id, ownText(name), false));
      tabs.innerHTML = categoryTab('', inMarkup('All'), true) + names.join('');
      tabs.hidden = categories.length === 0;
    },
    refresh,
    addTyped,
    addScanned,
    find: async (code) => productWithCode(code, await ask(code)),
    async arrived(next) {
      if (forNext) return false;
      forNext = next;
      const areThere = await Promise.all(coming);
      forNext = undefined;
      return areThere.every(Boolean);
    },
    focusFirstTile,
  };
}
