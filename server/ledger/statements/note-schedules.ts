import { sum } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { costingMethod } from '../stock/costing-method.ts';
import { type AccountSums, earnedBy, earnedSoFar, heldBy, resultOf } from './account-sums.ts';
import { type DesignationRole, designatedFor } from './designations.ts';
import type { BooksOfPeriod, Period } from './financial-statements.ts';
import { readAssetClasses } from './note-assets.ts';

/** What the books say to a note. The lines of a schedule have all the same fields, and sentences no figures of their own. */
export interface Schedule {
  readonly text: string;
  readonly lines?: readonly Readonly<Record<string, unknown>>[];
  /** The accounts that the note explains. */
  readonly accounts?: readonly string[];
  readonly issues?: readonly string[];
}

export type Books = ReturnType<typeof openBooks>;

const FORMULAS: Readonly<Record<string, string>> = {
  FIFO: 'First in, first out',
  WAC: 'Weighted average',
  LIFO: 'Last in, first out',
};

/** Assets and their depreciation, where a purchase named no account of the business's own. */
const ASSET_HEADS = ['1500', '1590'];

/** The books of a period and of the one before it, ready for every schedule that the notes ask for. */
export function openBooks(call: LedgerCall, current: BooksOfPeriod, comparative: BooksOfPeriod | undefined) {
  const { book, tenant } = call;
  const money = moneyWriter(call);
  const idsOf = (accounts: readonly AccountSums[]) => accounts.map(({ account }) => account.id);
  const isIn = (ids: readonly unknown[]) => (one: AccountSums) => ids.includes(one.account.id);
  const codes = (...wanted: string[]) => current.accounts.filter(({ account }) => wanted.includes(account.code));
  /** What was posted to each account before the period. */
  const before = new Map(current.before.map(({ account, debit, credit }) => [account.id, { debit, credit }]));
  const movedOf = ({ account, debit, credit }: AccountSums) => {
    const earlier = before.get(account.id) ?? { debit: 0n, credit: 0n };
    return { opening: earlier.credit - earlier.debit, in: credit - earlier.credit, out: debit - earlier.debit };
  };
  const movement = (name: string, one: AccountSums) => {
    const moved = movedOf(one);
    return {
      [name]: one.account.name,
      opening: money(moved.opening),
      transferred_to: money(moved.in),
      transferred_from: money(moved.out),
      closing: money(one.credit - one.debit),
    };
  };

  /** What the accounts earned or cost in both periods. */
  function compared(name: string, type: 'Income' | 'Expense', ids?: readonly unknown[]) {
    const earlier = new Map(
      earnedBy(comparative?.accounts ?? [], type).map(([{ account }, amount]) => [account.id, amount]),
    );
    const now = earnedBy(current.accounts, type).filter(([one]) => !ids || isIn(ids)(one));
    return now
      .filter(([{ account }, amount]) => amount !== 0n || (earlier.get(account.id) ?? 0n) !== 0n)
      .map(([{ account }, amount]) => ({
        [name]: account.name,
        amount: money(amount),
        ...(comparative && { comparative_amount: money(earlier.get(account.id) ?? 0n) }),
      }));
  }

  return {
    income: (): Schedule => ({
      text: 'Income of the period by the accounts that hold it, after discounts and returns.',
      lines: compared('category', 'Income'),
      accounts: idsOf(current.accounts.filter(({ type }) => type === 'Income')),
    }),

    equity(): Schedule {
      const accounts = heldBy(current.accounts, 'Equity').map(([one]) => one);
      const [earlier, result] = [earnedSoFar(current.before), resultOf(current.accounts)];
      const moved = earnedSoFar(current.accounts) - earlier;
      const earned = {
        account: 'Earned and not distributed',
        opening: money(earlier),
        transferred_to: money(moved > 0n ? moved : 0n),
        transferred_from: money(moved < 0n ? -moved : 0n),
        closing: money(earnedSoFar(current.accounts)),
      };
      return {
        text:
          result < 0n
            ? 'The loss of the period reduces what was earned.'
            : 'The profit of the period adds to what was earned.',
        lines: [...accounts.map((one) => movement('account', one)), earned],
        accounts: idsOf(accounts),
      };
    },

    inventories(): Schedule {
      const stock = codes('1200');
      const products = book.get(
        "SELECT COUNT(*) AS count FROM products WHERE tenant_id = ? AND track_stock = 1 AND sync_state <> 'deleted'",
        [tenant.id],
      );
      const method = costingMethod(call);
      return {
        text: 'Goods are valued at what they had cost.',
        lines: stock.map((one) => ({
          item: one.account.name,
          cost_formula: FORMULAS[method] ?? method,
          products: Number(products?.count),
          opening: money(-movedOf(one).opening),
          closing: money(one.debit - one.credit),
        })),
        accounts: idsOf(stock),
      };
    },

    assets(): Schedule {
      const { classes, bookValue, accountIds } = readAssetClasses(call, current);
      const isOfAssets = isIn(accountIds);
      const accounts = current.accounts.filter((one) => isOfAssets(one) || ASSET_HEADS.includes(one.account.code));
      const inLedger = sum(accounts.map(({ debit, credit }) => debit - credit));
      return {
        text: classes.length > 0 ? 'Assets are depreciated over their useful life.' : 'The register holds no assets.',
        lines: classes,
        accounts: idsOf(accounts),
        issues: inLedger === bookValue ? [] : ['The register of assets and the ledger do not hold the same value.'],
      };
    },

    provisions(): Schedule | undefined {
      const ids = designatedFor(call, 'provision').map((one) => one.account_id);
      if (ids.length === 0) return undefined;
      const accounts = current.accounts.filter(isIn(ids));
      return {
        text: 'What was set aside for debts whose time or amount is uncertain.',
        lines: accounts.map((one) => movement('provision', one)),
        accounts: idsOf(accounts),
      };
    },

    expensesOf(role: DesignationRole): Schedule | undefined {
      const ids = designatedFor(call, role).map((one) => one.account_id);
      if (ids.length === 0) return undefined;
      return {
        text: 'Included in the expenses of the period.',
        lines: compared('account', 'Expense', ids),
        accounts: idsOf(current.accounts.filter(isIn(ids))),
      };
    },

    relatedParties(): Schedule | undefined {
      const parties = designatedFor(call, 'related_party');
      if (parties.length === 0) return undefined;
      return {
        text: 'What passed between the business and those who are related to it.',
        lines: parties.map(({ party_id, name, relationship }) => {
          const moved = partySums(String(party_id), current);
          const earlier = comparative && partySums(String(party_id), comparative);
          return {
            party: name,
            relationship,
            debits: money(moved.debit),
            credits: money(moved.credit),
            closing_balance: money(moved.balance),
            ...(earlier && {
              comparative_debits: money(earlier.debit),
              comparative_credits: money(earlier.credit),
            }),
          };
        }),
      };
    },

    /** What is wrong with the books as a whole. */
    issues(): string[] {
      const balance = sum(current.accounts.map(({ debit, credit }) => debit - credit));
      const suspense = sum(codes('9999').map(({ debit, credit }) => debit - credit));
      return [
        ...(balance === 0n ? [] : ['The trial balance is out of balance.']),
        ...(suspense === 0n ? [] : ['The suspense account still holds an amount.']),
      ];
    },
  };

  function partySums(partyId: string, { from, to }: Period) {
    const row = book.get(
      `SELECT CAST(SUM(CASE WHEN e.entry_date >= ?2 THEN l.debit_minor ELSE 0 END) AS TEXT) AS debit,
         CAST(SUM(CASE WHEN e.entry_date >= ?2 THEN l.credit_minor ELSE 0 END) AS TEXT) AS credit,
         CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS balance
       FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
       WHERE l.party_id = ?1 AND e.entry_date <= ?3`,
      [partyId, from, to],
    );
    const amount = (value: unknown) => BigInt(String(value ?? 0));
    return { debit: amount(row?.debit), credit: amount(row?.credit), balance: amount(row?.balance) };
  }
}
