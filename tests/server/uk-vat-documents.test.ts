/*
 * Checks that sales, returns, invoices and bills enter the books together with their VAT evidence,
 * and that a refusal leaves nothing behind. Each test opens a shop of its own and takes the ids of
 * reviewed rules from it. Bad requests mostly go first, each a good one with one thing changed, so
 * that the good one afterwards shows that they used nothing up. The later tests turn to sales made
 * at the till, whose evidence the server proposes itself, and to goods that the till must refuse.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { device } from './ledger/device.ts';
import { balances, expectAgreement, proved } from './proved.ts';
import { openUKShop } from './uk-shop.ts';

/** The harness's clock. */
const day = '2026-03-10';
const proof = { source_reference: 'Folder 7', evidence_sha256: 'a'.repeat(64) };
/**
 * What the evidence says of a supply as a whole. Tests spread it and put their lines, or one
 * changed field, on top.
 */
const supply = {
  invoice_date: day,
  tax_point: day,
  supply_country: 'GB',
  territory: 'GB',
  supply_nature: 'goods',
  status: 'reviewed',
  reason: ' Sold in the shop ',
  ...proof,
};

/**
 * Says how a line is taxed, but not which line it is. The caller adds that: line_no for a new
 * sale, document_line_id for a draft, line_key for an entry already posted.
 */
const line = (treatment: string, rate_review_id: string | undefined) => ({
  treatment,
  base_policy: 'normal_supply',
  rate_review_id,
});

