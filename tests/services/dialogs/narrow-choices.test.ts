// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { lateList } from '../../../packages/shared/late-list.ts';
import { offerChoices, type SearchedChoice } from '../../../public/services/dialogs/narrow-choices.ts';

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
