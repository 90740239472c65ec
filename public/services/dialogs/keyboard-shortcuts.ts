import { icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { createModal } from '../../core/modal.ts';
import { toast } from '../../core/toast.ts';
import { isTextEntry } from '../../shared/text-entry.ts';
import { topLayer } from '../shell-accessibility/layers.ts';

type Shortcut = readonly [keys: string, description: string];

/** Those of every till: `bindTillKeys` in `services/till/till-keys.ts`. */
const TILL_SHORTCUTS: readonly Shortcut[] = [
  ['Ctrl + Enter', 'At the till: go on to the cash, then complete the sale'],
  ['↑  /  ↓', 'At the till: one more or one less of the last item'],
];

/** The keys that work in the shell, with what each does. */
export const SHORTCUTS: readonly Shortcut[] = Object.freeze([
  ['/', 'Open the menu at its search'],
  ['?  or  F1', 'Show these keyboard shortcuts'],
  ['Esc', 'Close the open dialog or sheet'],
  ['Alt + ←  /  Alt + →', 'Go back / forward'],
  ['Ctrl + Enter', 'Review the typed instruction in the accounting command box'],
  ['Ctrl + Z  /  Ctrl + Shift + Z', 'Undo / redo a change to the counter bill, until it is completed'],
  ['Tab  /  Shift + Tab', 'Move between fields; review sheets keep focus inside'],
  ['Enter', 'Run the search or apply the filter in the focused box'],
]);

/** The keys of the front end for staff, and of its till. */
const STAFF_SHORTCUTS: readonly Shortcut[] = [
  ['?  or  F1', 'Show these keyboard shortcuts'],
  ...TILL_SHORTCUTS,
  ['Ctrl + S', 'Save, or complete the sale'],
  ['F2  or  Ctrl + F', 'Go to the search'],
  ['Ctrl + B', 'Scan with the camera'],
  ['Esc', 'Close the open dialog or sheet'],
  ['Alt + ←  /  Alt + →', 'Go back / forward'],
];

/** The keys of the shell. Calling it again changes nothing. */
export function setupShellShortcuts(doc: Document = document): void {
  const { dataset } = doc.documentElement;
  if (dataset.shellShortcuts === 'on') return;
  dataset.shellShortcuts = 'on';

  doc.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing || doc.querySelector('#dodevaVhell.locked')) return;
    if (asksForList(event)) {
      if (isListShown(doc)) return;
      event.preventDefault();
      showShortcutsModal();
      return;
    }
    const { key, altKey, ctrlKey, metaKey, target } = event;
    const button = altKey && !ctrlKey && !metaKey && !isTextEntry(target) ? MOVES[key] : undefined;
    // The shell's own buttons ask before a draft is left.
    if (button && press(doc.querySelector(`#zarlenRoot ${button}`))) event.preventDefault();
  });
}

const MOVES: Readonly<Record<string, string>> = { ArrowLeft: '#backBtn', ArrowRight: '#forwardBtn' };

/** The keys of the front end for staff who work against the server, while it has the page. */
export function setupKeyboardShortcuts(hasPage: () => boolean = () => true): void {
  document.addEventListener('keydown', (event) => {
    const work = hasPage() && workOf(event);
    if (!work) return;
    event.preventDefault();
    // A key that is held must not pay twice.
    if (!event.repeat) work();
  });
  document.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && hasPage()) closeTop();
  });
}

function workOf(event: KeyboardEvent): (() => void) | undefined {
  const { key, altKey, ctrlKey, metaKey } = event;
  const letter = key.toLowerCase();
  const work = ctrlKey || metaKey ? CONTROL_KEYS[letter] : undefined;
  if (work) return work;
  if (key === 'F2') return find;
  if (altKey && (key === 'ArrowLeft' || key === '[')) return () => history.back();
  if (altKey && (key === 'ArrowRight' || key === ']')) return () => history.forward();
  return asksForList(event) && !isListShown(document) ? () => showShortcutsModal(STAFF_SHORTCUTS) : undefined;
}

