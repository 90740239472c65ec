/*
 * Reads assets and employees into exact bigint amounts and turns them into report rows and totals.
 * Each record passes through `readAsset` or `readPay`, which settle its currency and refuse
 * figures that can't be used, before anything is added up. Totals are kept per currency in maps,
 * and a `writer` made from the same records decides whether the currency has to be named. A record
 * that can't be read throws and so stops the whole report.
 */
import { say } from '../../core/phrases.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import { heldOn } from '../../shared/held-terms.ts';
import { pageMoney } from '../../shared/money.ts';
import type { Employee, FixedAsset } from '../../shared/shell-records.ts';
import { percentage } from '../ledger-summary-contract.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { amountsIn, NONE, row, total } from './report.ts';

/**
 * What the business owns and whom it pays, as its registers have it now: no dated documents, and nothing posted. Amounts of
 * several currencies are never added up; each has its own total. Minor units.
 */

export interface AssetTotal {
  readonly currency: string;
  readonly cost: bigint;
  /** What was written off so far. */
  readonly written: bigint;
}

export interface PayTotal {
  readonly currency: string;
  readonly basic: bigint;
  readonly allowances: bigint;
  readonly deductions: bigint;
}

/** What was sold or scrapped stays in the list, so that its code isn't given again. */
export const ownedAssets = (assets: readonly FixedAsset[]): FixedAsset[] => assets.filter(({ arch }) => !arch);

export function assetSchedule(assets: readonly FixedAsset[], home: string): ReportRow[] {
  const write = writer(assets, home);
  const rows = assets.map((asset) => {
    // Cost less what was written off is the net value: 1000 and 300 give 700. The totals below
    // work it out the same way from their own sums.
    const { currency, cost, written } = readAsset(asset, home);
    const amounts = [cost, written, cost - written].map((minor) => write.amount(minor, currency));
    return row(asset.c, asset.n, asset.k ? say(asset.k) : NONE, ...amounts, asset.r ? say(asset.r) : NONE);
  });
  const totals = assetTotals(assets, home).map(({ currency, cost, written }) => {
    const amounts = [cost, written, cost - written].map((minor) => write.amount(minor, currency));
    return total('', write.total(currency), '', ...amounts, '');
  });
  return [...rows, ...totals];
}

export function assetTotals(assets: readonly FixedAsset[], home: string): AssetTotal[] {
  // The last argument stands in for an empty register, so that the schedule still ends with a zero
  // total in the home currency. `assetClasses` passes an empty list instead and then has no rows.
  return assetsBy(assets, home, ({ currency }) => currency, [{ currency: home, cost: 0n, written: 0n }]);
}

/** One row for each class and currency. */
export function assetClasses(assets: readonly FixedAsset[], home: string): ReportRow[] {
  const write = writer(assets, home);
  // The currency is part of the key, so one class held in two currencies gives two rows and their
  // amounts are never added together.
  return assetsBy(assets, home, ({ currency, kind }) => `${currency} ${kind}`, []).map(
    ({ currency, kind, cost, written }) =>
      row(
        say(kind || 'Unclassified'),
        ...[cost, written, cost - written].map((minor) => write.amount(minor, currency)),
        percentage(written, cost),
      ),
  );
}

/** What a rate comes to is known once the work is recorded. */
const RATES: Readonly<Record<string, readonly [rate: string, net: string]>> = {
  daily: ['{amount} a day', 'By days worked'],
  hourly: ['{amount} an hour', 'By hours worked'],
};
/**
 * Whatever isn't a key of `RATES` counts as monthly, a missing `pb` included.
 */
export const isPaidMonthly = ({ pb = '' }: Employee): boolean => !(pb in RATES);

/** Who works here on a day, or will soon. */
export const worksOn =
  (day: string) =>
  ({ end }: Employee): boolean =>
    !end || end >= day;

