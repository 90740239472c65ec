import { calendarShift, isCalendarDay, monthDays } from '../../../packages/shared/calendar-day.ts';
import { asGiven, clauseOf, phrasesOf } from './clause.ts';
import { blankCommand, type Command } from './command.ts';
import { MONTH, monthNumbered, namedMonth, ORDINAL, URDU_MONTHS } from './days.ts';
import { LOANED } from './loan-command.ts';
import { readMoney } from './money-command.ts';
import { type Answer, ASK_AMOUNT, documentsIn, type Sentence } from './sentence.ts';
import { type ToldMoney, toldMoney, withoutLittle } from './told-money.ts';
import { alone, spaced } from './words.ts';
import type { Operation } from './workflows.ts';

const ASK_BACK =
  'Payroll keeps advances back by itself. To take back one that was never paid, say "reverse advance" with its number.';

/** Wages: worked out, paid, paid ahead and agreed. */
export function readPayroll({ original, text, today }: Sentence): Answer {
  const plain = inOneWord(text);
  // A loan to staff is an advance, which is kept back from their wages.
  const isLent = /\b(?:staff|salary|recover\w*|kaat)\b/.test(plain);
  const wages = { original, text: isLent ? plain.replace(LOANED, 'advance') : plain, today };
  for (const [words, read] of WORK) {
    const answer = words.test(wages.text) ? read(wages) : null;
    if (answer) return answer;
  }
  return /\bsalary\b/.test(wages.text) ? readSalary(wages, spaced(documentsIn(text).rest)) : null;
}

/** "Raise Ali's salary to 45000 from april": what is agreed may begin on a day to come. */
export function readAgreement({ original, text, today }: Sentence): Answer {
  const said = inOneWord(text);
  const [found, before, behind] = STARTS.exec(said) ?? [];
  if (!found) return null;
  const answer = readPayroll({ original, text: said.replace(found, ' ').replace(/\s+/g, ' ').trim(), today });
  if (!answer || typeof answer === 'string' || !/^payroll\.(?:compensation|deductions)$/.test(answer.operation))
    return null;
  const date = startNamed(before ?? behind ?? '', today);
  return date ? { ...answer, date } : ASK_START;
}

const ASK_START = 'Say one day from which it counts, for example "from 1 april 2026".';

const [DATE, NAME] = [ORDINAL, MONTH].map((words) => words.replace('(', '(?:'));
const START = [
  String.raw`\d{4}-\d\d-\d\d|\d{1,2}[/.-]\d{1,2}(?:[/.-]20\d\d)?`,
  String.raw`(?:${DATE}(?: of)? ${NAME}|${NAME} ${DATE}|${NAME})(?:,? 20\d\d)?`,
  '(?:next|agl[aei]y?|this|is) mahine|tom+or+ow|kal|today|aaj|کل|آج',
].join('|');
const STARTS = new RegExp(
  String.raw`(?<=^|\s)(?:(?:with effect |effective |starting )?from|starting|effective|on|in|for) (?:the )?(${START})(?=$|\s)|(?<=^|\s)(${START}) se(?=$|\s)`,
);

/** The day that is meant. Without a year, the one nearest to today. */
function startNamed(said: string, today: string): string | null {
  if (/^(?:tom|kal|کل)/.test(said)) return calendarShift(today, 1);
  if (/^(?:today|aaj|آج)/.test(said)) return today;
  const first = `${today.slice(0, 7)}-01`;
  if (/mahine$/.test(said))
    return /^(?:this|is) /.test(said) ? first : calendarShift(monthDays(first.slice(0, 7))?.end ?? today, 1);
  const month = monthNumbered(new RegExp(MONTH).exec(said)?.[0]);
  const [, year] = /(20\d\d)/.exec(said) ?? [];
  const numbers = said.replace(year ?? '', ' ').match(/\d+/g) ?? [];
  const [day = '1', number = month] = /^20\d\d-/.test(said) ? numbers.toReversed() : numbers;
  const own = Number(today.slice(0, 4));
  const far = (date: string) => Math.abs(Date.parse(date) - Date.parse(today));
  const [nearest] = (year ? [Number(year)] : [own - 1, own, own + 1])
    .map((of) => `${of}-${number.padStart(2, '0')}-${day.padStart(2, '0')}`)
    .filter(isCalendarDay)
    .sort((one, other) => far(one) - far(other));
  return nearest ?? null;
}

interface Wages {
  readonly original: string;
  /** The sentence with one word for each thing. */
  readonly text: string;
  readonly today: string;
}

/** "Ali took 5000 advance" */
const TAKEN =
  /^(.+?) (?:ne|took|has taken) (?:an? )?(?:(?:advance (?:of )?)?((?:rs )?\d\S*)(?: rupay)?)(?: (?:ka |as )?(?:an? )?advance)?(?: li(?:y?[ae])?)?$/;

