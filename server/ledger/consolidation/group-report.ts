/*
 * Adds up the books of a group's members into one trial balance in the group's chart and takes the
 * eliminations off. The eliminations are checked first; then member accounts and elimination lines
 * are gathered by group code and netted per account. The totals start from the members' own
 * statements instead of these rows, so the two can be checked against each other before anything
 * is returned. Amounts are bigint while they are reckoned with and text in the result. The digests
 * let a caller tell later whether the same figures still come out.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { ConsolidationReport } from '../../../public/services/consolidation-result.ts';
import { refuse } from '../../http/refusal.ts';
import type { Days } from '../statements/account-sums.ts';
import { withRevision } from '../versions.ts';
import type { ConsolidationGroup } from './groups.ts';
import type { MemberBook } from './member-book.ts';

/** What the businesses of a group have between themselves, and so doesn't count for the group. */
export interface Elimination {
  /**
   * Tells the person which elimination is refused; it doesn't enter the report.
   */
  readonly title: string;
  readonly lines: readonly { readonly group_code: string; readonly debitMinor: number; readonly creditMinor: number }[];
}

export interface MemberFigures {
  readonly name: string;
  readonly mappings: ConsolidationGroup['members'][number]['mappings'];
  readonly tenant_id: string;
  readonly book: MemberBook;
}

/** The trial balance of a group: what its businesses' own statements say, account by account, less what is eliminated. */
export function groupReport(
  { id, currency, chart }: ConsolidationGroup,
  members: readonly MemberFigures[],
  eliminations: readonly Elimination[],
  { from, to }: Required<Days>,
) {
  // Each must balance by itself: two that are wrong by the same amount in opposite directions are
  // not let through.
  for (const elimination of eliminations) needBalance(elimination, chart);
  const taken = byCode(members.flatMap(accountsOf));
  const eliminated = byCode(eliminations.flatMap(({ lines }) => lines));

  const rows = chart.map(({ code, name, type }) => {
    // An account of the chart that no member uses still gets its row, with zeros.
    const [source, own] = [taken.get(code) ?? [], eliminated.get(code) ?? []];
    // The types matched when the group was made, but a member's account may have another by now.
    // Its amount would then count on the wrong side of the totals.
    if (source.some((account) => account.type !== type)) {
      refuse(409, 'GROUP_ACCOUNT_TYPE', [
        'Another kind of account than {account} stands behind it by now. Make a new group.',
        { account: `${code} ${name}` },
      ]);
    }
    const amounts = {
      source_debit: sum(source.map(({ debit_minor }) => BigInt(debit_minor))),
      source_credit: sum(source.map(({ credit_minor }) => BigInt(credit_minor))),
      elimination_debit: sum(own.map(({ debitMinor }) => BigInt(debitMinor))),
      elimination_credit: sum(own.map(({ creditMinor }) => BigInt(creditMinor))),
    };
    // Debits count up and credits down. With 1000 debit and 200 credit in the books and an
    // elimination of 300 credit, the net is 500 and stands as group debit; a net of -500 would
    // stand as group credit of 500.
    const net = amounts.source_debit - amounts.source_credit + amounts.elimination_debit - amounts.elimination_credit;
    return { code, name, type, ...amounts, group_debit: above(net), group_credit: above(-net) };
  });

  /** What the members' statements say, and what the eliminations change of it, on the side on which it grows. */
  const total = (figures: readonly (keyof MemberBook)[], types: readonly string[], side: 1n | -1n) =>
    sum(members.flatMap(({ book }) => figures.map((figure) => BigInt(String(book[figure]))))) +
    side *
      sum(rows.filter(({ type }) => types.includes(type)).map((row) => row.elimination_debit - row.elimination_credit));
  // Without types no elimination enters, so this is just the sum of what the members have earned
  // so far.
  const earned = total(['earned_minor'], [], 1n);
  // Eliminations of income and expense change the period's profit and the equity, but not the
  // profit brought forward, which is what was earned less the period's profit, both before
  // eliminations. The -1n is for the types that grow on the credit side: a debit of 500 on a
  // liability lowers liabilities by 500.
  const totals = {
    assets: total(['assets_minor'], ['Asset'], 1n),
    liabilities: total(['liabilities_minor'], ['Liability'], -1n),
    equity: total(['equity_minor', 'earned_minor'], ['Equity', 'Income', 'Expense'], -1n),
    period_profit: total(['profit_minor'], ['Income', 'Expense'], -1n),
    profit_brought_forward: earned - total(['profit_minor'], [], 1n),
    debit: sum(rows.map(({ group_debit }) => group_debit)),
    credit: sum(rows.map(({ group_credit }) => group_credit)),
  };
  // The first comparison tests the accounts, the second the statements. Either can fail while the
  // other holds.
  if (totals.debit !== totals.credit || totals.assets !== totals.liabilities + totals.equity) {
    refuse(
      409,
      'GROUP_UNBALANCED',
      'The books of this group do not balance. Check the trial balance of each business.',
    );
  }

  // What stands in here decides `report_digest`. The moment of reading stays out of it, or a
  // preview and the saving after it could never agree.
  const report = {
    group_id: id,
    currency,
    from,
    to,
    consistency: 'per-entity-snapshot',
    reconciled: true,
    statutory_approval: false,
    source_digest: withRevision(members.map(({ tenant_id, book }) => [tenant_id, book.digest])).revision,
    rows: rows.map(({ code, name, type, ...amounts }) => ({ code, name, type, ...inMinor(amounts) })),
    totals: inMinor(totals),
  };
  // `sources` is added after the digest was taken, so `snapshot_at` and `costs_wait` can differ
  // between two readings of the same figures.
  return {
    ...report,
    report_digest: withRevision(report).revision,
    sources: members.map(({ tenant_id, name, book }) => ({
      tenant_id,
      name,
      snapshot_at: book.snapshot_at,
      costs_wait: book.costs_wait,
      digest: book.digest,
      debit_minor: String(sum(book.accounts.map(({ debit_minor }) => BigInt(debit_minor)))),
      credit_minor: String(sum(book.accounts.map(({ credit_minor }) => BigInt(credit_minor)))),
    })),
  } satisfies ReadAs<ConsolidationReport>;
}

