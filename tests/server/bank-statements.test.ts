/*
 * These tests follow bank statements from the uploaded text to a locked account. A statement is
 * previewed and then stored, its lines are matched with journal entries, and the register shows
 * from this which movements have cleared; a reconciliation then locks the cleared ones up to a
 * day. Helpers open an account with 1,000.00, bring a statement in and match what the server
 * suggests, and the tests build on that state step by step. Amounts ending in _minor are strings
 * in hundredths, such as '100000' for 1,000.00, while the other amounts are decimals. Most figures
 * are chosen so that opening balance plus movements gives the closing balance, as the import
 * checks this sum.
 */
import { expect } from 'vitest';
import { readOpenAtFirst } from '../../public/modules/reconciliation/on-their-way.ts';
import { type Answer, type Client, test } from './harness.ts';

/**
 * Requests carry ids made by the caller, so a test can send the same one twice and see that it
 * takes effect once.
 */
const uuid = () => crypto.randomUUID();

/** A bank account that came into the books with 1,000.00 on the first of the year. */
async function openBank(owner: Client): Promise<Answer> {
  // The 1,000.00 agree with the opening balance that the terms below take for granted. They are
  // also the first row of the account's register, which some tests skip by position.
  return owner.post('/bank-accounts', {
    name: 'Meezan',
    institution: 'Gulberg',
    code: '1015',
    currency: 'PKR',
    opening_balance: '1000',
    opening_balance_date: '2026-01-01',
  });
}

/**
 * What a test passes in more comes last and wins over the defaults. There is no default for the
 * closing balance, since it depends on the rows: 1,000.00 and a fee of 5 need '99500'.
 */
const terms = (bank: Answer, more: object) => ({
  bank_account_id: bank.id,
  date_format: 'YYYY-MM-DD',
  decimal_separator: '.',
  opening_balance_minor: '100000',
  ...more,
});

/** As the page does it: the request of the preview once more, bound to what it showed. */
async function bringIn(owner: Client, body: object): Promise<Answer> {
  // The body has to stay the same between the two requests, as the token of the preview is refused
  // for another reading of the file.
  const preview = await owner.post('/bank/statements/import', { ...body, dry_run: true });
  // A statement with a faulty row stops the test here, before anything is stored.
  expect(preview).toMatchObject({ errors: [], error_count: 0 });
  const stored = await owner.post('/bank/statements/import', {
    ...body,
    dry_run: false,
    preview_token: preview.preview_token,
  });
  // Compared are the new lines and their net amount, not all rows of the file, since rows that an
  // earlier statement had are dropped.
  expect(stored).toMatchObject({ line_count: preview.new_line_count, stored_net_minor: preview.new_net_minor });
  return stored;
}

/**
 * The headings come fourth, after a title, a quoted cell that contains the separator and an empty
 * line. The rows for the opening balance and the total are no movements. The others run 1,000.00 -
 * 1,250.50 + 2,000.00 - 100.00 - 100.00 = 1,549.50, and the two equal withdrawals are two
 * movements.
 */
const JANUARY = [
  'Bank Gulberg;Konto 123',
  '"Statement; January"',
  '',
  'Txn Date;Particulars;Cheque No;Debit (PKR);Credit (PKR);Balance',
  '01.01.2026;Opening balance;;;;1.000,00',
  '05.01.2026;"Café Müller; Lahore";;"1.250,50";;-250,50',
  '07.01.2026;Transfer;8841;0,00;2.000,00;1.749,50',
  '07.01.2026;ATM;;100,00;;1.649,50',
  '07.01.2026;ATM;;100,00;;1.549,50',
  'Total;;;1.450,50;2.000,00;',
].join('\r\n');

test('a statement is read as the bank wrote it, and what an earlier one showed does not come in again', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const january = terms(bank, {
    content_base64: Buffer.from(JANUARY, 'latin1').toString('base64'),
    date_format: 'DD.MM.YYYY',
    decimal_separator: ',',
    closing_balance_minor: '154950',
  });
  // In latin1 é and ü are single bytes, which are not valid UTF-8 at this place, so the wrong
  // encoding is refused instead of spoiling the text.
  const asUtf8 = owner.post('/bank/statements/import', { ...january, encoding: 'utf-8', dry_run: true });
  await expect(asUtf8).rejects.toMatchObject({ code: 'STATEMENT_ENCODING' });
  const body = { ...january, encoding: 'windows-1252' };
  const preview = await owner.post('/bank/statements/import', { ...body, dry_run: true });
  // Four rows are movements: 2,000.00 came in, and 1,250.50 + 100.00 + 100.00 = 1,450.50 went out.
  // Separator and columns are found without being told.
  expect(preview).toMatchObject({
    source_row_count: 4,
    valid_row_count: 4,
    new_line_count: 4,
    inflow_minor: '200000',
    outflow_minor: '145050',
    delimiter: ';',
    columns: { date: 'Txn Date', debit: 'Debit (PKR)', reference: 'Cheque No' },
  });
  // The line counts from the top of the file, with title, empty line, headings and opening balance
  // before it, so that somebody can find the row there.
  expect(preview.preview[0]).toEqual({
    line: 6,
    date: '2026-01-05',
    description: 'Café Müller; Lahore',
    reference: '',
    amount_minor: '-125050',
  });

  // Another balance would mean that a row is missing.
  const short = await owner.post('/bank/statements/import', {
    ...body,
    closing_balance_minor: '154951',
    dry_run: true,
  });
  // The rows come to 1,549.50, so a closing balance that is off by 0.01 is an error already.
  expect(short).toMatchObject({ error_count: 1 });
  const store = { ...body, dry_run: false, preview_token: preview.preview_token };
  // Each call changes one thing in a request that is otherwise good, so the refusal can come from
  // that alone.
  const import_ = (more: object) => owner.post('/bank/statements/import', { ...store, ...more });
  await expect(import_({ preview_token: null })).rejects.toMatchObject({ code: 'PREVIEW_TOKEN_REQUIRED' });
  // The token belongs to the reading that was shown. Another date format would store something
  // that nobody has looked at.
  await expect(import_({ date_format: 'DD-MM-YYYY' })).rejects.toMatchObject({ code: 'STATEMENT_PREVIEW_STALE' });
  await expect(import_({ expected_row_count: 5 })).rejects.toMatchObject({ code: 'STATEMENT_CONTROL' });
  await expect(import_({ expected_net_minor: '1' })).rejects.toMatchObject({ code: 'STATEMENT_CONTROL' });
  // The control figures are optional, but have to agree if given: four rows, and 154950 - 100000 =
  // 54950.
  expect(await import_({ expected_row_count: 4, expected_net_minor: '54950' })).toMatchObject({ line_count: 4 });
  // The same file is refused as a whole the second time, before its rows are compared one by one.
  await expect(import_({})).rejects.toMatchObject({ code: 'STATEMENT_IMPORTED' });

  // The next export begins before the last one ended, with a third withdrawal on that day.
  const overlap = [
    'Date,Description,Ref,Amount',
    ...['2026-01-07,Transfer,8841,"2,000.00"', '2026-01-07,ATM,,-100.00', '2026-01-07,ATM,,(100.00)'],
    ...['2026-01-07,ATM,,100.00-', '2026-01-09,Fee,,-5'],
  ].join('\n');
  // The balance before 7 January was -250.50. With 2,000.00 in, three times 100.00 out and a fee
  // of 5.00 it comes to 1,444.50. The three withdrawals write their minus in front, as brackets
  // and behind.
  const more = { content: overlap, opening_balance_minor: '-25050', closing_balance_minor: '144450' };
  // Equal rows are counted and not just looked up: the transfer and two withdrawals are known
  // already, so the third withdrawal and the fee are new.
  expect(await bringIn(owner, terms(bank, more))).toMatchObject({ line_count: 2, duplicate_lines_collapsed: 3 });

  // A statement that goes on where that one ended has nothing of it, however alike the rows are.
  const next = { content: 'Date,Description,Amount\n2026-01-09,Fee,-5.00', opening_balance_minor: '144450' };
  const going = terms(bank, { ...next, closing_balance_minor: '143950' });
  // It opens at 1,444.50, where the last one closed, so its fee is a second one. It is pointed out
  // as a possible duplicate, yet still counted as new.
  expect(await owner.post('/bank/statements/import', { ...going, dry_run: true })).toMatchObject({
    new_line_count: 1,
    possible_duplicates: [{ row: 2, date: '2026-01-09', amount_minor: '-500' }],
  });
});

