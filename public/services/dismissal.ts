/*
 * Keeps a draft record for the layers that are open and decides, when one is to close, whether it
 * closes at once or a question comes first. Control meets in two places: refresh() brings the
 * records into line with the layers on the page, and dismiss() deals with an open question before
 * it touches a layer. Page mutations, tracked writes and the end of a question lead back to
 * refresh(). The drafts and owners maps belong to the stakes object, so what changes here is what
 * its checks see.
 */
import { isOfLongList } from '../core/long-list.ts';
import type { Platform } from '../platform/platform.ts';
import type { Dismissal } from '../shared/dismissal.ts';
import { publish } from '../shared/publish.ts';
import { onRelease } from '../shared/release-events.ts';
import {
  createDraft,
  type Draft,
  forgetEdits,
  removeMarks,
  settleForms,
  trackDraft,
} from './dialogs/dismissal-drafts.ts';
import { watchEdits } from './dialogs/dismissal-edits.ts';
import { watchGestures } from './dialogs/dismissal-gestures.ts';
import { createSpareEntry } from './dialogs/dismissal-history.ts';
import {
  closeLayer,
  createScrollHold,
  currentPage,
  giveFocusBack,
  heightOf,
  openLayers,
  showsCodes,
} from './dialogs/dismissal-layers.ts';
import { askBeforeLeaving, type Leave, type LeaveQuestion } from './dialogs/dismissal-question.ts';
import { createRouteGuard } from './dialogs/dismissal-routes.ts';
import { createStakes } from './dialogs/dismissal-stakes.ts';
import { leave } from './dialogs/second-tap.ts';

/**
 * Whatever lies over the page closes here, the highest first, however the person asks for it; and nothing typed or sent
 * is left behind without a question. It never cancels a write.
 */
export function createDismissal(platform: Platform): Dismissal {
  const stakes = createStakes();
  const { drafts, owners } = stakes;
  // Both callbacks rely on constants set further down, such as isLeaving and gestures, so neither
  // may run before this setup has got that far.
  const entry = createSpareEntry(platform, { onBack, onArrival: refresh });
  let opened = 0;
  let question: LeaveQuestion | undefined;
  let routeBack: (() => unknown) | undefined;
  const scrolling = createScrollHold();

  // What is open

  function refresh(): void {
    const layers = openLayers();
    for (const [element, draft] of drafts) {
      if (!layers.some((layer) => layer === element) && !stakes.outlives(element, draft)) drop(element, draft);
    }
    for (const layer of layers) {
      if (!drafts.has(layer)) drafts.set(layer, createDraft(layer, ++opened, document.activeElement));
    }
    const page = currentPage();
    if (page) settleForms(page, drafts.get(page));
    // The result is there, and must not lie hidden under the request to wait for it.
    if (question && stakes.isAnswered(question)) question.close();
    if (!isLeaving())
      entry.keep(layers.length > 0 || stakes.isProtected(page) || question !== undefined || showsCodes());
    scrolling.hold(layers.length > 0);
  }

  function drop(element: Element, { origin }: Draft): void {
    // The record goes before the question closes: onClose runs refresh() again, and a nested pass
    // that still found the element would drop it twice.
    drafts.delete(element);
    if (question?.about === element) question.close();
    giveFocusBack(element, origin);
  }

  function top(): HTMLElement | undefined {
    refresh();
    const order = (layer: Element) => drafts.get(layer)?.order ?? 0;
    // Height decides first, then the order of opening: of two layers at height 10 with orders 1
    // and 3, the second is on top. Refreshing beforehand gives new layers their number; without
    // one they would count as 0.
    return openLayers()
      .sort((a, b) => heightOf(a) - heightOf(b) || order(a) - order(b))
      .at(-1);
  }

  function ask(about: Element, leave: Leave): void {
    if (question) {
      // One question at a time: asking again about the same element only swaps what happens on
      // leaving, and a request about another element is ignored.
      if (question.about === about) question.leave = leave;
      return;
    }
    question = askBeforeLeaving({
      about,
      atStake: stakes.atStake(about),
      owner: owners.get(about),
      leave,
      onClose() {
        question = undefined;
        refresh();
      },
    });
    refresh();
  }

  // Closing

  const close = (layer: Element) => leave(() => closeLayer(layer, owners.get(layer), gestures.press));

  function dismiss(element: Element | undefined = top()): boolean {
    // The default argument has already run refresh(), so a question whose answer has arrived may
    // be gone by now. One that is still open takes this request alone, and its layer stays.
    if (question) {
      question.close();
      return true;
    }
    if (!element) return false;
    if (stakes.holdsBack(element)) {
      ask(element, (isDraftKept) => {
        if (!isDraftKept) forgetEdits(element, drafts.get(element));
        close(element);
      });
    } else {
      close(element);
    }
    return true;
  }

  function onBack(): void {
    if (question || top()) dismiss();
    else if (!showsCodes() && !guardRoute(entry.stepBack)) entry.stepBack();
  }

  const { guardRoute, isLeaving } = createRouteGuard({ stakes, entry, top, ask });
  platform.page.window.addEventListener('beforeunload', (event) => {
    if (stakes.isTypedInLayer()) event.preventDefault();
  });
  const gestures = watchGestures({ top, dismiss, guardRoute, isAsking: () => question !== undefined });
  const { markDirty, markClean } = watchEdits({ stakes, refresh, isLeaving, stay: entry.stay });
  onRelease(platform.page, 'identity', () => {
    question?.close(true);
    // Cleared directly and not through drop(), so no focus is handed back.
    drafts.clear();
    entry.forget();
    removeMarks();
  });
  const followChanges = (changes: readonly MutationRecord[]) => {
    // A batch is skipped only if each change in it belongs to a long list; one other change is
    // enough to refresh.
    if (!changes.every(isOfLongList)) refresh();
  };
  new MutationObserver(followChanges).observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'open', 'hidden', 'data-dialog-closed'],
  });
  // The observer reports only later changes, so layers that are already open are recorded here.
  refresh();

  return {
    dismiss,
    back() {
      if (entry.step()) return true;
      // In the menu of a phone the button stands for the page below it.
      const layer = top();
      const isMeant = layer && !layer.querySelector('#backBtn');
      return question || isMeant ? dismiss() : routeBack?.() === true;
    },
    traverseBack: entry.stepBack,
    guardRoute,
    refresh,
    async trackWrite(run) {
      const element = top() ?? currentPage();
      if (!element) return run();
      const written = trackDraft(element, stakes.draftOf(element), run);
      refresh();
      // Runs after success and failure alike, and the caller still gets the write's own result or
      // error.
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
        // If A registers and B then takes the same element, A's late undo leaves B in place.
        if (owners.get(element) === owner) owners.delete(element);
      };
    },
    setRouteBack(handler) {
      routeBack = handler;
    },
  };
}

export const installDismissal = (platform: Platform) => publish('ZarlenDismissal', createDismissal(platform));