/** "Sana returned 2000 of her advance" */
const BACK =
  /^(.+?) (?:returned|repaid|paid back|gave back) ((?:rs )?\d\S*)(?: rupay)? (?:of|from|against) (?:his |her |the |their )?advance$/;

const FOR_ALL = '(?:the |all |everybody |everyone |sab |tamam |staff |ka |ki |ko )*';

/** The readers for sentences about wages, each with the words that call it. The first one that gives an answer counts. */
const WORK: readonly (readonly [words: RegExp, read: (wages: Wages) => Answer])[] = [
  [/^(?:please )?(?:reverse|void)\b.*\badvance\b|\badvance (?:ko )?reverse\b/, readReversal],
  [/^(?=.*\badvance\b)(?=.*\b(?:salary|staff|recover\w*|kaat|deduct\w*)\b)/, readAdvance],
  [TAKEN, readTaken],
  [BACK, readBack],
  [
    /\bsalary (?:ka |income |withholding |withheld )*tax\b|\btax (?:\w+ )?(?:from|on|of) (?:the |staff )*salary\b/,
    readTax,
  ],
  [/\bdeductions?\b|\bdeduct(?:ed)?\b.*\bsalary\b|\bsalary se\b.*\b(?:kaat|deduct)\b/, readDeductions],
  [
    /^(?:please )?(?:set|change|update|fix|raise|increase|decrease|reduce|revise|adjust|make(?=.*\d))\b.*\b(?:salary|pay)\b/,
    readPay,
  ],
  [/\bsalary (?:(?:is|now|ab|ko|rs) )*\d\S*(?: (?:rs|rupay))? (?:kar|hain?\b|hai\b|muqarrar|fix|set)/, readPay],
  [/\bsalary is (?:now )?(?:rs )?\d|\bsalary\b.* (?:barha|badha|ghata|بڑھا|گھٹا)(?=$|\s)/, readPay],
  [/\b(?:salary|staff|bank|payment) (?:\w+ )?batch\b/, readBatch],
  [
    new RegExp(`^(?:pay|give|transfer) ${FOR_ALL}(?:salary|staff)\\b|^(?:sab|tamam|staff) ${FOR_ALL}salary\\b`),
    readBatch,
  ],
  [/\bsal-\d|\b(?:run|salary)\b.* pay-\d/, readRunPaid],
  [/^(?:please )?(?:run|process|calculate|prepare|open|make|generate|do|start)\b.*\bsalary\b/, readRun],
  [/^salary$|\bsalary (?:\w+ )?(?:banao|chalao|calculate|process|tayyar)\b/, readRun],
];

/** "Run payroll for november" */
function readRun({ text, today }: Wages): Answer {
  const { rest, days } = periodIn(text, today);
  return isForAll(rest) ? command('payroll.run', days) : null;
}

/** "Pay salaries": all that is due, through the bank. */
function readBatch({ original, text }: Wages): Answer {
  const { references, rest } = documentsIn(text);
  return isForAll(rest) ? command('payroll.batch', runOf(original, references)) : null;
}

/** Neither an amount nor one of the staff is named. */
const isForAll = (text: string): boolean =>
  !/\d/.test(text) &&
  phrasesOf(clauseOf(text.replace(/\bof\b/g, 'for')), 'to', 'for', 'of').every((words) => !withoutLittle(words));

/** "Paid 50000 of SAL-000003" */
function readRunPaid({ original, text }: Wages): Answer {
  const { references, rest } = documentsIn(text);
  const told = toldMoney(original, rest, OUT_OF);
  return typeof told === 'string' ? told : paid('payroll.pay', told, runOf(original, references));
}

const runOf = (original: string, [run]: readonly string[]) => (run ? { run_name: asGiven(original, run) } : {});

/** "Paid salary 30000 to Ali". Whether a payroll run has posted these wages already is looked up later. */
function readSalary({ original, text, today }: Wages, said: string): Answer {
  const { rest, days } = periodIn(text, today);
  const told = toldMoney(original, rest, OUT_OF);
  const name = typeof told === 'string' ? null : told.name;
  if (RETURNED.test(text)) return ASK_RETURNED;
  // "Paid salaries for november"
  if (days && !name && !/\d/.test(rest) && clauseOf(rest).verbs.includes('pay') && typeof told !== 'string') {
    return paid('payroll.pay', told, days);
  }
  const expense = readMoney({
    original,
    text: (days ? namedMonth(said, today).text : said).replace(MISSPELT, 'salary'),
    today,
  });
  if (!expense || typeof expense === 'string' || expense.operation !== 'expense.create') return null;
  if (!/^(?:salar(?:y|ies)|wages?)$/.test(expense.lines[0]?.account_name ?? '')) return null;
  // The name is kept, because it tells whether a payroll run has posted these wages already.
  return typeof told === 'string' ? told : { ...expense, payroll: { ...days, employee_name: name } };
}

