/*
 * Turns plain sentences about wages, advances and loans into drafted bookings, and checks which
 * operation, people, accounts and open questions come out. A sentence is first posted to become a
 * command, and that command is then prepared, with selections for whatever was ambiguous. The wage
 * tests depend on order: payroll is set up, a February run is posted, and only then can pay be
 * drafted against it. The last test uses no payroll and builds up loan accounts instead.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';

/**
 * The run cases lean on this window: once February is posted, a bare "run payroll" proposes 1 to
 * 31 March.
 */
const FEBRUARY = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-03-01' };

/** A shop in which two are called Ali, and Sana is the only one of her name. Everybody earns 30,000 a month. */
async function openStaffed(owner: Client) {
  await owner.post('/modules/enable', { modules: ['payroll'] });
  await owner.post('/payroll/enable', {});
  const { revision } = await owner.get('/payroll/tax-rules/review');
  // The update must carry the revision just read. One bracket from zero at 1000 basis points takes
  // 10%: 3,000 of each 30,000, leaving 27,000 net. Three employees make 81,000 of net wages and
  // 9,000 of tax, the figures the cases below turn on.
  await owner.put('/payroll/tax-rules', {
    jurisdiction: 'default',
    expected_revision: revision,
    effective_from: '2026-01-01',
    tax_year: 2026,
    brackets: [{ threshold_minor: '0', rate_bps: 1000, fixed_minor: '0' }],
  });
  const ids: Record<string, string> = {};
  for (const [at, name] of ['Ali Khan', 'Ali Raza', 'Sana'].entries()) {
    // The index gives the numbers E0, E1 and E2. Only the last employee has a job title, which
    // lets "driver ki salary" find a person without a name.
    const terms = {
      employee_no: `E${at}`,
      name,
      hire_date: '2026-01-01',
      ...(name === 'Sana' && { job_title: 'Driver' }),
    };
    const { id } = await owner.post('/employees', terms);
    await owner.post(`/employees/${id}/compensation`, { effective_from: '2026-01-01', base_salary_minor: '3000000' });
    ids[name] = id;
  }
  return ids;
}

/**
 * A run has to be calculated, approved and posted in this order. The answer of the last step is
 * returned, and its id and run_no are what later sentences refer to.
 */
async function postFebruary(owner: Client): Promise<Answer> {
  const { id } = await owner.post('/payroll/runs/calculate', { period_window: FEBRUARY });
  await owner.post(`/payroll/runs/${id}/approve`, {});
  return owner.post(`/payroll/runs/${id}/post`, {});
}

/**
 * Preparing only drafts. That is why the cases can run one after another on the same books without
 * using up each other's wages.
 */
async function review(client: Client, text: string, selections: object = {}): Promise<Answer> {
  const { command } = await client.post('/ai-entry/commands', { text });
  return client.post('/ai-entry/commands/prepare', { command, selections });
}

/**
 * Flattens the answer so that a case can name operation, adapter and draft fields side by side.
 * Requirements appear only when there are some, so a case expecting one fails if nothing was
 * asked.
 */
const inShort = ({ command, draft, requirements, workflow }: Answer) => ({
  operation: command.operation,
  adapter: workflow.adapter,
  ...draft,
  ...(requirements.length > 0 && { requirements }),
});

/**
 * Writes each line as "code debit credit", so 5,000 paid out of cash ends in "1000 0 5000.00".
 */
const entryOf = ({ suggested_entry: entry }: Answer) =>
  entry.lines.map(({ code, debit, credit }: Answer) => `${code} ${debit} ${credit}`);

