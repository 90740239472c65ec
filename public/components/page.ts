/**
 * A page: a screen that works with the book server, for staff and for owners. How the next one is written:
 *
 *  1. It has a row in `shared/pages/`, a line in `modules/page-routes.ts` and a file `modules/expenses.ts` with one function:
 *       export const expensesPage = definePage(async (page) => {
 *         const expenses = readExpenses(await page.get('/expenses'));
 *         page.root.innerHTML = expensesMarkup(expenses);
 *         serveActions(page, page.root, { add: () => openExpense(page) });
 *       });
 *     It reads first and draws then. When that reading fails, who shows the page says why and offers to try again.
 *  2. It calls the server by `page.get`, `post` and the others, and nothing else. Once the person has left, or the business or
 *     the person is another one, they send nothing and deliver nothing: they fail, and `page.toast` keeps silent about it. So
 *     no page compares sessions, and a `catch` only has to say `page.toast(reasonOf(error), 'error')`.
 *  3. What hears events of the window, waits or watches gets `page.signal`: it ends with the page. Inside the shell a page
 *     that was left only hides: what runs by itself asks `page.active()` first.
 *  4. A dialog belongs to its page, and goes with it. It may read before it is shown:
 *       const dialog = page.dialog();
 *       const expense = readExpense(await dialog.get(`/expenses/${encodeURIComponent(id)}`));
 *       const { el, close } = dialog.open(expenseMarkup(expense));
 *     A question before something is sent: `confirmReviewedAction(page.active, …)`.
 *  5. After a change of its own it calls `reload()` of the list in it, or `page.redraw()` where there are no fields: these
 *     begin anew, too. What is there stays until the new is complete, and so do the focus, the filters and the tab.
 *  6. What most pages have is there already: `page-head.ts`, `tabs.ts`, `actions.ts` for buttons, `register.ts` with
 *     `filters.ts` for a list that is searched, `record-table.ts` or `record-cards.ts` for its rows, `record-view.ts` to show
 *     one record, `record-dialog.ts` to edit it, `line-editor.ts` and `choices.ts` for its fields.
 */
import { focusAgain } from '../core/keep-focus.ts';
import type { Modal, ModalOptions } from '../core/modal.ts';
import { onScreen } from '../core/on-screen.ts';
import type { Phrase } from '../core/phrases.ts';
import type { ToastKind } from '../core/toast.ts';
import { isOffline, ui } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { del, get, getFromServer, patch, post, postOnce, put } from '../services/api.ts';
import { documentLease, shellLocked } from '../services/document-delivery.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import {
  CHANGED,
  type OpenModal,
  type OwnedTransport,
  type OwnedView,
  type OwnedWorkflow,
  ownedDialogWorkflow,
  ownedViewWorkflow,
} from '../services/view-workflow.ts';
import { listen } from '../shared/events.ts';
import { businessOwner } from '../shared/owner-snapshot.ts';
import type { PageFunction } from '../shared/page.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { onRelease } from '../shared/release-events.ts';
import { beginWith, choicesAt } from './kept-choices.ts';

/** Where a person works: a page, or a dialog over it. */
export interface Place extends OwnedWorkflow {
  /** Aborts when the place has gone for good. */
  readonly signal: AbortSignal;
  /** Says something for a moment, as long as the person is still here. */
  toast(phrase: Phrase, kind?: ToastKind): void;
  /** Begins a dialog. It calls the server as this place does, unless it has calls of its own, as a reviewed draft does. */
  dialog(calls?: OwnedTransport): Dialog;
}

export interface Page extends Place {
  /** The page's own part of the document, empty at first. */
  readonly root: HTMLElement;
  /**
   * What stands behind the path in the address. What is opened once, such as the dialog of an `id`, is deleted here, or a
   * redraw would open it again.
   */
  readonly params: URLSearchParams;
  /** Draws the page anew. What is there stays until the new one is complete, and also when that fails. */
  redraw(): Promise<void>;
}

export interface Dialog extends Place {
  /** Shows the dialog, once. It ends for good when it is closed in any way. */
  open(markup: string, options?: ModalOptions): Modal;
}

/** The calls of most pages. Without a connection, the device may answer what they read. */
export const CALLS: OwnedTransport = { get, post, postOnce, put, patch, del };

/** For pages on which only the server's own answer counts: `definePage(draw, fromServer)`. */
export const fromServer = (): OwnedTransport => ({ ...CALLS, get: getFromServer });

/** What somebody may have entered would go with a redraw. Filters stay, and a message that nobody has begun holds nothing. */
const ENTERED = ':is(input, select, textarea):not([data-no-draft] *, [data-message-review][hidden] *)';

/** A page that stays open over midnight would go on showing yesterday as today. */
const LOOK_AT_THE_DAY_MS = 60_000;

