import { isRecord } from '../../../packages/shared/record.ts';
import { serveActions } from '../../components/actions.ts';
import { type Choice, choicesOf, findAmong, findNamed, isCounted, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { pickLines } from '../../components/line-picker.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { movementQuantity } from '../../services/answers/inventory-values.ts';
import { validators } from '../../services/answers/response-validators.ts';
import { commandReviewTransport } from '../../services/api/api.ts';
import type { CommandDraft } from '../../services/commands/command-draft-handoff.ts';
import { offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { confirmReviewedAction } from '../../services/dialogs/owned-confirmation.ts';
import { locationFieldRows } from '../../services/forms/location-field.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type FormDraft, keepForm } from '../../services/reviews/kept-form.ts';
import { stepSaleQuantity } from '../../services/till/pos-cart-values.ts';
import { newDocumentId } from '../../services/values/document-identity.ts';
import { financialDate } from '../../services/values/financial-summary.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { Transport } from '../../shared/http-client.ts';
import { printedCode } from '../../shared/printed-code.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { openCameraBarcodeScanner } from '../cameraScanner.ts';
import { tellWaiting } from '../sales/waiting-goods.ts';
import { type AdjustedLine, adjustedColumns, adjustedLine, followStock, itemOf, nameOf } from './adjusted-line.ts';
import { adjustmentFields } from './adjustment-fields.ts';
import { type Count, keepCount } from './kept-count.ts';

interface AdjustmentRequest extends ReviewedRequest {
  readonly lines: readonly AdjustedLine[];
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

export interface AdjustmentStart {
  /** What is there is entered, not by how much it changed. Such a form goes on where the last one was left. */
  readonly isCount: boolean;
  readonly instruction?: CommandDraft;
}

const OPERATION = { operation: 'inventory.adjust' } as const;
const MOST_NAMED = 8;
/** The server takes no more at once. */
const MOST_LINES = 2_000;

/** Puts the stock of several products right at once. `done` follows what was recorded, or waits on this device. */
export async function adjustmentModal(page: Place, start: AdjustmentStart, done: () => unknown): Promise<void> {
  const { isCount, instruction } = start;
  const kind = isCount ? 'stock-count' : 'stock-adjustment';
  const isOwnCount = isCount && !instruction;
  // An instruction is an adjustment of its own: the one that was open before waits.
  const held = heldRecord<AdjustmentRequest>(instruction ? `${kind}:${instruction.command_review_id}` : kind);
  const isHeld = held.intent !== null;
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, OPERATION);
  const dialog = page.dialog(calls);

  let form: HTMLFormElement | undefined;
  let lines: LineEditor<AdjustedLine>;
  let isReady = true;
  let sent: string | undefined;
  let followWaiting: ReturnType<typeof tellWaiting> | undefined;
  const typed = (name: string) => form?.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';
  const place = () => typed('warehouse_id');
  const readCount = (): Count | undefined =>
    form && lines.all().length > 0
      ? { location: place(), reason: typed('reason'), lines: lines.all(), sent }
      : undefined;

  const [locations, count, draft] = await Promise.all([
    dialog.get('/locations'),
    isOwnCount ? keepCount(dialog, readCount) : undefined,
    isCount
      ? undefined
      : keepForm<AdjustedLine>('stock-change-form', {
          of: instruction?.command_review_id,
          isSent: isHeld,
          lines: () => lines.all(),
        }),
  ]);
  const before = isHeld ? undefined : (count?.before ?? interrupted(draft?.before));
  const first = firstPlace(start, locations, isHeld ? held.intent?.body.warehouse_id : before?.location);
  const placeField = locationFieldRows('adjustmentLocation', say('Location'), locations, {
    name: 'warehouse_id',
    ...(first && { selected: first }),
  });
  let goods = await goodsAt(dialog, placeField ? (first ?? mainOf(locations)) : '');
  const instructed = instruction && !isHeld ? await instructedLines(dialog, instruction, goods) : [];

  const keep = async () => {
    if (!count || !(await count.keep())) return;
    // What is kept isn't lost with the dialog.
    const layer = form?.closest('.overlay');
    if (layer && !held.intent) globalThis.ZarlenDismissal?.markClean(layer);
  };
  const isOpen = () => !held.intent && !held.busy && isReady;
  const find = () => findAmong(dialog, 'products', goods, { textOf: nameOf, ...(place() && { location: place() }) });

  /** A count follows what has moved since only with the person's knowledge. */
  function upToDate(line: AdjustedLine): AdjustedLine {
    const product = goods.find(({ id }) => id === line.product_id);
    return product ? { ...line, on_hand: adjustedLine(product).on_hand } : line;
  }

  function drawLines(all: readonly AdjustedLine[]): void {
    if (!form) return;
    const host = element('div', {});
    part(form, '[data-lines]').replaceChildren(host);
    lines = lineEditor<AdjustedLine>(host, { columns: adjustedColumns(isCount), lines: all, remove: 'Remove line' });
    host.dispatchEvent(new Event('input', { bubbles: true }));
  }

  /** Whoever counted for days must hear of it before the last line, not after. */
  function hasRoom(): boolean {
    if (lines.all().length < MOST_LINES) return true;
    dialog.toast('That is as many as can be saved at once. Save them, then go on with the others.', 'warn');
    return false;
  }

  function add(product: Choice | undefined, options?: { readonly keepsFocus: boolean }): void {
    if (!product || !isOpen()) return;
    const at = lines.all().findIndex(({ product_id }) => product_id === product.id);
    if (at < 0) {
      if (!hasRoom()) return;
      lines.add(adjustedLine(product), options);
      return;
    }
    dialog.toast('That product is already on this adjustment', 'warn');
    // Nobody finds it among hundreds.
    if (!options?.keepsFocus)
      form?.querySelectorAll<HTMLElement>(`[data-field="${isCount ? 'counted' : 'change'}"]`)[at]?.focus();
  }

  /** Who counts piece by piece scans each of them. */
  async function addScanned(code: string): Promise<void> {
    try {
      if (!withCode(code, goods)) await find()(printedCode(code));
      const product = withCode(code, goods);
      if (!isOpen()) return;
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
      dialog.toast(['{name}: {count} counted', { name: product.name, count: counted }]);
    } catch (error) {
      dialog.toast(['{code} was not added: {reason}', { code, reason: reasonOf(error) }], 'error');
    }
  }

  /** Goods lie somewhere else there, so nothing that was entered holds. */
  async function move(list: HTMLSelectElement, from: string): Promise<string> {
    const question = {
      title: 'Change the location?',
      message: 'The lines were entered for the other location and are removed.',
      confirmText: 'Remove lines',
    };
    if (lines.all().length > 0 && !(await confirmReviewedAction(dialog.active, question))) {
      list.value = from;
      return from;
    }
    isReady = false;
    drawLines([]);
    try {
      goods = await goodsAt(dialog, list.value);
      if (form) offerChoices(part(form, '[name="add_product"]'), offered(goods, { textOf: nameOf }), find());
      isReady = true;
    } catch (error) {
      dialog.toast(reasonOf(error), 'error');
    }
    if (form) held.refresh?.();
    return list.value;
  }

  /** The lines of which there is more or less now than they say, each with what there is. */
  async function readMoved(): Promise<(readonly [line: AdjustedLine, now: string])[]> {
    const path = `/products?fields=stock${place() && `&location=${encodeURIComponent(place())}`}`;
    const stock = validators.array(await dialog.get(path), 'GET /products').map(fieldsOf);
    const now = new Map(stock.map(({ id, sellable_qty_exact: here }) => [id, here]));
    return lines.all().flatMap((line) => {
      const here = now.get(line.product_id);
      return here === undefined || movementQuantity(here) === line.on_hand ? [] : [[line, movementQuantity(here)]];
    });
  }

  /** An order's goods are billed, or it was closed: more is expected, though nothing has come, so no count follows that. */
  async function expectMore(): Promise<void> {
    for (const [line, now] of await readMoved()) if (Number(now) > Number(line.on_hand)) line.on_hand = now;
    lines.refresh();
    await keep();
  }

  /** A count is of the moment: posted as it is, it would undo what was sold or bought since. Gives the names of what moved. */
  async function follow(): Promise<string[]> {
    const moved = await readMoved();
    if (moved.length === 0) return [];
    for (const [line, now] of moved) followStock(line, now);
    lines.refresh();
    await keep();
    const names = moved.slice(0, MOST_NAMED).map(([{ name }]) => name);
    if (moved.length > MOST_NAMED) names.push(say(['{count} more', { count: moved.length - MOST_NAMED }]));
    return names;
  }

  /** Some may be sold while the person confirms the count, or before it goes out again. */
  const counting = {
    ...dialog,
    async post(...call: Parameters<Dialog['post']>) {
      try {
        return await dialog.post(...call);
      } catch (error) {
        if (error instanceof ApiError && error.code === 'STOCK_MOVED') await follow().catch(() => {});
        throw error;
      }
    },
  };

  const { el } = openHeldForm<AdjustmentRequest>(counting, held, {
    title: isOwnCount ? 'Count stock' : 'New Stock Adjustment',
    draft,
    fields: adjustmentFields({ isCount, placeField, goods, reason: before?.reason, date: instruction?.date }),
    note: html`<p class="muted">${inMarkup(isCount ? ABOUT_COUNT : ABOUT_CHANGE)}</p>`,
    texts: {
      send: isOwnCount ? 'Save count' : 'Save Adjustment',
      retry: 'Retry same stock change',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      ...(isCount && { offline: NEEDS_CONNECTION }),
      ...(instruction && {
        offline: 'Connect first. What you entered is kept. Nothing is saved yet.',
      }),
    },
    ready(opened) {
      form = opened;
      drawLines(held.intent?.lines ?? (isCount ? before?.lines : before?.lines.map(upToDate)) ?? instructed);
      followWaiting = tellWaiting(dialog, part(opened, '[data-waiting]'), WAITING, expectMore);
      const picker = part<HTMLSelectElement>(opened, '[name="add_product"]');
      const pick = (id: string) => add(goods.find((one) => one.id === id));
      pickLines(picker, pick, offered(goods, { textOf: nameOf }), find());
      const list = opened.querySelector<HTMLSelectElement>('[name="warehouse_id"]');
      let from = list?.value ?? '';
      list?.addEventListener('change', async () => {
        from = await move(list, from);
      });
      opened.addEventListener('input', () => void keep());
    },
    preview(shown) {
      const all = lines.all();
      setHidden(part(shown, '[data-no-lines]'), all.length > 0);
      if (isCount)
        followWaiting?.(
          `location=${place() || mainOf(locations)}`,
          all.map(({ product_id }) => product_id),
        );
      return isReady;
    },
    async request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '').trim();
      const all = lines.all();
      if (all.length === 0) throw new WrongField('add_product', 'Add at least one product line');
      const items = all.map((line) => itemOf(line, isCount));
      const adjustment_date = checked('date', () => financialDate(text('date') || undefined));
      if (!text('reason')) throw new WrongField('reason', 'Enter the reason for this stock change');
      const names = isCount ? await follow() : [];
      if (names.length > 0) throw new Error(say([MOVED, { names: names.join(', ') }]));
      const id = newDocumentId();
      sent = id;
      await keep();
      const warehouse_id = text('warehouse_id');
      const terms = { id, reason: text('reason'), ...(warehouse_id && { warehouse_id }), adjustment_date };
      return { path: '/stock-adjustments', body: { ...terms, items }, lines: all.map((line) => ({ ...line })), calls };
    },
    question: ({ lines: { length: reviewed } }) => ({
      title: isCount ? 'Save this count?' : 'Save this change?',
      message: say(['This changes how much you have of {count} products here.', { count: reviewed }]),
      confirmText: 'Yes, change the stock',
    }),
    ...(!isCount &&
      !instruction && {
        waits: ({ body, lines: { length } }) => ({
          label: ['Stock adjustment', linesText(length), body.adjustment_date, body.reason].filter(Boolean).join(' · '),
          notice: 'Saved on this device. Your stock changes once the connection is back.',
        }),
      }),
    accepts(answer, { body, lines: { length } }) {
      if (!isRecord(answer) || answer.id !== body.id || typeof answer.replayed !== 'boolean') return false;
      const recorded = Number(answer.line_count);
      return Number.isInteger(recorded) && recorded >= 1 && (isCount ? recorded <= length : recorded === length);
    },
    saved(answer) {
      const { entry_id, line_count, replayed } = fieldsOf(answer);
      const what = say(entry_id ? 'Stock changed' : 'The quantity is saved. It had no value to count in the books');
      const again = replayed ? ` (${say('already recorded')})` : '';
      if (isCount) drawLines([]);
      return { notice: `${what} · ${linesText(Number(line_count))}${again}`, after: done };
    },
  });

  serveActions(dialog, el, {
    scan: () => {
      if (!isOpen()) return;
      openCameraBarcodeScanner({
        title: isCount ? 'Scan what you count' : 'Scan Item Barcode',
        onScan: (code) => void addScanned(code),
      });
    },
    clear: async () => {
      const question = { title: 'Start the count over?', message: 'All lines of this count are removed.' };
      const isSure = await confirmReviewedAction(dialog.active, {
        ...question,
        confirmText: 'Start over',
        danger: true,
      });
      if (isSure && isOpen()) drawLines([]);
    },
  });
}