/** Those who do, each with what they earn by the agreement of that day. */
export const staffOn = (employees: readonly Employee[], day: string): Employee[] =>
  employees.filter(worksOn(day)).map((one) => (one.ag ? { ...one, ...NO_PAY, ...heldOn(one.ag, day) } : one));

/**
 * Spread over the employee before the held terms, so that a field the agreement of that day leaves
 * out reads as zero, or as monthly, and not as the employee's current value. The exact fields must
 * be cleared too, because `amount` prefers them to the older ones.
 */
const NO_PAY = { pb: undefined, b: 0, bm: '0', al: 0, alm: '0', de: 0, dem: '0' };

export function paySettings(employees: readonly Employee[], home: string): ReportRow[] {
  const write = writer(employees, home);
  // Net is basic plus allowances less deductions: 50000, 8000 and 3000 give 55000.
  const amounts = ({ currency, basic, allowances, deductions }: PayTotal) =>
    [basic, allowances, deductions, basic + allowances - deductions].map((minor) => write.amount(minor, currency));
  // People paid by the day or hour have their row but stay out of the totals, because a rate can't
  // be added to a month's pay. The total is then labelled as monthly pay.
  return [
    ...employees.map((one) => {
      const [basic = '', allowances = '', deductions = '', net = ''] = amounts(readPay(one, home));
      // Without an entry in `RATES`, `rate` is undefined and the monthly figures are used.
      // Otherwise the basic amount is worded as a rate, and a text takes the place of the net.
      const [rate, earned = ''] = RATES[one.pb ?? ''] ?? [];
      const figures = rate
        ? [say([rate, { amount: basic }]), allowances, deductions, say(earned)]
        : [basic, allowances, deductions, net];
      return row(one.c, one.n, one.d || NONE, ...figures);
    }),
    ...payTotals(employees.filter(isPaidMonthly), home).map((sums) =>
      total('', employees.every(isPaidMonthly) ? write.total(sums.currency) : say('Monthly pay'), '', ...amounts(sums)),
    ),
  ];
}

export function payDeductions(employees: readonly Employee[], home: string): ReportRow[] {
  const write = writer(employees, home);
  // Returning an empty array makes `flatMap` leave out employees without deductions. The totals
  // below still run over everybody, so a currency in which nothing is kept back has its zero
  // total.
  const rows = employees.flatMap((one) => {
    const { currency, deductions } = readPay(one, home);
    return deductions === 0n ? [] : row(one.c, one.n, write.amount(deductions, currency));
  });
  return [
    ...(rows.length > 0 ? rows : [row(NONE, say('No deductions recorded'), NONE)]),
    ...payTotals(employees, home).map(({ currency, deductions }) =>
      total('', write.total(currency), write.amount(deductions, currency)),
    ),
  ];
}

export function payTotals(employees: readonly Employee[], home: string): PayTotal[] {
  const totals = new Map<string, PayTotal>();
  for (const one of employees) {
    const { currency, basic, allowances, deductions } = readPay(one, home);
    const sums = totals.get(currency);
    totals.set(currency, {
      currency,
      basic: basic + (sums?.basic ?? 0n),
      allowances: allowances + (sums?.allowances ?? 0n),
      deductions: deductions + (sums?.deductions ?? 0n),
    });
  }
  // Without employees there is still one zero total in the home currency, which is also what lets
  // `grossPay` answer 0n then.
  return totals.size > 0 ? [...totals.values()] : [{ currency: home, basic: 0n, allowances: 0n, deductions: 0n }];
}

/** What all employees cost before deductions. */
export function grossPay(employees: readonly Employee[], home: string): bigint {
  // A daily or hourly rate isn't what somebody costs in a month, so a single one makes the sum
  // meaningless.
  if (!employees.every(isPaidMonthly)) {
    throw new Error('Some people are paid by the day or hour. Payroll operations says what they earned.');
  }
  const [first, ...others] = payTotals(employees, home);
  // Only a single total in the home currency passes. Employees who are all paid in one foreign
  // currency are refused as well, since the result is returned without naming a currency.
  if (!first || first.currency !== home || others.length > 0) {
    throw new Error('Payroll comparison requires a currency conversion policy');
  }
  return first.basic + first.allowances;
}

