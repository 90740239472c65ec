import { esc } from '../shared/escape.ts';
import { withoutOverrides } from '../shared/reading-order.ts';

/** Markup that `html` inserts as it is. Only `safeHtml` makes it: data of no shape can pass for it. */
class TrustedMarkup {
  constructor(readonly markup: string) {}
}

export type { TrustedMarkup };

export { esc };

/**
 * As `esc`, and safe inside an attribute of any quoting.
 * For other pages and the phone application: nothing here calls it.
 */
export function escAttr(value: unknown): string {
  return esc(value).replaceAll('`', '&#96;');
}

/** Builds markup. Every inserted value is escaped, unless `safeHtml` vouches for it. */
export function html(pieces: TemplateStringsArray, ...values: readonly unknown[]): string {
  return pieces.reduce((markup, piece, at) => markup + insertion(values[at - 1], pieces[at - 1]) + piece);
}

/** Vouches for markup that was built with `html` or stands in the code. Never for text from outside. */
export function safeHtml(markup: string | null | undefined): TrustedMarkup {
  return new TrustedMarkup(String(markup ?? ''));
}

function insertion(value: unknown, before = ''): string {
  if (value instanceof TrustedMarkup) return value.markup;
  // An attribute may be a record's code, by which it is found again.
  return before.endsWith('="') ? esc(value) : withoutOverrides(esc(value));
}
