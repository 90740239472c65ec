/*
 * Reads sentences about service jobs and gives a command to create a job, invoice it or change its
 * status. The sentence is first normalised, and questions or sentences about money are turned away
 * with null. The readers for a new job, an invoice and a status then run in that order, and the
 * first result other than null wins, even if it is a question to the user. The work of a new job
 * is split into parts, each of which must give a clear quantity and price.
 */
import { asGiven, nameGiven } from './clause.ts';
import { blankCommand, blankCommandLine, type Command, type CommandLine } from './command.ts';
import { namedDays } from './days.ts';
import { priceOfOne } from './goods-lines.ts';
import type { Answer, Sentence } from './sentence.ts';
import { isKnownParty } from './words.ts';
import { ASK_WORK, isDoubtful, isQuestion, withoutCourtesy, workSentence } from './work-words.ts';
import { withCounts, workedTime } from './worked-time.ts';

const ASK_COLON = 'Write a colon behind the name, for example "new job for Bilal: AC repair 2 hours at 1500".';
const ASK_LINE = 'Say how much work it is and what it costs, for example "AC repair 2 hours at 1500".';
const ASK_JOB = 'A job is invoiced as it is saved. Say its number and nothing else, for example "invoice job 12".';
const ASK_STEP = 'Say what becomes of the job, for example "job 12 is finished" or "invoice job 12".';
const ASK_DAY = 'Say one day that has come already, for example "yesterday" or "20 december".';

/** "New job for Bilal: AC repair 2 hours at 1500", "job J-12 is finished", "invoice job J-12". */
export function readJob({ original, text, today }: Sentence): Answer {
  const said = workSentence(text);
  if (!/(?<=^|\s)(?:job|j(?:ob)?-\d+)(?=$|\s)/.test(said) || isQuestion(original)) return null;
  if (MONEY.test(said)) return null;
  const sentence = { original, text: said, today };
  // A question from one reader ends the chain, since `??` only passes null on. ASK_STEP is the
  // last resort for a sentence that names a job by number but says nothing readable about it.
  const answer =
    readNew(sentence) ?? readInvoice(sentence) ?? readStatus(sentence) ?? (ABOUT.test(said) ? ASK_STEP : null);
  // Doubtful wording holds back a finished command only; questions and null pass through
  // unchanged.
  return answer && typeof answer !== 'string' && isDoubtful(said) ? ASK_WORK : answer;
}

/** "Job 12 …", with no amount. */
const ABOUT = /^(?!.*\d{3,}$)(?:\S+ )?job (?:(?:no|number) )?#?(?:j(?:ob)?-)?\d+(?=$|\s)/;

const MONEY =
  /(?<=^|\s)(?:received?|recvd|recd|paid|payment|sold|bought|refund(?:ed)?|spent|kharch|mile|advance|deposit|expense|debit|credit)(?=$|\s)/;

// Which job

/** "Job 12", "JOB-000012", "Bilal's job". */
const WHICH = String.raw`(?:(?:the )?(?:service )?job(?: (?:no\.?|number))? ?#?(?<number>(?:j(?:ob)?-)?\d+)|(?<code>j(?:ob)?-\d+)|(?<owner>.+?) (?:ka|ki|ke) (?:service )?job|(?:the )?(?:service )?job (?:of|for) (?<name>.+?))(?: (?:ka|ki|ke|ko|par))?`;

/**
 * Takes the named groups of WHICH, where either a reference or a party is filled. A party with a
 * digit, a comma, "new" or a joining "and" is refused, because it is probably more than one name.
 */
function jobOf(original: string, groups: Readonly<Record<string, string | undefined>>): Partial<Command> | null {
  const { number, code, owner, name } = groups;
  const reference = number ?? code;
  const party = owner ?? name;
  if (party && /\d|(?<=^|\s)(?:and|aur|new)(?=$|\s)|,/.test(party)) return null;
  return {
    reference: reference ? asGiven(original, reference) : null,
    party_name: party ? nameGiven(original, party) : null,
  };
}

// What became of it

const STATUSES: readonly (readonly [status: string, words: string])[] = [
  ['completed', 'completed'],
  ['in_progress', 'started|start|in progress|chal raha|jari'],
  ['scheduled', 'scheduled|schedule'],
  ['cancelled', 'cancel'],
];
const LITTLE = '(?:is|as|has|been|was|now|all|mark|set|to|status|kaam|ka|ki|ko|work|on|hain?|ho|gaya|gayi|please|the)';
/**
 * Two patterns for each status, one with the job first ("job 12 is completed") and one with the
 * status first ("start job 12"). Both are anchored at each end, so a word outside LITTLE prevents
 * a match.
 */
