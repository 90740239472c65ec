import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { invoiceItem, savedLines } from '../../public/modules/invoicing/invoice-line.ts';
import {
  billDraftSourceBody,
  confirmBillCreated,
  confirmBillPayment,
  confirmBillPosted,
  confirmBillReversed,
  confirmBillUpdated,
  readBillDetail,
  readBillList,
} from '../../public/services/bill-values.ts';
import {
  confirmInvoicePayment,
  confirmInvoicePosted,
  confirmInvoiceReversed,
  invoiceDraftBody,
  readInvoiceDetail,
  readInvoiceList,
} from '../../public/services/invoice-values.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, proved } from './proved.ts';

const day = '2026-03-10';

test('an invoice is written, posted, paid and taken back as its screens prove it', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const item = {
    description: 'Repair',
    quantity: '1.5',
    unit_price: '100',
    discount_percent: '10',
    tax_percent: '17.5',
    account_id: idOf('4900'),
  };
  const body = { party_id, issue_date: day, due_date: '2026-04-09', notes: null, items: [item] };
  const { id } = await proved(owner, '/invoices', { id: randomUUID(), currency: 'PKR', ...body });
  const path = `/invoices/${id}`;
  const draft = readInvoiceDetail(await owner.get(path), id);
  expect([draft.status, draft.total, draft.revision]).toEqual(['draft', '158.63', 1]);
  expect(invoiceDraftBody(draft).items).toEqual([{ ...item, unit_price: '100.00' }]);
  const changed = { ...body, notes: 'Two visits', items: [item, item] };
  const invoice = readInvoiceDetail(await owner.put(path, { ...changed, revision: draft.revision }), id);
  expect(invoice.total).toBe('317.26');
  await expect(owner.put(path, { ...body, revision: draft.revision })).rejects.toMatchObject({ code: 'STALE_DRAFT' });
  expect(await balances(owner, '1100')).toEqual(['0']);

  const reviewed = (expected_revision: unknown) => ({ expected_revision });
  await expect(owner.post(`${path}/post`, reviewed(draft.revision))).rejects.toMatchObject({ code: 'STALE_DRAFT' });
  confirmInvoicePosted(await proved(owner, `${path}/post`, reviewed(invoice.revision)), invoice);
  expect(await balances(owner, '1100', '4900', '2100')).toEqual(['317.26', '-270.00', '-47.26']);
  const payment = {
    id: randomUUID(),
    payment_date: day,
    amount: '17.26',
    cash_account_id: idOf('1000'),
    reference: null,
  };
  const paid = await proved(owner, `${path}/payment`, payment);
  confirmInvoicePayment(paid, invoice, payment.id);
  expect(paid).toMatchObject({ status: 'partial', amount_due: '300.00' });
  // Whoever missed the answer to the posting asks again after the payment.
  confirmInvoicePosted(await owner.post(`${path}/post`, reviewed(invoice.revision)), invoice);
  expect(await owner.get(`${path}/payment/${payment.id}`)).toMatchObject({
    id: payment.id,
    document_id: id,
    document_number: invoice.invoice_number,
    cash_account_name: 'Cash in Hand',
    status: 'posted',
  });
  await expect(owner.get(`${path}/payment/${randomUUID()}`)).rejects.toMatchObject({ status: 404 });

  const reversal = { id: randomUUID() };
  await expect(owner.post(`${path}/reverse`, reversal)).rejects.toMatchObject({ code: 'DOCUMENT_PAID' });
  await proved(owner, `/payments/${payment.id}/reverse`, { id: randomUUID() });
  confirmInvoiceReversed(await proved(owner, `${path}/reverse`, reversal), invoice, reversal.id);
  expect(readInvoiceList(await owner.get('/invoices?status=void'))).toHaveLength(1);
  expect(await balances(owner, '1100', '4900', '2100', '1000')).toEqual(['0', '0', '0', '0']);
});

test('an offer whose prices hold the tax costs the same once somebody has changed its invoice', async ({ server }) => {
  const owner = await server.signUp();
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const line = { description: 'Shelves', quantity: '1', unit_price: '118', tax_percent: '18', price_mode: 'inclusive' };
  const offer = await owner.post('/quotations', { id: randomUUID(), party_id, lines: [line] });
  for (const status of ['sent', 'accepted']) await owner.post(`/quotations/${offer.id}/status`, { status });
  const { invoice_id: id } = await owner.post(`/quotations/${offer.id}/convert`);
  const draft = readInvoiceDetail(await owner.get(`/invoices/${id}`), id);
  // As the form writes it.
  const items = savedLines(draft).map((one) => invoiceItem(one, 'PKR', draft.date));
  const terms = { ...invoiceDraftBody(draft), notes: 'By the door', items };
  const changed = readInvoiceDetail(await owner.put(`/invoices/${id}`, { ...terms, revision: draft.revision }), id);
  expect([draft.total, changed.total]).toEqual(['118.00', '118.00']);
  expect(invoiceDraftBody(changed)).toEqual(terms);
});

