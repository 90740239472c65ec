/*
 * Checks the poster of journal entries: which accounts and amounts it sends, and what it does with
 * an entry after a failure. `poster` builds one whose transport records each body and then takes
 * the next prepared answer, throwing it if it is an error. The poster remembers its last
 * submission between calls, so the order of the calls is what most tests are about. The main rule
 * is that an entry which may already be saved somewhere is repeated under the same id and in the
 * same place, or not at all.
 */
import { expect, test, vi } from 'vitest';
import {
  createJournalPoster,
  type JournalPosterNeeds,
  type PostingState,
} from '../../../public/services/ledger/shell-reviewed-journal.ts';
import { createWriteThrough, type JournalSpec } from '../../../public/services/offline/post-to-engine.ts';
import { ApiError, approvalRequired } from '../../../public/shared/api-error.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const rent: JournalSpec = {
  lines: [
    { accountCode: '6000', debitMinor: 150_050 },
    { accountCode: '1000', creditMinor: 150_050 },
  ],
  memo: 'Rent',
  entryDate: '2026-08-20',
};
/**
 * The same lines with another memo: enough to count as a different entry when an earlier one is
 * unsettled.
 */
const dearer = { ...rent, memo: 'Rent and water' };
const accounts = [
  { id: 'rent', code: '6000' },
  { id: 'cash', code: '1000' },
];

/** A poster whose requests are answered in turn. */
function poster(answers: (Error | object)[], more: Partial<JournalPosterNeeds> = {}, chart: object[] = accounts) {
  const posted: { id: string }[] = [];
  // The tests change this between calls to cut the network, to bring it back or to close the form.
  const state: { now?: PostingState; online: boolean; isOpen: boolean } = { online: true, isOpen: true };
  const { journalBody } = createWriteThrough(fakePlatform(), {} as never);
  let ids = 0;
  const post = createJournalPoster({
    owner: () => state.isOpen,
    fieldsStillCurrent: () => true,
    online: () => state.online,
    loadTransport: async () => ({
      get: async () => chart,
      async post(_path, body) {
        // Recorded before the answer is taken, so failed sendings count as well. The clone keeps a
        // later change of the body out of the record.
        posted.push(structuredClone(body as { id: string }));
        const answer = answers.shift();
        if (answer instanceof Error) throw answer;
        return answer;
      },
    }),
    journalBody,
    acctOf: () => null,
    // The ids count up, so 'id-1' seen twice means a repeated submission and 'id-2' a new one.
    newUid: () => `id-${++ids}`,
    currency: () => 'PKR',
    formatMinor: (minor) => (minor / 100).toFixed(2),
    // What is saved waits for no list.
    refresh: () => new Promise(() => {}),
    notify: () => {},
    onState(next) {
      state.now = next;
    },
    ...more,
  });
  return { post, posted, state, ids: () => posted.map(({ id }) => id) };
}

const failure = (status: number, code?: string, settled = false) => new ApiError('No.', { status, code, settled });

test('the server gets the accounts of this business and exact amounts', async () => {
  const { post, posted } = poster([{}]);
  expect(await post(rent)).toBe(true);
  expect(posted).toEqual([
    {
      id: 'id-1',
      entry_date: '2026-08-20',
      memo: 'Rent',
      currency: 'PKR',
      lines: [
        { account_id: 'rent', debit: '1500.50', credit: '0.00', party_id: null, memo: null },
        { account_id: 'cash', debit: '0.00', credit: '1500.50', party_id: null, memo: null },
      ],
    },
  ]);
});

test('an account is known by its id, and its code never stands for that of another device', async () => {
  const lines = [
    { accountCode: '1020', debitMinor: 100 },
    { accountCode: '1000', creditMinor: 100 },
  ];
  const known = [...accounts, { id: 'safe', code: '1020', name: 'Safe at home' }];
  // On this device 1020 is a loan, on the server it is the safe.
  const head = { c: '1020', n: 'Loan to driver', k: 'asset', s: '', b: 0, uid: 'loan' } as const;
  const post = async (more: object[]) => {
    const { post, posted } = poster([{}], { acctOf: (code) => (code === '1020' ? head : null) }, [...known, ...more]);
    await post({ lines });
    return posted;
  };
  // The server doesn't know the id 'loan'. Going by the code would have booked the loan to the
  // safe, so the entry is refused.
  await expect(post([])).rejects.toThrow('Choose an existing account');
  // Now the server has that id under the code 1030, and the id alone decides.
  const [entry] = await post([{ id: 'loan', code: '1030', name: 'Loan to driver' }]);
  expect(entry).toMatchObject({ lines: [{ account_id: 'loan' }, { account_id: 'cash' }] });
});

test('accounts that the server is known to have are asked for no more', async () => {
  // Each account has a `srv`, so its own uid is used even though the server's list is empty here.
  const acctOf = (c: string) => ({ c, n: c, k: 'asset', s: '', b: 0, uid: `own-${c}`, srv: '1' }) as const;
  const { post, posted } = poster([{}], { acctOf }, []);
  await post(rent);
  expect(posted).toMatchObject([{ lines: [{ account_id: 'own-6000' }, { account_id: 'own-1000' }] }]);
});

