/*
 * Turns the rows of a list into categories, accounting dimensions, services, bank accounts and
 * employees. For each kind, `rowImport` puts a reader before a function that looks the record up
 * by code, number or name and then creates it, edits it or leaves it. The lookup runs anew for
 * each row, so that a later row can meet what an earlier one wrote. The word returned does more
 * than count: `takeRow` checks the keys for editing only after 'updated', so a row that changed a
 * record must not answer 'skipped'.
 */
import { insert } from '../../../packages/database/insert.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { day, emptyOr, flag, oneOf, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { accountByCode } from '../accounts/journal.ts';
import { addEmployee } from '../employees.ts';
import { createMaster, editMaster, stated } from '../masters.ts';
import { linkBankAccount, moneyAccounts } from '../money/bank-accounts.ts';
import { minor } from '../read-amounts.ts';
import { addService, changeService } from '../services.ts';
import { rowImport } from './row-import.ts';

const name = text(200, { min: 1 });

export const importCategories = rowImport(record({ name: text(120, { min: 1 }) }), (call) => (row) => {
  const wanted = row.name.trim();
  // NOCASE folds ASCII letters only: "Tools" finds "TOOLS", but "Café" doesn't find "CAFÉ".
  const known = call.book.get(
    "SELECT 1 FROM categories WHERE tenant_id = ? AND name = ? COLLATE NOCASE AND sync_state <> 'deleted'",
    [call.tenant.id, wanted],
  );
  if (known) return 'skipped';
  createMaster(call, 'category', uuidv7(), { name: wanted });
  return 'created';
});

const dimension = record({
  type: oneOf('department', 'project', 'cost_center', 'location'),
  code: text(40, { min: 1 }),
  name,
});

export const importDimensions = rowImport(dimension, (call) => (row) => {
  const { book, tenant } = call;
  const terms = { dimension_type: row.type, code: row.code.trim(), name: row.name.trim() };
  const known = book.get(
    'SELECT id, name FROM accounting_dimensions WHERE tenant_id = ? AND dimension_type = ? AND code = ?',
    [tenant.id, terms.dimension_type, terms.code],
  );
  // The comparison is exact, so a name that differs only in case is an update. With no known row
  // the left side is undefined and the row goes on to be created.
  if (known?.name === terms.name) return 'skipped';
  // A known dimension keeps its id, and its type and code are what found it, so the name is all
  // that can change.
  const id = String(known?.id ?? uuidv7());
  if (known) book.run('UPDATE accounting_dimensions SET name = ? WHERE id = ?', [terms.name, id]);
  else insert(book, 'accounting_dimensions', { id, tenant_id: tenant.id, ...terms });
  const action = known ? 'update' : 'create';
  recordChange(call, { entity: 'dimension', id, action, reference: terms.code, after: terms });
  return known ? 'updated' : 'created';
});

const service = record({
  name,
  code: emptyOr(text(40)),
  pricing_model: optional(oneOf('fixed', 'hourly', 'quote')),
  price_minor: optional(minor),
  hourly_rate_minor: optional(minor),
  duration_minutes: optional(whole({ min: 1, max: 10_080 })),
  taxable: optional(flag),
});

export const importServices = rowImport(service, (call) => (row) => {
  const { price_minor: price = 0, hourly_rate_minor: rate = 0, pricing_model, duration_minutes, taxable = true } = row;
  if (price < 0 || rate < 0) refuse(422, 'INVALID_AMOUNT', 'Enter prices of zero or more.');
  // `||` makes a blank code null. An empty text would get past `code ?? wanted` below and be
  // sought as a name.
  const [code, wanted] = [row.code?.trim() || null, row.name.trim()];
  // A row with a code is sought by that code alone: "C1, Haircut" becomes a new service even if a
  // "Haircut" without a code is there. Names may repeat, so the order by id makes the choice the
  // same each time. Only fixed text goes into the SQL; the value is bound.
  const known = call.book.get(
    `SELECT id, version FROM server_services WHERE ${code ? 'code = ?' : 'name = ? COLLATE NOCASE'} ORDER BY id LIMIT 1`,
    [code ?? wanted],
  );
  if (!known) {
    addService(call, uuidv7(), {
      code,
      name: wanted,
      description: null,
      pricing_model: pricing_model ?? 'fixed',
      price_minor: price,
      hourly_rate_minor: rate,
      duration_minutes: duration_minutes ?? null,
      revenue_account_id: null,
      expense_account_id: null,
      taxable: taxable ? 1 : 0,
    });
    return 'created';
  }
  // A list writes no price as zero, and none takes away the one that is there.
  const after = changeService(call, String(known.id), {
    name: wanted,
    taxable: taxable ? 1 : 0,
    ...(pricing_model && { pricing_model }),
    ...(price > 0 && { price_minor: price }),
    ...(rate > 0 && { hourly_rate_minor: rate }),
    ...(duration_minutes && { duration_minutes }),
  });
  // `known` was read before the change, so equal versions mean that nothing was written: 3 and 3
  // is 'skipped', 3 and 4 is 'updated'.
  return after?.version === Number(known.version) ? 'skipped' : 'updated';
});

const bankAccount = record({
  account_code: text(20, { min: 1 }),
  name: emptyOr(text(120)),
  institution: emptyOr(text(200)),
});

export const importBankAccounts = rowImport(bankAccount, (call) => (row) => {
  const accountId = accountByCode(call, row.account_code.trim());
  const [called, institution] = [row.name?.trim(), row.institution?.trim()];
  // Undefined both for an account that isn't among the money accounts and for one that has no bank
  // linked yet; either way the row goes on to link one.
  const bank = moneyAccounts(call).find(({ id }) => id === accountId)?.bank;
  if (bank) {
    const terms = stated({ name: called || undefined, institution: institution || undefined });
    return editMaster(call, 'bank_account', bank.id, terms) ? 'updated' : 'skipped';
  }
  const accountName = String(liveAccount(call, accountId).name);
  // A blank name falls back to the account's own, which takes `||`, since trimming can leave an
  // empty text that `??` would keep.
  linkBankAccount(call, accountId, { name: called || accountName, institution: institution ?? '' });
  return 'created';
});

const employee = record({
  name,
  employee_no: text(40, { min: 1 }),
  phone: emptyOr(text(40)),
  position: emptyOr(text(120)),
  hire_date: emptyOr(day),
});

export const importEmployees = rowImport(employee, (call) => (row) => {
  const employeeNo = row.employee_no.trim();
  const [phone, position] = [row.phone?.trim() || undefined, row.position?.trim() || undefined];
  const known = call.book.get('SELECT id FROM employees WHERE tenant_id = ? AND employee_no = ?', [
    call.tenant.id,
    employeeNo,
  ]);
  if (known) {
    // A blank cell is passed as undefined, not as an empty value. A missing hire date therefore
    // doesn't become today here, as it does for a new employee.
    const terms = stated({ name: row.name.trim(), phone, job_title: position, hire_date: row.hire_date ?? undefined });
    return editMaster(call, 'employee', String(known.id), terms) ? 'updated' : 'skipped';
  }
  const id = uuidv7();
  addEmployee(call, id, { employeeNo, name: row.name, jobTitle: position, hireDate: row.hire_date ?? call.today });
  // `addEmployee` is given no telephone number, so it follows as an edit. `takeRow` holds both in
  // one transaction: if this edit is refused, the employee isn't kept either.
  if (phone) editMaster(call, 'employee', id, { phone });
  return 'created';
});