test('an amount without a sign goes by the column that says Dr or Cr', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // The column headed Dr/Cr holds just x, and the one for the balance says CR throughout. The sign
  // has to come from the Type column, which is known by its content: -250.00 + 100.00 = -150.00.
  const rows = [
    ...['Date,Description,Dr/Cr,Amount,Type,Balance,Balance Type', '2026-02-03,Rent,x,250.00,Dr.,750.00,CR'],
    ...['2026-02-04,Sale,x,100.00,Cr.,850.00,CR', 'Total,,,350.00,,,'],
  ];
  const body = terms(bank, { content: rows.join('\n'), closing_balance_minor: '85000' });
  expect(await bringIn(owner, body)).toMatchObject({ line_count: 2, stored_net_minor: '-15000' });
});

test('a statement without headings keeps its first movement, and its columns are asked for', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // The first line is a title and no heading, and the second is a movement already.
  const content = 'Konto;;123\n20260203;Rent;250,00;S;750,00\n20260204;Sale;100,00;H;850,00';
  const more = { content, date_format: 'YYYYMMDD', decimal_separator: ',', closing_balance_minor: '85000' };
  const body = terms(bank, more);
  // In place of headings the columns are called by their number and the value in the first row,
  // which lets somebody tell them apart on the page.
  const headers = ['1: 20260203', '2: Rent', '3: 250,00', '4: S', '5: 750,00'];
  const unknown = owner.post('/bank/statements/import', { ...body, dry_run: true });
  await expect(unknown).rejects.toMatchObject({ code: 'STATEMENT_COLUMNS', body: { headers } });
  // The column with S and H isn't named here, but it still gives the signs: 250.00 goes out and
  // 100.00 comes in.
  const mapping = { date: headers[0], description: headers[1], amount: headers[2] };
  // Two lines mean that the row which lent its values to the column names was read as a movement
  // as well.
  expect(await bringIn(owner, { ...body, mapping })).toMatchObject({ line_count: 2, stored_net_minor: '-15000' });
});

test('what a bank writes beside its movements turns none of them round, and holds none of them up', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // No errors here means that the rows the server took for movements lead from 1,000.00 to the
  // closing balance given. A row too many or a wrong sign would show up.
  const preview = (rows: string, closing_balance_minor: string, date_format = 'YYYY-MM-DD') =>
    owner.post('/bank/statements/import', {
      ...terms(bank, { content: rows, closing_balance_minor, date_format }),
      dry_run: true,
    });
  // The heading Receipt may sound like money received, but its cells are links, so the net stays
  // at -5.00.
  const links = 'Date,Amount,Receipt\n2026-02-03,-5,https://bank.test/receipt.jpg';
  expect(await preview(links, '99500')).toMatchObject({ error_count: 0, source_net_minor: '-500' });
  // Text in the Credit column of a row without a date is a remark at the foot and not a broken
  // amount.
  const footer = 'Date,Debit,Credit\n2026-02-03,5,\n,,Closing balance: 995';
  expect(await preview(footer, '99500')).toMatchObject({ error_count: 0, source_net_minor: '-500' });
  // This bank writes withdrawals in the Debit column with a minus, so a plain 5 there is money
  // coming back: -5 - 7 + 5 + 1 = -6.
  const reversed = 'Date,Debit,Credit\n2026-02-03,-5,\n2026-02-03,-7,\n2026-02-04,5,\n2026-02-04,,1';
  expect(await preview(reversed, '99400')).toMatchObject({ error_count: 0, source_net_minor: '-600' });
  // What is still pending has no day yet. It is counted apart and is neither an error nor part of
  // the sum.
  const pending = 'Date,Text,Amount\nPending,Fuel,-9\n2026-02-03,Rent,-5';
  expect(await preview(pending, '99500')).toMatchObject({ error_count: 0, pending_count: 1, valid_row_count: 1 });

  // The row is named whose amount, or a row before it, is wrong: whichever way round the bank lists them.
  const column = ['2026-02-03,Rent,-5,995', '2026-02-04,Fuel,-9,990', '2026-02-05,Sale,10,1000'];
  for (const [order, line] of [
    [column, 3],
    [column.toReversed(), 3],
    [column.toSpliced(1, 1), 3],
  ] as const) {
    const { errors } = await preview(['Date,Text,Amount,Balance (PKR)', ...order].join('\n'), '100000');
    // Just the first error is compared, since the closing balance doesn't fit these rows either
    // and may add another.
    expect(errors[0]).toMatchObject({ line, column: 'Balance (PKR)' });
  }
  // The first -9 in the text is the amount of the wrong row. With -5 there, 995 - 5 = 990 agrees
  // all the way down.
  const agreeing = ['Date,Text,Amount,Balance', ...column].join('\n').replace('-9', '-5');
  expect(await preview(agreeing, '100000')).toMatchObject({ error_count: 0 });
  // A column that agrees in itself doesn't outweigh the closing balance that was typed in.
  expect(await preview(agreeing, '100500')).toMatchObject({ error_count: 1 });

  // A failed payment took no money, so it is set aside like a pending one, and the rest ends at
  // 995.00.
  const failed = 'Date,Text,Amount,Status\n2026-02-03,Fuel,-9,Failed\n2026-02-03,Rent,-5,Completed';
  expect(await preview(failed, '99500')).toMatchObject({ error_count: 0, pending_count: 1, valid_row_count: 1 });
  // Wallets have their own words for the direction. With 5 out and 1 in the net is -4.00, and the
  // pair of words that fails is named in the message.
  for (const [out, into] of ['Money sent/Money received', 'Out/In', '-/+'].map((words) => words.split('/'))) {
    const wallet = `Date,Amount,Type\n2026-02-03,5,${out}\n2026-02-03,1,${into}`;
    expect(await preview(wallet, '99600'), out).toMatchObject({ error_count: 0, source_net_minor: '-400' });
  }

  const days = (...written: string[]) => ['Date,Amount', ...written.map((day) => `${day},1`)].join('\n');
  // 1/2/2026 is 1 February with the day first and 2 January with the month first. The 2/2/2026
  // before it is the same day either way, so the question is about the second row.
  const asked = { date: '2026-02-01', date_format: 'DD/MM/YYYY', other_date: '2026-01-02', other: 'MM/DD/YYYY' };
  expect(await preview(days('2/2/2026', '1/2/2026'), '100200', 'DD/MM/YYYY')).toMatchObject({ unclear_day: asked });
  // 13/2/2026 can't have the month first, which settles how the file writes its days, and nothing
  // is asked.
  const told = await preview(days('1/2/2026', '13/2/2026'), '100200', 'DD/MM/YYYY');
  expect([told.error_count, told.unclear_day]).toEqual([0, undefined]);
});

