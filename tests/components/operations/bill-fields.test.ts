// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { billFields } from '../../../public/components/operations/bill-fields.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

test('a bill says the tax that its prices hold, and adds none to them', () => {
  let net = 116_000n;
  const bill = billFields({
    currency: 'PKR',
    net: () => net,
    day: '2026-03-10',
    inside: (code) => (code === 'STD' ? (net * 16n) / 116n : 0n),
  });
  document.body.innerHTML = `<form>${bill.fields}</form>`;
  const form = document.querySelector('form') as HTMLFormElement;
  const tax = form.querySelector<HTMLInputElement>('[name="tax_amount"]') as HTMLInputElement;
  const told = () => {
    bill.preview(form);
    const { tax_amount, expected_net } = bill.termsOf(new FormData(form));
    return [tax.value, tax_amount, expected_net];
  };
  expect(told()).toEqual(['160.00', '0', '1160.00']);
  expect(form.textContent).toContain('with PKR 160.00 of tax in it');
  // Less is billed: the tax follows, as nobody has typed it.
  net = 58_000n;
  expect(told()).toEqual(['80.00', '0', '580.00']);
  tax.value = '7';
  expect(told()).toEqual(['7', '7', '580.00']);
});
