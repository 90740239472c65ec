/*
 * The page's API client runs here against a scripted network and a clock that moves only when a
 * test advances it. The tests cover repeats and time limits, whose session an answer belongs to,
 * and what the server may want from the person before it accepts a request. Replies are queued for
 * one method and path, may be functions that run when the request arrives, and the last one serves
 * whatever follows. A request that needs time is therefore started first, then the clock is
 * advanced, and only then is its promise awaited.
 */
import { describe, expect, vi } from 'vitest';
import { definiteRefusal } from '../../../public/shared/api-error.ts';
import { connectionLost } from '../../fakes/network.ts';
import { test } from './client.ts';

const busy = { status: 503, body: { error: 'The server is busy' } };
/**
 * As a function it throws when the request arrives, so each attempt meets an error of its own.
 */
const lost = () => {
  throw connectionLost();
};

describe('the road to the server', () => {
  test('a read is tried three times, a write once', async ({ page }) => {
    page.network.answer('GET /api/reports/tax', busy, lost, { body: { due: '12.50' } });
    const report = page.client.get('/reports/tax?year=2026');
    // The first attempt fails at once, and up to 249 ms nothing follows it. By 1000 ms the two
    // pauses are over and the third reply has arrived.
    await page.advance(249);
    expect(page.network.requests).toHaveLength(1);
    await page.advance(751);
    expect(await report).toEqual({ due: '12.50' });
    expect(page.client.referenceReadSource(await report)).toBe('server');

    page.network.answer('POST /api/notes', busy);
    await expect(page.client.post('/notes', {})).rejects.toMatchObject({ status: 503, code: 'SERVER_ERROR' });
    // Three attempts of the read and a single one of the write.
    expect(page.network.requests).toHaveLength(4);
  });

  test('a list that forms choose from is read once new records have been sent', async ({ page }) => {
    const asked: number[] = [];
    // Notes how many requests had gone out when the new records were sent. The expected [0] says
    // two things: it ran once, and it ran before the list was read, so a supplier added offline
    // can be in that list.
    const sendNewRecords = async () => void asked.push(page.network.requests.length);
    vi.stubGlobal('ZarlenOpeningBooks', { sendNewRecords, isOfflineSession: () => false });
    page.network.answer('GET /api/suppliers', { body: [] });
    await page.client.get('/suppliers?status=active');
    expect([asked, page.network.requests.length]).toEqual([[0], 1]);
  });

  // Neither case brings an HTTP answer, so the error has status 0 and only its code tells them
  // apart.
  test.for([
    ['silence', () => new Promise<never>(() => {}), 'API_TIMEOUT'],
    ['a lost connection', lost, 'API_UNREACHABLE'],
  ] as const)('%s ends a read as %s', async ([, answer, code], { page }) => {
    page.network.answer('GET /api/reports/tax', answer);
    // The catch is attached before the clock moves, because the rejection comes while the test is
    // still advancing it and would otherwise count as unhandled.
    const failure = page.client.get('/reports/tax').catch((error: unknown) => error);
    // Three attempts of 12 seconds each make 36 seconds, and one more second covers the two pauses
    // between them.
    await page.advance(3 * 12_000 + 1_000);
    expect(await failure).toMatchObject({ status: 0, code });
    expect(page.network.requests).toHaveLength(3);
  });

  const silent = () => new Promise<never>(() => {});
  const saved = { body: { id: 'n1' } };
  const taken = (code: string, status = 409) => ({ status, body: { error: 'No', code } });
  // A sign-in page of a network answers in the server's place. Its 403 looks like a refusal, but
  // the HTML body shows that it doesn't come from the API.
  const gate = () => new Response('<h1>Hotel wifi</h1>', { status: 403, headers: { 'content-type': 'text/html' } });

  // After the answers come the key, the number of requests after which the write succeeds, and the
  // number expected where it doesn't. Where the third is undefined the write has to end in
  // API_TIMEOUT, even if its repeat was refused: the silent first sending may have been carried
  // out, so nobody can say that nothing was saved.
  test.for([
    ['goes out again by itself', [silent, saved], 'key', 2],
    ['goes out twice at most where the server is only busy', [silent], 'key', undefined, 2],
    ['waits while its first sending is in work', [silent, taken('IDEMPOTENCY_IN_FLIGHT'), saved], 'key', 3],
    ['isn’t taken for refused when only its repeat is', [silent, taken('AUTH_REQUIRED', 401)], 'key', undefined],
    ['isn’t taken for refused when a Wi-Fi asks for a sign-in', [silent, gate], 'key', undefined],
    ['goes out once where nobody would know a repeat', [silent, saved], '', undefined],
  ] as const)('on a silent line a write %s', async ([, answers, key, sent, most], { page }) => {
    page.network.answer('POST /api/notes', ...answers);
    const headers = key ? { 'Idempotency-Key': key } : {};
    const end = page.client.postToServer('/notes', { text: 'Call' }, { headers }).catch((error: unknown) => error);
    // Twelve seconds bound the whole write, its repeats included, unlike a read, where each
    // attempt has that long.
    await page.advance(12_000);
    expect(await end).toMatchObject(sent ? saved.body : { code: 'API_TIMEOUT' });
    const { requests } = page.network;
    // Keyed rows that give no number leave the count open; without a key it has to be one.
    if (sent || most || !key) expect(requests).toHaveLength(sent ?? most ?? 1);
    for (const { headers, body } of requests) {
      // A repeat must carry the key and the body of the first sending, or the server would take it
      // for a second note.
      expect([headers.get('Idempotency-Key') ?? '', body]).toEqual([key, requests[0]?.body]);
    }
  });

  test.for([
    ['is dead', 1],
    ['is only slow, as others are answered', 0],
  ] as const)('a silent line that %s is looked at %i times', async ([line, asked], { page }) => {
    // Stands in for the monitor that the client reports to; dropDead is counted to see whether the
    // line was suspected.
    const monitor = { answers: 0, dropDead: vi.fn(async () => true) };
    vi.stubGlobal('networkManager', monitor);
    page.network.answer('POST /api/notes', silent, saved);
    page.network.answer('GET /api/tables', { body: [] });
    const end = page.client.postToServer('/notes', {}, { headers: { 'Idempotency-Key': 'key' } });
    await page.advance(1_000);
    // An answer to another request during the silence proves that the line works, so it needn't be
    // dropped. The write is repeated and gets its answer within three seconds in both cases.
    if (line !== 'is dead') await page.client.get('/tables');
    await page.advance(2_000);
    expect([await end, monitor.dropDead.mock.calls.length]).toEqual([saved.body, asked]);
  });

  test('a write that went out again gets its answer, though its first line breaks meanwhile', async ({ page }) => {
    // The repeat needs two seconds for its answer and has it by the fifth, so it goes out by the
    // third at the latest. The first sending breaks at four seconds, and that failure must not
    // decide the write.
    page.network.answer(
      'POST /api/notes',
      () => page.timers.wait(4_000).then(lost),
      () => page.timers.wait(2_000).then(() => saved),
    );
    const end = page.client.postToServer('/notes', {}, { headers: { 'Idempotency-Key': 'key' } });
    await page.advance(5_000);
    expect(await end).toEqual(saved.body);
  });

  test('an answer that breaks off is asked for again, a malformed one never', async ({ page }) => {
    const json = { headers: { 'content-type': 'application/json' } };
    // Status and headers arrive in order and the error comes only when the body is read, which is
    // a different place from a request that fails as a whole.
    const broken = () => new Response(new ReadableStream({ pull: (body) => body.error(connectionLost()) }), json);
    page.network.answer('GET /api/tables', { body: [1] });
    // Only the first call is replaced. The repeat, due after 250 ms, reaches the scripted network
    // and gets [1].
    vi.spyOn(page.network, 'fetch').mockImplementationOnce(async () => broken());
    const tables = page.client.get('/tables');
    await page.advance(250);
    expect(await tables).toEqual([1]);

    // This body arrives completely and is merely cut JSON, so asking again would promise nothing
    // better. The clock isn't advanced here, and a pause before a repeat would leave the test
    // hanging.
    page.network.answer('GET /api/tables', new Response('{"rows": [', json));
    await expect(page.client.get('/tables')).rejects.toMatchObject({ status: 200, code: 'API_PROTOCOL_ERROR' });
    page.network.answer(
      'POST /api/notes',
      new Response('<h1>Hotel wifi</h1>', { headers: { 'content-type': 'text/html' } }),
    );
    const hotel = await page.client.post('/notes', {}).catch((error: unknown) => error);
    expect(hotel).toMatchObject({ code: 'API_PROTOCOL_ERROR' });
    // A page in the server's place doesn't show what became of the write, so the caller may not
    // treat it as refused.
    expect(definiteRefusal(hotel)).toBe(false);
  });

  test('a caller who cancels between two attempts hears of that and of nothing else', async ({ page }) => {
    page.network.answer('GET /api/reports/tax', busy);
    const wish = new AbortController();
    const report = page.client.get('/reports/tax', { signal: wish.signal });
    // Lets the busy answer come in first, so that the cancellation falls into the pause before the
    // second attempt.
    await page.settle();
    wish.abort();
    await expect(report).rejects.toMatchObject({ name: 'AbortError', message: 'Cancelled' });
    // Well beyond the pauses of a read, so a timer that was left running would show up as a second
    // request.
    await page.advance(5_000);
    expect(page.network.requests).toHaveLength(1);
  });

  test('the server is told who asks for which business, and never by the caller', async ({ page }) => {
    page.client.setApiToken('bearer of Ayesha');
    page.network.answer('GET /api/products', { body: [] });
    // The caller's tenant has to give way to the business that is signed in, while its request id
    // is kept. The path works without a leading slash too.
    await page.client.get('products', { headers: { 'X-Expected-Tenant': 'other', 'X-Request-ID': 'r1' } });
    const headers = Object.fromEntries(page.network.requests.at(-1)?.headers ?? []);
    expect(headers).toMatchObject({
      authorization: 'Bearer bearer of Ayesha',
      'x-expected-tenant': 'shop',
      'x-request-id': 'r1',
    });
  });

  test('a write is announced before and after, also when it fails', async ({ page }) => {
    const heard = page.hear('zarlen:server-write');
    page.network.answer('PUT /api/notes/1', () => {
      // The handler runs while the request is on its way, so exactly one announcement may have
      // been heard by now; the second follows the failure.
      expect(heard).toHaveLength(1);
      return { status: 422, body: { error: 'Too long', code: 'INVALID_FIELD', rows: [3] } };
    });
    await expect(page.client.put('/notes/1', {})).rejects.toMatchObject({
      message: 'Too long',
      code: 'INVALID_FIELD',
      body: { rows: [3] },
    });
    expect(heard).toHaveLength(2);

    // It only asks, and no page reads its figures anew for that.
    page.network.answer('POST /api/submission-status', { body: { state: 'missing' } });
    await page.client.postToServer('/submission-status', {});
    expect(heard).toHaveLength(2);
  });
});

