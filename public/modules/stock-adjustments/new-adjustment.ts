/*
 * Opens the dialog that corrects the stock of several products at once, either by counted
 * quantities or by changes, and sends it as one request to `/stock-adjustments`. A held request, a
 * kept count or draft, and a replaced change are read first; from them come the place, the goods
 * and the beginning lines. The form callbacks then share `form`, `lines` and `sent`, and `ready`
 * has to run before the others can read the lines. A held request goes before every other source,
 * so a retry begins with the lines and the transport it was first built with.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { serveActions } from '../../components/actions.ts';
import { type Choice, findNamed } from '../../components/choices.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { locationFieldRows } from '../../services/location-field.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { type FormTexts, heldRecord, openHeldForm, type Waiting } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type FormDraft, keepForm } from '../../services/reviews/kept-form.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { Transport } from '../../shared/http-client.ts';
import { openCameraBarcodeScanner } from '../cameraScanner.ts';
import { tellWaiting } from '../sales/waiting-goods.ts';
import { type AdjustedLine, adjustedLine, itemOf } from './adjusted-line.ts';
import { adjustmentFields } from './adjustment-fields.ts';
import { type AdjustmentLines, adjustmentLines, goodsAt } from './adjustment-lines.ts';
import { type Count, keepCount } from './kept-count.ts';
import { goodsWithout, readReplaced } from './replaced.ts';

interface AdjustmentRequest extends ReviewedRequest {
  /**
   * Copies of the lines as they stood when the request was built. They refill the form when it is
   * opened again, and their number is compared with the one in the answer.
   */
  readonly lines: readonly AdjustedLine[];
  /** The road on which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

export interface AdjustmentStart {
  /** People enter what is there, not by how much it changed. Such a form goes on where the last one was left. */
  readonly isCount: boolean;
  /**
   * Its review id names the held record and picks the transport; its place, date and items fill
   * the form.
   */
  readonly instruction?: CommandDraft;
  /** The change that was entered wrongly, whose place this one takes. */
  readonly replaces?: string;
}

const OPERATION = { operation: 'inventory.adjust' } as const;

