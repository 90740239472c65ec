// @vitest-environment happy-dom
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Fields } from '../../../public/services/answers/answer-reading.ts';
import { mountUKPreparation } from '../../../public/services/uk/preparation.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const CASE = '/compliance/uk-ct/computations';
const [FIRST, SECOND] = ['8a1cbb9e-4b0f-4a52-8d5e-0f5c3f6b2a11', '1f0d9f5c-2c3b-4f1e-9a77-5b1e0c9d4e22'];
const period = (id: string, year: number) => ({
  id,
  label: `Year ${year}`,
  start: `${year}-04-01`,
  end: `${year + 1}-03-31`,
});

/**
 * SECOND serves both as a period id and as the id of the bank account; the two lists are separate.
 */
const CONTEXT = {
  company: { legal_name: 'Harbour Lane Bakery Limited' },
  registration: { state: 'registered' },
  periods: [period(FIRST, 2025), period(SECOND, 2024)],
  accounts: [{ id: SECOND, code: '1010', name: 'Bank', type: 'Asset', active: true, isControl: false }],
  cash_account_codes: ['1010'],
  source_entries: [],
  source_events: [],
  accounts_periods: [],
};
/**
 * The starting point has no calculation and nothing provided or paid. Tests spread it and change
 * single figures.
 */
const FIGURES = {
  accounting_net_profit_minor: '100',
  current_tax_expense_minor: '0',
  pbt_minor: '100',
  bridge: { taxable_total_profits_minor: null, steps: [] },
  calculation: null,
  working_digest: 'ab'.repeat(32),
  provided_minor: '0',
  paid_minor: '0',
  balance_minor: '0',
};
const recordOf = (more: Fields = {}) => ({
  configured: true,
  revision: 4,
  stage: 'draft',
  current: true,
  payload: FIGURES,
  filing_ready: false,
  external_submission_performed: false,
  ...more,
});

/**
 * Answers by the path after CASE: a bare period id for its record, or an id with an export path.
 * They are functions, so a test can change an answer between two requests or hold it back.
 */
let records: Record<string, () => unknown>;
let post: ReturnType<typeof vi.fn>;

beforeEach(() => {
  records = { [FIRST]: () => recordOf(), [SECOND]: () => recordOf({ revision: 9 }) };
  post = vi.fn();
  // The client is stubbed as a global, so this has to happen before open mounts the preparation.
  vi.stubGlobal('ZarlenHttpClient', {
    // The slice takes off CASE and the slash behind it. A path that is not in records gives
    // undefined instead of failing.
    getFromServer: async (path: string) =>
      path.endsWith('/context') ? CONTEXT : records[path.slice(CASE.length + 1)]?.(),
    postOnceToServer: post,
    referenceReadSource: () => 'server',
  });
  // With no submission pending, mounting has nothing left over to recover.
  vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => [] });
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Mounts the corporation tax preparation on a new page and hands back helpers that act on it as a
 * person would. The overlay root lies beside the host, so button searches the whole document,
 * while work and status look in the host.
 */
async function open(platform = fakePlatform()) {
  document.body.innerHTML = '<div id="host"></div><div id="overlay-root"></div>';
  const host = document.getElementById('host') as HTMLElement;
  await mountUKPreparation(host, { kind: 'ct', platform });
  const button = (label: string) =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label);
  // Waits one timer turn, in which promise chains that are already due can finish.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return {
    host,
    status: () => host.querySelector('[role="status"]')?.textContent,
    work: () => host.querySelector('.uk-work')?.textContent ?? '',
    async press(label: string) {
      button(label)?.click();
      await settle();
    },
    async choose(id: string) {
      const control = host.querySelector('select') as HTMLSelectElement;
      control.value = id;
      control.dispatchEvent(new Event('change', { bubbles: true }));
      await settle();
      // The control is returned so that a test can see whether the choice was kept or put back.
      return control;
    },
    async fill(label: string, value: string) {
      const id = [...host.querySelectorAll('label')].find(({ textContent }) => textContent === label)?.htmlFor;
      const control = document.getElementById(String(id)) as HTMLInputElement;
      control.value = value;
      control.dispatchEvent(new Event('input', { bubbles: true }));
    },
  };
}

test('a figure that is not exact is never shown as another one', async () => {
  // Amounts are whole pence, so '1.5' cannot be shown exactly. The exact match on the work area
  // proves that no other figure stays beside the sentence.
  records[FIRST] = () => recordOf({ payload: { ...FIGURES, paid_minor: '1.5' } });
  const { press, status, work } = await open();
  await press('Retained working & actions');
  expect(work()).toBe('Working unavailable. Exact GBP figures are unavailable.');
  expect(status()).toBe('Working unavailable. Missing figures were not replaced by zero.');
});

test('an answer that claims a filing is not accepted', async () => {
  // The record differs from an accepted one in this flag alone.
  records[FIRST] = () => recordOf({ filing_ready: true });
  const { work } = await open();
  expect(work()).toContain('cannot be verified');
});

test('of two periods the one chosen last is shown, whichever answer comes first', async () => {
  const { choose, press, work } = await open();
  let answer = (_: unknown) => {};
  // The request for the second period hangs until the test calls answer. The resolver is caught
  // when the request is made, so the choice has to come before that call.
  records[SECOND] = () => new Promise((resolve) => (answer = resolve));
  await press('Retained working & actions');
  await choose(SECOND);
  await choose(FIRST);
  // The older request is answered last, when the first period is already shown. Its revision 9
  // must not replace revision 4.
  answer(recordOf({ revision: 9 }));
  await new Promise((resolve) => setTimeout(resolve));
  expect(work()).toContain('revision 4');
});