const STEPS = STATUSES.flatMap(([status, words]) =>
  [
    `^(?:${LITTLE} )*${WHICH}(?: ${LITTLE})* (?:${words})(?: ${LITTLE})*$`,
    `^(?:${LITTLE} )*(?:${words}) (?:${LITTLE} )*${WHICH}$`,
  ].map((pattern) => [status, new RegExp(pattern)] as const),
);

function readStatus({ original, text }: Sentence): Answer {
  const said = withoutCourtesy(text);
  // "Job 12 ho gaya"
  const done = /^(.+) (?:ho|done) (?:gaya|gayi|chuka)(?: hain?| hai)?$/.exec(text);
  // "Job 12 ho gaya" is rewritten as "job 12 completed". A sentence that already fits a status is
  // left alone, so "job 12 cancel ho gaya" stays cancelled.
  const all = done && !STEPS.some(([, words]) => words.test(said)) ? `${done[1]} completed` : said;
  for (const [status, words] of STEPS) {
    const groups = words.exec(all)?.groups;
    const job = groups && jobOf(original, groups);
    if (job) return { ...blankCommand('service.jobstatus'), ...job, service: { status } };
  }
  return null;
}

// Its invoice

const INVOICE = '(?:invoice|bill)';
const MAKE = '(?:make|create|prepare|generate|send|issue|write|raise)';
const INVOICED = [
  `^(?:${MAKE} )?(?:an? |the )?${INVOICE} (?:for |of |against )?${WHICH}$`,
  `^${WHICH} (?:ka |ki )?${INVOICE}(?: (?:bana|banao|banado|banaen|banaein|banayein|بنا|بنائیں|بناؤ))*$`,
].map((pattern) => new RegExp(pattern));

function readInvoice({ original, text, today }: Sentence): Answer {
  const { text: dayless, days } = namedDays(text, today);
  const said = withoutCourtesy(dayless);
  const groups = INVOICED.map((words) => words.exec(said)?.groups).find(Boolean);
  const job = groups && jobOf(original, groups);
  // Reached when more than the job is said, as in "invoice job 12 with 2 filters".
  if (!job) return /^(?:invoice|bill) (?:.* )?job(?: |$)/.test(said) ? ASK_JOB : null;
  const [date = null] = days;
  // One day at most, and not a null one or one after today. Without a day the date is null.
  if (days.length > 1 || (days.length === 1 && (date === null || date > today))) return ASK_DAY;
  return { ...blankCommand('service.jobinvoice'), ...job, date };
}

// A new one

const NEW = '(?:new|add|create|make|open|register|save|ek|an?|the|please|service)';
/**
 * Tried in order. The first pattern takes "new job ac repair for bilal", with the work before the
 * name; its lookahead leaves "new job for bilal" to the second, whose rest namedIn has to divide.
 */
const CREATED = [
  new RegExp(`^(?:${NEW} )+job (?!for |of |to )(?<work>[^:]+) for (?<name>[^\\d:]+)$`),
  new RegExp(`^(?:${NEW} )+job(?: (?:for|of|to))? (?<rest>.+)$`),
  /^job for (?<rest>.+)$/,
  new RegExp(`^(?<name>\\D+?) (?:keliye|ka|ki|ke) (?:${NEW} )*new (?:service )?job(?: :)?(?: (?<work>.+))?$`),
  new RegExp(`^(?:${NEW} )+job$`),
];

