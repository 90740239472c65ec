/*
 * Draws the tables of customers and suppliers and writes their counts into the menu. Both
 * registers run through the same code, steered by the entries of REGISTERS, so wording, selectors
 * and form names differ there and not in the functions. Drawing goes from the parties the shell
 * lists, through a balance looked up row by row, to markup handed to the list writers. The menu
 * count takes a separate path: it reads the records in D directly and needs neither balances nor
 * an open page.
 */
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { writeList, writeText } from '../../../core/write-list.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Shell } from '../context.ts';
import { newRows } from '../registers/new-rows.ts';
import { noneOrToCome } from '../sync/download-note.ts';
import type { DailyParty, PartyBalance } from './party-balances.ts';
import { amountMarkup, archivedMarkup, codeMarkup, namesakeMarkup } from './party-markup.ts';

/** The registers of customers and suppliers, with their forms one tap away. */
export interface PartyRegisterFunctions {
  renderParties(): void;
  /** Shows in the menu how many customers and suppliers there are. */
  countParties(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyRegisterFunctions {}
}

/**
 * The page name does three jobs: it is compared with the page on show, it is the key of the
 * records in D, and it decides whether parties are read as suppliers. Renaming one means changing
 * all three. The states have no entry for an unknown balance, because stateOf takes that word from
 * the balance itself.
 */
const REGISTERS = [
  {
    page: 'customers',
    table: '#custTable tbody',
    subtitle: '#custSub',
    menu: '#tagCust',
    one: '{count} customer · what they owe is counted under Debtors',
    many: '{count} customers · what they owe is counted under Debtors',
    none: 'No customers yet.',
    form: 'customer',
    states: { owed: 'Outstanding', ahead: 'Customer credit', settled: 'Clear' },
  },
  {
    page: 'suppliers',
    table: '#suppTable tbody',
    subtitle: '#suppSub',
    menu: '#tagSupp',
    one: '{count} supplier · what you owe is counted under Creditors',
    many: '{count} suppliers · what you owe is counted under Creditors',
    none: 'No suppliers yet.',
    form: 'supplier',
    states: { owed: 'Payable', ahead: 'Supplier advance', settled: 'Clear' },
  },
] as const;
type Register = (typeof REGISTERS)[number];

/**
 * Unlike the states of a register this needs an entry for unknown too, since rowMarkup looks up
 * the class for whatever state the balance has.
 */
const PILLS = { owed: 'pill p2', ahead: 'pill p4', settled: 'pill p4', unknown: 'pill' } as const;

export function installPartyRegisters(shell: Shell): PartyRegisterFunctions {
  const { $, D } = shell;
  const newIn = newRows();

  // The amount and the pill come from one balance lookup, so they can't disagree within a row. An
  // undefined amount is shown as a dash and not as zero, which would read as settled.
  function rowMarkup({ states, form, page }: Register, one: DailyParty, isNew: boolean): string {
    const { key, isSupplier, party } = one;
    const balance = shell.dailyBalance(one);
    const pill = shell.hasNamesake(D[page], party) ? namesakeMarkup(isSupplier) : '';
    const edit = say(['Edit {name}', { name: party.n }]);
    // The row carries the key for the ledger just where the shell offers that action; elsewhere
    // the attribute is left out.
    const opensLedger = safeHtml(shell.offers('openLedger') ? html`data-led="${key}"` : '');
    return html`<tr class="${isNew ? 'new' : ''}" ${opensLedger}>
      <td>${codeMarkup(party.c)}</td>
      <td class="named"><b>${ownText(party.n)}</b> ${pill} ${archivedMarkup(party)}</td>
      <td class="${party.p === '—' ? 'nil' : 'nowrap'}">${ownText(party.p ?? '')}</td>
      <td class="num sum">${balance.amount === undefined ? '—' : amountMarkup(balance.amount)}</td>
      <td><span class="${PILLS[balance.state]}">${inMarkup(stateOf(balance, states))}</span></td>
      <td><div class="row-actions">
        <button type="button" class="mini-btn" data-daily="party" data-value="${key}">${inMarkup('View')}</button>
        <button type="button" class="mini-btn" data-edit="${form}" data-code="${party.c}" aria-label="${edit}">${inMarkup('Edit')}</button>
      </div></td>
    </tr>`;
  }

  return {
    renderParties() {
      for (const register of REGISTERS) {
        const { page, table, none, subtitle, one, many } = register;
        const people = shell.dailyParties(page === 'suppliers');
        // A register with names is drawn only while its page is shown. An empty one is written
        // even when hidden, so a list that has just lost its last name doesn't keep old rows.
        if (people.length > 0 && shell.shownPage() !== page) continue;
        const body = $(table);
        const isNew = newIn();
        const row = (one: DailyParty) => rowMarkup(register, one, isNew(one.party));
        // Six is the number of cells in a row of rowMarkup; a column added there has to be counted
        // here as well.
        if (people.length === 0) writeList(body, [shell.noRows(6, say(noneOrToCome(shell, none)))]);
        else writeRows(body, people, row, { textOf: ({ party }) => `${party.n} ${phoneText(party.p)} ${party.c}` });
        // One name takes the singular, any other count the plural: an empty register reads "0
        // customers" in its subtitle, while the table says there are none.
        const counted: Phrase = [people.length === 1 ? one : many, { count: people.length }];
        tell($(subtitle), counted, ...shell.updatingNote());
      }
    },

    countParties() {
      // Right behind the PIN nobody has counted those of a large shop yet.
      for (const { menu, page } of REGISTERS) writeText($(menu), makerOf(D, page) ? '' : String(D[page].length));
    },
  };
}

/**
 * An unknown balance brings its own word. For the others the register decides: owed is
 * "Outstanding" for a customer and "Payable" for a supplier.
 */
const stateOf = ({ state, word }: PartyBalance, states: Register['states']) =>
  state === 'unknown' ? word : states[state];
