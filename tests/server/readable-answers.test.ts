import { expect } from 'vitest';
import {
  isProductTaxClass,
  isServiceRow,
  isTaxLocation,
  isTaxRule,
} from '../../packages/accounting-core/offline-sales-context.ts';
import { cachedPurchaseTaxRule, cachePurchaseTaxRules } from '../../packages/database/offline/purchase-tax-rules.ts';
import { linkableLedgerAccounts, readBanks, readRegister } from '../../public/services/bank-account-contract.ts';
import { inventoryAmount, movementQuantity } from '../../public/services/inventory-values.ts';
import { readJournalDetail, readJournalList } from '../../public/services/journal-values.ts';
import { locationFieldRows } from '../../public/services/location-field.ts';
import { readParties, readPartyStatement } from '../../public/services/party-contract.ts';
import { savedSaleCustomer } from '../../public/services/sale-customer.ts';
import { openBook } from '../database/book.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { test } from './harness.ts';

installPageMoney('PKR');

/** Every route whose answer a page reads as figures, with the reader that the page uses. */
test('the pages can read what the server answers', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const heads = linkableLedgerAccounts(await owner.get('/accounts'), []);
  expect(heads.map(({ name }) => name)).not.toEqual([]);

  const [cash, other] = heads;
  const lines = [
    { account_id: cash?.id, debit: '10.50' },
    { account_id: other?.id, credit: '10.5' },
  ];
  const { id } = await owner.post('/journal', { reference: 'J-1', lines });
  expect(readJournalList(await owner.get('/journal'))).toMatchObject([{ id, total: '10.50' }]);
  expect(readJournalDetail(await owner.get(`/journal/${id}`), id, 'PKR')).toMatchObject({ debit: '10.50' });
});

test('the pages can read the records that documents name', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR', country_code: 'PK', registration_status: 'not_registered' });
  await owner.post('/modules/enable', { modules: ['services'] });

  const { id: buyer } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '12.5' });
  expect(readParties(await owner.get('/customers'), 'PKR')).toMatchObject([{ id: buyer, balance: '12.50' }]);
  expect(readPartyStatement(await owner.get(`/customers/${buyer}/history`), buyer, 'PKR').rows).toHaveLength(1);
  expect(await savedSaleCustomer({ customer_id: buyer }, owner)).toMatchObject({ customer_name: 'Ayesha' });

  await owner.post('/products', { name: 'Rice', purchase_price: '5', selling_price: '7', opening_qty: '2.5' });
  const [rice] = await owner.get('/products');
  expect(isProductTaxClass(rice)).toBe(true);
  expect([inventoryAmount(rice.selling_price, 'PKR'), movementQuantity(rice.stock_qty)]).toEqual(['7.00', '2.5']);
  expect(locationFieldRows('place', 'Place', await owner.get('/locations'))).toBe('');

  await owner.post('/services', { name: 'Delivery', pricing_model: 'quote' });
  expect((await owner.get('/services')).every(isServiceRow)).toBe(true);

  const rates = await owner.get('/tax/rates');
  expect([rates.length, rates.every(isTaxRule)]).toEqual([2, true]);
  expect((await owner.get('/tax/location')).history.every(isTaxLocation)).toBe(true);
  const book = openBook();
  cachePurchaseTaxRules(book, await owner.get('/tax/codes'), rates);
  expect(cachedPurchaseTaxRule(book, 'STDP', '2026-03-10')).toMatchObject({ rate_ppm: 0, recoverable: 1 });

  const [cash] = await owner.get('/payment-sources');
  await owner.post('/bank-accounts', { account_id: cash.id, name: 'Till', institution: '' });
  const [till] = readBanks(await owner.get('/bank-accounts'));
  if (!till) throw new Error('The till is missing');
  expect(readRegister(await owner.get(`/bank-accounts/${till.id}/register`), till)).toMatchObject({ closing: '0.00' });
});