test('a day that came to nothing does not come in again with the next export', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const day = ['Date,Description,Amount', '2026-02-03,Card sales,500', '2026-02-03,Sweep,-500'];
  // The day opens and closes at 1,000.00, so the balances alone can't tell whether the next export
  // starts before this day or after it.
  await bringIn(owner, terms(bank, { content: day.join('\n'), closing_balance_minor: '100000' }));
  const next = terms(bank, { content: [...day, '2026-02-04,Fee,-5'].join('\n'), closing_balance_minor: '99500' });
  // The next file opens at the balance where this one closed, but it has the day's rows in it
  // again. Those two have to be recognised by themselves, and just the fee is new.
  expect(await bringIn(owner, next)).toMatchObject({ line_count: 1, duplicate_lines_collapsed: 2 });
});

test('a movement with an id of the bank comes in once, also beside a fee under the same id', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // The second row shares the id T1 with the first but has another amount: it is a fee, not a
  // repetition. T2 looks like the first row apart from its id.
  const rows = ['2026-02-03,Rent,-100,T1', '2026-02-03,Rent,-1,T1', '2026-02-03,Rent,-100,T2'];
  const file = (...lines: string[]) => ['Date,Description,Amount,Transaction ID', ...lines].join('\n');
  const closing_balance_minor = '79900';
  // The same id with the same amount is in the file twice and counts once: 1,000.00 - 100 - 1 -
  // 100 = 799.00.
  const first = terms(bank, { content: file(...rows, '2026-02-03,Rent,-100,T1'), closing_balance_minor });
  expect(await bringIn(owner, first)).toMatchObject({ line_count: 3, duplicate_lines_collapsed: 1 });
  // The second round takes the ids and their heading out of the file. Without ids the rows have to
  // be known by day, text and amount, two equal ones included.
  for (const content of [file(...rows, ''), file(...rows).replace(/,T\d|,Transaction ID/g, '')]) {
    const again = terms(bank, { content, closing_balance_minor, dry_run: true });
    expect(await owner.post('/bank/statements/import', again)).toMatchObject({ error_count: 0, new_line_count: 0 });
  }
});

test('each way to write a day is read, and a row that fits none is named', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // The row is one deposit of 1.00 in a file separated by tabs, so the closing balance is 1,001.00
  // whatever the date looks like.
  const read = (date_format: string, date: string) =>
    owner.post('/bank/statements/import', {
      ...terms(bank, { date_format, content: `Date\tText\tAmount\n${date}\tx\t1`, closing_balance_minor: '100100' }),
      dry_run: true,
    });
  // All of these are 3 February 2026. Among them are a time behind the day, days without a leading
  // zero, years of two digits, and months written short, in full or in capitals.
  for (const [format, day] of [
    ['YYYY-MM-DD', '2026-02-03T10:15:00'],
    ['DD/MM/YYYY', '3/2/2026'],
    ['MM/DD/YYYY', '02/03/2026 10:15'],
    ['DD-MM-YYYY', '03-02-2026'],
    ['DD.MM.YYYY', '03.02.26'],
    ['YYYY/MM/DD', '2026/02/03'],
    ['YYYYMMDD', '20260203'],
    ['MM-DD-YYYY', '02-03-2026'],
    ['DD-MMM-YYYY', '03-FEB-2026'],
    ['DD MMM YYYY', '3 February 2026'],
    ['DD/MMM/YYYY', '03/Feb/26'],
  ] as const) {
    expect((await read(format, day)).preview, format).toMatchObject([{ date: '2026-02-03' }]);
  }
  // There is no month 30, and read the other way round there is no 30 February. The row still
  // counts among those of the source, but not among the valid ones.
  expect(await read('DD/MM/YYYY', '02/30/2026')).toMatchObject({
    error_count: 1,
    source_row_count: 1,
    valid_row_count: 0,
    errors: [{ line: 2, column: 'Date' }],
  });

  const odd = { content: 'When,What,Moved\n2026-02-03,x,1', closing_balance_minor: '100100', dry_run: true };
  const unknown = owner.post('/bank/statements/import', terms(bank, odd));
  // The refusal brings the headings along, so that the page can ask which column is which.
  await expect(unknown).rejects.toMatchObject({
    code: 'STATEMENT_COLUMNS',
    body: { headers: ['When', 'What', 'Moved'] },
  });
  // Day and amount are enough; a description need not be named.
  const mapping = { date: 'When', amount: 'Moved' };
  expect(await owner.post('/bank/statements/import', terms(bank, { ...odd, mapping }))).toMatchObject({
    error_count: 0,
  });
});

test('an Urdu statement is read with its invisible marks and digits, and as a spreadsheet saves it', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // Direction marks stand around the day and in front of the quoted amount, where they would keep
  // the quotes from being seen as quotes.
  const rows = ['Date\tDescription\tDebit\tCredit', '\u200e2026-02-03\u200e\tکرایہ\t\u200e"1,500.00"\t'];
  // The second file adds a row of 4 February with 700 in Urdu digits. A dash in its Debit column
  // means that nothing went out.
  const [first, again] = [rows, [...rows, '۲۰۲۶-۰۲-۰۴\tعلی سے وصولی\t-\t\u202a۷۰۰\u202c']].map((lines) =>
    lines.join('\r\n'),
  );
  // The file is sent as UTF-16 with a byte order mark and no encoding is given, so the mark has to
  // tell.
  const content_base64 = Buffer.from(`\uFEFF${first}`, 'utf16le').toString('base64');
  expect(await bringIn(owner, terms(bank, { content_base64, closing_balance_minor: '-50000' }))).toMatchObject({
    line_count: 1,
    stored_net_minor: '-150000',
  });
  // This time the text comes as a string. The first row is recognised although it came in from
  // other bytes before: -500.00 + 700.00 = 200.00.
  const overlap = await bringIn(owner, terms(bank, { content: again, closing_balance_minor: '20000' }));
  expect(overlap).toMatchObject({ line_count: 1, stored_net_minor: '70000', duplicate_lines_collapsed: 1 });
});

test('a journal that the bank has shown may be explained anew, but its money stays', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const accounts: Answer[] = await owner.get('/accounts');
  // One body serves for the entry and for its corrections: the code says what the money went for,
  // the amount is the same on both sides.
  const spent = (code: string, amount: string) => ({
    entry_date: '2026-01-11',
    reason: 'Wrong',
    lines: [
      { account_id: accounts.find((account) => account.code === code).id, debit: amount },
      { account_id: bank.account_id, credit: amount },
    ],
  });
  const entry = await owner.post('/journal', spent('6100', '100'));
  const content = 'Date,Description,Reference,Amount\n2026-01-11,A,,-100';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '90000' }));
  const [line] = await owner.get(`/bank/statements/${statement_id}/lines`);
  const matched = { id: uuid(), bank_account_id: bank.id, statement_line_id: line.id, journal_entry_id: entry.id };
  await owner.post('/bank/match-allocations', {
    reason: 'Seen on the statement',
    allocations: [{ ...matched, amount_minor: '-10000' }],
  });

  const correct = `/journal/${entry.id}/correct`;
  // Taking the entry back or changing 100 to 90 would both alter what the bank has confirmed, so
  // either is refused.
  for (const refused of [owner.post(`/journal/${entry.id}/reverse`, {}), owner.post(correct, spent('6100', '90'))]) {
    await expect(refused).rejects.toMatchObject({ code: 'MOVEMENT_MATCHED' });
  }
  // There must still be one expense entry, so neither refusal left a half-done correction behind.
  expect(await owner.get('/journal?account_type=Expense')).toHaveLength(1);
  // With the same amount on the bank account just the explanation changes, from 6100 to 6200, and
  // the match isn't touched.
  await owner.post(correct, spent('6200', '100'));
});