test('a sale, its VAT evidence and its receipt are posted at once, and goods come back with the VAT of their sale', async ({
  server,
}) => {
  const { owner, rules, tea, salt, customer } = await openUKShop(server);
  await owner.post('/modules/enable', { modules: ['services'] });
  const service = (await owner.post('/services', { name: 'Delivery', price: '5' })).id;
  const document = {
    id: randomUUID(),
    sale_date: day,
    currency: 'GBP',
    customer_id: customer,
    discount_minor: '0',
    amount_received_minor: '1000',
    payment_id: randomUUID(),
    payment_method: 'bank',
    lines: [
      { kind: 'product', product_id: tea, quantity: '3', unit_amount_minor: '1000', discount_minor: '0' },
      { kind: 'product', product_id: salt, quantity: '2', unit_amount_minor: '525', discount_minor: '0' },
      {
        kind: 'service',
        service_id: service,
        description: 'To the door',
        quantity: '1',
        unit_amount_minor: '500',
        discount_minor: '100',
      },
    ],
  };
  // The numbers count the document's lines from 1, and each line needs its evidence: leaving out
  // the first is one of the refusals below.
  const lines = [
    { line_no: 1, ...line('standard_20', rules.STD) },
    { line_no: 2, ...line('reduced_5', rules.RED) },
    { line_no: 3, ...line('zero_rated', rules.ZERO) },
  ];
  const body = { id: randomUUID(), document, data: { ...supply, lines } };

  // The document stays the same in each case and only the evidence is changed, so the code that
  // comes back belongs to the evidence. STDP has the same 20% as STD and is still refused for a
  // sale.
  const wrong = [
    [{ ...supply, tax_point: '2026-03-11', lines }, 'UK_VAT_TAX_POINT'],
    [{ ...supply, territory: 'NI', lines }, 'UK_VAT_TERRITORY_UNSUPPORTED'],
    [{ ...supply, lines: lines.slice(1) }, 'UK_VAT_LINES'],
    [{ ...supply, lines: [{ ...lines[0], treatment: 'reduced_5' }, ...lines.slice(1)] }, 'UK_VAT_RULE_MISMATCH'],
    [{ ...supply, lines: [{ ...lines[0], rate_review_id: rules.STDP }, ...lines.slice(1)] }, 'UK_VAT_RULE_MISMATCH'],
    [{ ...supply, lines: [{ ...lines[0], treatment: 'unknown' }, ...lines.slice(1)] }, 'UK_VAT_TREATMENT_UNRESOLVED'],
  ] as const;
  for (const [data, code] of wrong) {
    await expect(owner.post('/compliance/uk-vat/sales', { ...body, data })).rejects.toMatchObject({ code });
  }
  // The refused attempts used the same request, document and payment ids as the sale that follows.
  // Had one of them left a sale behind, that sale would not be the first.
  expect(await owner.get('/sales')).toEqual([]);

  const sold = await proved(owner, '/compliance/uk-vat/sales', body);
  // 30 and its 20%, 10.50 with 5% inside, 4 without any.
  expect(await owner.get(`/sales/${document.id}`)).toMatchObject({
    total: '50.50',
    tax_amount_exact: '6.50',
    paid: '10.00',
  });
  // Debits are positive and credits negative, so the four add up to zero: 10.00 received and 40.50
  // still owed against 44.00 of sales and 6.50 of VAT.
  expect(await balances(owner, '1010', '1100', '4000', '2100')).toEqual(['10.00', '40.50', '-44.00', '-6.50']);
  // A new request id doesn't make it a new sale: the document's id is what was posted already.
  await expect(owner.post('/compliance/uk-vat/sales', { ...body, id: randomUUID() })).rejects.toMatchObject({
    code: 'DOCUMENT_POSTED',
  });

  const context = `/compliance/uk-vat/sales/${document.id}/return-context`;
  const before = await owner.get(context);
  // An array must match in length too, so this also shows that the delivery, a service, is not
  // offered for return.
  expect(before.lines).toMatchObject([
    {
      name: 'Tea',
      quantity: '3',
      already_returned_quantity: '0',
      treatment: 'standard_20',
      net_minor: '3000',
      tax_minor: '600',
    },
    { name: 'Salt', quantity: '2', treatment: 'reduced_5', net_minor: '1000', tax_minor: '50' },
  ]);
  // Quantities go by position: the first is tea, the second salt, and lines without a quantity are
  // left out.
  const items = (...quantities: string[]) =>
    quantities.map((quantity, at) => ({ original_line_id: before.lines[at].original_line_id, quantity }));
  const back = (...quantities: string[]) => ({
    id: randomUUID(),
    document: { id: randomUUID(), sale_id: document.id, return_date: day, items: items(...quantities) },
    data: { tax_point: day, reason: 'Torn', ...proof },
  });
  // Three of tea were sold, so 3.5 is more than can come back, while 0 is no quantity at all.
  for (const quantity of ['0', '3.5']) {
    await expect(owner.post('/compliance/uk-vat/returns', back(quantity))).rejects.toMatchObject({
      code: quantity === '0' ? 'BAD_QTY' : 'RETURN_EXCEEDS_SOURCE',
    });
  }
  // The VAT goes back in proportion to the sale's own: 1.5 of 3 tea is half of 30.00 and 6.00, and
  // 1 of 2 salt is half of 10.00 and 0.50.
  const returned = await proved(owner, '/compliance/uk-vat/returns', back('1.5', '1'));
  expect(returned.evidence.payload).toMatchObject({
    original_evidence_id: sold.evidence.id,
    lines: [
      { treatment: 'standard_20', net_minor: '-1500', tax_minor: '-300' },
      { treatment: 'reduced_5', net_minor: '-500', tax_minor: '-25' },
    ],
  });
  expect((await owner.get(context)).lines[0]).toMatchObject({ already_returned_quantity: '1.5' });
  await expectAgreement(owner);

  // Of 8.5 there are 6 with another customer.
  const again = { ...body, id: randomUUID(), document: { ...document, id: randomUUID(), payment_id: randomUUID() } };
  // Ten of tea were bought, 3 sold and 1.5 came back, which makes 8.5. Delivering 6 leaves 2.5,
  // too few for the 3 in the repeated sale. That sale has new ids throughout, so it can't be
  // refused as a duplicate.
  const order = await owner.post('/customer-pos', { items: [{ product_id: tea, ordered_qty: '6', unit_price: '10' }] });
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: tea, qty: '6' }] });
  await expect(owner.post('/compliance/uk-vat/sales', again)).rejects.toMatchObject({ code: 'INSUFFICIENT_STOCK' });

  // What the business keeps from a role, or has switched off, can't be posted from here either.
  const admin = await server.hire(owner, 'admin');
  // The sale takes 1.00 off the delivery, so it needs the right to give discounts, which admins
  // lose here.
  const role_denied = { admin: ['sales.discounts.create'] };
  await owner.put('/capabilities', { version: 1, revision: 0, disabled: ['sales.returns'], role_denied });
  await expect(admin.post('/compliance/uk-vat/sales', again)).rejects.toMatchObject({ status: 403 });
  // 1.5 of tea could still come back, so only the switch stands in the way of this return.
  await expect(owner.post('/compliance/uk-vat/returns', back('1'))).rejects.toMatchObject({
    code: 'MODULE_NOT_ENABLED',
  });
});

