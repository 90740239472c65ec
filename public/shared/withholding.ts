import { divRound } from '../../packages/shared/decimal.ts';

/** A rule for the tax that is kept back from a payment. The pages propose it and the server posts it by the same rules. */
export interface WithholdingRule {
  readonly id: string;
  readonly section: string;
  /** Who is paid: "any", or one of `FILER_STATUSES`. */
  readonly filer_status: string;
  readonly rate_ppm: string;
  /** Payments below it are paid in full. */
  readonly threshold_minor: string | null;
  readonly is_exempt: boolean;
  readonly valid_from: string;
  /** The first day on which it holds no more. */
  readonly valid_to: string | null;
}

/** Whether a supplier files tax returns, for the tax office. */
export const FILER_STATUSES = ['filer', 'non_filer', 'unknown'] as const;
export type FilerStatus = (typeof FILER_STATUSES)[number];

export const isInForce = ({ valid_from, valid_to }: WithholdingRule, day: string): boolean =>
  valid_from <= day && (valid_to === null || day < valid_to);

/** The rule of a section for a supplier who is paid on that day. Rules never overlap, so there is one at most. */
export const withholdingRuleOn = <Rule extends WithholdingRule>(
  rules: readonly Rule[],
  { section, filerStatus, day }: { section: string; filerStatus: string; day: string },
): Rule | undefined =>
  rules.find(
    (rule) => rule.section === section && ['any', filerStatus].includes(rule.filer_status) && isInForce(rule, day),
  );

/** The tax in minor units on all that a payment settles, with what is kept back of it. Half a unit is rounded up. */
export function withheldFrom(
  grossMinor: bigint,
  { rate_ppm, threshold_minor, is_exempt }: Pick<WithholdingRule, 'rate_ppm' | 'threshold_minor' | 'is_exempt'>,
): bigint {
  if (is_exempt || grossMinor < BigInt(threshold_minor ?? 0)) return 0n;
  return divRound(grossMinor * BigInt(rate_ppm), 1_000_000n);
}
