/*
 * Starts, reads and ends projects, and counts expenses among their costs. What a project earned
 * and cost is summed from journal lines whenever it is read; no such total is stored with it. A
 * change of an existing project finds its row, checks that it is open, and then writes through or
 * together with changeProject, which needs that same row for the version it raises. Reading
 * gathers billings, tasks, time and expenses, and leaves the money totals out for roles without
 * report.view.
 */
import { insert } from '../../../packages/database/insert.ts';
import { negated } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Project } from '../../../public/modules/projects/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { permissionsOf } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { reversalOf } from '../accounts/journal.ts';
import { entriesOf } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { needListed } from '../parties.ts';
import { tell } from '../record.ts';
import { billingsOf } from '../sales/billing.ts';
import { findService } from '../services.ts';
import { chargeOf, standingSales } from './project-billing.ts';
import { changeProject, findProject, needOpen, tellProject } from './project-rows.ts';
import { tasksOf } from './work.ts';

/** Work for a customer that is billed by its time or for one fee. What it earned is read from the books. */
export interface NewProject {
  readonly title: string;
  readonly customer_id: string;
  readonly service_id: string;
  readonly billing_mode: 'time' | 'fixed';
  /**
   * In minor units, and without a currency of its own: tellProject states that of the tenant
   * beside it.
   */
  readonly rate_minor: number;
}

/**
 * Customer and service are checked before anything is written. The terms are spread into the row
 * as they are, so the names in NewProject are column names too.
 */
export function addProject(call: Call, id: string, terms: NewProject): void {
  needListed(call, terms.customer_id, 'customer');
  if (!findService(call, terms.service_id)) refuse(404, 'SERVICE_NOT_FOUND', 'There is no such service.');
  insert(call.book, 'server_projects', { id, ...terms, created_by: call.session.personId });
  recordChange(call, { entity: 'project', id, action: 'create', after: { title: terms.title } });
}

/**
 * Billings, expenses and totals are worked out for every reader, but go into the answer only with
 * the permission report.view; others get empty lists.
 */
export function readProject(call: Call, id: string) {
  const project = findProject(call, id);
  const billings = billingsOf(call, { kind: 'project', id });
  // Time whose sale is not among these is told with a billing_id of null, although its row still
  // names that sale.
  const standing = standingSales(call, id);
  const expenses = expensesOf(call, id);
  const revenue = billings.reduce((sum, sale) => sum + earnedBy(call, String(sale.id)), 0);
  // The amounts come as text, and without Number the plus sign would join them instead of adding.
  const spent = expenses.reduce((sum, { amount_minor }) => sum + Number(amount_minor), 0);
  const time = call.book.all('SELECT * FROM server_project_time WHERE project_id = ? ORDER BY work_date, rowid', [id]);
  return {
    ...tellProject(call, project),
    taxable: findService(call, String(project.service_id))?.taxable ?? false,
    tasks: tasksOf(call, id).map((task) => tell(task, 'id title status staff_id staff_name')),
    time: time.map((entry) => ({
      ...tell(entry, 'id task_id work_date minutes notes status review_reason'),
      logged_by: call.people.find({ id: String(entry.logged_by) })?.email ?? '',
      charge_minor: String(chargeOf(project, entry)),
      billing_id: standing.has(entry.sale_id) ? entry.sale_id : null,
    })),
    // Whoever only works on it needn't know what the business earns by it.
    ...(permissionsOf(call.role).includes('report.view')
      ? {
          billings: billings.map((sale) => ({ sale_id: sale.id, ...tell(sale, 'invoice_no total_minor status') })),
          expenses,
          totals: {
            revenue_minor: String(revenue),
            expense_minor: String(spent),
            margin_minor: String(revenue - spent),
          },
        }
      : { billings: [], expenses: [], totals: undefined }),
  } satisfies ReadAs<Project>;
}

/**
 * The reason is written as closure_reason and recorded with the change as well. The project is
 * read again at the end, so that the answer has the new status and version.
 */
