/*
 * Checks that a write whose answer is lost is neither forgotten nor done twice. Each request is
 * kept in the device's database before it leaves, and goes only when an answer settles it. A
 * repeat first asks the server what became of the earlier sending, and sends again only if that is
 * allowed. The tests script the server through `answers` and read the traffic from `calls`, so the
 * order of the scripted answers has to match the order of questions and writes. `loseAnswer` sets
 * up the usual start, a kept request with an open outcome.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createSubmissionRecovery, type SubmissionRecovery } from '../../public/services/submission-recovery.ts';
import { ApiError } from '../../public/shared/api-error.ts';
import { listen } from '../../public/shared/events.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

const id = '018f2c4e-7a10-7000-8000-00000000000a';
const sale = { method: 'POST', body: { id, total: '10.00' } };
/**
 * Status 0 stands for no answer at all, so it's unknown whether the write was done.
 */
const lost = new ApiError('No answer', { status: 0, code: 'API_TIMEOUT' });
const refusal = (status: number, code = 'REQUEST_REJECTED') => new ApiError('Refused', { status, code });
const missing = { state: 'missing' };
const completed = (response_status: unknown, response_body: unknown) => ({
  state: 'completed',
  response_status,
  response_body,
});

let platform: FakePlatform;
let recovery: SubmissionRecovery;
/** What the server answers to writes and to questions, in turn; an error is thrown. */
let answers: unknown[];
/** What reached the server. */
let calls: string[];