// Each row gives the failures in turn, the state after them, and whether the next sending keeps
// the id. An unanswered sending may have been saved, and a 422 to the second sending doesn't
// disprove that; an error marked as settled does.
test.for([
  ['no answer', [failure(0)], 'uncertain', 'same'],
  ['a busy server', [failure(429)], 'uncertain', 'same'],
  ['a session that has ended', [failure(401, 'AUTH_REQUIRED')], 'uncertain', 'same'],
  ['a refusal', [failure(422)], 'refused', 'new'],
  [
    'no answer, then a refusal, which says nothing of the first sending',
    [failure(0), failure(422)],
    'uncertain',
    'same',
  ],
  ['no answer, then the word that nothing was posted', [failure(0), failure(409, 'GONE', true)], 'refused', 'new'],
] as const)('after %s', async ([, failures, state, next]) => {
  const { post, ids, state: is } = poster([...failures, {}]);
  for (const _ of failures) await expect(post(rent)).rejects.toThrow('No.');
  expect(is.now).toBe(state);
  // The changed entry is stopped before it is sent; otherwise it would use up the last answer,
  // `{}`.
  if (next === 'same') await expect(post(dearer)).rejects.toThrow('It isn’t known whether');
  expect(await post(rent)).toBe(true);
  // No answer and then 422 makes three sendings under one id. A single 422 makes two sendings
  // under two ids.
  expect(new Set(ids()).size).toBe(next === 'same' ? 1 : 2);
});

test('an entry that a manager must approve is not sent again, nor is one that is saved', async () => {
  const held = poster([approvalRequired({})]);
  await expect(held.post(rent)).rejects.toThrow('Sent for approval');
  // No second answer is prepared: the refusal comes from what the poster remembers.
  await expect(held.post(rent)).rejects.toThrow('awaiting approval');

  const saved = poster([{}]);
  await saved.post(rent);
  // The saved entry is confirmed again without a request, so a second press does no harm, while a
  // changed one is refused.
  expect(await saved.post(rent)).toBe(true);
  await expect(saved.post(dearer)).rejects.toThrow('already saved');
  expect([held.ids(), saved.ids()]).toEqual([['id-1'], ['id-1']]);
});

test('what was begun on this device stays here, under one id', async () => {
  // The first call fails, later ones succeed. A full disk doesn't tell whether the entry got into
  // the device book.
  const postLocal = vi.fn(async () => true).mockRejectedValueOnce(new Error('The disk is full'));
  const { post, posted, state } = poster([], { postLocal });
  state.online = false;
  await expect(post(rent)).rejects.toThrow('The disk is full');
  state.online = true;
  await expect(post(dearer)).rejects.toThrow('Restore the original local submission');
  // The first of these tries the device book again under id-1, though the network is back. The
  // second is answered without a call, which leaves two calls in all.
  expect([await post(rent), await post(rent)]).toEqual([true, true]);
  expect(postLocal.mock.calls).toEqual([[{ ...rent, id: 'id-1' }], [{ ...rent, id: 'id-1' }]]);
  expect(posted).toEqual([]);
});

test('what the device book refused can be mended, and goes to the server once that is there again', async () => {
  const refusal = new Error('Entry was not posted: CASH_ACCOUNT_INACTIVE');
  const postLocal = vi
    .fn(async () => true)
    .mockRejectedValueOnce(refusal)
    .mockRejectedValueOnce(refusal);
  // `mayBeHere` answers false, so the entry is known not to be in the device book. That frees it
  // to be changed, and later to go to the server.
  const { post, state, ids } = poster([{}], { postLocal, mayBeHere: async () => false });
  state.online = false;
  await expect(post(rent)).rejects.toThrow('not posted');
  await expect(post(dearer)).rejects.toThrow('not posted');
  state.online = true;
  expect([await post(rent), ids().length]).toEqual([true, 1]);
});

test('what the server may have never goes into the device book as well', async () => {
  const postLocal = vi.fn(async () => true);
  const { post, state } = poster([failure(0)], { postLocal });
  await expect(post(rent)).rejects.toThrow('No.');
  state.online = false;
  // Offline would normally mean the device book, but the first sending had no answer. Saving it
  // here too could enter the rent twice.
  await expect(post(rent)).rejects.toThrow('Reconnect to reconcile');
  expect(postLocal).not.toHaveBeenCalled();
});

// February has no 30th day; an empty date isn't replaced by today's. Both lines on 1000 would move
// money from an account to itself, and the codes '0' and '1' are in no list.
test.for([
  [{ ...rent, entryDate: '2025-02-30' }, 'Enter a valid posting date'],
  [{ ...rent, entryDate: '' }, 'Enter a valid posting date'],
  [{ ...rent, lines: rent.lines?.map((line) => ({ ...line, accountCode: '1000' })) }, 'Review the amount and accounts'],
  [
    { ...rent, lines: rent.lines?.map((line, at) => ({ ...line, accountCode: `${at}` })) },
    'Choose an existing account',
  ],
] as const)('an entry that can’t be sent is refused, and the next may be (%#)', async ([spec, message]) => {
  const { post, ids } = poster([{}]);
  await expect(post(spec)).rejects.toThrow(message);
  expect([await post(rent), ids()]).toEqual([true, ['id-1']]);
});

test('a form that was left while the accounts were read posts nothing', async () => {
  const { post, posted, state } = poster([{}], {
    loadTransport: async () => ({
      async get() {
        // The form closes while the list is on its way. The poster then answers false, without an
        // error and without sending.
        state.isOpen = false;
        return accounts;
      },
      post: async () => posted.push({ id: 'never' }),
    }),
  });
  expect([await post(rent), posted]).toEqual([false, []]);
});
