import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { addCustomerOf, newCustomer } from '../ledger/new-customer.ts';
import { projectsMigration } from '../ledger/projects/migration.ts';
import { billProject } from '../ledger/projects/project-billing.ts';
import { PROJECTS } from '../ledger/projects/project-rows.ts';
import { addProject, endProject, linkExpense, readProject } from '../ledger/projects/projects.ts';
import { addTask, logTime, reviewTime, setTaskStatus } from '../ledger/projects/work.ts';
import { BILL } from '../ledger/sales/billing.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Work for customers that is billed by its time or for one fee, with its tasks and costs. */

export const migrations = [projectsMigration];

const expected_version = whole({ min: 1 });
const title = text(200, { min: 1 });
const reason = text(1000, { min: 1 });

const project = record({
  id: optional(id),
  title,
  customer_id: id,
  new_customer: newCustomer,
  service_id: id,
  billing_mode: oneOf('time', 'fixed'),
  rate: amount,
});

const task = record({ expected_version, title, staff_id: optional(id), assigned_member_id: optional(id) });

const time = record({
  expected_version,
  task_id: id,
  work_date: day,
  minutes: whole({ min: 1, max: 1440 }),
  notes: reason,
});

export default defineRoutes(
  get('/projects', { query: PROJECTS.query }, (call) => PROJECTS.list(call, call.query)),
  get('/projects/:id', (call) => readProject(call, call.params.id)),
  post('/projects', { body: project }, (call) => {
    const { id: projectId = uuidv7(), rate, new_customer, ...terms } = call.body;
    if (!askedBefore(call, projectId, call.body)) {
      addCustomerOf(call, { ...terms, new_customer });
      addProject(call, projectId, { ...terms, rate_minor: priceOf(call, rate) });
    }
    return readProject(call, projectId);
  }),
  post(
    '/projects/:id/status',
    { body: record({ expected_version, status: oneOf('closed', 'cancelled'), reason }) },
    (call) => endProject(call, call.params.id, call.body),
  ),

  post('/projects/:id/tasks', { body: task }, (call) => addTask(call, call.params.id, call.body)),
  post(
    '/projects/:id/tasks/:task/status',
    { body: record({ expected_version, status: oneOf('in_progress', 'done', 'cancelled') }) },
    (call) => setTaskStatus(call, call.params.id, call.params.task, call.body),
  ),
  post('/projects/:id/time', { body: time }, (call) => logTime(call, call.params.id, call.body)),
  post(
    '/projects/:id/time/:time/review',
    { body: record({ expected_version, status: oneOf('approved', 'rejected'), reason }) },
    (call) => reviewTime(call, call.params.id, call.params.time, call.body),
  ),
  post('/projects/:id/expenses', { body: record({ expected_version, expense_id: id }) }, (call) =>
    linkExpense(call, call.params.id, call.body),
  ),
  post(
    '/projects/:id/bill',
    { body: record({ expected_version, time_ids: list(id, { max: 500 }), ...BILL }) },
    (call) => billProject(call, call.params.id, call.body),
  ),
);