function readNew({ original, text }: Sentence): Answer {
  const said = withoutCourtesy(text);
  // The last pattern has no named groups, so a match has `groups` undefined. The empty object
  // keeps a bare "new job" from looking like no match.
  const groups = CREATED.map((words) => words.exec(said)?.groups ?? (words.test(said) ? {} : undefined)).find(Boolean);
  // "Add job 12" points at an existing number, so the invoice and status readers get their turn.
  if (!groups || /^#?\d|^j(?:ob)?-\d/.test(groups.rest ?? '')) return null;
  const named = groups.rest === undefined ? groups : namedIn(groups.rest);
  if (!named) return ASK_COLON;
  const lines = named.work ? linesIn(named.work, original) : [blankCommandLine()];
  if (!lines) return ASK_LINE;
  const party = named.name?.replace(/^(?:customer|client|gahak) | (?:ka|ki|ke|keliye|ko)$/g, '');
  return {
    ...blankCommand('service.jobcreate'),
    party_name: party ? nameGiven(original, party) : null,
    lines,
    service: {},
  };
}

/** "Bilal: AC repair". Without a colon, only the name of a known customer shows where the work begins. */
function namedIn(rest: string): { name?: string; work?: string } | undefined {
  const [, name, work] = /^([^:]+?) ?(?: :|,| -) (.+)$/.exec(rest) ?? [];
  if (name && !/\d/.test(name)) return { name, ...(work && { work }) };
  const [first = '', ...others] = rest.split(' ');
  if (isKnownParty(first)) {
    const known = others.join(' ').replace(/^(?:for|keliye|ka|ki|ke) /, '');
    return { name: first, ...(known && { work: known }) };
  }
  // With an unknown name and no separator, a number shows that work is mixed in, but not where it
  // begins. Without a number the whole rest is the name.
  return /\d/.test(rest) ? undefined : { name: rest };
}

const FIGURE = String.raw`(\d[\d,]*(?:\.\d+)?)`;
/**
 * A comma splits only before a space, so "1,500" stays whole. "And" splits only behind a number,
 * "each" or hours, so "cleaning and oiling 2 hours" is one line.
 */
const AND = /[,;] |(?<=\d|each|hours?|hrs?|ghant[aey]) (?:and|aur) /;

function linesIn(work: string, original: string): CommandLine[] | undefined {
  const lines = work.split(AND).map((part) => lineOf(part.trim(), original));
  // One unclear part rejects the whole list, so no line is lost silently.
  return lines.every((line) => line !== undefined) ? lines : undefined;
}

/** Undefined where a number isn't clear: in "AC repair 2" it may be the quantity or the price. */
function lineOf(part: string, original: string): CommandLine | undefined {
  let { text, minutes, rate } = workedTime(
    withCounts(part.replace(/(?<=^|\s)(?:rs\.?|rupees|rupay|pkr)(?=$|\s)/g, '').replace(/\s+/g, ' ')),
  );
  // Cuts the match out of `text` and returns its figure without commas. Each call sees only what
  // the earlier ones left, so the order of calls decides what a number means.
  const take = (pattern: string) => {
    const found = new RegExp(`(?<=^|\\s)${pattern}(?=$|\\s)`).exec(text);
    if (found) text = text.replace(found[0], ' ').replace(/\s+/g, ' ').trim();
    return found?.[1]?.replaceAll(',', '') ?? null;
  };
  // "2 filters for 1000" has the total 1000 and the count 2, which leaves "filters" at 500 each.
  // "3 filters for 1000" can't be shared exactly and is rejected below.
  const total = take(`(?:for|total) ${FIGURE}`);
  rate ??= take(`(?:at|@|par) ?${FIGURE}(?: (?:each|per|par|only))*`);
  const count = minutes === null ? take(`(?<=^)${FIGURE}(?: x)?`) : hoursOf(minutes);
  if (minutes !== null && count === null) return undefined;
  const quantity = count ?? '1';
  // A number of three digits or more is a price: no job has so many of anything.
  if (!total && !rate) rate = take(String.raw`(\d[\d,]{2,}(?:\.\d+)?)$`);
  // A digit left over means that a number was not understood. The text must also hold a letter of
  // some script, and a total beside a rate is ambiguous.
  if (/\d/.test(text) || !/\p{L}/u.test(text) || (total && rate)) return undefined;
  const unit_price = total ? priceOfOne(total, quantity) : rate;
  if (total && !unit_price) return undefined;
  const item = text.replace(/^(?:of|ka|ki|ke) | (?:of|ka|ki|ke|for|at)$/g, '');
  return { ...blankCommandLine(), item_name: asGiven(original, item), quantity, unit_price };
}

function hoursOf(minutes: string): string | null {
  // Accepts only hours that fit in four decimals: 90 minutes give "1.5", while 50 give 0.8333… and
  // so null. The inner toFixed removes floating-point noise before the integer check.
  const hours = Number(minutes) / 60;
  return Number.isInteger(Number((hours * 10_000).toFixed(6))) ? String(Number(hours.toFixed(4))) : null;
}
