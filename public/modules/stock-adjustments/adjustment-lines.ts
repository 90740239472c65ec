import { type Choice, choicesOf, findAmong, isCounted, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { pickLines } from '../../components/line-picker.ts';
import type { Dialog } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { say } from '../../core/phrases.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { movementQuantity } from '../../services/inventory-values.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { stepSaleQuantity } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { goodsWithCode, printedCode, SEVERAL_WITH_CODE } from '../../shared/scanned-code.ts';
import { type AdjustedLine, adjustedColumns, adjustedLine, followStock, nameOf } from './adjusted-line.ts';

/** The lines of a stock change in its open form, and the goods of the location for which they are entered. */
export interface AdjustmentLines {
  all(): readonly AdjustedLine[];
  /** Takes these in place of all others. */
  replace(lines: readonly AdjustedLine[]): void;
  /** Lets the person choose goods and their location. */
  start(): void;
  /** Empty where the business has one place only. */
  location(): string;
  /** False until the goods of the chosen location are there. */
  isReady(): boolean;
  /** Whether they can be changed. */
  isOpen(): boolean;
  /** Whoever counts piece by piece scans each of them. */
  addScanned(code: string): Promise<void>;
  /** Lets the lines follow what was sold or bought since, and names those goods: posted as it is, a count would undo that. */
  follow(): Promise<string[]>;
  /** Lets the lines expect what is more by now, though nothing has come: an order's goods were billed, or it was closed. */
  expectMore(): Promise<void>;
}

interface LinesOptions {
  readonly isCount: boolean;
  /** The goods of the location with which the form begins. */
  readonly goods: Choice[];
  readGoods(location: string): Promise<Choice[]>;
  /** Another location takes the lines over, in place of beginning anew. */
  readonly keepsLines: boolean;
  /** Whether a change was sent whose outcome is open: nothing of it may differ then. */
  isHeld(): boolean;
  /** Keeps the form on the device. The lines call it after changes such as a scan: what is typed is kept by the form itself. */
  keep(): Promise<void>;
  /** Shows whether the form can be sent. */
  redraw(): void;
}

const MOST_NAMED = 8;
/** The server takes no more at once. */
const MOST_LINES = 2_000;

export function adjustmentLines(dialog: Dialog, form: HTMLFormElement, options: LinesOptions): AdjustmentLines {
  const { isCount, keepsLines, readGoods, isHeld, keep, redraw } = options;
  let { goods } = options;
  let lines: LineEditor<AdjustedLine>;
  let isReady = true;
  /** The location whose goods are offered. */
  let place = '';
  /** The lines with a count. Each is compared with what the book said when that was begun, not when the form was opened. */
  let begun = new WeakSet<AdjustedLine>();
  let reading: Promise<unknown> = Promise.resolve();

  const location = () => form.querySelector<HTMLSelectElement>('[name="warehouse_id"]')?.value ?? '';
  const isOpen = () => !isHeld() && isReady;
  /** The earlier day whose stock was counted. */
  const pastDay = () => {
    const { value } = part<HTMLInputElement>(form, '[name="date"]');
    return isCount && value && value < fiscalToday() ? value : undefined;
  };
  const find = () =>
    findAmong(dialog, 'products', goods, { textOf: nameOf, ...(location() && { location: location() }) });

  function replace(all: readonly AdjustedLine[]): void {
    const host = element('div', {});
    part(form, '[data-lines]').replaceChildren(host);
    const columns = adjustedColumns(isCount);
    lines = lineEditor<AdjustedLine>(host, { columns, lines: all, remove: 'Remove line', entered: begin });
    begun = new WeakSet(lines.all().filter(({ counted }) => counted.trim()));
    host.dispatchEvent(new Event('input', { bubbles: true }));
  }

  /** Call it once a line was typed or scanned. What was emptied is counted anew. */
  function begin(line: AdjustedLine | undefined): void {
    if (!line) return;
    if (!line.counted.trim()) begun.delete(line);
    else if (!begun.has(line)) {
      begun.add(line);
      // If it can't be read, the count follows all that was sold since the form was opened, and the person is asked to check it.
      reading = Promise.all([reading, compareFromNow(line).catch(() => {})]);
    }
  }

  async function compareFromNow(line: AdjustedLine): Promise<void> {
    const here = (await stockAt(dialog, location(), pastDay())).get(line.product_id);
    if (here === undefined) return;
    line.on_hand = movementQuantity(here);
    lines.refresh();
    await keep();
  }

  /** Whoever counted for days must hear of it before the last line, not after. */
  function hasRoom(): boolean {
    if (lines.all().length < MOST_LINES) return true;
    dialog.toast('That is as many as can be saved at once. Save them, then go on with the others.', 'warn');
    return false;
  }

  function add(product: Choice | undefined, focus?: { readonly keepsFocus: boolean }): void {
    if (!product || !isOpen()) return;
    const at = lines.all().findIndex(({ product_id }) => product_id === product.id);
    if (at < 0) {
      if (!hasRoom()) return;
      lines.add(adjustedLine(product), focus);
      if (pastDay()) void compareAgain();
      return;
    }
    dialog.toast('That product is already on this adjustment', 'warn');
    // Nobody finds it among hundreds.
    if (!focus?.keepsFocus)
      form.querySelectorAll<HTMLElement>(`[data-field="${isCount ? 'counted' : 'change'}"]`)[at]?.focus();
  }

  async function addScanned(code: string): Promise<void> {
    try {
      if (goodsWithCode(code, goods).length === 0) await find()(printedCode(code));
      const [product, another] = goodsWithCode(code, goods);
      if (!isOpen()) return;
      if (another) return dialog.toast(SEVERAL_WITH_CODE, 'warn');
      if (!product) return dialog.toast(['No active product matching "{code}"', { code }], 'warn');
      const known = lines.all().find(({ product_id }) => product_id === product.id);
      if (!isCount) return add(product, { keepsFocus: true });
      const counted = stepSaleQuantity(known?.counted || '0', 1) ?? '1';
      if (known) {
        known.counted = counted;
        lines.refresh();
        await keep();
      } else if (hasRoom()) lines.add(adjustedLine(product, { counted }), { keepsFocus: true });
      else return;
      begin(known ?? lines.all().at(-1));
      dialog.toast(['{name}: {count} counted', { name: product.name, count: counted }]);
    } catch (error) {
      dialog.toast(['{code} was not added: {reason}', { code, reason: reasonOf(error) }], 'error');
    }
  }

  /** Goes on with another location. Where it doesn't take the lines over, what was entered doesn't hold there. */
  async function move(list: HTMLSelectElement): Promise<void> {
    const question = {
      title: 'Change the location?',
      message: 'The lines were entered for the other location and are removed.',
      confirmText: 'Remove lines',
    };
    if (!keepsLines && lines.all().length > 0 && !(await confirmReviewedAction(dialog.active, question))) {
      list.value = place;
      return;
    }
    const { value: next } = list;
    const left = [...lines.all()];
    isReady = false;
    if (keepsLines) redraw();
    else replace([]);
    const read = await readGoods(next).catch((error) => ({ error }));
    // Another one was chosen meanwhile.
    if (list.value !== next) return;
    isReady = true;
    if ('error' in read) {
      list.value = place;
      if (!keepsLines) replace(left);
      dialog.toast(reasonOf(read.error), 'error');
    } else {
      goods = read;
      place = next;
      const here = new Map(goods.map((product) => [product.id, adjustedLine(product).on_hand]));
      for (const line of lines.all()) line.on_hand = here.get(line.product_id) ?? line.on_hand;
      lines.refresh();
      // What was searched for is in no list.
      const isMissing = ({ product_id }: AdjustedLine) => !here.has(product_id);
      if (lines.all().some(isMissing)) compareAgain(isMissing).catch(({ message }) => dialog.toast(message, 'error'));
      offerChoices(part(form, '[name="add_product"]'), offered(goods, { textOf: nameOf }), find());
    }
    redraw();
  }

  /** The lines of which there is more or less now than they say, each with what there is. */
  async function readMoved(): Promise<(readonly [line: AdjustedLine, now: string])[]> {
    await reading;
    const now = await stockAt(dialog, location(), pastDay());
    return lines.all().flatMap((line) => {
      const here = now.get(line.product_id);
      return here === undefined || movementQuantity(here) === line.on_hand ? [] : [[line, movementQuantity(here)]];
    });
  }

  /** Leaves the counts as they are. */
  async function compareAgain(isMeant: (line: AdjustedLine, now: string) => boolean = () => true): Promise<void> {
    for (const [line, now] of await readMoved()) if (isMeant(line, now)) line.on_hand = now;
    lines.refresh();
    await keep();
  }

  return {
    all: () => lines.all(),
    replace,
    location,
    isReady: () => isReady,
    isOpen,
    addScanned,
    start() {
      const pick = (id: string) => add(goods.find((one) => one.id === id));
      pickLines(part(form, '[name="add_product"]'), pick, offered(goods, { textOf: nameOf }), find());
      const list = form.querySelector<HTMLSelectElement>('[name="warehouse_id"]');
      place = location();
      list?.addEventListener('change', () => move(list));
      if (!isCount) return;
      part(form, '[name="date"]').addEventListener('change', () => {
        reading = compareAgain().catch(({ message }) => dialog.toast(message, 'error'));
      });
    },
    async follow() {
      const moved = await readMoved();
      if (moved.length === 0) return [];
      for (const [line, now] of moved) {
        followStock(line, now);
        begin(line);
      }
      lines.refresh();
      await keep();
      const names = moved.slice(0, MOST_NAMED).map(([{ name }]) => name);
      if (moved.length > MOST_NAMED) names.push(say(['{count} more', { count: moved.length - MOST_NAMED }]));
      return names;
    },
    expectMore: () => compareAgain(({ on_hand }, now) => Number(now) > Number(on_hand)),
  };
}

/** The goods of a location of which stock is kept. */
export async function goodsAt(dialog: Dialog, location: string): Promise<Choice[]> {
  const goods = await choicesOf(dialog, 'products', location);
  return goods.filter(isCounted);
}

/** How much of each product can be sold there now, or lay there at the end of an earlier day. */
async function stockAt(dialog: Dialog, location: string, day?: string): Promise<ReadonlyMap<unknown, unknown>> {
  const asked = new URLSearchParams({ fields: 'stock', ...(location && { location }), ...(day && { as_of: day }) });
  const path = `/products?${asked}`;
  const stock = validators.array(await dialog.get(path), 'GET /products').map(fieldsOf);
  return new Map(stock.map(({ id, sellable_qty_exact: here }) => [id, here]));
}
