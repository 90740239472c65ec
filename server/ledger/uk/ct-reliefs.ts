/*
 * Decides whether a relief may be applied in a period and how much of it earlier periods have
 * used. `readRegister` sums the earlier uses under the names that `originOf` and `lineOf` give.
 * `reliefProblem` compares an application with that register and then with its source: a journal
 * line for a capital allowance, a kept computation for a loss. The first rule that fails gives the
 * answer, and undefined means that none did.
 */
import type {
  AllowanceApplication,
  CTDraft,
  LossApplication,
  ReliefApplication,
  TaxAdjustment,
} from '../../../public/shared/uk/ct-data.ts';
import type { CTWorking } from '../../../public/shared/uk/ct-working.ts';
import type { ReadCall } from '../../http/route.ts';
import { findLine } from './ct-books.ts';
import { type DayRange, daysIn } from './ct-tax.ts';
import { type Evidence, findEvidence, latestEvidence, readRow } from './evidence.ts';
import type { DeclaredPeriod } from './preparation-kind.ts';

/** An original relief has one name in all periods that use it: its asset's line, or the computation that showed its loss. */
export const originOf = (relief: ReliefApplication): string =>
  relief.kind === 'capital_allowance'
    ? `asset ${relief.source_entry_id} ${relief.source_line_id}`.toLowerCase()
    : `loss of ${relief.origin_period_id}`.toLowerCase();

/** The name of a journal line that an adjustment takes into account. */
export const lineOf = ({ source_line_id }: Pick<TaxAdjustment, 'source_line_id'>): string =>
  `line ${source_line_id}`.toLowerCase();

/** How much of each original relief, and of each adjusted line, the kept computations of earlier declared periods use. */
export type Register = ReadonlyMap<string, bigint>;

export function readRegister({ book }: ReadCall, { start }: DayRange, declared: readonly DeclaredPeriod[]): Register {
  const register = new Map<string, bigint>();
  const cases = book.all("SELECT * FROM server_uk_latest_evidence WHERE kind = 'ct'").map(readRow);
  for (const { payload } of cases) {
    const period = payload.period as DeclaredPeriod;
    // Dates are ISO text, so they compare in order. A period's own case doesn't start earlier than
    // itself and stays out, so computing it again doesn't count its relief twice.
    if (period.start >= start || !declared.some(({ id }) => id === period.id)) continue;
    const { adjustments, relief_applications: reliefs } = payload.config as CTDraft;
    const uses = [
      ...reliefs.map((relief) => [originOf(relief), relief.applied_minor] as const),
      ...adjustments.map((adjustment) => [lineOf(adjustment), adjustment.amount_minor] as const),
    ];
    // The first words "asset", "loss of" and "line" keep the three sorts of name apart in one map.
    // Uses of 30000 and 20000 under one name give 50000, also when both stand in the same case.
    for (const [name, amount] of uses) register.set(name, (register.get(name) ?? 0n) + BigInt(amount));
  }
  return register;
}

/** A kept computation that showed a loss, once it was reviewed. */
export interface KeptLoss {
  readonly event: string;
  readonly period: DeclaredPeriod;
  readonly amount: bigint;
}

export const keptLosses = ({ book }: ReadCall): KeptLoss[] =>
  book
    .all("SELECT * FROM server_uk_latest_evidence WHERE kind = 'ct' AND stage <> 'draft' ORDER BY seq")
    .flatMap((row) => lossOf(readRow(row)) ?? []);

function lossOf({ id, stage, payload }: Evidence): KeptLoss | undefined {
  const { loss_minor: loss } = (payload as unknown as CTWorking).bridge;
  // The loss is null while a computation has problems. The stage is tested here as well because
  // `namedLoss` brings evidence that didn't pass through the query of `keptLosses`.
  if (loss === null || loss === '0' || stage === 'draft') return undefined;
  return { event: id, period: payload.period as DeclaredPeriod, amount: BigInt(loss) };
}

/** The loss that an application names. A newer computation of its period must show the same. */
export function namedLoss(
  call: ReadCall,
  { origin_event_id, origin_period_id }: LossApplication,
): KeptLoss | undefined {
  const event = findEvidence(call, origin_event_id.toLowerCase());
  // The named event may have been followed by a newer one in its stream. Both must show a loss:
  // 500000 then and 450000 now gives undefined, and so does a newest one that is still a draft.
  const latest = event?.kind === 'ct' ? latestEvidence(call, event.stream) : undefined;
  const [named, now] = [event && latest && lossOf(event), latest && lossOf(latest)];
  return named && now && named.amount === now.amount && now.period.id === origin_period_id ? now : undefined;
}

interface Assessing {
  readonly period: DeclaredPeriod;
  readonly periods: readonly DeclaredPeriod[];
  readonly register: Register;
  /** What there is to take the relief from. */
  readonly profit: bigint;
}