export function endProject(
  call: Call,
  id: string,
  terms: { readonly expected_version: number; readonly status: 'closed' | 'cancelled'; readonly reason: string },
) {
  const project = findProject(call, id);
  needOpen(project, terms.expected_version);
  changeProject(call, project, terms.reason, { status: terms.status, closure_reason: terms.reason });
  return readProject(call, id);
}

/** Counts an expense that stands in the books among the costs of a project. */
export function linkExpense(call: Call, id: string, { expense_id }: { readonly expense_id: string }) {
  const project = findProject(call, id);
  needOpen(project);
  const expense = call.book.get("SELECT expense_no FROM expenses WHERE id = ? AND sync_state <> 'deleted'", [
    expense_id,
  ]);
  if (!expense) refuse(404, 'EXPENSE_NOT_FOUND', 'There is no such expense.');
  const [number, other] = [String(expense.expense_no), projectOf(call, expense_id)];
  // An expense counts for one project at most. Linking it again to the same project is refused
  // too, so its cost can't be counted twice.
  if (other) refuse(409, 'EXPENSE_LINKED', ['{number} belongs to {name} already.', { number, name: other }]);
  insert(call.book, 'server_project_expenses', { expense_id, project_id: id });
  return { ...changeProject(call, project, `+ ${number}`), expense_id };
}

function projectOf({ book }: LedgerCall, expenseId: string): string | undefined {
  const row = book.get(
    `SELECT p.title FROM server_project_expenses e JOIN server_projects p ON p.id = e.project_id WHERE e.expense_id = ?`,
    [expenseId],
  );
  return row && String(row.title);
}

/** Each with what it cost by the books, without the tax that is claimed back. One that was taken back cost nothing. */
const expensesOf = (call: LedgerCall, id: string) =>
  call.book
    .all(
      `SELECT e.id, e.expense_no, iif(e.sync_state = 'deleted', 'void', 'posted') AS status
       FROM server_project_expenses l JOIN expenses e ON e.id = l.expense_id
       WHERE l.project_id = ? ORDER BY e.expense_date, l.rowid`,
      [id],
    )
    .map(({ id: expense_id, expense_no, status }) => ({
      expense_id,
      expense_no,
      status,
      amount_minor: String(negated(resultOf(call, 'Expense', [['expense', String(expense_id)]]))),
    }));

/** What a sale brought in by the books, less what was returned or credited of it. */
function earnedBy(call: LedgerCall, saleId: string): number {
  // Returns and credits name the sale as their source. If a sale brought 50000 of income and a
  // return took back 12000, the result is 38000.
  const later = call.book.all('SELECT kind, id FROM server_documents WHERE source_id = ?', [saleId]);
  return resultOf(call, 'Income', [
    ['sale', saleId],
    ...later.map((row) => [String(row.kind), String(row.id)] as const),
  ]);
}

/** Credits less debits that these documents and their reversals brought on accounts of a type. */
function resultOf(
  call: LedgerCall,
  type: 'Income' | 'Expense',
  documents: readonly (readonly [kind: string, id: string])[],
): number {
  // A reversal is added beside its entry, so that the two cancel out: an expense of 9000 gives
  // -9000, and its reversal 9000, together 0. Where there is no reversal, flat() drops the empty
  // list.
  const entries = documents
    .flatMap(([kind, id]) => entriesOf(call, kind, id))
    .flatMap((entry) => [entry, reversalOf(call, entry) ?? []].flat());
  // The ids go in as one JSON text, however many there are. IN only asks whether a line's entry is
  // among them, so an id that occurs twice doesn't double its lines.
  const row: SqlRow | undefined = call.book.get(
    `SELECT SUM(l.credit_minor - l.debit_minor) AS result FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.journal_entry_id IN (SELECT value FROM json_each(?)) AND a.type = ?`,
    [JSON.stringify(entries), type],
  );
  // SUM gives null where no line matches, and that counts as 0.
  return Number(row?.result ?? 0);
}