test('what is said of wages comes as a draft of the very people and runs', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const staff = await openStaffed(owner);
  const run = await postFebruary(owner);
  // Given after February is posted, so its 5,000 installment does not lower that run's net pay. It
  // is the advance that the repay and reverse cases must find.
  await owner.post('/payroll/advances', {
    employee_id: staff.Sana,
    amount_minor: '500000',
    installment_minor: '500000',
    from_account: 'cash',
  });
  const [advance] = await owner.get('/payroll/advances');

  const pay = { operation: 'payroll.pay', run_id: run.id };
  const others = [expect.stringContaining('Choose the employee')];
  // Each expected object is matched in part, so fields a case leaves out are not checked. The
  // limits sit next to real balances: 90,000 is more than the 81,000 payable, and 9,001 is one
  // more than the 9,000 withheld.
  for (const [text, draft] of [
    ['run payroll', { operation: 'payroll.run', period_start: '2026-03-01', period_end: '2026-03-31' }],
    ['run payroll for february', { requirements: [expect.stringContaining('posted already')] }],
    ['paid salary 5000 to Ali', { ...pay, amount: '5000', source: 'cash' }],
    ["paid Sana's salary 27000 from bank", { ...pay, amount: '27000', source: 'bank' }],
    ['driver ki salary 27000 di', { ...pay, amount: '27000' }],
    ['paid salaries for february', { ...pay, amount: '81000.00' }],
    [`paid 90000 of ${run.run_no}`, { requirements: [expect.stringContaining('more than remains')] }],
    // Who isn't on the payroll is paid as before.
    ['paid salary 5000 to Rashid', { operation: 'expense.create', amount: '5000' }],
    ['pay salaries', { operation: 'payroll.batch', run_id: run.id }],
    [
      'gave Sana 5000 salary advance, recover 1000 a month',
      { operation: 'payroll.advance', employee_id: staff.Sana, amount: '5000', installment: '1000' },
    ],
    ['gave Sana 5000 advance', { operation: 'payroll.advance' }],
    ['gave Driver Sana 5000 salary advance', { requirements: [expect.stringContaining('keeps back')] }],
    ['gave Ali 5000 salary advance, recover 1000 a month', { adapter: 'payroll', requirements: others }],
    ['Sana ne advance ke 2000 wapas diye', { operation: 'payroll.repay', advance_id: advance.id, amount: '2000' }],
    ['received 2000 from Sana in bank', { operation: 'payroll.repay', source: 'bank' }],
    ['Sana returned 2000 of her advance', { operation: 'payroll.repay', advance_id: advance.id }],
    ['Sana returned her salary advance 2000', { operation: 'payroll.repay', amount: '2000' }],
    ["reverse Sana's advance", { operation: 'payroll.advancereverse', advance_id: advance.id }],
    [`reverse advance ${advance.reference}`, { advance_id: advance.id, advance_no: advance.advance_no }],
    ['paid salary tax 9000 from bank', { operation: 'payroll.remit', amount: '9000', source: 'bank' }],
    ['paid salary tax 9001', { requirements: [expect.stringContaining('more than was withheld')] }],
    ["set Sana's salary to 35000", { operation: 'payroll.compensation', employee_id: staff.Sana, amount: '35000' }],
    ["deduct 500 from Sana's salary", { operation: 'payroll.deductions', employee_id: staff.Sana, amount: '500' }],
  ] as const) {
    expect(inShort(await review(owner, text)), text).toMatchObject(draft);
  }
  // The same sentence was held back above because two employees share the first name. Passing an
  // id as the entity selection settles it, and the draft becomes ready.
  const chosen = await review(owner, 'gave Ali 5000 salary advance, recover 1000 a month', {
    entity: staff['Ali Raza'],
  });
  expect(chosen).toMatchObject({ status: 'ready', draft: { employee_id: staff['Ali Raza'] } });
  expect(entryOf(chosen)).toEqual(['1150 5000.00 0', '1000 0 5000.00']);
  // Paying posted wages debits 2140, whereas the advance above debits 1150. The shared first name
  // does not prevent an entry here.
  expect(entryOf(await review(owner, 'paid salary 5000 to Ali'))).toEqual(['2140 5000.00 0', '1000 0 5000.00']);
});

test('what lacks is said, and nobody learns of wages who may not see them', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const off = { adapter: 'workflow', requirements: [expect.stringContaining('Payroll is off')] };
  expect(inShort(await review(owner, 'run payroll for march'))).toMatchObject(off);
  // Without payroll wages are an expense.
  expect(inShort(await review(owner, 'paid salary 5000 to Sana'))).toMatchObject({ operation: 'expense.create' });

  await openStaffed(owner);
  // Employees exist now but no run is posted, so there are no wages to pay off. The answer says so
  // and offers a plain expense as the alternative.
  const early = await review(owner, 'paid salary 5000 to Sana');
  expect(inShort(early)).toMatchObject({
    adapter: 'workflow',
    requirements: [expect.stringContaining('No posted wages')],
  });
  expect(early.alternative).toMatchObject({ operation: 'expense.create', total: '5000' });
  expect(await review(owner, 'paid 5000 to Sana')).toMatchObject({ alternative: { operation: 'payroll.advance' } });

  const { id } = await postFebruary(owner);
  // February's wages don't pay those of January, nor Sana's what the others get.
  expect((await review(owner, 'paid salary 5000 to Sana for january')).requirements).toEqual([
    'Choose the payroll run.',
  ]);
  // The run still holds 81,000, but one person's share is 27,000. Asking for 30,000 brings a
  // warning on the entry, so the limit is per employee as well as per run.
  expect((await review(owner, 'paid salary 30000 to Sana')).suggested_entry.warnings).toEqual([
    expect.stringContaining('more than these wages hold'),
  ]);
  // Whoever keeps the books without seeing the wages must not book them a second time.
  const accountant = await server.hire(owner, 'accountant');
  expect(inShort(await review(accountant, 'paid salary 27000 to Sana'))).toMatchObject({
    operation: 'expense.create',
    requirements: [expect.stringContaining('paid under Payroll')],
  });
  // 8100000 minor units are 81,000.00, three times 27,000, so this pays the run in full. The same
  // sentence that could be drafted before now has nothing left to settle and is offered as an
  // advance.
  await owner.post(`/payroll/runs/${id}/pay`, {
    amount_minor: '8100000',
    payment_date: '2026-03-01',
    from_account: 'cash',
  });
  // Whoever posts wages would count them twice.
  expect(await review(owner, 'paid salary 5000 to Sana')).toMatchObject({
    alternative: { operation: 'payroll.advance' },
  });
  const cashier = await server.hire(owner, 'cashier');
  // The owner makes the command and the cashier tries to prepare it, so the refusal has to come
  // from the prepare step itself.
  const { command } = await owner.post('/ai-entry/commands', { text: 'paid salary 5000 to Ali' });
  await expect(cashier.post('/ai-entry/commands/prepare', { command, selections: {} })).rejects.toMatchObject({
    status: 403,
  });
  // The operation is swapped inside an existing command, since a client can send any command it
  // likes to prepare.
  for (const operation of ['expense.create', 'payment.create', 'payroll.compensation']) {
    const asked = cashier.post('/ai-entry/commands/prepare', {
      command: { ...command, operation, party_name: 'Sana', payroll: {} },
      selections: {},
    });
    // A rejection is turned into its message, so refusals are searched for names, pay and employee
    // numbers just as successful answers are.
    const answer = await asked.catch(({ message }) => message);
    expect(JSON.stringify(answer), operation).not.toMatch(/Khan|Raza|30000|E2/);
  }
});