test('a draft is posted with the VAT that was reviewed for each line, or not at all', async ({ server }) => {
  const { owner, rules, customer } = await openUKShop(server);
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  const draft = await owner.post('/invoices', {
    party_id: customer,
    issue_date: day,
    items: [
      {
        description: 'Advice',
        quantity: '2',
        unit_price: '50',
        tax_percent: '20',
        tax_code: 'STD',
        account_id: idOf('4000'),
      },
      {
        description: 'Books',
        quantity: '1',
        unit_price: '30',
        tax_percent: '0',
        tax_code: 'ZERO',
        account_id: idOf('4000'),
      },
    ],
  });
  // Two at 50 with 20% make 120, and the books add 30 without VAT: 150.00 in all. The ids of the
  // lines are needed because the evidence names its lines by them.
  const read = await owner.get(`/compliance/uk-vat/invoices/${draft.id}/draft`);
  expect(read).toMatchObject({ status: 'draft', document_id: draft.id, currency: 'GBP', total_minor: '15000' });
  const [advice, books] = read.lines.map((one: Answer) => one.document_line_id);
  const path = `/compliance/uk-vat/invoices/${draft.id}/post`;
  // An invoice may have been supplied on another day than it was written.
  const bodyOf = (...lines: object[]) => ({
    id: randomUUID(),
    revision: String(read.revision),
    data: { ...supply, supply_nature: 'services', lines },
  });
  const [said, alsoSaid] = [
    { document_line_id: advice, ...line('standard_20', rules.STD) },
    { document_line_id: books, ...line('zero_rated', rules.ZERO) },
  ];
  // One line missing, one given twice, an outdated revision, a 5% rule for a 20% supply, no rule
  // at all, and a rule that doesn't exist. Each body gets a request id of its own.
  const refused: readonly (readonly [object, string])[] = [
    [bodyOf(said), 'UK_VAT_LINES'],
    [bodyOf(said, alsoSaid, said), 'UK_VAT_LINES'],
    [{ ...bodyOf(said, alsoSaid), revision: '99' }, 'UK_VAT_STALE'],
    [bodyOf({ ...said, rate_review_id: rules.RED }, alsoSaid), 'UK_VAT_RULE_MISMATCH'],
    [bodyOf({ ...said, rate_review_id: null }, alsoSaid), 'UK_VAT_RULE_REQUIRED'],
    [bodyOf({ ...said, rate_review_id: randomUUID() }, alsoSaid), 'UK_VAT_RULE_CHANGED'],
  ];
  for (const [body, code] of refused) await expect(owner.post(path, body)).rejects.toMatchObject({ code });
  // The shop's rates start on 10 March, so a tax point one day before has no rule, though the rest
  // of the request is right.
  const early = bodyOf(said, alsoSaid);
  await expect(owner.post(path, { ...early, data: { ...early.data, tax_point: '2026-03-09' } })).rejects.toMatchObject({
    code: 'UK_VAT_RULE_NOT_IN_FORCE',
  });
  // The revision is compared as well, since a refusal that had touched the draft would make the
  // next post stale.
  expect(await owner.get(`/invoices/${draft.id}`)).toMatchObject({ status: 'draft', revision: read.revision });

  const posted = await proved(owner, path, bodyOf(said, alsoSaid));
  expect(await owner.get(`/invoices/${draft.id}`)).toMatchObject({
    status: 'sent',
    posted_entry_id: posted.posted_entry_id,
  });
  await expect(owner.post(path, bodyOf(said, alsoSaid))).rejects.toMatchObject({ code: 'DOCUMENT_POSTED' });
  // Once posted, the invoice can't be read as a draft any more.
  await expect(owner.get(`/compliance/uk-vat/invoices/${draft.id}/draft`)).rejects.toMatchObject({ status: 409 });

  // What a supplier charges is claimed back by a rule of its own.
  const { id: supplier } = await owner.post('/suppliers', { name: 'Mill' });
  const item = { description: 'Rent', quantity: '1', unit_price: '100', tax_percent: '20', tax_code: 'STDP' };
  const bill = await owner.post('/bills', {
    party_id: supplier,
    issue_date: day,
    items: [{ ...item, account_id: idOf('6000') }],
  });
  const { lines } = await owner.get(`/compliance/uk-vat/bills/${bill.id}/draft`);
  const rent = { document_line_id: lines[0].document_line_id, ...line('standard_20', rules.STDP) };
  // `bodyOf` carries the invoice's revision, so the bill's own has to replace it.
  const paid = await proved(owner, `/compliance/uk-vat/bills/${bill.id}/post`, { ...bodyOf(rent), revision: '1' });
  expect(paid.evidence.payload.lines).toMatchObject([{ side: 'input', net_minor: '10000', tax_minor: '2000' }]);

  // Nobody can call a supply something else, which would keep it out of the boxes.
  const sourcePath = `/compliance/uk-vat/sources/${paid.posted_entry_id}`;
  const { source_digest, line_keys, revision } = await owner.get(sourcePath);
  const lineSaid = { line_key: line_keys[0].line_key, ...line('standard_20', rules.STDP) };
  // The extra field causes no error. It is dropped: the record is an ordinary review, and its line
  // still counts with the full 100.00.
  const { payload } = await owner.post(sourcePath, {
    id: randomUUID(),
    expected_revision: revision,
    data: { ...supply, source_digest, source_kind: 'exclusion', lines: [lineSaid] },
  });
  expect(payload).toMatchObject({ status: 'reviewed', lines: [{ net_minor: '10000' }] });
  expect(payload).not.toHaveProperty('source_kind');
});

