import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { summaryOf } from '../../services/reviews/pending-submissions-summary.ts';
import { type Fields, fieldsOf, isList } from '../../services/values/answer-reading.ts';

/** A correction that somebody asked for. */
export interface CorrectionRequest {
  readonly id: string;
  /** What is asked for, on which document. */
  readonly title: TrustedMarkup;
  /** How much, and when on the clock of whoever reads it. */
  readonly details: TrustedMarkup;
  /** Why, as whoever asks for it wrote. */
  readonly reason: string;
  readonly status: unknown;
  /** All that the server says of it. */
  readonly sent: Fields;
}

/** What the summary of a request alone doesn't tell from others. */
const KINDS: readonly (readonly [RegExp, string])[] = [
  [/\/refund$/, 'Refund'],
  [/\/void$/, 'Void credit note'],
  [/^\/delivery-challans$/, 'Delivery Challan'],
];

/** An answer without a list holds none. */
export function readRequests(answer: unknown): CorrectionRequest[] {
  const { items } = fieldsOf(answer);
  return isList(items) ? items.map(readRequest) : [];
}

function readRequest(row: unknown): CorrectionRequest {
  const sent = fieldsOf(row);
  const { currency, total, reference, created_at: at } = sent;
  const body = fieldsOf(sent.body);
  const created = at ? `${fmt.date(at)} ${fmt.time(at)}` : undefined;
  const path = textOf(sent.path);
  const summary = summaryOf({ path, body: { currency, total, ...body }, created });
  const kind = KINDS.find(([pattern]) => pattern.test(path))?.[1];
  const [summed = '', ...details] = summary.map((part) =>
    part.map(({ text, isWord }) => html`${isWord ? inMarkup(text) : ownText(text)}`).join(' '),
  );
  const what = kind ? html`${inMarkup(kind)}` : summed;
  return {
    id: textOf(sent.id),
    title: safeHtml(reference ? `${what} · ${html`${ownText(textOf(reference))}`}` : what),
    details: safeHtml(details.join(' · ')),
    reason: textOf(body.reason),
    status: sent.status,
    sent,
  };
}

export const textOf = (value: unknown): string => String(value ?? '');