test('what was typed is left only with the word of the person', async () => {
  const { press, choose, fill, work } = await open();
  await press('Retained working & actions');
  await fill('CT action review reviewer', 'A. Baker');
  const control = await choose(SECOND);
  await press('Cancel');
  // After Cancel the select itself has to go back to the first period; otherwise it would name one
  // period above the figures of another.
  expect([control.value, work()]).toEqual([FIRST, expect.stringContaining('revision 4')]);
  await choose(SECOND);
  await press('Leave these edits');
  expect([control.value, work()]).toEqual([SECOND, expect.stringContaining('revision 9')]);
});

test('a step that was decided on older figures begins anew from the latest ones', async () => {
  const { press, fill, status, work } = await open();
  await press('Retained working & actions');
  await fill('CT action review reviewer', 'A. Baker');
  // The refusal is set before the form is submitted, since confirming it sends the request.
  post.mockRejectedValue(new ApiError('Somebody else was faster.', { status: 409, code: 'UK_PREPARATION_STALE' }));
  // The submit event does not send by itself: the step is confirmed with a button first.
  document.querySelector('form')?.dispatchEvent(new Event('submit', { cancelable: true }));
  await press('Confirm record ct review');
  const [path, body] = post.mock.calls[0] ?? [];
  expect(path).toBe(`${CASE}/${FIRST}/review`);
  const data = { working_digest: FIGURES.working_digest, reviewer: 'A. Baker' };
  // The revision and digest of the figures on screen go along, so the server can tell that the
  // decision rests on older ones.
  expect(body).toMatchObject({ expected_revision: 4, data });
  expect(status()).toBe('The change was not saved. Your typed draft remains. Somebody else was faster.');
  // The newer record is offered only now, so revision 5 can come from nothing but a new request
  // made by the button.
  records[FIRST] = () => recordOf({ revision: 5 });
  await press('Begin from the latest working');
  expect(work()).toContain('revision 5');
});

// The stage and the amount provided decide the next step. With 19 provided and an exact tax of 19
// the provision is complete and settlement follows; with 19 against 25 the provision is offered
// again.
test.each([
  ['draft', {}, 'Record CT review'],
  ['reviewed', {}, 'Post exact CT provision'],
  ['reviewed', { provided_minor: '19', posting_journal_ids: [FIRST], exact: '19' }, 'Record CT settlement'],
  ['reviewed', { provided_minor: '19', posting_journal_ids: [FIRST], exact: '25' }, 'Post exact CT provision'],
  ['settled', {}, 'Record CT settlement'],
])('after %s with %o comes: %s', async (stage, { exact, ...more }: Fields, label) => {
  const fraction = (numerator: string) => ({ numerator, denominator: '1' });
  const calculation = exact !== undefined && {
    currency: 'GBP',
    amount_unit: 'rational_minor',
    taxable_total_profits_minor: '100',
    augmented_profits_minor: '100',
    associated_company_count: '0',
    exact_tax_minor: exact,
    lower_limit_rational_minor: null,
    upper_limit_rational_minor: null,
    marginal_relief_rational_minor: fraction('0'),
    tax_rational_minor: fraction(String(exact)),
    financial_years: [
      {
        financial_year: 2025,
        days: 365,
        financial_year_days: 365,
        rate_regime: 'small_19',
        taxable_profits_rational_minor: fraction('100'),
        augmented_profits_rational_minor: fraction('100'),
        marginal_relief_rational_minor: fraction('0'),
        tax_rational_minor: fraction(String(exact)),
      },
    ],
  };
  records[FIRST] = () => recordOf({ stage, payload: { ...FIGURES, ...more, ...(calculation && { calculation }) } });
  const { host, press } = await open();
  await press('Retained working & actions');
  // The whole list is compared, so a second submit button beside the expected one would fail the
  // test.
  expect([...host.querySelectorAll('form [type="submit"]')].map((button) => button.textContent)).toEqual([label]);
});

test('a phone hands on the very bytes that the server retained, or nothing', async () => {
  const { bridge, controls } = fakePhone();
  const { press, status } = await open(fakePlatform({ phone: bridge }));
  await press('Retained working & actions');
  const copy = {
    filename: 'working.json',
    media_type: 'application/json',
    historical: false,
    content: '{"tax":"£19"}',
  };
  // The digest covers the UTF-8 bytes, in which the pound sign takes two; a text handled in
  // another encoding would not match.
  const sha256 = createHash('sha256').update(copy.content).digest('hex');
  const path = `${FIRST}/export?format=json&scope=members`;

  // The two digits change places, so the length stays the same and the digest is what gives the
  // change away.
  records[path] = () => ({ ...copy, sha256, content: '{"tax":"£91"}' });
  await press('Download private JSON working');
  const broken = 'Export unavailable. The export bytes do not match their retained digest.';
  // The status is polled, because the check may take longer than the one timer turn that press
  // waits.
  await vi.waitFor(() => expect(status()).toBe(broken));
  expect(controls.shared).toEqual([]);

  records[path] = () => ({ ...copy, sha256 });
  await press('Download private JSON working');
  await vi.waitFor(() => expect(status()).toContain('members current review export generated.'));
  const contents = [Buffer.from(copy.content).toString('base64')];
  // The list must hold exactly one share, so the refused attempt before it left nothing behind.
  expect(controls.shared).toMatchObject([{ dialogTitle: 'UK members review working', contents }]);
});
