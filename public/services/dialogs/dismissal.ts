/*
 * Tracks what is open or being edited and routes every close, Back and screen change through one
 * set of rules. A body observer and the edit listeners lead to refresh, which matches the drafts
 * with what is shown and then updates the question, the spare history entry and the scroll hold.
 * Both dismiss and guardRoute ask through the same single question when something is at stake, and
 * otherwise go ahead. The state lives in this one closure, so each caller must use the same
 * instance.
 */
import { isOfLongList } from '../../core/long-list.ts';
import type { Platform } from '../../platform/platform.ts';
import type { Dismissal, DismissalOwner } from '../../shared/dismissal.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import {
  clean,
  createDraft,
  type Draft,
  fieldsOf,
  forgetEdits,
  isMarked,
  removeMarks,
  settleForms,
  touch,
  touchPage,
  trackDraft,
} from './dismissal-drafts.ts';
import { watchGestures } from './dismissal-gestures.ts';
import { createSpareEntry } from './dismissal-history.ts';
import { currentPage, heightOf, isPage, openLayers, showsCodes } from './dismissal-layers.ts';
import { type AtStake, askBeforeLeaving, type Leave, type LeaveQuestion } from './dismissal-question.ts';

/**
 * Whatever lies over the page closes here, the highest first, however the person asks for it; and nothing typed or sent
 * is left behind without a question. It never cancels a write.
 */
