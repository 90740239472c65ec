/*
 * Recognises questions about the business and turns them into a command that opens a page, a
 * report or a ledger. The period is taken out of the sentence first, because the patterns for
 * pages and reports accept no word they don't know. Then pages, reports and ledger questions are
 * tried in that order, so a name is looked for only when no page or report fits. Null means that
 * the sentence asks nothing known here, and is the result for sentences that tell what happened.
 */
import { nameGiven } from './clause.ts';
import { blankCommand, type Command } from './command.ts';
import { namedDays, namedMonth } from './days.ts';
import { folded, VERBS } from './grammar-words.ts';
import type { Operation } from './workflows.ts';

/** Questions about the business: a report answers them, or the ledger of one customer, supplier or account. */
export function readQuestion(plain: string, original: string, today: string): Command | null {
  const preset = PRESETS.find(([, words]) => words.test(plain))?.[0];
  // All period phrases go, not just the one that was chosen. "Last 7 days" has to be gone before
  // the test for digits below, which would otherwise take the question for a statement.
  const plainly = PRESETS.reduce((text, [, words]) => text.replace(words, ' '), plain);
  const { text: dayless, days } = namedDays(plainly, today);
  const { text: undated, month } = namedMonth(dayless, today);
  const text = folded(undated).replace(/\s+/g, ' ').replace(/ ?\?$/, '').trim();
  // A sentence with a number tells what happened, and asks nothing.
  if (/\d/.test(text) || /^(?:set|create|add|make|record|new)\b/.test(text)) return null;

  const page = PAGES.find(([, words]) => words.test(text));
  if (page) return blankCommand(page[0]);
  const report = REPORTS.find(([, words]) => words.test(text));
  if (report) {
    const [operation, , type] = report;
    // A preset such as "last month" goes before a named month, and a named month before single
    // days.
    const period = month && !preset ? { month } : periodOf(operation, preset, days);
    return { ...blankCommand(operation), report: { ...period, ...(type && { type }) } };
  }
  // The first pattern that yields a name wins, so the order of LEDGERS matters.
  const named = LEDGERS.map((words) => words.exec(text)?.groups?.name?.trim()).find(Boolean);
  const name = named?.replace(/^(?:my|our|the) /, '');
  // "Bilal ko register diye udhaar" tells what happened.
  if (name?.split(' ').some((word) => VERBS.has(word))) return null;
  // The "name" may be the question word itself. "Kis se kitna lena hai" gives "kis" and asks for
  // what customers owe; "kis ko kitna dena hai" has "ko" and "dena", and asks for what is owed to
  // suppliers.
  if (name && ASKED.test(name)) {
    const type = /(?:^| )(?:owe|ko|den[aei]y?)(?: |$)/.test(text) ? 'supplier' : 'customer';
    return { ...blankCommand('report.aging'), report: { type } };
  }
  // Words such as "total" or "opening" can stand where a name would, as in "opening balance", but
  // name nobody.
  return name && !/^(?:my|the|all|our|total|sab|sara|mera|opening)$/.test(name)
    ? { ...blankCommand('report.ledger'), party_name: nameGiven(original, name) }
    : null;
}

function periodOf(
  operation: Operation,
  preset: string | undefined,
  days: readonly (string | null)[],
): Command['report'] {
  const [first, last] = days;
  if (preset) return { preset };
  if (!first) return {};
  // These reports show a state on one day, so they take a closing date instead of a span.
  const isClosing = ['report.trial_balance', 'report.balance_sheet', 'report.aging', 'report.inventory'].includes(
    operation,
  );
  // For the 1st to the 5th, a balance sheet is drawn up as of the 5th, while sales run from the
  // 1st to the 5th. A single day is both the beginning and the end.
  return isClosing ? { as_of: last ?? first } : { from: first, to: last ?? first };
}

/**
 * The little words around a period, "for the" before it or "ka" and "mein" after it, are matched
 * too, so they vanish with it and don't end up in a name.
 */
const period = (english: string, roman: string, urdu: string) =>
  new RegExp(
    String.raw`(?<=^|\s)(?:(?:for |in |of )?(?:the )?(?:${english})|${roman}|${urdu})(?: (?:ka|ki|ke|mein|کا|کی|کے|میں))?(?=$|[\s,?])`,
  );

const LAST = '(?:pichh?l[aei]|guzishta)';
const LAST_URDU = '(?:پچھلے|پچھلا|گزشتہ)';
/**
 * The first match decides. "This month" stands before "last month" and also accepts a bare
 * "mahine", so its lookbehind has to rule out "pichhle mahine". "Kal" is read as yesterday.
 */
