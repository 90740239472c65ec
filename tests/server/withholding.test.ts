/*
 * Runs payments to suppliers with tax kept back through the server's API and checks what they
 * leave in the accounts, on the bills, in the certificates and in the monthly tax report. Each
 * test signs up a fresh business through buyer, adds reviewed rules with addRule, and then pays,
 * corrects, applies or reverses. The amount of a payment is what leaves the bank; with the
 * withheld tax it makes the gross, which is what settles bills. Amounts are strings in rupees,
 * except in fields ending in _minor, which count hundredths. Steps within a test build on each
 * other's balances, so their order matters.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type TestServer, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';
import { addRule, FILER } from './withholding-rules.ts';

/**
 * The expected balances below come in this order: money at the bank, what is owed to suppliers,
 * what suppliers hold in advance, and tax kept back but still owed. Debits are positive and
 * credits negative.
 */
const MONEY = ['1010', '2000', '1160', '2160'];

/** A business with a supplier, and a way to buy from them and to pay them. */
async function buyer(server: TestServer) {
  const owner = await server.signUp({ country_code: 'PK' });
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  const { id: supplier } = await owner.post('/suppliers', { name: 'Bilal Textiles', address: 'Lahore' });
  return {
    owner,
    supplier,
    async bill(unit_price: string): Promise<string> {
      // One line of quantity 1 makes unit_price the total of the bill.
      const items = [{ description: 'Cloth', quantity: '1', unit_price, account_id: idOf('6000') }];
      const { id } = await owner.post('/bills', { party_id: supplier, issue_date: '2026-03-01', items });
      await owner.post(`/bills/${id}/post`, {});
      return id;
    },
    // The terms are spread after the defaults, so a test can replace the party or the date.
    // Without a second argument the payment has no withholding key at all. Each call draws new
    // ids: to send the same payment again, keep the object that was returned.
    payment: (terms: object, withheld?: object) => ({
      ...{
        id: randomUUID(),
        currency: 'PKR',
        party_id: supplier,
        direction: 'disbursement',
        payment_date: '2026-03-04',
      },
      cash_account_id: idOf('1010'),
      payment_method: 'bank',
      allocation_policy: 'on_account',
      ...terms,
      ...(withheld && {
        withholding: { id: randomUUID(), filer_status: 'filer', tax_number: '1234567-8', ...withheld },
      }),
    }),
  };
}

test('a supplier gets the net, their bills are settled in full, and the tax office is owed the rest', async ({
  server,
}) => {
  const { owner, bill, payment } = await buyer(server);
  const rule_id = await addRule(owner);
  // Allocations are gross amounts: together 160,000.10, which is more than the money that is paid.
  const allocations = [
    { kind: 'bill', document_id: await bill('100000'), amount: '100000' },
    { kind: 'bill', document_id: await bill('60000.10'), amount: '60000.10' },
  ];
  // 5.5 % of 160,000.10 is 8,800.0055.
  const terms = { amount: '151200.09', allocation_policy: 'selected', allocations };
  // The tax rounds to 8,800.01, and 160,000.10 less that is the 151,200.09 above.
  const sent = payment(terms, { rule_id, amount: '8800.01' });
  expect(await proved(owner, '/payments', sent)).toMatchObject({ amount: '151200.09', status: 'posted' });
  // The same payment id with another tax number is a conflict and no repeat: the withholding
  // belongs to what the id stands for.
  const other = { ...sent, withholding: { ...sent.withholding, tax_number: '7' } };
  await expect(owner.post('/payments', other)).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
  // Payables are back at zero because the net and the tax together make up both bills.
  expect(await balances(owner, ...MONEY)).toEqual(['-151200.09', '0', '0', '-8800.01']);
  expect((await owner.get('/bills')).map(({ status }: Answer) => status)).toEqual(['paid', 'paid']);
  await expectAgreement(owner);

  const { withheld, reconciled } = await owner.get('/reports/tax?month=2026-03');
  expect(reconciled).toBe(true);
  expect(withheld).toMatchObject({
    owed: '8800.01',
    certificates: [
      {
        number: 'WHT-000001',
        status: 'posted',
        payment_date: '2026-03-04',
        section: '153(1)(a)',
        gross: '160000.10',
        tax: '8800.01',
        rate_ppm: '55000',
        supplier: { name: 'Bilal Textiles', address: 'Lahore', tax_number: '1234567-8' },
      },
    ],
  });
  // Only the money that left the bank is cash.
  expect(await owner.get('/reports/cash-flow?month=2026-03')).toMatchObject({
    reconciled: true,
    net_change: '-151200.09',
    operating: { outflow: '151200.09' },
  });

  // A payment that is taken back takes the tax with it.
  await owner.post(`/payments/${sent.id}/reverse`, {});
  // The bank and the tax are as before the payment, and both bills are owed in full again.
  expect(await balances(owner, ...MONEY)).toEqual(['0', '-160000.10', '0', '0']);
  expect((await owner.get('/bills')).map(({ amount_due }: Answer) => amount_due).sort()).toEqual([
    '100000.00',
    '60000.10',
  ]);
  expect((await owner.get(`/payments/${sent.id}/withholding`)).certificates).toMatchObject([{ status: 'void' }]);
});