describe('whose answer it is', () => {
  test('what arrives after a change of business reaches nobody', async ({ page }) => {
    page.network.answer('GET /api/customers', () => {
      // Signs in again while the request is on its way, so the answer comes back to a session that
      // didn't ask for it.
      page.signIn('owner');
      return { body: ['somebody else’s customer'] };
    });
    await expect(page.client.get('/customers')).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
  });

  test('an ended session leads to the sign-in, and nothing is asked until somebody signs in', async ({ page }) => {
    const heard = page.hear('zarlen:session-cleared', 'zarlen:online-auth-expired');
    // This one answer serves the repeat as well. A single 401 isn't believed yet; the second ends
    // the session, and the session is cleared before the expiry is announced.
    page.network.answer('GET /api/customers', { status: 401, body: { error: 'Gone' } });
    await expect(page.client.get('/customers')).rejects.toMatchObject({
      code: 'AUTH_REQUIRED',
      message: 'Your session expired. Sign in again; queued offline work has not been deleted.',
    });
    expect(heard.map(({ name }) => name)).toEqual(['zarlen:session-cleared', 'zarlen:online-auth-expired']);
    expect(page.address.hash).toBe('#/login');

    // The client refuses this by itself, before it reaches the network.
    await expect(page.client.get('/customers')).rejects.toThrow('Sign in online again.');
    // Asked twice, and not a third time.
    expect(page.network.requests).toHaveLength(2);
    // The sign-in has to pass the block, or nobody could ever lift it.
    page.network.answer('POST /api/auth/login', { body: {} });
    await page.client.post('/auth/login', {});
    page.signIn('owner');
    page.network.answer('GET /api/customers', { body: [] });
    expect(await page.client.get('/customers')).toEqual([]);
  });
});

