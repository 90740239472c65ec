import { isDigits } from '../../shared/exact-text.ts';
import { isRecord } from '../../shared/record.ts';
import { compareText, minorOfDigits } from './ageing-values.ts';

export type AgeingDocument = 'sale' | 'purchase' | 'invoice' | 'bill';

/** A part of a credit and the document that it settles, in minor units as text. */
export interface AgeingTarget {
  kind: AgeingDocument;
  id: string;
  amount: string;
}

const DOCUMENTS: readonly AgeingDocument[] = ['sale', 'purchase', 'invoice', 'bill'];

/** The targets that a payment's list of allocations names, as the server sends it. */
export function allocationTargets(allocations: unknown): AgeingTarget[] {
  if (!Array.isArray(allocations)) throw new Error('Invalid historical allocation');
  return allocations.map((allocation: unknown) => {
    const { amount_minor: amount, ...named } = isRecord(allocation) ? allocation : {};
    const [kind, ...others] = DOCUMENTS.filter((document) => (named[`${document}_id`] ?? null) !== null);
    const id = named[`${kind}_id`];
    if (kind && others.length === 0 && typeof id === 'string' && id !== '' && isDigits(amount)) {
      return { kind, id, amount };
    }
    throw new Error('Invalid historical allocation');
  });
}

/**
 * The targets of a credit in the business's own currency. `transaction` and `functional` are the credit's totals,
 * negative as in the ledger. Rounding the running total, and not each part, keeps the parts equal to their sum.
 */
export function functionalTargets(
  targets: readonly AgeingTarget[],
  transaction: string,
  functional: string,
): AgeingTarget[] {
  if (targets.length === 0) return [];
  const [paid, worth] = [-minorOfDigits(transaction), -minorOfDigits(functional)];
  if (paid <= 0n || worth < 0n) throw new Error('Invalid settlement currency amounts');

  let settled = 0n;
  let given = 0n;
  return [...targets].sort(byDocument).map((target) => {
    const amount = minorOfDigits(target.amount);
    settled += amount;
    if (amount < 0n || settled > paid) throw new Error('Allocation exceeds payment');
    const before = given;
    given = (2n * settled * worth + paid) / (2n * paid);
    return { ...target, amount: String(given - before) };
  });
}

/** Compares documents by the texts of their ids: their order is the same on every device and on the server. */
function byDocument(one: AgeingTarget, other: AgeingTarget): number {
  return compareText(one.kind, other.kind) || compareText(one.id, other.id);
}
