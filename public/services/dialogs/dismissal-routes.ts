import type { Dismissal } from '../../shared/dismissal.ts';
import { forgetEdits } from './dismissal-drafts.ts';
import type { SpareEntry } from './dismissal-history.ts';
import { currentPage } from './dismissal-layers.ts';
import type { Leave } from './dismissal-question.ts';
import type { Stakes } from './dismissal-stakes.ts';

interface Guarded {
  readonly stakes: Stakes;
  readonly entry: SpareEntry;
  /** The layer nearest to the person. */
  top(): HTMLElement | undefined;
  /** Asks the person before the element is left. */
  ask(about: Element, leave: Leave): void;
}

interface RouteGuard extends Pick<Dismissal, 'guardRoute'> {
  /** A navigation that was allowed is being carried out. */
  isLeaving(): boolean;
}

/** Holds back whoever goes to another screen, until nothing is lost by it or the person has agreed. */
export function createRouteGuard({ stakes, entry, top, ask }: Guarded): RouteGuard {
  const { drafts } = stakes;
  let isLeaving = false;

  function guardRoute(run: () => void, to: Parameters<Dismissal['guardRoute']>[1] = {}): boolean {
    const { isPage, isForm, isView } = to;
    // The routers draw the screen that a step back, allowed before, has reached.
    if (isLeaving || entry.step() === 'drawing') return false;
    if (entry.step() === 'screen') {
      entry.afterStep(() => {
        if (!guardRoute(run, to)) run();
      });
      return true;
    }
    if (isView) return entry.step() !== undefined && entry.clearFor(() => leaveFor(run));
    const layer = top();
    const element = layer ?? currentPage();
    if (entry.step() === 'clearing' || !element || !stakes.holdsBack(element)) {
      // It needs the spare entry itself. To take that away first would have the form wait for a step through the history.
      if (isForm && !entry.step()) return false;
      return !(isPage && !layer && entry.givesPlace()) && entry.clearFor(() => leaveFor(run));
    }
    ask(element, (isDraftKept) => {
      if (!isDraftKept) {
        forgetEdits(element, drafts.get(element));
        drafts.get(element)?.doubts.clear();
      }
      if (!entry.clearFor(() => leaveFor(run))) leaveFor(run);
    });
    return true;
  }

  function leaveFor(run: () => void): void {
    isLeaving = true;
    try {
      run();
    } finally {
      isLeaving = false;
    }
  }

  return { guardRoute, isLeaving: () => isLeaving };
}
