import { fieldsOf } from '../answers/answer-reading.ts';
import { everyBalance, readCollectionReport, undatedTotal } from './collection-report.ts';

/** Who is late or pays today, for screens that name nobody. */
export interface DueSums {
  readonly overdue: DueSum;
  readonly due_today: DueSum;
  /** Owed without a due date, as what the shop brought along on its first day: never late, and to be paid all the same. */
  readonly undated: DueSum;
}

interface DueSum {
  readonly parties: number;
  /** Exact, as the server wrote it. */
  readonly amount: string;
}

/** Asks for the sums alone: a large shop's whole report holds up a phone. A server that doesn't know them gives that one. */
export async function readDueSums(
  get: (path: string) => Promise<unknown> | undefined,
  currency: string,
  isSupplier: boolean,
): Promise<DueSums> {
  const answer = await get(`/reports/${isSupplier ? 'supplier-' : ''}collections?only=sums`);
  if ('rows' in fieldsOf(answer)) {
    const report = readCollectionReport(answer, currency, isSupplier);
    const all = everyBalance(report, []);
    const sumOf = (bucket: 'overdue' | 'due_today' | 'no_due_date', amount: string) => ({
      parties: all.filter((row) => /[1-9]/.test(row[bucket])).length,
      amount,
    });
    return {
      overdue: sumOf('overdue', report.overdue),
      due_today: sumOf('due_today', report.due_today),
      undated: sumOf('no_due_date', undatedTotal(report)),
    };
  }
  const { currency: own, overdue, due_today, undated } = fieldsOf(answer);
  if (own !== currency) throw new Error('Report unavailable');
  return { overdue: sumIn(overdue), due_today: sumIn(due_today), undated: sumIn(undated) };
}

function sumIn(source: unknown): DueSum {
  const { parties, amount } = fieldsOf(source);
  if (!Number.isSafeInteger(parties) || typeof amount !== 'string') throw new Error('Report unavailable');
  return { parties: Number(parties), amount };
}