test('money that the bank has shown is taken back once it went back, and a correction behind a lock leaves nothing open', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const buyer = await owner.post('/customers', { name: 'Ayesha Traders' });
  const by = { payment_method: 'bank', bank_account_id: bank.id };
  const spend = (amount: string, account_code: string) =>
    owner.post('/expenses', { ...by, expense_date: '2026-01-12', amount, account_code });
  const cheque = await owner.post('/payments', {
    ...by,
    party_id: buyer.id,
    direction: 'receipt',
    payment_date: '2026-01-11',
    amount: '500',
  });
  const rent = await spend('200', '6200');
  // 1,000.00 + 500.00 - 200.00 = 1,300.00, which is the closing balance here and the balance of
  // the reconciliation below.
  const content = 'Date,Description,Amount\n2026-01-11,A,500\n2026-01-12,B,-200';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '130000' }));
  expect(await matchAll(owner, bank.id, statement_id)).toBe(2);
  const [returned, wrong] = [`/payments/${cheque.id}/reverse`, `/expenses/${rent.id}/reverse`];
  for (const path of [returned, wrong]) {
    // Neither can be taken back while its statement line stands against it.
    await expect(owner.post(path, {})).rejects.toMatchObject({ code: 'MOVEMENT_MATCHED' });
  }

  // Counts the movements that haven't cleared, so the steps below can tell whether a correction
  // left something that no statement will ever settle.
  const open = async () => {
    const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
    return rows.filter((row: Answer) => !row.cleared).length;
  };
  const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
  await owner.post('/reconciliation', {
    id: uuid(),
    bank_account_id: bank.id,
    statement_date: '2026-01-31',
    statement_balance: '1300',
    notes: '',
    cleared_line_ids: rows.map((row: Answer) => row.line_id),
  });
  // Behind the lock the refusal has another code. No statement has shown the money going back yet.
  await expect(owner.post(returned, {})).rejects.toMatchObject({ code: 'MOVEMENT_RECONCILED' });

  // The expense can be taken back even so. Its reversal is open at first, until the same 200 is
  // spent on the right account, and then the two settle each other.
  await owner.post(wrong, {});
  expect(await open()).toBe(1);
  await spend('200', '6300');
  expect(await open()).toBe(0);

  // Now the bank shows the 500 going out again: 1,300.00 - 500.00 = 800.00.
  const back = { content: 'Date,Description,Amount\n2026-02-02,Cheque returned,-500', opening_balance_minor: '130000' };
  const february = await bringIn(owner, terms(bank, { ...back, closing_balance_minor: '80000' }));
  // The same request that was refused twice goes through once that statement is in. The reversal
  // is a movement of its own, and stays open until it is matched with the new line.
  await owner.post(returned, {});
  expect(await open()).toBe(1);
  expect(await matchAll(owner, bank.id, february.statement_id)).toBe(1);
  expect(await open()).toBe(0);
});

test('behind the lock of its account a payment goes to the right supplier, and money for a wrong sale stays as credit', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const [wrong, right] = [
    await owner.post('/suppliers', { name: 'Ravi Mills' }),
    await owner.post('/suppliers', { name: 'Ravi Textiles' }),
  ];
  const { id: buyer } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', purchase_price: '5', opening_qty: '9' });
  const sale = await owner.post('/sales', {
    customer_id: buyer,
    sale_date: '2026-01-11',
    items: [{ product_id, qty: '1', unit_price: '70' }],
  });
  // Shared by the payment of the sale and the payment to the supplier, so both go through the
  // locked account on the same day.
  const through = { payment_method: 'bank', bank_account_id: bank.id, payment_date: '2026-01-12' };
  await owner.post(`/sales/${sale.id}/pay`, { amount: '70', ...through });
  const paid = await owner.post('/payments', {
    party_id: wrong.id,
    direction: 'disbursement',
    amount: '300',
    ...through,
  });
  // A sale without a customer that is paid on the spot. If it is reversed, there is nobody whose
  // credit the money could become.
  const sellAtOnce = (unit_price: string) =>
    owner.post('/sales', {
      ...{ payment_method: 'bank', bank_account_id: bank.id, sale_date: '2026-01-12' },
      items: [{ product_id, qty: '1', unit_price }],
    });
  const walkIn = await sellAtOnce('40');
  const register = async () => (await owner.get(`/bank-accounts/${bank.id}/register`)).rows;
  // 1,000.00 + 70 - 300 + 40 = 810.00, and this balance must be the same after all corrections.
  const content = 'Date,Description,Amount\n2026-01-13,A,70\n2026-01-13,B,-300\n2026-01-13,C,40';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '81000' }));
  await matchAll(owner, bank.id, statement_id);
  await owner.post('/reconciliation', {
    id: uuid(),
    bank_account_id: bank.id,
    statement_date: '2026-01-31',
    statement_balance: '810',
    notes: '',
    cleared_line_ids: (await register()).map((row: Answer) => row.line_id),
  });
  const path = `/payments/${paid.id}/reverse`;
  // Without another supplier named, the reversal would mean that the 300 came back, which the bank
  // hasn't shown.
  await expect(owner.post(path, {})).rejects.toMatchObject({ code: 'MOVEMENT_RECONCILED' });
  // The request is sent twice under one id. A second effect would show as 600 with the right
  // supplier.
  const request = { id: uuid(), for_party_id: right.id };
  await owner.post(path, request);
  await owner.post(path, request);
  // The payments aren't taken back with this sale, so the 70 stay with the customer as credit.
  await owner.post(`/sales/${sale.id}/reverse`, { reason: 'Wrong goods' });
  // Whose money can be left with nobody is sold anew.
  await owner.post(`/sales/${walkIn.id}/reverse`, { reason: 'Wrong goods', with_payments: true });
  // The new sale of 40 takes the place of the reversed one's money, so nothing is left open in the
  // register.
  await sellAtOnce('40');
  const owed = async (path: string) => (await owner.get(path)).map(({ balance }: Answer) => balance);
  // The wrong supplier is back at zero, the right one has 300 paid ahead, and the customer has 70
  // to his credit.
  expect([await owed('/suppliers'), await owed('/customers')]).toEqual([['0.00', '-300.00'], ['-70.00']]);
  // No row is left open, and the account stands at the 810.00 it was locked with: the corrections
  // moved the names and not the money.
  expect((await register()).filter((row: Answer) => !row.cleared)).toEqual([]);
  expect(await owner.get(`/bank-accounts/${bank.id}/register`)).toMatchObject({ closing_balance: '810.00' });
});

test('what is left of a wrong credit note can go, though a part was paid out behind the lock of the account', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const { id: party_id } = await owner.post('/customers', { name: 'Bilal' });
  const credit = (amount: string) => owner.post('/credit-notes', { party_id, amount, issued_at: '2026-01-11' });
  const wrong = await credit('50');
  // Of the credit of 50, 20 are paid out of the bank account, which leaves 980.00 there.
  const paid = { amount: '20', date: '2026-01-12', reason: 'Wants the money', cash_account_id: bank.id };
  const refund = await owner.post(`/customers/${party_id}/refund`, paid);
  const content = 'Date,Description,Amount\n2026-01-12,A,-20';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '98000' }));
  await matchAll(owner, bank.id, statement_id);
  const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
  await owner.post('/reconciliation', {
    ...{ id: uuid(), bank_account_id: bank.id, statement_date: '2026-01-31', statement_balance: '980', notes: '' },
    cleared_line_ids: rows.map((row: Answer) => row.line_id),
  });
  // The refund itself can't be undone, as the bank has paid it and the account is locked with it.
  await expect(owner.post(`/refunds/${refund.id}/reverse`, {})).rejects.toMatchObject({ code: 'MOVEMENT_RECONCILED' });
  // The customer now has 30 + 5 to his credit. Voiding the wrong note may release just its own
  // rest.
  await credit('5');
  const voided = await owner.patch(`/credit-notes/${wrong.id}/void`, { reason: 'Typed wrongly' });
  // 50.00 less the 20.00 paid out is 30.00. The other note keeps its 5.00.
  expect(voided).toMatchObject({ status: 'void', released: '30.00' });
});