test('a loan comes and goes by its own account, and interest is never guessed', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const none = await review(owner, 'borrowed 5 lakh from Bilal');
  expect(none).toMatchObject({ workflow: { adapter: 'workflow', route: '/accounts' } });
  await owner.post('/accounts', { code: '2500', name: 'Loans', type: 'Liability' });
  // This second loan account bears one lender's name. Sentences about him land on 2510, while the
  // other lenders fall to 2500.
  const purpose = { type: 'Liability', sub_classification: 'Long-term Loan' };
  await owner.post('/accounts', { code: '2510', name: 'Tariq ki amanat', ...purpose });

  // One lakh is 100,000, so 5 lakh reads as 500000.00. Money from a bank lands in 1010 instead of
  // cash. Interest with no payment mentioned is added to the loan (credit 2510), and spending from
  // someone's own pocket is owed on 2200 instead of leaving cash.
  for (const [text, lines] of [
    ['borrowed 5 lakh from Bilal', ['1000 500000.00 0', '2500 0 500000.00']],
    ['took a loan of 5 lakh from Meezan Bank', ['1010 500000.00 0', '2500 0 500000.00']],
    ['Tariq se 50000 qarz liya', ['1000 50000.00 0', '2510 0 50000.00']],
    ['paid 18000 of the loan to Tariq and 2000 interest', ['2510 18000.00 0', '6900 2000.00 0', '1000 0 20000.00']],
    ['loan interest 2000 for Tariq', ['6900 2000.00 0', '2510 0 2000.00']],
    ['reimbursed Sana 500 for petrol', ['6300 500.00 0', '1000 0 500.00']],
    ['Sana paid 500 for petrol from her own pocket', ['6300 500.00 0', '2200 0 500.00']],
  ] as const) {
    const prepared = await review(owner, text);
    expect(prepared, text).toMatchObject({ status: 'ready', requirements: [] });
    expect(entryOf(prepared), text).toEqual(lines);
  }
  // "20000 with 2000 interest" can mean interest on top (22,000 leaves cash) or inside (18,000
  // repays the loan). Both readings are offered as candidates.
  const asked = await review(owner, 'paid loan installment 20000 to Tariq with 2000 interest');
  const { candidates } = asked.entities.find(({ key }: Answer) => key === 'paid');
  expect(candidates.map(({ label }: Answer) => label)).toEqual([
    '22000.00 = 20000.00 + 2000.00',
    '20000.00 = 18000.00 + 2000.00',
  ]);
  const chosen = await owner.post('/ai-entry/commands/prepare', {
    command: asked.command,
    selections: { paid: candidates[1].id },
  });
  expect(entryOf(chosen)).toEqual(['2510 18000.00 0', '6900 2000.00 0', '1000 0 20000.00']);
  // Choosing the second reading rewrites the command: its total is now the 18,000 of principal,
  // with the interest held apart.
  expect(chosen.command).toMatchObject({ total: '18000.00', liability: { interest: '2000' } });
  // Each sentence lacks one fact: the interest share, the lender, or where the money came from.
  // The draft must ask for it.
  for (const [text, requirement] of [
    ['paid loan 20000 to Tariq', 'how much of it was interest'],
    ['paid loan 20000', 'Choose the account'],
    ['Sana spent 500 on petrol', 'Choose cash or bank'],
  ] as const) {
    expect((await review(owner, text)).requirements.join(), text).toContain(requirement);
  }
});
