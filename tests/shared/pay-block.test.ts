/*
 * Tests the text that tells a customer how to pay, and the two normalisers that bring account ids
 * into one form or answer undefined when an id does not prove valid.
 */
import { expect, test } from 'vitest';
import { createPayBlock } from '../../public/shared/pay-block.ts';

const { payBlock, normaliseIban, normaliseRaastId } = createPayBlock();
const iban = 'pk36 SCBL-0000 0011 2345 6702';

// Spaces, dashes and letter case do not matter in an IBAN, but PK37 has one check digit altered
// and fails. The forms +92, 92 and 0 lead to the same Raast ID; one digit too few is refused.
test('payment ids are taken in any usual writing and proved', () => {
  expect([iban, 'PK37SCBL0000001123456702', 'GB36SCBL0000001123456702', undefined].map(normaliseIban)).toEqual([
    'PK36SCBL0000001123456702',
    undefined,
    undefined,
    undefined,
  ]);
  expect(['+92 300 1234567', '92(300)1234567', '0300-1234567', '0300123456', ''].map(normaliseRaastId)).toEqual([
    '03001234567',
    '03001234567',
    '03001234567',
    undefined,
    undefined,
  ]);
});

test('a reminder says how to pay', () => {
  const settings = {
    payment_raast_id: '0300 1234567',
    payment_iban: iban,
    payment_account_title: 'Ali Traders',
    payment_bank_name: 'City Bank',
  };
  expect(payBlock(settings, '1234567.50', 'PKR', 'INV-7').split('\n')).toEqual([
    'How to pay:',
    '- Raast ID: 03001234567',
    '- IBAN: PK36 SCBL 0000 0011 2345 6702 (Ali Traders, City Bank)',
    'Amount: PKR 1,234,567.50',
    'Reference: INV-7',
    'Please put the reference on your transfer so we can match it.',
  ]);
  // A null id drops its line, a blank bank name drops out of the brackets, and an empty reference
  // leaves no Reference line. The minus sign stays in front of the grouped digits.
  expect(payBlock({ ...settings, payment_raast_id: null, payment_bank_name: ' ' }, '-100000', 'PKR', '')).toBe(
    'How to pay:\n- IBAN: PK36 SCBL 0000 0011 2345 6702 (Ali Traders)\nAmount: PKR -100,000\n' +
      'Please put the reference on your transfer so we can match it.',
  );
});

// Details such as the bank name are not enough: without a valid id there is no block.
test('and nothing without a valid id', () => {
  expect(payBlock({ payment_raast_id: '123', payment_bank_name: 'City Bank' }, '100', 'PKR')).toBe('');
  expect(payBlock(null, '100', 'PKR')).toBe('');
});
