// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { showFormalPaymentReceipt } from '../../../public/services/papers/formal-payment-receipt.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

/**
 * What the person entered. The saved payment has to agree with it before there is a receipt.
 */
const body = { id: 'p1', payment_date: '2026-03-10', amount: '100', cash_account_id: 'till', reference: null };
const settings = async () => ({});
/**
 * The payment as it was saved. Its amount is 100.00 where 100 was entered, which is the same value
 * and must not count as a difference.
 */
const receipt = {
  ...body,
  status: 'posted',
  posted_entry_id: 'e1',
  cash_account_name: 'Till',
  amount: '100.00',
  currency: 'PKR',
  document_number: 'INV/7',
  party_name: '<b>Ayesha & Sons',
};

// Another id, amount or account means a different payment; a status other than posted, or no
// entry, means that it isn't in the books yet.
test.each([
  { id: 'p2' },
  { status: 'pending_approval' },
  { reference: '' },
  { amount: '100.01' },
  { posted_entry_id: null },
  { cash_account_id: 'bank' },
])('a payment that was saved with %j has no receipt', (change) => {
  document.body.innerHTML = '<div id="overlay-root"></div>';
  const show = () => showFormalPaymentReceipt({ ...receipt, ...change }, body, settings);
  // It throws at once, before the settings are waited for, so no overlay is opened.
  expect(show).toThrow('It isn’t known whether this payment was saved. Look for it before you enter another');
  expect(document.querySelector('.overlay')).toBeNull();
});

test('the receipt can be kept as text', async () => {
  document.body.innerHTML = '<div id="overlay-root"></div>';
  const files: Blob[] = [];
  // Keeps each file for the test to read. push returns the new length, so the first address is
  // blob:1.
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${files.push(file as Blob)}`);
  showFormalPaymentReceipt(receipt, body, settings);
  // The name appears with its <b> as text, so it was not taken for markup.
  expect(document.querySelector('dl')?.textContent).toContain('<b>Ayesha & Sons');
  document.querySelector<HTMLElement>('[data-download]')?.click();
  // The file isn't there right after the click, so the test waits for it.
  await vi.waitFor(() => expect(files).toHaveLength(1));
  expect(await files[0]?.text()).toBe(
    [
      'Payment receipt',
      'Document: INV/7',
      'Party: <b>Ayesha & Sons',
      'Amount: PKR 100.00',
      'Date: 10 Mar 2026',
      'Source / received into: Till',
      'Reference: None supplied',
      'Receipt ID: p1',
    ].join('\n'),
  );
  // Another business may be on the screen by now.
  window.dispatchEvent(new Event('zarlen:tenant-reset'));
  document.querySelector<HTMLElement>('[data-download]')?.click();
  // The count is still 1, so the receipt of the former business gave no second file.
  expect(files).toHaveLength(1);
});