test('each sale names the last one that this browser saved in the business', async ({ page }) => {
  page.network.answer('POST /api/sales', { body: { id: 's1', invoice_no: 'INV-000007' } });
  // The same reply serves both sales. The first has no predecessor to name, and the second takes
  // the number from the invoice_no in the first answer.
  for (let again = 0; again < 2; again += 1) await page.client.postToServer('/sales', {});
  const named = page.network.requests.map(({ headers }) => headers.get('x-last-invoice'));
  expect(named).toEqual([null, 'INV-000007']);
});

test('who signs in in another tab while a sale is under way ends no session here', async ({ page }) => {
  const heard = page.hear('zarlen:session-cleared', 'zarlen:session-taken');
  const answers = [
    { status: 401, body: { error: 'Gone', code: 'AUTH_REQUIRED' } },
    { status: 409, body: { error: 'Somebody else', code: 'PERSON_CHANGED' } },
  ];
  // The 401 alone would look like an ended session. The repeat then finds that somebody else has
  // signed in, so only session-taken may be heard and nothing is cleared.
  page.network.answer('GET /api/customers', () => answers.shift() ?? { body: [] });
  await expect(page.client.get('/customers')).rejects.toMatchObject({ code: 'PERSON_CHANGED' });
  expect(heard.map(({ name }) => name)).toEqual(['zarlen:session-taken']);
});