test('a bill is written, posted, paid and taken back as its screens prove it', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const { id: party_id } = await owner.post('/suppliers', { name: 'Landlord' });
  const item = {
    description: 'Rent',
    quantity: '1',
    unit_price: '117',
    discount_percent: '0',
    tax_percent: '17',
    tax_code: 'STDP',
    price_mode: 'inclusive' as const,
    account_id: idOf('6000'),
  };
  const body = { party_id, issue_date: day, due_date: '', po_reference: '', items: [item] };
  // The stock would be worth more, and hold nothing more.
  const goods = [{ ...item, account_id: idOf('1200') }];
  await expect(owner.post('/bills', { ...body, items: goods })).rejects.toMatchObject({ code: 'BAD_LINE_ACCOUNT' });
  const id = randomUUID();
  confirmBillCreated(await proved(owner, '/bills', { id, currency: 'PKR', ...body }), id, 'PKR', day, 11_700n);
  const path = `/bills/${id}`;
  const draft = readBillDetail(await owner.get(path), id);
  const saved = await owner.put(path, { ...billDraftSourceBody(draft), revision: String(draft.revision) });
  const bill = confirmBillUpdated(saved, draft, body, 11_700n);

  confirmBillPosted(await proved(owner, `${path}/post`, {}), bill);
  expect(await balances(owner, '6000', '1300', '2000')).toEqual(['100.00', '17.00', '-117.00']);
  const payment = {
    id: randomUUID(),
    payment_date: day,
    amount: '117',
    cash_account_id: idOf('1010'),
    reference: null,
  };
  confirmBillPayment(await proved(owner, `${path}/payment`, payment), bill, payment.id);
  confirmBillPosted(await owner.post(`${path}/post`, {}), bill);
  expect(readBillList(await owner.get('/bills'))).toMatchObject([{ status: 'paid', amount_due: '0.00' }]);
  await owner.post(`/payments/${payment.id}/reverse`, {});
  const reversal = { id: randomUUID() };
  confirmBillReversed(await proved(owner, `${path}/reverse`, reversal), bill, reversal.id);
});

test('money that names no document settles invoices and bills too, once nothing older is left', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  for (const [path, party, code, direction] of [
    ['/invoices', '/customers', '4900', 'receipt'],
    ['/bills', '/suppliers', '6000', 'disbursement'],
  ] as const) {
    const { id: party_id } = await owner.post(party, { name: 'Ayesha' });
    const write = async (issue_date: string) => {
      const items = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id: idOf(code) }];
      const { id } = await owner.post(path, { party_id, issue_date, items });
      return owner.post(`${path}/${id}/post`);
    };
    const [later, earlier] = [await write(day), await write('2026-03-01')];
    const due = async () => {
      const documents = await Promise.all([earlier, later].map(({ id }) => owner.get(`${path}/${id}`)));
      return documents.map(({ status, amount_due }) => `${status} ${amount_due}`);
    };
    const unpaid = `${later.status} 100.00`;
    await owner.post('/payments', { party_id, direction, amount: '5', allocation_policy: 'on_account' });
    expect(await due()).toEqual([unpaid, unpaid]);
    const { id } = await owner.post('/payments', { party_id, direction, amount: '130' });
    expect(await due()).toEqual(['paid 0.00', 'partial 70.00']);
    await owner.post(`/payments/${id}/reverse`, {});
    expect(await due()).toEqual([unpaid, unpaid]);
  }
  // Without a day of its own an invoice is due at once.
  expect(readInvoiceList(await owner.get('/invoices'))).toMatchObject(
    [{ due_date: '2026-03-01' }, { due_date: day }].reverse(),
  );
});

test('money that names no document pays the oldest one first, be it an invoice or a sale', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, buyer } = await openShop(owner);
  const { id: account_id } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900');
  const items = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id }];
  const { id } = await owner.post('/invoices', { party_id: buyer, issue_date: '2026-03-01', items });
  await owner.post(`/invoices/${id}/post`);
  const sold = sale('1');
  await till.do(['sale', sold]);
  await owner.post('/payments', { party_id: buyer, amount: '120' });
  expect(await owner.get(`/invoices/${id}`)).toMatchObject({ status: 'paid' });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ balance: '130.00' });
});