export function createDismissal(platform: Platform): Dismissal {
  const drafts = new Map<Element, Draft>();
  // Only looked up by element, so it can be weak; drafts is a Map because refresh and the unload
  // check walk through it.
  const owners = new WeakMap<Element, DismissalOwner>();
  const entry = createSpareEntry(platform, { onBack, onArrival: refresh });
  // Numbers the layers as they are first seen, to rank those of equal height.
  let opened = 0;
  let question: LeaveQuestion | undefined;
  let routeBack: (() => unknown) | undefined;
  /** A navigation that was allowed is being carried out. */
  let isLeaving = false;
  let scrolling: { readonly main: HTMLElement; readonly overflow: string } | undefined;

  // What is open

  function refresh(): void {
    const layers = openLayers();
    // drop deletes from the map during this loop, which a Map allows without skipping the
    // remaining entries.
    for (const [element, draft] of drafts) {
      if (!layers.some((layer) => layer === element) && !outlives(element, draft)) drop(element, draft);
    }
    for (const layer of layers) {
      // The element focused when a layer is first seen becomes its origin, to which drop returns
      // the focus.
      if (!drafts.has(layer)) drafts.set(layer, createDraft(layer, ++opened, document.activeElement));
    }
    const page = currentPage();
    if (page) settleForms(page, drafts.get(page));
    // The result is there, and must not lie hidden under the request to wait for it.
    if (question && isAnswered(question)) question.close();
    // During an allowed navigation the entry is left alone, since leaveFor is already at work. The
    // codes are asked about separately because openLayers leaves their sheet out.
    if (!isLeaving) entry.keep(layers.length > 0 || isProtected(page) || question !== undefined || showsCodes());
    holdScrolling(layers.length > 0);
  }

  function outlives(element: Element, draft: Draft): boolean {
    return element === currentPage() || (owners.has(element) && isHeld(draft));
  }

  const isHeld = ({ isDirty, writes, doubts }: Draft) => isDirty || writes > 0 || doubts.size > 0;

  const isProtected = (page: Element | null) => {
    const draft = page && drafts.get(page);
    return draft ? isHeld(draft) : false;
  };

  function drop(element: Element, { origin }: Draft): void {
    // Deleted before the question closes: closing runs onClose and so refresh, which would
    // otherwise find this element again and drop it twice.
    drafts.delete(element);
    if (question?.about === element) question.close();
    const { activeElement } = document;
    // Whoever has moved the focus on meanwhile keeps it.
    const isFocusLost = !activeElement || activeElement === document.body || element.contains(activeElement);
    // An origin inside an inert part can't take the focus, so the focus is then left as it is.
    if (isFocusLost && origin instanceof HTMLElement && !origin.closest('[inert]')) {
      origin.focus({ preventScroll: true });
    }
  }

  function holdScrolling(isOn: boolean): void {
    const main = document.querySelector<HTMLElement>('#zarlenRoot #main');
    // refresh calls this again and again, but the old value is saved only once. With '' saved
    // first, a second save would store 'hidden', and the page would never scroll again.
    if (isOn && !scrolling && main) {
      scrolling = { main, overflow: main.style.overflow };
      main.style.overflow = 'hidden';
    } else if (!isOn && scrolling) {
      scrolling.main.style.overflow = scrolling.overflow;
      scrolling = undefined;
    }
  }

  function top(): HTMLElement | undefined {
    // Layers opened since the last refresh need their order before they are sorted. Height decides
    // first: an overlay (2) opened first lies above a sheet (1) opened third; order only separates
    // equals.
    refresh();
    const order = (layer: Element) => drafts.get(layer)?.order ?? 0;
    return openLayers()
      .sort((a, b) => heightOf(a) - heightOf(b) || order(a) - order(b))
      .at(-1);
  }

  function draftOf(element: Element): Draft {
    const draft = drafts.get(element) ?? createDraft(element);
    drafts.set(element, draft);
    return draft;
  }

  // What would be lost

  function isSending(element: Element): boolean {
    if (drafts.get(element)?.writes) return true;
    // Listening and understanding can be cancelled; only a write can't.
    if (element.id === 'qvSheet') return false;
    const sends = element.querySelector('#formBody[aria-busy="true"], [data-submission-pending]');
    return sends !== null || owners.get(element)?.busy?.() === true;
  }

  const isRetained = (element: Element) =>
    element.id !== 'qvSheet' &&
    element.querySelector('#formBody[data-review-locked], [data-submission-retained]') !== null;

  const isOpen = (element: Element) =>
    Boolean(drafts.get(element)?.doubts.size) || owners.get(element)?.uncertain?.() === true || isRetained(element);

  /** A lost answer leaves it open: then the person can still go. */
  const isAnswered = ({ about, atStake }: LeaveQuestion) =>
    atStake !== 'draft' && !isSending(about) && (atStake === 'sending' || !isOpen(about));

  function atStake(element: Element): AtStake {
    // Outside #qvSheet, a form that is both pending and retained counts as 'open', because
    // isRetained makes isOpen true. That matters to the person: 'open' offers a way to leave,
    // while 'sending' offers only to keep editing.
    if (isSending(element) && !element.querySelector('[data-submission-retained]')) return 'sending';
    return isOpen(element) ? 'open' : 'draft';
  }

  function ask(about: Element, leave: Leave): void {
    // There is one question at a time. A new wish about the same element replaces the old one; a
    // wish about another element is dropped.
    if (question) {
      if (question.about === about) question.leave = leave;
      return;
    }
    question = askBeforeLeaving({
      about,
      atStake: atStake(about),
      owner: owners.get(about),
      leave,
      onClose() {
        // Cleared before refresh, and before the question calls leave, so whatever leave does no
        // longer meets a question.
        question = undefined;
        refresh();
      },
    });
    // Now that question is set, the spare entry is kept for it even where no layer is open.
    refresh();
  }

  // Closing

  function dismiss(element: Element | undefined = top()): boolean {
    // The question is not among the open layers, so it is checked first. Dismissing it means
    // staying, and the element below is untouched. The answer is true even while the question is
    // too busy to close.
    if (question) {
      question.close();
      return true;
    }
    if (!element) return false;
    const draft = drafts.get(element);
    if (isPage(element)) settleForms(element, draft);
    // Typing "a" into a layer and deleting it leaves isDirty true but the fields equal to those
    // remembered, so nothing is asked. On a page isDirty alone is enough.
    const isChanged = draft?.isDirty && (isPage(element) || fieldsOf(element) !== draft.fields);
    if (isSending(element) || isOpen(element) || isChanged) {
      ask(element, (isDraftKept) => {
        if (!isDraftKept) forgetEdits(element, draft);
        close(element);
      });
    } else {
      close(element);
    }
    return true;
  }

  function close(element: Element): void {
    const owner = owners.get(element);
    const shell = globalThis.DodevaVhellDismissal;
    if (owner) {
      owner.close();
    } else if (element instanceof HTMLDialogElement) {
      // A listener can keep the dialog open with preventDefault, which works only because the
      // event is cancelable. It may also have closed the dialog itself, hence the check of open.
      const isFree = element.dispatchEvent(new Event('cancel', { cancelable: true }));
      if (isFree && element.open) element.close();
    } else if (element.matches('.overlay')) {
      gestures.press(element.querySelector<HTMLElement>('[data-close]'));
    } else if (element instanceof HTMLElement && element.matches('.sheetwrap')) {
      shell?.close(element);
    } else {
      shell?.drawers();
    }
  }

  // Navigating

  function guardRoute(run: () => void, { isPage = false } = {}): boolean {
    // The routers draw the screen that a step back, allowed before, has reached.
    if (isLeaving || entry.step() === 'drawing') return false;
    // True tells the caller that the run is taken over; false leaves it to the caller. Here the
    // decision is put off until the step has ended, and made afresh then.
    if (entry.step() === 'screen') {
      entry.afterStep(() => {
        if (!guardRoute(run)) run();
      });
      return true;
    }
    const layer = top();
    const element = layer ?? currentPage();
    if (entry.step() === 'clearing' || !element || !holdsBack(element)) {
      return !(isPage && !layer && entry.givesPlace()) && entry.clearFor(() => leaveFor(run));
    }
    ask(element, (isDraftKept) => {
      if (!isDraftKept) {
        forgetEdits(element, drafts.get(element));
        // A remaining doubt keeps isOpen true, so the next navigation from the same page would be
        // held back again.
        drafts.get(element)?.doubts.clear();
      }
      // When clearFor returns false it has not taken the run over, so it is carried out here.
      if (!entry.clearFor(() => leaveFor(run))) leaveFor(run);
    });
    return true;
  }

  function holdsBack(element: Element): boolean {
    const draft = drafts.get(element);
    if (isPage(element)) settleForms(element, draft);
    return isSending(element) || isOpen(element) || Boolean(draft?.isDirty) || isMarked(element);
  }

  function leaveFor(run: () => void): void {
    // While this is set, guardRoute lets navigations through and markDirty ignores edits. It
    // covers only the synchronous part of run, and is reset even when run throws; otherwise later
    // navigations would pass without a question.
    isLeaving = true;
    try {
      run();
    } finally {
      isLeaving = false;
    }
  }

  function onBack(): void {
    if (question || top()) dismiss();
    else if (!showsCodes() && !guardRoute(entry.stepBack)) entry.stepBack();
  }

  // Edits

  function markDirty(element: Element, form?: HTMLFormElement): void {
    const page = element.closest('.page');
    if (!page || isLeaving) return;
    const draft = draftOf(page);
    // Read before touchPage changes the draft: only the first edit of an untouched page needs a
    // refresh, not each further keystroke.
    const isKnown = isHeld(draft);
    touchPage(page, draft, form);
    if (!isKnown) refresh();
  }

  function markClean(element: Element, { goesOn = false } = {}): void {
    clean(element, drafts.get(element));
    if (goesOn) entry.stay();
    refresh();
  }

  function noteEdit({ target }: Event): void {
    if (!(target instanceof Element) || target.closest('[data-no-draft]')) return;
    const layer = target.closest('dialog, .overlay, .sheetwrap');
    if (layer) {
      // The layer may have opened just now, and gets its draft here. Those that openLayers leaves
      // out have none, and their edits are not noted.
      refresh();
      const draft = drafts.get(layer);
      if (draft) touch(draft);
      return;
    }
    if (!currentPage()?.contains(target)) return;
    // In these regions an edit counts even without a form. Elsewhere on the page a field outside a
    // form is ignored.
    const isRegion = target.closest('[data-protect-navigation], .sale-grid, #p-pos') !== null;
    const form = target.closest('form');
    if (isRegion) markDirty(target);
    else if (form) markDirty(target, form);
  }

  function noteReset({ target }: Event): void {
    const page = target instanceof Element && target.closest('.page');
    if (!page) return;
    settleForms(page, drafts.get(page), target);
    refresh();
  }

  // What is typed on a page is asked about by its owner.
  platform.page.window.addEventListener('beforeunload', (event) => {
    const isTyped = ([layer, draft]: [Element, Draft]) =>
      !isPage(layer) &&
      !layer.hasAttribute('data-draft-kept') &&
      draft.isDirty &&
      layer.isConnected &&
      fieldsOf(layer) !== draft.fields;
    if ([...drafts].some(isTyped)) event.preventDefault();
  });
  const gestures = watchGestures({ top, dismiss, guardRoute, isAsking: () => question !== undefined });
  for (const type of ['input', 'change']) document.addEventListener(type, noteEdit, { capture: true });
  document.addEventListener('reset', noteReset, { capture: true });
  onRelease(platform.page, 'identity', () => {
    // Forced, because an answer may be under way; it then finds its dialog gone and doesn't leave.
    // This comes before the clearing, as closing runs refresh, which would enter open layers into
    // the emptied map.
    question?.close(true);
    drafts.clear();
    entry.forget();
    removeMarks();
  });
  const followChanges = (changes: readonly MutationRecord[]) => {
    // One change outside a long list is enough for a refresh of the whole batch. The overflow
    // style that refresh sets is not among the watched attributes, so it doesn't set off another
    // round.
    if (!changes.every(isOfLongList)) refresh();
  };
  new MutationObserver(followChanges).observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'open', 'hidden', 'data-dialog-closed'],
  });
  // The observer reports only later changes, so what is open already is taken in here.
  refresh();

  return {
    dismiss,
    back() {
      // A step through the history is still under way, so this press counts as handled and starts
      // nothing more.
      if (entry.step()) return true;
      // Only a strict true from the route handler counts as handled; undefined or a promise gives
      // false.
      return question || top() ? dismiss() : routeBack?.() === true;
    },
    traverseBack: entry.stepBack,
    guardRoute,
    refresh,
    async trackWrite(run) {
      // Fixed at the start, so the write stays with the place it was sent from, whatever is on top
      // when it ends. The second refresh runs on success and failure alike, and the result or
      // error passes through.
      const element = top() ?? currentPage();
      if (!element) return run();
      const written = trackDraft(element, draftOf(element), run);
      refresh();
      return written.finally(refresh);
    },
    markDirty,
    markClean,
    handoff(run) {
      const layer = top();
      if (layer) markClean(layer);
      return run();
    },
    register(element, owner) {
      owners.set(element, owner);
      return () => {
        // If a second owner has registered for the element meanwhile, a late release by the first
        // must not remove it.
        if (owners.get(element) === owner) owners.delete(element);
      };
    },
    setRouteBack(handler) {
      routeBack = handler;
    },
  };
}

export const installDismissal = (platform: Platform) => publish('ZarlenDismissal', createDismissal(platform));
