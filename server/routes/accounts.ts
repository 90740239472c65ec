/*
 * Lists, opens, changes and removes the accounts of a business. The rules about groups, parents,
 * use and postings live in the ledger's functions, which the routes call before they write; a
 * refusal there ends the request. Changes go on to the audit trail through `audit`, and accounts
 * are answered in the one shape that `tellAccount` gives, read back from the book after a write.
 */
import { DEFAULT_CHART } from '../../packages/accounting-core/chart.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, emptyOr, id, oneOf, onOff, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, del, get, post, put } from '../http/route.ts';
import { hasUseForType } from '../ledger/accounts/account-uses.ts';
import {
  ACCOUNT_TYPES,
  checkParent,
  hasAccountsBelow,
  hasPostings,
  isInClosedBooks,
  isSystemAccount,
  liveAccount,
  moveAccount,
  needOwnGroup,
  needUnused,
  openAccount,
  removeAccount,
} from '../ledger/accounts/accounts.ts';
import { postAccountOpening } from '../ledger/accounts/openings.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { editMaster } from '../ledger/masters.ts';
import { moneyAccounts } from '../ledger/money/bank-accounts.ts';
import { taxAccounts } from '../ledger/tax/tax-accounts.ts';

/** The chart of accounts. */

const head = {
  code: text(20, { min: 1 }),
  name: text(200, { min: 1 }),
  type: oneOf(...ACCOUNT_TYPES),
  parent_id: optional(id),
  sub_classification: emptyOr(text(60)),
};

export default defineRoutes(
  get('/accounts', (call) => {
    const taxes = taxAccounts(call);
    // Both sets are made once before the list is read, so that each account needs only a lookup
    // and no query of its own.
    const usual = new Set(moneyAccounts(call).flatMap(({ id, is_usual }) => (is_usual ? [id] : [])));
    return call.book
      .all("SELECT * FROM accounts WHERE tenant_id = ? AND sync_state <> 'deleted' ORDER BY code", [call.tenant.id])
      .map((account) => ({
        ...tellAccount(account),
        is_tax: taxes.has(account.id),
        is_usual: usual.has(String(account.id)),
      }));
  }),

  get('/accounts/:id', (call) => {
    const account = liveAccount(call, call.params.id);
    // Decides what a page may offer. An account with no postings but with another below it may get
    // a new code, yet neither a new type nor be deleted; a single posting rules out all three.
    const isFree = !isSystemAccount(account) && !hasPostings(call, call.params.id);
    const isAlone = !hasAccountsBelow(call, call.params.id);
    return {
      ...tellAccount(account),
      can_edit_code: isFree,
      can_edit_type: isFree && isAlone && !hasUseForType(call, account),
      can_delete: isFree && isAlone,
      in_closed_books: isInClosedBooks(call, call.params.id),
    };
  }),

  post(
    '/accounts',
    { body: record({ ...head, opening_balance: optional(amount), opening_balance_date: optional(day) }) },
    (call) => {
      // Without an opening balance, zero as of today is assumed, so the steps below need no case
      // of their own for it.
      const { code, name, type, parent_id, opening_balance = '0', opening_balance_date = call.today } = call.body;
      const sub = call.body.sub_classification;
      needOwnGroup(type, sub);
      // Group and date are checked before the account is opened, so a refusal leaves nothing
      // behind.
      confirmDate(call, opening_balance_date);
      const opened = openAccount(call, uuidv7(), {
        code: code.trim(),
        name: name.trim(),
        type,
        sub,
        parentId: parent_id,
      });
      // A code that is taken doesn't throw in `openAccount`; it comes back as not new and must be
      // refused here. Otherwise the opening balance would be posted to the account that had the
      // code before.
      if (!opened.isNew)
        refuse(409, 'ACCOUNT_CODE_TAKEN', ['There is an account with the code {code} already.', { code: code.trim() }]);
      postAccountOpening(
        call,
        { id: opened.id, code, type, name },
        minorOf(call, opening_balance),
        opening_balance_date,
      );
      audit(call, opened.id, 'create', undefined, { code, name, type });
      return tellAccount(liveAccount(call, opened.id));
    },
  ),

  put('/accounts/:id', { body: record({ ...head, active: optional(onOff) }) }, (call) => {
    // A put replaces the whole head: without `parent_id` the account loses its parent, and without
    // `active` it counts as active.
    const { code, name, type, parent_id = null, active = true } = call.body;
    const before = liveAccount(call, call.params.id);
    // A classification that was left out is undefined here, which also differs from a stored null,
    // so `needOwnGroup` is asked in that case too.
    const isRegrouped = call.body.sub_classification !== before.sub_classification || type !== before.type;
    if (isRegrouped) needOwnGroup(type, call.body.sub_classification);
    moveAccount(call, before, { code: code.trim(), type });
    // Asked only when an active account is switched off. Saving one that is off already passes
    // without this check.
    if (!active && before.active === 1) needUnused(call, before);
    if (parent_id) checkParent(call, parent_id, type, call.params.id);
    // Older pages don't send it.
    const { sub_classification = before.sub_classification as string | null } = call.body;
    // Written as the book holds them, with 1 or 0 for `active`: the comparison below is strict,
    // and `true` would differ from a stored 1 every time.
    const fields = {
      code: code.trim(),
      name: name.trim(),
      type,
      parent_id,
      active: active ? 1 : 0,
      sub_classification,
    };
    // Only fields that differ are written. If the name "Cash" comes back as " Cash ", trimming
    // makes it equal, and with nothing else changed neither the book nor the trail gets an entry.
    const changed = Object.entries(fields).filter(([field, value]) => before[field] !== value);
    if (changed.length > 0) {
      editMaster(call, 'account', call.params.id, Object.fromEntries(changed));
      // The old values of just the changed fields, so that the trail shows each one before and
      // after.
      const held = Object.fromEntries(changed.map(([field]) => [field, before[field] as string | number | null]));
      audit(call, call.params.id, 'update', held, Object.fromEntries(changed));
    }
    return tellAccount(liveAccount(call, call.params.id));
  }),

  del('/accounts/:id', (call) => {
    // Read before the removal, because the trail still has to name the account afterwards.
    const { code, name } = liveAccount(call, call.params.id);
    removeAccount(call, call.params.id);
    audit(call, call.params.id, 'erase', { code: String(code), name: String(name) });
    return { id: call.params.id, deleted: true };
  }),
);

/**
 * Roles belong to the codes of the default chart. An account whose code is not in it is told with
 * the role null.
 */
const ROLES = new Map(DEFAULT_CHART.map(({ code, role }) => [code, role]));

/** Some values have two names, because the screens differ in what they read. */
const tellAccount = (account: SqlRow) => ({
  id: account.id,
  code: account.code,
  name: account.name,
  type: account.type,
  currency: account.currency,
  sub_classification: account.sub_classification ?? null,
  parent_id: account.parent_id,
  active: account.active === 1,
  is_control: account.is_control === 1,
  isControl: account.is_control === 1,
  system: isSystemAccount(account),
  role: ROLES.get(String(account.code)) ?? null,
});

/**
 * Taken from `recordChange` itself, so that the two can't drift apart.
 */
type Fields = Parameters<typeof recordChange>[1]['before'];

/**
 * Leaves out the side that doesn't exist instead of passing it as undefined: a creation has only
 * `after`, and an erasure only `before`.
 */
function audit(call: Call, id: string, action: 'create' | 'update' | 'erase', before: Fields, after?: Fields): void {
  recordChange(call, { entity: 'account', id, action, ...(before && { before }), ...(after && { after }) });
}
