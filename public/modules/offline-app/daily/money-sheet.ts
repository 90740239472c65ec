import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, tell } from '../../../core/phrases.ts';
import { icons } from '../../../services/shell-assets/icons.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';

/** Money in, money out: why does it move? The answer opens the form for it. Stands in the create sheet. */
export interface MoneySheetFunctions {
  /** Draws the sheet for money that comes `in`, or else goes out. */
  renderMoneySheet(direction: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends MoneySheetFunctions {}
}

/** `creates`: what the person must be allowed to begin. */
type Choice = readonly [label: string, icon: string, action: string, value: string, creates: string];

const MONEY_IN: readonly Choice[] = [
  ['Customer payment', icons.users, 'form', 'rcpt', 'rcpt'],
  ['Cash sale', icons.receipt, 'go', 'pos', 'sale'],
  ['Owner contribution', icons.wallet, 'money-journal', 'contribution', 'jv'],
  ['Other income', icons.plus, 'money-journal', 'income', 'jv'],
];
const MONEY_OUT: readonly Choice[] = [
  ['Supplier payment', icons.truck, 'form', 'pay', 'pay'],
  ['Expense', icons.wallet, 'go', 'quickexpense', 'expense'],
  ['Asset purchase', icons.store, 'money-journal', 'asset', 'jv'],
  ['Owner withdrawal', icons.users, 'money-journal', 'withdrawal', 'jv'],
  ['Other payment', icons.edit, 'money-journal', 'other-payment', 'jv'],
];

export function installMoneySheet(shell: Shell): MoneySheetFunctions {
  const { $, S, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  function renderMoneySheet(direction: string): void {
    shell.closeSheets();
    const isIn = direction === 'in';
    const sellsForCash = S.biz === 'retail' && shell.merchantHasModule('pos');
    const choices = (isIn ? MONEY_IN : MONEY_OUT).filter(
      ([, , , value, creates]) => shell.dailyMayCreate(creates) && (value !== 'pos' || sellsForCash),
    );
    tell($('#createSheet h4'), isIn ? 'Money in' : 'Money out');
    tell($('#createSub'), 'Choose why the money came or went.');
    // What else can be begun, the round button says.
    $('#entryTiles')?.replaceChildren();
    const grid = $('#qgrid');
    if (choices.length === 0) tell(grid, 'Your role can’t enter anything here.');
    else if (grid) grid.innerHTML = choices.map(choiceMarkup).join('');
    shell.sheet('#createSheet', true);
  }

  Object.assign(ACTIONS, { money: renderMoneySheet } satisfies DailyActions);
  return { renderMoneySheet };
}

const choiceMarkup = ([label, icon, action, value]: Choice): string =>
  html`<button type="button" class="q" data-daily="${action}" data-value="${value}">
    ${safeHtml(icon)}<b>${inMarkup(label)}</b>
  </button>`;
