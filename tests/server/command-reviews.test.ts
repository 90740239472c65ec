/*
 * Checks the review that a proposed command passes before it may change anything. A proposal is
 * prepared, then confirmed together with a submission key, and then the real request is sent with
 * the review's id and that key in its headers. The tests leave this path at each step, with
 * another body, another key, a withdrawal, a refusal or another person, and look at the state that
 * the review is left in.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

const REVIEWS = '/ai-entry/commands/reviews';
const request = { method: 'PUT', path: '/settings/timezone', body: { timezone: 'Asia/Dubai' } };
const proposal = { operation: 'settings.timezone', source: 'command', ...request };
/**
 * The confirmation repeats method, path and body, so that the server can compare them with what
 * was proposed.
 */
const confirmation = { ...request, submission_key: 'zone-1' };

test('a reviewed request is posted once, and only as it was confirmed', async ({ server }) => {
  const owner = await server.signUp();
  const { id, ...review } = await owner.post(REVIEWS, proposal);
  expect(review).toEqual({ posting_allowed: false });
  // The idempotency key has to be the submission_key of the confirmation; the review's id alone
  // doesn't let a request through.
  const send = (body: object, key: string, of = id) =>
    owner.put(request.path, body, { 'x-command-review-id': of, 'idempotency-key': key });
  const confirm = (changes: object = {}) => owner.post(`${REVIEWS}/${id}/confirm`, { ...confirmation, ...changes });
  const outcome = () => owner.get(`${REVIEWS}/${id}`);

  await expect(send(request.body, 'zone-1')).rejects.toMatchObject({ code: 'COMMAND_REVIEW_UNCONFIRMED' });
  const other = { timezone: 'UTC' };
  await expect(confirm({ body: other })).rejects.toMatchObject({ status: 409, code: 'COMMAND_REVIEW_CHANGED' });
  // A confirmation that was turned down leaves the review as it was, still open to the right one.
  expect(await outcome()).toMatchObject({ state: 'prepared', can_resume: true, record_ids: {} });

  expect(await confirm()).toEqual({ id, confirmed: true });
  // Both halves are held to what was confirmed: another body under the right key counts as
  // changed, the right body under another key as unconfirmed.
  await expect(send(other, 'zone-1')).rejects.toMatchObject({ code: 'COMMAND_REVIEW_CHANGED' });
  await expect(send(request.body, 'zone-2')).rejects.toMatchObject({ code: 'COMMAND_REVIEW_UNCONFIRMED' });
  expect(await outcome()).toMatchObject({ state: 'confirmed', can_resume: false });

  // A repeat after a lost answer confirms again and gets the first answer.
  const answer = await send(request.body, 'zone-1');
  expect(await confirm()).toEqual({ id, confirmed: true });
  expect(await send(request.body, 'zone-1')).toEqual(answer);
  expect(await outcome()).toMatchObject({ id, operation: 'settings.timezone', posting_allowed: false, state: 'saved' });
  // Once posted, the review is bound to its key. A new key would otherwise open the way to a
  // second posting.
  await expect(confirm({ submission_key: 'zone-2' })).rejects.toMatchObject({ code: 'COMMAND_REVIEW_POSTED' });
});

test("what is withdrawn can't be posted any more, and what is posted stays", async ({ server }) => {
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  const { id } = await owner.post(REVIEWS, proposal);
  const send = () => owner.put(request.path, request.body, { 'x-command-review-id': id, 'idempotency-key': 'zone-1' });
  await owner.post(`${REVIEWS}/${id}/confirm`, confirmation);
  // The cashier's call doesn't fail, but it withdraws nothing of the owner's: the request on the
  // next line still goes through.
  await cashier.post(`${REVIEWS}/${id}/withdraw`, {});
  await send();
  // Withdrawing after the posting is answered with false and undoes nothing.
  expect(await owner.post(`${REVIEWS}/${id}/withdraw`, {})).toMatchObject({ withdrawn: false });
  expect(await owner.get(`${REVIEWS}/${id}`)).toMatchObject({ state: 'saved' });

  const { id: left } = await owner.post(REVIEWS, proposal);
  await owner.post(`${REVIEWS}/${left}/confirm`, { ...confirmation, submission_key: 'zone-2' });
  // A confirmed review can still be withdrawn as long as its request hasn't been posted. From then
  // on its id is unknown, even with the right key and body.
  expect(await owner.post(`${REVIEWS}/${left}/withdraw`, {})).toMatchObject({ withdrawn: true });
  const late = { 'x-command-review-id': left, 'idempotency-key': 'zone-2' };
  await expect(owner.put(request.path, request.body, late)).rejects.toMatchObject({ code: 'COMMAND_REVIEW_UNKNOWN' });
});

test('a refused request may come again under its review', async ({ server }) => {
  const owner = await server.signUp();
  // No module has this name, so the request passes the review and is then refused by the route
  // itself.
  const refused = { method: 'POST', path: '/modules/nothing/disable', body: {} };
  const { id } = await owner.post(REVIEWS, { ...proposal, ...refused });
  await owner.post(`${REVIEWS}/${id}/confirm`, { ...refused, submission_key: 'module-1' });
  const headers = { 'x-command-review-id': id, 'idempotency-key': 'module-1' };
  // The refusal is turned into its code, so that both tries can be compared with the same word.
  const send = () => owner.post(refused.path, refused.body, headers).catch(({ code }) => code);
  expect(await send()).toBe('MODULE_UNKNOWN');
  expect(await send()).toBe('MODULE_UNKNOWN');
  // A refusal doesn't use up the review: it stays confirmed and doesn't become saved.
  expect(await owner.get(`${REVIEWS}/${id}`)).toMatchObject({ state: 'confirmed' });
});

test('a review belongs to its person, who needs the right to the request itself', async ({ server }) => {
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  const { id } = await owner.post(REVIEWS, proposal);
  // Another person gets the same answer as for an id that doesn't exist, so they can't tell that
  // the review is there.
  const unknown = { status: 404, code: 'COMMAND_REVIEW_UNKNOWN' };
  await expect(cashier.get(`${REVIEWS}/${id}`)).rejects.toMatchObject(unknown);
  await expect(cashier.post(`${REVIEWS}/${id}/confirm`, confirmation)).rejects.toMatchObject(unknown);

  // The right is asked for when the request is proposed, not just when it is posted. A cashier may
  // sell but not write journals, and the empty body of the sale isn't held against it yet.
  const journal = { ...proposal, method: 'POST', path: '/journal', body: {} };
  await expect(cashier.post(REVIEWS, journal)).rejects.toMatchObject({ status: 403 });
  const sale = { ...proposal, method: 'POST', path: '/sales', body: {} };
  expect(await cashier.post(REVIEWS, sale)).toMatchObject({ posting_allowed: false });
});
