/*
 * Takes a company's UK Corporation Tax through the browser, from postings in the books to a draft,
 * a review, a provision and a settlement. `inside` builds the form helpers for an area of the
 * dialog, so the same three serve the whole workspace, one adjustment row or one relief
 * application. The steps lean on each other: save, review and provision make revisions 1 to 3, the
 * provision takes the tax worked out for the draft, and the settlement clears what the provision
 * charged. Postings are given in pounds, while the dialog takes pence.
 */
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { proof, startCompany, YEAR, YEAR_BEFORE } from '../server/taxed-company.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * Directory for the screenshots. Without it `shot` does nothing and the test runs the same.
 */
const SHOTS = process.env.SHOTS;

test('an owner prepares the tax of a year, from the empty draft to its payment', async ({ shop }) => {
  const { owner, post, save, step, at } = await startCompany(shop.server, [YEAR, YEAR_BEFORE]);
  // A cost with no income gives the earlier year a loss of 5,000. That year is saved and reviewed
  // first, because the loss application further down picks its computation by the text 5000.00.
  await post('2024-10-01', '6000', '1010', '5000');
  await save(YEAR_BEFORE);
  await step(YEAR_BEFORE, 'review');
  // 60,000 - 12,000 - 1,200 - 800 = 46,000
  await post('2025-09-30', '1010', '4000', '60000');
  await post('2025-09-30', '6000', '1010', '12000');
  // The asset is not a cost of the year, so it is missing from the sum above. It comes back below
  // as a capital allowance of 240000 pence.
  await post('2025-10-01', '1500', '1010', '2400');
  await post('2026-03-31', '6400', '1590', '1200');
  await post('2026-03-31', '6900', '1010', '800');

  const page = await shop.open({ as: owner, timeZone: 'Europe/London' });
  const shot = async (name: string) => {
    if (!SHOTS) return;
    await page.screenshot({ path: `${SHOTS}/${name}.png` });
  };
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // If `go` is not there, the optional call passes silently and the failure shows at the next
  // click instead.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  await page.locator('#complianceWorkspaceHost').getByRole('button', { name: 'UK Corporation Tax' }).click();
  const workspace = page.getByRole('dialog', { name: 'UK Corporation Tax' });
  await workspace.getByText('No draft has been saved for this declared period.').waitFor();
  await shot('empty');

  const inside = (area: Locator) => ({
    fill: (label: string, text: string) => area.getByLabel(label, { exact: true }).fill(text),
    // Takes an option by part of its text. `selectOption` wants a whole label or a value, so the
    // value is read from the option that matches; the text must match one option only, or
    // Playwright refuses the locator.
    choose: async (label: string, text: RegExp | string) => {
      const list = area.getByLabel(label, { exact: true });
      await list.focus();
      const option = list.locator('option', { hasText: text });
      await list.selectOption(String(await option.getAttribute('value')));
    },
    // These labels are matched loosely, without `exact`, so the prefix has to be distinctive
    // enough to leave one field in the area.
    async prove(label: string) {
      await area.getByLabel(`${label} reviewer`).fill(proof.reviewer);
      await area.getByLabel(`${label} source reference`).fill(proof.source_reference);
      await area.getByLabel(`${label} evidence SHA-256`).fill(proof.evidence_sha256);
    },
  });
  const { fill, choose, prove } = inside(workspace);
  const press = (name: string) => workspace.getByRole('button', { name, exact: true }).click();
  const group = (name: string) => workspace.getByRole('group', { name, exact: true });

  await choose('Dedicated Corporation Tax expense account', '6950');
  await choose('Dedicated Corporation Tax payable account', '2400');
  await fill('Evidenced trade commencement date', '2022-04-01');
  await choose('Reviewed tax residence', 'UK resident');
  await choose('Reviewed company regime', 'Ordinary trading Ltd');
  await fill('Other qualifying associated companies (distinct count)', '1');
  await fill('Reviewed non-excluded exempt distributions (GBP pence)', '0');
  await choose('Trading losses review', 'Reviewed external');
  await choose('Capital allowances review', 'Reviewed external');

  // `at` counts from 0 while the rows are named from 1. Within the loop it hides the `at` that
  // builds the path of a year, which is needed again after the loop. Both costs are added back:
  // 46,000 + 1,200 + 800 = 48,000.
  for (const [at, cost] of [/Depreciation .*1200\.00/, /800\.00/].entries()) {
    await press('Add tax adjustment row');
    const row = inside(group(`tax adjustment row ${at + 1}`));
    await row.choose('Posted cost or income', cost);
    await row.choose('Adjustment category', at === 0 ? 'depreciation' : 'disallowable');
    await row.fill('Reviewed statutory basis', 'CTA 2009 s. 53');
  }
  await shot('adjustments');
  await prove('CT preparation');

  // Fills what both kinds of relief share and returns the helpers of that application, for the
  // fields that only one kind has. The relief is used up in one go: original amount less two
  // previous uses of 0 less the amount applied leaves the 0 that is entered as remaining.
  const relief = async (kind: string, period: string, amount: string) => {
    await press(`Add ${kind.toLowerCase()} application`);
    // These hide the helpers of the whole workspace, so the same labels in the other application
    // are out of reach.
    const { fill, choose, prove } = inside(group(`${kind} application`));
    await choose('Original relief period', period);
    for (const [label, pence] of [
      ['Original relief amount', amount],
      ['Previous use outside this register', '0'],
      ['Previous use in other retained CT periods', '0'],
      ['Applied this period', amount],
      ['Remaining original relief', '0'],
    ] as const) {
      await fill(`${label} (GBP pence)`, pence);
    }
    await fill('Eligibility assessment', 'Assessed by the accountant');
    await fill('Statutory basis', 'CTA 2010');
    await choose('Review state', 'Explicitly reviewed');
    await prove('Relief application');
    return { fill, choose };
  };
  const mixer = await relief('Capital allowance', YEAR[1], '240000');
  // The journal is found by its date and its line by the amount, as the identifiers are not known
  // to the test.
  await mixer.choose('Original asset journal UUID', '2025-10-01');
  await mixer.choose('Original asset journal line UUID', '2400.00');
  await mixer.fill('Asset reference', 'Mixer');
  await mixer.fill('Pool reference', 'Annual investment allowance');
  await mixer.choose('Allowance assessment method', 'Externally assessed');
  // The whole cost of 2,400 is claimed in the first year, so the value goes from 240000 pence to
  // 0.
  await mixer.fill('Opening tax written-down value (GBP pence)', '240000');
  await mixer.fill('Closing tax written-down value (GBP pence)', '0');
  await shot('allowance');
  const loss = await relief('Brought-forward loss', YEAR_BEFORE[1], '500000');
  await loss.choose('Original loss computation event UUID', '5000.00');
  await loss.fill('Trade reference', 'Bakery');
  await loss.choose('Loss vintage', 'Post 1 April 2017');
  await loss.choose('Same trade continues', 'Yes');
  await loss.choose('Ownership change', 'No —');
  await loss.choose('Group relief', 'No —');
  // The profit before the loss is 48,000 less the allowance of 2,400, which is 45,600 or 4560000
  // pence. The loss of 5,000 then leaves the 40,600 checked after saving.
  await loss.fill('Reviewed qualifying profit (GBP pence)', '4560000');
  await loss.fill('Reviewed loss restriction limit (GBP pence)', '4560000');
  await shot('loss');

  await workspace.getByLabel('Reviewed evidence covers the company').check();
  // The second button is looked for on the whole page, not within the workspace. Its name is the
  // first one's in lower case.
  const confirm = async (name: string) => {
    await press(name);
    await page.getByRole('button', { name: `Confirm ${name.toLowerCase()}` }).click();
  };
  await confirm('Save CT computation draft');
  await workspace.getByText('Saved online as revision 1 · draft. Filing remains unavailable.').waitFor();
  await shot('working');
  // 40,600 x 25% less 3/200 of what is missing to 125,000: one associate halves the limit.
  expect((await owner.get(at(YEAR))).payload).toMatchObject({
    blockers: [],
    bridge: { taxable_total_profits_minor: '4060000' },
    calculation: { exact_tax_minor: '888400' },
  });

  // The evidence for an action is typed just before that action, here and again for the provision
  // and the settlement.
  await prove('CT action review');
  await confirm('Record CT review');
  await workspace.getByText('Saved online as revision 2').waitFor();
  await prove('CT action review');
  await fill('Actual open posting date', YEAR[1]);
  // The amount has to be that of the saved computation: 10,150 less 84,400 x 3/200 = 1,266 gives
  // 8,884, or 888400 pence.
  await fill('Approved total CT liability (GBP pence)', '888400');
  await shot('provision');
  // The answer is lost: the very same provision is checked, and charged once.
  shop.expectError(/ERR_FAILED/);
  const sent = await cutFirstAnswer(page, '**/post-provision');
  await confirm('Post exact CT provision');
  // Confirming again would be a new request. This button asks about the one already sent, and the
  // set below holds a single value only if all recorded sendings were equal.
  await press('Check original preparation change');
  await workspace.getByText('Original preparation change confirmed as revision 3.').waitFor();
  expect(new Set(sent).size).toBe(1);
  await shot('provided');
  // A debit of expense and a credit of the liability. A second charge would show here as 17768.00.
  expect(await balances(owner, '6950', '2400')).toEqual(['8884.00', '-8884.00']);

  await prove('CT action review');
  await fill('Actual open posting date', '2026-05-01');
  // Pounds typed as pence are seen before they are posted.
  await fill('Settlement amount (GBP pence)', '8884');
  await workspace.getByText('That is GBP 88.84.').waitFor();
  await fill('Settlement amount (GBP pence)', '888400');
  await choose('GBP cash/bank account', '1010');
  await confirm('Record CT settlement');
  // The payment equals the provision, so 888400 less 888400 pence leaves nothing owed, in the
  // dialog as in account 2400.
  await workspace.getByRole('row', { name: 'Current case balance GBP 0.00' }).waitFor();
  expect(await balances(owner, '2400')).toEqual(['0']);
});
