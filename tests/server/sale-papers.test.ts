/*
 * Takes sales and an invoice from the server and turns them into the papers a customer gets, to
 * see that both sides agree on the fields they share. The first test goes all the way to a PDF and
 * compares the texts drawn on it. The second stops at the document built from the saved record and
 * compares its tax rows, line names and buyer's details. Papers are built from what the server
 * answers after saving, not from what was sent.
 */
import { randomUUID } from 'node:crypto';
import { PDFDocument } from 'pdf-lib';
import { expect } from 'vitest';
import { saleDocument } from '../../public/services/papers/sale-document.ts';
import { renderSalePdf } from '../../public/services/papers/sale-pdf.ts';
import { tradePaper } from '../../public/services/papers/trade-document.ts';
import { savedSaleCustomer } from '../../public/services/sale-customer.ts';
import { unicodeFont, watchText } from '../services/papers/pdf-fixture.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { openUKShop } from './uk-shop.ts';

installPageMoney('PKR');

test('a saved sale is printed as it was posted, and marked once it is taken back', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice, buyer } = await openShop(owner);
  const { id } = await owner.post('/sales', {
    id: randomUUID(),
    currency: 'PKR',
    customer_id: buyer,
    sale_date: '2026-03-10',
    items: [{ product_id: rice, qty: '2.5', rate: '150' }],
    discount: '10',
    tax_rate_ppm: 0,
    tax_code: 'STD',
    payment_method: 'cash',
    amount_received: '100',
    payment_id: randomUUID(),
  });
  const settings = await owner.get('/settings');
  // Texts gather in this one list for as long as the test runs, so each print has to empty it.
  const drawn = watchText();
  const print = async (action: 'print' | 'export') => {
    const document = saleDocument(await owner.get(`/sales/${id}/${action}`), settings, 'invoice');
    // Loading the result again makes the test fail if the bytes are no readable PDF.
    await PDFDocument.load(await renderSalePdf(document, undefined, { unicodeFont }));
    // Taking everything out leaves the next print with its own texts, or those of the first
    // invoice would still be found after the reversal.
    return drawn.splice(0).map(({ text }) => text);
  };

  // 2.5 at 150 is 375, less 10 is 365, and the 100 received leaves 265.
  const texts = ['INVOICE', 'Corner shop', 'Ayesha Traders', 'Rice', '2.5', '150.00', 'PKR 365.00', '-10.00', '265.00'];
  expect(await print('print')).toEqual(expect.arrayContaining(texts));
  await owner.post(`/sales/${id}/reverse`, { reason: 'Wrong customer', with_payments: true });
  const takenBack = await print('export');
  expect(takenBack).toContain('VOID INVOICE');
  expect(takenBack, 'nobody owes it').not.toContain('Balance due');
});

test('an invoice says at which rates its tax is, and who the buyer is for the tax office', async ({ server }) => {
  const { owner, tea, salt, customer } = await openUKShop(server);
  // The change has to name the revision it is based on, so the profile is read first.
  const { revision } = await owner.get(`/customers/${customer}/profile`);
  const contact = { address: '1 High Street\nLeeds', tax_number: 'GB 123' };
  await owner.put(`/customers/${customer}`, { name: 'Ann', ...contact, expected_revision: revision });
  const settings = await owner.get('/settings');
  const invoiceOf = async (items: object[]) => {
    const { id } = await owner.post('/sales', { customer_id: customer, items });
    const sale = await savedSaleCustomer(await owner.get(`/sales/${id}/print`), owner);
    const { taxes, lines, partyLines } = saleDocument(sale, settings, 'invoice');
    return { taxes, names: lines.map(({ name }) => name), partyLines };
  };
  const [taxed, zero] = [
    { product_id: tea, qty: '3', unit_price: '9.99', tax_code: 'STD', tax_rate_ppm: 200_000 },
    { product_id: salt, qty: '1', unit_price: '5', tax_code: 'ZERO', tax_rate_ppm: 0 },
  ];
  // Three at 9.99 are 29.97, and 20% of that is 5.994, rounded to 5.99.
  const taxes = [{ percent: '20', amount: '5.99' }];
  const partyLines = ['1 High Street', 'Leeds', 'Tax number GB 123'];
  expect(await invoiceOf([taxed])).toEqual({ taxes, names: ['Tea'], partyLines });
  // With two rates on one invoice each name carries its own, set between Unicode direction
  // isolates so that the percentage keeps its order in right-to-left text. The zero rate adds no
  // tax row.
  expect(await invoiceOf([taxed, zero])).toEqual({
    taxes,
    names: ['Tea · \u206620%\u2069', 'Salt · \u20660%\u2069'],
    partyLines,
  });

  // So does a formal invoice.
  const { id: account_id } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4000');
  const work = {
    description: 'Advice',
    quantity: '1',
    unit_price: '100',
    tax_percent: '20',
    tax_code: 'STD',
    account_id,
  };
  const { id } = await owner.post('/invoices', { party_id: customer, issue_date: '2026-03-10', items: [work] });
  const terms = { kind: 'invoice', id, partyId: customer, party: 'Ann', currency: 'GBP' } as const;
  // The same buyer lines are expected as on the sale. The totals must be exactly these two rows,
  // because a matched array has to have the same length.
  const { content } = tradePaper(await owner.get(`/invoices/${id}`), terms);
  expect(content).toMatchObject({
    partyLines,
    totals: [
      ['Tax 20%', '20.00'],
      ['Total', '120.00'],
    ],
  });
});
