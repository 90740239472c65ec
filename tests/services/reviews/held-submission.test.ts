/*
 * Runs submitHeld against a scripted server and checks what a form may do after each kind of
 * answer. The form helper supplies a build that numbers its requests and a send that logs each one
 * and replies with the next answer in the queue. The tests press one or more times and compare how
 * each press ended, what review still holds between presses, and which keys went out. The keys
 * matter most: a repeated key means the held request was sent again, a higher one that a new
 * request was built.
 */
import { expect, test, vi } from 'vitest';
import {
  type HeldSubmission,
  type ReviewedRequest,
  type ReviewIntent,
  submitHeld,
} from '../../../public/services/reviews/held-submission.ts';
import { ApiError, approvalRequired } from '../../../public/shared/api-error.ts';

type Changes = Partial<HeldSubmission<ReviewedRequest>>;

/** A form whose request the server answers as the test says. */
function form(answers: unknown[], changes: Changes = {}) {
  const sent: ReviewIntent[] = [];
  const review: HeldSubmission<ReviewedRequest>['review'] = { identity: [], intent: null, busy: false, refresh: null };
  // Rises when build runs and at no other time, so a press that reuses the held intent sends
  // reversal-1 again, while a rebuilt request goes out as reversal-2.
  let made = 0;
  const press = () =>
    submitHeld({
      review,
      active: () => true,
      build: () => ({ path: '/sales/1/reverse', body: { id: ++made }, key: `reversal-${made}` }),
      async send(intent) {
        // A copy keeps the intent as it was at the moment of sending, whatever is done to the
        // object afterwards.
        sent.push({ ...intent });
        const answer = answers.shift();
        // Errors in the queue are thrown and other values returned. An exhausted queue gives
        // undefined, which accepts turns down.
        if (answer instanceof Error) throw answer;
        return answer;
      },
      accepts: (answer) => answer === 'saved',
      unconfirmed: 'Unconfirmed.',
      ...changes,
    });
  return { press, review, keys: () => sent.map(({ key }) => key) };
}

const failure = (status: number, code?: string, settled = false) => new ApiError('No.', { status, code, settled });

// The last column is the key of the second press. An end of refused or approval drops the intent,
// so build makes reversal-2. After held the request may have been saved, so reversal-1 must go out
// again, as a new key could post it twice. The status alone doesn't decide: a 409 with
// ALREADY_REVERSED frees the request, one with IDEMPOTENCY_IN_FLIGHT holds it.
test.for([
  ['a refusal', failure(422), 'refused', 'reversal-2'],
  ['a refusal of something that has changed', failure(409, 'ALREADY_REVERSED'), 'refused', 'reversal-2'],
  ['word that a manager decides', approvalRequired({}), 'approval', 'reversal-2'],
  ['word that an earlier request has an open outcome', failure(0, 'SUBMISSION_PENDING'), 'refused', 'reversal-2'],
  ['word that an earlier request is in work', failure(0, 'SUBMISSION_IN_FLIGHT'), 'refused', 'reversal-2'],
  ['no answer', failure(0), 'held', 'reversal-1'],
  ['a failure of the server', failure(503), 'held', 'reversal-1'],
  ['word that it is still in work', failure(409, 'IDEMPOTENCY_IN_FLIGHT'), 'held', 'reversal-1'],
  ['an answer about something else', 'other', 'held', 'reversal-1'],
] as const)('after %s the next press sends the right request', async ([, answer, end, next]) => {
  const { press, keys } = form([answer, 'saved']);
  expect(await press()).toMatchObject({ end });
  expect(await press()).toEqual({ end: 'saved', answer: 'saved' });
  expect(keys()).toEqual(['reversal-1', next]);
});

test('who signs in anew before the answer comes isn’t sent away from the form', async () => {
  const { press } = form([failure(0, 'API_SESSION_CHANGED')]);
  expect(await press()).toEqual({ end: 'held', message: 'Unconfirmed.' });
});

// The first answer leaves the outcome open. A plain 422 would end a first sending as refused, but
// here it speaks about a repeat and proves nothing about the first, so the request stays held
// until the refusal marked as settled.
test('once its outcome was open, only the word about the first sending frees a request', async () => {
  const { press, review, keys } = form([failure(0), failure(422), failure(403), failure(422, 'REFUSED', true)]);
  // The awaits in the array run from left to right, so each press starts after the one before it
  // has ended.
  const ends = [await press(), await press(), await press(), await press()].map(({ end }) => end);
  expect(ends).toEqual(['held', 'held', 'held', 'refused']);
  expect(new Set(keys())).toEqual(new Set(['reversal-1']));
  expect(review.intent).toBeNull();
});

