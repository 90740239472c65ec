import { refuse } from '../http/refusal.ts';
import { majorText, minorOf } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { openDocuments } from './money/settlements.ts';
import { type PartyType, partyHistory, readParty } from './parties.ts';

/** What a customer or supplier is written. People read it, change it and send it themselves. */
interface Account {
  readonly type: PartyType;
  readonly id: string;
  readonly name: string;
  /** What a customer owes, or a supplier is owed; below zero where it is the other way round. */
  readonly balanceMinor: number;
  readonly history: ReturnType<typeof partyHistory>;
}

type Writer = (call: LedgerCall, account: Account) => string;

export const PARTY_MESSAGES: Readonly<Record<PartyType, Readonly<Record<string, Writer>>>> = {
  customer: { 'ledger-statement': statement, 'payment-reminder': reminder, 'pending-bills': pendingBills },
  supplier: { 'outstanding-balance': outstanding, 'pending-bills': pendingBills },
};

/** So many lines can still be read in a chat. */
const MOST_LINES = 15;

export function readAccount(call: LedgerCall, type: PartyType, id: string) {
  const party = readParty(call, id, type);
  const history = partyHistory(call, party);
  const balanceMinor = minorOf(call, history.closing_balance);
  return { type, id, name: String(party.display_name), phone: party.phone, balanceMinor, history };
}

function statement(call: LedgerCall, account: Account): string {
  const { history, name } = account;
  const lines = history.rows.map(({ date, receipt_no, reference, memo, debit, credit }) => {
    const amount = /[1-9]/.test(debit) ? `+${grouped(debit)}` : `-${grouped(credit)}`;
    return `${written(date)} · ${receipt_no || reference || memo || '—'} · ${amount}`;
  });
  const latest = lines.slice(-MOST_LINES);
  return paragraphs(
    `${call.tenant.name} · Account statement for ${name}`,
    [...(lines.length > latest.length ? ['Latest entries:'] : []), ...latest].join('\n'),
    closing(call, account),
  );
}

function reminder(call: LedgerCall, { name, balanceMinor }: Account): string {
  if (balanceMinor <= 0) refuse(409, 'NOTHING_OWED', ['{name} owes nothing now.', { name }]);
  const asOf = written(call.today);
  return `Hello ${name}, please review your outstanding balance with ${call.tenant.name} of ${money(call, balanceMinor)} as of ${asOf}.`;
}

function outstanding(call: LedgerCall, account: Account): string {
  return `Hello ${account.name}, this is ${call.tenant.name}. ${closing(call, account)} Please tell us if your books say otherwise.`;
}

function pendingBills(call: LedgerCall, account: Account): string {
  const { id, name, type } = account;
  const open = openDocuments(call, id, type === 'customer');
  if (open.length === 0) refuse(409, 'NOTHING_OPEN', ['Nothing is unpaid on the documents of {name}.', { name }]);
  const lines = open.slice(0, MOST_LINES).map(({ date, reference, totalMinor, paidMinor }) => {
    return `${written(date)} · ${reference} · ${money(call, totalMinor - paidMinor)}`;
  });
  if (open.length > lines.length) lines.push(`and ${open.length - lines.length} more`);
  return paragraphs(`${call.tenant.name} · Unpaid documents of ${name}`, lines.join('\n'), closing(call, account));
}

/** Says in words whose debt it is: nobody reads that from a sign. */
function closing(call: LedgerCall, { type, balanceMinor }: Account): string {
  const asOf = `As of ${written(call.today)}`;
  if (balanceMinor === 0) return `${asOf} the account is settled.`;
  const isOwedToUs = balanceMinor > 0 === (type === 'customer');
  return `${asOf} ${isOwedToUs ? 'you owe us' : 'we owe you'} ${money(call, Math.abs(balanceMinor))}.`;
}

const paragraphs = (...parts: readonly string[]) => parts.filter(Boolean).join('\n\n');

const money = (call: LedgerCall, minor: number) => `${call.tenant.currency} ${grouped(majorText(call, minor))}`;

const grouped = (amount: string) => amount.replace(/\B(?=(?:\d{3})+(?!\d))(?<!\.\d*)/g, ',');

const DAYS = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' });

const written = (day: unknown) => DAYS.format(new Date(`${day}T00:00:00Z`));