test('each payment goes by the rule of its own day, from its threshold on', async ({ server }) => {
  const { owner, payment } = await buyer(server);
  const old = await addRule(owner);
  const pay = (payment_date: string, amount: string, withheld: object) =>
    owner.post('/payments', payment({ payment_date, amount }, withheld));
  // valid_to is the first day on which the rule no longer holds. A close on 4 March would leave
  // out that day's payment and is refused; one on 5 March lets the next rule start that same day,
  // without a gap.
  const end = (valid_to: string) => owner.post(`/tax/withholding-rules/${old}/close`, { valid_to });
  // 5.5 % of 75,000 is 4,125. Below the threshold of 75,000 nothing is kept back.
  await pay('2026-03-04', '70875', { rule_id: old, amount: '4125' });
  // 70,874.99 and 4,125 come to 74,999.99, one hundredth short of the threshold, so the server
  // expects a tax of 0.00 and says so.
  await expect(pay('2026-03-04', '70874.99', { rule_id: old, amount: '4125' })).rejects.toMatchObject({
    code: 'WITHHOLDING_CHANGED',
    message: expect.stringContaining('PKR 0.00'),
  });

  await expect(end('2026-03-04')).rejects.toMatchObject({ code: 'WITHHOLDING_RULE_IN_USE' });
  expect(await end('2026-03-05')).toMatchObject({ valid_to: '2026-03-05' });
  const next = await addRule(owner, { valid_from: '2026-03-05', rate_percent: '4' });
  // Here and in the next attempt the sums are right for the rule, 5.5 % and 4 % of 100,000, so
  // that the day alone is at fault.
  await expect(pay('2026-03-05', '94500', { rule_id: old, amount: '5500' })).rejects.toMatchObject({
    code: 'WITHHOLDING_RULE_NOT_IN_FORCE',
  });
  await expect(pay('2026-03-04', '96000', { rule_id: next, amount: '4000' })).rejects.toMatchObject({
    code: 'WITHHOLDING_RULE_NOT_IN_FORCE',
  });
  await pay('2026-03-05', '96000', { rule_id: next, amount: '4000' });
  // The rule is in force and the amount fits it; just the filer status differs from the rule's.
  const other = { rule_id: next, amount: '4000', filer_status: 'non_filer' };
  await expect(pay('2026-03-05', '96000', other)).rejects.toMatchObject({ status: 422 });
  // On account: the supplier owes goods, or it back. 70,875 + 96,000 left the bank; 4,125 + 4,000 are owed for them.
  expect(await balances(owner, ...MONEY)).toEqual(['-166875.00', '175000.00', '0', '-8125.00']);

  // No one pays by a rule that nobody has checked.
  const { id: rule_id } = await owner.post('/tax/withholding-rules', { ...FILER, section: '153(1)(b)' });
  // Again 5.5 % of 100,000 on a day that the rule covers: what it lacks is the review that addRule
  // would have posted.
  await expect(pay('2026-03-05', '94500', { rule_id, amount: '5500' })).rejects.toMatchObject({
    code: 'WITHHOLDING_RULE_UNREVIEWED',
  });
  const [{ revision }] = (await owner.get('/tax/location')).history;
  const there = { country_code: 'AE', subdivision: '', registration_status: 'registered', reason: 'Moved', revision };
  await expect(owner.post('/tax/location', { ...there, effective_from: '2026-03-05' })).rejects.toMatchObject({
    code: 'TAX_LOCATION_PERIOD',
  });
});

