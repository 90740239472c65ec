import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { countSaid } from '../../services/reviews/count-question.ts';
import { summaryOf } from '../../services/reviews/pending-submissions-summary.ts';
import { searchDestination } from '../../services/search-destination.ts';
import { reasonMarkup, SPOILT } from './return-reasons.ts';

/** A correction that somebody asked for. */
export interface CorrectionRequest {
  readonly id: string;
  /** Which document it is about, with its amount and party: what tells it from the others in a question. */
  readonly name: string;
  /** What is asked for, on which document. */
  readonly title: TrustedMarkup;
  /** How much, for whom, and when on the clock of whoever reads it. */
  readonly details: TrustedMarkup;
  readonly goods: TrustedMarkup | undefined;
  /** What it brings to the cash and the bank, and on which day it counts. */
  readonly effects: readonly TrustedMarkup[];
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
  [/^\/(sales|purchases)$/, 'Enter it rightly'],
];

/** An answer without a list holds none. */
export function readRequests(answer: unknown): CorrectionRequest[] {
  const { items } = fieldsOf(answer);
  return isList(items) ? items.map(readRequest) : [];
}

function readRequest(row: unknown): CorrectionRequest {
  const sent = fieldsOf(row);
  const { currency, reference, created_at: at } = sent;
  // Goods and people have their names here, so neither their number nor an id is needed.
  const { amount, items: _items, id: _id, ...body } = fieldsOf(sent.body);
  const total = textOf(sent.total ?? amount);
  const created = at ? fmt.moment(at) : undefined;
  const path = textOf(sent.path);
  const reason = textOf(body.reason);
  const summary = summaryOf({ path, body, created });
  const kind = KINDS.find(([pattern]) => pattern.test(path))?.[1];
  const [summed = '', ...others] = summary.map((part) =>
    part.map(({ text, isWord }) => html`${isWord ? inMarkup(text) : ownText(text)}`).join(' '),
  );
  const facts = [total && fmt.money(total, textOf(currency)), textOf(sent.party_name)].filter(Boolean);
  const details = facts.map((text) => html`${ownText(text)}`).concat(others);
  const what = kind ? html`${inMarkup(kind)}` : summed;
  return {
    id: textOf(sent.id),
    name: [textOf(reference), ...facts].filter(Boolean).join(' · '),
    title: safeHtml(reference ? `${what} · ${linked(textOf(reference), sent.record)}` : what),
    details: safeHtml(details.join(' · ')),
    goods: goodsMarkup(sent.goods),
    effects: effectsOf(sent),
    reason: reason && reasonMarkup(reason),
    status: sent.status,
    sent,
  };
}

/** The document's number, which leads to it. */
function linked(reference: string, record: unknown): string {
  const name = html`${ownText(reference)}`;
  return record
    ? html`<a class="nowrap" href="${searchDestination(fieldsOf(record)).hash}">${safeHtml(name)}</a>`
    : name;
}

const MOST_GOODS = 5;

function goodsMarkup(goods: unknown): TrustedMarkup | undefined {
  if (!isList(goods) || goods.length === 0) return undefined;
  const named = goods.slice(0, MOST_GOODS).map(fieldsOf);
  const texts = named.map(({ name, qty }) => html`${ownText(textOf(name))} ×&nbsp;${ownText(fmt.qty(textOf(qty)))}`);
  return safeHtml(texts.join(' · ') + (goods.length > MOST_GOODS ? ' …' : ''));
}

function effectsOf({ money, counts_on: day, currency, body }: Fields): TrustedMarkup[] {
  const { is_spoilt: isSpoilt, keeps_count: keepsCount } = fieldsOf(body);
  const answers = [
    ...(isSpoilt ? [safeHtml(html`${inMarkup('Can it be sold again?')} ${inMarkup(SPOILT)}`)] : []),
    ...(typeof keepsCount === 'boolean' ? [safeHtml(countSaid(keepsCount).map(inMarkup).join(' '))] : []),
  ];
  const moved = (isList(money) ? money.map(fieldsOf) : []).map(({ account, date, amount }) => {
    const text = textOf(amount);
    const values = {
      amount: fmt.money(text.replace('-', ''), textOf(currency)),
      account: say(textOf(account)),
      date: textOf(date),
    };
    return inMarkup([text.startsWith('-') ? LEAVES : COMES, values]);
  });
  return moved.length > 0 || !day
    ? [...answers, ...moved]
    : [...answers, inMarkup(['No money moves. It counts on {date}.', { date: textOf(day) }])];
}

const LEAVES = '{amount} leaves “{account}”. It counts on {date}.';
const COMES = '{amount} comes into “{account}”. It counts on {date}.';

export const textOf = (value: unknown): string => String(value ?? '');
