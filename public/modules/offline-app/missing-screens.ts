import { element } from '../../core/element.ts';
import { say, tell } from '../../core/phrases.ts';
import { listen } from '../../shared/events.ts';
import { MODULE_PAGES } from '../../shared/pages.ts';
import { hasPage } from '../page-routes.ts';
import type { Shell } from './context.ts';
import { SHELL_PAGES } from './renders.ts';

/** Screens that this version doesn't have: nothing leads there, and who comes by an address reads why it is empty. */
export interface MissingScreenFunctions {
  hasScreen(id: string): boolean;
  /** Whether a path of the book server's screens has one. */
  hasRoute(path: string): boolean;
  /**
   * Opens what does the work of a screen that can't do it now. False when the screen does, or nothing else.
   * Who only comes back to a screen that is there gets no form for it.
   */
  openInstead(id: string, isReturn?: boolean): boolean;
}

declare module './context.ts' {
  interface ShellFunctions extends MissingScreenFunctions {}
}

/** Nobody can run reports of their own yet. */
const EMPTY = ['builder'];

/** Of the book server's screens. */
const PATHS: ReadonlyMap<string, string | undefined> = new Map(MODULE_PAGES.map(({ id, path }) => [id, path]));

/** The forms that do the work of a screen while the server is out of reach. There, goods that come in are in stock at once. */
const INSTEAD_OFFLINE: Readonly<Record<string, { readonly form: string; readonly module?: 'inventory' }>> = {
  quickpurchase: { form: 'grn', module: 'inventory' },
  quickexpense: { form: 'payout' },
};

/** Where the day's work is while the dashboard is empty. */
const WAYS = [
  { go: 'pos', module: 'pos', label: 'Point of Sale' },
  { go: 'stock', module: 'inventory', label: 'Stock & Items' },
] as const;

export function installMissingScreens(shell: Shell): MissingScreenFunctions {
  // The dashboard is where everybody comes home to, whatever it shows.
  const hasScreen = (id: string) => id === 'dashboard' || !isMissing(shell, id);
  return {
    hasScreen,
    hasRoute: hasPage,
    openInstead(id, isReturn = false) {
      const { form, module } = INSTEAD_OFFLINE[id] ?? {};
      const isConnected = shell.S.online && globalThis.ZarlenUploader?.isAuthenticated();
      if (!form || isReturn || isConnected || !shell.mayOpen(id)) return false;
      if (module && !shell.merchantHasModule(module)) return false;
      shell.callIfThere('openForm', form);
      return true;
    },
  };
}

/** Call it after all sections, because each may bring a screen. */
export function coverMissingScreens(shell: Shell): void {
  const { $ } = shell;
  const missing = missingScreens(shell);
  const deadEnds = missing
    .filter((id) => id !== 'dashboard')
    .flatMap((id) => [`[data-go="${id}"]`, `[data-daily="go"][data-value="${id}"]`]);
  if (!globalThis.ZarlenAiEntry) deadEnds.push('[data-sheet="aientry"]');
  const style = document.createElement('style');
  style.textContent = `#zarlenRoot :is(${deadEnds}) { display: none !important; }`;
  document.head.append(style);

  for (const id of missing) {
    const page = $(`#p-${id}`);
    // The book server's screens say it themselves.
    if (!page || $('.mod-host', page)) continue;
    page.dataset.missing = '';
    page.append(
      id === 'dashboard'
        ? waysToWork(shell)
        : noteOf('note', 'This screen is not available in this version of Zarlen.'),
    );
  }
}

function waysToWork({ platform, mayOpen, merchantHasModule, $ }: Shell): HTMLElement {
  const card = noteOf('card', 'What would you like to do?');
  const buttons = WAYS.map(({ go, label }, at) =>
    element(
      'button',
      { type: 'button', class: at === 0 ? 'btn btn--primary' : 'btn', 'data-go': go, 'data-i18n': label },
      say(label),
    ),
  );
  // An accountant and a business without goods have neither, and write entries.
  const entry = element(
    'button',
    { type: 'button', class: 'btn btn--primary', 'data-i18n': 'Create new' },
    say('Create new'),
  );
  entry.addEventListener('click', () => $('#zarlenFab')?.click());
  card.append(element('div', { class: 'answers' }, ...buttons, entry));
  const offer = () => {
    const isOffered = WAYS.map(({ go, module }) => mayOpen(go) && merchantHasModule(module));
    for (const [at, button] of buttons.entries()) button.hidden = !isOffered[at];
    entry.hidden = isOffered.includes(true);
  };
  for (const event of ['zarlen:tenant-active', 'zarlen:modules-changed'] as const) listen(platform.page, event, offer);
  return card;
}

function noteOf(kind: string, text: string): HTMLElement {
  const note = element('div', { class: kind, 'data-view-state': 'unavailable' });
  tell(note, text);
  return note;
}

const missingScreens = (shell: Shell): string[] =>
  [...new Set([...Object.keys(SHELL_PAGES), ...EMPTY, ...PATHS.keys(), 'workspace-ai'])].filter((id) =>
    isMissing(shell, id),
  );

/** The menu asks it of each of its entries, with every change of page. */
function isMissing({ offers }: Shell, id: string): boolean {
  if (id === 'workspace-ai' && !globalThis.ZarlenAiEntry) return true;
  const path = PATHS.get(id);
  const isUnserved = Boolean(path) && !hasPage(path ?? '');
  return EMPTY.includes(id) || isUnserved || SHELL_PAGES[id]?.draws.some(([name]) => !offers(name)) === true;
}
