/*
 * Compares the typed schedules of fixed assets, reserves, dividends and balances with the ledger
 * and returns a sentence for each difference. Rows are first turned into two common shapes: a
 * Roll, for opening, movement and closing, and a Movement, for the journal lines said to make it
 * up. checkRolls then tests the balances and checkMovements the lines, whatever the schedule.
 * Ledger figures have debits above zero, while typed ones are above zero on the side on which they
 * grow, so both checks turn the sign for credits. Which rows go into one call matters, because
 * accounts and lines are tracked per call.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import {
  type AccountsSchedules,
  BALANCE_CAPTIONS,
  type FixedAssetRow,
  type SourceLine,
} from '../../../public/shared/uk/accounts-data.ts';
import { type PeriodLedger, pounds } from './accounts-books.ts';
import { CAPTIONS, type Caption } from './accounts-captions.ts';

/** What the schedules are held against. */
export interface ScheduleBooks {
  readonly ledger: PeriodLedger;
  readonly captionOf: (accountId: string) => Caption | undefined;
  /** Profits stand in no account; they belong to that of retained earnings: those of earlier years, and this year's. */
  readonly earned: { readonly account: string | undefined; readonly before: bigint; readonly inPeriod: bigint };
}

/** One balance that moved from the beginning of the period to its end, above zero on the side on which it grows. */
interface Roll {
  readonly name: string;
  readonly accounts: readonly string[];
  /**
   * Tells checkRolls whether to turn the sign of the ledger balance.
   */
  readonly grows: 'debit' | 'credit';
  readonly opening: bigint;
  readonly movement: bigint;
  readonly closing: bigint;
}

/** A movement as it was typed, and the lines that are said to make it. */
interface Movement {
  readonly name: string;
  readonly accounts: readonly string[];
  /**
   * The side on which this movement is above zero, which needn't be that of its balance: a
   * disposal is a credit on a cost that grows by debits.
   */
  readonly grows: Roll['grows'];
  readonly typed: bigint;
  readonly lines: readonly SourceLine[];
  /** What moved the balance without a line. */
  readonly besides?: bigint;
}

/** In what the schedules differ from the ledger, or from themselves: one sentence for each difference. */
export function checkSchedules(books: ScheduleBooks, schedules: AccountsSchedules): string[] {
  const assets = schedules.fixed_assets.map(assetMovements);
  const reserves = schedules.reserves.map((row) => {
    // The result of the period isn't posted to retained earnings, so no line can explain it. It is
    // passed as besides for the row that holds that account, and as zero for others.
    const isRetained = books.earned.account !== undefined && row.account_ids.includes(books.earned.account);
    const roll = rollOf(`reserve ${row.name}`, 'credit', row);
    return { roll, movement: movementOf(roll, row.source_lines, isRetained ? books.earned.inPeriod : 0n) };
  });
  const balances = schedules.balances.map((row) => {
    // Every caption that isn't of type Asset is taken to grow by credits.
    const isAsset = CAPTIONS[row.caption as Caption] === 'Asset';
    const roll = rollOf(`${row.topic} ${row.caption}`, isAsset ? 'debit' : 'credit', row);
    return { roll, movement: movementOf(roll, row.source_lines) };
  });
  // Cost, depreciation and reserves each go into one call, so rows on the same accounts are added
  // up and a line used twice is noticed. Balances go in one row at a time, so two of these rows
  // may show the same account or line without a complaint.
  return [
    ...checkRolls(
      books,
      assets.map(({ cost }) => cost),
    ),
    ...checkRolls(
      books,
      assets.map(({ depreciation }) => depreciation),
    ),
    ...checkRolls(
      books,
      reserves.map(({ roll }) => roll),
    ),
    ...checkDividends(books, schedules.dividends),
    ...schedules.balances.flatMap((row) => checkCaption(books, row)),
    ...balances.flatMap(({ roll }) => checkRolls(books, [roll])),
    ...checkMovements(
      books.ledger,
      assets.flatMap(({ movements }) => movements),
    ),
    ...checkMovements(
      books.ledger,
      reserves.map(({ movement }) => movement),
    ),
    ...balances.flatMap(({ movement }) => checkMovements(books.ledger, [movement])),
  ];
}

const rollOf = (
  name: string,
  grows: Roll['grows'],
  row: {
    readonly account_ids: readonly string[];
    readonly opening_minor: string;
    readonly movement_minor: string;
    readonly closing_minor: string;
  },
): Roll => ({
  name,
  grows,
  accounts: row.account_ids,
  opening: BigInt(row.opening_minor),
  movement: BigInt(row.movement_minor),
  closing: BigInt(row.closing_minor),
});

