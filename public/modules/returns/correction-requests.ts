import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { summaryOf } from '../../services/reviews/pending-submissions-summary.ts';
import { reasonMarkup } from './return-reasons.ts';

/** A correction that somebody asked for. */
export interface CorrectionRequest {
  readonly id: string;
  /** What is asked for, on which document. */
  readonly title: TrustedMarkup;
  /** How much, and when on the clock of whoever reads it. */
  readonly details: TrustedMarkup;
  /** Why, as whoever asks for it wrote. */
  readonly reason: string | TrustedMarkup;
  readonly status: unknown;
  /** All that the server says of it. */
  readonly sent: Fields;
}

/** What the summary of a request alone doesn't tell from others. */
const KINDS: readonly (readonly [RegExp, string])[] = [
  [/\/refund$/, 'Refund'],
  [/\/void$/, 'Void credit note'],
  [/^\/delivery-challans$|\/deliver$/, 'Delivery Challan'],
];

/** An answer without a list holds none. */
export function readRequests(answer: unknown): CorrectionRequest[] {
  const { items } = fieldsOf(answer);
  return isList(items) ? items.map(readRequest) : [];
}

function readRequest(row: unknown): CorrectionRequest {
  const sent = fieldsOf(row);
  const { currency, reference, created_at: at } = sent;
  const { amount, ...body } = fieldsOf(sent.body);
  const total = textOf(sent.total ?? amount);
  const created = at ? fmt.moment(at) : undefined;
  const path = textOf(sent.path);
  const reason = textOf(body.reason);
  const summary = summaryOf({ path, body, created });
  const kind = KINDS.find(([pattern]) => pattern.test(path))?.[1];
  const [summed = '', ...others] = summary.map((part) =>
    part.map(({ text, isWord }) => html`${isWord ? inMarkup(text) : ownText(text)}`).join(' '),
  );
  const details = total ? [html`${ownText(fmt.money(total, textOf(currency)))}`, ...others] : others;
  const what = kind ? html`${inMarkup(kind)}` : summed;
  return {
    id: textOf(sent.id),
    title: safeHtml(reference ? `${what} · ${html`${ownText(textOf(reference))}`}` : what),
    details: safeHtml(details.join(' · ')),
    reason: reason && reasonMarkup(reason),
    status: sent.status,
    sent,
  };
}

export const textOf = (value: unknown): string => String(value ?? '');