const PRESETS: readonly (readonly [preset: string, words: RegExp])[] = [
  ['last_7_days', period('(?:last|past) (?:7|seven) days', `${LAST} (?:7|saat) din`, `${LAST_URDU} سات دن`)],
  ['this_week', period('this week', 'is haft[ae]y?', 'اس ہفتے')],
  ['last_week', period('last week', `${LAST} haft[ae]y?`, `${LAST_URDU} ہفتے`)],
  ['this_month', period('this month', `is mahin[ae]y?|(?<!${LAST} )mahin[ae]y?`, 'اس مہینے')],
  ['last_month', period('last month', `${LAST} mahin[ae]y?`, `${LAST_URDU} مہینے`)],
  ['this_quarter', period('this quarter', 'is sehmahi', 'اس سہ ماہی')],
  ['last_quarter', period('last quarter', `${LAST} sehmahi`, `${LAST_URDU} سہ ماہی`)],
  ['this_year', period('this year', 'is saal', 'اس سال')],
  ['last_year', period('last year', `${LAST} saal`, `${LAST_URDU} سال`)],
  ['today', period("today(?:'s)?", 'aaj', 'آج')],
  ['yesterday', period("yesterday(?:'s)?", 'kal', 'کل')],
];

/** Matches only if every word is about the report. A sentence that also has a name asks for somebody's ledger. */
const about = (words: string) =>
  new RegExp(
    String.raw`^(?:(?:please|show|open|view|see|give|tell|print|me|mein|us|my|our|the|a|an|aged|what|is|was|are|how|much|did|do|i|we|make|made|dikha\S*|batao|bataein|kitn[aei]|hui|hua|hue|hain|hai|thi|tha|kya|ka|ki|ke|report|statement|figures|of|for|from|to|as|at|on|in|till|until|total|دکھائیں|بتائیں|کتنا|کتنی|کتنے|رپورٹ|${words})(?:\s+|$))+$`,
  );
type Report = readonly [Operation, RegExp, ('customer' | 'supplier')?];
/**
 * The lookahead asks for at least one word of the topic, the rest for nothing but known words.
 * "Show sales report" passes; "sales of Ali" fails on "ali". Without the lookahead, "show me the
 * report" would fit every topic.
 */
const having = (operation: Operation, words: string): Report => [
  operation,
  new RegExp(String.raw`(?=.*(?<=^|\s)(?:${words})(?=$|\s))${about(words).source}`),
];
/**
 * Reuses the pattern from `having` and adds whose balances are meant.
 */
const aging = (type: 'customer' | 'supplier', words: string): Report => [
  'report.aging',
  having('report.aging', words)[1],
  type,
];

const owing = (type: 'customer' | 'supplier', ...questions: readonly RegExp[]) =>
  questions.map((words): Report => ['report.aging', words, type]);

/**
 * The first match wins. "Supplier aging" has the word "aging" of the customer entry, but
 * "supplier" isn't allowed there, so it falls through to the supplier entry.
 */