const WAITING =
  '{goods} left with {order} and aren’t invoiced yet, so they need not be here. If another sale has billed them, say so in the order.';
const ABOUT_COUNT = 'Write how many you have counted. Zarlen works out the difference.';
const ABOUT_CHANGE =
  'Write how many are gone, with a minus, such as -3, or how many you have found, such as 3. If a product has no cost yet, write what one cost.';
const MOVED =
  'Something was sold or bought since you began to count: {names}. The counts have followed it: check them, then save again.';
const NEEDS_CONNECTION = 'A count needs a connection. Offline, write how many are gone or were found instead.';

const linesText = (count: number) => say([count === 1 ? '{count} line' : '{count} lines', { count }]);

const withCode = (code: string, goods: readonly Choice[]) =>
  goods.find(({ barcode, sku }) => printedCode(String(barcode ?? '')) === printedCode(code) || sku === code);

async function goodsAt(dialog: Dialog, place: string): Promise<Choice[]> {
  const goods = await choicesOf(dialog, 'products', place);
  return goods.filter(isCounted);
}

/** A change that a lock or a reload has ended, as a count is left. */
const interrupted = (draft: FormDraft<AdjustedLine> | undefined): Count | undefined =>
  draft && {
    location: draft.fields.find(({ name }) => name === 'warehouse_id')?.value ?? '',
    reason: '',
    lines: draft.lines,
  };

