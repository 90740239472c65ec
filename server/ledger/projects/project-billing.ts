/*
 * Turns the work of a project into a sale. `billProject` loads the project and the chosen time,
 * lets `saleOfTime` or `saleOfFee` settle the sale's id, builds one line per entry or a single
 * line for the fee, and hands them to `billSource`; the entries then get the id of that sale.
 * Asking again for what is billed already yields the id of the standing sale, and the project has
 * to be open only where a new id is given out.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { minorOf } from '../amounts.ts';
import { dayText } from '../day-text.ts';
import type { LedgerCall } from '../feed.ts';
import { type BillBody, billingsOf, billSource, billTerms } from '../sales/billing.ts';
import { findService } from '../services.ts';
import { findProject, needOpen } from './project-rows.ts';
import { findTime, tasksOf } from './work.ts';

/** What an entry comes to by the hourly rate. In a project for one fee, time is written down without a price. */
export const chargeOf = ({ billing_mode, rate_minor }: SqlRow, { minutes }: SqlRow): number =>
  billing_mode === 'time' ? Number(divRound(BigInt(Number(rate_minor)) * BigInt(Number(minutes)), 60n)) : 0;

/** The sales that stand. Time whose sale was taken back waits to be billed again. */
export const standingSales = (call: LedgerCall, projectId: string): ReadonlySet<unknown> =>
  new Set(
    billingsOf(call, { kind: 'project', id: projectId })
      .filter(({ status }) => status !== 'void')
      .map(({ id }) => id),
  );

interface Bill extends BillBody {
  /**
   * Has to be empty for a project with one fee, or `saleOfFee` refuses the bill.
   */
  readonly time_ids: readonly string[];
  readonly expected_net: string;
}

/** Bills approved time, each entry once, or the one fee, as a sale on credit. */
export function billProject(call: Call, id: string, bill: Bill) {
  const project = findProject(call, id);
  const service = findService(call, String(project.service_id));
  const isTimed = project.billing_mode === 'time';
  // The Set drops repeated ids: a, b, a gives two entries. Otherwise one entry would be charged
  // twice, and the counts in `saleOfTime` would not match.
  const entries = [...new Set(bill.time_ids)].map((entry) => findTime(call, id, entry));
  const saleId = isTimed ? saleOfTime(call, project, entries) : saleOfFee(call, project, bill);
  const lines = isTimed
    ? entries.map((entry) => ({
        price: chargeOf(project, entry),
        about: `${dayText(String(entry.work_date))} · ${hoursOf(entry)} · ${entry.notes}`,
      }))
    : [{ price: Number(project.rate_minor), about: String(project.title) }];
  // Adds up the charges as they stand on the lines. At a rate of 5000, entries of 90 and 30
  // minutes make 7500 + 2500 = 10000.
  const net = lines.reduce((sum, { price }) => sum + price, 0);
  // This also stops a timed bill without any entries, which `saleOfTime` lets through, and a rate
  // of zero.
  if (net === 0) refuse(422, 'NOTHING_TO_BILL', 'Choose approved time that comes to an amount above zero.');

  const isTaxable = service?.taxable === true;
  const { terms, lineTax } = billTerms(call, bill, isTaxable ? lines.map(({ price }) => price) : []);
  const billed = billSource(
    call,
    { kind: 'project', id, name: String(project.title) },
    {
      ...terms,
      id: saleId,
      customerId: String(project.customer_id),
      notes: String(project.title),
      serviceLines: lines.map(({ price, about }) => ({
        serviceId: String(project.service_id),
        qty: '1',
        unitPriceMinor: price,
        ...lineTax(isTaxable),
        description: `${service?.name ?? project.title} · ${about}`,
      })),
    },
    minorOf(call, bill.expected_net),
  );
  // Does nothing for a fee, which has no entries. Time whose earlier sale was voided still carries
  // that sale's id, which is replaced here.
  for (const entry of entries) {
    call.book.run('UPDATE server_project_time SET sale_id = ? WHERE id = ?', [billed.sale_id, entry.id ?? null]);
  }
  return { project_id: id, billing_id: billed.sale_id, time_ids: bill.time_ids, ...billed };
}

/** The sale that has just this time already, for whoever asks for it again; else the id of a new one. */
function saleOfTime(call: Call, project: SqlRow, entries: readonly SqlRow[]): string {
  const standing = standingSales(call, String(project.id));
  const billed = entries.filter(({ sale_id }) => standing.has(sale_id));
  const [first] = billed;
  if (first) {
    const together = call.book.get('SELECT COUNT(*) AS n FROM server_project_time WHERE sale_id = ?', [
      first.sale_id ?? null,
    ]);
    // It is the same bill only if the sale holds exactly these entries. Where a sale has three and
    // two of them are asked for, both are billed, but the count is 3 against 2, so it is refused.
    const isSame = billed.length === entries.length && Number(together?.n) === entries.length;
    if (isSame && entries.every(({ sale_id }) => sale_id === first.sale_id)) return String(first.sale_id);
    refuse(409, 'ALREADY_BILLED', 'Some of this time is billed already. Open the project again.');
  }
  // Comes after the check for a standing sale, so that a bill can be asked for again once the
  // project is closed.
  needOpen(project);
  if (entries.some(({ status }) => status !== 'approved')) {
    refuse(409, 'TIME_NOT_APPROVED', 'Only approved time is billed. Open the project again.');
  }
  return uuidv7();
}

function saleOfFee(call: Call, project: SqlRow, bill: Bill): string {
  const id = String(project.id);
  if (bill.time_ids.length > 0) refuse(422, 'TIME_NOT_BILLED', 'This project is billed for one fee, not by its time.');
  // Voided sales are not in this set, so the fee can be billed anew after its sale was taken back.
  const [standing] = standingSales(call, id);
  if (standing) return String(standing);
  needOpen(project);
  // One unfinished task is enough to hold the fee back; a project without tasks passes.
  const open = tasksOf(call, id).find(({ status }) => status === 'todo' || status === 'in_progress');
  if (!open) return uuidv7();
  refuse(409, 'WORK_NOT_COMPLETED', [
    'The fee is billed after completed work. Complete or cancel the task {name} first.',
    { name: String(open.title) },
  ]);
}

/** 90 minutes are 1:30. */
const hoursOf = ({ minutes }: SqlRow): string =>
  `${Math.floor(Number(minutes) / 60)}:${String(Number(minutes) % 60).padStart(2, '0')}`;
