import { actionButton, serveActions } from '../../components/actions.ts';
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isFilledText } from '../../services/answers/answer-reading.ts';
import { PRODUCTION_ACCOUNTS, type ProductionAccount } from '../../services/ledger/production-accounts.ts';
import { validators } from '../../services/response-validators.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { headText } from '../accounts/account-row.ts';

/** How the business makes its goods. It is saved as a whole, with all that was read. */
export interface ManufacturingSettings extends Fields {
  readonly enabled: boolean;
  readonly planning_horizon_days: number;
}

export function readManufacturingSettings(answer: unknown): ManufacturingSettings {
  const settings = validators.settings(answer, 'GET /manufacturing/settings');
  return {
    ...settings,
    enabled: settings.enabled === true,
    planning_horizon_days: Number(settings.planning_horizon_days ?? 30),
  };
}

/** Whether anything can be made: every part of the cost has its account. */
export const hasAccounts = (settings: ManufacturingSettings): boolean =>
  PRODUCTION_ACCOUNTS.every(({ key }) => isFilledText(settings[key]));

/** Lets the person choose the accounts. Once all are chosen, they stand back. */
export async function renderAccounts(page: Page, host: HTMLElement, settings: ManufacturingSettings): Promise<void> {
  const accounts = await choicesOf(page, 'accounts');
  const fields = PRODUCTION_ACCOUNTS.map((usual) => accountChoice(usual, accounts, settings[usual.key]));
  host.innerHTML = html`<details ${safeHtml(hasAccounts(settings) ? '' : 'open')}>
    <summary><b>${inMarkup('Accounts production posts to')}</b></summary>
    <div class="dialog">
      <p class="muted">${inMarkup('Raw material and finished goods share 1200 Inventory, so the stock valuation and the ledger agree.')}</p>
      <div class="grid2">${safeHtml(fields.join(''))}</div>
      <p class="report-error" role="alert" hidden></p>
      <div class="toolbar">
        ${safeHtml(actionButton('create-accounts', 'Create the usual accounts', { posts: '/accounts' }))}
        ${safeHtml(actionButton('save-accounts', 'Save accounts', { isMain: true, posts: '/manufacturing/settings' }))}
      </div>
    </div>
  </details>`;

  const problem = part(host, '.report-error');
  /** What fails is said where the person chooses, and stays until the next try. */
  const saying = (act: () => Promise<void>) => async () => {
    problem.hidden = true;
    try {
      await act();
    } catch (error) {
      if (!page.active()) return;
      problem.hidden = false;
      tell(problem, reasonOf(error));
    }
  };
  serveActions(page, host, {
    'create-accounts': saying(() => createAccounts(page)),
    'save-accounts': saying(() => saveAccounts(page, host, settings)),
  });
}

/** An account that is no longer offered has to be chosen anew. The server takes no other type of account. */
function accountChoice(usual: ProductionAccount, accounts: readonly Choice[], chosen: unknown): string {
  const { key, label, code, type } = usual;
  const open = accounts.filter((one) => takesPostings(one, type) && isFree(one, usual));
  const saved = isFilledText(chosen) ? open.find(({ id }) => id === chosen) : open.find((one) => one.code === code);
  return recordChoice(key, label, open, {
    none: 'Choose an account',
    ...(saved && { saved }),
    textOf: (account) => headText({ code: String(account.code), name: account.name }),
  });
}

const takesPostings = (account: Fields, type: string): boolean =>
  account.type === type && account.active !== false && account.active !== 0;

/** All stock stands on one account; a cost never on one of those that the system keeps for tax, money or parties. */
const isFree = (account: Fields, { code, name, type }: ProductionAccount): boolean =>
  name ? account.is_control !== true && (type === 'Expense' || account.system !== true) : account.code === code;

async function createAccounts(page: Page): Promise<void> {
  // Some may have been created since the page was drawn.
  const known = validators.array(await page.get('/accounts'), 'GET /accounts').map(fieldsOf);
  const usual = PRODUCTION_ACCOUNTS.filter(({ name }) => name);
  const missing = usual.filter(({ code }) => !known.some((account) => account.code === code));
  const taken = known.find((account) =>
    usual.some(({ code, type }) => account.code === code && !takesPostings(account, type)),
  );
  if (taken && missing.length === 0) {
    throw new Error(say([TAKEN, { account: headText({ code: String(taken.code), name: String(taken.name) }) }]));
  }
  for (const { code, name, type } of missing) await page.post('/accounts', { code, name, type });
  const codes = missing.map(({ code }) => code).join(', ');
  // The drawing chooses the new accounts. Told before that, people would save the form without them.
  await page.redraw();
  page.toast(codes ? ['Created {codes}', { codes }] : 'The usual accounts already exist');
}

const TAKEN =
  '{account} is out of use, or of another type. Change that in the Chart of Accounts, or choose another account here.';

async function saveAccounts(page: Page, host: HTMLElement, settings: ManufacturingSettings): Promise<void> {
  const chosen = PRODUCTION_ACCOUNTS.map(({ key, label }) => ({
    key,
    label,
    field: part<HTMLSelectElement>(host, `[name="${key}"]`),
  }));
  const open = chosen.filter(({ field }) => !field.value);
  if (open.length > 0) {
    open[0]?.field.focus();
    throw new Error(say(['Choose: {accounts}', { accounts: open.map(({ label }) => say(label)).join(', ') }]));
  }
  await page.put('/manufacturing/settings', {
    ...settings,
    ...Object.fromEntries(chosen.map(({ key, field }) => [key, field.value])),
    enabled: true,
  });
  page.toast('Manufacturing accounts saved');
  await page.redraw();
}
