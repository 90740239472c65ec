import { divRound, sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import type { Counted } from './vat-boxes.ts';
import type { VatDays } from './vat-entries.ts';
import type { PeriodRecord, VatException } from './vat-period.ts';
import { schemeSince, type VatProfile, wasDeclared } from './vat-profile.ts';

/** What the schemes make of a period: other figures in the boxes, or journals that have to bring the books to them. */
export interface SchemeWorking {
  readonly counted: readonly Counted[];
  readonly exceptions: readonly VatException[];
}

const MILLION = 1_000_000n;
const POUNDS = 100n;

/** Turnover without VAT, in pence, above which a business can't join a scheme, and above which it has to leave it. */
const TURNOVER_LIMITS: Readonly<Record<string, { readonly join: bigint; readonly stay: bigint }>> = {
  cash: { join: 1_350_000n * POUNDS, stay: 1_600_000n * POUNDS },
  annual: { join: 1_350_000n * POUNDS, stay: 1_600_000n * POUNDS },
  // The limit for staying is 230,000 with VAT, which is 191,666 without.
  flat_rate: { join: 150_000n * POUNDS, stay: 191_666n * POUNDS },
};

const UNSUPPORTED = ['retail', 'margin'];

export function applyScheme(
  call: Pick<ReadCall, 'book'>,
  profile: VatProfile,
  days: VatDays,
  period: PeriodRecord,
): SchemeWorking {
  const { scheme, expected_taxable_turnover_minor: turnover = '0' } = profile;
  const { join, stay } = TURNOVER_LIMITS[scheme] ?? {};
  const limit = join && wasDeclared(call, scheme, join) ? stay : join;
  const exceptions: VatException[] = [
    ...(UNSUPPORTED.includes(scheme) ? [{ code: 'UK_VAT_SCHEME_UNSUPPORTED' }] : []),
    ...(limit && BigInt(turnover) > limit ? [{ code: 'UK_VAT_SCHEME_TURNOVER_EXCEEDED' }] : []),
    ...claimsWithoutVat(scheme, period),
  ];
  const worked = scheme === 'flat_rate' ? flatRate(call, profile, days, period) : partialExemption(days, period);
  return { counted: worked.counted, exceptions: [...exceptions, ...worked.exceptions] };
}

/**
 * Adjustments of unpaid debts that the scheme doesn't allow. Under cash accounting, VAT is due only on what customers paid, so
 * there is none to get back; the flat rate has rules of its own.
 */
function claimsWithoutVat(scheme: string, { journals }: PeriodRecord): VatException[] {
  if (scheme !== 'cash' && scheme !== 'flat_rate') return [];
  return journals
    .filter(({ evidence }) => /^(bad_debt|unpaid_supplier)_/.test(String(evidence.payload.policy)))
    .map(({ evidence: { source_entry_id, payload } }) => ({
      code: 'UK_VAT_DEBT_ADJUSTMENT_NOT_IN_SCHEME',
      accounting_date: String(payload.tax_point),
      entry_id: String(source_entry_id),
    }));
}

/** What the reviewed journals of a policy moved, and an exception unless that is exactly what the period needs. */
function needMoved(
  { journals }: PeriodRecord,
  { to }: VatDays,
  { policy, side, required, code }: { policy: string; side: 'input' | 'output'; required: bigint; code: string },
): VatException[] {
  const posted = sum(
    journals.filter(({ evidence }) => evidence.payload.policy === policy).map(({ moved }) => moved[side]),
  );
  if (posted === required) return [];
  return [{ code, accounting_date: to, required_minor: String(required), posted_minor: String(posted) }];
}

/** Under the flat rate, a purchase of capital goods for at least GBP 2,000 with VAT can still be claimed back. */
const CAPITAL_FROM = 2_000n * POUNDS;

/** Whether it is the VAT of what the business bought, and not what an adjustment moved later. */
const isPurchase = ({ side, boxes, treatment }: Counted): boolean =>
  side === 'input' && (boxes.includes('box7') || (treatment === 'reverse_charge' && boxes.includes('box4')));

const FLAT_TURNOVER = ['standard_20', 'reduced_5', 'zero_rated', 'exempt'];

/** One rate on all that customers pay, VAT included. In return nothing is claimed back but on capital goods. */
function flatRate(
  call: Pick<ReadCall, 'book'>,
  { flat_rate_ppm = '0' }: VatProfile,
  days: VatDays,
  period: PeriodRecord,
): SchemeWorking {
  const rate = BigInt(flat_rate_ppm);
  const since = schemeSince(call, days.from);
  const capital = new Map<string, bigint>();
  for (const { entryId, isCapital, net, tax } of period.counted) {
    if (isCapital) capital.set(entryId, (capital.get(entryId) ?? 0n) + net + tax);
  }
  const dueOn = (turnover: bigint) => divRound(turnover * rate, MILLION);
  let [turnover, charged, unclaimed] = [0n, 0n, 0n];
  const counted = period.counted.map((line): Counted => {
    // What was supplied before, and is paid only now, has its own VAT.
    if ((line.suppliedOn ?? line.taxPoint) < since) return line;
    if (line.side === 'output' && FLAT_TURNOVER.includes(line.treatment)) {
      const before = turnover;
      turnover += line.net + line.tax;
      charged += line.tax;
      // The parts add up to the VAT on the whole turnover.
      return { ...line, net: line.net + line.tax, tax: dueOn(turnover) - dueOn(before), boxes: ['box1', 'box6'] };
    }
    const isKept = line.isCapital && (capital.get(line.entryId) ?? 0n) >= CAPITAL_FROM;
    if (isKept || !isPurchase(line)) return line;
    unclaimed += line.boxes.includes('box4') ? line.tax : 0n;
    // What the business charges itself is still due.
    return { ...line, boxes: line.boxes.filter((box) => box === 'box1') };
  });
  return {
    counted,
    exceptions: [
      ...needMoved(period, days, {
        policy: 'flat_rate',
        side: 'output',
        required: dueOn(turnover) - charged,
        code: 'UK_VAT_FLAT_RATE_JOURNAL_REQUIRED',
      }),
      ...needMoved(period, days, {
        policy: 'flat_rate_input_cost',
        side: 'input',
        required: -unclaimed,
        code: 'UK_VAT_FLAT_RATE_INPUT_COST_JOURNAL_REQUIRED',
      }),
    ],
  };
}

/** VAT on purchases for exempt sales that is small enough to be claimed back all the same, a month. */
const SMALL_A_MONTH = 625n * POUNDS;

/**
 * A business with exempt sales can't claim all VAT back. The evidence doesn't say for which sales something was bought, so all
 * purchases count as made for both: claimed is the share of the taxable sales, in whole per cents rounded up.
 */
function partialExemption(days: VatDays, period: PeriodRecord): SchemeWorking {
  const { counted } = period;
  // Sales of capital goods are left out: they say nothing about what the purchases are for.
  const salesOf = (fits: (line: Counted) => boolean) =>
    sum(
      counted
        .filter((line) => line.side === 'output' && line.boxes.includes('box6') && !line.isCapital && fits(line))
        .map(({ net }) => net),
    );
  const all = salesOf(() => true);
  const exempt = salesOf(({ treatment }) => treatment === 'exempt');
  const input = sum(counted.filter((line) => isPurchase(line) && line.boxes.includes('box4')).map(({ tax }) => tax));
  const allowance = SMALL_A_MONTH * monthsIn(days);
  const required = exempt <= 0n || input <= 0n ? 0n : -lostVat({ all, exempt, input, allowance });
  return {
    counted,
    exceptions: needMoved(period, days, {
      policy: 'partial_exemption',
      side: 'input',
      required,
      code: 'UK_VAT_PARTIAL_EXEMPTION_JOURNAL_REQUIRED',
    }),
  };
}

interface Exempt {
  readonly all: bigint;
  readonly exempt: bigint;
  readonly input: bigint;
  readonly allowance: bigint;
}

function lostVat({ all, exempt, input, allowance }: Exempt): bigint {
  // Little VAT altogether, and at most half of the sales exempt: nothing is lost.
  if (input <= allowance && exempt * 2n <= all) return 0n;
  const percent = all > exempt ? ((all - exempt) * 100n + all - 1n) / all : 0n;
  const lost = input - divRound(input * percent, 100n);
  return lost <= allowance && lost * 2n <= input ? 0n : lost;
}

function monthsIn({ from, to }: VatDays): bigint {
  const monthOf = (day: string) => Number(day.slice(0, 4)) * 12 + Number(day.slice(5, 7));
  return BigInt(monthOf(shift(to, { days: 1 })) - monthOf(from) || 1);
}

/** Interim payments: the months of the year at whose end they are due, and the part of the estimate. */
const INTERIM = {
  monthly: { months: [4, 5, 6, 7, 8, 9, 10, 11, 12], percent: 10n },
  quarterly: { months: [4, 7, 10], percent: 25n },
} as const;

/** The year of annual accounting; nothing for another scheme, a code where the period is no year. */
export function annualAccounting(profile: VatProfile, { from, to }: VatDays, net: bigint) {
  const {
    scheme,
    annual_payment_frequency: frequency = 'quarterly',
    annual_estimated_liability_minor: estimate = '0',
  } = profile;
  if (scheme !== 'annual') return undefined;
  if (to !== shift(from, { months: 12, days: -1 })) return 'UK_VAT_ANNUAL_PERIOD_REQUIRED';
  const { months, percent } = INTERIM[frequency];
  const amount = divRound(BigInt(estimate) * percent, 100n);
  const paid = amount * BigInt(months.length);
  return {
    year_start: from,
    year_end: to,
    estimated_liability_minor: estimate,
    payment_frequency: frequency,
    interim_payments: months.map((month) => ({
      due_date: shift(from, { months: month, days: -1 }),
      amount_minor: String(amount),
    })),
    interim_total_minor: String(paid),
    balancing_minor: String(net - paid),
    return_due: shift(from, { months: 14, days: -1 }),
  };
}
