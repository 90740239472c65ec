import { say } from '../../../core/phrases.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { CASH_BELOW_ZERO, CASH_CODE, listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** Warns of cash or bank below zero, which is nearly always a receipt that nobody entered. */
export interface CashWarningFunctions {
  /** Call it after every save: it says once which accounts have fallen below zero. */
  warnIfCashBelowZero(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends CashWarningFunctions {}
}

/** The warning comes after the toast of the save itself. */
const WARN_AFTER_MS = 2_400;

export function installCashWarning(shell: Shell): CashWarningFunctions {
  const { D, platform } = shell;
  /** The accounts of which the person knows. */
  const cashNegativeSeen = new Set<string>();
  listen(platform.page, 'zarlen:tenant-reset', () => cashNegativeSeen.clear());
  // What the server says of its own writes isn't said again after the next one here.
  listen(platform.page, 'zarlen:server-warnings', (warnings) => {
    if (warnings?.some(({ code }) => code === CASH_CODE)) platform.timers.after(WARN_AFTER_MS, newlyBelowZero);
  });

  /** What an account holds; null when the device book can't say. */
  function balanceOf(code: string): bigint | null {
    try {
      return shell.accountNaturalMinor(code);
    } catch {
      return null;
    }
  }

  /** Says of each account that has fallen below zero since the last look what it holds. */
  function newlyBelowZero(): string[] {
    return bookCashCodes(D).flatMap((code) => {
      const balance = balanceOf(code);
      if (balance === null) return [];
      if (balance >= 0n) cashNegativeSeen.delete(code);
      if (balance >= 0n || cashNegativeSeen.has(code)) return [];
      cashNegativeSeen.add(code);
      const name = accountName(shell.acctOf(code) ?? { c: code, n: code });
      return say([CASH_BELOW_ZERO, { name, amount: `\u2066${documentMoney.amount(shell.majorOf(balance))}\u2069` }]);
    });
  }

  return {
    warnIfCashBelowZero() {
      const isOwned = shell.captureWriteView();
      // By then the device book has also taken over what the server posted.
      platform.timers.after(WARN_AFTER_MS, () => {
        const warnings = isOwned() ? newlyBelowZero() : [];
        if (warnings.length > 0) shell.toast(`⚠ ${warnings.join(' · ')}`);
      });
    },
  };
}
