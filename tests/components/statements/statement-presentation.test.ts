// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { bindExportMenu, exportMenuMarkup } from '../../../public/components/statements/export-menu.ts';
import { pinStatementEdges } from '../../../public/components/statements/statement-edges.ts';
import {
  generatedTime,
  type StatementHeader,
  statementHeader,
} from '../../../public/components/statements/statement-header.ts';
import { html, safeHtml } from '../../../public/core/markup.ts';
import { part } from '../../../public/core/part.ts';
import { send } from '../../../public/shared/events.ts';

beforeEach(() => {
  document.body.innerHTML = '';
});

/**
 * Runs of white space count as one space, so the line breaks of the markup don't matter to the
 * expected texts.
 */
const textOf = (selector: string) => part(document, selector).textContent?.replace(/\s+/g, ' ').trim();

test('a header names the days, the source and the business, and nothing of these is markup', () => {
  // The header takes the business name from this button of the workspace. Its nested markup has to
  // come out as the plain text "Corner shop".
  document.body.innerHTML =
    '<div id="zarlenRoot"><button class="workspace-business"> <b>Corner</b> shop </button></div>';
  const host = document.body.appendChild(document.createElement('div'));
  // Draws the header anew into the same host with other days, and returns its scope and source
  // lines. What `days` leaves out stays unset, so `{}` means all dates.
  const show = (days: Partial<StatementHeader>) => {
    host.innerHTML = statementHeader({ title: safeHtml(html`<b>${'A & B'}</b>`), currency: 'PKR', ...days });
    return [textOf('[data-statement-scope]'), textOf('[data-statement-source]')];
  };
  expect(show({ asOf: '2026-11-05' })).toEqual(['As of 5 Nov 2026', 'from the ledger']);
  expect(show({ to: '2026-11-30' })[0]).toBe('From beginning – 30 Nov 2026');
  expect(show({ from: '2026-11-01' })[0]).toBe('1 Nov 2026 – Through latest posting');
  expect(show({ device: true })).toEqual([
    'All posted dates',
    'from the books on this device · Review pending sync before sharing.',
  ]);
  expect(textOf('.stmt-head h2')).toBe('A & B');
  expect(textOf('.stmt-header__business')).toBe('Corner shop');
  expect(textOf('[data-statement-currency]')).toBe('Amounts in PKR');

  // What the device kept of the ledger isn't printed as if it had been read today.
  document.body.innerHTML =
    '<div id="zarlenRoot"><div class="page on"><p data-offline-copy="2026-11-05T10:00:00Z"></p></div></div>';
  // Setting the body's markup took the host out of the document, where `textOf` couldn't find it.
  document.body.append(host);
  expect(show({})[1]).toBe('from the ledger · Offline copy');
  expect(part(document, 'time').getAttribute('datetime')).toBe('2026-11-05T10:00:00.000Z');
});

test('a time has two digits', () => {
  // Months count from 0, so 10 is November. Hour 9 and minute 5 need their leading zeros.
  expect(generatedTime(new Date(2026, 10, 25, 9, 5))).toBe('25 Nov 2026, 09:05');
});

test('the export menu offers what may be used, and the keys go round in it', () => {
  const items = ['PDF', 'CSV', 'Excel'].map(
    (name) => html`<button role="menuitem" class="export-menu__item" id="${name}">${name}</button>`,
  );
  document.body.innerHTML = `<main>${exportMenuMarkup(items.join(''))}</main><p>Elsewhere</p>`;
  // The returned `update` has to be called after items were hidden or disabled by hand, as the
  // toggle and the open list depend on them.
  const update = bindExportMenu(document.body, new AbortController().signal);
  const [toggle, list] = [part<HTMLButtonElement>(document, '[data-export-toggle]'), part(document, '[role="menu"]')];
  const item = (name: string) => part<HTMLButtonElement>(document, `#${name}`);
  // Sent from whatever has the focus and bubbling, so the menu hears it as it would a real key.
  const press = (key: string) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));

  // With PDF hidden, the menu opens on CSV. Up from there goes round to Excel, and Down comes back
  // to CSV without stopping at the hidden item.
  item('PDF').hidden = true;
  update();
  toggle.click();
  expect([list.hidden, toggle.ariaExpanded, document.activeElement?.id]).toEqual([false, 'true', 'CSV']);
  press('ArrowUp');
  expect(document.activeElement?.id).toBe('Excel');
  press('ArrowDown');
  expect(document.activeElement?.id).toBe('CSV');
  press('Escape');
  expect([list.hidden, document.activeElement]).toEqual([true, toggle]);
  toggle.click();
  // A click elsewhere closes the list, just as Escape does.
  part(document, 'p').click();
  expect(list.hidden).toBe(true);

  toggle.click();
  // Nothing usable is left, though two items can still be seen: the toggle stays visible but
  // disabled, and the open list closes.
  for (const name of ['CSV', 'Excel']) item(name).disabled = true;
  update();
  expect([toggle.disabled, toggle.hidden, list.hidden]).toEqual([true, false, true]);
  for (const name of ['CSV', 'Excel']) item(name).hidden = true;
  // With every item hidden the toggle disappears too. This time the event does it, without a call
  // of `update`.
  send(window, 'zarlen:access-painted');
  expect(toggle.hidden).toBe(true);
});

test('pinned edges clear the padding of the page, and many statements are pinned by one listener', () => {
  document.body.innerHTML = '<main style="padding: 24px 0 132px"><section></section></main>';
  const statement = part(document, 'section');
  // The spy still calls the real `addEventListener`, and keeps each listener for the comparison at
  // the end.
  const listened = vi.spyOn(window, 'addEventListener');
  pinStatementEdges(statement);
  // The pins are the paddings of the surrounding `main` with the sign turned: 24px above gives
  // -24px, 132px below gives -132px.
  expect(['top', 'bottom'].map((edge) => statement.style.getPropertyValue(`--stmt-pin-${edge}`))).toEqual([
    '-24px',
    '-132px',
  ]);
  // The window ignores a listener it already has for the same event, so pinning again adds nothing
  // as long as the function is the same one.
  pinStatementEdges(statement);
  // The same function each time: the window holds no statement that was left.
  expect(new Set(listened.mock.calls.map(([, listener]) => listener)).size).toBe(1);
});
