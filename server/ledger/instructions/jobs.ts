/*
 * Prepares new service jobs and the invoices of completed ones, and finds the job that is to
 * change its status. A new job needs a customer and complete service lines; an invoice starts from
 * a job that was found and then read in full. Both job searches share findJob and differ in the
 * statuses they allow. The invoice carries the job's revision along, in the draft and in the
 * posting.
 */
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { mayRead } from '../../business/access.ts';
import { minorOf } from '../amounts.ts';
import { listJobs, readJob } from '../jobs/jobs.ts';
import { SERVICES } from '../services.ts';
import { showPage } from './assets.ts';
import type { Named } from './names.ts';
import { numberOf } from './payments.ts';
import type { Kind, Preparation, Preparer } from './preparation.ts';
import { findParty } from './records.ts';
import { namedOrLatest } from './reversals.ts';

/** Work for customers: what is to be done, and its invoice. */
export const JOBS = {
  'service.jobcreate': {
    request: () => ['POST', '/jobs'],
    prepare(preparation) {
      const { call, command } = preparation;
      if (!command.service) return showPage(preparation, { label: 'Service jobs', route: '/jobs' });
      const customer = findParty(preparation, 'customer');
      // Without the right to read services the list is empty, so their names and prices don't
      // reach this caller.
      const rows = mayRead(call, '/services') ? SERVICES.rows(call).map(serviceRow) : [];
      if (command.lines.length === 0) return preparation.need('Say which service.');
      const lines = command.lines.flatMap(({ item_name: said, quantity: count, unit_price: price }, at) => {
        const service = preparation.find({ key: `line:${at}`, kind: 'Service', said, rows });
        // A service named without a quantity counts once.
        const quantity = preparation.quantity(count ?? '1');
        // A list price of zero counts as no price, so the person is asked instead of getting a
        // free line. A price that was said goes before the list price.
        const usual = service && minorOf(call, service.price) > 0 ? service.price : null;
        const unit_price = preparation.amount(price ?? usual, 'Say the price of each service.');
        if (!service || !quantity || !unit_price) return [];
        return [{ service_id: service.id, service_name: service.name, quantity, unit_price, taxable: service.taxable }];
      });
      // Lines that lack a service, quantity or price were dropped above. A shorter list therefore
      // means an open question, and no draft is made.
      if (!customer || lines.length < command.lines.length) return undefined;
      const names = lines.map(({ service_name }) => service_name).join(', ');
      // Without a title of its own the job is called after its services, such as "Cleaning,
      // Repair", cut to 200 characters.
      const title = (command.service?.title ?? names).slice(0, 200);
      const who = { customer_id: customer.id, customer_name: customer.name };
      return { draft: { action: 'jobcreate', currency: call.tenant.currency, title, ...who, lines } };
    },
  },

  'service.jobinvoice': {
    request: () => ['POST', '/jobs/-/invoice'],
    prepare(preparation) {
      const { call, date } = preparation;
      const id = findJob(preparation, 'Completed job', ['completed']);
      if (!id) return undefined;
      // The dates are compared directly, and today itself is allowed.
      if (date > call.today) return preparation.need('An invoice is dated today at the latest.');
      // The search yields just an id, so the job is read again for its total and its revision.
      const { revision, job_no, title, customer_name, total } = readJob(call, id, date);
      return {
        draft: {
          action: 'jobinvoice',
          currency: call.tenant.currency,
          source_id: id,
          source_label: job_no,
          expected_revision: revision,
          title,
          customer_name: customer_name ?? '',
          total,
          date,
        },
        posting: {
          path: '/jobs/:id/invoice',
          params: { id },
          body: { invoice_date: date, expected_revision: revision },
        },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

type Service = ReturnType<typeof SERVICES.rows>[number];

/**
 * Gives a service the shape that the search expects. Its price is the hourly rate if it is charged
 * by the hour, and the fixed price otherwise.
 */
const serviceRow = ({ id, name, code, pricing_model: model, price, hourly_rate, taxable }: Service) => ({
  id,
  name,
  secondary: code === null ? null : String(code),
  codes: [code],
  taxable,
  price: model === 'hourly' ? hourly_rate : price,
});

type Status = 'draft' | 'scheduled' | 'in_progress' | 'completed';

/** The job that is to become something else. */
export function findOpenJob(preparation: Preparation): string | undefined {
  // The order counts: jobs are listed status by status, so those in progress come first.
  const all: readonly Status[] = ['in_progress', 'scheduled', 'draft', 'completed'];
  // Without a status the job is to be completed, which leaves out the completed ones. A job
  // already in the wanted status has nothing to change.
  const wanted = preparation.command.service?.status ?? 'completed';
  return findJob(
    preparation,
    'Job',
    all.filter((status) => status !== wanted),
  );
}

/** Finds a job by its number, or by its customer. */
function findJob(preparation: Preparation, kind: Kind, statuses: readonly Status[]): string | undefined {
  const { call, command } = preparation;
  const { reference, party_name } = command;
  // A reference goes before the customer's name, because it points to one job while a customer may
  // have several.
  const said = reference ? numberOf(reference) : party_name;
  // Runs one query for each allowed status and joins the results in that order. The rows are named
  // after the customer, and the title and both forms of the job number serve as codes, so any of
  // these can match what was said.
  const rows = namedOrLatest(said, (asked) =>
    statuses.flatMap((status) => listJobs(call, { ...asked, status }).items),
  ).map(
    ({ id, title, job_no, customer_name, total }): Named => ({
      id,
      name: String(customer_name),
      codes: [title, job_no, numberOf(job_no)],
      secondary: [job_no, title, total].join(' · '),
    }),
  );
  return preparation.find({ key: 'job', kind, said, rows })?.id;
}
