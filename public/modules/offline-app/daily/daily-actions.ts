import { showWork } from '../../../core/busy-button.ts';
import { type DailyState, newDailyState } from '../../../shared/daily-state.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';
import type { PartyPaymentForm } from '../money/party-payment-fields.ts';

/**
 * What the buttons of the daily pages do. `shell.dailyButton('Send', 'quote-send', id)` makes one, for any page or sheet, and
 * nobody binds it. The section whose work it is adds the action, and with that the button works:
 *
 *   Object.assign(shell.DAILY_ACTIONS_STATE, { 'quote-send': (id) => sendQuotation(id) } satisfies DailyActions);
 *
 * How a daily page is added, `renders.ts` says; what it is made of, `daily-controls.ts`.
 */
export type DailyActions = Record<string, DailyAction>;

/** `value` is what the button was given. What it says to the person, the action says itself. */
export type DailyAction = (value: string, button: HTMLElement) => unknown;

export interface DailyActionFunctions {
  /** Opens the receipt or the payment of the party whose page was opened last. */
  openDailyPayment(form: PartyPaymentForm): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DailyActionFunctions {}
  interface ShellStates {
    readonly DAILY_ACTIONS_STATE: DailyActions;
    readonly DAILY_STATE: DailyState;
  }
}

/** Customers pay, and suppliers are paid. */
const SIDES = { rcpt: 'cu:', pay: 'su:' } as const;
const isPayment = (form: string): form is PartyPaymentForm => Object.hasOwn(SIDES, form);

export function installDailyActions(shell: Shell): DailyActionFunctions {
  const { S, DAILY_ACTIONS_STATE: ACTIONS, DAILY_STATE, platform, root } = shell;
  const beginAnew = () => void Object.assign(DAILY_STATE, newDailyState());
  beginAnew();
  listen(platform.page, 'zarlen:tenant-reset', beginAnew);

  // Must listen before all others that hear clicks: a button in a row does its own work, and the row doesn't open, too.
  document.addEventListener('click', (event) => {
    const button = event.target instanceof Element && event.target.closest<HTMLElement>('[data-daily]');
    if (!button || !root.isConnected) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!S.authed && !S.offlineSession) return;
    shell.tap();
    const { daily = '', value = '' } = button.dataset;
    const act = ACTIONS[daily];
    if (act) showWork(button, act(value, button));
  });

  function openForm(form: string): void {
    shell.closeSheets();
    shell.openForm(form);
  }

  function openDailyPayment(form: PartyPaymentForm): void {
    const party = DAILY_STATE.dailySelectedParty ?? '';
    const side = SIDES[form];
    if (party.startsWith(side)) shell.openEntryPartyPayment(form, party.slice(side.length), '');
    else openForm(form);
  }

  const payFor =
    (form: PartyPaymentForm): DailyAction =>
    (party) => {
      DAILY_STATE.dailySelectedParty = party;
      openDailyPayment(form);
    };

  /** Keeps what was chosen on a page, and shows it there. */
  const choose =
    (name: keyof DailyState, page: string): DailyAction =>
    (value) => {
      Object.assign(DAILY_STATE, { [name]: value });
      shell.goByTap(page);
    };

  Object.assign(ACTIONS, {
    go(page) {
      shell.closeSheets();
      shell.goByTap(page);
    },
    form(form) {
      if (isPayment(form) && shell.shownPage() === 'party') openDailyPayment(form);
      else openForm(form);
    },
    receive: payFor('rcpt'),
    'pay-supplier': payFor('pay'),
    'money-journal': shell.openMoneyJournal,
    'lock-app': shell.lockAppFromMore,
    kind: choose('dailyPartyKind', 'parties'),
    party: choose('dailySelectedParty', 'party'),
    filter: choose('dailyCollectionFilter', 'collections'),
    sort: choose('dailyCollectionSort', 'collections'),
    'pay-filter': choose('dailyPayableFilter', 'payables'),
    'pay-sort': choose('dailyPayableSort', 'payables'),
  } satisfies DailyActions);

  return { openDailyPayment };
}
