/*
 * Draws the chart of accounts: a tab for each class, a heading above each group and a row for each
 * account with its balance today. Balances are read once per drawing into a map by code, and the
 * rows look themselves up in it. The chosen tab is S.coaFilter, which this code reads but doesn't
 * set. Without a book the accounts are still listed, with dashes for balances.
 */
import { withCode } from '../../../core/fmt.ts';
import { inPieces, writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { isDebitKind, whole } from '../../../services/reports/book-accounts.ts';
import { CLS } from '../../../shared/account-classes.ts';
import type { AccountClass, AccountHead } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { newRows } from '../registers/new-rows.ts';

/** The chart of accounts, with what each of them holds today. A row opens the account's form, its balance the ledger. */
export interface ChartPageFunctions {
  renderCOA(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ChartPageFunctions {}
}

/**
 * The order of the keys in CLS is the order of the tabs.
 */
const CLASSES = Object.keys(CLS) as AccountClass[];

export function installChartPage(shell: Shell): ChartPageFunctions {
  const { $, D, S } = shell;
  const newIn = newRows();

  /** Debit less credit by code; nothing while there is no book. */
  function readBalances(): ReadonlyMap<string, bigint> {
    try {
      const balances = shell.canonicalRead().accountBalances({ to: shell.isoToday() });
      return new Map(balances.map(({ code, balanceMinor }) => [code, whole(balanceMinor)]));
    } catch (error) {
      // Only the missing book counts as having no balances. Other errors go on to the caller of
      // renderCOA, so that a broken reading doesn't pass for an empty chart.
      if (shell.isMissingCanonicalBook(error)) return new Map();
      throw error;
    }
  }

  function tabMarkup(value: string, label: string): string {
    const isOn = value === S.coaFilter;
    return html`<button type="button" class="tab ${isOn ? 'on' : ''}" data-coa="${value}" aria-pressed="${String(isOn)}">
      ${inMarkup(label)}</button>`;
  }

  function headMarkup(head: AccountHead, net: bigint | undefined, isNew: boolean): string {
    const { c: code, k: kind, s: group } = head;
    // The map holds debit less credit, so accounts that grow on the credit side are turned round:
    // a net of -50000n in such an account is shown as 50000 minor units. A code that isn't in the
    // map has a dash, which is not the same as zero.
    const balance = net === undefined ? '—' : shell.dailyMinorDisplay(isDebitKind(kind) ? net : -net);
    // The button shows a bare figure; this gives a screen reader the word for it and the currency.
    const name = `${say(['Balance', { meaning: 'in an account' }])} · ${withCode(S.cur, balance)}`;
    return html`<tr data-acc="${code}" class="${isNew ? 'new' : ''}">
      <td>${code}</td>
      <td class="named"><button type="button" class="link" data-acc="${code}"><b>${ownText(accountName(head))}</b></button></td>
      <td>${group ? inMarkup(group) : ''}</td>
      <td class="num sum"><button type="button" class="link" data-led="ac:${code}" aria-label="${name}"
        title="${say('Account Ledger')}" data-i18n-title="Account Ledger"
        ><span dir="ltr" data-no-i18n>${balance}</span></button></td>
    </tr>`;
  }

  return {
    renderCOA() {
      const tabs = [['all', 'All'] as const, ...CLASSES.map((kind) => [kind, CLS[kind].label] as const)];
      writeList(
        $('#coaTabs'),
        tabs.map(([value, label]) => tabMarkup(value, label)),
      );
      const balances = readBalances();
      const heads = shell.uniqueAccounts().filter(({ k }) => S.coaFilter === 'all' || k === S.coaFilter);
      const isNew = newIn();
      // Puts the class in front of the first account of each run, as a string among the account
      // objects. Kinds A, A, B become A, account, account, B, account. The first account has none
      // before it and so gets a heading too. Accounts of one class have to stand together in the
      // list, or their heading would appear again.
      const rows = heads.flatMap((head, at) => (head.k === heads[at - 1]?.k ? [head] : [head.k, head]));
      writeRows(
        $('#coaTable tbody'),
        rows,
        (row) =>
          typeof row === 'string'
            ? html`<tr class="grp"><td colspan="4">${inMarkup(CLS[row].label)}</td></tr>`
            : headMarkup(row, balances.get(row.c), isNew(row)),
        {
          // A heading is found by its label, an account by code, name and group.
          textOf: (row) => (typeof row === 'string' ? say(CLS[row].label) : `${row.c} ${accountName(row)} ${row.s}`),
          ...inPieces(rows.length),
        },
      );
      // Counts all accounts of the business, whichever tab is chosen.
      const counted: Phrase = ['{count} accounts of 5 kinds', { count: D.accounts.length }];
      // A reason for having no figures takes the place of the day, so the line doesn't date
      // balances that aren't there.
      const balanced: Phrase = shell.whyNoFigures() ?? ['balances as at {day}', { day: shell.isoToday() }];
      tell($('#coaSub'), counted, '·', balanced, ...shell.updatingNote());
    },
  };
}
