/*
 * Moves a company's accounts package from draft through review and approval to an exported copy,
 * and checks what holds it up on the way. A saved draft has a digest, and a transition has to name
 * it, so that a stage applies to the very figures that were looked at. Saving again starts a new
 * draft at the next revision, while exports of earlier revisions can still be fetched. A change in
 * the ledger stops the next stage until the working is saved again.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { sha256Of } from '../../server/ledger/uk/digest.ts';
import { openBakery, proof } from './bakery.ts';
import { type Answer, test } from './harness.ts';

const TRANSITIONS = '/transitions';

test('a package goes on stage by stage, on the very working that was reviewed, to a copy that stays as it was made', async ({
  server,
}) => {
  const { owner, path, completeDraft, save, write } = await openBakery(server);
  expect(await owner.get(path)).toMatchObject({ configured: false, revision: 0, payload: {} });
  const { package_digest } = (await save(await completeDraft())).payload;
  // `more` comes last, so a refusal can replace the digest or add fields. The digest is taken once
  // and stays valid through the four stages.
  const step = (stage: string, more: object = {}) => write(TRANSITIONS, { stage, package_digest, ...proof, ...more });
  const refused = (stage: string, code: string, more: object = {}) =>
    expect(step(stage, more), stage).rejects.toMatchObject({ code });

  await refused('disclosures_reviewed', 'UK_PREPARATION_STAGE');
  // A digest of the same length that belongs to no saved package here: the form is right, and the
  // mismatch is what is refused.
  await refused('figures_reconciled', 'UK_PREPARATION_CHANGED', { package_digest: 'cd'.repeat(32) });
  await step('figures_reconciled');
  await step('disclosures_reviewed');
  const signed = { director_name: ' Ann Baker ', signed_on: '2026-04-20', actual_director_signoff: true };
  // The director's sign-off has to be true and the date acceptable. The same fields with true and
  // 20 April go through two lines below.
  await refused('directors_approved_for_issue', 'INVALID_FIELD', { ...signed, actual_director_signoff: false });
  await refused('directors_approved_for_issue', 'INVALID_FIELD', { ...signed, signed_on: '2026-03-31' });
  await step('directors_approved_for_issue', signed);
  const { payload, revision } = await step('exported', { export_format: 'html', export_scope: 'public' });
  // The four accepted stages are counted; refused attempts leave no trace in the history.
  expect(payload.review_history.map((one: Answer) => one.stage)).toHaveLength(4);

  const copy = await owner.get(`${path}/export?format=html&scope=public`);
  // The hash is worked out anew from the content received and has to equal the one recorded at the
  // export.
  expect([sha256Of(copy.content), copy.sha256, copy.historical]).toEqual([payload.export.sha256, copy.sha256, false]);
  expect(copy.content).toContain('Harbour Lane Bakery Limited');
  // The result of the year and who reviewed it are not for the public.
  for (const hidden of ['Profit or loss for the financial year', '31,500', '31500', proof.reviewer]) {
    expect(copy.content).not.toContain(hidden);
  }
  const whole = await owner.get(`${path}/export?format=json&scope=members`);
  expect(JSON.parse(whole.content)).toMatchObject({ filing_ready: false, working: { package_digest } });

  // A new draft begins anew, and what was exported stays.
  expect(await save(await completeDraft())).toMatchObject({ stage: 'draft', revision: revision + 1 });
  const earlier = await owner.get(`${path}/export?format=html&scope=public&revision=${revision}`);
  expect(earlier).toMatchObject({ content: copy.content, sha256: copy.sha256, historical: true });
  const { rows } = await owner.get(`${path}/history?after_revision=0`);
  expect(rows.map((row: Answer) => row.stage)).toEqual([
    ...['draft', 'figures_reconciled', 'disclosures_reviewed', 'directors_approved_for_issue', 'exported', 'draft'],
  ]);
});

test('what has changed since, or is outstanding, stops the next stage and is named', async ({ server }) => {
  const { owner, path, completeDraft, save, write, post } = await openBakery(server);
  const draft = await completeDraft();
  const step = (stage: string, package_digest: string) => write(TRANSITIONS, { stage, package_digest, ...proof });

  // A draft with a mapping missing can be saved; it is the transition that is blocked, with a
  // message naming what lacks a caption.
  const open = await save({ ...draft, mappings: draft.mappings.slice(1) });
  await expect(step('figures_reconciled', open.payload.package_digest)).rejects.toMatchObject({
    code: 'UK_PREPARATION_BLOCKED',
    message: expect.stringContaining('has no reviewed caption'),
  });

  const { payload, revision } = await save(draft);
  // Posted after the save, so the digest still matches but the books no longer do. Reading reports
  // it, and the next stage is refused with the same sentence.
  await post('2026-03-30', 'late bill', '6200', '1010', '80');
  const sentence = expect.stringMatching(/ledger.* changed since this working was prepared/);
  expect(await owner.get(path)).toMatchObject({ current: false, current_error: { message: sentence } });
  await expect(step('figures_reconciled', payload.package_digest)).rejects.toMatchObject({
    status: 409,
    code: 'UK_PREPARATION_STALE',
    message: sentence,
  });
  // A copy of it doesn't say that it holds today.
  expect(await owner.get(`${path}/export?format=json&scope=members`)).toMatchObject({ historical: true });

  const stale = owner.post(path, { id: randomUUID(), expected_revision: revision - 1, data: draft });
  await expect(stale).rejects.toMatchObject({ status: 409, code: 'UK_PREPARATION_STALE' });
  const manager = await server.hire(owner, 'manager');
  await expect(manager.get(path)).rejects.toMatchObject({ status: 403 });
  // The revision is the current one, so the manager is turned away for the role and not for a
  // stale draft.
  await expect(
    manager.post(path, { id: randomUUID(), expected_revision: revision, data: draft }),
  ).rejects.toMatchObject({ status: 403 });
});
