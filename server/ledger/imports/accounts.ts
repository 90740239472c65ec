/*
 * Takes a list of accounts into the book row by row, matching each by its trimmed code within the
 * tenant. A code that is free, or held by a deleted account, opens a new account; otherwise the
 * types must agree. A nonzero opening balance is stated after that, since it needs the account's
 * id.
 */
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { day, optional, record } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { accountTerms, openAccount } from '../accounts/accounts.ts';
import { stateOpening } from '../accounts/openings.ts';
import { postedOpenings } from '../accounts/posted-openings.ts';
import { editMaster } from '../masters.ts';
import { rowImport } from './row-import.ts';

const opened = record({
  /** Today, where the list doesn't say of which day the balance is. */
  opening_balance_date: optional(day),
});

export const importAccounts = rowImport(
  (row) => ({ ...accountTerms(row), ...opened(row) }),
  (call) => {
    // Read ahead of the rows, which then share it whenever they state a balance.
    const openings = postedOpenings(call);

    return ({ opening_balance_minor: opening = 0, opening_balance_date: date, type, ...terms }) => {
      const [code, name] = [terms.code.trim(), terms.name.trim()];
      const held = call.book.get('SELECT * FROM accounts WHERE tenant_id = ? AND code = ?', [call.tenant.id, code]);
      const isThere = held !== undefined && held.sync_state !== 'deleted';
      if (isThere && held.type !== type) {
        refuse(409, 'ACCOUNT_CODE_TAKEN', [
          '{code} is {name}, of the type {type}.',
          { code, name: String(held.name), type: [String(held.type)] },
        ]);
      }
      // For a held account, only a non-blank sub-classification goes to `editMaster`, so a
      // different name in the row doesn't rename it. With that blank and a balance of 0, the row
      // ends as 'skipped'.
      const sub = terms.sub_classification?.trim();
      const id = isThere ? String(held.id) : openAccount(call, uuidv7(), { code, name, type, sub }).id;
      const isMoved = isThere && Boolean(sub) && editMaster(call, 'account', id, { sub_classification: sub ?? null });
      const isOpened = opening !== 0 && stateOpening(call, { id, code, name, type }, opening, { openings, date });
      if (!isThere) return 'created';
      return isOpened || isMoved ? 'updated' : 'skipped';
    };
  },
);