test('an advance for the wrong employee and the sale of the wrong asset are put right behind the lock of the account', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll', 'advanced-accounting'] });
  const bank = await openBank(owner);
  const hire = (name: string) => owner.post('/employees', { employee_no: name, name, hire_date: '2026-01-01' });
  const [imran, sana] = [await hire('Imran'), await hire('Sana')];
  // Both assets cost the same and were bought on the same day, so the sale can be moved from one
  // to the other.
  const asset = { purchase_date: '2026-01-02', cost: '900', useful_life_months: 9 };
  const [oven, mixer] = [
    await owner.post('/fixed-assets', { name: 'Oven', ...asset }),
    await owner.post('/fixed-assets', { name: 'Mixer', ...asset }),
  ];
  const lent = { amount_minor: '30000', installment_minor: '10000', advance_date: '2026-01-12' };
  const from = { from_account: 'bank', cash_account_id: bank.id };
  const advance = await owner.post('/payroll/advances', { employee_id: imran.id, ...lent, ...from });
  const sold = { disposal_date: '2026-01-12', proceeds: '700', proceeds_account_id: bank.id };
  const { entry_id } = await owner.post(`/fixed-assets/${oven.id}/dispose`, sold);
  // 1,000.00 - 300 for the advance + 700 from the sale = 1,400.00.
  const content = 'Date,Description,Amount\n2026-01-12,A,-300\n2026-01-12,B,700';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '140000' }));
  await matchAll(owner, bank.id, statement_id);
  const register = () => owner.get(`/bank-accounts/${bank.id}/register`);
  await owner.post('/reconciliation', {
    ...{ id: uuid(), bank_account_id: bank.id, statement_date: '2026-01-31', statement_balance: '1400', notes: '' },
    cleared_line_ids: (await register()).rows.map((row: Answer) => row.line_id),
  });

  // Each path comes with the one field that names who or what the money was really for.
  const cases = [
    [`/payroll/advances/${advance.id}/reverse`, { for_employee_id: sana.id }],
    [`/journal/${entry_id}/reverse`, { for_asset_id: mixer.id }],
  ] as const;
  for (const [path, right] of cases) {
    // A plain reversal would change the locked money, so it is refused; with the right employee or
    // asset named it passes.
    await expect(owner.post(path, {})).rejects.toMatchObject({ code: 'MOVEMENT_RECONCILED' });
    const request = { id: uuid(), ...right };
    await owner.post(path, request);
    // The same id again must not make a second advance or sell the asset once more.
    await owner.post(path, request);
  }
  // The advance moves with its amount and its day, and the first employee owes nothing any more.
  expect(await owner.get('/payroll/advances')).toMatchObject([
    { employee_name: 'Sana', status: 'open', outstanding_minor: '30000', advance_date: '2026-01-12' },
    { employee_name: 'Imran', status: 'void', outstanding_minor: '0' },
  ]);
  const assets: Answer[] = (await owner.get('/fixed-assets')).rows;
  // The sale has moved as a whole: the first asset is in use again and the other one is gone.
  expect(assets.map(({ name, status }) => `${name} ${status}`).sort()).toEqual(['Mixer disposed', 'Oven active']);
  const { rows, closing_balance } = await register();
  expect([closing_balance, rows.filter((row: Answer) => !row.cleared)]).toEqual(['1400.00', []]);
});

test('rent that the bank sent back and that was paid again the same day is matched as what it was', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const rent = { payment_method: 'bank', bank_account_id: bank.id, amount: '200', account_code: '6200' };
  const spend = () => owner.post('/expenses', { ...rent, expense_date: '2026-01-12' });
  // The window of 90 days leaves the dates aside, so what is suggested depends on the amounts and
  // on what is still open.
  const suggested = async (statement: string) =>
    (await owner.get(`/bank/statements/${statement}/suggestions?date_window_days=90`)).suggestions;
  const first = await spend();
  const content = 'Date,Description,Amount\n2026-01-12,Rent,-200';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '80000' }));
  const [{ lineId: statement_line_id, journalId: journal_entry_id }] = await suggested(statement_id);
  const match = { id: uuid(), bank_account_id: bank.id, statement_line_id, journal_entry_id, amount_minor: '-20000' };
  await owner.post('/bank/match-allocations', { reason: 'Seen on the statement', allocations: [match] });

  // The rent comes back and goes out again, so this statement closes at the 800.00 it opened with.
  const more = { content: 'Date,Description,Amount\n2026-01-13,Returned,200\n2026-01-14,Rent,-200' };
  const balances = { opening_balance_minor: '80000', closing_balance_minor: '80000' };
  const next = await bringIn(owner, terms(bank, { ...more, ...balances }));
  await owner.post(`/expenses/${first.id}/reverse`, {});
  await spend();
  // In the books the reversal and the second payment come to nothing, which would let them settle
  // each other. As the bank shows both, each must stay open for its own line.
  expect(await suggested(next.statement_id)).toHaveLength(2);
});

