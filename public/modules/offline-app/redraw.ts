import { esc, html } from '../../core/markup.ts';
import { onLanguageChange } from '../../services/i18n/merchant-i18n-redraw.ts';
import { isUploaderNotice, listen } from '../../shared/events.ts';
import type { Shell } from './context.ts';
import { countChanges } from './redraw/book-version.ts';
import { drawingInTurn } from './redraw/draw-in-turn.ts';
import { createDrawnPages } from './redraw/pages.ts';
import { createVisits, type Visits } from './redraw/visits.ts';
import { ALWAYS_SHOWN, SHELL_PAGES } from './renders.ts';

/** Which pages show the book as it is. `renders.ts` says who draws them. */
export interface RedrawFunctions extends Visits {
  /**
   * The book has changed. As soon as the code that changed it has run, the page on the screen is drawn anew; every other one
   * when somebody next opens it. `persist` and `queue` say it by themselves: call it for what needs no saving.
   */
  bookChanged(): void;
  /** Something that only this page shows has changed. */
  redrawPage(id: string): void;
  /**
   * Whether the documents of a large book are still being read behind the PIN. A page that needs them asks before it reads their
   * lists, which would hold up a phone for a quarter of a minute. It says that they are coming, and is drawn anew once they are there.
   */
  awaitsDocuments(id: string): boolean;
  /** What the server says has changed, or whether it can be asked: the page that shows it is drawn anew. */
  serverChanged(): void;
  /** As `bookChanged`, but draws at once, and fails with the first real failure. */
  renderAll(): void;
  /** Rises with every change. The screens of the book server go by it, too. */
  bookVersion(): number;
  /** Draws every page without the business that goes: nothing of it may stay where nobody looks. */
  emptyPages(): void;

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
/** How long the page waits for further changes: one piece of work often writes more than once. */
const SERVER_SETTLES_MS = 40;

export function installRedraw(shell: Shell): RedrawFunctions {
  const { platform } = shell;
  const version = countChanges(shell, () => {
    // Another tax rate may hold from today.
    void shell.callIfThere('learnServerTaxRate');
    bookChanged();
    // What the server told of the page was of yesterday, such as which medicines may be sold.
    const id = shell.callIfThere('shownPage') ?? '';
    // What shows nothing of the book may hold a choice that somebody is making.
    if (pages.isOnScreen(id) && SHELL_PAGES[id]?.draws.length) visits.drawAfterPaint(id);
  });
  const inTurn = drawingInTurn(shell);
  const pages = createDrawnPages(shell, version, inTurn, (id) => visits.end(id));
  const visits = createVisits(shell, pages, inTurn);
  let isAsked = false;

  function drawShown(): unknown {
    const failures = inTurn.draw(ALWAYS_SHOWN);
    const id = shell.callIfThere('shownPage') ?? '';
    const fault = pages.isOnScreen(id) && pages.isDue(id) ? pages.draw(id) : undefined;
    return inTurn.faultIn(failures) ?? fault;
  }

  function bookChanged(): void {
    version.rise();
    // The next visit draws the page again.
    if (isAsked || inTurn.isDrawing()) return;
    isAsked = true;
    // A change often says so more than once, and may lead to another page.
    queueMicrotask(() => {
      isAsked = false;
      drawShown();
    });
  }

  for (const event of CHANGED_ELSEWHERE) {
    listen(platform.page, event, (_, notice) => {
      version.rise();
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

  // Pages compose names and sentences.
  onLanguageChange(platform.page, () => {
    if (!pages.isNone()) bookChanged();
  });

  function redrawPage(id: string): void {
    pages.forget(id);
    if (pages.isOnScreen(id)) pages.draw(id);
  }

  const awaiting = new Set<string>();
  function awaitsDocuments(id: string): boolean {
    if (!shell.callIfThere('areDocumentsComing')) return false;
    const drawAnew = () => {
      awaiting.delete(id);
      redrawPage(id);
    };
    if (!awaiting.has(id)) void shell.documentsRead(true).then(drawAnew, drawAnew);
    awaiting.add(id);
    return true;
  }

  return {
    awaitsDocuments,
    bookChanged,
    bookVersion: version.now,

    redrawPage,
    serverChanged,

    renderAll() {
      version.rise();
      const fault = drawShown();
      if (fault) throw fault;
    },

    emptyPages() {
      version.rise();
      inTurn.draw([['apply'], ...ALWAYS_SHOWN, ['syncUI']]);
      pages.empty();
    },

    drawArrival: visits.drawArrival,
    drawAfterPaint: visits.drawAfterPaint,
    drawRest: visits.drawRest,
    drawEntered: visits.drawEntered,

    esc,
    noRows: (columns, message) => html`<tr><td colspan="${columns}" class="mt">${message}</td></tr>`,
  };
}