/** Puts the stock of several products right at once. `done` follows what was recorded, or waits on this device. */
export async function adjustmentModal(page: Place, start: AdjustmentStart, done: () => unknown): Promise<void> {
  const { isCount, instruction, replaces } = start;
  const kind = isCount ? 'stock-count' : 'stock-adjustment';
  // Only a count that somebody began here is kept and taken up again as a count. One from an
  // instruction shows the same fields, but begins with the lines of the instruction.
  const isOwnCount = isCount && !instruction;
  // An instruction is an adjustment of its own, and so is one that takes the place of another: the one that was open before waits.
  const own = instruction?.command_review_id ?? replaces;
  // Each kind of form has its own key, such as `stock-adjustment`, or `stock-adjustment:a1` for
  // the review or document `a1`. An unanswered request of one is therefore not taken up by
  // another.
  const held = heldRecord<AdjustmentRequest>(own ? `${kind}:${own}` : kind);
  // Fixed at opening, to choose what the form begins with. Callbacks that run later read
  // `held.intent` again, because it can change while the dialog is open.
  const isHeld = held.intent !== null;
  // A held request keeps its own transport. Otherwise an instruction gets one made from its review
  // id, and an ordinary form passes undefined.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, OPERATION);
  const dialog = page.dialog(calls);

  // Both are set in `ready`, after the awaits below. `readCount` can be asked earlier, so it tests
  // `form` before it touches `lines`.
  let form: HTMLFormElement | undefined;
  let lines: AdjustmentLines;
  // The id of the request last built from this form; undefined until there is one. It is kept
  // together with the count.
  let sent: string | undefined;
  let followWaiting: ReturnType<typeof tellWaiting> | undefined;
  // Gives undefined for a form that isn't open yet and for a count without lines, so an empty
  // count is never handed on as something to keep.
  const readCount = (): Count | undefined => {
    if (!form || lines.all().length === 0) return undefined;
    const reason = part<HTMLInputElement>(form, '[name="reason"]').value;
    return { location: lines.location(), reason, lines: lines.all(), sent };
  };

  // None of these four needs the others, so they are read side by side. If one fails, the opening
  // fails before any form is shown.
  const [locations, count, draft, replaced] = await Promise.all([
    dialog.get('/locations'),
    isOwnCount ? keepCount(dialog, readCount) : undefined,
    isCount
      ? undefined
      : keepForm<AdjustedLine>('stock-change-form', {
          of: own,
          isSent: isHeld,
          // A function, since `lines` has no value until `ready` has run.
          lines: () => lines.all(),
        }),
    replaces ? readReplaced(dialog, '/stock-adjustments', replaces) : undefined,
  ]);
  // With a held request nothing unfinished is taken up. Otherwise the kept count comes first, and
  // an interrupted change is brought into the same shape so that the code below can treat both
  // alike.
  const before = isHeld ? undefined : (count?.before ?? interrupted(draft?.before));
  const named = instruction?.source_location_id ?? replaced?.location;
  // The place of a held request or of interrupted work goes before the one named by an instruction
  // or a replaced change.
  const first = firstPlace(named, locations, isHeld ? held.intent?.body.warehouse_id : before?.location);
  const placeField = locationFieldRows('adjustmentLocation', say('Location'), locations, {
    name: 'warehouse_id',
    ...(first && { selected: first }),
  });
  // Handed to the lines as well, so a list that is read again also has the replaced change taken
  // out. At the place of that change, a wrong -3 is given back as 3 before the stock is shown.
  const readGoods = async (place: string) => {
    const there = await goodsAt(dialog, place);
    return replaced ? goodsWithout(replaced, dialog, there, place) : there;
  };
  // With a place field, the goods are those of the place chosen above, or of the main location
  // when none was chosen.
  const goods = await readGoods(placeField ? (first ?? mainOf(locations)) : '');
  // A held request brings its own lines, so nothing is looked up for it. Otherwise a product that
  // has gone since would throw in `instructedLines` and keep the retry from opening.
  const given = isHeld ? undefined : (replaced?.items ?? instruction?.items);
  const instructed = given ? await instructedLines(dialog, given, goods, String(named ?? '')) : [];

  // Writes the count down as it stands. For a form that isn't an own count it returns at once, so
  // callers needn't ask which kind they have.
  const keep = async () => {
    if (!count || !(await count.keep())) return;
    // What is kept isn't lost with the dialog.
    const layer = form?.closest('.overlay');
    // Reached only when the count was really kept. While a request is held the dialog isn't marked
    // clean, because its outcome is still open.
    if (layer && !held.intent) globalThis.ZarlenDismissal?.markClean(layer);
  };

  // `lines` is still unassigned here; the function reads it only when a post has failed.
  const following = followingStock(dialog, () => lines.follow());
  const { el } = openHeldForm<AdjustmentRequest>(following, held, {
    title: replaces ? 'Enter it rightly' : isOwnCount ? 'Count stock' : 'New Stock Adjustment',
    ...(replaced && { terms: html`<p class="note">${inMarkup(replaced.told)}</p>` }),
    draft,
    fields: adjustmentFields({
      ...{ isCount, placeField, goods, isReplacing: replaces !== undefined },
      reason: before?.reason || replaced?.reason,
      date: instruction?.date ?? replaced?.date,
    }),
    note: html`<p class="muted">${inMarkup(isCount ? ABOUT_COUNT : ABOUT_CHANGE)}</p>`,
    texts: textsOf(start),
    ready(opened) {
      form = opened;
      lines = adjustmentLines(dialog, opened, {
        isCount,
        goods,
        readGoods,
        // Where it was may be what was wrong.
        keepsLines: replaces !== undefined,
        isHeld: () => held.intent !== null || held.busy,
        keep,
        redraw: () => held.refresh?.(),
      });
      // A count comes back with the stock figures it was kept with, and `follow` brings them up to
      // date before it is sent. A change isn't followed, so its figures are taken from the goods
      // just read.
      const interruptedLines = isCount ? before?.lines : before?.lines.map((line) => upToDate(line, goods));
      // What was sent goes first, then what was interrupted, then the instruction or the replaced
      // change. The `??` passes over null and undefined only, so an interrupted form without lines
      // stays empty and isn't filled from the instruction.
      lines.replace(held.intent?.lines ?? interruptedLines ?? instructed);
      followWaiting = tellWaiting(dialog, part(opened, '[data-waiting]'), WAITING, lines.expectMore);
      lines.start();
      // Listens on the whole form, so the reason is kept as well as the quantities.
      opened.addEventListener('input', () => void keep());
    },
    preview(shown) {
      const all = lines.all();
      setHidden(part(shown, '[data-no-lines]'), all.length > 0);
      const products = all.map(({ product_id }) => product_id);
      // Asked for the place and products now on the form, and for the main location when no place
      // is chosen. A change doesn't ask about waiting goods.
      if (isCount) followWaiting?.(`location=${lines.location() || mainOf(locations)}`, products);
      const isReady = lines.isReady();
      // The same answer that is given back to the form also locks the controls for adding, so the
      // two can't disagree.
      const adding = part(shown, '[data-adding]').querySelectorAll<HTMLInputElement>('input, select, button');
      for (const control of adding) control.disabled = !isReady;
      return isReady;
    },
    // Checks the form and builds the request. What can be checked here comes before `follow` is
    // awaited, so a wrong field is told without waiting for it. Any failure throws before an id is
    // made, and `sent` then stays as it was.
    async request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '').trim();
      const all = lines.all();
      if (all.length === 0) throw new WrongField('add_product', 'Add at least one product line');
      // Run twice: first only for the errors it throws on a wrong quantity, then after `follow`
      // for the items that are sent.
      const items = () => all.map((line) => itemOf(line, isCount));
      // Only numbers can follow what was sold since.
      items();
      const adjustment_date = checked('date', () => financialDate(text('date') || undefined));
      if (!text('reason')) throw new WrongField('reason', 'Enter the reason for this stock change');
      // When `follow` names products, this attempt ends: the figures have changed under the
      // person, who has to look at them and save again. A change says by how much the stock
      // differs, so it goes out without this step.
      const names = isCount ? await lines.follow() : [];
      if (names.length > 0) throw new Error(say([MOVED, { names: names.join(', ') }]));
      const id = newDocumentId();
      // Set before `keep`, so the kept count already carries the id when the request goes out. The
      // other way round, a reload in between would leave a count that doesn't know under which id
      // it was sent.
      sent = id;
      await keep();
      const warehouse_id = text('warehouse_id');
      // Terms that don't apply are left out and not sent empty: without a chosen place there is no
      // `warehouse_id`, and without a wrong document no `replaces`.
      const terms = {
        ...{ id, reason: text('reason'), adjustment_date },
        ...(warehouse_id && { warehouse_id }),
        ...(fields.has('is_opening') && { is_opening: true }),
        ...(!isCount && CAN_BE_ASKED),
        ...(replaces && { replaces }),
      };
      // The lines are copied, so that later typing in the form doesn't alter what the held request
      // shows and counts.
      return {
        path: '/stock-adjustments',
        body: { ...terms, items: items() },
        lines: all.map((line) => ({ ...line })),
        calls,
      };
    },
    question: ({ lines: { length: reviewed } }) => ({
      title: isCount ? 'Save this count?' : 'Save this change?',
      message: say(['This changes how much you have of {count} products here.', { count: reviewed }]),
      confirmText: 'Yes, change the stock',
    }),
    ...(!isCount && !own && { waits: waitingOf }),
    accepts: (answer, request) => isRecorded(answer, request, isCount),
    // A recorded count is emptied, after which `readCount` has nothing more to hand on. The lines
    // of a change are left alone.
    saved(answer) {
      if (isCount) lines.replace([]);
      return { notice: savedNotice(answer), after: done };
    },
  });

  serveActions(dialog, el, {
    scan: () => {
      if (!lines.isOpen()) return;
      openCameraBarcodeScanner({
        title: isCount ? 'Scan what you count' : 'Scan Item Barcode',
        onScan: (code) => void lines.addScanned(code),
      });
    },
    clear: async () => {
      const question = { title: 'Start the count over?', message: 'All lines of this count are removed.' };
      const isSure = await confirmReviewedAction(dialog.active, {
        ...question,
        confirmText: 'Start over',
        danger: true,
      });
      // `isOpen` is asked after the answer, because the state of the form may have changed while
      // the question stood there.
      if (isSure && lines.isOpen()) lines.replace([]);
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

/**
 * Later entries win. A count from an instruction sets `offline` twice and ends with the text that
 * begins "Connect first". An ordinary change sets none, as it may wait on this device.
 */
const textsOf = ({ isCount, instruction, replaces }: AdjustmentStart): FormTexts => ({
  send: isCount && !instruction ? 'Save count' : 'Save Adjustment',
  retry: 'Retry same stock change',
  unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
  ...(isCount && { offline: NEEDS_CONNECTION }),
  ...((instruction || replaces) && { offline: 'Connect first. What you entered is kept. Nothing is saved yet.' }),
});

/** The dialog of a count whose lines follow what was sold while the person confirmed it, or before it went out again. */
const followingStock = (dialog: Dialog, follow: () => Promise<unknown>): Dialog => ({
  ...dialog,
  // Only `post` is replaced; everything else is the given dialog's own.
  async post(...call) {
    try {
      return await dialog.post(...call);
    } catch (error) {
      // The lines are brought up to date before the error goes on, so the person sees the new
      // figures together with the message. If `follow` fails too, its error is dropped and the
      // first one is still the one told.
      if (error instanceof ApiError && error.code === 'STOCK_MOVED') await follow().catch(() => {});
      throw error;
    }
  },
});

/**
 * Empty parts fall out, so no separator stands alone: two lines with the reason "Broken" and no
 * date give "Stock adjustment · 2 lines · Broken".
 */
const waitingOf = ({ body, lines: { length } }: AdjustmentRequest): Waiting => ({
  label: ['Stock adjustment', linesText(length), body.adjustment_date, body.reason].filter(Boolean).join(' · '),
  notice: 'Saved on this device. Your stock changes once the connection is back.',
});

/** Whether the answer is about this very request. A count may be recorded with fewer lines than were sent. */
function isRecorded(answer: unknown, { body, lines: { length } }: AdjustmentRequest, isCount: boolean): boolean {
  if (!isRecord(answer) || answer.id !== body.id || typeof answer.replayed !== 'boolean') return false;
  const recorded = Number(answer.line_count);
  // Of 5 lines sent, a count may come back with 1 to 5, a change only with 5. A missing
  // `line_count` becomes NaN and is refused.
  return Number.isInteger(recorded) && recorded >= 1 && (isCount ? recorded <= length : recorded === length);
}

/**
 * An answer without `entry_id` gets the text for stock that had no value. With one, 3 lines and
 * `replayed`, it reads "Stock changed · 3 lines (already recorded)".
 */
function savedNotice(answer: unknown): string {
  const { entry_id, line_count, replayed } = fieldsOf(answer);
  const what = say(entry_id ? 'Stock changed' : 'The quantity is saved. It had no value to count in the books');
  const again = replayed ? ` (${say('already recorded')})` : '';
  return `${what} · ${linesText(Number(line_count))}${again}`;
}

/** A change that a lock or a reload has ended, as a count is left. */
const interrupted = (draft: FormDraft<AdjustedLine> | undefined): Count | undefined =>
  draft && {
    location: draft.fields.find(({ name }) => name === 'warehouse_id')?.value ?? '',
    reason: '',
    lines: draft.lines,
  };

/** The line with what there is by now. Only a count is asked about what has moved since. */
function upToDate(line: AdjustedLine, goods: readonly Choice[]): AdjustedLine {
  // A product that is no longer among the goods keeps its line unchanged, so nothing the person
  // typed is dropped.
  const product = goods.find(({ id }) => id === line.product_id);
  return product ? { ...line, on_hand: adjustedLine(product).on_hand } : line;
}

/** Where the goods lie that the form begins with; undefined for the main location. */
function firstPlace(reviewed: unknown, locations: unknown, before: unknown): string | undefined {
  const isThere = (id: unknown) =>
    Array.isArray(locations) && locations.some((location) => fieldsOf(location).id === id);
  // An interrupted place that has gone falls back to the main location, even if another place is
  // named. A reviewed place that has gone throws instead, so the change can't slip to a different
  // location unnoticed.
  if (before) return isThere(before) ? String(before) : undefined;
  if (reviewed && !isThere(reviewed)) throw new Error('The reviewed location is no longer available.');
  return reviewed ? String(reviewed) : undefined;
}

function mainOf(locations: unknown): string {
  const all = Array.isArray(locations) ? locations.map(fieldsOf) : [];
  // The default location, or the first one when none is marked.
  return String((all.find(({ is_default }) => is_default) ?? all[0])?.id ?? '');
}

/** The lines of what somebody dictated or typed as one sentence, or has entered wrongly, once the business still has all that it names. */
async function instructedLines(
  dialog: Dialog,
  given: unknown,
  goods: Choice[],
  place: string,
): Promise<AdjustedLine[]> {
  const items = Array.isArray(given) ? given.map(fieldsOf) : [];
  // Has to be awaited before the search below, which reads the same `goods` array.
  await findNamed(dialog, items, goods, place);
  return items.map(({ product_id, quantity, qty_delta }) => {
    const product = goods.find(({ id }) => id === product_id);
    if (!product) throw new Error('A reviewed product is no longer active at this location.');
    // Dictated items may carry a `quantity`, replaced ones a `qty_delta`. An item with only a
    // `qty_delta` of -3 gives an empty count and the change "-3".
    return adjustedLine(product, { counted: String(quantity ?? ''), change: String(qty_delta ?? '') });
  });
}
