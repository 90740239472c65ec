import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { CONTACTS, ofContacts } from '../../../packages/shared/contact-fields.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { answerIn, keptAnswer } from '../../http/submissions.ts';
import { moneyText } from '../amounts.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import { editMaster } from '../masters.ts';
import { needNoDeposit, partyBalances } from '../parties.ts';
import { OF_RECORD } from '../sync/told.ts';

/**
 * Takes somebody's contact details out of the book, once nothing is owed either way. Names and tax numbers stay, as they stand on
 * what was issued.
 */
export function eraseContact(call: Call, party: SqlRow): void {
  const id = String(party.id);
  const name = String(party.display_name);
  const balance = partyBalances(call, party.party_type === 'customer' ? 'customer' : 'supplier', id).get(id) ?? 0n;
  if (balance !== 0n) {
    const amount = moneyText(call, balance);
    refuse(422, 'PARTY_HAS_BALANCE', ['The balance of {name} is {amount}. Settle it first.', { name, amount }]);
  }
  needNoDeposit(call, party);
  takeOut(call, id);
  recordChange(call, { entity: 'party', id, action: 'erase' });
}

/** A backup of before brings the details back: the trail, which is in no backup, says whose were erased since. */
export function eraseAgain(call: LedgerCall, since: string): void {
  const erased = call.book.all(
    `SELECT DISTINCT p.id FROM server_audit a JOIN parties p ON p.id = a.entity_id
     WHERE a.entity_type = 'party' AND a.action = 'erase' AND a.created_at >= ?`,
    [since],
  );
  for (const { id } of erased) takeOut(call, String(id));
}

function takeOut(call: LedgerCall, id: string): void {
  // What a device entered before and sends later must not come back, not even into a field that was empty.
  const now = stamp(call);
  const [erased, stamps] = [ofContacts(() => null), ofContacts(() => now)];
  editMaster(call, 'party', id, erased, stamps);
  forgetCopies(call, id);
}

/**
 * Devices that are set up later read old changes too, a repeated request gets its old answer, and what a device sent in vain is
 * shown to whoever decides about it.
 */
function forgetCopies({ book }: LedgerCall, id: string): void {
  const without = (column: string) =>
    `${column} = json_replace(${column}, ${CONTACTS.map((field) => `'$.${field}', NULL`)})`;
  book.run(`UPDATE server_feed SET ${without('payload')} WHERE ${OF_RECORD} = 'party' AND entity_id = ?`, [id]);
  book.run('UPDATE server_ledger SET erased_seq = (SELECT MAX(seq) FROM server_feed)');
  for (const refused of book.all('SELECT id, operation FROM server_conflicts WHERE instr(operation, ?)', [id])) {
    const operation = forget(refused.operation, id);
    book.run('UPDATE server_conflicts SET operation = ? WHERE id = ?', [operation, String(refused.id)]);
  }
  const answers = book.all(
    "SELECT person_id, key, method, path, answer FROM server_submissions WHERE typeof(answer) = 'blob' OR instr(answer, ?)",
    [id],
  );
  for (const { answer, ...key } of answers) {
    const told = answerIn({ answer });
    if (!told.includes(id)) continue;
    book.run('UPDATE server_submissions SET answer = ? WHERE person_id = ? AND key = ? AND method = ? AND path = ?', [
      keptAnswer(forget(told, id)),
      ...Object.values(key),
    ]);
  }
}

/** What a device entered at that moment, without the details of those who were erased since. */
export function forgetErased({ book }: LedgerCall, json: string, entered: Date): string {
  const erased = book.all(
    `SELECT DISTINCT entity_id FROM server_audit
     WHERE action = 'erase' AND entity_type = 'party' AND created_at >= ? AND instr(?, entity_id)`,
    [entered.toISOString(), json],
  );
  return erased.reduce((told, { entity_id }) => forget(told, String(entity_id)), json);
}

const forget = (json: unknown, id: string): string =>
  JSON.stringify(JSON.parse(String(json), (_, value) => (names(value, id) ? withoutContacts(value) : value)));

const names = (value: unknown, id: string): value is object => isRecord(value) && Object.values(value).includes(id);

/** Documents tell them too, such as the `customer_phone` of an order. */
const CONTACT = new RegExp(`(?:^|_)(?:${CONTACTS.join('|')})$`);
const withoutContacts = (told: object) =>
  Object.fromEntries(Object.entries(told).map(([field, value]) => [field, CONTACT.test(field) ? null : value]));

/** A hold that any open request records protects the details of that person. */
export function needNoHold({ book }: LedgerCall, { id, display_name }: SqlRow, exceptCase: string): void {
  const held = book.get(
    `SELECT 1 FROM server_compliance_cases WHERE kind = 'privacy_request' AND case_id <> ?
     AND data ->> 'party_id' = ? AND data ->> 'legal_hold' = 1`,
    [exceptCase, id ?? null],
  );
  if (held) {
    refuse(422, 'LEGAL_HOLD', ['Another request records a legal hold for {name}.', { name: String(display_name) }]);
  }
}
