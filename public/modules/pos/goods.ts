import { personsPlace } from '../../core/persons-place.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { codeIn, goodsWithCode, printedCode, SEVERAL_WITH_CODE } from '../../shared/scanned-code.ts';
import { openCameraBarcodeScanner } from '../cameraScanner.ts';
import type { Bill } from './bill.ts';
import { field, type TillPage } from './page.ts';
import { productLine, productNamed, readProducts, type TillProduct } from './products.ts';
import { createTiles, MOST_TILES } from './tiles.ts';

/** The catalogue, and the ways from it to the bill. */
export interface Goods {
  readonly search: HTMLInputElement;
  loadProducts(): Promise<void>;
  /** Offers these groups of goods, each with its id and name. */
  offerCategories(categories: readonly Category[]): void;
  /** Reads the goods on show again, whose price or stock may have changed. Says nothing when it can't. */
  refresh(): Promise<boolean>;
  /** Puts on the bill what a person typed, and tells whether it got there. */
  addTyped(text: string): Promise<boolean>;
  /** Puts the product with exactly this code on the bill, and says so; or what is to be said where nothing has it. */
  addScanned(code: string, unknown?: string): Promise<boolean>;
  /** For what puts goods on the bill once the server has answered, and then tells whether they got there: the sale waits for it. */
  comes(adding: Promise<boolean>): Promise<boolean>;
  /** Waits for all that is on its way to the bill; false when some of it didn't get there. */
  arrived(): Promise<boolean>;
  focusFirstTile(): void;
}

export interface GoodsOptions {
  /** Where the goods lie that are sold; the main place when it gives none. */
  place?(): string;
  /** What the camera says it scans for. */
  readonly scanTitle?: string;
  /**
   * Sells what is called so and is no product; of several, it leaves the choice to the person. `mayAsk`: they haven't gone on
   * meanwhile, when their next keys would go elsewhere.
   */
  addOther?(text: string, mayAsk: boolean): 'added' | 'shown' | undefined;
  /** How an item that is missing gets there. */
  readonly toAdd?: string;
  /** Hears whether anything was found for what is sought. While nobody knows, something is. */
  found?(isAny: boolean): void;
  /** Reads what the tiles show. Only the newest answer is given to `show`. */
  load?(path: string, show: (answer: unknown) => void): Promise<void>;
}

export interface Category {
  readonly id: string;
  readonly name: string;
}

const MISSED = 'Not on the bill: {code}. Enter it again.';

export function createGoods(
  page: TillPage,
  bill: Bill,
  { place = () => '', scanTitle = 'Scan Barcode for POS Cart', addOther, ...drawing }: GoodsOptions = {},
): Goods {
  const { root, toast } = page;
  const search = field(page, 'search');
  /** What is on its way to the bill: whether it got there. */
  const coming = new Set<Promise<boolean>>();
  /** What was typed and is looked up, until something else is typed over it, perhaps the same once more. */
  let standing: object | undefined;
  search.addEventListener('input', () => {
    standing = undefined;
  });

  const pathOf = (text: string, more = '') => {
    const at = place();
    return `/products?q=${encodeURIComponent(text)}&sort=sold${more}${at && `&location=${encodeURIComponent(at)}`}`;
  };
  const tiles = createTiles(page, bill, pathOf, drawing);

  // A whole code comes first, however many goods have it in their names.
  const ask = async (text: string) =>
    readProducts(await page.get(pathOf(printedCode(text), `&pageSize=${MOST_TILES}`)));

  async function comes(adding: Promise<boolean>): Promise<boolean> {
    const own = adding.catch((error: unknown) => {
      toast(['Search error: {reason}', { reason: reasonOf(error) }], 'error');
      return false;
    });
    coming.add(own);
    bill.awaitGoods(true);
    const isThere = await own;
    coming.delete(own);
    bill.awaitGoods(coming.size > 0);
    return isThere;
  }

  /** Names what a bad line has kept from the bill: the next code may stand in the field by then. */
  const missed = (code: string) => (failure: unknown) => {
    toast([MISSED, { code }], 'warn');
    throw failure;
  };

  /** Looks up what was scanned or typed; nothing is added once the bill is closed. */
  const look = (text: string, add: (found: readonly TillProduct[]) => boolean): Promise<boolean> =>
    comes(
      ask(text)
        .catch(missed(text))
        .then((products) => {
          if (!bill.isOpen()) return false;
          bill.restock(products);
          return add(products);
        }),
    );

  function addFound(product: TillProduct): boolean {
    if (product.isInStock) return bill.add(productLine(product));
    toast(['"{name}" is out of stock', { name: product.name }], 'warn');
    return false;
  }

  const notFound = (code: string, unknown = 'No active product matching "{code}"') =>
    toast([unknown, { code }], 'warn');

  const addScanned = (code: string, unknown?: string) =>
    look(code, (products) => {
      const [product, another] = goodsWithCode(code, products);
      if (!product || another) {
        notFound(code, another ? SEVERAL_WITH_CODE : unknown);
        return false;
      }
      if (!addFound(product)) return false;
      toast(['Added 1x "{name}"', { name: product.name }]);
      return true;
    });

  const addTyped = (text: string) => {
    search.value = text;
    // What is scanned next takes its place.
    search.select();
    const own = {};
    standing = own;
    // What was offered for the last text isn't this.
    if (codeIn(text)) drawing.found?.(true);
    const place = personsPlace();
    return look(text, (products) => {
      const product = productNamed(text, products);
      const isOwnText = standing === own;
      const mayAsk = isOwnText && !place.isLeft();
      // Where there are none, they may be entered. First of all: the fields for that would move under whoever is led there.
      if (isOwnText && !product) tiles.offer(text, products);
      const other = products.length === 0 ? addOther?.(text, mayAsk) : undefined;
      if (other === 'shown') return false;
      if (product || other === 'added') {
        if (product && !addFound(product)) return false;
        if (!isOwnText) return true;
        search.value = '';
        tiles.showAll();
        return true;
      }
      const areSeveral = goodsWithCode(text, products).length > 1;
      if (products.length > 0 && mayAsk) {
        tiles.focusFirst();
        // Whoever scans doesn't look at the goods.
        if (!areSeveral && !codeIn(text)) return false;
      }
      notFound(text, areSeveral && mayAsk ? SEVERAL_WITH_CODE : products.length > 0 && !mayAsk ? MISSED : undefined);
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
    comes,
    async arrived() {
      if (coming.size === 0) return true;
      bill.hold(true);
      const areThere = await Promise.all(coming);
      bill.hold(false);
      return areThere.every(Boolean);
    },
    focusFirstTile: tiles.focusFirst,
  };
}