export type GroupReport = ReturnType<typeof groupReport>;

/** The accounts of a member by the group's codes. One that holds something and has none would be missing in every total. */
function accountsOf({ name, mappings, book }: MemberFigures) {
  // Keyed by the account's id, so a renamed or renumbered account keeps its place in the group.
  const codes = new Map(mappings.map(({ account_id, group_code }) => [account_id, group_code]));
  return book.accounts.flatMap((account) => {
    const group_code = codes.get(account.id);
    if (group_code !== undefined) return [{ ...account, group_code }];
    // Debit equals credit here, so leaving the account out doesn't shift the group's balance.
    if (account.debit_minor === account.credit_minor) return [];
    return refuse(409, 'GROUP_ACCOUNT_UNMAPPED', [
      '{account} of {business} has a balance, and no account of the group stands for it. Make a new group with it.',
      { account: `${account.code} ${account.name}`, business: name },
    ]);
  });
}

function needBalance({ title, lines }: Elimination, chart: ConsolidationGroup['chart']): void {
  // Without this the line would be lost, as the rows are made from the chart alone.
  const unknown = lines.find(({ group_code }) => !chart.some(({ code }) => code === group_code));
  if (unknown) {
    refuse(422, 'ELIMINATION_ACCOUNT', ['This group has no account {code}.', { code: unknown.group_code }]);
  }
  // True on both sides or false on both is refused: 500 and 0 passes, 500 and 500 or 0 and 0
  // doesn't.
  if (lines.some(({ debitMinor, creditMinor }) => debitMinor > 0 === creditMinor > 0)) {
    refuse(422, 'ELIMINATION_LINE', ['Each line of "{title}" needs either a debit or a credit.', { title }]);
  }
  if (sum(lines.map(({ debitMinor, creditMinor }) => BigInt(debitMinor) - BigInt(creditMinor))) !== 0n) {
    refuse(422, 'ELIMINATION_UNBALANCED', ['The debits and credits of "{title}" are not equal.', { title }]);
  }
}

/**
 * Keeps every part under its code, in the order given, since several accounts of one or more
 * members may stand behind one code.
 */
function byCode<Part extends { readonly group_code: string }>(parts: readonly Part[]): ReadonlyMap<string, Part[]> {
  const found = new Map<string, Part[]>();
  for (const part of parts) {
    const others = found.get(part.group_code);
    if (others) others.push(part);
    else found.set(part.group_code, [part]);
  }
  return found;
}

/**
 * Splits a net amount over two columns: called with the net and its negative, at most one of the
 * two is above zero.
 */
const above = (minor: bigint) => (minor > 0n ? minor : 0n);

/**
 * Turns 500n under `group_debit` into "500" under `group_debit_minor`. JSON can't hold a bigint,
 * and text keeps every digit.
 */
const inMinor = <Name extends string>(amounts: Readonly<Record<Name, bigint>>) =>
  Object.fromEntries(Object.entries(amounts).map(([name, minor]) => [`${name}_minor`, String(minor)])) as Readonly<
    Record<`${Name}_minor`, string>
  >;