test('an account is locked at exactly the balance of its statement, and nothing changes that afterwards', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // Both movements get the same cheque number in their memo, so a suggestion by reference has to
  // heed the amount too.
  const move = (type: string, amount: string, date: string) =>
    owner.post('/cashbook/transaction', {
      id: uuid(),
      type,
      amount,
      date,
      bank_account_id: bank.id,
      memo: 'Cheque 8841',
    });
  const paid = await move('withdrawal', '300', '2026-01-10');
  const received = await move('deposit', '500', '2026-01-20');
  // The withdrawal of 300 appears as 100 and 200, and the deposit as one line: 1,000.00 - 100 -
  // 200 + 500 = 1,200.00.
  const { statement_id } = await bringIn(
    owner,
    terms(bank, {
      content: 'Date,Description,Reference,Amount\n2026-01-11,A,,-100\n2026-01-12,B,,-200\n2026-01-29,C,8841,500',
      closing_balance_minor: '120000',
    }),
  );
  const lines = async () => owner.get(`/bank/statements/${statement_id}/lines`);
  const register = async () => owner.get(`/bank-accounts/${bank.id}/register`);
  const [first, second, third] = await lines();
  // Nine days lie between the deposit and its line, more than the window of five, but the number
  // 8841 links them. Neither part of the 300 fits a whole movement, so nothing is suggested for
  // those.
  expect(await owner.get(`/bank/statements/${statement_id}/suggestions?date_window_days=5`)).toEqual({
    suggestions: [{ lineId: third.id, journalId: received.id, reason: 'reference' }],
  });

  const reason = 'Seen on the statement';
  const match = (line: Answer, entry: Answer, amount_minor: string, id = uuid()) =>
    owner.post('/bank/match-allocations', {
      reason,
      allocations: [
        { id, bank_account_id: bank.id, statement_line_id: line.id, journal_entry_id: entry.id, amount_minor },
      ],
    });
  const again = uuid();
  await match(first, paid, '-10000', again);
  // Under the same id this is the same match and changes nothing. Under a new id it is another
  // one, for which the line has no money left.
  await match(first, paid, '-10000', again);
  await expect(match(first, paid, '-10000')).rejects.toMatchObject({ code: 'MATCH_AMOUNT' });
  // The line is money out and the deposit is money in, so they can't be matched, though the 500
  // would be large enough.
  await expect(match(second, received, '-20000')).rejects.toMatchObject({ code: 'MATCH_AMOUNT' });
  // A movement clears when nothing is left to match: of the -300.00, -200.00 are still open.
  expect((await register()).rows).toMatchObject([
    { cleared: 1, match_remaining_minor: '0' },
    { cleared: 0, match_remaining_minor: '-20000' },
    { cleared: 0, match_remaining_minor: '50000' },
  ]);
  await match(second, paid, '-20000');
  const takeBack = owner.post(`/cashbook/${paid.id}/reverse`, {});
  await expect(takeBack).rejects.toMatchObject({ code: 'MOVEMENT_MATCHED' });
  await match(third, received, '50000');
  // This takes the third line's match away again, so that the first try to lock has something
  // missing.
  await owner.post(`/bank/statement-lines/${third.id}/unmatch`, { reason });

  // Locks with the rows that had cleared by the given day, as the register tells them at that
  // moment, so it can be called again after each change.
  const lock = async (statement_balance: string, statement_date = '2026-01-31', id = uuid()) => {
    const { rows } = await register();
    const cleared = rows.filter((row: Answer) => row.cleared && row.cleared_on <= statement_date);
    const cleared_line_ids = cleared.map((row: Answer) => row.line_id);
    const body = { id, bank_account_id: bank.id, statement_date, statement_balance, cleared_line_ids, notes: '' };
    return owner.post('/reconciliation', body);
  };
  // What has cleared is 1,000.00 - 300.00 = 700.00 while the deposit is unmatched, and that isn't
  // 1,200.00.
  await expect(lock('1200.00')).rejects.toMatchObject({ code: 'RECONCILIATION_DIFFERENCE' });
  await match(third, received, '50000');
  // Even 0.01 too much is refused; there is no tolerance.
  await expect(lock('1200.01')).rejects.toMatchObject({ code: 'RECONCILIATION_DIFFERENCE' });
  const locked = uuid();
  const done = await lock('1200.00', '2026-01-31', locked);
  expect(done).toMatchObject({ id: locked, book_balance: '1200.00', difference: '0.00', status: 'completed' });
  // Sent again under the same id, the lock is answered with the first result. A new id for that
  // day is refused.
  expect(await lock('1200.00', '2026-01-31', locked)).toEqual(done);
  await expect(lock('1200.00')).rejects.toMatchObject({ code: 'ALREADY_RECONCILED' });

  const tooLate = owner.post(`/cashbook/${received.id}/reverse`, {});
  await expect(tooLate).rejects.toMatchObject({ code: 'MOVEMENT_RECONCILED' });

  // What is posted or imported into the locked days later isn't part of them.
  await move('withdrawal', '40', '2026-01-15');
  const { rows } = await register();
  // The withdrawal posted later stays open, although its date lies in the locked days.
  expect(rows.filter(({ cleared }: Answer) => !cleared)).toMatchObject([{ out: '40.00' }]);
  // The lock is returned as it was made, with the book balance of that time and without the 40.
  expect(await owner.get('/reconciliations')).toEqual([done]);
  // To unmatch a line of a locked movement would take the ground from under the lock.
  await expect(owner.post(`/bank/statement-lines/${third.id}/unmatch`, { reason })).rejects.toMatchObject({
    code: 'ACCOUNT_RECONCILED',
  });
  const late = terms(bank, { content: 'Date,Amount\n2026-01-15,-40', closing_balance_minor: '96000' });
  // A row from the locked days is no error. It is pointed out, so that somebody can look at it
  // before it is stored.
  expect(await owner.post('/bank/statements/import', { ...late, dry_run: true })).toMatchObject({
    error_count: 0,
    reconciled_rows: [{ row: 2 }],
  });
  // The bank still stands at 1,200.00, as the 40 hasn't cleared, while the books are at 1,160.00
  // already.
  expect(await lock('1200.00', '2026-02-27')).toMatchObject({ book_balance: '1160.00' });
  const [fee] = await owner.get(`/bank/statements/${(await bringIn(owner, late)).statement_id}/lines`);
  // Once the line of the late statement is matched, the 40 count as cleared, and the next lock
  // needs 1,160.00.
  await match(fee, { id: rows.find(({ out }: Answer) => out === '40.00').entry_id }, '-4000');
  expect(await lock('1160.00', '2026-02-28')).toMatchObject({ book_balance: '1160.00' });

  const summary = (day: string) => owner.get(`/bank/reconciliation-summary?bank_account_id=${bank.id}&as_of=${day}`);
  // No statement reaches back to that day, so there is nothing to compare the books with.
  await expect(summary('2026-01-01')).rejects.toMatchObject({ code: 'BANK_STATEMENT_REQUIRED' });
  // The balance is that of the statement up to 29 January, not of the one brought in later, whose
  // one row is from 15 January. 1,200.00 less the 1,160.00 in the books is 40.00.
  expect(await summary('2026-02-10')).toMatchObject({ statement_balance_minor: '120000', difference_minor: '4000' });

  const cashier = await server.hire(owner, 'cashier');
  await expect(cashier.get('/reconciliations')).rejects.toMatchObject({ status: 403 });
});

test('what no statement will ever show has cleared by itself', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const move = (amount: string, date: string) =>
    owner.post('/cashbook/transaction', { type: 'charge', amount, date, bank_account_id: bank.id });
  // The amount tells which movement it is, and the day tells when it cleared, with null for one
  // that is still open.
  const states = async () => {
    const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
    return rows.map(({ out, cleared_on }: Answer) => [out, cleared_on]);
  };
  await move('100', '2026-01-15');
  await move('30', '2026-02-20');
  // Before there is any statement, just the opening balance counts as cleared, on its own day.
  expect(await states()).toEqual([
    ['0.00', '2026-01-01'],
    ['100.00', null],
    ['30.00', null],
  ]);

  // The first statement begins in February, with just what the books had by then.
  const february = { content: 'Date,Amount\n2026-02-03,-1', opening_balance_minor: '90000' };
  // The statement opens at 900.00, which is 1,000.00 less the charge of January, so the bank must
  // have seen that charge before.
  await bringIn(owner, terms(bank, { ...february, closing_balance_minor: '89900' }));
  // The January charge clears on its own day, while the one of 20 February lies after the start
  // and waits for a statement line.
  expect((await states()).slice(1)).toEqual([
    ['100.00', '2026-01-15'],
    ['30.00', null],
  ]);

  // The bank never saw what was taken back.
  const mistake = await move('40', '2026-02-21');
  // The charge and its reversal come to nothing together, so both have cleared and just the 30.00
  // remain.
  await owner.post(`/cashbook/${mistake.id}/reverse`, {});
  const outstanding = (await states()).filter(([, day]: Answer) => day === null);
  expect(outstanding).toEqual([['30.00', null]]);
});

