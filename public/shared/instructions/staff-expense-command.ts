import { clauseOf, nameGiven, phrasesOf } from './clause.ts';
import { blankCommand, blankCommandLine } from './command.ts';
import { methodIn } from './money-command.ts';
import { personNamed } from './person-movement.ts';
import { type Answer, ASK_ONE, amountIn, type Sentence } from './sentence.ts';
import { accountWords } from './word-order.ts';
import { alone, spaced } from './words.ts';

/** The account for what the business owes them until it pays them back, as most charts call it. */
const OWED = 'accrued expenses';

const REIMBURSED = /^(?:(?:i|we) )?reimbursed? /;
const OWN_POCKET = alone(
  '(?:from|out of|with) (?:his|her|their) own (?:pocket|money|cash)|(?:from|out of) (?:his|her|their) pocket|apn[iaey]+ (?:jaib|jeb|pocket|paison)(?: se)?|اپنی جیب(?: se)?',
);
const ME = /^(?:i|we|my|owner|malik)$/;

/** An expense that one of the staff paid for the business: "Ali spent 500 on petrol", "reimbursed Ali 500 for petrol". */
export function readStaffExpense({ original, text }: Sentence): Answer {
  const isReimbursed = REIMBURSED.test(text);
  const rest = text.replace(REIMBURSED, 'paid ').replace(OWN_POCKET, ' ');
  const isOwnMoney = rest !== text && !isReimbursed;
  const { method, rest: plain } = methodIn(rest);
  const clause = clauseOf(plain);
  const [verb] = clause.verbs;
  if (!isReimbursed && !isOwnMoney && verb !== 'spend') return null;

  const staff = isReimbursed ? phrasesOf(clause, 'to', 'after') : phrasesOf(clause, 'ne', 'before').slice(0, 1);
  const [name = ''] = staff.map((words) => personNamed(spaced(words)) ?? '');
  if (!name || ME.test(name)) return null;
  const total = amountIn(clause);
  const costs = clause.pieces.map(({ words }) => words).filter((words) => words && !staff.includes(words));
  const sources = phrasesOf(clause, 'from', 'by', 'into');
  const [cost = '', ...others] = costs.filter((words) => !sources.includes(words));
  // "Ahmed spent 2000 in the shop"
  if (!cost) return null;
  if (!total || others.length > 0 || staff.length > 1 || method === 'both') return ASK_ONE;
  const source = isOwnMoney ? OWED : (sources[0] ?? method ?? (isReimbursed ? 'cash' : null));
  return {
    ...blankCommand('expense.staff'),
    total,
    party_name: nameGiven(original, name),
    lines: [
      { ...blankCommandLine(), account_name: accountWords(spaced(cost)), debit: total },
      { ...blankCommandLine(), account_name: source, credit: total },
    ],
  };
}
