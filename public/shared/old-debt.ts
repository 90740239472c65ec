/**
 * What a new customer may owe where nobody has said it, in minor units: as much again as they owe already. With a limit that only
 * holds the old debt, the till would sell nothing more to them on account.
 */
export function firstLimit(owed: number, limit?: number | null): number | null {
  if (limit && limit > 0) return limit;
  return owed > 0 ? Math.min(2 * owed, Number.MAX_SAFE_INTEGER) : null;
}

/**
 * Whether an old debt that was typed wrongly can become another amount: as long as it isn't settled, and not less than what was
 * paid of it. `owed` is what is owed by now. Below zero, it was paid ahead.
 */
export function canBecome(
  wanted: bigint,
  { opening, owed }: { readonly opening: bigint; readonly owed: bigint },
): boolean {
  const isUntouched = owed === opening || opening === 0n;
  const left = owed + wanted - opening;
  return isUntouched || (opening > 0n ? owed > 0n && left >= 0n : owed < 0n && left <= 0n);
}

export const SETTLED =
  'Some of this old balance is settled already, so it can’t become less than that. Correct it with a journal entry.';