test('card payments clear once the fee that the bank kept back is in the books', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const move = (type: string, amount: string, date: string) =>
    owner.post('/cashbook/transaction', { type, amount, date, bank_account_id: bank.id });
  const sales = [await move('deposit', '1000', '2026-01-05'), await move('deposit', '500', '2026-01-08')];
  sales.push(await move('deposit', '400', '2026-01-09'));
  // Money drawn is never kept back, though it is as much as a fee.
  await move('withdrawal', '30', '2026-01-20');
  // The bank kept back 30, 15 and 12 of the three payments. With the 12 paid on 2 February the
  // account comes to 1,000.00 + 970 + 485 + 388 + 12 = 2,855.00.
  const content = 'Date,Amount\n2026-01-06,970\n2026-01-09,485\n2026-01-10,388\n2026-02-02,12';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '285500' }));
  const lines = await owner.get(`/bank/statements/${statement_id}/lines`);
  // Matches a line with its whole amount, so a deposit of 1,000 that came in as 970 is left with
  // 30 open.
  const match = (line: Answer, entry: Answer) =>
    owner.post('/bank/match-allocations', {
      reason: 'Card payments of the day',
      allocations: [
        {
          id: uuid(),
          bank_account_id: bank.id,
          statement_line_id: line.id,
          journal_entry_id: entry.id,
          amount_minor: line.amount_minor,
        },
      ],
    });
  // Leaves out the opening balance and puts a minus before money that went out, so a fee can be
  // told from a payment.
  const cleared = async () => {
    const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
    return rows
      .slice(1)
      .filter((row: Answer) => row.cleared)
      .map((row: Answer) => [row.in === '0.00' ? `-${row.out}` : row.in, row.cleared_on]);
  };
  for (const at of [0, 1, 2]) await match(lines[at], sales[at]);
  // The 30 missing from the first payment equal the withdrawal of 30, but that one doesn't settle
  // them.
  expect(await cleared()).toEqual([]);

  // The fees of two come on one bill, whichever is entered first.
  await move('charge', '27', '2026-01-31');
  // 27 is what the second and the third payment lack, 15 + 12, but the first one still lacks its
  // 30, so nothing clears yet.
  expect(await cleared()).toEqual([]);
  await move('charge', '30', '2026-01-05');
  // The charge of 30 goes with the first payment, and both clear on 6 January, the day the bank
  // paid the 970, not on the day of either entry.
  const first = [
    ['1000.00', '2026-01-06'],
    ['-30.00', '2026-01-06'],
  ];
  // The 27 settle two payments at once. All three clear on 10 January, when the later of the two
  // was paid.
  const rest = ['500.00', '400.00', '-27.00'].map((amount) => [amount, '2026-01-10']);
  expect(await cleared()).toEqual([...first, ...rest]);
  // It was no fee: the bank paid the rest of the last one later.
  await match(lines[3], sales[2]);
  // With 388 + 12 = 400 the third payment is complete without a fee. The 27 no longer fit the 15
  // that the second one lacks, so both of these are open again.
  expect(await cleared()).toEqual([...first, ['400.00', '2026-02-02']]);
});

test('a refund and the fee that a bank kept back together clear with the card payment', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const { id: customer } = await owner.post('/customers', { name: 'Ayesha' });
  const paid = { party_id: customer, payment_method: 'card', cash_account_id: bank.account_id };
  await owner.post('/payments', { ...paid, amount: '500', accounting_treatment: 'advance' });
  const refund = { amount: '200', reason: 'Ordered too much', method: 'card', cash_account_id: bank.account_id };
  await owner.post(`/customers/${customer}/refund`, refund);
  // The bank paid 500 - 200 for the refund - 15 as its fee = 285, in one line.
  const content = 'Date,Amount\n2026-03-10,285';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '128500' }));
  const [line] = await owner.get(`/bank/statements/${statement_id}/lines`);
  const register = async () => (await owner.get(`/bank-accounts/${bank.id}/register`)).rows;
  // The first row of the register is the opening balance and the second is the card payment, the
  // one entry this line is matched with.
  const ids = {
    bank_account_id: bank.id,
    statement_line_id: line.id,
    journal_entry_id: (await register())[1].entry_id,
  };
  // This leaves 500 - 285 = 215 of the payment open, which the refund of 200 can't explain alone.
  const allocations = [{ id: uuid(), ...ids, amount_minor: line.amount_minor }];
  await owner.post('/bank/match-allocations', { reason: 'Paid by card', allocations });
  // With the charge of 15 the rest comes out, so payment, refund and fee all clear, though neither
  // of the last two was matched itself.
  await owner.post('/cashbook/transaction', { type: 'charge', amount: '15', bank_account_id: bank.id });
  expect((await register()).map((row: Answer) => [row.in, row.out, row.cleared])).toEqual([
    ['1000.00', '0.00', 1],
    ['500.00', '0.00', 1],
    ['0.00', '200.00', 1],
    ['0.00', '15.00', 1],
  ]);
});

test('what was left open when an account was locked is matched later', async ({ server }) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const move = (type: string) =>
    owner.post('/cashbook/transaction', { type, amount: '50', date: '2026-01-12', bank_account_id: bank.id });
  const entries = [await move('withdrawal'), await move('deposit')];
  // Both amounts are in the books too, so statement and register agree at 1,000.00 without any
  // match.
  const content = 'Date,Amount\n2026-01-11,-50\n2026-01-12,50';
  const { statement_id } = await bringIn(owner, terms(bank, { content, closing_balance_minor: '100000' }));
  // Locks with whatever has cleared and returns how many rows that was, the opening balance
  // included.
  const lock = async (statement_date: string) => {
    const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
    const cleared_line_ids = rows.filter(({ cleared }: Answer) => cleared).map(({ line_id }: Answer) => line_id);
    const balance = { bank_account_id: bank.id, statement_date, statement_balance: '1000' };
    await owner.post('/reconciliation', { id: uuid(), ...balance, cleared_line_ids, notes: '' });
    return cleared_line_ids.length;
  };
  // Together they come to nothing, so nobody missed them.
  expect(await lock('2026-01-31')).toBe(1);

  const path = `/bank/statements/${statement_id}`;
  const { suggestions } = await owner.get(`${path}/suggestions`);
  // The lock of January doesn't hide what it left open: both entries are still suggested, in the
  // order of the lines.
  expect(suggestions).toMatchObject(entries.map(({ id }) => ({ journalId: id })));
  const lines = await owner.get(`${path}/lines`);
  const reason = 'Overlooked in January';
  const allocations = lines.map(({ id, amount_minor }: Answer, at: number) => ({
    id: uuid(),
    bank_account_id: bank.id,
    statement_line_id: id,
    journal_entry_id: entries[at].id,
    amount_minor,
  }));
  const takeBack = () => owner.post(`/bank/statement-lines/${lines[0].id}/unmatch`, { reason });
  await owner.post('/bank/match-allocations', { reason, allocations });
  // The January lock doesn't include these two, so their match may still be taken back.
  expect(await takeBack()).toMatchObject({ removed: 1 });
  // The first match was removed, so the line is matched once more under a new id.
  await owner.post('/bank/match-allocations', { reason, allocations: [{ ...allocations[0], id: uuid() }] });
  // The opening balance and the two movements make three. From now on they belong to a lock, and
  // the same request to unmatch is refused.
  expect(await lock('2026-02-28')).toBe(3);
  await expect(takeBack()).rejects.toMatchObject({ code: 'ACCOUNT_RECONCILED' });
});