const RETURNED = /\b(?:return(?:ed|s)?|refund(?:ed)?|wapis|gave back|given back)\b/;
const ASK_RETURNED = 'Wages that somebody gives back are entered under Journal.';

/** "Gave Ali 5000 salary advance, recover 1000 a month" */
function readAdvance({ original, text }: Wages): Answer {
  const each = KEPT.map((words) => words.exec(text)).find(Boolean);
  const rest = text.replace(each?.[0] ?? '', ' ');
  if (each?.index === 0 || /^(?:deduct|recover|kaat)/.test(rest)) return ASK_BACK;
  const isBack = GIVEN_BACK.test(rest);
  const told = toldMoney(original, isBack ? rest.replace(GIVEN_BACK, ' ') : rest.replace(KEPT_LATER, ' '), OUT_OF);
  if (typeof told === 'string') return told;
  if (!told.total) return ASK_AMOUNT;
  if (isBack) return paid('payroll.repay', told, { employee_name: told.name });
  return paid('payroll.advance', told, {
    employee_name: told.name,
    installment: each?.[1]?.replaceAll(',', '') ?? null,
  });
}

const GIVEN_BACK = /\b(?:wapis(?: (?:kiy?[ae]|kar diy[ae]|diy[ae]))?|returned|repaid|(?:paid|gave) back)\b/;

/** Misspelt words for a salary. `readMoney` needs the right one. */
const MISSPELT = alone('(?!salar)(?:sall?[ae]r(?:y|ies)|salry)|pay ?roll|tankh?u?a?w?a+h?(?:e?i?n|on)?');

/** "Recover it from the salary", without saying how much each time. */
const KEPT_LATER = /,? ?(?:salary se )?\b(?:recover\w*|deduct\w*|kaat)\b.*$/;

const FIGURE = String.raw`(?:rs )?(\d(?:[\d,]*\d)?)(?: rupay)?`;
const EACH = '(?:par|per|a|every|each|har) (?:mahine|run|salary)';
/** What each payroll run keeps back. */
const KEPT = [
  `,? ?(?:and |aur )?(?:to )?(?:recover\\w*|deduct\\w*|kaat) ${FIGURE}(?: ${EACH})?`,
  `,? ?(?:and |aur )?${EACH} ${FIGURE}(?: ka)?(?: (?:kaat|recover\\w*|deduct\\w*|wapis))?`,
  `,? ?(?:and |aur )?${FIGURE} ${EACH}(?: (?:kaat|recover\\w*|deduct\\w*|wapis))?`,
].map((words) => new RegExp(`${words}(?=$|[\\s,])`));

/** Reads "Ali took an advance" as "gave Ali an advance". */
function readTaken({ original, text, today }: Wages): Answer {
  const [, who, amount] = TAKEN.exec(text) ?? [];
  return /\badvance\b/.test(text) ? readMoney({ original, text: `${who} ko ${amount} advance diye`, today }) : null;
}

/** It may be a customer's: whose it is tells the name. */
function readBack({ original, text, today }: Wages): Answer {
  const [, who, amount] = BACK.exec(text) ?? [];
  return readMoney({ original, text: `received ${amount} advance from ${who}`, today });
}

/** "Reverse advance ADV-000002", "reverse Ali's salary advance" */
function readReversal({ original, text }: Wages): Answer {
  const { references, rest } = documentsIn(text);
  const told = toldMoney(original, rest.replace(/\b(?:reverse|void)\b/, ' '), OUT_OF);
  if (typeof told === 'string') return told;
  const [number] = references;
  const terms = { reference: number ? asGiven(original, number) : null };
  return command('payroll.advancereverse', { employee_name: told.name }, terms);
}

/** "Paid salary tax 5000" */
function readTax({ original, text }: Wages): Answer {
  const told = toldMoney(
    original,
    text.replace(/\b(?:remitted|remit|withheld|withholding|deducted|income)\b/g, ' '),
    OUT_OF,
  );
  if (typeof told === 'string') return told;
  return told.total ? paid('payroll.remit', told, {}) : ASK_AMOUNT;
}

/** "Set Ali's salary to 50000". "Raise it by 5000" gives no amount, because the old salary isn't known here. */
function readPay({ original, text }: Wages): Answer {
  const pay = CHANGED.test(text) ? /\b(?:to|kar) (?:rs )?(\d[\d,]*(?:\.\d+)?)/ : FIXED;
  return agreed('payroll.compensation', original, text, pay.exec(text)?.[1]);
}

