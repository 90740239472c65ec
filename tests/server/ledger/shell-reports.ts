/*
 * Builds a shell book from the server's accounts and a device's database, and returns a function
 * that makes one report by its key. The setup runs once per call, and the reports made afterwards
 * share its book and reader. Printed figures are turned back into bigint minor units, so that
 * tests can compare them exactly with ledger amounts.
 */
import { vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { canonicalReads } from '../../../public/local/canonical-reads.ts';
import { hydration } from '../../../public/services/book/hydrate.ts';
import type { ReportNeeds } from '../../../public/services/reports/report.ts';
import type { ReportKey } from '../../../public/services/reports/report-cards.ts';
import { makeReport } from '../../../public/services/reports/report-makers.ts';
import { CLS_TO_SERVER_TYPE } from '../../../public/shared/account-classes.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { AccountClass, AccountHead, ShellBook } from '../../../public/shared/shell-records.ts';
import { cellsOf } from '../../services/reports/cells-of.ts';
import type { Device } from '../../sync/appliers/devices.ts';
import type { Answer } from '../harness.ts';

/** The reports of the shell on this device, which has the server's chart. Figures come as whole minor units. */
export function shellReports(
  till: Device,
  accounts: readonly Answer[],
  day: string,
  more: Partial<ShellBook> = {},
  stock?: ReportNeeds['stock'],
) {
  const currency = till.identity.functionalCurrency;
  // The stub outlives this function, so the calling test has to undo it with vi.unstubAllGlobals.
  vi.stubGlobal('Money', createMoney({ engine: () => offlineEngine, identities: () => [{ currency }] }));
  const heads = accounts.map(
    ({ code, name, type, sub_classification }): AccountHead => ({
      c: code,
      n: name,
      k: Object.entries(CLS_TO_SERVER_TYPE).find(([, one]) => one === type)?.[0] as AccountClass,
      s: sub_classification ?? '',
      b: 0,
      sy: 'pulled',
    }),
  );
  const lists = { customers: [], suppliers: [], items: [], invoices: [], bills: [], assets: [], employees: [] };
  // `more` is spread last, so a caller's list replaces the empty one of the same name.
  const D = { accounts: heads, banks: [], ...lists, ...more } as Partial<ShellBook> as ShellBook;
  hydration.hydrate(till.db, D);
  const reader = canonicalReads(offlineEngine, () => till);
  const needs: ReportNeeds = {
    read: () => reader,
    D,
    heads,
    currency,
    day,
    taxRates: [17],
    stock,
    month: 'March 2026',
  };
  return (key: ReportKey) => {
    const report = makeReport(key, needs);
    cellsOf(report);
    const { sub, rows } = report;
    const warnings = rows.filter(({ k }) => k === 'warn').map(({ c }) => c);
    /** The figures of the row that has this text in one of its cells. */
    const figures = (text: string) => {
      // The text must equal a whole cell. Index 0 of the result is the cell right after it, and a
      // text without a row gives undefined.
      const found = rows.find(({ c }) => c.includes(text));
      return found?.c.slice(found.c.indexOf(text) + 1).map((cell) => minorOf(String(cell)));
    };
    return { sub, rows, warnings, figures };
  };
}

/**
 * Drops separators and the decimal point, and takes a leading bracket or minus as negative:
 * '(1,234.50)' becomes -123450n, and a cell without digits 0n.
 */
export const minorOf = (text: string): bigint => {
  const digits = text.replace(/[^\d]/g, '');
  return digits === '' ? 0n : BigInt(digits) * (/^[(-]/.test(text) ? -1n : 1n);
};
