import { esc } from '../../../core/markup.ts';
import { isolate } from '../../../services/shell-accessibility/background.ts';
import { publish } from '../../../shared/publish.ts';
import type { Shell } from '../context.ts';

/** Sheets are the panels that rise from the bottom for a short task. One is open while it carries `on`. */
export interface SheetFunctions {
  sheet(selector: `#${string}`, on: boolean): void;
  /** Closes every sheet, and ends what one may have started. The gate before a book that isn't open stays. */
  closeSheets(): void;
  /** The text in the person's language. */
  syncWord(text: string): string;
  /** Safe inside an attribute; empty for null and false. */
  attr(value: unknown): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends SheetFunctions {}
}

export function installSheets(shell: Shell): SheetFunctions {
  const { $, $$, callIfThere } = shell;

  function foldCreateButton(): void {
    const button = $('#zarlenFab');
    button?.classList.remove('open');
    button?.setAttribute('aria-expanded', 'false');
  }

  function close(sheet: HTMLElement): void {
    if (sheet.id === 'dailyReminderReview' && shell.offers('dailyCloseReminderReview')) {
      shell.dailyCloseReminderReview();
      return;
    }
    if (sheet.id === 'qvSheet') callIfThere('qvHalt');
    if (sheet.id === 'formSheet' || sheet.id === 'posScanSheet') callIfThere('stopPosScanner');
    sheet.classList.remove('on');
    if (sheet.id === 'createSheet') foldCreateButton();
  }

  publish('DodevaVhellDismissal', { close, drawers: () => shell.drawers(false, false) });
  dressCreateSheet($('#createSheet .sheet'));

  return {
    sheet(selector, on) {
      if (selector === '#formSheet' && !on) callIfThere('stopFormUndo');
      $(selector)?.classList.toggle('on', on);
      const panel = on && $(`${selector} .sheet`);
      // Whoever notices the sheet would do it once all is laid out, and a phone would do that twice.
      if (panel) isolate(panel);
    },

    closeSheets() {
      callIfThere('stopFormUndo');
      callIfThere('stopPosScanner');
      callIfThere('qvHalt');
      callIfThere('dailyCloseReminderReview');
      const isClosed = globalThis.ZarlenTenantSession?.context() && callIfThere('bookIsOpen') === false;
      const gate = callIfThere('bookLocked') || isClosed ? $('#pinSheet') : null;
      for (const sheet of $$('.sheetwrap')) if (sheet !== gate) sheet.classList.remove('on');
      foldCreateButton();
    },

    syncWord: (text) => globalThis.ZarlenI18n?.translate(text) ?? text,
    attr: (value) => (value === false ? '' : esc(value)),
  };
}

/** Gives the create chooser its header, body and footer, so that it closes like every other dialog. */
function dressCreateSheet(panel: HTMLElement | null): void {
  if (!panel) return;
  const head = part('sheet-h', panel.querySelectorAll(':scope > .grab, :scope > h4'));
  head.append(closeButton('Close', 'btn dismiss-close'));
  const body = part('sheet-b', panel.children);
  panel.append(head, body, part('dismiss-footer', [closeButton('Cancel', 'btn dismiss-cancel')]));
}

function part(className: string, content: Iterable<Element>): HTMLElement {
  const made = document.createElement('div');
  made.className = className;
  made.append(...content);
  return made;
}

function closeButton(label: string, className: string): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = className;
  button.textContent = label;
  button.dataset.close = '';
  button.dataset.i18n = label;
  if (label === 'Close') button.dataset.i18nAriaLabel = 'Close Quick Add';
  return button;
}
