/** How everything moves here: off at once, and gently into its place. */
export const EASING = 'cubic-bezier(0.2, 0.7, 0.2, 1)';

interface Sheet {
  isOpen: boolean;
  /** Rises with each start and stop, so that the end of an old motion changes nothing. */
  turn: number;
  motions: readonly Animation[];
  /** What the closing motion has to put back. */
  restore: (() => void) | undefined;
  watcher: MutationObserver;
}

interface MovingSheets {
  /** Ends every motion where it would have led. */
  stop(): void;
  /** The next closing of each sheet that is there now shows no motion. */
  closeAtOnce(): void;
}

const SHEET = '.sheetwrap';
/** So many nodes that arrive together are searched once, as one part of the page. */
const MANY = 16;

/** Moves the sheets below `root` up when their class `on` comes, and down when it goes. */
export function moveSheets(root: Element, isEnabled: () => boolean): MovingSheets {
  const sheets = new Map<Element, Sheet>();
  let withoutExit = new WeakSet<Element>();

  function watch(element: Element, isOpen: boolean): void {
    if (sheets.has(element)) return;
    const watcher = new MutationObserver(() => follow(element));
    sheets.set(element, { isOpen, turn: 0, motions: [], restore: undefined, watcher });
    watcher.observe(element, { attributeFilter: ['class'] });
  }

  function follow(element: Element): void {
    const sheet = sheets.get(element);
    const isOpen = isShown(element);
    if (!sheet || sheet.isOpen === isOpen) return;
    sheet.isOpen = isOpen;
    if (isOpen) withoutExit.delete(element);
    move(element, sheet);
  }

  function move(element: Element, sheet: Sheet): void {
    const { isOpen } = sheet;
    const start = isOpen ? 'translateY(100%)' : presentPlace(sheet.motions[0]);
    stop(sheet);
    const panel = element.querySelector('.sheet');
    if (!panel || !isEnabled() || !element.isConnected || (!isOpen && withoutExit.has(element))) return;

    if (!isOpen) sheet.restore = keepOnScreen(element);
    const { turn } = sheet;
    const duration = isOpen ? 220 : 180;
    const motions: Animation[] = [];
    sheet.motions = motions;
    try {
      const transform = [start, isOpen ? 'translateY(0)' : 'translateY(100%)'];
      motions.push(panel.animate({ transform }, { duration, easing: EASING }));
      const scrim = element.querySelector('.sheetbg');
      const opacity = isOpen ? [0, 1] : [1, 0];
      if (scrim) motions.push(scrim.animate({ opacity }, { duration, easing: 'ease-out' }));
    } catch {
      stop(sheet);
      return;
    }
    const finish = () => {
      if (sheet.turn === turn) settle(sheet);
    };
    // A motion that is stopped fails here; who stopped it has also put everything back.
    Promise.all(motions.map(({ finished }) => finished)).then(finish, () => {});
  }

  function followChanges(changes: readonly MutationRecord[]): void {
    for (const { target, addedNodes } of changes) {
      const places = addedNodes.length > MANY ? [target] : addedNodes;
      for (const place of places) {
        if (!(place instanceof Element)) continue;
        for (const element of sheetsIn(place)) {
          if (!root.contains(element)) continue;
          watch(element, false);
          follow(element);
        }
      }
    }
    for (const [element, sheet] of sheets) {
      if (root.contains(element)) continue;
      stop(sheet);
      sheet.watcher.disconnect();
      sheets.delete(element);
    }
  }

  for (const element of sheetsIn(root)) watch(element, isShown(element));
  new MutationObserver(followChanges).observe(root, { childList: true, subtree: true });

  return {
    stop: () => sheets.forEach(stop),
    closeAtOnce() {
      withoutExit = new WeakSet(sheetsIn(root));
    },
  };
}

const isShown = (element: Element) => element.classList.contains('on');

const sheetsIn = (place: Element) => [...(place.matches(SHEET) ? [place] : []), ...place.querySelectorAll(SHEET)];

function stop(sheet: Sheet): void {
  sheet.turn += 1;
  for (const motion of sheet.motions) motion.cancel();
  settle(sheet);
}

function settle(sheet: Sheet): void {
  const { restore } = sheet;
  sheet.motions = [];
  sheet.restore = undefined;
  restore?.();
}

/**
 * How far an opening panel has come. Its motion is asked, not its style: without the class `on` the sheet is not displayed
 * at this moment, and has no place.
 */
function presentPlace(opening: Animation | undefined): string {
  const isMoving = opening?.playState === 'running' || opening?.playState === 'paused';
  const progress = isMoving ? (opening.effect?.getComputedTiming().progress ?? 1) : 1;
  return `translateY(${(1 - progress) * 100}%)`;
}

/**
 * Keeps a closed sheet displayed while it moves away, out of reach and unread. Gives back what ends that. It ends nothing
 * else: another value of `inert` is that of a dialog which opened meanwhile, and which releases it itself.
 */
function keepOnScreen(element: Element): () => void {
  element.setAttribute('data-mobile-closing', '');
  element.setAttribute('inert', '');
  element.setAttribute('aria-hidden', 'true');
  return () => {
    element.removeAttribute('data-mobile-closing');
    if (element.getAttribute('inert') === '') element.removeAttribute('inert');
    element.removeAttribute('aria-hidden');
  };
}