test('what the till sold, and what came back of it, is reviewed as the books know it', async ({ server }) => {
  const { owner, tea, salt, customer } = await openUKShop(server);
  const items = [
    { product_id: tea, qty: '3', unit_price: '9.99', tax_code: 'STD', tax_rate_ppm: 200_000 },
    { product_id: salt, qty: '2', unit_price: '5', tax_code: 'ZERO', tax_rate_ppm: 0 },
  ];
  // Two equal sales: one is kept and has goods returned, the other is reversed as a whole and must
  // leave nothing in the boxes.
  const [kept, wrong] = [await owner.post('/sales', { items }), await owner.post('/sales', { items })];
  const review = async (entry: string) => {
    const { known, revision, source_digest } = await owner.get(`/compliance/uk-vat/sources/${entry}`);
    // The server proposes the evidence in `known`, and it is sent back as it came. Only `what` is
    // taken out, a label such as "Tea × 3" for people to read.
    const lines = known.lines.map(({ what: _, ...said }: Answer) => said);
    const data = { ...known, lines, source_digest };
    await proved(owner, `/compliance/uk-vat/sources/${entry}`, { id: randomUUID(), expected_revision: revision, data });
    return known;
  };
  const open = async () => {
    const { exceptions } = await owner.get(`/compliance/uk-vat/working?from=${day}&to=${day}`);
    return exceptions.filter(({ code }: Answer) => code === 'UK_VAT_SOURCE_EVIDENCE_REQUIRED');
  };
  // Counted before anything is reviewed, so it holds both sales and whatever else of this day
  // lacks evidence. Those other entries stay open to the end.
  const before = (await open()).length;
  const sales = await owner.get('/journal?source_type=sale&limit=10');
  for (const { id } of sales) {
    expect((await review(id)).lines).toMatchObject([
      { treatment: 'standard_20', what: 'Tea × 3' },
      { treatment: 'zero_rated', what: 'Salt × 2' },
    ]);
  }
  await owner.post('/returns', {
    sale_id: kept.id,
    items: [
      { product_id: salt, qty: '1' },
      { product_id: tea, qty: '1' },
    ],
  });
  await owner.post(`/sales/${wrong.id}/reverse`, {});
  // Nothing of this credit note reaches the boxes below: the kept sale of 39.97 less the 14.99
  // returned is already the whole 24.98.
  await owner.post('/credit-notes', { party_id: customer, amount: '5', issued_at: day });
  // With the sales reviewed, `before - sales.length` older entries remain open. The slice skips
  // them and so relies on newer entries being listed last.
  for (const { entry_id } of (await open()).slice(before - sales.length)) await review(entry_id);
  expect((await open()).length).toBe(before - sales.length);
  const { boxes_minor } = await owner.get(`/compliance/uk-vat/working?from=${day}&to=${day}`);
  // 2 of tea at 9.99, and one of salt. The VAT on three was 5.99, of which 2.00 went back.
  expect([boxes_minor.box1, boxes_minor.box6]).toEqual(['399', '2498']);
});

