/*
 * Lists, opens and edits the accounts that hold a business's money, and shows their registers.
 * Routes that work on one account look it up with findBankAccount, and tellBank turns what they
 * find into the answer that the browser reads. Those that write look the account up once more at
 * the end, so the answer shows what is stored and not what was sent. A new one is linked to an
 * account of the chart, which is opened first unless the request names one.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { BankAccount as ReadBank } from '../../public/services/bank-account-contract.ts';
import { notAllowed, seesBooks } from '../business/roles.ts';
import { day, digits, id, Misfit, onOff, optional, record, text } from '../http/read.ts';
import { currency } from '../http/read-place.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post, put } from '../http/route.ts';
import { liveAccount, openAccount } from '../ledger/accounts/accounts.ts';
import { MONEY_GROUP } from '../ledger/accounts/cash-and-bank.ts';
import { postAccountOpening } from '../ledger/accounts/openings.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { editMaster } from '../ledger/masters.ts';
import {
  type BankAccount,
  bankAccounts,
  bankParent,
  findBankAccount,
  linkBankAccount,
  mainFirst,
  moneyAccounts,
  readRegister,
  setMainBankAccount,
} from '../ledger/money/bank-accounts.ts';

/** The cash registers and bank accounts, each with an account of the chart behind it. */

const details = { name: text(120, { min: 1 }), institution: optional(text(200)), is_main: optional(onOff) };

const newAccount = record({
  ...details,
  /** An account of the chart that gets a name; without it a new one is opened. */
  account_id: optional(id),
  code: optional((value) => {
    // The pattern is tested after trimming: "1010 " is kept as "1010", while "10 10" is refused
    // for its inner space. A code of blanks fails too, because the pattern needs at least one
    // character.
    const code = text(20, { min: 1 })(value).trim();
    if (!/^[A-Za-z0-9.-]+$/.test(code)) throw new Misfit('must be letters, digits, points and hyphens');
    return code;
  }),
  currency: optional(currency),
  opening_balance: optional(amount),
  opening_balance_date: optional(day),
});

export default defineRoutes(
  get('/bank-accounts', (call) => bankAccounts(call).map(tellBank)),

  get(
    '/bank-accounts/:id/register',
    { query: record({ limit: optional(digits({ min: 1 })), from: optional(day), to: optional(day) }) },
    (call) => {
      const account = findBankAccount(call, call.params.id);
      // Roles that don't see the books may read the register of a cash account, but of no other.
      // The flag goes to readRegister after the spread query, so nothing in the query can replace
      // it.
      const forCounter = !seesBooks(call.role);
      if (forCounter && account.method !== 'cash') refuse(403, 'FORBIDDEN', notAllowed(call.role));
      const { opening_balance, closing_balance, rows } = readRegister(call, account, { ...call.query, forCounter });
      return { ba: { ...tellBank(account), opening_balance }, closing_balance, rows };
    },
  ),

  post('/bank-accounts', { body: newAccount }, (call) => {
    const { account_id, code, institution = '', is_main, opening_balance = '0' } = call.body;
    const { opening_balance_date = call.today } = call.body;
    // The date is confirmed before anything is written. This happens for a linked account as well,
    // although only a newly opened one gets an opening posted.
    confirmDate(call, opening_balance_date);
    const name = call.body.name.trim();
    let accountId = account_id;
    // Only this branch uses the code, the currency and the opening balance. A request with
    // account_id goes straight on to the linking.
    if (!accountId) {
      if (!code) refuse(422, 'INVALID_FIELD', 'Enter a code for the new account.', { field: 'code' });
      const opened = openAccount(call, uuidv7(), {
        code,
        name,
        type: 'Asset',
        sub: MONEY_GROUP,
        parentId: bankParent(call),
        currency: call.body.currency,
      });
      // An account that has the code already isn't taken over: whoever wants it must name it by
      // account_id.
      if (!opened.isNew)
        refuse(409, 'ACCOUNT_CODE_TAKEN', ['There is an account with the code {code} already.', { code }]);
      accountId = opened.id;
      const opening = priceOf(call, opening_balance);
      // The currency is read from the opened account, since the request may leave it out. An
      // opening of 0, which is also the default, passes in any currency.
      if (opening !== 0 && liveAccount(call, accountId).currency !== call.tenant.currency) {
        refuse(422, 'FX_JOURNAL_REQUIRED', 'Write 0 here. Nothing can be posted to an account in another currency.');
      }
      postAccountOpening(call, { id: accountId, code, type: 'Asset', name }, opening, opening_balance_date);
    }
    const bankId = linkBankAccount(call, accountId, { name, institution });
    // Needs the id that linking has just given. Without is_main, or with a false one, the present
    // main account stays.
    if (is_main) setMainBankAccount(call, bankId);
    return tellBank(findBankAccount(call, bankId));
  }),

  put('/bank-accounts/:id', { body: record(details) }, (call) => {
    const { bank } = findBankAccount(call, call.params.id);
    const { name, institution = '', is_main } = call.body;
    // This replaces both fields: if institution is left out, an empty one is written, so a page
    // that changes just the name has to send the institution again.
    editMaster(call, 'bank_account', bank.id, { name: name.trim(), institution });
    // There is always a main one: it changes only by choosing another.
    if (is_main) setMainBankAccount(call, bank.id);
    return tellBank(findBankAccount(call, bank.id));
  }),

  post('/bank-accounts/:id/set-main', (call) => {
    const { bank } = findBankAccount(call, call.params.id);
    setMainBankAccount(call, bank.id);
    return tellBank(findBankAccount(call, bank.id));
  }),

  /** What can be paid from or into, by the accounts that documents post to. The main one comes first. */
  get('/payment-sources', (call) =>
    mainFirst(moneyAccounts(call)).map(({ bank, ...source }) => ({ ...source, name: bank?.name ?? source.name })),
  ),
);

/**
 * The spread gives the bank account's own fields, and the keys after it win over equal ones. The
 * id and name in the argument are those of the chart's account, so they go out as account_id and
 * account_name and don't hide the bank's.
 */
const tellBank = ({ id, code, name, currency, method, bank }: BankAccount): ReadAs<ReadBank> => ({
  ...bank,
  bank_name: bank.institution,
  account_id: id,
  account_code: code,
  account_name: name,
  currency,
  type: method,
});
