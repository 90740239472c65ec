/*
 * Follows payments and reversals through their review dialogs, above all when the server has saved
 * a request but its answer is lost. Records are made through the owner's client, and openPage
 * supplies a page that notes its writes and can drop one answer. A retry has to repeat the first
 * request, and the tests then ask the server whether the money moved just once. The last test also
 * leaves the form between the lost answer and the retry, so the request has to outlive its dialog.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { businessDay, type Shop, test, type View } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/** A page with a live session, and the writes that it sends to these addresses. */
async function openPage(shop: Shop, address: RegExp, view?: View) {
  // A dropped answer shows up in the browser as a failed request, which would otherwise be an
  // error that the test didn't expect.
  shop.expectError(/net::ERR_FAILED/);
  const page = await openScreen(shop, '<button>Books</button>', view);
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const sent: { body: string | null; key: string | undefined }[] = [];
  // The request event comes for an attempt whose answer is lost as well, so sent holds the first
  // try and the retry side by side.
  page.on('request', (request) => {
    if (request.method() !== 'POST' || !address.test(request.url())) return;
    sent.push({ body: request.postData(), key: request.headers()['idempotency-key'] });
  });
  /** The server takes the next one, and nobody hears of it. */
  const loseAnswer = () => page.route(address, (route) => route.fetch().then(() => route.abort()), { times: 1 });
  return { page, sent, loseAnswer };
}

test('a customer pays two bills with one payment, exactly, and a lost answer makes no second one', async ({ shop }) => {
  const { owner } = shop;
  const { id: partyId } = await owner.post('/customers', { name: 'Bilal Traders' });
  const rice = { name: 'Rice', sku: 'R', selling_price: '100', purchase_price: '60', opening_qty: '50' };
  const { id: product_id } = await owner.post('/products', rice);
  const sell = (qty: string) =>
    owner.post('/sales', {
      id: randomUUID(),
      customer_id: partyId,
      tax_rate_ppm: 0,
      amount_received: '0',
      items: [{ product_id, qty, unit_price: '100' }],
    });
  // Sold one after the other, they are bills of 1,000 and 800, with no tax and nothing received.
  const [first, second] = [await sell('10'), await sell('8')];
  const { page, sent, loseAnswer } = await openPage(shop, /\/api\/payments$/);
  await page.evaluate(async (partyId) => {
    // The toast makes the callback visible from outside the page, together with the number of the
    // payment that it was given.
    const onDone = (answer: Record<string, unknown>) => kit.ui.toast(`Statement after ${answer.payment_no}`);
    await kit.openPartyPaymentReview({ partyId, kind: 'customers', onDone });
  }, partyId);
  const form = page.getByRole('dialog', { name: 'Record customer collection' });
  const review = form.getByRole('button', { name: 'Review payment' });
  const message = form.locator('[data-review-status]');
  const amount = form.getByRole('textbox', { name: /^Amount ·/ });
  await form.getByLabel('Treatment').selectOption('party_control');
  // The comma is on purpose: "12,00" must be refused and not read as 12 or 1200.
  await amount.fill('12,00');
  await form.getByLabel('Named cash / bank account').selectOption({ index: 1 });
  await form.getByLabel('Which bills it pays').selectOption('@multiple');
  const part = (number: number) => form.getByRole('group', { name: `Bill ${number}` });
  await part(1).getByLabel('Unpaid bill').selectOption(first.id);
  await part(1).getByLabel('Amount for this bill ·').fill('1000');
  await form.getByRole('button', { name: 'Add a bill' }).click();
  await part(2).getByLabel('Unpaid bill').selectOption(second.id);
  // 1000 + 199.99 is one paisa short of 1200, so the review has to compare the sums exactly.
  await part(2).getByLabel('Amount for this bill ·').fill('199.99');
  await review.click();
  await message.getByText('Enter an amount such as 1250.00').waitFor();
  await amount.fill('1200');
  await review.click();
  await message.getByText('The amounts of the bills must add up to the payment.').waitFor();
  await part(2).getByLabel('Amount for this bill ·').fill('200.00');
  await loseAnswer();
  await review.click();
  await page.getByText(`It pays: sale ${first.invoice_no}: PKR 1,000.00; sale`).waitFor();
  await page.getByRole('button', { name: 'Record payment' }).click();
  await form.getByRole('button', { name: 'Retry same payment' }).click();
  await message.getByText('saved for the chosen bills ·').waitFor();
  // The retry must carry the same body and the same key as the lost attempt, as that is how the
  // server can know it for one payment.
  expect(sent.every(({ body, key }) => body === sent[0]?.body && key === sent[0]?.key)).toBe(true);
  expect(await owner.get('/payments')).toHaveLength(1);
  // The first bill is paid in full and no longer listed. Of the second, 800 − 200 = 600 is left; a
  // payment counted twice would leave less.
  expect((await owner.get(`/parties/${partyId}/open-documents`)).documents).toMatchObject([
    { id: second.id, outstanding: '600.00' },
  ]);
  await page.keyboard.press('Escape');
  await page.getByText('Statement after RCP-000001').waitFor();
});

