import { AccountCode, DEFAULT_CHART } from '../../../../packages/accounting-core/chart.ts';
import type { Phrase } from '../../../core/phrases.ts';
import type { SaveAnswer } from '../../../services/forms/shell-form-runtime.ts';
import { CLS } from '../../../shared/account-classes.ts';
import type { AccountClass, AccountHead, StoredDecimal } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

/** Adding, changing and deleting the accounts of the chart. What is refused is told to the person. */
export interface AccountHeadFunctions {
  /** The next free code of a class; null when its series is full. */
  nextAccountCode(kind: AccountClass): string | null;
  /** Adds a head under that code; null when that can't be. */
  createAccountHead(kind: AccountClass, sub: string, name: string, opening?: StoredDecimal): AccountHead | null;
  saveAccountHead(code: string, edit: AccountEdit): SaveAnswer;
  deleteAccountHead(code: string): SaveAnswer;
  openAccountHead(code: string): void;
  /** Whether closed statements tell of an account: where it stands in them changes with the chart. */
  isInClosedBooks(code: string): boolean;
  /** The system posts to it by its code. */
  isProtectedHead(head: AccountHead | null | undefined): boolean;
}

export interface AccountEdit {
  code: string;
  name: string;
  kind: AccountClass;
  sub: string;
}

declare module '../context.ts' {
  interface ShellFunctions extends AccountHeadFunctions {}
}

const SYSTEM_HEADS: readonly string[] = [
  AccountCode.Cash,
  AccountCode.AccountsReceivable,
  AccountCode.Inventory,
  AccountCode.AccountsPayable,
  AccountCode.RetainedEarnings,
  AccountCode.OpeningBalanceEquity,
  AccountCode.SalesRevenue,
  AccountCode.CostOfGoodsSold,
];

/** The codes of the standard chart are taken on the server, whether this device has heard of them or not. */
const STANDARD = DEFAULT_CHART.map(({ code }) => Number(code));

/** Codes go up in tens from the first of their class, and never reach the next class. */
const STEP = 10;
const SERIES = 1_000;

export function installAccountHeads(shell: Shell): AccountHeadFunctions {
  const { D } = shell;
  const isProtectedHead = (head: AccountHead | null | undefined) => SYSTEM_HEADS.includes(head?.c ?? '');

  /** Accounts that were deleted here and are still on the server: it would take a new one with the same code for the old one. */
  const leaving = () => D.acctTombs ?? [];

  function nextAccountCode(kind: AccountClass): string | null {
    const taken = new Set([...D.accounts, ...leaving()].map(({ c }) => Number(c)).concat(STANDARD));
    const { base } = CLS[kind];
    for (let code = base + STEP; code < base + SERIES; code += STEP) if (!taken.has(code)) return String(code);
    return null;
  }

  function refuse(problem: Phrase): false {
    shell.toast(problem);
    return false;
  }

  /** Why an account can't be changed as the person wants; undefined when it can. */
  function problemWith(head: AccountHead, { code, name, kind }: AccountEdit): string | undefined {
    if (!name) return 'Enter an account name';
    if (!code) return 'Enter an account code';
    const isActive = shell.headHasActivity(head.c);
    if (code !== head.c) {
      if (isProtectedHead(head) || isActive) return 'Cannot change the code of an account with activity';
      const isHeld = shell.acctOf(code) || leaving().some(({ c }) => c === code);
      if (isHeld || STANDARD.includes(Number(code))) return 'That account code is already in use';
    }
    return (isActive || isProtectedHead(head)) && kind !== head.k
      ? 'Cannot change the type of an account with journal lines'
      : undefined;
  }

  return {
    nextAccountCode,
    isProtectedHead,

    createAccountHead(kind, sub, name, opening = 0) {
      const code = name && Object.hasOwn(CLS, kind) && nextAccountCode(kind);
      if (!code) return null;
      const head: AccountHead = { c: code, n: name, k: kind, s: sub, b: opening, fresh: true };
      D.accounts.push(head);
      shell.queue();
      return head;
    },

    saveAccountHead(code, edit) {
      const head = shell.acctOf(code);
      const problem = head ? problemWith(head, edit) : 'Account not found';
      if (!head || problem) return refuse(problem ?? '');
      shell.editRecord(head, { c: edit.code, n: edit.name, k: edit.kind, s: edit.sub });
      return finishSave(shell, { message: ['{name} updated', { name: edit.code }] });
    },

    deleteAccountHead(code) {
      const head = shell.acctOf(code);
      if (!head) return refuse('Account not found');
      if (isProtectedHead(head)) return refuse('Cannot delete a system-required account');
      if (shell.headHasActivity(code)) return refuse('Cannot delete account with activity');
      // The server would send it back. It may have it though nobody heard its answer: what was sent has an id.
      if (head.uid) {
        D.acctTombs = [...(D.acctTombs ?? []), { c: code, uid: head.uid, n: head.n, was: { ...head } }];
      }
      D.accounts = D.accounts.filter(({ c }) => c !== code);
      return finishSave(shell, { page: 'coa', message: ['{code} deleted', { code }] });
    },

    openAccountHead(code) {
      shell.openForm('accountEdit', shell.acctOf(code) ?? undefined);
    },

    isInClosedBooks(code) {
      const closed = (D.periods ?? []).filter(({ st }) => st !== 'open');
      if (closed.length === 0 || !shell.headHasActivity(code)) return false;
      try {
        const firstDay = shell.bookRecords().accountPostings(code)?.at(0)?.date ?? shell.isoToday();
        return closed.some(({ to }) => firstDay <= to);
      } catch {
        // The book can't be asked now.
        return true;
      }
    },
  };
}
