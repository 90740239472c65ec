// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { part } from '../../../public/core/part.ts';
import { installDateFields } from '../../../public/services/forms/date-fields.ts';
import { fakePlatform } from '../../fakes/platform.ts';

test('a day stands in its field in words, whoever wrote it, until somebody types', async () => {
  // Installed once for the document; the next test relies on it and installs nothing.
  installDateFields(fakePlatform());
  document.body.innerHTML = '<label>Day <input type="date"></label>';
  // The input was added after the install, and its field is there only once pending microtasks
  // have run.
  await Promise.resolve();
  const [input, field] = [part<HTMLInputElement>(document, 'input'), part(document, '.date-field')];
  const shown = () => [field.dataset.inWords, field.className];
  expect(shown()).toEqual(['Choose…', 'date-field is-empty']);
  // Setting a value from a script fires no event, yet the words must follow at once.
  input.value = '2026-01-05';
  expect([input.value, ...shown()]).toEqual(['2026-01-05', '5 Jan 2026', 'date-field']);
  input.dispatchEvent(new KeyboardEvent('keydown', { key: '2', bubbles: true }));
  expect(field.className).toBe('date-field is-typing');
  // The event has to bubble, as a real focusout does, to be heard above the input.
  input.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  expect(field.className).toBe('date-field');
});

test('so do a month, and the name of a file', async () => {
  document.body.innerHTML = '<input type="month" value="2026-01"><input type="file">';
  // The same wait as above, for inputs that replaced the earlier ones.
  await Promise.resolve();
  const shown = [...document.querySelectorAll<HTMLElement>('.date-field')].map(({ dataset }) => dataset.inWords);
  expect(shown).toEqual(['January 2026', 'Choose a file']);
});
