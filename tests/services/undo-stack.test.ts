// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { createUndoHistory, installUndo } from '../../public/services/undo-stack.ts';
import { listen, send } from '../../public/shared/events.ts';
import { fakePlatform } from '../fakes/platform.ts';

afterEach(() => {
  document.body.innerHTML = '';
  vi.unstubAllGlobals();
});

/**
 * The state before is 0, so a step whose state after is also 0 changes nothing. A text returned by
 * apply means that the screen refuses; undefined means that it is done.
 */
const step = (scope: string, after: unknown, apply: (state: unknown) => string | undefined = () => undefined) => ({
  scope,
  label: `${scope} ${after}`,
  before: 0,
  after,
  apply,
});

test('whole states go back and forth, untouched by what the screen does with them', () => {
  const history = createUndoHistory(fakePlatform());
  const bill = { lines: ['rice'] };
  // Copied before the push below, since the bill is changed in place and both states would
  // otherwise be the same object.
  const before = structuredClone(bill);
  let shown: unknown = bill;
  bill.lines.push('soap');
  const apply = (state: typeof bill) => {
    shown = structuredClone(state);
    // Empties the state it was handed. If the history gave out its own copy, the next undo or redo
    // would show no lines.
    state.lines.length = 0;
    return undefined;
  };
  expect(history.record({ scope: 'pos', label: 'Soap', before, after: bill, apply })).toBe(true);
  // Changes the recorded object afterwards; "oil" must not turn up when redoing.
  bill.lines.push('oil');
  // The second round reveals damage done to the stored states in the first.
  for (let times = 0; times < 2; times++) {
    // The elements are evaluated in order, so the undo has run before "shown" is read.
    expect([history.undo(), shown]).toEqual([{ ok: true, label: 'Soap' }, { lines: ['rice'] }]);
    expect([history.redo(), shown]).toEqual([{ ok: true, label: 'Soap' }, { lines: ['rice', 'soap'] }]);
  }
});

test('it holds fifty steps, and a new one ends what could be redone, on every screen', () => {
  const platform = fakePlatform();
  const history = createUndoHistory(platform);
  const told: unknown[] = [];
  listen(platform.page, 'zarlen:undo-changed', (state) => told.push(state));
  // A step without a change is refused and announces nothing.
  expect(history.record(step('pos', 0))).toBe(false);
  expect(told).toEqual([]);
  // The fifty-first step pushes out the oldest, so the depth stays at 50.
  for (let at = 1; at <= 51; at++) history.record(step('pos', at));
  expect(history.state()).toEqual({ undo: 'pos 51', redo: null, depth: 50, max: 50 });
  history.undo();
  expect(told.at(-1)).toEqual({ undo: 'pos 50', redo: 'pos 51' });
  // A step on another screen also ends the redo of "pos 51".
  history.record(step('form', 1));
  expect(history.redo()).toEqual({ ok: false, reason: 'Nothing to redo.' });
  // Fifty steps less the one undone leaves 49 for this screen; the form’s step is counted apart.
  expect(history.stateFor('pos')).toEqual({ undo: null, redo: null, depth: 49, max: 50 });
  history.clear('pos');
  expect(history.state()).toMatchObject({ undo: 'form 1', depth: 1 });
  send(platform.page, 'zarlen:session-cleared');
  expect(history.undo()).toEqual({ ok: false, reason: 'Nothing to undo.' });
});

test('a step that its screen refuses, or whose screen is not open, stays where it is', () => {
  const history = createUndoHistory(fakePlatform());
  document.body.innerHTML =
    '<div id="zarlenRoot"><i class="page on" id="p-pos"></i></div><div id="formSheet" class="on"></div>';
  // The refusal is passed on as the reason, and the step stays on the stack for another try.
  history.record(step('pos', 1, () => 'The sale is being completed.'));
  expect(history.undo()).toEqual({ ok: false, reason: 'The sale is being completed.' });
  history.record(step('form', 1));
  document.getElementById('formSheet')?.classList.remove('on');
  // The form’s step is the latest and its sheet is closed. The earlier step of the open page is
  // not undone in its place, as that would break the order; both remain.
  expect(history.undo()).toEqual({ ok: false, reason: 'Nothing to undo on this screen.' });
  expect(history.state().depth).toBe(2);
});

test('the keys undo and redo, but not the typing in a field and not where there is nothing', () => {
  const toast = vi.fn();
  vi.stubGlobal('DodevaVhell', { toast });
  installUndo(fakePlatform());
  document.body.innerHTML = '<input>';
  // Returns whether the key was taken from the browser, and the last toast. That toast stays from
  // earlier presses, so an unchanged text next to false means nothing happened.
  const press = (key: string, keys: KeyboardEventInit = {}, target: Element | null = document.body) => {
    const event = new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true, ...keys });
    target?.dispatchEvent(event);
    return [event.defaultPrevented, toast.mock.lastCall?.[0]];
  };
  // With nothing to undo, the key is left to the browser.
  expect(press('z')).toEqual([false, undefined]);
  globalThis.ZarlenUndo?.record(step('pos', 1));
  // In a field the browser’s own undo of the typing must keep working, although a step is now
  // waiting.
  expect(press('z', {}, document.querySelector('input'))).toEqual([false, undefined]);
  expect(press('z', { altKey: true })).toEqual([false, undefined]);
  expect(press('z')).toEqual([true, 'Undone: pos 1']);
  // Shift goes with Z for redo, not with Y, so this combination is left alone.
  expect(press('Y', { shiftKey: true })).toEqual([false, 'Undone: pos 1']);
  expect(press('Z', { shiftKey: true })).toEqual([true, 'Redone: pos 1']);
  // The Meta key serves in place of Ctrl.
  expect(press('z', { ctrlKey: false, metaKey: true })).toEqual([true, 'Undone: pos 1']);
  expect(press('y')).toEqual([true, 'Redone: pos 1']);
});
