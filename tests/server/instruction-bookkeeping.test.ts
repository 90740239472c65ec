/*
 * Checks that typed instructions find records already in the books, and that period, opening-stock
 * and prepayment instructions become ready drafts. Each test signs up an owner, creates records
 * through the API, then sends a text through a local `prepared` helper: the text is first read
 * into a command, and that command is prepared into a review whose status and draft are compared.
 * Order matters in the first test, since its last steps reverse records that earlier expectations
 * still have to find.
 */
import { expect } from 'vitest';
import { receiptNote } from '../../public/shared/receipt-number.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, test } from './harness.ts';

test('what was posted is found by its number, and taken back as a whole', async ({ server }) => {
  const owner = await server.signUp();
  const shop = await openFullShop(owner);
  const { id: charge } = await owner.post('/cashbook/transaction', {
    type: 'charge',
    bank_account_id: shop['/bank-accounts'],
    amount: '5',
    memo: 'Fee',
  });
  // Empty `selections` mean that nobody has chosen anything, so a `ready` answer shows that the
  // text alone was enough.
  const prepared = async (text: string, selections: object = {}): Promise<Answer> => {
    const { command } = await owner.post('/ai-entry/commands', { text });
    return owner.post('/ai-entry/commands/prepare', { command, selections });
  };
  // Read before the two sales below are posted, so that the first row is one of the shop's own.
  const [sale] = await owner.get('/sales?status=posted');
  const items = [{ product_id: shop['/products'], qty: '1', unit_price: '9' }];
  const { id: atSecondTill } = await owner.post('/sales', { notes: receiptNote('INVB-1043'), items });
  // But for its zeros, the number on a receipt is that of a sale which the server has numbered.
  const { id: atFirstTill } = await owner.post('/sales', {
    notes: receiptNote(sale.invoice_no.replace(/-0+/, '-')),
    items,
  });
  // Dropping the zeros turns a number such as INV-000001 into INV-1. The first two texts therefore
  // differ in zeros only, yet have to find two different sales.
  const cases = [
    [`reverse sale ${sale.invoice_no}`, sale.id, {}],
    [`reverse sale ${sale.invoice_no.replace(/-0+/, '-')}`, atFirstTill, {}],
    ['reverse sale INVB-1043', atSecondTill, {}],
    ['reverse sale invoice 1043', atSecondTill, {}],
    ['reverse stock adjustment ADJ-000001', shop['/stock-adjustments'], { source_kind: 'adjustment' }],
    ['reverse stock transfer TRF-000001', shop['/stock-transfers'], { source_kind: 'transfer' }],
    ['correct journal J-1', shop['/journal'], { action: 'correct' }],
  ] as const;
  for (const [text, source_id, terms] of cases) {
    expect(await prepared(text), text).toMatchObject({ status: 'ready', draft: { source_id, ...terms } });
  }
  // The digits are those of INVB-1043, but a prefix that is written out has to fit. `?? null` lets
  // a draft that is absent and one that is null pass alike.
  expect((await prepared('reverse sale INV-1043')).draft ?? null, 'of another till').toBeNull();
  const asked = await prepared('reverse bank deposit');
  expect(asked).toMatchObject({ status: 'needs_clarification', requirements: ['Choose the bank movement.'] });
  expect(await prepared('reverse bank deposit', { entity: charge })).toMatchObject({
    status: 'ready',
    draft: { source_id: charge },
    workflow: { adapter: 'bankreverse' },
  });
  // Only now may the charge be reversed: the expectation above needs it as something that can
  // still be taken back, and the one below needs it gone from the candidates.
  await owner.post(`/cashbook/${charge}/reverse`, {});
  const ids = (await prepared('reverse bank deposit')).entities[0].candidates.map(({ id }: Answer) => id);
  expect(ids).not.toContain(charge);
  // Goods that were taken back are moved again by a new transfer.
  await owner.post(`/stock-transfers/${shop['/stock-transfers']}/reverse`, {});
  // The reversal just posted is itself a transfer, expected under the next number, and is not
  // offered for reversal in its turn.
  expect((await prepared('reverse stock transfer TRF-000002')).draft ?? null).toBeNull();
});

test('a period, the first stock and what was paid ahead are prepared for their reviews', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const rice = await owner.post('/products', { name: 'Rice' });
  const { id: ahead } = await owner.post('/accounts', { code: '1400', name: 'Prepaid rent', type: 'Asset' });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`);
  const months: Answer[] = await owner.get('/fiscal-periods');
  // Found by kind and name, because the list also holds the year that the months were made from.
  const march = months.find(({ kind, name }) => kind === 'month' && /mar/i.test(name));
  const prepared = async (text: string): Promise<Answer> => {
    const { command } = await owner.post('/ai-entry/commands', { text });
    return owner.post('/ai-entry/commands/prepare', { command, selections: {} });
  };
  expect(await prepared('close march 2026')).toMatchObject({
    status: 'ready',
    draft: { action: 'close', period_id: march?.id },
  });
  // No period is named, so it is asked for rather than guessed.
  expect(await prepared('lock the books')).toMatchObject({ requirements: ['Choose the period.'] });
  expect(await prepared('opening stock 20 rice at 60')).toMatchObject({
    status: 'ready',
    draft: { items: [{ product_id: rice.id, qty: '20', unit_cost: '60' }] },
  });
  const bank = await owner.post('/bank-accounts', { code: '1011', name: 'Meezan' });
  expect(await prepared('reconcile bank')).toMatchObject({ status: 'ready', draft: { bank_account_id: bank.id } });
  // The amount is that of each month, in hundredths: 1,000 becomes 100000, and 12 months become 12
  // runs.
  expect(await prepared('recognize 1,000 prepaid rent monthly for 12 months')).toMatchObject({
    status: 'ready',
    draft: { recognition: true, amount_minor: '100000', max_runs: 12, frequency: 'Monthly', credit_account_id: ahead },
  });
  // Without "monthly", 12000 could be the whole or each part. This is refused with an error, not
  // answered with a review that asks.
  await expect(prepared('recognize 12000 prepaid rent for 12 months')).rejects.toThrow('how much it is each time');
});
