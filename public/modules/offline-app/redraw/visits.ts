import { keepingFocus } from '../../../core/keep-focus.ts';
import { onceShown } from '../../../platform/once-shown.ts';
import type { Shell } from '../context.ts';
import { SHELL_PAGES } from '../renders.ts';
import type { DrawingInTurn } from './draw-in-turn.ts';
import type { DrawnPages } from './pages.ts';

/** What is drawn when somebody comes to a page, and when: the page itself comes first, then what takes longer. */
export interface Visits {
  /** Somebody comes to a page: draws what it shows of the book. */
  drawArrival(id: string): void;
  /** The page that somebody came to is on the screen: draws what had to wait, and asks the server. */
  drawAfterPaint(id: string): void;
  /** What stands further down, once that which the page has just drawn is on the screen. */
  drawRest(id: string): void;
  /** Somebody has come in, and the page on which they arrive is next. */
  drawEntered(): void;
}

export function createVisits(
  shell: Shell,
  pages: DrawnPages,
  inTurn: DrawingInTurn,
): Visits & {
  /** The page is drawn, and no visit waits for it any more. */
  end(id: string): void;
} {
  const { $, platform } = shell;
  /**
   * The page that somebody has come to, until it is drawn. Right after the PIN two things lead there, and it must be drawn only
   * once.
   */
  let awaited: string | undefined;
  let stopRest = () => {};

  function drawArrival(id: string): void {
    const page = SHELL_PAGES[id];
    if (!page || pages.isStillToEnter() || (page.redraw === undefined && !pages.isDue(id))) return;
    const section = page.isHeavy && $(`#p-${id}`);
    if (!section) {
      pages.draw(id);
      return;
    }
    awaited = id;
    // The old figures are out of sight until the new ones are there.
    if (pages.isDue(id)) section.style.opacity = '0';
  }

  function drawAfterPaint(id: string): void {
    if (pages.isStillToEnter()) return;
    const { isHeavy, asks = [] } = SHELL_PAGES[id] ?? {};
    if (isHeavy && (awaited === id || pages.isDue(id))) pages.draw(id);
    // The page is on the screen first.
    if (asks.length === 0) return;
    behindGoods(id, () =>
      onceShown(platform.timers, () => {
        if (id === shell.callIfThere('shownPage')) inTurn.ask(asks);
      }),
    );
  }

  /** The dashboard opens by itself. What fills it leaves a new device and its line to the till's first goods. */
  function behindGoods(id: string, work: () => void): void {
    const goods = id === 'dashboard' ? globalThis.ZarlenFirstGoods?.shown() : undefined;
    if (goods) void goods.then(work);
    else work();
  }

  return {
    drawArrival,
    drawAfterPaint,
    drawRest(id) {
      const { nextFrame, after } = platform.timers;
      const draw = () => {
        const section = $(`#p-${id}`);
        if (section && pages.isOnScreen(id)) keepingFocus(section, () => inTurn.draw(SHELL_PAGES[id]?.rest ?? []));
      };
      behindGoods(id, () => {
        stopRest();
        stopRest = nextFrame(() => {
          stopRest = after(0, draw);
        });
      });
    },
    drawEntered() {
      // Thousands of customers get their figures now, and not in the turn that draws the page.
      globalThis.ZarlenCanonicalProjections?.refresh();
      const id = shell.callIfThere('shownPage') ?? '';
      drawArrival(id);
      if (!SHELL_PAGES[id]?.isHeavy) return drawAfterPaint(id);
      onceShown(platform.timers, () => id === shell.callIfThere('shownPage') && drawAfterPaint(id));
    },
    end(id) {
      if (awaited === id) awaited = undefined;
    },
  };
}
