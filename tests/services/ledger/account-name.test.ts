import { expect, test, vi } from 'vitest';
import { accountName } from '../../../public/services/ledger/account-name.ts';

test('what the system named is said in the language of the person, what the business named stays', () => {
  vi.stubGlobal('ZarlenI18n', { translate: (text: string) => `(${text})`, language: () => 'ur' });
  const names = [
    ['1000', 'Cash in Hand'],
    ['1000', 'Till at the door'],
    // Lines of a balance sheet, under the code of the account that they were taken from, or none.
    ['1100', 'Customer credits / advances'],
    ['', 'Retained earnings brought forward'],
  ] as const;
  expect(names.map(([c, n]) => accountName({ c, n }))).toEqual([
    '(Cash in Hand)',
    'Till at the door',
    '(Customer credits / advances)',
    '(Retained earnings brought forward)',
  ]);
  vi.unstubAllGlobals();
});
