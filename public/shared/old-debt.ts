/** What a new customer may owe: at least what they owe already, or nobody could sell to them on account. */
export const firstLimit = <Minor extends bigint | number>(owed: Minor, limit?: Minor | null): Minor | null =>
  [limit, owed].find((minor) => minor && minor > 0) ?? null;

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
