/*
 * Reads an instruction and sums it up as a short entry draft, with the parties that may be meant
 * listed beside it. Nothing is posted here, and without an amount the call is refused.
 */
import type { AiEntryDraft } from '../../../public/shared/voice-services.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { interpret } from './prepare.ts';
import { partiesCalled } from './records.ts';

/**
 * The three bank movements share one kind. An operation that isn't listed here keeps its own name
 * as the kind.
 */
const KINDS = new Map([
  ['receipt.create', 'customer_receipt'],
  ['payment.create', 'supplier_payment'],
  ['expense.create', 'expense'],
  ['bank.transfer', 'transfer'],
  ['bank.deposit', 'transfer'],
  ['bank.withdrawal', 'transfer'],
]);

/** An instruction in the few words that somebody checks before the form opens. It names whoever may be meant, and chooses nobody. */
export function describeEntry(call: ReadCall, text: string): AiEntryDraft {
  const { command } = interpret(call, text);
  const { operation, total, party_name, payment_method, settlement, memo, reference, lines } = command;
  if (!total) return refuse(422, 'COMMAND_UNCLEAR', 'Say the amount.');
  // Candidates are looked up for receipts and payments alone; an expense keeps its party name but
  // gets an empty list.
  const type = operation === 'receipt.create' ? 'customer' : operation === 'payment.create' ? 'supplier' : undefined;
  const likely = type ? partiesCalled(call, type, party_name) : [];
  return {
    kind: KINDS.get(operation) ?? operation,
    party_name: party_name ?? '',
    currency: call.tenant.currency,
    amount: total,
    payment_method: payment_method ?? settlement?.method ?? 'cash',
    purpose: memo ?? lines[0]?.account_name ?? '',
    reference,
    party_candidates: likely.map(({ id, name }) => ({ id, name })),
  };
}
