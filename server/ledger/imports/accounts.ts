import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { oneOf, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { ACCOUNT_TYPES, openAccount } from '../accounts.ts';
import { needParty } from '../control-parties.ts';
import { postJournalEntry } from '../journal.ts';
import { postedOpenings } from '../posted-openings.ts';
import { minor } from '../read-amounts.ts';
import { rowImport } from './row-import.ts';

const account = record({
  code: text(20, { min: 1 }),
  name: text(200, { min: 1 }),
  type: oneOf(...ACCOUNT_TYPES),
  /** On the side on which the type grows. */
  opening_balance_minor: optional(minor),
});

const OPENING_EQUITY = '3900';
const STOCK = '1200';

export const importAccounts = rowImport(account, (call) => {
  const openings = postedOpenings(call);

  return ({ opening_balance_minor: opening = 0, type, ...terms }) => {
    const [code, name] = [terms.code.trim(), terms.name.trim()];
    const held = call.book.get('SELECT * FROM accounts WHERE tenant_id = ? AND code = ?', [call.tenant.id, code]);
    const isThere = held !== undefined && held.sync_state !== 'deleted';
    if (isThere && held.type !== type) {
      refuse(409, 'ACCOUNT_CODE_TAKEN', `${code} is ${held.name}, of the type ${held.type}.`);
    }
    const id = isThere ? String(held.id) : openAccount(call, uuidv7(), { code, name, type }).id;
    const debit = type === 'Asset' || type === 'Expense' ? opening : -opening;
    if (opening === 0 || openings.get(id) === debit) return isThere ? 'skipped' : 'created';

    if (code === STOCK) refuse(422, 'STOCK_VALUE', 'The value of the stock comes with the opening stock of the items.');
    if (type === 'Income' || type === 'Expense' || code === OPENING_EQUITY) {
      refuse(422, 'OPENING_TYPE', `${name} has no opening balance: only what a business owns and owes has one.`);
    }
    if (openings.get(id)) {
      const sentence = 'is posted with another amount. Correct it with a journal entry.';
      refuse(409, 'OPENING_POSTED', `The opening balance of ${name} ${sentence}`);
    }
    needParty(call, id, undefined);
    const [own, other] = [{ account: id }, { account: OPENING_EQUITY }];
    const [debited, credited] = debit > 0 ? [own, other] : [other, own];
    postJournalEntry(call, {
      date: call.today,
      reference: 'Opening balance',
      memo: `Opening balance of ${name}`,
      source: { type: 'opening_balance', id },
      lines: [
        { ...debited, debit: Math.abs(debit) },
        { ...credited, credit: Math.abs(debit) },
      ],
    });
    return isThere ? 'updated' : 'created';
  };
});