/** What keeps a relief from being applied, in words joined by underscores. */
export function reliefProblem(call: ReadCall, relief: ReliefApplication, about: Assessing): string | undefined {
  const { period, periods, register } = about;
  const [origin, external, previous, applied, remaining] = amounts(
    relief.origin_amount_minor,
    relief.external_previous_use_minor,
    relief.previously_used_minor,
    relief.applied_minor,
    relief.remaining_minor,
  );
  const from = periods.find(({ id }) => id === relief.origin_period_id);
  if (relief.review_state !== 'reviewed') return 'is_not_reviewed';
  // A relief may come from the very period that uses it; here only a later start is refused.
  // `lossProblem` is stricter and wants an earlier period.
  if (!from || from.start > period.start) return 'comes_from_no_declared_earlier_period';
  if (previous !== (register.get(originOf(relief)) ?? 0n)) return 'differs_from_its_use_in_earlier_periods';
  // For example 100000 = 20000 used outside + 30000 used before + 10000 applied + 40000 left.
  if (origin !== external + previous + applied + remaining) return 'does_not_add_up_to_the_original_relief';
  return relief.kind === 'capital_allowance'
    ? allowanceProblem(call, relief, period)
    : lossProblem(call, relief, about);
}

function allowanceProblem(call: ReadCall, relief: AllowanceApplication, { end }: DayRange): string | undefined {
  const line = findLine(call, relief.source_entry_id, relief.source_line_id);
  const [origin, applied, opening, closing] = amounts(
    relief.origin_amount_minor,
    relief.applied_minor,
    relief.opening_twdv_minor,
    relief.closing_twdv_minor,
  );
  if (line?.accountType !== 'Asset' || line.isControl || line.date > end) return 'names_no_journal_line_of_an_asset';
  // A reversal after the period's end doesn't count: for a period to 2024-03-31, a journal
  // reversed on 2024-04-10 still bears the relief.
  if (line.reversedOn !== null && line.reversedOn <= end) return 'names_a_reversed_journal';
  if (origin > line.amount) return 'exceeds_the_cost_of_its_asset';
  if (opening - applied !== closing) return 'does_not_lead_to_its_closing_written_down_value';
  return undefined;
}

/** Up to this much in a year may be set against profits without the half restriction, in pence. */
const DEDUCTIONS_ALLOWANCE = 5_000_000_00n;

function lossProblem(call: ReadCall, relief: LossApplication, { period, profit }: Assessing): string | undefined {
  const loss = namedLoss(call, relief);
  const [origin, applied, qualifying, limit] = amounts(
    relief.origin_amount_minor,
    relief.applied_minor,
    relief.qualifying_profit_minor,
    relief.restriction_limit_minor,
  );
  if (!loss || loss.period.start >= period.start) return 'names_no_reviewed_computation_with_this_loss';
  if (origin !== loss.amount) return 'differs_from_the_loss_of_its_computation';
  if (!relief.same_trade_continues || relief.ownership_change || relief.group_relief) return 'needs_external_advice';
  if (qualifying > profit || applied > qualifying || applied > limit) return 'exceeds_the_profit_that_it_may_reduce';
  // Multiplied out so that no fraction is rounded. A period of 73 days has a fifth of the
  // allowance: 100000000 pence pass, since 100000000 × 365 equals 500000000 × 73, and one penny
  // more fails.
  if (applied * 365n > DEDUCTIONS_ALLOWANCE * BigInt(daysIn(period))) return 'exceeds_the_yearly_deductions_allowance';
  return undefined;
}

/** What the reviews say of the reliefs as a whole, against what is applied. */
export function reliefStateProblems({ losses, capital_allowances, relief_applications: reliefs }: CTDraft): string[] {
  const stated = [
    ['losses', losses.state, 'loss_brought_forward'],
    ['capital_allowances', capital_allowances.state, 'capital_allowance'],
  ] as const;
  // An unknown state is told alone, whatever is applied. A nil state contradicts an application,
  // and any other state needs at least one.
  return stated.flatMap(([name, state, kind]) => {
    const isApplied = reliefs.some((relief) => relief.kind === kind);
    if (state === 'unknown') return [`${name}_are_not_assessed`];
    if (state === 'nil') return isApplied ? [`${name}_are_reviewed_as_nil_and_applied`] : [];
    return isApplied ? [] : [`${name}_have_no_application`];
  });
}

/**
 * Keeps the length of the argument list in the type, so each name taken from the result is a
 * bigint and not possibly undefined. The names must follow the order of the arguments.
 */
const amounts = <Texts extends string[]>(...texts: Texts) => texts.map(BigInt) as { [Position in keyof Texts]: bigint };