interface ClassTotal extends AssetTotal {
  readonly kind: string;
}

/**
 * Groups assets by whatever `keyOf` returns. The key must include the currency, as the sums are
 * added without looking at it.
 */
function assetsBy<Total extends AssetTotal>(
  assets: readonly FixedAsset[],
  home: string,
  keyOf: (asset: ClassTotal) => string,
  none: Total[],
): (Total | ClassTotal)[] {
  const totals = new Map<string, ClassTotal>();
  for (const asset of assets) {
    const read = { ...readAsset(asset, home), kind: asset.k ?? '' };
    const { cost = 0n, written = 0n } = totals.get(keyOf(read)) ?? {};
    // Currency and kind are taken from the asset added last. Where the key is the currency alone,
    // `kind` therefore says nothing about the group.
    totals.set(keyOf(read), { ...read, cost: cost + read.cost, written: written + read.written });
  }
  return totals.size > 0 ? [...totals.values()] : none;
}

function readAsset(asset: FixedAsset, home: string): AssetTotal {
  const currency = currencyOf(asset, home);
  if (asset.dt !== undefined) {
    if (typeof asset.dt !== 'string') throw new Error('Asset acquisition date is unavailable');
    const money = pageMoney();
    // Stored minor units mean something only with the exponent they were written in: 1000 is 10.00
    // with two decimals and 1000 with none. If the exponent on the acquisition date differs from
    // today's, the asset is refused. An asset without a date skips this comparison.
    if (money.currencyExponent(currency, asset.dt.slice(0, 10)) !== money.currencyExponent(currency)) {
      throw new Error('Asset currency scale differs from the report; dated reporting policy is required');
    }
  }
  return {
    currency,
    cost: amount(asset.costm, asset.cost, currency),
    written: amount(asset.accm, asset.acc, currency),
  };
}

function readPay(employee: Employee, home: string): PayTotal {
  const currency = currencyOf(employee, home);
  return {
    currency,
    basic: amount(employee.bm, employee.b, currency),
    allowances: amount(employee.alm, employee.al, currency),
    deductions: amount(employee.dem, employee.de, currency),
  };
}

function currencyOf({ cur }: { readonly cur?: string }, home: string): string {
  const currency = cur ?? home;
  // Runs after the fallback, so the home currency has to be three capital letters too. An empty
  // `cur` doesn't fall back, as `??` replaces only null and undefined, and it throws here.
  if (!/^[A-Z]{3}$/.test(currency)) throw new Error('Record currency is unavailable');
  return currency;
}

function amount(exact: unknown, older: unknown, currency: string): bigint {
  // The exact field wins whenever it is defined, even as '0'. Only undefined leads to the older
  // field, which needs the currency to become minor units.
  const minor = exact === undefined ? documentMoney.major(older, pageMoney(), currency) : documentMoney.whole(exact);
  if (minor < 0n) throw new Error('Register money must not be negative');
  return minor;
}

/** Names the currencies where there is another than the business's own. */
function writer(records: readonly { readonly cur?: string }[], home: string) {
  // True as soon as one record isn't in the home currency, even if all of them share the same
  // foreign one. Then every amount and total carries its code, those in the home currency
  // included.
  const isMixed = records.some((record) => currencyOf(record, home) !== home);
  return {
    amount(minor: bigint, currency: string): string {
      const text = amountsIn(currency).plain(minor);
      return isMixed ? `${currency} ${text}` : text;
    },
    total: (currency: string) => (isMixed ? say(['Total {currency}', { currency }]) : say('Total')),
  };
}