test.for([
  ['saved', 'saved'],
  ['approval', approvalRequired({})],
  ['refused', failure(422)],
] as const)(
  'whoever was on another screen meanwhile is told “%s” at the next look, and sends nothing for it',
  async ([end, answer]) => {
    let isThere = true;
    const verify = async () => Promise.reject(new Error('This view has changed'));
    const { press, review, keys } = form([answer, 'saved'], { active: () => isThere, verify });
    // Once an intent is in place, refresh makes the person count as gone, so the answer arrives
    // while active() is false.
    review.refresh = () => {
      isThere = review.intent === null;
    };
    await press();
    // The person is back, and refresh is removed so that it can't send them away again during the
    // second press.
    [review.refresh, isThere] = [null, true];
    expect(await press()).toMatchObject({ end });
    // One key, although a second answer was waiting in the queue: the second press told the stored
    // end without sending.
    expect([review.intent, keys()]).toEqual([null, ['reversal-1']]);
  },
);

test('a saved posting is never called refused because it could not be read again', async () => {
  // The 403 comes from reading the posting back, after the server accepted it. Taken for a refusal
  // it would free the form for a second posting.
  const verify = vi.fn().mockRejectedValueOnce(failure(403)).mockResolvedValue(true);
  const { press, keys } = form(['saved', 'saved'], { verify, unverified: 'Saved, but not seen again.' });
  expect(await press()).toEqual({ end: 'held', message: 'Saved, but not seen again.' });
  expect(await press()).toMatchObject({ end: 'saved' });
  expect(keys()).toEqual(['reversal-1', 'reversal-1']);
});

test('nothing is kept of what the person did not confirm', async () => {
  const { press, review, keys } = form([], { confirm: async () => false });
  expect(await press()).toEqual({ end: 'nothing' });
  expect([review.intent, review.busy, keys()]).toEqual([null, false, []]);
});

test('what another business holds by now is left alone', async () => {
  const other: ReviewIntent = { path: '/other', body: {}, uncertain: false, failure: '' };
  const { press, review } = form([], {
    async send() {
      // Another intent takes the place while the request is out. The end of the first request must
      // not clear it, hence the comparison by identity below.
      review.intent = other;
      return 'saved';
    },
  });
  await press();
  expect(review.intent).toBe(other);
});

test('without a connection a request waits on the device; what may be saved stays with its form if it can’t', async ({
  onTestFinished,
}) => {
  onTestFinished(() => void vi.unstubAllGlobals());
  const connect = (isOnline: boolean) => vi.stubGlobal('networkManager', { isOnline, isReached: async () => isOnline });
  const kept: unknown[] = [];
  // A rejection queued for one call replaces this body, so kept lists just the requests that were
  // really stored.
  const keep = vi.fn(async ({ key, uncertain }: ReviewIntent) => kept.push([key, uncertain]));
  const { press, review, keys } = form([failure(0)], { keep, offline: 'Reconnect first.' });
  connect(false);
  keep.mockRejectedValueOnce(new Error('Locked.'));
  expect(await press()).toEqual({ end: 'refused', message: 'Locked.' });
  expect(await press()).toMatchObject({ end: 'saved' });
  // reversal-1 was never sent, so failing to keep it dropped it, and the next press stored a fresh
  // reversal-2 that isn't uncertain.
  expect([kept, review.intent]).toEqual([[['reversal-2', false]], null]);

  connect(true);
  expect(await press()).toMatchObject({ end: 'held' });
  connect(false);
  keep.mockRejectedValueOnce(new Error('Locked.'));
  // reversal-3 has been sent without an answer by now. If the device can't keep it, it ends as
  // held and not as refused, and the last press stores the same key, marked as uncertain.
  expect(await press()).toEqual({ end: 'held', message: 'Locked.' });
  expect(await press()).toMatchObject({ end: 'saved' });
  expect([kept[1], keys(), review.intent]).toEqual([['reversal-3', true], ['reversal-3'], null]);
});