test('a corrected certificate names the earlier one, which stays as it was issued', async ({ server }) => {
  const { owner, supplier, bill, payment } = await buyer(server);
  const [filer, nonFiler] = [
    await addRule(owner),
    await addRule(owner, { filer_status: 'non_filer', rate_percent: '11' }),
  ];
  const billId = await bill('100000');
  // The bill's own payment route is sent neither party nor allocations, as the bill in the path
  // stands for both. Hence these fields are picked one by one.
  const { id, payment_date, cash_account_id, withholding } = payment({}, { rule_id: filer, amount: '5500' });
  const sent = { id, payment_date, amount: '94500', cash_account_id, withholding };
  await proved(owner, `/bills/${billId}/payment`, sent);
  expect(await owner.get('/bills')).toMatchObject([{ status: 'paid' }]);
  const path = `/payments/${sent.id}/withholding`;
  const [issued] = (await owner.get(path)).certificates;
  // Renamed between the two certificates, to show that the old one keeps the former name and the
  // new one takes the current.
  await owner.put(`/suppliers/${supplier}`, { name: 'Bilal & Sons' });

  // They were no filer: 11,000 were due, so they were paid 5,500 too much.
  const correction = {
    id: randomUUID(),
    corrects: issued.id,
    rule_id: nonFiler,
    filer_status: 'non_filer',
    tax_number: '9',
    reason: 'No filer',
  };
  const { certificates } = await proved(owner, `${path}/correct`, correction);
  // The list starts with the newest certificate, the one that holds. Spreading issued into the
  // second entry shows that what was issued is kept, apart from its status and the number of its
  // successor.
  expect(certificates).toMatchObject([
    {
      status: 'posted',
      tax: '11000.00',
      gross: '100000.00',
      supplier: { name: 'Bilal & Sons', tax_number: '9' },
      corrects: { id: issued.id, number: issued.number },
      reason: 'No filer',
      payment_date: '2026-03-04',
    },
    { ...issued, status: 'corrected', corrected_by: 'WHT-000002' },
  ]);
  // 94,500 paid and 11,000 of tax come to 105,500 for a bill of 100,000. The 5,500 over it stand
  // as a debit on payables, and the bill remains paid.
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '5500.00', '0', '-11000.00']);
  expect(await owner.get('/bills')).toMatchObject([{ status: 'paid' }]);

  // Back to the first rule, by somebody who saw the certificate that holds: nothing is lost on the way.
  const back = { ...correction, id: randomUUID(), rule_id: filer, filer_status: 'filer' };
  await expect(owner.post(`${path}/correct`, back)).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  await owner.post(`${path}/correct`, { ...back, corrects: certificates[0].id });
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '0', '0', '-5500.00']);
  expect(await owner.get('/bills')).toMatchObject([{ status: 'paid' }]);
  const corrected = (await owner.get(path)).certificates;
  expect(corrected).toHaveLength(3);
  await expectAgreement(owner);

  // A later month's correction is posted there; both months say so, and the payment stays in its own.
  server.pass({ days: 25 });
  const later = await server.signIn(owner);
  await later.post(`${path}/correct`, { ...correction, id: randomUUID(), corrects: corrected[0].id });
  const withheldIn = async (month: string) => (await later.get(`/reports/tax?month=${month}`)).withheld;
  // March lists the certificate at its full 11,000 and takes off the 5,500 that were posted in
  // April.
  expect(await withheldIn('2026-03')).toMatchObject({
    withheld: '11000.00',
    corrections: '-5500.00',
    owed: '5500.00',
    certificates: [{ number: 'WHT-000004' }],
  });
  // April has no payment of its own, just the correction. What is owed there includes what March
  // left open: 5,500 + 5,500.
  expect(await withheldIn('2026-04')).toEqual({
    withheld: '0.00',
    corrections: '5500.00',
    owed: '11000.00',
    certificates: [],
  });
});

