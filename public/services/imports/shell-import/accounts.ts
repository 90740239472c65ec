/*
 * Describes how a chart of accounts is imported. Reading a row checks it against the known classes
 * and the accounts already there, and gives back the two ways it can go: a request for the server,
 * or a record kept here. The sub-classes gathered while reading are shared by the later steps,
 * which ask about regrouping and fill in the heads after a server import, so both need all rows
 * read first.
 */
import { confirm } from '../../../core/questions.ts';
import { CLS, CLS_TO_SERVER_TYPE } from '../../../shared/account-classes.ts';
import { REGROUPED } from '../../../shared/fiscal-periods.ts';
import type { AccountClass, AccountHead } from '../../../shared/shell-records.ts';
import { ACCOUNTS } from '../list-headings.ts';
import {
  codeKeeper,
  type ImportFile,
  type ImportGround,
  type ImportKind,
  readBalance,
  refuseCell,
  refuseRow,
} from './kind.ts';

export const accounts: ImportKind = {
  file: 'chart-of-accounts.csv',
  columns: ['code', 'name', 'classification', 'sub_classification', 'opening_balance'],
  examples: [
    ['1000', 'Cash in Hand', 'asset', 'Bank & Cash', '0'],
    ['6000', 'Rent', 'expense', 'Operating Expense', '0'],
  ],
  path: '/import/accounts',
  bodyKey: 'rows',
  headings: ACCOUNTS,
  // The server may have the head already, and would drop what a later upload says of its balance.
  offlineOpenings: 'Account opening balances require a connection to the server.',
  open: accountFile,
};

/**
 * An own-key test keeps out words such as 'constructor', which ordinary objects inherit and `in`
 * would accept.
 */
const isClass = (text: string): text is AccountClass => Object.hasOwn(CLS, text);

function accountFile(ground: ImportGround): ImportFile {
  const { D, acctOf } = ground;
  const codes = codeKeeper('code');
  /** The sub-class that the file gives each account. */
  const subs = new Map<string, string>();

  return {
    read(row) {
      const name = row.cell('name');
      const code = row.figure('code') || refuseRow(['missing code for {name}', { name }]);
      codes.add(code);
      const classification = row.cell('classification').toLowerCase();
      if (!isClass(classification))
        return refuseCell(['{code} has an unknown kind of account', { code }], classification, 'class');
      const usual = classification === 'asset' || classification === 'expense' ? 'debit' : 'credit';
      const opening = readBalance(ground, row.figure('opening_balance'), usual, [
        'the opening balance of {code} is not an amount',
        { code },
      ]);
      const isBalanceSheet = classification !== 'revenue' && classification !== 'expense';
      if (!isBalanceSheet && opening !== 0) {
        refuseRow([
          '{code} is {classification}; conversion openings belong on the balance sheet (3900)',
          { code, classification },
        ]);
      }
      const known = acctOf(code);
      // An account that is there must match in name and class to the letter; only its sub-class
      // may change through an import.
      if (known && (known.n !== name || known.k !== classification)) {
        refuseRow([
          '{code} already exists as {name} ({classification})',
          { code, name: known.n, classification: known.k },
        ]);
      }
      const sub = row.cell('sub_classification');
      subs.set(code, sub);

      return {
        needsServer: opening !== 0,
        toRequest: () => ({
          code,
          name,
          type: CLS_TO_SERVER_TYPE[classification],
          opening_balance_minor: opening,
          sub_classification: sub || null,
        }),
        keep() {
          // An empty sub-class never clears a known one: with 'Bank & Cash' on record and a blank
          // cell, the row is skipped.
          if (known && (!sub || known.s === sub)) return 'skipped';
          if (known) {
            ground.editRecord(known, { s: sub });
            return 'updated';
          }
          // The balance can be 0 here: a file with any other opening goes to the server or is
          // refused offline.
          const head: AccountHead = { c: code, n: name, k: classification, s: sub, b: 0 };
          D.accounts.push({ ...head, fresh: true });
          return 'created';
        },
      };
    },

    async match() {
      // Only a real change of sub-class on an account in closed books raises the question. Null
      // stops the import; an empty list means no renames.
      const isRegrouped = [...subs].some(([code, sub]) => {
        const known = acctOf(code);
        return known && sub && known.s !== sub && ground.isInClosedBooks(code);
      });
      return isRegrouped && !(await confirm(REGROUPED)) ? null : [];
    },

    complete() {
      for (const head of D.accounts) if (subs.has(head.c)) head.s = subs.get(head.c) || head.s;
    },
  };
}
