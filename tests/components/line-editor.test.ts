// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { type LineEditor, lineEditor } from '../../public/components/line-editor.ts';

interface Line {
  product: string;
  qty: string;
  price: string;
}

const PRICES: Readonly<Record<string, string>> = { rice: '100', tea: '250' };
let host: HTMLElement;
let lines: LineEditor<Line>;

beforeEach(() => {
  document.body.innerHTML = '<div id="toasts"></div><div id="lines"></div>';
  host = document.querySelector('#lines') as HTMLElement;
  lines = lineEditor<Line>(host, {
    columns: [
      {
        label: 'Product',
        field: 'product',
        choices: () => [
          ['rice', 'Rice'],
          ['tea', 'Tea'],
        ],
      },
      {
        label: 'Qty',
        field: 'qty',
        // Throwing refuses the value: the message then stands in the row, while the line keeps
        // what was typed.
        check({ qty }) {
          if (!/^\d+$/.test(qty)) throw new Error('Enter whole things');
        },
      },
      { label: 'Price', field: 'price' },
      { label: 'Total', show: ({ qty, price }) => String(BigInt(qty) * BigInt(price)) },
    ],
    lines: [{ product: 'rice', qty: '2', price: '100' }],
    remove: 'Remove line',
    keepsOne: 'One line is needed',
    // Changes the line in place; the price field and the total follow from it, so choosing tea
    // brings 250 by itself.
    entered(line, field) {
      if (field === 'product') line.price = PRICES[line.product] ?? '';
    },
  });
});

const row = (at: number) => host.children[at] as HTMLElement;
const control = (at: number, field: string) => row(at).querySelector(`[data-field="${field}"]`) as HTMLInputElement;
/**
 * The total is in the last cell but one, and shows a dash while the quantity is not a number.
 */
const total = (at: number) =>
  row(at).lastElementChild?.previousElementSibling?.querySelector('[data-shown]')?.textContent;

/**
 * Setting a value makes no event, so the input event is sent by hand, bubbling up to whoever
 * listens.
 */
function enter(at: number, field: string, value: string): void {
  control(at, field).focus();
  control(at, field).value = value;
  control(at, field).dispatchEvent(new Event('input', { bubbles: true }));
}

test('what is entered stands in the line, and what follows from it is shown at once', () => {
  expect(total(0)).toBe('200');
  enter(0, 'qty', '3.');
  // The half-typed '3.' stays in the field while the line already has '3' and shows 3 × 100 = 300;
  // rewriting the field would disturb the typing.
  expect([control(0, 'qty').value, lines.all()[0]?.qty, total(0)]).toEqual(['3.', '3', '300']);
  enter(0, 'product', 'tea');
  expect([control(0, 'price').value, total(0)]).toEqual(['250', '750']);
  enter(0, 'qty', 'three');
  expect([row(0).textContent?.includes('Enter whole things'), total(0)]).toEqual([true, '—']);
  expect(lines.all()[0]).toEqual({ product: 'tea', qty: 'three', price: '250' });
  enter(0, 'qty', '1');
  expect(control(0, 'qty').getAttribute('aria-invalid')).toBe('false');
});

test('lines come and go under the hands of somebody who works with the keyboard, but one stays', () => {
  const changed = vi.fn();
  document.body.addEventListener('input', changed);
  lines.add({ product: 'tea', qty: '1', price: '250' });
  expect(document.activeElement).toBe(control(1, 'product'));
  const remove = (at: number) => row(at).querySelector('button')?.click();
  remove(0);
  // The tea line has moved up to the first place, and the focus is on its remove button, not lost
  // with the removed row.
  expect(document.activeElement).toBe(row(0).querySelector('button'));
  remove(0);
  expect([lines.all().map(({ product }) => product), document.querySelector('#toasts')?.textContent]).toEqual([
    ['tea'],
    'One line is needed',
  ]);
  // Adding and removing each sent one input event; the refused removal sent none.
  expect(changed).toHaveBeenCalledTimes(2);
});