test('an advance settles bills together with the tax that was kept back of it, to the last rupee', async ({
  server,
}) => {
  const { owner, bill, payment } = await buyer(server);
  const rule_id = await addRule(owner);
  const sent = payment({ amount: '94500', accounting_treatment: 'advance' }, { rule_id, amount: '5500' });
  await owner.post('/payments', sent);
  // The advance stands at its gross, 94,500 + 5,500, and not at what the supplier received.
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '0', '100000.00', '-5500.00']);
  const available = async () => {
    const { available_minor, withheld_minor } = await owner.get(`/payments/${sent.id}/advance`);
    return [available_minor, withheld_minor];
  };
  const apply = async (document_id: string, amount: string) => {
    const part = { id: randomUUID(), kind: 'bill', document_id, amount };
    await proved(owner, `/payments/${sent.id}/apply-advance`, part);
    return part;
  };
  const [first, second] = [await bill('96000.01'), await bill('30000')];
  expect(await available()).toEqual(['10000000', '550000']);
  const part = await apply(first, '96000.01');
  // Of the gross 3,999.99 is left, and 5.5 % of that is 219.99945, rounded to 220.00. The first
  // bill has used the other 5,280.00 of the tax.
  expect(await available()).toEqual(['399999', '22000']);
  await apply(second, '3999.99');
  // The last part takes the remaining 220.00 whole, so rounding leaves nothing behind.
  expect(await available()).toEqual(['0', '0']);
  const dues = async () => (await owner.get('/bills')).map(({ amount_due }: Answer) => amount_due).sort();
  expect(await dues()).toEqual(['0.00', '26000.01']);
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '-26000.01', '0', '-5500.00']);
  await expectAgreement(owner);

  // Corrected, it settles them as before; more tax pays more of what is open, and the rest waits with the advance.
  const non_filer = await addRule(owner, { filer_status: 'non_filer', rate_percent: '11' });
  // At 11 % there are 5,500 more to settle with, shared out as the tax was: 5,280 to the first
  // bill and 220 to the second. The first is already paid in full, so its 5,280 wait with the
  // advance, while the second falls from 26,000.01 to 25,780.01. The second round returns to 5.5 %
  // and has to land on the earlier figures.
  for (const [rule, filer_status, due, ahead, tax] of [
    [non_filer, 'non_filer', '25780.01', '5280.00', '-11000.00'],
    [rule_id, 'filer', '26000.01', '0', '-5500.00'],
  ]) {
    const path = `/payments/${sent.id}/withholding`;
    // Read anew in each round, since a correction has to name the certificate that holds at the
    // time.
    const [{ id: corrects }] = (await owner.get(path)).certificates;
    const correction = { id: randomUUID(), corrects, rule_id: rule, filer_status, tax_number: null, reason: 'List' };
    await proved(owner, `${path}/correct`, correction);
    expect(await dues()).toEqual(['0.00', due]);
    expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', `-${due}`, ahead, tax]);
  }

  const { allocations } = await owner.get(`/payments/${sent.id}/advance`);
  expect(allocations.map(({ amount_minor }: Answer) => amount_minor).sort()).toEqual(['399999', '9600001']);
  for (const { id } of allocations) {
    await proved(owner, `/payments/${sent.id}/allocations/${id}/release`, { reason: 'Wrong bill' });
  }
  // The id that apply sent still names the allocation after two corrections.
  expect(allocations.some(({ id }: Answer) => id === part.id)).toBe(true);
  expect(await dues()).toEqual(['30000.00', '96000.01']);
  // Both bills are open in full, 96,000.01 + 30,000, and the whole gross is an advance again.
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '-126000.01', '100000.00', '-5500.00']);
  await owner.post(`/payments/${sent.id}/reverse`, {});
  expect(await balances(owner, ...MONEY)).toEqual(['0', '-126000.01', '0', '0']);
});

test('a payment for the wrong supplier takes its tax along to the right one, also when its month and the rule are over', async ({
  server,
}) => {
  const { owner, bill, payment } = await buyer(server);
  // The rule covers the payment's day, 4 February, but has ended by the time the payment is moved.
  const rule_id = await addRule(owner, { valid_to: '2026-02-28' });
  const { id: wrong } = await owner.post('/suppliers', { name: 'Karim Textiles' });
  for (const amount of ['60000', '70000']) await bill(amount);
  const sent = payment({ amount: '94500', party_id: wrong, payment_date: '2026-02-04' }, { rule_id, amount: '5500' });
  await owner.post('/payments', sent);
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const months: Answer[] = await owner.get('/fiscal-periods');
  // The year itself stays open. ISO dates compare as text, so this picks the months that end
  // before March, the payment's own among them.
  const over = months.filter(({ kind, end_date }) => kind !== 'year' && end_date < '2026-03-01');
  for (const { id } of over.sort((one, other) => one.end_date.localeCompare(other.end_date))) {
    await owner.post(`/fiscal-periods/${id}/close`, {});
  }
  // This payment isn't sent; it is built to read the supplier that it defaults to.
  const { party_id: right } = payment({});
  // With for_party_id the same call pays the right supplier: the money stays out of the bank and
  // settles 100,000 of their 130,000. Whichever bill goes first, 30,000 remain on the other.
  await owner.post(`/payments/${sent.id}/reverse`, { id: randomUUID(), for_party_id: right });
  expect(await balances(owner, ...MONEY)).toEqual(['-94500.00', '-30000.00', '0', '-5500.00']);
  const dues = (await owner.get('/bills')).map(({ amount_due }: Answer) => amount_due);
  expect(dues.sort()).toEqual(['0.00', '30000.00']);
  // The payment's own month is closed, so the right supplier's certificate turns up in March.
  const { withheld } = await owner.get('/reports/tax?month=2026-03');
  expect(withheld.certificates.map(({ supplier }: Answer) => supplier.name)).toEqual(['Bilal Textiles']);
  await expectAgreement(owner);
});