const CHANGED = /(?<=^|\s)(?:raise|increase|decrease|reduce|barha|badha|ghata|بڑھا|گھٹا)(?=$|\s)/;
const FIXED = /\b(?:to|salary(?: (?:is|now|ab|ko))*) (?:rs )?(\d[\d,]*(?:\.\d+)?)/;

/** "Deduct 2000 from Ali's salary". The person decides whether that is added to the agreed deductions or replaces them. */
function readDeductions({ original, text }: Wages): Answer {
  return agreed('payroll.deductions', original, text, DEDUCTED.exec(text)?.[1]);
}

const DEDUCTED = /(?<=^|\s)(\d[\d,]*(?:\.\d+)?)(?=$|\s)/;

function agreed(operation: Operation, original: string, text: string, amount?: string): Answer {
  const told = toldMoney(original, text.replace(AGREED, ' '), OUT_OF);
  if (typeof told === 'string') return told;
  return command(operation, { employee_name: told.name }, { total: amount?.replaceAll(',', '') ?? null });
}

const AGREED =
  /(?<=^|\s)(?:set|change|update|fix|raise|increase|decrease|reduce|revise|make|adjust|pay|deductions?|deduct(?:ed)?|muqarrar|now|ab|barha|badha|ghata|بڑھا|گھٹا|(?:rs )?\d\S*)(?=$|\s)/g;

const OUT_OF = ['from', 'by', 'into'] as const;

const command = (operation: Operation, payroll: Command['payroll'], terms: Partial<Command> = {}): Command => ({
  ...blankCommand(operation),
  ...terms,
  payroll: payroll ?? {},
});

const paid = (operation: Operation, { total, method, source }: ToldMoney, payroll: Command['payroll']): Command =>
  command(
    operation,
    { ...payroll, source: method },
    { total, settlement: source ? { method: 'bank', source_name: source } : null },
  );

// The words

const MONTHS = 'january february march april may june july august september october november december'.split(' ');

/** One word for each thing, in every language and spelling. */
const CALLED = [
  ...([
    [
      'salary',
      'salar(?:y|ies)|salry|sall?[ae]r(?:y|ies)|wages?|pay ?roll|tankh?u?a?w?a+h?(?:e?i?n|on)?|تنخواہ(?:یں|وں)?',
    ],
    ['staff', 'staff|employees?|mulaa?zim(?:een|on)?|ملازم(?:ین|وں)?|عمل[ہے]'],
    ['advance', 'advances?|peshgi'],
    ['tax', 'tax(?:es)?|ٹیکس'],
    ['mahine', 'month(?:ly)?|mahee?n[ae]y?|مہینے|ماہ'],
    ['kaat', 'kaa?t(?:o|na|lo|e|ein|i?e?ga|en?ge|liye|li|i|ay)?|کاٹ(?:و|ے|یں|نا|لو)?'],
    ['banao', 'bana(?:o|ye|yein|ein|ain|en)?|بناؤ|بنائیں|بنا'],
    ['chalao', 'chala(?:o|ye|yein|ein|en)?|چلاؤ|چلائیں|چلا'],
  ] as const),
  ...URDU_MONTHS.map((name, at) => [MONTHS[at] ?? '', name] as const),
].map(([one, words]) => [alone(words), one] as const);

/** Whether it is about wages, and pays none: what is paid ahead is owed back, and what is kept back stays in the drawer. */
export function isNoWage(text: string): boolean {
  const said = inOneWord(text);
  return /\b(?:salary|staff)\b/.test(said) && /\b(?:advance|deduct\w*|kaat)\b/.test(said);
}

/** Also writes "Ali's" as "Ali ka". */
const inOneWord = (text: string): string =>
  CALLED.reduce((said, [words, one]) => said.replace(words, one), text.replace(/['’]s?(?=\s|$)/g, ' ka'));

const THIS_OR_LAST =
  /(?:(?:for|of|in) )?(?:the )?(?:(this|is|iss|اس)|last|previous|pich+l[aei]|guzishta|پچھلے|گزشتہ) mahine(?: ka| ki| ke)?(?=$|\s)/;

/** The month whose wages are meant. */
function periodIn(text: string, today: string): { rest: string; days: Command['payroll'] } {
  const [relative, isThis] = THIS_OR_LAST.exec(text) ?? [];
  // Jan is a name as well.
  const isNamed = !/(?<!(?:for|of|in) )\bjan\b/.test(text);
  const { text: rest, month } = relative
    ? {
        text: text.replace(relative, ' '),
        month: (isThis ? today : calendarShift(`${today.slice(0, 7)}-01`, -1)).slice(0, 7),
      }
    : isNamed
      ? namedMonth(text, today)
      : { text, month: null };
  const days = monthDays(month);
  return { rest: rest.replace(/\s+/g, ' ').trim(), days: days && { period_start: days.start, period_end: days.end } };
}
