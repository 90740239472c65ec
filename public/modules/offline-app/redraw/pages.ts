import { element } from '../../../core/element.ts';
import { keepingFocus } from '../../../core/keep-focus.ts';
import { say, tell } from '../../../core/phrases.ts';
import type { Shell } from '../context.ts';
import { SHELL_PAGES } from '../renders.ts';
import type { BookVersion } from './book-version.ts';
import type { DrawingInTurn } from './draw-in-turn.ts';

/** Which pages show the book as it is, and drawing one that doesn't. */
export interface DrawnPages {
  /** Draws a page anew. Gives the first real failure. */
  draw(id: string): unknown;
  /** What it shows is no longer so. */
  isDue(id: string): boolean;
  /** Has the page drawn at the next look, whatever it shows now. */
  forget(id: string): void;
  /** No page has been drawn since the last business went. */
  isNone(): boolean;
  /** For a business that goes: draws the pages that show something of it once more, now empty, and forgets them. */
  empty(): void;

  isOnScreen(id: string): boolean;
  /** Somebody is just signing in, and may be led from page to page. Only the last one is drawn, by `drawEntered`. */
  isStillToEnter(): boolean;
}

/** `onDrawn` hears of each page that is drawn, for whatever reason. */
export function createDrawnPages(
  shell: Shell,
  version: BookVersion,
  inTurn: DrawingInTurn,
  onDrawn: (id: string) => void,
): DrawnPages {
  const { $ } = shell;
  /** The version at which each page was drawn, whole. */
  const drawnAt = new Map<string, number>();
  /** What shows something of this business, perhaps no longer as it is now. */
  const written = new Set<string>();

  /** Nobody sees a page behind the sign-in or the PIN, and it is drawn when they open. */
  const isCovered = () => $('#dodevaVhell')?.classList.contains('locked') || shell.callIfThere('bookLocked');
  const isStillToEnter = () => $('#dodevaVhell')?.matches('.locked, .entering') === true;

  function draw(id: string): unknown {
    const page = SHELL_PAGES[id];
    const section = $(`#p-${id}`);
    if (!page || !section) return undefined;
    section.style.opacity = '';
    globalThis.ZarlenCanonicalProjections?.refresh();
    // What changes while it is drawn may be missing from it.
    drawnAt.set(id, version.now());
    written.add(id);
    onDrawn(id);
    let failures: unknown[] = [];
    keepingFocus(section, () => {
      failures = inTurn.draw(page.draws);
    });
    if (failures.length > 0) drawnAt.delete(id);
    const fault = inTurn.faultIn(failures);
    sayOutdated(shell, section, id, fault !== undefined);
    return fault;
  }

  return {
    draw,
    isDue: (id) => drawnAt.get(id) !== version.now(),
    forget: (id) => void drawnAt.delete(id),
    isNone: () => drawnAt.size === 0,
    empty() {
      // The till's bill and the tax settings may be drawn although nobody has visited these pages.
      for (const id of new Set(['pos', 'settings', ...written])) {
        draw(id);
        inTurn.draw(SHELL_PAGES[id]?.rest ?? []);
      }
      written.clear();
      drawnAt.clear();
    },
    isOnScreen: (id) => id === shell.callIfThere('shownPage') && !isCovered() && !isStillToEnter(),
    isStillToEnter,
  };
}

/** Figures that couldn't be drawn anew are still there, and must not pass for those of now. */
function sayOutdated({ $, redrawPage }: Shell, section: HTMLElement, id: string, isOutdated: boolean): void {
  $('[data-outdated]', section)?.remove();
  if (!isOutdated) return;
  const text = element('p', {});
  tell(text, ['Could not load {screen}', { screen: $('h1', section)?.textContent.trim() ?? '' }]);
  const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry' }, say('Retry'));
  retry.addEventListener('click', () => redrawPage(id));
  section.prepend(element('div', { class: 'note', role: 'alert', 'data-outdated': '' }, text, retry));
}
