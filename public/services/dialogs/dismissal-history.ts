import type { Platform } from '../../platform/platform.ts';

/**
 * One spare entry of the browser's history at the current address. It lies on top while there is something to close or to
 * lose, so that Back takes the entry away and the screen stays.
 */
export interface SpareEntry {
  /** Lays the entry on top, or takes it away. Call it whenever the need may have changed. */
  keep(isNeeded: boolean): void;
  /** The entry will soon be needed again: until then it stays, and a Back goes on to the screen before. */
  stay(): void;
  /** The entry stays without need: whoever goes on to another page of the shell puts that in its place, without waiting for a step back. */
  givesPlace(): boolean;
  /** Takes the entry away, then navigates. False when there is none: navigate now. */
  clearFor(navigate: () => void): boolean;
  /** One step back. True also while another step is on its way; false when there is nowhere to go. */
  stepBack(): boolean;
  /** Runs once the step that is on its way has arrived. The last one counts. */
  afterStep(run: () => void): void;
  step(): Step | undefined;
  /** Drops what waits for a step. */
  forget(): void;
}

/**
 * The step through the history that is on its way: `clearing` takes our entry away, `layer` is a Back over our entry,
 * `screen` one to the screen before. `drawing`: it has arrived there, and the routers draw that screen.
 */
export type Step = 'clearing' | 'layer' | 'screen' | 'drawing';

export interface HistoryEvents {
  /** The person went back while our entry was on top. */
  onBack(): void;
  /** A step has ended. */
  onArrival(): void;
}

/** A step that hasn't arrived by then never will: there was no entry, or the person chose to stay on the page. */
const LOST_AFTER_MS = 2000;
/** Taking our entry away leaves no page: only a busy browser holds it up, and would take back what goes on without it. */
const CLEARED_AFTER_MS = 15_000;
/** A page that is still here by then stays: the person wanted so, or the way out was a download. */
const STAYS_AFTER_MS = 30_000;
/** The next customer is there by then. To take the entry away and lay it there again for each would cost a slow phone more. */
const NEEDED_AGAIN_MS = 20_000;

export function createSpareEntry(
  { timers }: Pick<Platform, 'timers'>,
  { onBack, onArrival }: HistoryEvents,
): SpareEntry {
  let step: Step | undefined;
  let waiting: (() => void) | undefined;
  /** The address that a screen has set while our entry was being taken away. */
  let newHash: string | undefined;
  let stopWatch = () => {};
  /** The address of the entry below. Ours carries it: a reload leaves both there, and the address of the page may have been changed. */
  let address: string | undefined;
  /** The page is being reloaded or left, and a step back would call that off. */
  let isUnloading = false;
  /** Ends the time in which the entry stays without need. Nothing outside of it. */
  let stopStaying: (() => void) | undefined;

  /** Entries outlive a reload, so those of an earlier start of the page are ours too. */
  const addressBelow = (): string | undefined => history.state?.zarlenDismissal;
  const isOnTop = () => Boolean(addressBelow());

  function go(kind: Step): void {
    step = kind;
    stopWatch = timers.after(kind === 'clearing' ? CLEARED_AFTER_MS : LOST_AFTER_MS, arrive);
    history.back();
  }

  function arrive(): void {
    stopWatch();
    step = undefined;
    const [hash, run] = [newHash, waiting];
    newHash = undefined;
    waiting = undefined;
    if (hash !== undefined) location.hash = hash;
    run?.();
    onArrival();
  }

  // In the capture phase, because the routers listen too and must not see a Back that only closes something.
  addEventListener('popstate', popped, { capture: true });
  addEventListener('beforeunload', () => {
    if (isUnloading) return;
    isUnloading = true;
    timers.after(STAYS_AFTER_MS, () => {
      isUnloading = false;
      onArrival();
    });
  });

  function popped(event: PopStateEvent): void {
    const isBelow = location.href === address && !isOnTop();

    if (step === 'screen') {
      step = 'drawing';
      stopWatch();
      // A microtask would come before the routers' own listeners.
      stopWatch = timers.after(0, arrive);
    } else if (step === 'clearing' && !isBelow) {
      // Our step back is about to undo that.
      newHash = location.hash;
    } else if (step === 'clearing') {
      event.stopImmediatePropagation();
      // A link to the very page that is shown makes an event like that of a Back.
      address = undefined;
      arrive();
    } else if (isBelow) {
      event.stopImmediatePropagation();
      stopWatch();
      step = undefined;
      address = undefined;
      onBack();
      onArrival();
    } else if (isOnTop()) {
      // Forward, onto an entry whose dialog has long been closed.
      event.stopImmediatePropagation();
      onArrival();
    }
  }

  return {
    keep(isNeeded) {
      if (step) return;
      if (!isOnTop()) {
        address = undefined;
        if (!isNeeded) return;
        history.pushState({ ...history.state, zarlenDismissal: location.href }, '');
      }
      address ??= addressBelow();
      if (!isNeeded && !isUnloading && !stopStaying) go('clearing');
    },

    stay() {
      stopStaying?.();
      stopStaying = timers.after(NEEDED_AGAIN_MS, () => {
        stopStaying = undefined;
        onArrival();
      });
    },

    givesPlace: () => !step && stopStaying !== undefined && isOnTop(),

    clearFor(navigate) {
      if (step === 'layer') step = 'clearing';
      if (step !== 'clearing') {
        if (!isOnTop()) return false;
        address ??= addressBelow();
        go('clearing');
      }
      waiting = navigate;
      return true;
    },

    stepBack() {
      if (step) return true;
      if (history.length <= 1) return false;
      go(isOnTop() ? 'layer' : 'screen');
      return true;
    },

    afterStep(run) {
      waiting = run;
    },

    step: () => step,

    forget() {
      waiting = undefined;
      stopStaying?.();
      stopStaying = undefined;
    },
  };
}
