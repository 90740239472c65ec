import { groupThousands } from '../../public/shared/group-thousands.ts';
import type { LanguageCode } from '../../public/shared/languages.ts';
import { refuse } from '../http/refusal.ts';
import { minorOf, moneyText } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { readDues } from './money/collections.ts';
import { type PartyType, partyHistory, readParty } from './parties.ts';
import { type Letter, letterIn } from './party-message-words.ts';

/** What a customer or supplier is written. People read it, change it and send it themselves. */
interface Account {
  readonly type: PartyType;
  readonly id: string;
  readonly name: string;
  /** What a customer owes, or a supplier is owed; below zero where it is the other way round. */
  readonly balanceMinor: number;
  readonly history: ReturnType<typeof partyHistory>;
}

type Writer = (call: LedgerCall, account: Account, letter: Letter) => string;

export const PARTY_MESSAGES: Readonly<Record<PartyType, Readonly<Record<string, Writer>>>> = {
  customer: { 'ledger-statement': statement, 'payment-reminder': reminder, 'pending-bills': pendingBills },
  supplier: { 'outstanding-balance': outstanding, 'pending-bills': pendingBills },
};

/** How many lines can still be read in a chat. */
const MOST_LINES = 15;

/** What a customer owes or a supplier is owed, and how it came about: all that a message can tell. */
export function readPartyAccount(call: LedgerCall, type: PartyType, id: string) {
  const party = readParty(call, id, type);
  const history = partyHistory(call, party);
  const balanceMinor = minorOf(call, history.closing_balance);
  return { type, id, name: String(party.display_name), phone: party.phone, balanceMinor, history };
}

export const writeMessage = (call: LedgerCall, write: Writer, account: Account, language?: LanguageCode): string =>
  write(call, account, letterIn(language));

function statement(call: LedgerCall, account: Account, letter: Letter): string {
  const { history, name } = account;
  const lines = history.rows.map(({ date, receipt_no, reference, memo, debit, credit }) => {
    const amount = /[1-9]/.test(debit) ? `+${groupThousands(debit)}` : `-${groupThousands(credit)}`;
    return letter.line(letter.day(date), String(receipt_no || reference || memo || '—'), amount);
  });
  const latest = lines.slice(-MOST_LINES);
  return paragraphs(
    letter.say('{business} · Account statement for {name}', { business: call.tenant.name, name }),
    [...(lines.length > latest.length ? [letter.say('Latest entries:')] : []), ...latest].join('\n'),
    closing(call, account, letter),
  );
}

function reminder(call: LedgerCall, { name, balanceMinor }: Account, letter: Letter): string {
  if (balanceMinor <= 0) refuse(409, 'NOTHING_OWED', ['{name} owes nothing now.', { name }]);
  const values = {
    name,
    business: call.tenant.name,
    amount: moneyText(call, balanceMinor),
    date: letter.day(call.today),
  };
  return letter.say(
    'Hello {name}, please review your outstanding balance with {business} of {amount} as of {date}.',
    values,
  );
}

function outstanding(call: LedgerCall, account: Account, letter: Letter): string {
  return [
    letter.say('Hello {name}, this is {business}.', { name: account.name, business: call.tenant.name }),
    closing(call, account, letter),
    letter.say('Please tell us if your books say otherwise.'),
  ].join(' ');
}

function pendingBills(call: LedgerCall, account: Account, letter: Letter): string {
  const { id, name, type } = account;
  // What was paid on account, or written off, is asked for nowhere.
  const open = readDues(call, type).due.find((party) => party.id === id)?.open ?? [];
  if (open.length === 0) refuse(409, 'NOTHING_OPEN', ['Nothing is unpaid on the documents of {name}.', { name }]);
  const lines = open
    .slice(0, MOST_LINES)
    .map(({ date, number, openMinor }) => letter.line(letter.day(date), number, moneyText(call, Number(openMinor))));
  if (open.length > lines.length) lines.push(letter.say('and {count} more', { count: open.length - lines.length }));
  return paragraphs(
    letter.say('{business} · Unpaid documents of {name}', { business: call.tenant.name, name }),
    lines.join('\n'),
    closing(call, account, letter),
  );
}

/** Says in words whose debt it is: nobody reads that from a sign. */
function closing(call: LedgerCall, { type, balanceMinor }: Account, letter: Letter): string {
  const date = letter.day(call.today);
  if (balanceMinor === 0) return letter.say('As of {date} the account is settled.', { date });
  const isOwedToUs = balanceMinor > 0 === (type === 'customer');
  const amount = moneyText(call, Math.abs(balanceMinor));
  return letter.say(isOwedToUs ? 'As of {date} you owe us {amount}.' : 'As of {date} we owe you {amount}.', {
    date,
    amount,
  });
}

const paragraphs = (...parts: readonly string[]) => parts.filter(Boolean).join('\n\n');
