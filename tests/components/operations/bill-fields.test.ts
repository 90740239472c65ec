// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { billFields } from '../../../public/components/operations/bill-fields.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

test('a bill says the tax that its prices hold, and adds none to them', () => {
  const bill = billFields({
    currency: 'PKR',
    // Minor units: 116 000 stands for 1160.00, of which 160.00 is tax already in the prices.
    net: () => 116_000n,
    day: '2026-03-10',
    tax: '160.00',
    inside: (code) => (code === 'STD' ? 16_000n : 0n),
  });
  document.body.innerHTML = `<form>${bill.fields}</form>`;
  const form = document.querySelector('form') as HTMLFormElement;
  const tax = form.querySelector<HTMLInputElement>('[name="tax_amount"]') as HTMLInputElement;
  // The preview comes first, so that the form has taken in the typed tax before its terms are
  // read.
  const told = () => {
    bill.preview(form);
    const { tax_amount, expected_net } = bill.termsOf(new FormData(form));
    return [tax.value, tax_amount, expected_net];
  };
  expect(told()).toEqual(['160.00', '0.00', '1160.00']);
  expect(form.textContent).toContain('with PKR 160.00 of tax in it');
  // What is too much shows in the total, before the server refuses it.
  tax.value = '167';
  // What is sent as tax is the excess over the tax held in the prices: 167 − 160 = 7.00, which
  // raises the total from 1160 to 1167.
  expect(told()).toEqual(['167', '7.00', '1160.00']);
  expect(form.textContent).toContain('Total PKR 1,167.00, with PKR 167.00 of tax in it');
  tax.value = '0';
  // A typed 0 goes through as it is and doesn't become a negative amount.
  expect(told()).toEqual(['0', '0', '1160.00']);
});
