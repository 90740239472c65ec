// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { editAccounts } from '../../../public/services/uk/accounts-editor.ts';
import { accountsDraft } from '../../../server/ledger/uk/accounts-draft.ts';
import { openEditor } from './open-editor.ts';

/**
 * Pads the number to the last twelve digits of a UUID: ID(5) ends in 000000000005.
 */
const ID = (last: number) => `00000000-0000-4000-8000-${String(last).padStart(12, '0')}`;
const PROOF = { reviewer: 'A. Baker', source_reference: 'File 7', evidence_sha256: 'ab'.repeat(32) };
const [YEAR, YEAR_BEFORE, OVEN, BANK] = [ID(1), ID(2), ID(3), ID(4)];
const year = { id: YEAR, label: '2026', start: '2025-04-01', end: '2026-03-31' };

/**
 * The tax period has the same dates as the accounts year but another id and kind, so dates alone
 * cannot tell the two apart.
 */
const CONTEXT = {
  reporting: {
    framework: 'FRS_102_1A',
    periods: [
      { ...year, kind: 'accounts' },
      { id: YEAR_BEFORE, kind: 'accounts', label: '2025', start: '2024-04-01', end: '2025-03-31' },
      { id: ID(9), kind: 'corporation_tax', label: 'Tax', start: '2025-04-01', end: '2026-03-31' },
    ],
    comparative_period_id: YEAR_BEFORE,
    uncertainties: { first_year: false },
  },
  accounts: [
    { id: OVEN, code: '1500', name: 'Ovens', type: 'Asset' },
    { id: BANK, code: '1010', name: 'Bank', type: 'Asset' },
  ],
  captions: { tangible_assets: 'Asset', turnover: 'Income' },
  foundation_revision: 3,
};

/**
 * The predicate key is left out altogether when there is none, instead of being present as
 * undefined.
 */
const topic = (name: string, predicate?: string) => ({
  topic: name,
  standard_paragraph: '1A',
  legal_reference: 'Act',
  ...(predicate && { predicate }),
});
/**
 * Dividends and distributions share the predicate paid_out, so one answer about applicability
 * covers both. Two recognition gaps are offered, though the saved draft reviews only fixed assets.
 */
const CATALOGUE = {
  catalogue: [topic('average_employees'), topic('dividends', 'paid_out'), topic('distributions', 'paid_out')],
  recognition: {
    gaps: ['fixed_assets', 'stocks'].map((name) => ({ ...topic(name), supported_measurements: ['depreciation'] })),
  },
};
/**
 * This line is what the saved effect in DRAFT rests on: debit 0 minus credit 144000 gives -144000,
 * for the same journal, line and account ids. Change one and the other has to follow.
 */
const SOURCES = {
  period: year,
  entries: [
    {
      id: ID(5),
      entry_date: '2026-03-31',
      lines: [{ id: ID(6), account_id: OVEN, debit_minor: '0', credit_minor: '144000' }],
    },
  ],
  metadata: [],
};

/**
 * An unknown disclosure carries no reviewer, source or digest, while the assessed ones carry all
 * three. Keep that difference, as the round trip compares the whole object.
 */
const DRAFT = {
  period_id: YEAR,
  comparative_period_id: YEAR_BEFORE,
  foundation_revision: 3,
  framework: 'FRS_102_1A',
  early_adoption: false,
  facts: { paid_out: true },
  mappings: [{ account_id: OVEN, caption: 'tangible_assets', ...PROOF }],
  disclosures: [
    { topic: 'average_employees', state: 'populated', data: { average_employees: '2.5' }, reason: null, ...PROOF },
    { topic: 'dividends', state: 'not_applicable', data: null, reason: 'None declared', ...PROOF },
    { topic: 'distributions', state: 'unknown', data: null, reason: null },
  ],
  recognition_reviews: [
    {
      topic: 'fixed_assets',
      reason: 'Worn',
      status: 'adjusted',
      ...PROOF,
      measurement_kind: 'depreciation',
      journal_ids: [ID(5)],
      effects: [
        {
          journal_id: ID(5),
          line_id: ID(6),
          account_id: OVEN,
          caption: 'tangible_assets',
          debit_minus_credit_minor: '-144000',
        },
      ],
    },
  ],
  schedules: { fixed_assets: [], reserves: [], dividends: [], balances: [] },
  foreign_currency_reviews: [],
  ...PROOF,
};