const CONTROL_KEYS: Readonly<Record<string, () => void>> = { s: submit, n: startSale, f: find, b: scan };

const SUBMITS = ':is([type="submit"], .btn--primary)';

/** Saves or pays. Behind a dialog nothing is in reach: a question or a payment on its way must not post the bill below it. */
function submit(): void {
  const dialog = topLayer();
  if (dialog) {
    press(dialog.querySelector(SUBMITS));
    return;
  }
  // A settings page has many forms, and who types in one of them saves that one.
  const form = document.activeElement?.closest('#view form') ?? document.querySelector('#view form');
  const buttons = [document.querySelector('#posPayBtn, #saveSale'), form?.querySelector(SUBMITS)];
  buttons.some(press);
}

function startSale(): void {
  if (location.hash !== '#/pos') {
    location.hash = '#/pos';
    return;
  }
  const search = document.querySelector<HTMLInputElement>('#posSearch');
  if (search) {
    search.value = '';
    search.focus();
  }
  toast('New POS sale session focused', 'info');
}

function find(): void {
  const fields = [...document.querySelectorAll<HTMLInputElement>('#posSearch, #prodSearch')];
  const field = fields.find(isLaidOut) ?? document.querySelector<HTMLInputElement>('#globalSearch');
  field?.focus();
  field?.select();
}

function scan(): void {
  press(document.getElementById('posCamBtn') ?? document.getElementById('camScanBtn'));
}

/** Closes the top dialog, on a page where nobody else decides about that. */
function closeTop(): void {
  const dialog = openDialog();
  const results = document.getElementById('searchResults');
  if (!dialog) {
    if (results) results.hidden = true;
  } else if (!press(dialog.querySelector('[data-close]'))) {
    dialog.remove();
  }
}

const openDialog = () => document.querySelector('.overlay:not([data-dialog-closed])');

/** False when there is no such button, or it is switched off. */
function press(button: Element | null | undefined): boolean {
  if (!(button instanceof HTMLElement) || button.matches(':disabled')) return false;
  button.click();
  return true;
}

const isLaidOut = (element: Element) => element.getClientRects().length > 0;

const isListShown = (doc: Document) => [...doc.querySelectorAll('[data-shortcut-list]')].some(isLaidOut);

const asksForList = ({ key, altKey, ctrlKey, metaKey, target }: KeyboardEvent) =>
  key === 'F1' || (key === '?' && !altKey && !ctrlKey && !metaKey && !isTextEntry(target));

/** Lists the keys. */
export function showShortcutsModal(shortcuts: readonly Shortcut[] = [...SHORTCUTS, ...TILL_SHORTCUTS]): void {
  const rows = shortcuts.map(
    ([keys, description]) => html`<div>
      <dt><kbd dir="ltr" data-no-i18n>${keys}</kbd></dt>
      <dd data-i18n="${description}">${description}</dd>
    </div>`,
  );
  const { el, close } = createModal(html`<div class="dialog">
    <header class="dialog__head">
      <h2>${safeHtml(icons.key)} <span data-i18n="Keyboard shortcuts">Keyboard shortcuts</span></h2>
      <button type="button" class="icon-btn" data-close aria-label="Close">${safeHtml(icons.x)}</button>
    </header>
    <dl class="shortcut-list" data-shortcut-list>${safeHtml(rows.join(''))}</dl>
    <div class="dialog__actions">
      <button type="button" class="btn btn--primary" data-close data-i18n="Got it">Got it</button>
    </div>
  </div>`);
  // Somebody works on, or scans the next item: the till hears it from its first letter.
  el.addEventListener('keydown', ({ key, ctrlKey, metaKey, altKey }) => {
    if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) close();
  });
  globalThis.ZarlenI18n?.applyTo(el);
  el.querySelector<HTMLElement>('.btn--primary')?.focus();
}