test('an instruction to pay a supplier settles its bill only when the amounts agree', async ({ shop }) => {
  const { owner } = shop;
  const { id: party_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', sku: 'R', selling_price: '100' });
  const purchase = await owner.post('/purchases', {
    id: randomUUID(),
    supplier_id: party_id,
    tax_rate_ppm: 0,
    items: [{ product_id, qty: '5', unit_cost: '60' }],
  });
  const [source] = await owner.get('/payment-sources');
  const { page, sent } = await openPage(shop, /\/api\/payments$/);
  // The bill is 5 × 60 = 300. The payment of 250 and its share of 200 both fit into that, but they
  // don't agree with each other, so the form must stop here.
  const draft = {
    party_id,
    direction: 'disbursement',
    currency: 'PKR',
    date: businessDay(),
    amount: '250',
    cash_account_id: source.id,
    allocations: [{ id: purchase.id, kind: 'purchase', amount: '200' }],
  };
  await page.evaluate(async (initial) => {
    await kit.openPartyPaymentReview({ partyId: initial.party_id, kind: 'suppliers', initial });
  }, draft);
  const form = page.getByRole('dialog', { name: 'Record supplier payment' });
  const review = form.getByRole('button', { name: 'Review payment' });
  await review.click();
  await form.getByText('The amounts of the bills must add up to the payment.').waitFor();
  await form.getByLabel('Amount for this bill ·').fill('250');
  await review.click();
  await page.getByRole('button', { name: 'Record payment' }).click();
  await form.getByRole('link', { name: 'Open posted journal' }).waitFor();
  // Exactly one request went out, so the refused review sent nothing.
  expect(sent.map(({ key }) => key)).toEqual([expect.stringMatching(/^command-/)]);
  expect(await owner.get('/payments')).toMatchObject([{ amount: '250.00', party_name: 'Ravi Mills' }]);
});

test('a cash book movement and an advance are each taken back once, though the answers were lost', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const bank = await owner.post('/bank-accounts', { code: '1011', name: 'Meezan', opening_balance: '5000' });
  const movement = { id: randomUUID(), type: 'withdrawal', bank_account_id: bank.id, amount: '700' };
  await owner.post('/cashbook/transaction', movement);
  const { reference } = await owner.get(`/journal/${movement.id}`);
  const imran = await owner.post('/employees', { employee_no: 'E1', name: 'Imran' });
  // These amounts are in minor units, unlike the decimal strings of the cash book: an advance of
  // 200000 goes back in four parts of 50000.
  const lent = { employee_id: imran.id, amount_minor: '200000', installment_minor: '50000', from_account: 'cash' };
  const advance = await owner.post('/payroll/advances', { id: randomUUID(), ...lent });
  const { page, sent, loseAnswer } = await openPage(shop, /\/reverse$/);
  const terms = { currency: 'PKR', date: businessDay() };

  // The draft gives the movement a loose name. The dialog must still show the reference from the
  // journal, which is awaited below.
  await page.evaluate(async (draft) => void (await kit.reviewBankReversal(draft)), {
    ...terms,
    source_id: movement.id,
    source_reference: 'the withdrawal',
  });
  const bankReview = page.getByRole('dialog', { name: 'Reverse this movement?' });
  await bankReview.getByText(reference).waitFor();
  await bankReview.getByLabel('Written reason').fill('Entered twice');
  // Set up just before the click, so that the one lost answer is that of the reversal.
  await loseAnswer();
  await bankReview.getByRole('button', { name: 'Reverse', exact: true }).click();
  await bankReview.getByText('It isn’t known whether it was taken back. Tap Retry.').waitFor();
  await bankReview.getByRole('button', { name: 'Retry same reversal' }).click();
  await bankReview.getByRole('link', { name: 'Open entry' }).waitFor();
  await page.keyboard.press('Escape');

  // The second argument always says yes. The third shows a toast, which proves that the list would
  // be read again after the reversal.
  await page.evaluate(
    async (draft) =>
      void (await kit.reviewAdvanceReversal(
        draft,
        () => true,
        () => kit.ui.toast('List read'),
      )),
    { ...terms, advance_id: advance.id, advance_no: advance.advance_no },
  );
  const advanceReview = page.getByRole('dialog', { name: 'Reverse this employee advance?' });
  const send = advanceReview.getByRole('button', { name: 'Reverse', exact: true });
  await advanceReview.getByText('ADV-000001').waitFor();
  // "Too few" has seven characters, one under the limit; "Paid twice" has ten.
  await advanceReview.getByLabel('Correction reason').fill('Too few');
  await send.click();
  await advanceReview.getByText('Give a reason of at least eight characters.').waitFor();
  await advanceReview.getByLabel('Correction reason').fill('Paid twice');
  await loseAnswer();
  await send.click();
  await advanceReview.getByRole('button', { name: 'Retry same reversal' }).click();
  await page.getByText('List read').waitFor();

  // The set folds a retry into its first attempt. A retry with a new key would leave a third entry
  // here.
  const keys = new Set(sent.map(({ key }) => key));
  expect([...keys]).toEqual([expect.stringMatching(/^bank-reversal-/), expect.stringMatching(/^advance-reverse-/)]);
  expect(await owner.get('/payroll/advances')).toMatchObject([{ status: 'void' }]);
  const entries: { source_id: string | null }[] = await owner.get('/journal');
  // The movement and its reversal share the source id, which makes two entries. A second reversal
  // would make three.
  expect(entries.filter(({ source_id }) => source_id === movement.id)).toHaveLength(2);
});