test('books that were kept for a while are locked with their first statement, whatever was on its way or put right', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const move = (type: string, amount: string, date: string) =>
    owner.post('/cashbook/transaction', { id: uuid(), type, amount, date, bank_account_id: bank.id });
  // Three deposits of 700 and three withdrawals of 400 give many equal amounts, so single rows
  // can't be told apart by their amount.
  for (const day of ['05', '12', '19']) await move('deposit', '700', `2026-01-${day}`);
  for (const day of ['06', '13', '20']) await move('withdrawal', '400', `2026-01-${day}`);
  const double = await move('deposit', '700', '2026-01-19');
  // Of these cheques the bank has paid one in February, and none before.
  const cheque = await move('withdrawal', '70', '2026-01-30');
  await move('withdrawal', '35', '2026-01-31');
  await owner.post(`/cashbook/${double.id}/reverse`, {});
  // The account had 950.00 when the books began, not 1,000.00.
  const equity = (await owner.get('/accounts')).find(({ code }: Answer) => code === '3900').id;
  // This takes 50 off the account with a date in March, after the statement, though it corrects
  // the balance the books began with.
  const lines = [
    { account_id: equity, debit: '50', credit: '0' },
    { account_id: bank.account_id, debit: '0', credit: '50' },
  ];
  await owner.post('/journal', { entry_date: '2026-03-09', lines });

  const february = { content: 'Date,Amount\n2026-02-03,-70', opening_balance_minor: '185000' };
  // The opening balance is 1,000 + 2,100 - 1,200 - 50 = 1,850.00. The deposit entered twice is
  // gone with its reversal, and the cheques of 70 and 35 are left out, as the bank hadn't paid
  // them by then.
  const { statement_id } = await bringIn(owner, terms(bank, { ...february, closing_balance_minor: '178000' }));
  const { suggestions } = await owner.get(`/bank/statements/${statement_id}/suggestions`);
  // Of all the old entries just the cheque of 70 is still open for this line; the others have
  // cleared before the statement began.
  expect(suggestions).toMatchObject([{ journalId: cheque.id }]);
  const [{ lineId: statement_line_id }] = suggestions;
  const match = { statement_line_id, journal_entry_id: cheque.id, amount_minor: '-7000' };
  const allocations = [{ id: uuid(), bank_account_id: bank.id, ...match }];
  await owner.post('/bank/match-allocations', { reason: 'Seen on the statement', allocations });
  const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
  // For the lock to come out, the correction of March has to be among these rows: 1,850.00 less
  // the cheque is 1,780.00.
  const cleared = rows.filter((row: Answer) => row.cleared && row.cleared_on <= '2026-02-28');
  await owner.post('/reconciliation', {
    id: uuid(),
    bank_account_id: bank.id,
    statement_date: '2026-02-28',
    statement_balance: '1780',
    notes: '',
    cleared_line_ids: cleared.map(({ line_id }: Answer) => line_id),
  });
  // The cheque of 35 is open because the sums say so and nobody did, which is why it is marked as
  // presumed.
  expect(rows.filter((row: Answer) => !row.cleared)).toMatchObject([{ out: '35.00', is_presumed: true }]);
});

test('however many cheques were on their way when the first statement began, somebody can say which', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  const move = (type: string, amount: string, date: string) =>
    owner.post('/cashbook/transaction', { id: uuid(), type, amount, date, bank_account_id: bank.id });
  await move('deposit', '500', '2026-01-05');
  const cheques: string[] = [];
  // The five cheques come to 83. The first statement opens at 1,500.00, the 1,000 and the 500,
  // without any of them.
  for (const amount of ['11', '13', '17', '19', '23']) {
    cheques.push((await move('withdrawal', amount, '2026-01-30')).id);
  }
  const february = { content: 'Date,Amount\n2026-02-03,60', opening_balance_minor: '150000' };
  await bringIn(owner, terms(bank, { ...february, closing_balance_minor: '156000' }));
  const asked = () => owner.get(`/bank/on-their-way?bank_account_id=${bank.id}`);
  const open = await asked();
  // The page's own reader gets the real answer of the server, so both must agree on its form; it
  // turns the amount into a bigint.
  expect(readOpenAtFirst(open)).toMatchObject({ day: '2026-02-03', missing: -8300n });
  expect(open).toMatchObject({ day: '2026-02-03', missing_minor: '-8300' });
  // The deposit can be chosen as well, so there are more rows than cheques, and the missing amount
  // has to tell whether a choice is right.
  expect(open.rows).toHaveLength(6);
  const say = (entry_ids: readonly string[]) =>
    owner.post('/bank/on-their-way', { bank_account_id: bank.id, entry_ids });
  // Without the first cheque the others come to 72 and not 83, so the choice is refused.
  await expect(say(cheques.slice(1))).rejects.toMatchObject({ code: 'ON_THEIR_WAY' });
  await say(cheques);
  // The same answer may be given twice.
  await say(cheques);
  const { rows } = await owner.get(`/bank-accounts/${bank.id}/register`);
  const waiting = rows.filter(({ cleared }: Answer) => !cleared);
  // All five stay open, and none is presumed any more, since somebody has named them.
  expect(waiting.map(({ out, is_presumed }: Answer) => [out, is_presumed])).toEqual(
    ['11.00', '13.00', '17.00', '19.00', '23.00'].map((out) => [out, false]),
  );
});

test('a statement that was read wrongly is taken out and comes in anew, unless something leans on it', async ({
  server,
}) => {
  const owner = await server.signUp();
  const bank = await openBank(owner);
  // The second of January and the twelfth, as Americans write them.
  const file = { content: 'Date,Amount\n01/02/2026,-5\n01/12/2026,-5', closing_balance_minor: '99000' };
  const read = (date_format: string) => terms(bank, { ...file, date_format });
  // With the day first these would be 1 February and 1 December, and the preview names the second
  // row as wrong.
  const wrong = await owner.post('/bank/statements/import', { ...read('DD/MM/YYYY'), dry_run: true });
  expect(wrong).toMatchObject({ error_count: 1, errors: [{ line: 3 }] });

  const first = await bringIn(owner, read('MM/DD/YYYY'));
  // The first of these rows is known from the statement before, so this one stores just the row of
  // 13 January: 995 - 5 - 1 = 989.
  const content = 'Date,Amount\n2026-01-12,-5\n2026-01-13,-1';
  const next = await bringIn(
    owner,
    terms(bank, { content, opening_balance_minor: '99500', closing_balance_minor: '98900' }),
  );
  expect(next).toMatchObject({ line_count: 1 });
  const remove = ({ statement_id }: Answer) => owner.delete(`/bank/statements/${statement_id}`);
  // The later statement dropped its row of 12 January because this one has it. Without this one
  // the movement would be missing, so the later one has to go first.
  await expect(remove(first)).rejects.toMatchObject({ code: 'STATEMENT_NEEDED' });
  await remove(next);

  const fee = { type: 'charge', amount: '5', date: '2026-01-02', bank_account_id: bank.id };
  const { id: journal_entry_id } = await owner.post('/cashbook/transaction', fee);
  const [line] = await owner.get(`/bank/statements/${first.statement_id}/lines`);
  const match = { id: uuid(), bank_account_id: bank.id, statement_line_id: line.id, journal_entry_id };
  const reason = 'Seen on the statement';
  await owner.post('/bank/match-allocations', { reason, allocations: [{ ...match, amount_minor: '-500' }] });
  // A match leans on the line as well, and has to be taken back before the statement can go.
  await expect(remove(first)).rejects.toMatchObject({ code: 'STATEMENT_MATCHED' });
  await owner.post(`/bank/statement-lines/${line.id}/unmatch`, { reason });
  // Both lines go, and the same file is then accepted again instead of being refused as already
  // imported.
  expect(await remove(first)).toMatchObject({ removed: 2 });
  expect(await bringIn(owner, read('MM/DD/YYYY'))).toMatchObject({ line_count: 2 });
});

/** Matches each line of a statement with what is suggested for it, and tells how many there were. */
async function matchAll(owner: Client, bank_account_id: string, statement: string): Promise<number> {
  // The wide window lets dates some weeks apart still find each other. A line without a suggestion
  // is passed over in silence, so a caller who needs all of them has to compare the number
  // returned.
  const { suggestions } = await owner.get(`/bank/statements/${statement}/suggestions?date_window_days=90`);
  const lines: Answer[] = await owner.get(`/bank/statements/${statement}/lines`);
  // The amount is taken from the statement line with its sign, so each suggested line is matched
  // in full.
  const allocations = suggestions.map(({ lineId, journalId }: Answer) => ({
    id: uuid(),
    bank_account_id,
    statement_line_id: lineId,
    journal_entry_id: journalId,
    amount_minor: lines.find(({ id }) => id === lineId).amount_minor,
  }));
  // All matches go in one request, under fresh ids.
  await owner.post('/bank/match-allocations', { reason: 'Seen on the statement', allocations });
  return allocations.length;
}