/** Where the goods lie that the form begins with; undefined for the main location. */
function firstPlace({ instruction }: AdjustmentStart, locations: unknown, before: unknown): string | undefined {
  const isThere = (id: unknown) =>
    Array.isArray(locations) && locations.some((location) => fieldsOf(location).id === id);
  const reviewed = instruction?.source_location_id;
  if (before) return isThere(before) ? String(before) : undefined;
  if (reviewed && !isThere(reviewed)) throw new Error('The reviewed location is no longer available.');
  return reviewed ? String(reviewed) : undefined;
}

function mainOf(locations: unknown): string {
  const all = Array.isArray(locations) ? locations.map(fieldsOf) : [];
  return String((all.find(({ is_default }) => is_default) ?? all[0])?.id ?? '');
}

/** The lines of what somebody dictated or typed as one sentence, once the business still has all that it names. */
async function instructedLines(dialog: Dialog, draft: CommandDraft, goods: Choice[]): Promise<AdjustedLine[]> {
  const items = Array.isArray(draft.items) ? draft.items.map(fieldsOf) : [];
  await findNamed(dialog, items, goods, String(draft.source_location_id ?? ''));
  return items.map(({ product_id, quantity, qty_delta }) => {
    const product = goods.find(({ id }) => id === product_id);
    if (!product) throw new Error('A reviewed product is no longer active at this location.');
    return adjustedLine(product, { counted: String(quantity ?? ''), change: String(qty_delta ?? '') });
  });
}
