/*
 * Short sentences about money between the business and one person are read by personMovement, and
 * the result is flattened to kind, person, amount and method. Sentences that name no person, or
 * say more than such a movement can hold, must give null.
 */
import { expect, test } from 'vitest';
import { personMovement } from '../../../public/shared/instructions/person-movement.ts';

// The side on which the name stands decides: "kamrel paid" is a receipt, "paid kamrel" a payment,
// and "ko" and "se" do the same in Urdu. A cheque counts as bank, but "jazz cash" is not cash and
// leaves the method out. An old balance or an invoice may follow the amount; a purpose such as
// "for tea", or cash and bank together, may not.
test.each([
  ['kamrel paid 5000', 'receipt kamrel 5000'],
  ['kamrel paid me 5000', 'receipt kamrel 5000'],
  ['i paid kamrel 5000', 'payment kamrel 5000'],
  ['paid kamrel 5000', 'payment kamrel 5000'],
  ['paid 5000 to kamrel', 'payment kamrel 5000'],
  ['paid kamrel 5000 cash', 'payment kamrel 5000 cash'],
  ['kamrel ko bank se 5000 diye', 'payment kamrel 5000 bank'],
  ['kamrel ko 5000 naqd diye', 'payment kamrel 5000 cash'],
  ['kamrel se 5000 mil gaye', 'receipt kamrel 5000'],
  ['kamrel se 5000 wasool hue', 'receipt kamrel 5000'],
  ['kamrel ne 5000 bheje', 'receipt kamrel 5000'],
  ['kamrel ko 5000 de diye hain', 'payment kamrel 5000'],
  ['kamrel ko 5000 jazz cash kiye', 'payment kamrel 5000'],
  ['kamrel ko 5000 easypaisa se bheje', 'payment kamrel 5000'],
  ['کامرل کو 5000 جاز کیش کیے', 'payment کامرل 5000'],
  ['kamrel ko bank mein 5000 diye', 'payment kamrel 5000 bank'],
  ['kamrel ko 1,00,000 diye', 'payment kamrel 100000'],
  ['kamrel ko 100,000 diye', 'payment kamrel 100000'],
  ['mr kamrel paid 5000', 'receipt kamrel 5000'],
  ['supplier kamrel ko 5000 diye', 'payment kamrel 5000'],
  ['kamrel ki taraf se 5000 mil gaye', 'receipt kamrel 5000'],
  ['بلال سے 5000 مل گئے', 'receipt بلال 5000'],
  ['بلال کو 5000 ادا کیے', 'payment بلال 5000'],
  ['kamrel paid 5000 for old balance', 'receipt kamrel 5000'],
  ['kamrel paid 5000 by cheque against invoice 22', 'receipt kamrel 5000 bank'],
  ['ahmed se purane udhaar ke 5000 cash mile', 'receipt ahmed 5000 cash'],
  ['احمد نے پرانے ادھار کے 5000 دیے', 'receipt احمد 5000'],
  ['ahmed ko udhaar 5000 diye', 'payment ahmed 5000'],
  ['paid 5000 to kamrel from bank', 'payment kamrel 5000 bank'],
  ['kamrel sent 5000 back', 'receipt kamrel 5000'],
  ['insurance paid 5000 by cheque', null],
  ['shop sign paid 5000 from cash', null],
  ['paid bank charges 500', null],
  ['kamrel ko 5000 cash aur bank se diye', null],
  ['kamrel ko 5000 diye for tea', null],
  ['kamrel ko 5000 diye dukaan mein', null],
  ['we paid 5000', null],
  ['paid rent 5000', null],
  ['supplier payment 5000', null],
  ['بل کو 5000 دیے', null],
])('%s', (words, expected) => {
  const found = personMovement(words);
  const { kind, person, amount, method } = found ?? {};
  // A missing method is filtered out of the text. Where nothing is found the value itself is
  // compared, so it must be null, not undefined.
  expect(found && [kind, person, amount, method].filter(Boolean).join(' ')).toBe(expected);
});
