import { element } from '../../core/element.ts';
import { keepingFocus } from '../../core/keep-focus.ts';
import { esc, html } from '../../core/markup.ts';
import { say, tell } from '../../core/phrases.ts';
import { onceShown } from '../../platform/once-shown.ts';
import { onLanguageChange } from '../../services/i18n/merchant-i18n-redraw.ts';
import { isUploaderNotice, listen } from '../../shared/events.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { Shell } from './context.ts';
import { ALWAYS_SHOWN, type Render, SHELL_PAGES } from './renders.ts';

/** Which pages show the book as it is. `renders.ts` says who draws them. */
export interface RedrawFunctions {
  /**
   * The book has changed. As soon as the code that changed it has run, the page on the screen is drawn anew; every other one
   * when somebody next opens it. `persist` and `queue` say it by themselves: call it for what needs no saving.
   */
  bookChanged(): void;
  /** Something that only this page shows has changed. */
  redrawPage(id: string): void;
  /** What the server says has changed, or whether it can be asked: the page that shows it is drawn anew. */
  serverChanged(): void;
  /** As `bookChanged`, but draws at once, and fails with the first real failure. */
  renderAll(): void;
  /** Rises with every change. The screens of the book server go by it, too. */
  bookVersion(): number;
  /** Draws every page without the business that goes: nothing of it may stay where nobody looks. */
  emptyPages(): void;

  /** Somebody comes to a page: what it shows of the book, and once it is on the screen the rest. */
  drawArrival(id: string): void;
  drawAfterPaint(id: string): void;
  /** What stands further down, once that which the page has just drawn is on the screen. */
  drawRest(id: string): void;
  /** Somebody has come in, and the page on which they arrive is next. */
  drawEntered(): void;

  /** Every value that goes into markup goes through it. */
  esc(value: unknown): string;
  /** The row of a table that has none. */
  noRows(columns: number, message: string): string;
}

declare module './context.ts' {
  interface ShellFunctions extends RedrawFunctions {}
}

/** Other devices and the server's screens change what pages show. What arrives of it here is told by its own way. */
const CHANGED_ELSEWHERE = ['zarlen:server-write', 'zarlen:remote-change'] as const;
/** One piece of work often writes more than once. */
const SERVER_SETTLES_MS = 40;
const LOOK_AT_THE_DAY_MS = 60_000;

