/*
 * Builds one pair of undo and redo buttons for the bill and one for the entry forms, each working
 * on `globalThis.ZarlenUndo` under its own scope. A click runs the step, tells its result and
 * redraws both pairs. Names, titles and the disabled look come from `refreshUndoBars` alone, which
 * runs once at the start, after history and language changes, and whenever the caller asks.
 */
import { setAttribute, setHidden } from '../../../core/attributes.ts';
import { element } from '../../../core/element.ts';
import { say } from '../../../core/phrases.ts';
import { onLanguageChange } from '../../../services/i18n/merchant-i18n-redraw.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

const WAYS = {
  undo: { name: 'Undo', done: 'Undone', none: 'Nothing to undo.' },
  redo: { name: 'Redo', done: 'Redone', none: 'Nothing to redo.' },
} as const;

/** Puts the buttons for undo and redo beside the bill and over the entry forms that have it. Gives what draws them anew. */
export function addUndoBars(shell: Shell, hasFormUndo: () => boolean): () => void {
  const { $, platform } = shell;
  const history = () => globalThis.ZarlenUndo;

  function undoBar(scope: 'pos' | 'form'): HTMLElement {
    const buttons = (['undo', 'redo'] as const).map((way) => {
      const control = element('button', { type: 'button', class: 'link', 'data-undo': way });
      control.addEventListener('click', () => {
        // `aria-disabled` leaves the button focusable and clickable, so the click has to be turned
        // away here.
        const result = control.getAttribute('aria-disabled') !== 'true' && history()?.[way]();
        if (!result) return;
        shell.toast(result.ok ? `${say(WAYS[way].done)}: ${result.label}` : result.reason);
        refreshUndoBars();
      });
      return control;
    });
    return element(
      'span',
      { class: 'undo-bar', role: 'group', 'data-undo-scope': scope, 'data-no-i18n': '' },
      ...buttons,
    );
  }

  function refreshUndoBars(): void {
    for (const bar of bars) {
      const state = history()?.stateFor(bar.dataset.undoScope ?? '');
      setHidden(bar, bar.dataset.undoScope === 'form' && !hasFormUndo());
      setAttribute(bar, 'aria-label', say('Undo and redo'));
      for (const control of bar.querySelectorAll('button')) {
        const way = control.dataset.undo === 'redo' ? 'redo' : 'undo';
        const label = state?.[way];
        const name = say(WAYS[way].name);
        if (control.textContent !== name) control.textContent = name;
        setAttribute(control, 'aria-disabled', String(!label));
        // In English, a step labelled "Clear bill" gives "Undo: Clear bill"; without a step it
        // reads "Nothing to undo."
        setAttribute(control, 'title', label ? `${name}: ${label}` : say(WAYS[way].none));
      }
    }
  }

  const bars = [undoBar('pos'), undoBar('form')] as const;
  const clear = $('#posClear');
  if (clear) {
    const group = element('span', { class: 'undo-group' });
    // The group must take the button's place before taking it in: the other way round, it would
    // have no place on the page.
    clear.replaceWith(group);
    group.append(bars[0], clear);
  }
  $('#formS')?.after(bars[1]);
  listen(platform.page, 'zarlen:undo-changed', refreshUndoBars);
  onLanguageChange(platform.page, refreshUndoBars);
  refreshUndoBars();
  return refreshUndoBars;
}
