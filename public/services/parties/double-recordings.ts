import { isRecord } from '../../../packages/shared/record.ts';
import { type Fields, isIdentityText, isList, isText, must, readRows, refuse } from '../answers/answer-reading.ts';

/** Two documents that may be one debt: a sale and an invoice of the same customer, or a purchase and a bill. */
export interface DoubleRecording {
  readonly isSupplier: boolean;
  readonly partyId: string;
  readonly partyName: string;
  readonly currency: string;
  /** As the server wrote it. */
  readonly total: string;
  /** The sale or the purchase. */
  readonly operational: Paper;
  /** The invoice or the bill. */
  readonly formal: Paper;
}

interface Paper {
  readonly number: string;
  readonly date: string;
}

const record = must(isRecord, 'Possible double recordings are unavailable');
const textOr = (instead: string) => (value: unknown) => (isText(value) && value !== '' ? value : instead);

/** Those of the customers first. */
export function readDoubleRecordings(answer: unknown, currency: string): DoubleRecording[] {
  const report: Fields = record(answer);
  if (report.currency !== currency) refuse('Possible double recordings are in another currency');
  return (['receivables', 'payables'] as const).flatMap((side) => {
    const { possible_duplicates: pairs }: Fields = record(report[side]);
    const isSupplier = side === 'payables';
    return readRows(isList(pairs) ? pairs : [], (row) => readPair(record(row), isSupplier), side);
  });
}

function readPair(pair: Fields, isSupplier: boolean): DoubleRecording {
  const text = must(isIdentityText, 'A possible double recording is incomplete');
  const paper = (value: unknown): Paper => {
    const { number, date }: Fields = record(value);
    return { number: textOr('')(number), date: textOr('')(date) };
  };
  return {
    isSupplier,
    partyId: text(pair.party_id),
    partyName: textOr('party')(pair.party_name),
    currency: text(pair.currency),
    total: text(pair.total),
    operational: paper(pair.operational),
    formal: paper(pair.formal),
  };
}