test('an invoice is paid into a named account, which a retry shows again', async ({ shop }) => {
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const bank = await owner.post('/bank-accounts', { code: '1011', name: 'Meezan' });
  const items = [
    {
      description: 'Repair',
      quantity: '1',
      unit_price: '500',
      account_id: accounts.find(({ code }) => code === '4000')?.id,
    },
  ];
  const invoice = await owner.post('/invoices', { id: randomUUID(), party_id, issue_date: businessDay(), items });
  // The invoice is posted first, and the payment below is for its whole amount of 500.
  await owner.post(`/invoices/${invoice.id}/post`);
  const { page, loseAnswer } = await openPage(shop, /\/payment$/);
  // Called twice, before and after the form is left. The second call builds the page anew, so what
  // it shows of the first attempt has to come from the held record.
  const open = () =>
    page.evaluate(async (id) => {
      const root = document.querySelector<HTMLElement>('#view') as HTMLElement;
      const invoicePage = kit.definePage(async (place) => {
        const dialog = place.dialog();
        // The key contains the invoice's id, so the second opening finds the request held for this
        // invoice.
        const held = kit.heldRecord(`invoice-payment:${id}`);
        let source: ReturnType<typeof kit.paymentSourceFields>;
        kit.openHeldForm(dialog, held, {
          title: 'Apply Payment',
          fields: kit.html`<label class="f"><span>Amount</span><input id="payAmount" name="amount"></label>`,
          texts: { send: 'Apply', retry: 'Retry same payment', unconfirmed: 'Unconfirmed.' },
          ready(form) {
            // This has to run before request, which reads the account and reference through
            // source. With a held request its body is handed over to fill the fields; the first
            // time there is none.
            source = kit.paymentSourceFields(form, dialog, held.intent?.body);
          },
          request: (fields) => ({
            path: `/invoices/${id}/payment`,
            body: { id: kit.newRequestId(), amount: fields.get('amount'), ...source.read() },
          }),
          accepts: () => true,
          saved: () => ({ notice: 'Paid' }),
        });
      });
      await invoicePage(root, new URLSearchParams());
    }, invoice.id);
  await open();
  const form = page.getByRole('dialog', { name: 'Apply Payment' });
  const source = form.getByLabel('Named cash / bank account');
  await form.getByText('This only writes it down in the chosen account. No money is sent.').waitFor();
  const offered = await source.locator('option').allTextContents();
  expect(offered).toEqual(['Choose the account…', 'Meezan', 'Cash in Hand', 'Bank Account']);
  await form.getByLabel('Amount').fill('500');
  await source.selectOption(bank.account_id);
  await form.getByLabel('Reference (optional)').fill('Cheque 77');
  await loseAnswer();
  await form.getByRole('button', { name: 'Apply' }).click();
  await form.getByRole('button', { name: 'Retry same payment' }).waitFor();
  await page.keyboard.press('Escape');
  // The dialog asks before it goes, because the outcome of the payment is still unknown. This
  // choice keeps the request for the next opening.
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await form.waitFor({ state: 'detached' });

  await open();
  await expect.poll(() => source.inputValue()).toBe(bank.account_id);
  // The account is locked as well as shown: a retry that could change it would no longer be the
  // same payment.
  expect([await form.getByLabel('Reference (optional)').inputValue(), await source.isDisabled()]).toEqual([
    'Cheque 77',
    true,
  ]);
  await form.getByRole('button', { name: 'Retry same payment' }).click();
  await page.getByText('Paid', { exact: true }).waitFor();
  // Matching an array also checks its length, so this means one payment, with the account and
  // reference of the first attempt.
  expect(await owner.get('/payments')).toMatchObject([{ cash_account_id: bank.account_id, reference: 'Cheque 77' }]);
});