export function installRedraw(shell: Shell): RedrawFunctions {
  const { $, platform } = shell;
  /** The version at which each page was drawn, whole. */
  const drawnAt = new Map<string, number>();
  /** What shows something of this business, perhaps no longer as it is now. */
  const written = new Set<string>();
  /** Somebody has come to this page, and it isn't drawn for the visit yet. Who goes on right after the PIN is led there in two ways. */
  let awaited: string | undefined;
  let version = 0;
  let day: string | undefined;
  /** Whoever asks for the version notices the new day, and what is on the screen is still that of the old one. */
  let isNewDay = false;
  let isAsked = false;
  let isDrawing = false;

  /** Nobody sees a page behind the sign-in or the PIN, and it is drawn when they open. */
  const isCovered = () => $('#dodevaVhell')?.classList.contains('locked') || shell.callIfThere('bookLocked');
  const isOnScreen = (id: string) => id === shell.callIfThere('shownPage') && !isCovered() && !isStillToEnter();
  /** On the way in one page may lead to another: only that where it ends is drawn, by `drawEntered`. */
  const isStillToEnter = () => $('#dodevaVhell')?.matches('.locked, .entering') === true;

  function bookVersion(): number {
    const today = shell.isoToday();
    // What is due, and what "today" means, changes at midnight by itself.
    if (day !== today) {
      version += 1;
      isNewDay = day !== undefined;
    }
    day = today;
    return version;
  }

  function drawInTurn(renders: readonly Render[]): unknown[] {
    const wasDrawing = isDrawing;
    isDrawing = true;
    const failures = shell.withReadCache(() => callInTurn(renders));
    isDrawing = wasDrawing;
    return failures;
  }

  /** One after the other, whatever becomes of each. Gives what failed. */
  function callInTurn(renders: readonly Render[]): unknown[] {
    return renders.flatMap(([name, ...values]) => {
      try {
        Reflect.apply(shell.callIfThere, undefined, [name, ...values]);
        return [];
      } catch (error) {
        const log = shell.isMissingCanonicalBook(error) ? console.info : console.error;
        log('[redraw]', name, 'failed:', messageOf(error));
        return [error];
      }
    });
  }

  /** A device book that isn't open yet is no fault: the page is drawn again when it is. */
  const faultIn = (failures: readonly unknown[]) => failures.find((error) => !shell.isMissingCanonicalBook(error));

  function draw(id: string): unknown {
    const page = SHELL_PAGES[id];
    const section = $(`#p-${id}`);
    if (!page || !section) return undefined;
    section.style.opacity = '';
    globalThis.ZarlenCanonicalProjections?.refresh();
    // What changes while it is drawn may be missing from it.
    drawnAt.set(id, bookVersion());
    written.add(id);
    if (awaited === id) awaited = undefined;
    let failures: unknown[] = [];
    keepingFocus(section, () => {
      failures = drawInTurn(page.draws);
    });
    if (failures.length > 0) drawnAt.delete(id);
    const fault = faultIn(failures);
    sayOutdated(section, id, fault !== undefined);
    return fault;
  }

  const isDue = (id: string) => drawnAt.get(id) !== bookVersion();
  /** On a visit. */
  const isDrawnNow = (id: string) => SHELL_PAGES[id]?.redraw !== undefined || isDue(id);

  /** Figures that couldn't be drawn anew are still there, and must not pass for those of now. */
  function sayOutdated(section: HTMLElement, id: string, isOutdated: boolean): void {
    $('[data-outdated]', section)?.remove();
    if (!isOutdated) return;
    const text = element('p', {});
    tell(text, ['Could not load {screen}', { screen: $('h1', section)?.textContent.trim() ?? '' }]);
    const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry' }, say('Retry'));
    retry.addEventListener('click', () => shell.redrawPage(id));
    section.prepend(element('div', { class: 'note', role: 'alert', 'data-outdated': '' }, text, retry));
  }

  function drawShown(): unknown {
    const failures = drawInTurn(ALWAYS_SHOWN);
    const id = shell.callIfThere('shownPage') ?? '';
    const fault = isOnScreen(id) && isDue(id) ? draw(id) : undefined;
    return faultIn(failures) ?? fault;
  }

  function bookChanged(): void {
    version += 1;
    // A drawing that changes something would never come to an end. The next visit draws the page again.
    if (isAsked || isDrawing) return;
    isAsked = true;
    // A change often says so more than once, and may lead to another page.
    queueMicrotask(() => {
      isAsked = false;
      drawShown();
    });
  }

  for (const event of CHANGED_ELSEWHERE) {
    listen(platform.page, event, (_, notice) => {
      version += 1;
      // What the uploader tells was shown here before it was sent.
      if (!isUploaderNotice(notice)) serverChanged();
    });
  }

  let forgetLast = () => {};
  function serverChanged(): void {
    forgetLast();
    forgetLast = platform.timers.after(SERVER_SETTLES_MS, () => {
      const id = shell.callIfThere('shownPage') ?? '';
      if (SHELL_PAGES[id]?.redraw === 'server') redrawPage(id);
    });
  }

  // Somebody may sell past midnight without leaving the page.
  platform.timers.every(LOOK_AT_THE_DAY_MS, () => {
    if (day !== undefined) bookVersion();
    if (isNewDay) {
      // Another tax rate may hold from today.
      void shell.callIfThere('learnServerTaxRate');
      bookChanged();
    }
    isNewDay = false;
  });
  // Pages compose names and sentences.
  onLanguageChange(platform.page, () => {
    if (drawnAt.size > 0) bookChanged();
  });

  function redrawPage(id: string): void {
    drawnAt.delete(id);
    if (isOnScreen(id)) draw(id);
  }

  function drawArrival(id: string): void {
    const page = SHELL_PAGES[id];
    if (!page || isStillToEnter() || !isDrawnNow(id)) return;
    const section = page.isHeavy && $(`#p-${id}`);
    if (!section) {
      draw(id);
      return;
    }
    awaited = id;
    // The old figures are out of sight until the new ones are there.
    if (isDue(id)) section.style.opacity = '0';
  }

  function drawAfterPaint(id: string): void {
    if (isStillToEnter()) return;
    const { isHeavy, asks = [] } = SHELL_PAGES[id] ?? {};
    if (isHeavy && (awaited === id || isDue(id))) draw(id);
    // The page is on the screen first.
    if (asks.length === 0) return;
    onceShown(platform.timers, () => {
      if (id === shell.callIfThere('shownPage')) shell.withReadCache(() => callInTurn(asks));
    });
  }

  let stopRest = () => {};
  function drawRest(id: string): void {
    const { nextFrame, after } = platform.timers;
    const draw = () => {
      const section = $(`#p-${id}`);
      if (section && isOnScreen(id)) keepingFocus(section, () => drawInTurn(SHELL_PAGES[id]?.rest ?? []));
    };
    stopRest();
    stopRest = nextFrame(() => {
      stopRest = after(0, draw);
    });
  }

  return {
    bookChanged,
    bookVersion,

    redrawPage,
    serverChanged,

    renderAll() {
      version += 1;
      const fault = drawShown();
      if (fault) throw fault;
    },

    emptyPages() {
      version += 1;
      drawInTurn([['apply'], ...ALWAYS_SHOWN, ['syncUI']]);
      // The bill and the taxes are also drawn without a visit.
      for (const id of new Set(['pos', 'settings', ...written])) {
        draw(id);
        drawInTurn(SHELL_PAGES[id]?.rest ?? []);
      }
      written.clear();
      drawnAt.clear();
    },

    drawArrival,
    drawAfterPaint,
    drawRest,
    drawEntered() {
      const id = shell.callIfThere('shownPage') ?? '';
      drawArrival(id);
      if (!SHELL_PAGES[id]?.isHeavy) return drawAfterPaint(id);
      onceShown(platform.timers, () => id === shell.callIfThere('shownPage') && drawAfterPaint(id));
    },

    esc,
    noRows: (columns, message) => html`<tr><td colspan="${columns}" class="mt">${message}</td></tr>`,
  };
}
