import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { type Job, readJobs } from './jobs/job-row.ts';
import { JOB_STATES, statusBadge } from './jobs/job-status.ts';
import { newJob } from './jobs/new-job.ts';
import { openJob } from './jobs/open-job.ts';

/** Work that is done for customers: saved as a draft, completed, and then invoiced. */
export const jobsPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  const head = pageHead({
    title: 'Service jobs',
    about: 'Save work, complete it, then separately review its invoice. Services do not move stock.',
    buttons:
      actionButton('new', 'New service job', {
        icon: 'plus',
        isMain: true,
        isOff: !may('job.create', 'service.view', 'customer.view'),
      }) + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
  });
  const toolbar = filterBar(filterChoice('status', 'Job status', [['', 'All statuses'], ...JOB_STATES]));
  root.innerHTML = html`${safeHtml(head)}<div data-offline></div>${safeHtml(toolbar)}<section data-list></section>`;

  /** Where each page begins, as the server said with the one before. */
  const cursors = [''];
  const jobs: Register = openRegister<Listed<Job>>(page, part(root, '[data-list]'), {
    async read(number) {
      const { status = '' } = filters();
      const cursor = cursors[number - 1];
      const asked = `/jobs?limit=20${status && `&status=${status}`}${cursor && `&cursor=${encodeURIComponent(cursor)}`}`;
      const { rows, next } = readJobs(await page.get(asked));
      cursors.splice(number, cursors.length, ...(next === undefined ? [] : [next]));
      return { rows, hasMore: next !== undefined };
    },
    draw: cards.draw,
    empty: () => ({ icon: 'check', title: 'No jobs on this page.' }),
    failure: unavailable('check', 'Jobs are unavailable.'),
    actions: { open: ({ id }) => openJob(page, id, may, jobs.reload) },
  });
  const filters = watchFilters(part(root, 'form'), jobs.load);
  serveActions(page, root, { new: () => newJob(page, jobs.reload), refresh: jobs.reload });
  showOfflineChanges(page, { 'service job': 'new', 'service job status': null }, jobs.reload);
  await jobs.load();
});

const cards = recordCards<Job>(({ title, job_no, customer_name, status, currency, total }) => ({
  title,
  lines: [[job_no, customer_name, statusBadge(status)], [fmt.money(total, currency)]],
  buttons: rowAction('open', 'Open job', { hint: ['Open job: {name}', { name: title }] }),
}));
