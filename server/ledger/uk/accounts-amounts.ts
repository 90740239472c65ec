import { sum } from '../../../packages/shared/decimal.ts';
import type { MaturityRow, Presentation } from '../../../public/shared/uk/accounts-data.ts';
import type { ReadCall } from '../../http/route.ts';
import { type AccountSums, earnedBy, earnedSoFar } from '../statements/account-sums.ts';
import type { BooksOfPeriod } from '../statements/financial-statements.ts';
import { positionOf } from '../statements/position.ts';
import { type PeriodLedger, pounds } from './accounts-books.ts';
import { type Caption, NEEDS_TERMS } from './accounts-captions.ts';
import type { CaptionAmount, CaptionAmounts } from './accounts-statements.ts';

/** What the balances of a period are sorted by. */
interface Sorting {
  readonly ledger: PeriodLedger;
  readonly captionOf: (accountId: string) => Caption | undefined;
  readonly presentation: Presentation | undefined;
  /** The earlier period, whose maturities stand beside those of the period itself. */
  readonly isComparative: boolean;
}

type Line = readonly [Pick<AccountSums, 'account' | 'type'>, bigint];

/** Every balance and result of a period under its caption, and in sentences what can't be placed. */
export function amountsOf(
  call: ReadCall,
  { accounts, to, openedOn }: BooksOfPeriod,
  sorting: Sorting,
): CaptionAmounts & { readonly found: string[] } {
  const { ledger, captionOf } = sorting;
  const { assets, liabilities, equity } = positionOf(call, accounts, to, openedOn);
  const lines: Line[] = [
    ...assets,
    ...liabilities,
    ...equity,
    ...earnedBy(accounts, 'Income'),
    ...earnedBy(accounts, 'Expense'),
  ];
  const amounts: CaptionAmount[] = [{ caption: 'profit_and_loss_account', amount: earnedSoFar(accounts), later: 0n }];
  const found: string[] = [];
  const unknownTypes = new Set<string>();
  const held = new Set<string>();
  for (const [{ account, type }, amount] of lines) {
    if (amount === 0n) continue;
    held.add(account.id);
    const caption = captionOf(account.id);
    if (!caption) {
      found.push(`account ${account.code} ${account.name} has no reviewed caption`);
      unknownTypes.add(type);
      continue;
    }
    const other = onOtherSide({ type, caption, amount }, ledger.account(account.id)?.type);
    if (other) {
      amounts.push(other);
      continue;
    }
    const later = laterOf(sorting, { id: account.id, code: account.code, caption, amount });
    if (typeof later === 'string') found.push(later);
    amounts.push({ caption, amount, later: typeof later === 'bigint' ? later : null });
  }
  return { amounts, unknownTypes, found: [...found, ...withoutBalance(sorting, held)] };
}

/**
 * Nothing is set off: an overdraft is borrowed, tax that comes back is a debtor, and what customers paid too much is owed to
 * them. All of it falls due at once.
 */
function onOtherSide(
  { type, caption, amount }: { readonly type: string; readonly caption: Caption; readonly amount: bigint },
  ownType: string | undefined,
): CaptionAmount | undefined {
  if (type !== ownType) return { caption: type === 'Asset' ? 'debtors' : 'other_liabilities', amount, later: 0n };
  if (amount > 0n) return undefined;
  if (caption === 'cash_at_bank_and_in_hand') return { caption: 'borrowings', amount: -amount, later: 0n };
  return type === 'Liability' ? { caption: 'debtors', amount: -amount, later: 0n } : undefined;
}

/** How much falls due after more than a year; null until the presentation is reviewed; a sentence where they don't agree. */
function laterOf(
  sorting: Sorting,
  {
    id,
    code,
    caption,
    amount,
  }: { readonly id: string; readonly code: string; readonly caption: Caption; readonly amount: bigint },
): bigint | null | string {
  // An allowance can't be split: it reduces what falls due first.
  if (amount < 0n) return 0n;
  const terms = termsOf(sorting, id);
  if (terms.length === 0 && !NEEDS_TERMS.includes(caption)) return 0n;
  if (!sorting.presentation) return null;
  const reviewed = terms.flatMap(([within, later]) =>
    within === undefined || later === undefined ? [] : [[BigInt(within), BigInt(later)] as const],
  );
  if (reviewed.length === 0 || reviewed.length < terms.length) return `${termOf(sorting, code)} is not reviewed`;
  const total = sum(reviewed.flat());
  if (total === amount) return sum(reviewed.map(([, later]) => later));
  return `${termOf(sorting, code)} adds up to ${pounds(total)} and the balance is ${pounds(amount)}`;
}

/** Maturities that were reviewed of accounts that hold nothing. */
function withoutBalance(sorting: Sorting, held: ReadonlySet<string>): string[] {
  const ids = new Set(rowsOf(sorting).map(({ account_id }) => account_id));
  return [...ids].flatMap((id) => {
    const parts = termsOf(sorting, id).flat();
    const total = sum(parts.map((part) => BigInt(part ?? 0)));
    if (held.has(id) || total === 0n) return [];
    const code = sorting.ledger.account(id)?.code ?? id;
    return [`${termOf(sorting, code)} adds up to ${pounds(total)} and the balance is ${pounds(0n)}`];
  });
}

const termOf = ({ isComparative }: Sorting, code: string) =>
  `${isComparative ? 'comparative maturity' : 'maturity'} of account ${code}`;

const rowsOf = ({ presentation }: Sorting): readonly MaturityRow[] => [
  ...(presentation?.liability_terms ?? []),
  ...(presentation?.asset_terms ?? []),
];

/** One account may hold several loans, each with a row of its own. */
const termsOf = (sorting: Sorting, id: string) =>
  rowsOf(sorting)
    .filter(({ account_id }) => account_id === id)
    .map((row) =>
      sorting.isComparative
        ? ([row.comparative_within_one_year_minor, row.comparative_after_one_year_minor] as const)
        : ([row.due_within_one_year_minor, row.due_after_one_year_minor] as const),
    );
