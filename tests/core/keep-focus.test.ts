// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { keepingFocus } from '../../public/core/keep-focus.ts';

/**
 * `data-id` tells these rows apart. Those of `plain` have nothing but their place in the list.
 */
const pay = (id: string) => `<li data-id="${id}"><button>Pay ${id}</button></li>`;
const plain = (text: string) => `<li><button>${text}</button></li>`;

test.each([
  ['the same record', [pay('a'), pay('b')], 1, [pay('c'), pay('a'), pay('b')], 'Pay b'],
  ['the same place, where nothing tells them apart', [plain('1'), plain('2')], 1, [plain('1'), plain('2')], '2'],
  ['nothing, rather than another one', [plain('1'), plain('2')], 1, [plain('2')], undefined],
])('who works with the keyboard is on %s', (_, before, at, after, expected) => {
  const list = document.createElement('ul');
  document.body.replaceChildren(list);
  list.innerHTML = before.join('');
  list.querySelectorAll('button')[at]?.focus();
  // The callback replaces every button, the focused one included. In the last case place 1 is gone
  // and "2" now stands at place 0, so the focus goes nowhere.
  keepingFocus(list, () => {
    list.innerHTML = after.join('');
  });
  expect(list.querySelector(':focus')?.textContent).toBe(expected);
});
