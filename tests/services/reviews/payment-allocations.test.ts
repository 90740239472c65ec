/*
 * Checks reviewPaymentAllocations with rows entered against two open bills, of 40.00 and 75.50. It
 * either returns the rows with the kind of their bill added, or throws the words the person is to
 * read.
 */
import { expect, test } from 'vitest';
import { type OpenDocument, reviewPaymentAllocations } from '../../../public/services/reviews/payment-allocations.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

/**
 * One digit is missing at the end; document and the rows append it, so their numbers must stay
 * below ten.
 */
const ID = '018f2c4e-7a10-7000-8000-00000000000';
const document = (number: number, outstanding: string): OpenDocument => ({
  id: `${ID}${number}`,
  kind: 'sale',
  reference: `INV-${number}`,
  currency: 'PKR',
  date: '2026-03-01',
  outstanding,
});
const documents = [document(1, '40.00'), document(2, '75.50')];

const DISTINCT = 'Choose another bill in each line.';

// 40 and 60.00 make 100, while 59.99 falls a hundredth short. A bill that isn't open gets the same
// refusal as one chosen twice, and zero the same as too much. The last amount is refused for its
// size, although its row doesn't add up either.
test.for<[rows: [number, string][], amount: string, refusal: string]>([
  [
    [
      [1, '40'],
      [2, '60.00'],
    ],
    '100',
    '',
  ],
  [
    [
      [1, '40'],
      [2, '59.99'],
    ],
    '100',
    'The amounts of the bills must add up to the payment.',
  ],
  [[[1, '40.01']], '40.01', 'Enter for INV-1 no more than is due on it.'],
  [
    [
      [1, '0'],
      [2, '50'],
    ],
    '50',
    'Enter for INV-1 no more than is due on it.',
  ],
  [
    [
      [2, '30'],
      [2, '30'],
    ],
    '60',
    DISTINCT,
  ],
  [[[3, '30']], '30', DISTINCT],
  [[], '30', 'Choose the date, and up to 20 bills.'],
  [[[1, '1']], '92233720368547758.08', 'Enter a positive payment amount within the supported accounting range.'],
])('%j of a payment of %s', ([entered, amount, refusal]) => {
  const rows = entered.map(([number, part]) => ({ document_id: `${ID}${number}`, amount: part }));
  const review = () => reviewPaymentAllocations({ documents, rows, amount, currency: 'PKR', date: '2026-03-10' });
  if (refusal) expect(review).toThrow(refusal);
  else expect(review()).toEqual(rows.map((row) => ({ kind: 'sale', ...row })));
});
