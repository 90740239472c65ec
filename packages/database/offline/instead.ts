import type { PayloadReader } from './read-payload.ts';

/** The document in whose place another one is entered, because it was wrong: it never happened. */
export interface Replaced {
  readonly id: string;
  /** The money that came with it and is stated anew. All else that was paid for it pays for the right one. */
  readonly payments: readonly string[];
}

/** How requests and devices say it. */
export const replacedPayload = (replaced: Replaced | null | undefined) =>
  replaced ? { replaces: replaced.id, replaced_payments: replaced.payments.map((id) => ({ id })) } : {};

export function replacedIn(document: Pick<PayloadReader, 'text' | 'list'>): Replaced | undefined {
  const id = document.text('replaces');
  if (!id) return undefined;
  return { id, payments: document.list('replaced_payments').flatMap((payment) => payment.text('id') ?? []) };
}
