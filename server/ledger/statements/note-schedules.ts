/*
 * Draws the schedules of the notes from the opened books: each function takes `NoteBooks` and
 * returns a text, its lines and mostly the accounts it explains. Those that rest on designations
 * return undefined while nothing is designated, and the checklist then looks for what a person
 * wrote. Amounts are counted as bigint in minor units and pass through `money` only when a line is
 * made. `issuesOf` stands apart: it tests the ledger as a whole and belongs to no single note.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { type CostingMethod, isCostingMethod } from '../../../packages/accounting-core/costing-methods.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { costingMethod } from '../stock/costing-method.ts';
import { type AccountSums, earnedSoFar, heldBy, resultOf } from './account-sums.ts';
import { type DesignationRole, designatedFor } from './designations.ts';
import type { Period } from './financial-statements.ts';
import { readAssetClasses } from './note-assets.ts';
import type { NoteBooks } from './note-books.ts';

/** What the books say to a note. The lines of a schedule have all the same fields, and sentences no figures of their own. */
export interface Schedule {
  readonly text: string;
  readonly lines?: readonly Readonly<Record<string, unknown>>[];
  /** The accounts that the note explains. */
  readonly accounts?: readonly string[];
  /**
   * An issue doesn't change the state of the note, which still counts as generated, but the
   * checklist isn't ready for review while there is one.
   */
  readonly issues?: readonly string[];
}

const idsOf = (accounts: readonly AccountSums[]) => accounts.map(({ account }) => account.id);

export const income = ({ current, compared }: NoteBooks): Schedule => ({
  text: 'Income of the period by the accounts that hold it, after discounts and returns.',
  lines: compared('category', 'Income'),
  accounts: idsOf(current.accounts.filter(({ type }) => type === 'Income')),
});

export function equity({ current, money, movement }: NoteBooks): Schedule {
  const accounts = heldBy(current.accounts, 'Equity').map(([one]) => one);
  // The result of the period only chooses the sentence below. The figures of the line come from
  // what was earned before the period and through its end.
  const [earlier, result] = [earnedSoFar(current.before), resultOf(current.accounts)];
  // Only one of the two transfers can be other than zero. From 500 to 300 the move is -200, which
  // gives 0 transferred to and 200 transferred from; from 300 to 500 it is the other way round.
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
}

/**
 * The type asks for a formula for each costing method, so a new method doesn't compile until it is
 * named here.
 */
const FORMULAS: Readonly<Record<CostingMethod, string>> = {
  FIFO: 'First in, first out',
  WAC: 'Weighted average',
  LIFO: 'Last in, first out',
};

export function inventories({ call, money, openingOf, withCodes }: NoteBooks): Schedule {
  const stock = withCodes(AccountCode.Inventory);
  // Counted over the whole business and not by account: with several stock accounts each line
  // shows the same number, and the numbers mustn't be added up. It is the count at the time of the
  // call, not at the end of the period.
  const products = call.book.get(
    "SELECT COUNT(*) AS count FROM products WHERE tenant_id = ? AND track_stock = 1 AND sync_state <> 'deleted'",
    [call.tenant.id],
  );
  const method = costingMethod(call);
  // The sign of the opening is turned so that it reads like the closing, which is debit less
  // credit. A method without a formula is shown as it stands.
  return {
    text: 'Goods are valued at what they had cost.',
    lines: stock.map((one) => ({
      item: one.account.name,
      cost_formula: isCostingMethod(method) ? FORMULAS[method] : method,
      products: Number(products?.count),
      opening: money(-openingOf(one)),
      closing: money(one.debit - one.credit),
    })),
    accounts: idsOf(stock),
  };
}

/** Assets and their depreciation, where a purchase named no account of the business's own. */
const USUAL_ASSETS: readonly string[] = [AccountCode.FixedAssets, AccountCode.AccumulatedDepreciation];

