import type { Phrase } from '../../../core/phrases.ts';
import { toast } from '../../../core/toast.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { listen } from '../../../shared/events.ts';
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
const BELOW = '⚠ Below zero: {accounts} — a receipt may be missing, or this was paid from the wrong account';

export function installCashWarning(shell: Shell): CashWarningFunctions {
  const { D, platform } = shell;
  /** The accounts of which the person knows. */
  const cashNegativeSeen = new Set<string>();
  listen(platform.page, 'zarlen:tenant-reset', () => cashNegativeSeen.clear());

  /** What an account holds; null when the device book can't say. */
  function balanceOf(code: string): bigint | null {
    try {
      return shell.accountNaturalMinor(code);
    } catch {
      return null;
    }
  }

  /** The accounts that have fallen below zero since the last look, with their balances. */
  function newlyBelowZero(): string[] {
    return bookCashCodes(D).flatMap((code) => {
      const balance = balanceOf(code);
      if (balance === null) return [];
      if (balance >= 0n) cashNegativeSeen.delete(code);
      if (balance >= 0n || cashNegativeSeen.has(code)) return [];
      cashNegativeSeen.add(code);
      const name = accountName(shell.acctOf(code) ?? { c: code, n: code });
      return `${name} \u2066${documentMoney.amount(shell.majorOf(balance))}\u2069`;
    });
  }

  function warnBy(tell: (phrase: Phrase) => void): void {
    const isOwned = shell.captureWriteView();
    // By then the device book has also taken over what the server posted.
    platform.timers.after(WARN_AFTER_MS, () => {
      const accounts = isOwned() ? newlyBelowZero() : [];
      if (accounts.length > 0) tell([BELOW, { accounts: accounts.join(', ') }]);
    });
  }

  // The server's own forms pay from the drawer, too. What they say stands in another place, which the warning would lie under.
  listen(platform.page, 'zarlen:server-write', () => warnBy((phrase) => toast(phrase, 'warn')));
  return { warnIfCashBelowZero: () => warnBy(shell.toast) };
}