/**
 * answerOf is declared below, which works because a default argument is evaluated only when the
 * function is called.
 */
const openAccounts = (saved: object = {}, answer: (path: string) => unknown = answerOf) =>
  openEditor(editAccounts, { kind: 'accounts', context: CONTEXT, period: year, saved, answer });

const answerOf = (path: string) => (path.includes('/catalogue?') ? CATALOGUE : SOURCES);

test('a saved draft is read again as it was, and the server takes it so', async () => {
  const { drawn, read } = openAccounts(DRAFT);
  await drawn;
  expect(read()).toEqual(DRAFT);
  // The second check passes what the editor read through the server's own parser, so the two sides
  // cannot drift apart in the shape they accept.
  expect(accountsDraft(read())).toEqual(DRAFT);
});

test('a first draft begins with the declared comparator; what nobody assessed is told as such', async () => {
  const { drawn, read, control, choose } = openAccounts();
  await drawn;
  // A null fact means that nobody has answered; it is kept apart from false, which is an answer.
  expect(read()).toMatchObject({
    comparative_period_id: YEAR_BEFORE,
    facts: { paid_out: null },
    mappings: [],
    recognition_reviews: [],
    disclosures: CATALOGUE.catalogue.map(({ topic: name }) => ({ topic: name, state: 'unknown', data: null })),
  });
  // Both topics hang on paid_out, so answering for one changes the control of the other.
  await choose('Applicability: dividends', 'false');
  expect(control('Applicability: distributions').value).toBe('false');
});

test('a dated catalogue that comes late is dropped, and one that fails keeps the draft from being sent', async () => {
  // Each request for a catalogue leaves its resolver here in the order of asking: 0 from opening,
  // 1 from choosing early adoption, 2 from going back. The test can thus answer them in another
  // order.
  const held: ((catalogue: unknown) => void)[] = [];
  const { drawn, read, text, choose } = openAccounts({}, (path) =>
    path.includes('/catalogue?') ? new Promise((resolve) => held.push(resolve)) : SOURCES,
  );
  const early = 'Early adoption of the 2026 amendments';
  expect(read).toThrow('Wait for the dated catalogue and original sources to finish loading.');
  await choose(early, 'true');
  // The newer request is answered first and the older one after it. If the late answer were not
  // dropped, average employees would replace going concern.
  held[1]?.({ ...CATALOGUE, catalogue: [topic('going_concern')] });
  held[0]?.(CATALOGUE);
  await drawn;
  await vi.waitFor(() => expect(text()).toContain('going concern'));
  expect(text()).not.toContain('average employees');
  await choose(early, 'false');
  // Resolving with a rejected promise makes the held request itself fail, so one list of resolvers
  // serves for failures too.
  held[2]?.(Promise.reject(new Error('Not in force.')));
  await vi.waitFor(() => expect(text()).toContain('original sources unavailable. Not in force.'));
  // The catalogue shown earlier does not count for the new choice: after the failure the draft
  // cannot be read at all.
  expect(read).toThrow('Load an applicable verified catalogue before saving.');
});

test('nobody loses typed notes to another comparator without being asked', async () => {
  const { drawn, ask, control, choose } = openAccounts();
  await drawn;
  await choose('Reason: dividends', 'None declared');
  await choose('Comparative accounts period', '');
  // Without consent the select goes back to the former period and the typed reason stays. Only the
  // second attempt, with consent, draws the notes anew and empty.
  expect(ask).toHaveBeenCalledOnce();
  expect(control('Comparative accounts period').value).toBe(YEAR_BEFORE);
  expect(control('Reason: dividends').value).toBe('None declared');
  ask.mockResolvedValue(true);
  await choose('Comparative accounts period', '');
  await vi.waitFor(() => expect(control('Reason: dividends').value).toBe(''));
});
