import { say } from '../../core/phrases.ts';
import { isIdentityText } from '../answers/answer-reading.ts';

/** What papers say of a buyer besides the name. The compiler names who has to tell a further one. */
export interface Buyer {
  readonly customer_address?: unknown;
  readonly customer_tax_number?: unknown;
}

const MOST_LINES = 5;

/** What an invoice says of its buyer below the name. Without it, he can't claim the tax back. */
export function buyerLines({ customer_address: address, customer_tax_number: number }: Buyer): string[] {
  const lines = isIdentityText(address) ? address.split('\n').flatMap((line) => line.trim() || []) : [];
  return [
    ...(lines.length > MOST_LINES ? [lines.join(', ')] : lines),
    ...(isIdentityText(number) ? [say(['Tax number {number}', { number }])] : []),
  ];
}
