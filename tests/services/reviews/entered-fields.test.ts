// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { endNumbers, enterAgain, enteredIn } from '../../../public/services/reviews/entered-fields.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a form that was left half-entered marks the supplier who was archived meanwhile, and keeps the name as it was', () => {
  vi.stubGlobal('networkManager', { isOnline: true });
  const form = document.createElement('form');
  form.innerHTML = `<select name="supplier_id" data-records><option value="">Select supplier...</option>
    <option value="mill">Mill</option></select>`;
  const list = form.querySelector('select');
  const choose = (value: string, label: string) => enterAgain(form, [{ name: 'supplier_id', value, label }]);
  choose('mill', 'Mill');
  expect([list?.value, list?.options.length]).toEqual(['mill', 2]);
  choose('gone', 'Ravi');
  expect([list?.value, list?.selectedOptions[0]?.getAttribute('label')]).toEqual(['gone', 'Ravi (no longer offered)']);
  expect(enteredIn(form)).toMatchObject([{ value: 'gone', label: 'Ravi' }]);
});

test('whoever stops at "12." means 12, and the form reckons with that', () => {
  const form = document.createElement('form');
  form.innerHTML = ['12.', '7.5', '.', 'a.']
    .map((value) => `<input inputmode="decimal" value="${value}">`)
    .concat('<input value="Co.">')
    .join('');
  const typed = vi.fn();
  form.addEventListener('input', typed);
  endNumbers(form);
  expect([...form.querySelectorAll('input')].map(({ value }) => value)).toEqual(['12', '7.5', '.', 'a.', 'Co.']);
  expect(typed).toHaveBeenCalledOnce();
});