export function assets({ call, current }: NoteBooks): Schedule {
  const { classes, bookValue, accountIds } = readAssetClasses(call, current);
  // Widened to unknown so that `includes` accepts the id of an account whatever type it is
  // declared with.
  const ids: readonly unknown[] = accountIds;
  // One pass with an "or" takes an account once, even when the register names it and its code is a
  // usual one as well. Otherwise it would count twice in the sum below.
  const accounts = current.accounts.filter(
    ({ account: { id, code } }) => ids.includes(id) || USUAL_ASSETS.includes(code),
  );
  // Depreciation stands in credit and so comes off by itself: a cost of 1000 in debit and 300 of
  // depreciation in credit make 700. The register must hold exactly that, to the last minor unit,
  // or the note carries an issue.
  const inLedger = sum(accounts.map(({ debit, credit }) => debit - credit));
  return {
    text: classes.length > 0 ? 'Assets are depreciated over their useful life.' : 'The register holds no assets.',
    lines: classes,
    accounts: idsOf(accounts),
    issues: inLedger === bookValue ? [] : ['The register of assets and the ledger do not hold the same value.'],
  };
}

export function provisions({ call, movement, withIds }: NoteBooks): Schedule | undefined {
  const ids = designatedFor(call, 'provision').map((one) => one.account_id);
  // Undefined differs from a schedule without lines: it leaves the state to the entry of a person,
  // who may have written why the note doesn't apply.
  if (ids.length === 0) return undefined;
  const accounts = withIds(ids);
  return {
    text: 'What was set aside for debts whose time or amount is uncertain.',
    lines: accounts.map((one) => movement('provision', one)),
    accounts: idsOf(accounts),
  };
}

/** The expenses that the accountant designated for a note. */
export const expensesOf =
  (role: DesignationRole) =>
  ({ call, compared, withIds }: NoteBooks): Schedule | undefined => {
    // Read when the note is drawn, not when the list of kinds is built, so a changed designation
    // shows at the next call.
    const ids = designatedFor(call, role).map((one) => one.account_id);
    if (ids.length === 0) return undefined;
    return {
      text: 'Included in the expenses of the period.',
      lines: compared('account', 'Expense', ids),
      accounts: idsOf(withIds(ids)),
    };
  };

export function relatedParties({ call, current, comparative, money }: NoteBooks): Schedule | undefined {
  const parties = designatedFor(call, 'related_party');
  if (parties.length === 0) return undefined;
  return {
    text: 'What passed between the business and those who are related to it.',
    lines: parties.map(({ party_id, name, relationship }) => {
      const moved = partySums(call, String(party_id), current);
      // Without a comparative period this stays undefined and the spread below adds no fields.
      // That holds for all parties alike, so the lines keep the same fields.
      const earlier = comparative && partySums(call, String(party_id), comparative);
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
}

/**
 * Debits and credits count from the first day of the period, the balance from the beginning of the
 * books. With a debit of 100 before the period and a credit of 40 in it, the answer is 0, 40 and
 * 60. The sums travel as text because a JavaScript number isn't exact beyond 2^53.
 */
function partySums({ book }: NoteBooks['call'], partyId: string, { from, to }: Period) {
  const row = book.get(
    `SELECT CAST(SUM(CASE WHEN e.entry_date >= ?2 THEN l.debit_minor ELSE 0 END) AS TEXT) AS debit,
       CAST(SUM(CASE WHEN e.entry_date >= ?2 THEN l.credit_minor ELSE 0 END) AS TEXT) AS credit,
       CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS balance
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     WHERE l.party_id = ?1 AND e.entry_date <= ?3`,
    [partyId, from, to],
  );
  // SUM over no lines is NULL in SQL, so a party without entries comes to 0.
  const amount = (value: unknown) => BigInt(String(value ?? 0));
  return { debit: amount(row?.debit), credit: amount(row?.credit), balance: amount(row?.balance) };
}

/** What is wrong with the books as a whole. */
export function issuesOf({ current, withCodes }: NoteBooks): string[] {
  // Each entry has equal debits and credits, so over all accounts the difference must be zero.
  const balance = sum(current.accounts.map(({ debit, credit }) => debit - credit));
  const suspense = sum(withCodes(AccountCode.Suspense).map(({ debit, credit }) => debit - credit));
  return [
    ...(balance === 0n ? [] : ['The trial balance is out of balance.']),
    ...(suspense === 0n ? [] : ['The suspense account still holds an amount.']),
  ];
}
