import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { amountMinor } from '../financial-summary.ts';
import {
  type Check,
  type Fields,
  isBoolean,
  isCurrencyCode,
  isFilledList,
  isIdentityText,
  isList,
  isOneOf,
  isPresent,
  must,
  readAlias,
  readRows,
} from './answer-reading.ts';

/** What a bill and an invoice have in common. Amounts are texts as sent; what else the server sent stays with it. */
export interface TradeDocument<Status extends string = string> {
  readonly id: string;
  /** The day of issue. */
  readonly date: string;
  readonly currency: string;
  readonly status: Status;
  readonly total: string;
  readonly amount_paid: string;
  readonly amount_due: string;
  readonly party_id: string;
  readonly [field: string]: unknown;
}

/** The answer to a write, handed on as it came: a screen shows its warnings. */
export type ConfirmedAnswer = Fields;

/** How one kind of document reads a day, and the sentences in which it is refused. */
interface Kind {
  day: Check<string>;
  data: string;
  missing: string;
  aliases: string;
  identity: string;
  terms: string;
  amount: string;
  totals: string;
  list: string;
  repeated: string;
  lists: string;
  lines: string;
}

/** Minor units. */
interface Totals {
  total: bigint;
  paid: bigint;
  due: bigint;
}

const TOTAL = ['total', 'totalAmount'];
const PAID = ['amount_paid', 'amountPaid'];
const DUE = ['amount_due', 'amountDue'];

/** A refusal that screens tell from missing figures: the server's answer can't be used. */
export function refuseAnswer(sentence: string): never {
  throw new CodedError('INVALID_RESPONSE', sentence);
}

/** Reads one kind of document in its own words. */
export function tradeDocumentReading(says: Kind) {
  const contradiction = () => refuseAnswer(says.aliases);
  const missing = () => refuseAnswer(says.missing);

  const record = must(isRecord, says.data, refuseAnswer);
  const identity = must(isIdentityText, says.identity, refuseAnswer);

  const alias = <Value>(source: Fields, names: readonly string[], check: Check<Value>) =>
    readAlias(source, names, check, contradiction) ?? missing();

  const minorIn =
    (currency: string, day: string): Check<bigint> =>
    (value) => {
      const minor = amountMinor(value, currency, day);
      return minor < 0n ? refuseAnswer(says.amount) : minor;
    };

  const amount = (source: Fields, names: readonly string[], currency: string, day: string) => {
    const { sent, reading } = alias(source, names, minorIn(currency, day));
    return { text: String(sent), minor: reading };
  };

  return {
    record,
    identity,

    /** Text that names something, under any of its names. */
    text: (source: Fields, names: readonly string[]): string => alias(source, names, identity).reading,

    day: (source: Fields, names: readonly string[]): string => alias(source, names, says.day).reading,

    optionalDay: (source: Fields, names: readonly string[]): string | null =>
      readAlias(source, names, says.day, contradiction)?.reading ?? null,

    optional: (source: Fields, names: readonly string[], check: Check<string>): string | null =>
      readAlias(source, names, check, contradiction)?.reading ?? null,

    /** Refuses a currency and a status in one sentence. */
    status: <Status extends string>(
      currency: string,
      status: unknown,
      isStatus: (value: unknown) => value is Status,
    ) => (isCurrencyCode(currency) && isStatus(status) ? status : refuseAnswer(says.terms)),

    amountText: (...field: Parameters<typeof amount>): string => amount(...field).text,

    /** The three amounts of a document, which must add up. */
    totals(source: Fields, currency: string, day: string) {
      const read = (names: readonly string[]) => amount(source, [`${names[0]}_exact`, ...names], currency, day);
      const [total, paid, due] = [read(TOTAL), read(PAID), read(DUE)];
      if (total.minor !== paid.minor + due.minor) refuseAnswer(says.totals);
      return { total: total.text, amount_paid: paid.text, amount_due: due.text };
    },

    /** A list under `rows` or under its own name. Where both have one, they must agree in these fields. */
    list<Row extends TradeDocument>(
      answer: unknown,
      name: string,
      read: (row: unknown) => Row,
      compared: readonly string[],
    ): Row[] {
      const readAll = (rows: unknown, place: string) =>
        readRows(
          must(isList, says.list, refuseAnswer)(rows),
          (row, isNew) => {
            const document = read(row);
            return isNew(document.id) ? document : refuseAnswer(says.repeated);
          },
          place,
        );
      if (isList(answer)) return readAll(answer, 'rows');

      const source = record(answer);
      const first = isPresent(source.rows) ? 'rows' : name;
      const rows = readAll(source[first], first);
      if (first === 'rows' && isPresent(source[name])) {
        const others = readAll(source[name], name);
        const isSame = (row: Row, at: number) => compared.every((field) => row[field] === others[at]?.[field]);
        if (rows.length !== others.length || !rows.every(isSame)) refuseAnswer(says.lists);
      }
      return rows;
    },

    lines<Line>(source: Fields, read: (line: Fields) => Line): Line[] {
      const { lines } = source;
      return readRows(must(isFilledList, says.lines, refuseAnswer)(lines), (line) => read(record(line)), 'lines');
    },

    /** The total that a write's answer names. */
    confirmedTotal: (answer: Fields, currency: string, day: string): bigint =>
      amount(answer, TOTAL, currency, day).minor,

    confirmedTotals(answer: Fields, currency: string, day: string): Totals {
      const read = (names: readonly string[]) => amount(answer, names, currency, day).minor;
      return { total: read(TOTAL), paid: read(PAID), due: read(DUE) };
    },
  };
}

export function totalOf({ total, currency, date }: TradeDocument): bigint {
  return amountMinor(total, currency, date);
}

/** True for a document that this very reversal made void, or that had been reversed before. */
export function isReversed(document: TradeDocument, before: TradeDocument, reversalId: string): boolean {
  const { status, currency, replayed, already_reversed: isEarlier, reversalId: savedId } = document;
  return (
    status === 'void' &&
    currency === before.currency &&
    isBoolean(replayed) &&
    isIdentityText(savedId) &&
    isOneOf(undefined, null, true, false)(isEarlier) &&
    (isEarlier === true || savedId === reversalId)
  );
}