beforeEach(() => {
  // A new factory means an empty database, so no request kept by one test can block the next.
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('Money', { functionalCurrency: () => 'PKR' });
  signIn();
  platform = fakePlatform();
  recovery = createSubmissionRecovery(platform);
  [answers, calls] = [[], []];
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Each call makes a new context object, although shop, user and generation stay the same. Within
 * one sign-in `context()` returns that same object.
 */
function signIn() {
  const context = { tenantId: 'shop', userId: id };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
}

async function reply(call: string): Promise<unknown> {
  calls.push(call);
  // Answers are used up in order. A function runs only at this moment, so it can look at or change
  // the state while the request is under way. With none left the answer is undefined.
  const answer = answers.shift();
  if (answer instanceof Error) throw answer;
  return typeof answer === 'function' ? answer() : answer;
}

/**
 * Writes are logged as method and key, questions as path with their two options, so `calls` shows
 * both which kind went out and how. `by` lets another tab submit the same thing.
 */
function submit(path = '/sales', options: object = sale, by = recovery) {
  return by.durableSubmission(
    path,
    by.recoveryOptions(options),
    ({ method, headers }) => reply(`${method} ${headers['Idempotency-Key']}`),
    (read, { serverOnly, cache }) => reply(`${read} ${serverOnly} ${cache}`),
  );
}

const ASKED = '/submission-status true no-store';
/**
 * The key is made from the document's id, so a repeat of the same document carries the same key.
 */
const SENT = `POST recovery-${id}`;
const kept = async () => (await recovery.pendingSubmissions()).length;

/** A first sending whose answer never came. */
async function loseAnswer(path = '/sales', options: object = sale) {
  answers = [lost];
  await expect(submit(path, options)).rejects.toBe(lost);
  // Clears the log, so that later checks see only the traffic of the repeat.
  calls = [];
}

describe('the first sending', () => {
  test('is kept before it leaves, and until its answer proves the result', async () => {
    const counts: number[] = [];
    listen(platform.page, 'zarlen:recovery-changed', async () => counts.push(await kept()));
    // Counts while the write is still unanswered: the request must be stored by then, hence 1.
    answers = [async () => ({ id, kept: await kept() })];
    expect(await submit()).toEqual({ id, kept: 1 });
    expect(calls).toEqual([SENT]);
    // The listener counts asynchronously, so its number may come after the answer and is polled
    // for.
    await expect.poll(() => counts).toEqual([0]);
  });

  // Only an outcome that is certain removes the request. After 408, 429, 500 or a write in work it
  // may still have been done, and an answer without the right id proves nothing. A hold is thrown
  // as well, but the server has it, so none is left.
  test.each([
    ['a refusal', refusal(422), 0],
    ['a time-out of the server', refusal(408), 1],
    ['too many requests', refusal(429), 1],
    ['a server that broke', refusal(500), 1],
    ['a write still in work', refusal(409, 'IDEMPOTENCY_IN_FLIGHT'), 1],
    ['no answer', lost, 1],
    ['another document', { id: 'other' }, 1],
    ['an empty answer', {}, 1],
    ['a hold for approval', { pending_approval: true, approval_id: 'a1' }, 0],
  ])('answered with %s leaves that many requests: %3$i', async (_what, answer, left) => {
    answers = [answer];
    await expect(submit()).rejects.toThrow();
    expect(await kept()).toBe(left);
  });

  test('keeps what was meant, whatever the form does meanwhile', async () => {
    const body = { ...sale.body, items: [{ qty: 1 }] };
    const sending = submit('/sales', { ...sale, body });
    // Changed right after the call and without any wait, so the copy has to be taken within the
    // call itself. For the same reason the answer can still be set below: the write hasn't left
    // yet.
    body.items = [];
    answers = [lost];
    await expect(sending).rejects.toBe(lost);
    expect((await recovery.pendingSubmissions())[0]?.body).toMatchObject({ items: [{ qty: 1 }] });
  });

  test('is the only one of its path, in every tab', async () => {
    let answer = (_: object) => {};
    // Holds the first write open until `answer` is called with its result.
    answers = [() => new Promise((resolve) => (answer = resolve))];
    const first = submit();
    const busy = { code: 'SUBMISSION_IN_FLIGHT' };
    await expect(submit()).rejects.toMatchObject(busy);
    // The first write leaves only after it's stored, so it's waited for. The refused second one
    // adds no call.
    await expect.poll(() => calls).toEqual([SENT]);
    const otherTab = createSubmissionRecovery(platform.otherTab());
    await expect(submit('/sales', sale, otherTab)).rejects.toMatchObject(busy);
    answer({ id });
    expect(await first).toEqual({ id });
    answers = [{ id }];
    // The path is free again once the first is settled, for the other tab too.
    expect(await submit('/sales', sale, otherTab)).toEqual({ id });
  });

  test('doesn’t leave without its copy', async () => {
    // The notes alone are 256,000 characters, so the copy can't be stored, and without it the
    // write is refused.
    const tooLarge = { ...sale, body: { id, notes: 'x'.repeat(256_000) } };
    await expect(submit('/sales', tooLarge)).rejects.toMatchObject({
      code: 'RECOVERY_STORAGE_UNAVAILABLE',
      cause: new Error('This submission is too large for safe device recovery'),
    });
    await loseAnswer();
    // Same path and id, but another total: this is no repeat of the kept request, so it has to
    // wait until that one is settled.
    const other = { ...sale, body: { id, total: '11.00' } };
    await expect(submit('/sales', other)).rejects.toMatchObject({ code: 'SUBMISSION_PENDING' });
    expect(calls).toEqual([]);
  });
});

describe('a repeat after a lost answer', () => {
  // The stored outcome is judged like a direct answer: 201 with the right id or a 422 ends the
  // matter, a 500 leaves it open. A status given as the text '201' isn't accepted. A 404 means
  // that the question itself isn't known, which says nothing about the write, so the request
  // stays.
  test.each([
    ['the saved result', completed(201, { id }), { id, replayed: true }, 0],
    ['a refusal', completed(422, { error: 'No stock', code: 'STOCK' }), { message: 'No stock', code: 'STOCK' }, 0],
    ['an outcome that stayed open', completed(500, {}), { status: 500, code: 'REQUEST_REJECTED' }, 1],
    ['a hold', completed(202, { pending_approval: true, approval_id: 'a1' }), { approvalId: 'a1' }, 0],
    ['another document', completed(200, { id: 'other' }), { code: 'SUBMISSION_UNCONFIRMED' }, 1],
    ['a redirection', completed(302, { id }), { code: 'SUBMISSION_UNCONFIRMED' }, 1],
    ['a status that is none', completed('201', { id }), { code: 'SUBMISSION_UNCONFIRMED' }, 1],
    ['a write in work', { state: 'in_progress' }, { code: 'SUBMISSION_UNCONFIRMED' }, 1],
    ['nothing readable', [], { code: 'SUBMISSION_UNCONFIRMED' }, 1],
    ['no such route', refusal(404), { code: 'RECOVERY_SERVER_OUTDATED' }, 1],
    ['no connection', lost, { code: 'RECOVERY_OFFLINE' }, 1],
  ])('asks first and sends nothing when told of %s', async (_what, told, outcome, left) => {
    await loseAnswer();
    answers = [told];
    // Turns a rejection into a value, so one comparison serves both results and errors.
    expect(await submit().catch((error) => error)).toMatchObject(outcome);
    expect(calls).toEqual([ASKED]);
    expect(await kept()).toBe(left);
  });

  test('goes out again under its first key when the server knows nothing of it', async () => {
    await loseAnswer();
    // Question, write, question. The refusal of the repeat doesn't tell what became of the first
    // sending, so the server is asked again. It still knows nothing, and the request stays
    // unsettled.
    answers = [missing, refusal(422), missing];
    await expect(submit()).rejects.toMatchObject({ status: 422, settled: false });
    expect(await kept()).toBe(1);
    answers = [missing, { id }];
    expect(await submit()).toEqual({ id });
    expect(calls).toEqual([ASKED, SENT, ASKED, ASKED, SENT]);
    expect(await kept()).toBe(0);
  });

  test('is over when the server refuses it and says that it never accepted it', async () => {
    await loseAnswer();
    // The same order, but the last answer shows the refusal as the recorded outcome, so the
    // request can go.
    answers = [missing, refusal(422), completed(422, { error: 'Refused' })];
    await expect(submit()).rejects.toMatchObject({ status: 422, settled: true });
    expect(await kept()).toBe(0);
  });

  test.each(['runs/calculate', 'runs/r1/approve', 'runs/r1/post', 'settlements/p1/reverse'])(
    'goes out again as payroll/%s, which is done once whoever asks for it',
    async (step) => {
      // The body has no id, only a key of its own; for these steps that is enough to send again.
      const options = { method: 'POST', body: {}, headers: { 'Idempotency-Key': 'own' } };
      await loseAnswer(`/payroll/${step}`, options);
      answers = [missing, refusal(422), missing];
      await expect(submit(`/payroll/${step}`, options)).rejects.toMatchObject({ status: 422 });
      expect(calls).toEqual([ASKED, 'POST own', ASKED]);
    },
  );

  test('never goes out again without an id by which the server would know it', async () => {
    // The same shape as the payroll requests, but on a path where a missing record isn't enough: a
    // second sending might make a second expense.
    const options = { method: 'POST', body: { amount: '5.00' }, headers: { 'Idempotency-Key': 'own' } };
    await loseAnswer('/expenses', options);
    answers = [missing];
    await expect(submit('/expenses', options)).rejects.toThrow('no supported client document ID');
    expect(calls).toEqual([ASKED]);
  });

  test('gives the answer also when the device can’t forget the request', async () => {
    answers = [
      () => {
        // Set up inside the answer, so that only the removal after it fails. The result still
        // reaches the caller, and the copy stays behind.
        vi.spyOn(IDBObjectStore.prototype, 'delete').mockImplementationOnce(() => {
          throw new DOMException('Disk error', 'UnknownError');
        });
        return { id };
      },
    ];
    expect(await submit()).toEqual({ id });
    expect(await kept()).toBe(1);
  });
});

test('an invoice that stands posted isn’t posted again', async () => {
  const path = `/invoices/${id}/post`;
  await loseAnswer(path);
  const posted = { id, status: 'paid', posted_entry_id: 'entry' };
  // The invoice itself is read here instead of the submission status. A paid one with an entry
  // counts as posted, and that entry's id is returned as `transactionId`.
  answers = [posted];
  expect(await submit(path)).toEqual({ ...posted, transactionId: 'entry', replayed: true });
  expect(calls).toEqual([`/invoices/${id} true no-store`]);

  await loseAnswer(path);
  // A draft shows that posting hasn't happened, so the write follows the question.
  answers = [{ id, status: 'draft' }, { id }];
  expect(await submit(path)).toEqual({ id });
  expect(calls[1]).toBe(SENT);
});

test('a payment that its invoice shows is repeated as a replay', async () => {
  const payment = { method: 'POST', body: { id: 'p1' } };
  await loseAnswer('/invoices/i1/payment', payment);
  // The invoice is read first, then the payment under it. Both fit, so the write goes out under
  // its old key and the answer is marked as a replay.
  answers = [{ id: 'i1' }, { id: 'p1', document_id: 'i1' }, { paymentId: 'p1' }];
  expect(await submit('/invoices/i1/payment', payment)).toEqual({ paymentId: 'p1', replayed: true });
  expect(calls).toEqual(['/invoices/i1 true no-store', '/invoices/i1/payment/p1 true no-store', 'POST recovery-p1']);

  await loseAnswer('/invoices/i1/payment', payment);
  // The payment belongs to another invoice, so it proves nothing for this one.
  answers = [{ id: 'i1' }, { id: 'p1', document_id: 'i2' }];
  await expect(submit('/invoices/i1/payment', payment)).rejects.toMatchObject({ code: 'SUBMISSION_UNCONFIRMED' });
});

test('a pharmacy’s record proves its write where the server has lost the key', async () => {
  const fingerprint = 'a'.repeat(64);
  const record = { id, name: 'Ali', request_fingerprint: fingerprint };
  const answer = { kind: 'dispensers', id, record, replayed: false, request_fingerprint: fingerprint };
  const dispenser = { method: 'POST', body: { id, name: 'Ali' } };
  await loseAnswer('/pharmacy/dispensers', dispenser);
  // The status knows nothing, but the record with the same id and fingerprint is found, so no
  // second write is sent.
  answers = [missing, answer];
  expect(await submit('/pharmacy/dispensers', dispenser)).toEqual({ ...answer, replayed: true });
  expect(calls).toEqual([ASKED, `/pharmacy/records/dispensers/${id} true no-store`]);

  await loseAnswer('/pharmacy/dispensers', dispenser);
  // Here the record is absent too, so the write goes out, and its answer is returned without a
  // replay mark.
  answers = [missing, refusal(404), answer];
  expect(await submit('/pharmacy/dispensers', dispenser)).toEqual(answer);
});

test('a company’s profile counts as saved once the server shows it again', async () => {
  // These values stand in the answer twice, at its top level and under `readiness`.
  const claims = {
    vat_return_ready: false,
    companies_house_filing_ready: false,
    corporation_tax_return_ready: false,
    statutory_approval: false,
    government_connection: 'not_configured',
  };
  const profile = { company: { name: 'Khan Ltd' } };
  const answer = {
    configured: true,
    event_id: id,
    revision: 1,
    section: 'company',
    entered_by: id,
    profile,
    readiness: claims,
    ...claims,
  };
  const body = { id, expected_revision: 0, section: 'company', data: { name: 'Khan Ltd' } };
  // The write seems to succeed, but the status then reports a refusal. The two disagree, so the
  // request is kept.
  answers = [answer, completed(422, { error: 'No' })];
  await expect(submit('/compliance/uk-company', { method: 'PUT', body })).rejects.toMatchObject({
    code: 'SUBMISSION_UNCONFIRMED',
  });
  expect(await kept()).toBe(1);
  // Missing, written again, then shown by the server as completed: only now is the request
  // removed.
  answers = [missing, answer, completed(200, answer)];
  expect(await submit('/compliance/uk-company', { method: 'PUT', body })).toEqual(answer);
  expect(await kept()).toBe(0);
});

test('an answer that comes after the sign-out is dropped, and its request kept', async () => {
  answers = [
    () => {
      // A new sign-in while the write is under way. Even with the same shop and user the answer no
      // longer belongs to the session that asked.
      signIn();
      return { id };
    },
  ];
  await expect(submit()).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
  expect(await kept()).toBe(1);
});

test('a write without id and key gets a new key each time', () => {
  const keys = [{}, {}, { body: { id } }, { headers: { 'Idempotency-Key': 'own' }, body: { id } }].map(
    (options) => recovery.recoveryOptions(options).headers['Idempotency-Key'],
  );
  // Two random keys, one from the id and one given by the caller, which wins over the id.
  expect(new Set(keys).size).toBe(4);
  expect(keys.slice(2)).toEqual([`recovery-${id}`, 'own']);
});
