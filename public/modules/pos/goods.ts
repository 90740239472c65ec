import { reasonOf } from '../../shared/reason-of.ts';
import { printedCode } from '../../shared/scanned-code.ts';
import { openCameraBarcodeScanner } from '../cameraScanner.ts';
import type { Bill } from './bill.ts';
import { field, type TillPage } from './page.ts';
import { productLine, productNamed, productWithCode, readProducts, type TillProduct } from './products.ts';
import { createTiles, MOST_TILES } from './tiles.ts';

/** The catalogue, and the ways from it to the bill. */
export interface Goods {
  readonly search: HTMLInputElement;
  loadProducts(): Promise<void>;
  /** Offers these groups of goods, each with its id and name. */
  offerCategories(categories: readonly Category[]): void;
  /** Reads the goods on show again, whose price or stock may have changed. Says nothing when it can't. */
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

export interface GoodsOptions {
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

export function createGoods(
  page: TillPage,
  bill: Bill,
  { place = () => '', scanTitle = 'Scan Barcode for POS Cart', addOther, ...drawing }: GoodsOptions = {},
): Goods {
  const { root, toast } = page;
  const search = field(page, 'search');
  /** What was typed or scanned and is still looked up: whether it got on the bill. */
  const coming = new Set<Promise<boolean>>();
  let forNext: string[] | undefined;

  const pathOf = (text: string, more = '') => {
    const at = place();
    return `/products?q=${encodeURIComponent(text)}&sort=sold${more}${at && `&location=${encodeURIComponent(at)}`}`;
  };
  const tiles = createTiles(page, bill, pathOf, drawing);

  // A whole code comes first, however many goods have it in their names.
  const ask = async (text: string) =>
    readProducts(await page.get(pathOf(printedCode(text), `&pageSize=${MOST_TILES}`)));

  /** Looks up what was scanned or typed, and tells whether it is on the bill; nothing is added once that is closed. */
  async function lookUp(text: string, add: (found: readonly TillProduct[]) => boolean): Promise<boolean> {
    try {
      const products = await ask(text);
      if (!bill.isOpen()) return false;
      bill.restock(products);
      return add(products);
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

  function addFound(product: TillProduct): boolean {
    if (product.isInStock) return bill.add(productLine(product));
    toast(['"{name}" is out of stock', { name: product.name }], 'warn');
    return false;
  }

  const notFound = (code: string) => toast(['No active product matching "{code}"', { code }], 'warn');

  const addScanned = (code: string) =>
    look(code, (products) => {
      const product = productWithCode(code, products);
      if (!product) notFound(code);
      if (!product || !addFound(product)) return false;
      toast(['Added 1x "{name}"', { name: product.name }]);
      return true;
    });

  const addTyped = (text: string) => {
    search.value = text;
    // What is scanned next takes its place.
    search.select();
    return look(text, (products) => {
      const product = productNamed(text, products);
      const isOwnText = search.value.trim() === text;
      const other = products.length === 0 ? addOther?.(text) : undefined;
      if (other === 'shown') return false;
      if (product || other === 'added') {
        if (product && !addFound(product)) return false;
        if (!isOwnText) return true;
        search.value = '';
        tiles.showAll();
        return true;
      }
      if (products.length > 0 && isOwnText) {
        tiles.offer(text, products);
        tiles.focusFirst();
      } else {
        notFound(text);
      }
      return false;
    });
  };

  root.querySelector('[data-scan]')?.addEventListener('click', () => {
    if (!bill.isOpen()) return;
    openCameraBarcodeScanner({
      title: scanTitle,
      onScan: (code) => void addScanned(code),
    });
  });

  return {
    search,
    loadProducts: tiles.load,
    offerCategories: tiles.offerCategories,
    refresh: tiles.refresh,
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
    focusFirstTile: tiles.focusFirst,
  };
}
