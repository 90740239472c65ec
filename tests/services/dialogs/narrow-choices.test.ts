// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { lateList } from '../../../packages/shared/late-list.ts';
import {
  installNarrowChoices,
  offerChoices,
  type SearchedChoice,
} from '../../../public/services/dialogs/narrow-choices.ts';

test('a long list that is offered anew names only who is in sight, and whoever is chosen has their present name', () => {
  const select = document.createElement('select');
  let named = 0;
  const customers = (last: string) =>
    lateList(5000, (at): SearchedChoice => {
      named += 1;
      return [`CUS-${at}`, at === 4999 ? last : `Customer ${at}`];
    });
  offerChoices(select, customers('Bilal'));
  named = 0;
  offerChoices(select, customers('Bilal & Sons'));
  expect(named).toBeLessThan(100);
  select.value = 'CUS-4999';
  expect(select.selectedOptions[0]?.text).toBe('Bilal & Sons');
  named = 0;
  offerChoices(select, customers('Bilal & Sons'));
  expect(named).toBeLessThan(100);
  offerChoices(select, customers('Bilal'));
  expect(select.selectedOptions[0]?.text).toBe('Bilal');
});

test('what was found stays in its place while others are added, and the next letter finds them', () => {
  document.body.innerHTML = '<input type="search" data-narrows="who"><select id="who"></select>';
  installNarrowChoices();
  const select = document.querySelector('select') as HTMLSelectElement;
  const field = document.querySelector('input') as HTMLInputElement;
  const search = (words: string) => {
    field.value = words;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const shown = () => [...select.options].map(({ text }) => text);
  const customers: SearchedChoice[] = ['Ali Raza', 'Bilal', 'Ali Khan'].map((name) => [name, name]);
  offerChoices(select, customers);
  search('ali');
  offerChoices(select, [['Ali Akbar', 'Ali Akbar'], ...customers]);
  expect(shown()).toEqual(['Ali Raza', 'Ali Khan']);
  search('ali ');
  expect(shown()).toEqual(['Ali Akbar', 'Ali Raza', 'Ali Khan']);
});
