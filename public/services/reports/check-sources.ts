import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { administers } from '../../shared/roles.ts';
import { readIntegrationHealth } from '../integration-management-contract.ts';
import { savedTime } from '../values/saved-time.ts';
import { readPayrollAttention, readTaxAttention } from './business-checks.ts';

/** What the checks on the dashboard need of the page. */
export interface CheckNeeds {
  get(path: string): Promise<unknown>;
  /** The panel is still that of this person and business. */
  current(): boolean;
  online(): boolean;
  role: string;
  payrollEnabled: boolean;
  /** The day up to which the checks look first. */
  through: string;
  currency: string;
  hasScreen(id: string): boolean;
}

/** One check: whom it asks, and where one sees more. */
export interface CheckSource extends CheckPage {
  readonly name: string;
  /** Shown even where the business has no page on which its problem is settled. */
  readonly isAlone?: true;
  /** Shown in place of an answer: why nothing is asked. */
  readonly instead?: string | undefined;
  read(through: string): Promise<string>;
}

interface CheckPage {
  readonly label: string;
  readonly page: string;
  readonly open: string;
}

export const BANKS = {
  name: 'banks',
  label: 'Reconciliation',
  page: 'recon',
  open: 'Open reconciliation',
};

const FAILURES: Readonly<Record<string, string>> = {
  FORBIDDEN: 'Not available for your role',
  BANK_STATEMENT_REQUIRED: 'Import a statement dated on or before the review date.',
};

/** What the server would refuse to this role needn't be asked: the text of that refusal. */
function refusalOf(path: string): string | undefined {
  const access = globalThis.ZarlenBusinessAccess;
  return access?.snapshot() && !access.may('GET', path) ? FAILURES.FORBIDDEN : undefined;
}

function failureOf(error: unknown): string {
  const status = error instanceof Object && 'status' in error ? error.status : undefined;
  if (status === 401) return 'Sign in to check this source';
  const known = FAILURES[status === 403 ? 'FORBIDDEN' : String(codeOf(error))];
  return known ?? 'Unavailable. Open the source to review or try again.';
}

export const note = (...phrases: readonly Phrase[]) =>
  html`<p class="daily-note">${safeHtml(phrases.map((phrase) => inMarkup(phrase).markup).join(' '))}</p>`;

/** When an answer came. */
export const loaded = () => note(['Loaded {time}', { time: savedTime(new Date().toISOString()) }]);

/** What a check found, leading to its page. */
export const headline = ({ hasScreen }: CheckNeeds, phrase: Phrase, page: string) =>
  hasScreen(page)
    ? html`<button type="button" class="daily-row" data-go="${page}"><b>${inMarkup(phrase)}</b></button>`
    : html`<p><b>${inMarkup(phrase)}</b></p>`;

/** What is said in place of an answer, with the name of the check: there are several below each other. */
export const statusMarkup = ({ label }: Pick<CheckPage, 'label'>, phrase: Phrase) =>
  html`<p role="status">${inMarkup(label)}: ${inMarkup(phrase)}</p>`;

/** Why a check says nothing, and where one looks instead. */
export const failureMarkup = ({ hasScreen }: CheckNeeds, check: CheckPage, error: unknown): string => {
  const { page, open } = check;
  const way = hasScreen(page)
    ? html`<button type="button" class="btn" data-go="${page}">${inMarkup(open)}</button>`
    : '';
  return statusMarkup(check, failureOf(error)) + way;
};

/** All that can be checked here. `readBankChoice` draws the choice of a bank: each has a statement of its own. */
export function checkSources(needs: CheckNeeds, readBankChoice: CheckSource['read']): readonly CheckSource[] {
  const { get, currency } = needs;
  const sources: readonly CheckSource[] = [
    {
      name: 'payroll',
      label: 'Payroll',
      page: 'payrollops',
      open: 'Open payroll',
      instead: needs.payrollEnabled
        ? refusalOf('/payroll/summary')
        : 'Payroll checks require the enabled payroll capability.',
      async read(through) {
        const { due, upcoming, unposted, examined } = readPayrollAttention(await get('/payroll/summary'), through);
        return (
          headline(
            needs,
            ['{count} posted payroll runs with unpaid wages due by {date}', { count: due, date: through }],
            'payrollops',
          ) +
          note([
            'Latest {examined} runs (maximum 100). {upcoming} posted runs have later payment dates; {unposted} calculations are not posted wages.',
            { examined, upcoming, unposted },
          ])
        );
      },
    },
    {
      name: 'tax',
      label: 'Tax',
      page: 'taxcash',
      open: 'Open tax',
      isAlone: true,
      async read(through) {
        const month = through.slice(0, 7);
        const answer = await get(`/reports/tax?month=${encodeURIComponent(month)}`);
        const { from, to, needsReview } = readTaxAttention(answer, currency, month);
        return (
          headline(
            needs,
            needsReview ? 'Tax report differences need review' : 'Tax report agrees with the tax accounts',
            'taxcash',
          ) +
          note([
            '{currency} · {from} to {to}. This checks report differences; a statutory payment deadline is unavailable.',
            { currency, from, to },
          ])
        );
      },
    },
    {
      ...BANKS,
      read: readBankChoice,
    },
    {
      name: 'webhooks',
      label: 'Webhook deliveries',
      page: 'integrations',
      open: 'Open webhook deliveries',
      instead: administers(needs.role) ? undefined : 'Webhook delivery checks are available to owners and admins.',
      async read() {
        const { failed, expired_leases: expired } = readIntegrationHealth(await get('/integrations/health')).webhooks;
        return (
          headline(
            needs,
            failed === null
              ? 'Failed webhook count unavailable'
              : ['{count} failed webhook deliveries', { count: failed }],
            'integrations',
          ) +
          note(
            expired === null
              ? 'Expired processing lease count unavailable.'
              : ['{count} expired processing leases.', { count: expired }],
            'Webhook delivery checks cover this business; other job health is unavailable here.',
          )
        );
      },
    },
  ];
  // Each check leads to the page on which its problem is settled. Without that page it is left out.
  return sources.filter(({ page, isAlone }) => isAlone || needs.hasScreen(page));
}