test('goods with a tax rate of their own are sold at that rate, or not at all', async ({ server }) => {
  const { owner, rules, customer, salt } = await openUKShop(server);
  const { name, selling_price } = await owner.get(`/products/${salt}`);
  const orderAt = (tax_percent: string) =>
    owner.post('/customer-pos', {
      customer_id: customer,
      items: [{ product_id: salt, ordered_qty: '1', unit_price: '10', tax_percent }],
    });
  // This order has to be made before the tax class changes, because afterwards new ones are
  // refused. It is read back for the id of its line.
  const earlier = await owner.get(`/customer-pos/${(await orderAt('0')).id}`);
  await owner.put(`/products/${salt}`, { name, selling_price, tax_class: 'other' });
  // Devices of earlier releases know two classes, and would stop at a third.
  const told = (await device(owner).pull()).filter(({ entity_id }) => entity_id === salt).at(-1);
  // The third class travels as a flag beside a class that those devices know.
  expect(told?.payload).toMatchObject({ tax_class: 'standard', has_other_rate: true });
  const items = [{ product_id: salt, qty: '1' }];
  await expect(owner.post('/sales', { items })).rejects.toMatchObject({
    code: 'OTHER_TAX_RATE',
    message: expect.stringMatching(/^"Salt" has a tax rate of its own.* "Record UK sale"/),
  });
  // No percentage on the order helps, not even the 5% at which the salt is sold further down.
  for (const percent of ['0', '5', '20'])
    await expect(orderAt(percent)).rejects.toMatchObject({ code: 'OTHER_TAX_RATE' });
  // Goods ordered earlier may still be handed over; it is the invoice, where the tax would be
  // charged, that is refused.
  await owner.post(`/customer-pos/${earlier.id}/deliver`, { items: [{ product_id: salt, qty: '1' }] });
  const bill = { payment_method: 'Credit', items: [{ line_id: earlier.items[0].id, qty: '1' }] };
  await expect(owner.post(`/customer-pos/${earlier.id}/invoice`, bill)).rejects.toMatchObject({
    code: 'OTHER_TAX_RATE',
  });
  const sold = { kind: 'product', product_id: salt, quantity: '1', unit_amount_minor: '1050', discount_minor: '0' };
  const document = {
    id: randomUUID(),
    sale_date: day,
    currency: 'GBP',
    customer_id: customer,
    discount_minor: '0',
    amount_received_minor: '0',
    payment_id: randomUUID(),
    payment_method: 'cash',
    lines: [sold],
  };
  // With a reviewed rule for the line the same salt can be sold: 10.50 with 5% inside is 10.00 and
  // 0.50 of VAT.
  const data = { ...supply, lines: [{ line_no: 1, ...line('reduced_5', rules.RED) }] };
  await owner.post('/compliance/uk-vat/sales', { id: randomUUID(), document, data });
  expect(await owner.get(`/sales/${document.id}`)).toMatchObject({ tax_amount_exact: '0.50' });
});
