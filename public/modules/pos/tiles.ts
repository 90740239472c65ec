import { keepingFocus } from '../../core/keep-focus.ts';
import { oneStop } from '../../core/one-stop.ts';
import { ownText } from '../../core/phrases.ts';
import { writeList } from '../../core/write-list.ts';
import { debounce } from '../../core.ts';
import { hidesMaterial } from '../../services/till/goods-tile.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { repeated } from '../../shared/repeated.ts';
import type { Bill } from './bill.ts';
import type { Category, GoodsOptions } from './goods.ts';
import { categoryTab, moreGoods, noProducts, productTile } from './markup.ts';
import { field, part, type TillPage } from './page.ts';
import { productLine, readProducts, type TillProduct } from './products.ts';
import { soldId } from './ticket.ts';

/** The goods to tap: those of a category that fit what stands in the search field. */
export interface Tiles {
  load(): Promise<void>;
  /** Reads the goods on show again. False, and no more, when it can't now. */
  refresh(): Promise<boolean>;
  /** Call it after the search field was emptied: all goods come back, where others are shown or asked for. */
  showAll(): void;
  /** Shows what was found elsewhere, for somebody to choose from. */
  offer(text: string, found: readonly TillProduct[]): void;
  offerCategories(categories: readonly Category[]): void;
  focusFirst(): void;
}

export const MOST_TILES = 24;
const AFTER_TYPING_MS = 250;

/** `pathOf` says where the server has the goods with some words. */
export function createTiles(
  page: TillPage,
  bill: Bill,
  pathOf: (text: string, more: string) => string,
  { toAdd, found: tellFound, load }: Pick<GoodsOptions, 'toAdd' | 'found' | 'load'>,
): Tiles {
  const { root, toast } = page;
  const search = field(page, 'search');
  const tiles = part(page, '[data-tiles]');
  let shown: readonly TillProduct[] = [];
  let shownFor: string | undefined;
  /** What the last reading looked for. On a slow line, its goods may only come later. */
  let askedFor = '';
  let end = '';
  let first: Element | null = null;
  let category = '';
  let revision = 0;

  // Reading

  function loadProducts(): Promise<void> {
    const text = search.value.trim();
    askedFor = text;
    if (!text && shownFor) tellFound?.(true);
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

  async function reload(): Promise<void> {
    if (!page.active()) return;
    try {
      await loadProducts();
    } catch (error) {
      toast(reasonOf(error), 'error');
    }
  }

  // Drawing

  function show(text: string, found: readonly TillProduct[]): void {
    const priced = text || category || !hidesMaterial() ? [] : found.filter(({ price }) => Number(price) !== 0);
    shown = (priced.length > 0 ? priced : found).slice(0, MOST_TILES);
    shownFor = text;
    bill.restock(found);
    if (tiles.hasAttribute('aria-busy') && shown.length > 0) keepRoom();
    tiles.removeAttribute('aria-busy');
    end = shown.length === MOST_TILES ? moreGoods(text) : '';
    if (shown.length === 0) end = noProducts(text, toAdd);
    tellFound?.(shown.length > 0);
    draw();
  }

  /** The first goods may be few. What lies below stays where it is until somebody does something with them. */
  function keepRoom(): void {
    tiles.style.minBlockSize = `${tiles.offsetHeight}px`;
    const giveBack = () => tiles.style.removeProperty('min-block-size');
    for (const act of ['click', 'input']) part(page, '[data-goods]').addEventListener(act, giveBack, { once: true });
  }

  /** Whether the tiles are there. A page may have written something else in their place, such as why there are none. */
  const areShown = () => first !== null && tiles.firstElementChild === first;

  /**
   * Draws the goods, with those marked that are on the bill. A tile that is replaced under the finger isn't pressed: what
   * didn't change stays.
   */
  function draw(): void {
    const twins = repeated(shown.map(({ name }) => name));
    const lines = new Map(bill.ticket().cart.map((line) => [soldId(line), line]));
    const drawn = shown.map((product) => {
      const line = lines.get(product.id);
      // What comes back with the sale that was entered wrongly can be sold, too.
      const there = line?.back ? { ...product, stock: line.stock } : product;
      return productTile(there, line?.qty, twins.has(product.name));
    });
    if (!areShown()) tiles.replaceChildren();
    keepingFocus(tiles, () => writeList(tiles, end ? [...drawn, end] : drawn));
    first = tiles.firstElementChild;
  }

  oneStop(tiles);
  tiles.addEventListener('click', ({ target }) => {
    const tile = target instanceof Element ? target.closest<HTMLElement>('[data-product]') : null;
    if (!tile || !bill.isOpen()) return;
    const product = shown.find(({ id }) => id === tile.dataset.product);
    const comesBack = bill.ticket().cart.some((line) => soldId(line) === product?.id && line.back);
    if (product && (product.isInStock || comesBack)) bill.add(productLine(product));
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

  return {
    load: loadProducts,
    async refresh() {
      if (!page.active() || search.value.trim() !== shownFor) return false;
      return loadProducts().then(
        () => true,
        () => false,
      );
    },
    showAll() {
      if (shownFor !== '' || askedFor !== '') void reload();
    },
    offer(text, found) {
      revision += 1;
      show(text, found);
    },
    offerCategories(categories) {
      const names = categories.map(({ id, name }) => categoryTab(id, ownText(name), false));
      // Beside the one that stands there from the start: a line that comes later would move the goods under the finger.
      part(page, '[data-categories]').insertAdjacentHTML('beforeend', names.join(''));
    },
    focusFirst: () => tiles.querySelector<HTMLElement>('.prod:not([aria-disabled])')?.focus(),
  };
}