describe('what the server first wants to hear from the person', () => {
  const wantsPassword = { status: 403, body: { error: 'Confirm your password.', code: 'STEP_UP_REQUIRED' } };
  const wantsDate = { status: 422, body: { error: 'Far ahead', code: 'FUTURE_DATE_CONFIRMATION_REQUIRED' } };

  test('a password: the request goes out once more under its key', async ({ page }) => {
    vi.stubGlobal('DodevaVtepUp', {
      // The client hands over its own way to post, so the password goes out between the two
      // sendings of the deletion, as the three paths below show.
      ask: async (post: (path: string, body: object) => Promise<unknown>) => {
        await post('/auth/step-up', { password: 'x' });
        return true;
      },
    });
    page.network.answer('POST /api/auth/step-up', { body: {} });
    page.network.answer('DELETE /api/customers/7', wantsPassword, { body: { deleted: true } });
    expect(await page.client.del('/customers/7')).toEqual({ deleted: true });
    expect(page.network.requests.map(({ path }) => path)).toEqual([
      '/api/customers/7',
      '/api/auth/step-up',
      '/api/customers/7',
    ]);
    // Now the repeat meets the same demand. It goes to the caller instead of raising the question
    // again, which could otherwise go round without end.
    page.network.answer('DELETE /api/customers/7', wantsPassword);
    await expect(page.client.del('/customers/7')).rejects.toMatchObject({ code: 'STEP_UP_REQUIRED' });
  });

  test('a far-future date: asked once, and only where there is one', async ({ page }) => {
    const confirm = vi.fn(async () => true);
    // Knows the date of a sale and of nothing else, which the last case below depends on.
    const dateOf = (body?: { sale_date?: string }) => body?.sale_date ?? null;
    vi.stubGlobal('ZarlenFutureDate', { dateOf, confirm });
    page.network.answer('POST /api/sales', wantsDate, { body: { id: 's1' } });
    expect(await page.client.postToServer('/sales', { sale_date: '2027-01-01' })).toEqual({ id: 's1' });
    expect(confirm).toHaveBeenCalledWith('Far ahead', '2027-01-01');
    const [first, second] = page.network.requests.map(({ headers }) => headers);
    expect(second?.get('x-confirm-future-date')).toBe('2027-01-01');
    // The confirmed request is still the same sale, so it may not go out under another key.
    expect(second?.get('idempotency-key')).toBe(first?.get('idempotency-key'));

    page.network.answer('POST /api/sales', wantsDate);
    // Without a date there is nothing to confirm: the server's error goes through, and the count
    // of questions stays at one.
    await expect(page.client.postToServer('/sales', {})).rejects.toThrow('Far ahead');
    expect(confirm).toHaveBeenCalledTimes(1);

    // The server names the day, whatever the form calls it.
    const named = { ...wantsDate.body, phrase: ['{date} is far ahead', { date: '2027-02-01' }] };
    page.network.answer('POST /api/payroll/advances', { ...wantsDate, body: named }, { body: { id: 'a1' } });
    // dateOf gives null for this body, so the date in the header can only come from the phrase in
    // the server's answer.
    await page.client.postToServer('/payroll/advances', { advance_date: '2027-02-01' });
    expect(page.network.requests.at(-1)?.headers.get('x-confirm-future-date')).toBe('2027-02-01');
  });

  test('a manager: nothing is posted and nothing is left to send', async ({ page }) => {
    // The server reports success here, though nothing has been posted yet. The client turns that
    // into an error, so that no caller takes the return for done, and marks it settled, so that
    // none keeps it for sending later.
    page.network.answer('POST /api/returns', { body: { pending_approval: true, approval_id: 'a1' } });
    await expect(page.client.post('/returns', {})).rejects.toMatchObject({
      status: 409,
      code: 'APPROVAL_REQUIRED',
      settled: true,
      approvalId: 'a1',
    });
  });
});