const movementOf = (
  { name, accounts, grows, movement }: Roll,
  lines: readonly SourceLine[],
  besides = 0n,
): Movement => ({
  name: `movement of ${name}`,
  accounts,
  grows,
  typed: movement,
  lines,
  besides,
});

function assetMovements(row: FixedAssetRow) {
  // The type admits only the amount members of the row, so a misspelt name or one such as
  // asset_class doesn't compile.
  const pence = (name: keyof FixedAssetRow & `${string}_minor`) => BigInt(row[name]);
  // No total movement is typed for assets, so it is worked out. With additions of 300, disposals
  // of 200 and no other movements it is 100, and an opening cost of 1000 has to close at 1100.
  const cost: Roll = {
    name: `cost of ${row.asset_class}`,
    accounts: row.cost_account_ids,
    grows: 'debit',
    opening: pence('opening_cost_minor'),
    movement: pence('additions_minor') - pence('disposals_cost_minor') + pence('other_cost_movements_minor'),
    closing: pence('closing_cost_minor'),
  };
  const depreciation: Roll = {
    name: `depreciation of ${row.asset_class}`,
    accounts: row.depreciation_account_ids,
    grows: 'credit',
    opening: pence('opening_depreciation_minor'),
    movement:
      pence('depreciation_charge_minor') -
      pence('disposals_depreciation_minor') +
      pence('other_depreciation_movements_minor'),
    closing: pence('closing_depreciation_minor'),
  };
  // Takes the lines marked with one component. The side is given for each component rather than
  // taken from the roll, because disposals run against their balance.
  const movement = (component: SourceLine['component'], { accounts }: Roll, grows: Roll['grows'], typed: bigint) => ({
    name: `${component} of ${row.asset_class}`,
    accounts,
    grows,
    typed,
    lines: row.source_lines.filter((line) => line.component === component),
  });
  return {
    cost,
    depreciation,
    movements: [
      movement('additions', cost, 'debit', pence('additions_minor')),
      movement('disposals_cost', cost, 'credit', pence('disposals_cost_minor')),
      movement('other_cost_movements', cost, 'debit', pence('other_cost_movements_minor')),
      movement('depreciation_charge', depreciation, 'credit', pence('depreciation_charge_minor')),
      movement('disposals_depreciation', depreciation, 'debit', pence('disposals_depreciation_minor')),
      movement('other_depreciation_movements', depreciation, 'credit', pence('other_depreciation_movements_minor')),
    ],
  };
}

/** Rows that share their accounts are held against the ledger together, such as two classes of assets in one account. */
function checkRolls({ ledger, earned }: ScheduleBooks, rolls: readonly Roll[]): string[] {
  // Each row has to add up by itself, even where the ledger is later compared with several rows
  // together.
  const found = rolls
    .filter(({ opening, movement, closing }) => opening + movement !== closing)
    .map(({ name }) => `${name} does not roll forward to its closing balance`);

  // The key is the set of accounts, whatever their order or repetition: rows with "b,a" and
  // "a,b,a" both fall under "a,b".
  const groups = new Map<string, Roll[]>();
  for (const roll of rolls) {
    const key = [...new Set(roll.accounts)].sort().join();
    groups.set(key, [...(groups.get(key) ?? []), roll]);
  }
  // Groups that overlap only in part can't be compared properly. With a and b in one and b and c
  // in the other, the balance of b would count in both, so b is reported.
  const taken = new Set<string>();
  for (const [key, group] of groups) {
    // Splitting an empty string gives one empty entry, not none. A dividend without payable
    // account comes here with no accounts.
    const accounts = key === '' ? [] : key.split(',');
    const name = group.map((one) => one.name).join(' and ');
    // The first row can speak for its group, since each caller passes rolls that grow on the same
    // side.
    const grows = group[0]?.grows;
    const shared = accounts.filter((id) => taken.has(id)).map((id) => ledger.account(id)?.code ?? id);
    found.push(...shared.map((code) => `account ${code} stands in two schedules that do not share all accounts`));
    for (const id of accounts) taken.add(id);

    const isRetained = earned.account !== undefined && accounts.includes(earned.account);
    // Profits are added after the sign is turned, as they are already above zero on the credit
    // side.
    const inLedger = (balance: (id: string) => bigint, profits: bigint) => {
      const debit = sum(accounts.map(balance));
      return (grows === 'debit' ? debit : -debit) + (isRetained ? profits : 0n);
    };
    const compare = (when: string, typed: bigint, posted: bigint) => {
      if (typed === posted) return;
      found.push(`${when} ${name} is ${pounds(posted)} in the ledger and ${pounds(typed)} in the schedule`);
    };
    // Profits of earlier years belong to both ends, those of this period to the closing alone.
    // With an account at zero, 700 earned before and 300 in the period, the opening is 700 and the
    // closing 1000.
    compare('opening', sum(group.map(({ opening }) => opening)), inLedger(ledger.opening, earned.before));
    compare(
      'closing',
      sum(group.map(({ closing }) => closing)),
      inLedger(ledger.closing, earned.before + earned.inPeriod),
    );
  }
  return found;
}