/** A page that `draw` fills whenever somebody opens it. */
export function definePage(draw: (page: Page) => Promise<void>, callsOf = () => CALLS): PageFunction {
  return async (container, params) => {
    let shown = beginDrawing(container);
    const own = callsOf();
    const calls: OwnedTransport = {
      ...own,
      async get(...call) {
        try {
          return await own.get(...call);
        } finally {
          // It is dropped, and the page may still wait for it when its person comes back.
          if (!place.active()) readAtNextVisit(shown.root);
        }
      },
    };
    // A page that was drawn anew is still the same page: its dialogs stay open, and their calls go on.
    const view = {
      get isConnected() {
        return shown.root.isConnected && !shown.signal.aborted;
      },
    };
    const owner = businessOwner();
    const isOnScreen = onScreen(container);
    // While somebody else is signed in, or the book is locked, the page stands still, and goes on afterwards.
    const standing = () => [owner.holds(), isOnScreen(), shellLocked()];
    const place = placeOf(ownedViewWorkflow(view, standing, calls), calls);
    const choices = choicesAt(draw, params);
    const fill = ({ root, signal }: Drawing) => {
      beginWith(choices, root);
      const readAnew = () => void (place.active() && !root.querySelector(ENTERED) && redraw());
      listen(window, 'zarlen:request-recovered', readAnew, { signal });
      const day = fiscalToday();
      const stop = browserPlatform().timers.every(LOOK_AT_THE_DAY_MS, () => {
        if (fiscalToday() !== day && !isOffline()) readAnew();
      });
      signal.addEventListener('abort', stop);
      return draw({ ...place, root, signal, params, redraw });
    };

    let lastRedraw = Promise.resolve();
    const redraw = () => {
      lastRedraw = lastRedraw.then(drawAnew);
      return lastRedraw;
    };

    async function drawAnew(): Promise<void> {
      const before = shown;
      const next = beginDrawing(before.root.cloneNode() as HTMLElement);
      next.root.style.display = 'none';
      delete next.root.dataset.readingFailed;
      before.root.after(next.root);
      try {
        place.assertActive();
        await fill(next);
        place.assertActive();
      } catch (error) {
        place.toast(reasonOf(error), 'error');
        next.end();
        next.root.remove();
        return readAtNextVisit(before.root);
      }
      next.root.style.display = before.root.style.display;
      shown = next;
      before.end();
      const { activeElement: focused } = document;
      before.root.replaceWith(next.root);
      if (focused && before.root.contains(focused)) focusAgain(focused, before.root, next.root);
    }

    try {
      await fill(shown);
    } catch (error) {
      // Nobody waits for a page that was left.
      if (place.active()) throw error;
    }
  };
}

/** A place without a page, for what opens over any of them, such as a reviewed instruction. It ends when `isCurrent` does. */
export function anyPlace(calls: OwnedTransport = CALLS, isCurrent = () => true): Place {
  const lease = documentLease();
  const flow = ownedViewWorkflow({ isConnected: true }, () => [lease(), isCurrent()], calls);
  return { ...placeOf(flow, calls), signal: new AbortController().signal };
}

function readAtNextVisit(root: HTMLElement): void {
  root.dataset.readingFailed = '';
}

function placeOf(flow: OwnedWorkflow, calls: OwnedTransport): Omit<Place, 'signal'> {
  return {
    ...flow,
    toast(phrase, kind) {
      // Whoever has gone on to another dialog knows that the last one doesn't come.
      if (flow.active() && phrase !== CHANGED) ui.toast(phrase, kind);
    },
    dialog: (own = calls) => beginDialog(flow, own),
  };
}

function beginDialog(parent: OwnedView, calls: OwnedTransport): Dialog {
  parent.assertActive();
  const closed = new AbortController();
  const { flow, open } = ownedDialogWorkflow(() => [parent.active()], calls);
  return {
    ...placeOf(flow, calls),
    signal: closed.signal,
    open(markup, options = {}) {
      const create: OpenModal = (content, { onClose }) =>
        ui.modal(content, {
          ...options,
          onClose() {
            closed.abort();
            onClose();
            options.onClose?.();
          },
        });
      return open(window, create, markup);
    },
  };
}

/** One filling of a page's part of the document. */
interface Drawing {
  readonly root: HTMLElement;
  readonly signal: AbortSignal;
  end(): void;
}

const drawings = new Set<Drawing>();

function beginDrawing(root: HTMLElement): Drawing {
  for (const other of drawings) if (other.root === root || !other.root.isConnected) other.end();
  const over = new AbortController();
  const { signal } = over;
  const drawing: Drawing = {
    root,
    signal,
    end() {
      drawings.delete(drawing);
      over.abort();
    },
  };
  drawings.add(drawing);
  onRelease(window, 'record', drawing.end, { signal });
  return drawing;
}