const REPORTS: readonly Report[] = [
  having('report.trial_balance', 'trial balance'),
  having('report.balance_sheet', 'balance sheet'),
  having(
    'report.profit_loss',
    'expenses?|kharcha|kharch|spend|spent|profit and loss|profit aur loss|profit|loss|p&l|income statement|munafa|nafa|nuqsan|earn|kamaya|kamai',
  ),
  having('report.tax', 'tax|gst|vat|ٹیکس'),
  having('report.inventory', 'stock|inventory|maal'),
  having('report.sales', 'sales?|sell|sold|bikri|becha'),
  ...owing(
    'customer',
    /^(?:(?:show |give )?(?:us |mein )?(?:an? |the )?list of )?(?:all )?(?:(?:the )?(?:customers|people|everyone|those) )?(?:who|which customers?) (?:all )?owes?(?: (?:us|me|mein))?(?: money)?(?: (?:the )?most)?$/,
    /^(?:who|which customers?) (?:has|have|did)(?:n['’]?t| not)(?: yet)? (?:paid|pay)(?: (?:us|me|mein))?(?: yet)?$/,
    /^(?:sab ?se (?:zi?yaa?da|bar[ah]a?) )?(?:udh?a+r|baqaya|khata) (?:kis|kin) (?:ka|ki|ke)(?: (?:sab ?se )?zi?yaa?da)?(?: (?:hai|hain))?$/,
    /^kis(?: kis)? ?ne (?:abhi tak )?(?:paise |paisay |udh?a+r )?nahi (?:diye|diya|di)(?: hain?)?$/,
  ),
  ...owing('supplier', /^(?:whom?|which suppliers?) do (?:i|we) owe(?: money)?(?: (?:the )?most)?$/),
  aging('customer', 'receivables?|debtors?|customer aging|customer (?:dues|balances)|aging'),
  aging('supplier', 'payables?|supplier payables?|creditors?|supplier aging|supplier (?:dues|balances)'),
];

/** Pages that open when the sentence only names them. */
const PAGES: readonly (readonly [Operation, RegExp])[] = (
  [
    ['service.booking', 'appointments|bookings|اپ[ائ]*نٹمنٹس?'],
    ['service.jobcreate', '(?:service )?jobs'],
    ['payroll.run', 'payroll|employees|staff list'],
    ['manufacturing.produce', 'manufacturing|production(?: orders?)?|boms|bills of materials?'],
  ] as const
).map(([operation, words]) => {
  // Same two conditions as in `having`, with a few more words allowed, so that "list all
  // appointments" opens the page.
  const isNamed = String.raw`(?=.*(?<=^|\s)(?:${words})(?=$|\s))`;
  return [operation, new RegExp(isNamed + about(`${words}|list|all|many|check`).source)] as const;
});

/** "Kis se kitna lena hai" asks for the name itself. */
const ASKED = /^(?:kis|kin|kaun|kon|kitn[aei]|whom?)(?: |$)/;

/**
 * Lazy, so that words which END or LEDGER can match stay out of the name: "Ali ka khata dikhao"
 * gives "ali".
 */
const NAME = '(?<name>.+?)';
const LEDGER = '(?:ledger|khaa?ta|outstanding|account|balance|hisaa?b|statement|udh?a+r|baqaya)';
const SHOW = "(?:(?:please |show |open |view |see |give |mein |us |print |what is |what's )*)";
const END = '(?: (?:dikhao|dikhain|dikhaein|batao|bataein|kya hai|kya hain|kitna|hai|hain|please|دکھائیں|بتائیں))*$';
/** What money is for, perhaps with whose it is: "kiraya", "dukan ka kiraya", "bijli ka bill". */
const FOR_WHAT =
  '(?:\\S+ (?:ka|ki|ke) )?(?:k[ia]?raya|rent|salary|tankhwah?|mazdoori|ujrat|fees?|commission|کرایہ|تنخواہ|مزدوری|فیس|کمیشن)|\\S+ (?:ka|ki|ke) (?:bill|بل)';
/**
 * Each pattern spans the whole sentence and has a group called name. Questions about the stock of
 * an item are here as well, and put the item where a party's name would go.
 */
const LEDGERS = [
  `^${SHOW}(?:the )?${LEDGER} (?:of|for) ${NAME}${END}`,
  `^${SHOW}(?:ledger|khaa?ta) ${NAME}${END}`,
  `^${SHOW}${NAME}(?:'s|’s| ka| ki| ke) ${LEDGER}${END}`,
  `^how much (?:does|do|did|has) ${NAME} owe(?: us| mein| me)?$`,
  `^what does ${NAME} owe(?: us| mein| me)?$`,
  `^${NAME} owes?(?: us| mein| me)? how much$`,
  `^(?:how much|what) do (?:i|we) owe (?:to )?${NAME}$`,
  `^(?:us |i |mein )*kitn[aei] (?:udh?a+r|baqaya|ba+qi|khata|paise|paisay) (?:hai |hain |len[aei]y? |den[aei]y? )*${NAME} (?:ka|ki|ke|ko|se|par)${END}`,
  `^(?:us |i |mein )*${NAME} (?:ka|ki|ke|ko|se|par) (?:kitn[aei] )?(?:udh?a+r|baqaya|ba+qi|paise|paisay) (?:kitn[aei] )?(?:hai|hain|len[aei]y?|den[aei]y?)${END}`,
  `^${NAME} kitn[aei] (?:bach[aei]|ba+qi|reh|pari|para|pare|mojood|maujood)(?: gay[aei]| gai)?${END}`,
  // "Kiraya Ali ko dena hai" says for what Ali gets money, and asks nothing.
  `^(?:us |i |mein |(?:paise|paisay|rupay|udh?a+r|baqaya) )*(?!(?:${FOR_WHAT}) )${NAME} ?(?:se|ko|ne) (?:kitn[aei] )?(?:paise |paisay |rupay |udh?a+r )?(?:len|den)[aei]y?${END}`,
  `^${SHOW}${NAME} ${LEDGER}${END}`,
  `^${SHOW}(?:the )?stock (?:of|for) ${NAME}${END}`,
  `^${SHOW}${NAME} ka stock${END}`,
  `^how (?:much|many) ${NAME} (?:is |are )?(?:left|remaining|in stock|available)$`,
  `^how (?:much|many) (?:[a-z]+ of )?${NAME} (?:do (?:i|we) have|is there|is left|is in stock)$`,
  `^${NAME} kitn[aei] (?:hai|hain)$`,
].map((pattern) => new RegExp(pattern));
