/*
 * Puts a folded panel of server checks into a host element and loads them when it is opened,
 * refreshed or given another day. Sources whose page the person lacks are left out first, unless
 * they stand alone. A load then runs the remaining reads side by side, and the markup or failure
 * of a read goes into its own box. Banks take two steps: their read fills a shared list and draws
 * a picker, and a second request compares the chosen bank. Token objects shared by these steps
 * decide whether a late answer may still draw.
 */
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { administers } from '../../shared/roles.ts';
import { type BankAccount, readBanks } from '../answers/bank-account-contract.ts';
import { readIntegrationHealth } from '../answers/integration-management-contract.ts';
import { savedTime } from '../values/saved-time.ts';
import { readBankAttention, readPayrollAttention, readTaxAttention } from './business-checks.ts';

/**
 * What the device's book can't say: wages that wait, a tax report that disagrees with its accounts, a bank that disagrees with
 * its statement, messages to other programs that failed. Each is asked for only while the panel is open, and fails alone.
 */
export interface CheckNeeds {
  /**
   * Has to reject on failure: failureOf() looks at the `status` and code of what was thrown to
   * choose its words.
   */
  get(path: string): Promise<unknown>;
  /** The panel is still that of this person and business. */
  current(): boolean;
  online(): boolean;
  /**
   * Read once at mounting, as is payrollEnabled, so a change of either shows only after mounting
   * again.
   */
  role: string;
  payrollEnabled: boolean;
  /** The day up to which the checks look first. */
  through: string;
  currency: string;
  hasScreen(id: string): boolean;
}

export interface DashboardChecks {
  /** The dashboard has gone out of sight: the panel closes, and what was asked is forgotten. */
  close(): void;
}

/**
 * One box of the panel. `read` gives finished markup and may throw; start() then draws the failure
 * in that box alone. With `instead` set, `read` isn't called.
 */
interface Source {
  /**
   * Also the key of the box in `data-check`. 'tax' and 'banks' are looked up by this name further
   * down, so renaming them breaks those places.
   */
  readonly name: string;
  readonly label: string;
  /** Where one sees more. */
  readonly page: string;
  readonly open: string;
  /** Says something also where its page is missing. */
  readonly isAlone?: true;
  /** Why it isn't asked. */
  readonly instead?: string | undefined;
  read(through: string): Promise<string>;
}

const FAILURES: Readonly<Record<string, string>> = {
  FORBIDDEN: 'Not available for your role',
  BANK_STATEMENT_REQUIRED: 'Import a statement dated on or before the review date.',
};

/** Nobody is asked for what the role may not read. */
function refusalOf(path: string): string | undefined {
  // Without a snapshot nothing is refused here and the request goes out; a 403 in answer then
  // gives the same words through failureOf().
  const access = globalThis.ZarlenBusinessAccess;
  return access?.snapshot() && !access.may('GET', path) ? FAILURES.FORBIDDEN : undefined;
}

/**
 * Status goes before code: 401 asks to sign in, and 403 reads as FORBIDDEN whatever code came with
 * it. Otherwise the code is looked up in FAILURES, and one that isn't listed gets the general
 * sentence.
 */
function failureOf(error: unknown): string {
  const status = error instanceof Object && 'status' in error ? error.status : undefined;
  if (status === 401) return 'Sign in to check this source';
  const known = FAILURES[status === 403 ? 'FORBIDDEN' : String(codeOf(error))];
  return known ?? 'Unavailable. Open the source to review or try again.';
}

const note = (...phrases: readonly Phrase[]) =>
  html`<p class="daily-note">${safeHtml(phrases.map((phrase) => inMarkup(phrase).markup).join(' '))}</p>`;
/**
 * The device's clock at the moment of the call. Callers add it after the awaited answer, so it
 * tells when that came and not when it was asked for.
 */
const loaded = () => note(['Loaded {time}', { time: savedTime(new Date().toISOString()) }]);

