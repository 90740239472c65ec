import { type Clause, clauseOf, nameGiven, type Role } from './clause.ts';
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import { personNamed, WALLET_NAMED, WALLET_SENT } from './person-movement.ts';
import { type Answer, ASK_AMOUNT, ASK_ONE, type Sentence } from './sentence.ts';
import { accountWords, isCost } from './word-order.ts';

const ASK_DIRECTION = 'Say who paid whom, for example "received 5000 from Bilal" or "paid 5000 to Bilal".';
const ASK_PURPOSE = 'Say whom you paid or what it was for, for example "paid 5000 to Bilal" or "paid 5000 for rent".';
const ASK_ACCOUNTS = 'Say which account the money moved from and to, for example "from cash to bank".';
const ASK_METHOD = 'Say either cash or bank. Enter a payment that was split as two entries.';

/** Receipts, payments, expenses, and money that moves between the business's own accounts. */
export function readMoney(sentence: Sentence): Answer {
  const text = sentence.text
    .replace(WALLET_SENT, 'diye')
    .replace(WALLET_NAMED, ' ')
    .replace(/\b(bank|online) transfer\b/g, '$1')
    .replace(ORDER, (_, expense?: string) => (expense ? 'spent ' : ''))
    .replace(/\bpayments? (?=received\b)/, '')
    .replace(NOUNS, asVerb)
    .replace(/\brefund(?:ed)?\b/, 'paid')
    .replace(/ of (?=(?:rs )?\d)/g, ' ');
  const charge = /\bbank (?:service )?charges? (?:of )?(?:rs )?(\d\S*)$/.exec(text)?.[1];
  if (charge) return { ...blankCommand('bank.charge'), total: charge.replaceAll(',', '') };
  const { verbs } = clauseOf(text);
  if (verbs.length > 1) return ASK_ONE;
  const [verb] = verbs;
  if (verb === 'deposit' || verb === 'withdraw' || verb === 'move') {
    const moved = betweenAccounts(clauseOf(text), verb);
    if (moved) return moved;
  }
  const { method, rest: whole } = methodIn(text);
  const rest = whole.replace(ON_ACCOUNT, ' ');
  if (method === 'both') return ASK_METHOD;
  const clause = clauseOf(rest);
  const amount = onlyAmount(clause);
  const answer = clause.isJoined ? ASK_ONE : withPerson(clause, sentence.original);
  if (!answer || typeof answer === 'string') return answer;
  if (!amount) return ASK_AMOUNT;
  const { source, command } = answer;
  const isRefund = command.operation === 'payment.create' && /\brefund/.test(sentence.text);
  const paidBy = method ?? (source ? (/\bcash\b/.test(source) ? 'cash' : 'bank') : null);
  return {
    ...command,
    ...(isRefund && { operation: 'customer.refund' }),
    ...(rest !== whole && { payment: { document_reference: 'On account' } }),
    total: amount,
    payment_method: paidBy,
    settlement: paidBy && { method: paidBy, source_name: source },
  };
}

/** "Please record a …" */
const ORDER =
  /^(?:please |kindly )?(?:(?:(?:record|enter|log|note)(?: down)?|(?:add|make|create|book|post|write)(?= (?:an? |the |new )?(?:payment|receipt|expense|entry)\b)) (?:an? |the |new )?)?(?:(expenses?)(?: of)? |entry (?:of )?)?/;

// "a receipt of 500 from …" says the same as "received 500 from …".
const NOUNS =
  /\b(?:(?:ka |ki )?payments? (?=kar\b|kar |ki\b|kiya|hain)|(receipt|payment)s?(?: of)?(?= (?:rs )?\d.* (from|to) | (from|to) ))/g;
const asVerb = (_: string, noun?: string, far?: string, near?: string) =>
  noun === undefined ? 'diye ' : (far ?? near) === 'from' ? 'received' : 'paid';

function onlyAmount({ pieces }: Clause): string | null {
  const numbers = pieces.flatMap((piece) => ('number' in piece ? [piece.number] : []));
  return numbers.length === 1 && /[1-9]/.test(numbers[0] ?? '') ? (numbers[0] ?? null) : null;
}

const phrases = ({ pieces }: Clause, ...roles: Role[]): string[] =>
  pieces.flatMap((piece) => ('role' in piece && roles.includes(piece.role) ? [piece.words] : []));

// How it was paid

/** Money that settles no document yet. */
const ON_ACCOUNT = /(?<=^|\s)(?:(?:in|as|an?) )*(?:on account|advance|peshgi)(?=$|[\s,])/g;

const alone = (words: string) => new RegExp(String.raw`(?<=^|\s)(?:${words})(?=$|[\s,])`, 'g');
const BANK = alone(
  '(?:(?:by|through|via|from|in|into|to|using) )?(?:(?:my|our|the) )?bank(?: (?:account|transfer))?(?: (?:se|mein|ko))?|(?:by )?online(?: transfer)?|(?:by )?(?:an? )?(?:cheque|check)(?: se| of)?',
);
const CASH = alone('(?:(?:in|by|from) )?(?:cash|naqd|naqad|naqdi)(?: (?:se|mein))?');

function methodIn(text: string): { method: 'cash' | 'bank' | 'both' | null; rest: string } {
  if (/\bpetty cash\b/.test(text)) return { method: null, rest: text };
  const withoutBank = text.replace(BANK, ' ');
  const rest = withoutBank.replace(CASH, ' ');
  const [isBank, isCash] = [withoutBank !== text, rest !== withoutBank];
  return { method: isBank && isCash ? 'both' : isBank ? 'bank' : isCash ? 'cash' : null, rest };
}

// Between own accounts

