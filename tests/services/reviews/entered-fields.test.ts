// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { enterAgain, enteredIn } from '../../../public/services/reviews/entered-fields.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a form that was left half-entered marks the supplier who was archived meanwhile, and keeps the name as it was', () => {
  vi.stubGlobal('networkManager', { isOnline: true });
  const form = document.createElement('form');
  form.innerHTML = `<select name="supplier_id" data-records><option value="">Select supplier...</option>
    <option value="mill">Mill</option></select>`;
  const list = form.querySelector('select');
  const choose = (value: string, label: string) => enterAgain(form, [{ name: 'supplier_id', value, label }]);
  // 'mill' is offered, so it is simply chosen and the list keeps its two options.
  choose('mill', 'Mill');
  expect([list?.value, list?.options.length]).toEqual(['mill', 2]);
  // 'gone' isn't offered, so an option has to be added for it; otherwise the select would fall
  // back to no choice.
  choose('gone', 'Ravi');
  expect([list?.value, list?.selectedOptions[0]?.getAttribute('label')]).toEqual(['gone', 'Ravi (no longer offered)']);
  // The note about the missing offer is left out when the form is read, so entering it again can't
  // add it twice.
  expect(enteredIn(form)).toMatchObject([{ value: 'gone', label: 'Ravi' }]);
});
