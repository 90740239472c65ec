// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { lateList } from '../../../packages/shared/late-list.ts';
import {
  installNarrowChoices,
  offerChoices,
  type SearchedChoice,
} from '../../../public/services/dialogs/narrow-choices.ts';
import { phoneText } from '../../../public/shared/search-text.ts';

// Each entry is made by a callback that counts its calls, so the test measures how much of the
// 5000 entries the code reads, not how long it takes.
test('a long list that is offered anew names only who is in sight, and whoever is chosen has their present name', () => {
  const select = document.createElement('select');
  let named = 0;
  const customers = (last: string) =>
    lateList(5000, (at): SearchedChoice => {
      named += 1;
      return [`CUS-${at}`, at === 4999 ? last : `Customer ${at}`];
    });
  offerChoices(select, customers('Bilal'));
  // The first offer is left out of the count; what matters is that offering the same long list
  // again reads fewer than 100 entries.
  named = 0;
  offerChoices(select, customers('Bilal & Sons'));
  expect(named).toBeLessThan(100);
  // Entry 4999 is the very last, far from what is in sight, so choosing it by value must still
  // give it an option with the name from the second offer.
  select.value = 'CUS-4999';
  expect(select.selectedOptions[0]?.text).toBe('Bilal & Sons');
  named = 0;
  offerChoices(select, customers('Bilal & Sons'));
  expect(named).toBeLessThan(100);
  // Nobody touches the select here. The chosen entry changes its name in the data, and its option
  // has to follow.
  offerChoices(select, customers('Bilal'));
  expect(select.selectedOptions[0]?.text).toBe('Bilal');
});

test('what was found stays in its place while others are added, and the next letter finds them', () => {
  const { select, search } = searchedList();
  const shown = () => [...select.options].map(({ text }) => text);
  const customers: SearchedChoice[] = ['Ali Raza', 'Bilal', 'Ali Khan'].map((name) => [name, name]);
  offerChoices(select, customers);
  search('ali');
  // Ali Akbar matches the search and now stands first in the list, yet he stays out until the next
  // input, so the names don't shift under the reader's finger.
  offerChoices(select, [['Ali Akbar', 'Ali Akbar'], ...customers]);
  expect(shown()).toEqual(['Ali Raza', 'Ali Khan']);
  search('ali ');
  expect(shown()).toEqual(['Ali Akbar', 'Ali Raza', 'Ali Khan']);
});

test('a customer is found by telephone, however it was written and is typed, and no goods by the barcode of others', () => {
  const { select, search } = searchedList();
  // Both the search and the choice are cleared first, or an earlier hit could pass for the new
  // one. The search itself makes the choice, so an empty value means nothing was found.
  const found = (typed: string) => {
    search('');
    select.value = '';
    search(typed);
    return select.value;
  };
  for (const phone of ['0300 1234567', '+92 300-1234567', '923001234567', '3001234567']) {
    offerChoices(select, [
      ['ali', 'Ali', phoneText('0300 7654321')],
      ['bilal', 'Bilal', phoneText(phone)],
    ]);
    // Some of these are just the beginning of a number. As Ali's also starts with 0300, they go
    // one digit further, where 1 and 7 tell the two apart.
    for (const typed of ['03001234567', '+92 300 1234567', '0300-123', '+92 3001', '923001234567', '۰۳۰۰ ۱۲۳۴۵۶۷'])
      expect(found(typed), `${phone} by ${typed}`).toBe('bilal');
  }
  offerChoices(select, [
    ['tea', 'Tea', '1500000123'],
    ['milk', 'Milk', '1000000000123'],
  ]);
  // Without its first digit 0500000123 is the tail of the tea's barcode, and 2000000000123 differs
  // from the milk's in the first digit alone. Neither may match, although a telephone number is
  // found without its leading zero.
  expect(['1500000123', '0500000123', '2000000000123'].map(found)).toEqual(['tea', '', '']);
});

function searchedList() {
  document.body.innerHTML = '<input type="search" data-narrows="who"><select id="who"></select>';
  installNarrowChoices();
  const select = document.querySelector('select') as HTMLSelectElement;
  const field = document.querySelector('input') as HTMLInputElement;
  const search = (words: string) => {
    field.value = words;
    // A value set by script fires no event, so the typing has to be announced by hand.
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  return { select, search };
}
