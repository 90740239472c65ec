import { nextTurn } from '../../../platform/next-turn.ts';
import { isRendered } from '../../../services/frame/financial-display-lines.ts';
import { type Settled, settled } from '../../../services/reports/panel-read.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Shell } from '../context.ts';

/**
 * What a part of a page shows of the device book. Such figures add up much of it, and whoever only passes by doesn't wait
 * for them: they are read once the page has been painted, in steps between which a tap is heard, and not again before something
 * has changed. Paper has them in any case.
 */
export interface BookRead {
  /** What was told last still holds. */
  isCurrent(): boolean;
  /**
   * Reads, and tells. While it reads already, it does so once more after that. `withPage`: somebody is just coming to the page,
   * and sees the figures with its first frame, unless they take long. `soon`: they stand there, and are read once a second at most.
   */
  ask(when?: 'withPage' | 'soon'): void;
  /** Does it once what is being read has been told and painted, or at once. Not when the person has left meanwhile. */
  afterwards(work: () => void): void;
}

interface BookQuestion<Figures> {
  /** What shows them, marked as busy meanwhile. */
  readonly place: string;
  /** The page is on the screen: the dashboard, where nothing else is said. */
  isShown?(): boolean;
  /** What the figures go by beside the book, such as a range of days. */
  about?(): readonly unknown[];
  /** `rest` belongs between two questions to the book. It fails once nobody waits any more. */
  read(rest: () => Promise<void>): Promise<Figures>;
  tell(outcome: Settled<Figures>): void;
}

/** While much is downloaded the book changes all the time. */
const READ_AGAIN_MS = 1000;
/** After such a time a question to the book leaves the next one to a turn of its own. */
const LONGEST_TURN_MS = 10;
/** A page that first comes without its figures has a slow phone lay it out twice, which takes longer than to read them. */
const WITH_PAGE_MS = 80;

export function bookRead<Figures>(
  shell: Shell,
  { place, isShown = shell.dashboardShown, about = () => [], read, tell }: BookQuestion<Figures>,
): BookRead {
  const { S, platform } = shell;
  const { clock, timers } = platform;
  let readFor: OwnerSnapshot | undefined;
  let isReading = false;
  let isAskedAgain = false;
  let next: (() => void) | undefined;
  let toldAt = Number.NEGATIVE_INFINITY;
  let stopWaiting = () => {};
  onRelease(platform.page, 'identity', () => {
    readFor = undefined;
  });

  const isCurrent = () => !isReading && readFor?.holds() === true;
  const ownerNow = () => businessOwner(() => [S.cur, shell.bookVersion(), ...about()]);

  // The browser waits for no pause before it prints.
  platform.page.window.addEventListener('beforeprint', () => {
    if (shell.bookLocked() || isCurrent() || !shell.$$(place).some(isRendered)) return;
    readFor = ownerNow();
    void settled(() => read(async () => {})).then(tell);
  });

  function ask(when?: 'withPage' | 'soon'): void {
    if (isReading) {
      isAskedAgain = readFor?.holds() !== true;
      return;
    }
    stopWaiting();
    const waitMs = when === 'soon' ? toldAt + READ_AGAIN_MS - clock.elapsed() : 0;
    if (waitMs > 0) stopWaiting = timers.after(waitMs, () => isShown() && ask());
    else void readNow(when === 'withPage' ? WITH_PAGE_MS : 0);
  }

  async function readNow(beforePaintMs: number): Promise<void> {
    isReading = true;
    isAskedAgain = false;
    const parts = shell.$$(place);
    for (const part of parts) part.setAttribute('aria-busy', 'true');
    readFor = ownerNow();
    const asker = businessOwner(() => [S.cur, ...about()]);
    const isWanted = () => asker.holds() && isShown();
    let end = 0;
    let isPainted = false;
    const rest = async () => {
      if (clock.elapsed() >= end) {
        if (!isPainted) await new Promise<void>((painted) => void timers.nextFrame(painted));
        isPainted = true;
        await nextTurn();
        end = clock.elapsed() + LONGEST_TURN_MS;
      }
      if (!isWanted()) throw new Error('Nobody waits for these figures any more');
    };
    const outcome = await settled(async () => {
      // What else the tap brings about takes a slow phone as long, and is no part of the reading.
      await Promise.resolve();
      end = clock.elapsed() + beforePaintMs;
      await rest();
      return read(rest);
    });
    isReading = false;
    for (const part of parts) part.removeAttribute('aria-busy');
    const work = next;
    next = undefined;
    if (isWanted()) {
      toldAt = clock.elapsed();
      tell(outcome);
      if (work) timers.nextFrame(() => timers.after(0, () => isWanted() && work()));
    } else readFor = undefined;
    if (isAskedAgain) timers.after(asker.holds() ? READ_AGAIN_MS : 0, () => isShown() && ask());
  }

  return {
    isCurrent,
    ask,
    afterwards(work) {
      if (isReading) next = work;
      else work();
    },
  };
}
