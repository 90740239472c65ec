// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installDirectorForms } from '../../../../public/modules/offline-app/forms/director-forms.ts';
import { closeForms, openForms } from '../forms.ts';

afterEach(closeForms);

function open(role = 'owner') {
  const saveSettings = vi.fn(async (_values: object) => true);
  const forms = openForms([installDirectorForms], { dailyRole: () => role });
  // Comes after openForms, which stubs an uploader that is signed out and has no saveSettings.
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, saveSettings });
  return { ...forms, saveSettings };
}

// Each case types its own fields, and the others keep what the form offers. 30.5 and 18.555 lie
// inside their ranges and are still refused: days must be whole, and three decimals are too many
// where 18.5 is accepted.
test.for([
  [{ cashDays: '30.5' }, 'Cash covers at least (days): 1 to 365'],
  [{ grossMarginPct: '18.555' }, 'Gross margin at least (%): 0 to 100'],
  [{ budgetPct: '0' }, 'Expenses at most (% of budget): 1 to 500'],
  [{ largeEntry: '0' }, 'Large entry alert: a positive amount'],
  [{ grossMarginPct: ' 18.5 ', largeEntry: '250000.5' }, 'Targets saved'],
] as const)('targets %j: %s', async ([typed, message]) => {
  const { shell, write, save, said, saveSettings } = open();
  shell.DIRECTOR_STATE.directorSettings = {};
  shell.openForm('dtargets');
  write(typed);
  await save();
  expect(said()).toBe(message);
  // The targets that nobody touched are sent along with the typed ones, and the spaces around 18.5
  // are gone.
  const targets = {
    director_target_cash_days: '30',
    director_target_gross_margin_pct: '18.5',
    director_target_overdue_pct: '15',
    director_target_budget_pct: '100',
    director_amber_pct: '10',
    director_large_entry: '250000.5',
  };
  expect(saveSettings.mock.calls).toEqual(message === 'Targets saved' ? [[targets]] : []);
});

test('large entries are marked as reviewed by who leads the business, as far as they were there to be seen', async () => {
  const entry = (entry_date: string, posted_at: string) => ({
    reference: `JV <${entry_date}>`,
    memo: '',
    posted_by: 'Ali',
    total: '500000.00',
    entry_date,
    posted_at,
  });
  // The second was posted after the review, with a date from before it.
  const entries = [entry('2026-02-27', '2026-02-27T08:00:00.000Z'), entry('2026-02-01', '2026-03-01T09:00:00.000Z')];
  const { shell, save, said, saveSettings } = open();
  shell.openForm('dlarge');
  await save();
  // Before the entries have arrived there is nothing to review, so this press must send nothing.
  // The single call expected at the end proves it.
  expect(said()).toBe('Loading…');
  Object.assign(shell.DIRECTOR_STATE, {
    directorSettings: {
      director_large_reviewed_at: '2026-02-28',
      director_large_reviewed_to: '2026-02-27T08:00:00.000Z',
    },
    directorLast: { srv: { state: 'ready', entries: { ok: true, value: entries } } },
  });
  shell.openForm('dlarge');
  // The first entry was posted exactly at the reviewed moment and counts as seen, so that limit is
  // inclusive. The angle brackets arrive as text, which shows that the reference isn't read as
  // markup.
  expect([...shell.$$('.large-entries b bdi')].map(({ textContent }) => textContent)).toEqual([
    'JV <2026-02-01> · Ali',
  ]);
  await save();
  // The second mark is the posting time of the latest entry on show, not the present moment, so an
  // entry that arrives later isn't passed over.
  const review = {
    director_large_reviewed_at: shell.isoToday(),
    director_large_reviewed_to: '2026-03-01T09:00:00.000Z',
  };
  expect(saveSettings.mock.calls).toEqual([[review]]);
  expect(said()).toBe('Marked reviewed');
});

test('an accountant reviews no large entries', async () => {
  const { shell, save, said } = open('accountant');
  shell.openForm('dlarge');
  await save();
  expect(said()).toMatch(/^Only owners, admins and managers/);
});