function betweenAccounts(clause: Clause, verb: 'deposit' | 'withdraw' | 'move'): Answer {
  const cash = phrases(clause, 'before', 'after')
    .concat(beside(clause))
    .filter((words) => /^(?:petty )?cash$/.test(words));
  const payers = phrases(clause, 'ne', 'before').filter((words) => !cash.includes(words));
  // Somebody else moved it: to or from the business.
  if (payers.length > 0) return null;
  const from = phrases(clause, 'from')[0] ?? (verb === 'withdraw' ? 'bank' : cash[0]);
  const to =
    phrases(clause, 'to', 'into')[0] ?? (verb === 'deposit' ? 'bank' : verb === 'withdraw' ? 'cash' : undefined);
  if (verb === 'move' && !phrases(clause, 'from')[0] && !(cash[0] && phrases(clause, 'into')[0])) return null;
  const source = from ?? (verb === 'deposit' ? 'cash' : undefined);
  const amount = onlyAmount(clause);
  const isOther = phrases(clause, 'from', 'to', 'into', 'by', 'for', 'of').length > 2;
  if (!source || !to || source === to || clause.isJoined || isOther) return ASK_ACCOUNTS;
  if (!amount) return ASK_AMOUNT;
  return {
    ...blankCommand('bank.transfer'),
    total: amount,
    lines: [
      { ...blankCommandLine(), account_name: source, credit: amount },
      { ...blankCommandLine(), account_name: to, debit: amount },
    ],
  };
}

/** The words right behind the number. */
const beside = ({ pieces }: Clause): string[] =>
  pieces.flatMap((piece) => ('number' in piece && piece.words ? [piece.words] : []));

// With others

type WithPerson = { command: Command; source: string | null } | string | null;

function withPerson(clause: Clause, original: string): WithPerson {
  const [verb] = clause.verbs;
  const given = (...roles: Role[]) => phrases(clause, ...roles);
  const { isVerbLast } = clause;
  const payers = isVerbLast ? given('ne') : given('ne', 'before');
  const loose = [...given('after'), ...beside(clause), ...(isVerbLast ? given('before') : [])];
  const [source, ...sources] = given('from', 'by', 'into');
  const purposes = [...given('for'), ...given('of')];

  const party = (operation: string, name: string, from: string | undefined): WithPerson => {
    const person = personNamed(name);
    if (!person) return ASK_DIRECTION;
    return { command: { ...blankCommand(operation), party_name: nameGiven(original, person) }, source: from ?? null };
  };

  if (verb === 'receive' || verb === 'take') {
    const [payer, ...others] = given('from');
    if (!payer || others.length > 0 || payers.length > 0 || loose.length > 0 || given('to').length > 0) {
      return ASK_DIRECTION;
    }
    return party('receipt.create', payer, given('into', 'by')[0]);
  }
  if (verb === 'pay' || verb === 'move' || verb === 'deposit') {
    if (payers.length > 0) {
      const isPlain = loose.length + purposes.length + given('to', 'from').length === 0 && payers.length === 1;
      return isPlain ? party('receipt.create', payers[0] ?? '', source) : ASK_DIRECTION;
    }
    // "Bilal 5000 diye" leaves open who gave.
    if (isVerbLast && given('before').some((words) => !isPurpose(words))) return ASK_DIRECTION;
    const people = [...given('to'), ...loose].filter((words) => !isPurpose(words));
    const costs = [...purposes, ...loose.filter(isPurpose)].map(withoutBill).filter(Boolean);
    if (people.length > 1 || sources.length > 0) return ASK_ONE;
    const known = costs.filter(isPurpose);
    // "Bilal ka bill" is owed to him, and "paid Bilal for cement" pays him, whatever it was for.
    const isOwed = [...given('of'), ...loose.filter(isPurpose)]
      .map(withoutBill)
      .some((words) => words && !isPurpose(words));
    if (isOwed && known.length === 0) return ASK_PURPOSE;
    if (known.length > 0) return expense(known, source);
    if (costs.length > 0 && people.length === 0) return expense(costs, source);
    return people[0] ? party('payment.create', people[0], source) : ASK_PURPOSE;
  }
  const costs = [...payers, ...loose, ...purposes];
  if (verb === 'spend' || verb === 'buy') return costs.length > 0 ? expense(costs, source) : ASK_PURPOSE;
  // Without a verb only a known kind of cost is one: "petrol 2000".
  if (verb || clause.pieces.length === 0 || !onlyAmount(clause)) return null;
  const [cost = ''] = costs;
  return costs.length === 1 && isPurpose(cost) && !TRADE.test(cost) ? expense(costs, source) : ASK_DIRECTION;
}

const isPurpose = (words: string) => personNamed(words) === null || isCost(words) || FEES.test(words);
/** Too little to say what happened. */
const TRADE = /\b(?:sales?|purchase|stock|items?|maal|deposit|withdraw|bank|i|we|me|us)\b/;
const FEES = /\b(?:fees?|zakat|donation|fare|parking|toll|courier|labou?r|mazdoori|lunch|dinner|refreshments?)\b/;

const withoutBill = (words: string) =>
  words
    .replace(/\bbills?\b/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

function expense(costs: readonly string[], source: string | undefined): WithPerson {
  const name = accountWords(costs.join(' '))
    .replace(/\b(?:bills?|the|an?|of)\b/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    // "Ahmed salary": whose it is stands in the memo.
    .replace(/^.*\b(salary|salaries|wages)\b.*$/, '$1');
  if (!name) return ASK_PURPOSE;
  const line = { ...blankCommandLine(), account_name: name };
  return { command: { ...blankCommand('expense.create'), lines: [line] }, source: source ?? null };
}