export function mountDashboardChecks(host: HTMLElement, needs: CheckNeeds): DashboardChecks {
  const { get, currency } = needs;
  // The same words as a button, or as plain bold text where the person has no such screen. Tax
  // needs the second form, since it is listed even without its page.
  const headline = (phrase: Phrase, page: string) =>
    needs.hasScreen(page)
      ? html`<button type="button" class="daily-row" data-go="${page}"><b>${inMarkup(phrase)}</b></button>`
      : html`<p><b>${inMarkup(phrase)}</b></p>`;

  // `instead` is worked out here, once, while the reads run later. That is why the banks read may
  // use `banks` and `banksMarkup`, which are declared below: no read starts before a listener
  // fires, and by then both exist.
  const all: readonly Source[] = [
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
        // The tax report goes by month: 2024-05-17 asks for 2024-05, so two days of one month put
        // the same question. The reader gets the month too, to hold against the answer.
        const month = through.slice(0, 7);
        const answer = await get(`/reports/tax?month=${encodeURIComponent(month)}`);
        const { from, to, needsReview } = readTaxAttention(answer, currency, month);
        return (
          headline(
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
      name: 'banks',
      label: 'Reconciliation',
      page: 'recon',
      open: 'Open reconciliation',
      async read(through) {
        // Has to be set before banksMarkup() runs, which takes its options from this list;
        // checkBank() later finds the chosen account in it.
        banks = readBanks(await get('/bank-accounts'));
        return banks.length === 0 ? note('No bank accounts yet.') : banksMarkup(through);
      },
    },
    {
      name: 'webhooks',
      label: 'Webhook deliveries',
      page: 'integrations',
      open: 'Open webhook deliveries',
      instead: administers(needs.role) ? undefined : 'Webhook delivery checks are available to owners and admins.',
      async read() {
        // null means the count isn't known and gets its own words, so that it can't be taken for
        // zero. The review day plays no part in this check.
        const { failed, expired_leases: expired } = readIntegrationHealth(await get('/integrations/health')).webhooks;
        return (
          headline(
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

  // Where nothing can be done about it, there is nothing to be checked either.
  const sources = all.filter(({ page, isAlone }) => isAlone || needs.hasScreen(page));

  host.innerHTML = html`<details class="dashboard-checks">
    <summary>${inMarkup('Other business checks')}</summary>
    <div class="brief-body">
    <div class="brief-head">
      <label class="f">${inMarkup('Review through')} <input type="date" value="${needs.through}" data-through></label>
      <button type="button" class="btn" data-refresh>${inMarkup('Refresh checks')}</button>
    </div>
    ${safeHtml(note('Checks load when opened. Each source has its own scope.'))}
    ${safeHtml(sources.map(({ name }) => html`<div class="brief-body" data-check="${name}" aria-live="polite"></div>`).join(''))}
    </div>
  </details>`;
  // Searches the host anew at each call. The picker and its result are drawn again with each load
  // of the banks, so an element kept from before could be one that is no longer on the page.
  const find = <Found extends HTMLElement>(selector: string) => host.querySelector<Found>(selector);
  const panel = find<HTMLDetailsElement>('details');
  const through = find<HTMLInputElement>('[data-through]');
  const refresh = find<HTMLButtonElement>('[data-refresh]');
  const boxOf = (name: string) => find(`[data-check="${name}"]`);

  let banks: BankAccount[] = [];
  /** Only the latest of each may draw. */
  let load = {};
  // A token without content, compared by identity: a new `{}` equals no earlier one, which makes
  // whatever still waits with the old one stale.
  let bankCheck = {};
  const isLive = () => needs.current() && panel?.open === true;

  // Makes the answers under way stale and empties the boxes; the requests themselves run on. The
  // refresh button is enabled here because an overtaken start() no longer does so.
  function stop(): void {
    load = {};
    bankCheck = {};
    if (refresh) refresh.disabled = false;
    for (const { name } of sources) boxOf(name)?.replaceChildren();
  }

  const wayTo = ({ page, open }: Source): TrustedMarkup =>
    safeHtml(
      needs.hasScreen(page) ? html`<button type="button" class="btn" data-go="${page}">${inMarkup(open)}</button>` : '',
    );
  const failureMarkup = (source: Source, error: unknown) =>
    html`<p role="status">${inMarkup(source.label)}: ${inMarkup(failureOf(error))}</p>${wayTo(source)}`;

  // Also runs when the panel is closed: stop() clears it, then isLive() ends the run. Starting
  // with stop() means that of two quick changes of the day only the second draws.
  async function start(): Promise<void> {
    stop();
    if (!isLive()) return;
    const own = load;
    const day = through?.value;
    // Asked again at each draw, since the panel may have been closed, reloaded or passed to
    // another person while the answer was on its way.
    const show = (name: string, markup: string) => {
      const box = boxOf(name);
      if (box && own === load && isLive()) box.innerHTML = markup;
    };
    // An emptied date field gives '' and ends here. The message goes into the tax box because that
    // source stands alone and so has a box for every person.
    if (!isCalendarDay(day)) {
      show('tax', html`<p role="alert">${inMarkup('Choose a valid review date.')}</p>`);
      return;
    }
    if (!needs.online()) {
      for (const { name } of sources) show(name, note('Connect and sign in to load current checks.'));
      return;
    }
    if (refresh) refresh.disabled = true;
    // Failures of a read are caught inside its own callback, so one doesn't end the wait for the
    // others. The refresh button comes back once the slowest has answered.
    await Promise.all(
      sources.map(async (source) => {
        const { name, label, instead } = source;
        if (instead) return show(name, note(instead));
        show(name, html`<p role="status">${inMarkup(label)}: ${inMarkup('Checking…')}</p>`);
        try {
          show(name, (await source.read(day)) + loaded());
        } catch (error) {
          show(name, failureMarkup(source, error));
        }
      }),
    );
    // An older load that ends late must not enable the button while a newer one is still asking.
    if (own === load && refresh) refresh.disabled = false;
  }

  // One bank at a time: each has a statement of its own.

  const banksMarkup = (day: string) => html`<div class="brief-head">
      <label class="f">${inMarkup('Bank account')} <select data-bank>${safeHtml(
        banks
          .map(({ id, name, currency: code }) => html`<option value="${id}" data-no-i18n>${name} · ${code}</option>`)
          .join(''),
      )}</select></label>
      <button type="button" class="btn" data-check-bank>${inMarkup('Check selected bank')}</button>
    </div>
    <div data-bank-result aria-live="polite">${safeHtml(
      note(['Choose a bank and check it against the latest statement through {date}.', { date: day }]),
    )}</div>`;

  const showBank = (markup: string) => {
    const place = find('[data-bank-result]');
    if (place) place.innerHTML = markup;
  };

  // Compares one bank with its statement. It takes a token of its own, so checking a bank leaves
  // the other boxes as they are, while a new load, by way of stop(), also discards this check.
  async function checkBank(button: HTMLButtonElement): Promise<void> {
    const chosen = () => find<HTMLSelectElement>('[data-bank]')?.value;
    const bank = banks.find(({ id }) => id === chosen());
    const source = sources.find(({ name }) => name === 'banks');
    const day = through?.value ?? '';
    if (!bank || !source || !isLive() || !needs.online()) return;
    bankCheck = {};
    const own = bankCheck;
    // Besides token and panel, the picker must still show the bank that was asked about; otherwise
    // its result would stand under another name.
    const counts = () => own === bankCheck && isLive() && chosen() === bank.id;
    button.disabled = true;
    showBank(html`<p role="status">${inMarkup('Checking selected bank…')}</p>`);
    let markup: string;
    try {
      const query = new URLSearchParams({ bank_account_id: bank.id, as_of: day });
      const { needsReview } = readBankAttention(await get(`/bank/reconciliation-summary?${query}`), bank, day);
      markup = html`${safeHtml(
        headline(
          needsReview ? 'Selected bank statement difference needs review' : 'Selected bank balances agree',
          'recon',
        ),
      )}
        <p class="daily-note">${ownText(`${bank.name} · ${bank.currency} · ${fmt.date(day)}`)}. ${inMarkup('Balance agreement does not confirm every statement line is matched.')}</p>
        ${safeHtml(loaded())}`;
    } catch (error) {
      markup = failureMarkup(source, error);
    }
    // The button can be left alone here: after a change of bank the listener below has enabled it,
    // and a new load has removed or redrawn it.
    if (!counts()) return;
    showBank(markup);
    button.disabled = false;
  }

  // `toggle` fires on opening and on closing alike, and start() handles both.
  panel?.addEventListener('toggle', () => void start());
  refresh?.addEventListener('click', () => void start());
  through?.addEventListener('change', () => void start());
  // Listens on the host because the button comes and goes with the markup of the banks box.
  host.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('[data-check-bank]');
    if (button) void checkBank(button);
  });
  host.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !target.matches('[data-bank]')) return;
    // Drops the check under way for the bank chosen before, and clears its result so that it isn't
    // read as that of the new one.
    bankCheck = {};
    const button = find<HTMLButtonElement>('[data-check-bank]');
    if (button) button.disabled = false;
    showBank(note('Check the selected bank to load its statement comparison.'));
  });

  return {
    close() {
      // Closed first, so that isLive() is already false; stop() then clears at once rather than
      // waiting for the `toggle` event, which comes later.
      if (panel) panel.open = false;
      stop();
    },
  };
}