/** Each line counts once, stands on an account of its row, moves it by what was reviewed, and all make the movement. */
function checkMovements(ledger: PeriodLedger, movements: readonly Movement[]): string[] {
  // Kept across all movements of the call, so a line can't serve as an addition and a disposal at
  // once.
  const counted = new Set<string>();
  return movements.flatMap(({ name, accounts, grows, typed, lines, besides = 0n }) => {
    const found: string[] = [];
    for (const { journal_id, line_id, debit_minus_credit_minor } of lines) {
      const line = ledger.line(journal_id, line_id);
      const journal = ledger.nameOf(journal_id);
      if (!line) found.push(`${name} names a line of ${journal} which is not in the period`);
      else if (!accounts.includes(line.accountId)) found.push(`${name} names a line of ${journal} on another account`);
      else if (String(line.effect) !== debit_minus_credit_minor) found.push(`${name} misstates a line of ${journal}`);
      if (counted.has(line_id)) found.push(`${name} counts a line of ${journal} again`);
      counted.add(line_id);
    }
    // A total of lines that are already wrong would only repeat the problem, so it is compared
    // when all lines hold.
    if (found.length > 0) return found;
    const debit = sum(lines.map((line) => BigInt(line.debit_minus_credit_minor)));
    // A disposal posted as -200 on a cost account grows by credit and shows as 200, as typed.
    const shown = (grows === 'debit' ? debit : -debit) + besides;
    if (shown === typed) return [];
    return [`${name} is ${pounds(shown)} by its journal lines and ${pounds(typed)} in the schedule`];
  });
}

/**
 * Compares what the journals moved with what was typed, then rolls the payables forward like other
 * balances. Both are needed: the journals don't prove what was still owed at either end.
 */
function checkDividends(books: ScheduleBooks, rows: AccountsSchedules['dividends']): string[] {
  const { ledger } = books;
  const found = rows.flatMap((row) => {
    const name = `dividend ${row.reference}`;
    const reversed = row.journal_ids.filter((id) => !ledger.isEffective(id));
    if (reversed.length > 0)
      return reversed.map((id) => `${name} names ${ledger.nameOf(id)} which does not stand in the period`);
    const lines = row.journal_ids.flatMap((id) => ledger.linesOf(id));
    const moved = (account: string) =>
      sum(lines.filter(({ accountId }) => accountId === account).map(({ effect }) => effect));
    // Declaring debits the reserve and paying credits the cash account, so only the second is
    // turned. A reserve line of 1000 and a cash line of -600 give 1000 declared and 600 paid.
    const [declared, paid] = [moved(row.reserve_account_id), -moved(row.cash_account_id)];
    return [
      ...differs(`declared ${name}`, declared, row.declared_minor),
      ...differs(`paid ${name}`, paid, row.paid_minor),
    ];
  });
  // What is declared and not paid raises the payable: 1000 less 600 adds 400. Dividends that share
  // a payable account are added up by checkRolls before the comparison.
  const payables = rows.map(
    (row): Roll => ({
      name: `payable of dividend ${row.reference}`,
      grows: 'credit',
      accounts: row.payable_account_id ? [row.payable_account_id] : [],
      opening: BigInt(row.opening_payable_minor),
      movement: BigInt(row.declared_minor) - BigInt(row.paid_minor),
      closing: BigInt(row.closing_payable_minor),
    }),
  );
  return [...found, ...checkRolls(books, payables)];
}

const differs = (name: string, posted: bigint, typed: string) =>
  posted === BigInt(typed)
    ? []
    : [`${name} is ${pounds(posted)} by its journals and ${pounds(BigInt(typed))} in the schedule`];

function checkCaption(
  { ledger, captionOf }: ScheduleBooks,
  { topic, caption, account_ids }: AccountsSchedules['balances'][number],
): string[] {
  const allowed: readonly string[] = BALANCE_CAPTIONS[topic];
  if (!allowed.includes(caption)) return [`${topic} has no balances under ${caption}`];
  // An account without any caption is reported too, since undefined differs from the caption.
  return account_ids
    .filter((id) => captionOf(id) !== caption)
    .map((id) => `account ${ledger.account(id)?.code ?? id} of ${topic} is not mapped to ${caption}`);
}
