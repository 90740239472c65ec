/*
 * Turns a sentence about an appointment into a command that books, cancels or moves it, into a
 * question back to the user, or into null when it is about something else. `readBooking` screens
 * the sentence, cuts out a reference number and hands the rest to one of three readers. Each
 * reader first lets `comingTime` take out the day and time, and only then has `peopleIn` sort the
 * remaining words into customer, staff and service. That order matters, because a digit that is
 * still there after the time is gone counts as something not understood.
 */
import { nameGiven } from './clause.ts';
import { type ComingTime, comingTime, startText } from './coming-time.ts';
import { blankCommand, blankCommandLine, type Command } from './command.ts';
import type { Answer, Sentence } from './sentence.ts';
import { isKnownParty } from './words.ts';
import { ASK_WORK, isDoubtful, isQuestion, withoutCourtesy, workSentence } from './work-words.ts';

export const ASK_TIME = 'Say one day and one time, for example "tomorrow at 4 pm" or "1 january 11 am".';
const ASK_ONE_BOOKING = 'Say one appointment at a time, with one customer and one service.';
const ASK_STEP =
  'Say whether the appointment is new, moved or cancelled, for example "book Sana" or "move Sana\'s appointment".';

/**
 * "Book Sana for a facial with Hina tomorrow at 4", "move Sana's appointment to friday 11", "cancel Ali's booking". Unlike
 * what is posted, appointments lie ahead. Null for a sentence about something else.
 */
export function readBooking({ original, text, today }: Sentence, timezone: string): Answer {
  const said = withoutCourtesy(workSentence(text));
  // At most one of the two groups is filled: "cancel apt-12" fills `code`, "cancel booking 12"
  // fills `number`.
  const [, code, number] = REFERENCE.exec(said) ?? [];
  const reference = code ?? number;
  // A reference is enough to show that an appointment is meant. Further on, `isNamed` often
  // decides between asking the user and returning null for an unclear sentence.
  const isNamed = reference !== undefined || BOOKING.test(said);
  // A word for money or for showing wins even over the word "appointment", so "booking advance
  // 500" gives null. "Cancel sana" does too, as it has neither a reference, nor the word
  // "booking", nor an opening from `BOOKS`.
  if (MONEY.test(said) || SHOWN.test(said) || isQuestion(original) || (!isNamed && !BOOKS.test(said))) return null;
  // The reference has to go before the readers run: its digits would be taken for a time or for a
  // leftover number, and "cancel booking 12" would end in a question.
  const rest = said.replace(REFERENCE, ' ').replace(/\s+/g, ' ').trim();
  if (KEPT.test(said)) return isNamed ? ASK_STEP : null;
  // Cancelling is tested before moving, and whatever is neither counts as a new booking.
  // "Reschedule sana to friday" gets past the check above through `BOOKS`, but is read by `moved`.
  const read = CANCELS.test(said) ? cancelled : MOVES.test(said) ? moved : booked;
  const answer = read({ original, text: rest, today }, timezone, isNamed);
  if (answer === null || typeof answer === 'string') return answer;
  // Asked only once a reader has produced a command, so that a more exact question from the reader
  // comes first.
  if (isDoubtful(said)) return ASK_WORK;
  return { ...answer, reference: reference?.toUpperCase() ?? null };
}

/**
 * Bounded by spaces instead of `\b`, so "booking-fee" doesn't count, and neither does the plural
 * "bookings".
 */
const BOOKING = /(?<=^|\s)(?:appointment|booking)(?=$|\s)/;
/** Only behind "cancel", "reschedule" or "move" does "booking 12" name a number, and not twelve o'clock. */
const REFERENCE =
  /(?<=^|\s)(?:(?:the )?(?:appointment|booking) )?(apt-\d+)(?=$|\s)|(?<=^(?:cancel|reschedule|move) (?:the )?)(?:appointment|booking)(?: (?:no\.?|number))? ?#?(\d+)(?=$| to )/;
/**
 * Openings that suggest an appointment without naming one. The `(?!\d)` keeps out "book 5000", and
 * the last choice is for sentences that end in the verb.
 */
const BOOKS = /^(?:book|schedule|reserve|reschedule) (?!\d)|^move \S+_ to | book$/;
/**
 * "Cancel" counts anywhere in the sentence, but "delete", "remove" and "drop" only as its first
 * word.
 */
const CANCELS = /(?<=^|\s)cancel(?=$|\s)|^(?:delete|remove|drop) /;
/** That an appointment has begun, ended or been missed is noted on its page. */
const KEPT = /^(?:mark|confirm) |(?<=^|\s)(?:completed|started|confirmed|arrived|no show|noshow)(?=$|\s)/;
const MOVES = /(?<=^|\s)reschedule(?=$|\s)|^(?:move|change|push|bring|transfer) /;
const MONEY =
  /(?<=^|\s)(?:received?|recvd|recd|paid|pay|payment|sold|bought|refund(?:ed)?|spent|kharch|mile|advance|deposit|rs|rupay|rupees|expense|bill|invoice|job|record|debit|credit)(?=$|\s)/;

/** A number too long for an hour. */
const AMOUNT = /\d{3}|\d,\d/;
const SHOWN =
  /^(?:show|list|see|view|open|print|check|send|call|dikhao|دکھائیں)(?=$|\s)|(?<=^|\s)(?:reminder|sms|whatsapp|message)(?=$|\s)/;

type Read = (sentence: Sentence, timezone: string, isNamed: boolean) => Answer;

/**
 * The time is read first because a sentence that doesn't say "appointment" must prove itself by a
 * time or a member of staff. With only a day it gets a question, and with neither it is left
 * alone.
 */
const booked: Read = ({ original, text, today }, timezone, isNamed) => {
  const when = comingTime(text, today);
  const people = peopleIn(when.text);
  // "Book rent" and "book 5000" mean the books, not an appointment.
  if (!isNamed && !when.time && !people?.staff) return when.day && !AMOUNT.test(when.text) ? ASK_TIME : null;
  // Three digits in a row, or a comma between digits, look like money. This gives null even where
  // the word "booking" was said.
  if (AMOUNT.test(when.text)) return null;
  if (when.isUnclear) return ASK_TIME;
  // A short number that `comingTime` left behind may be a badly written time, so it is worth a
  // question only if an appointment was named.
  if (/\d/.test(when.text)) return isNamed ? ASK_TIME : null;
  if (!people) return ASK_ONE_BOOKING;
  const { isOwned, staff, item } = people;
  // "Sana ki appointment" with a time may be a new appointment or a change to an old one. Without
  // staff, a service or a word such as "book" there is no telling, so the user is asked.
  if (isOwned && !staff && !item && !/(?<=^|\s)(?:book|new|schedule|make|fix)(?=$|\s)/.test(text)) return ASK_STEP;
  return {
    ...commandOf('service.booking', original, people),
    service: { ...serviceOf(original, people), starts_at: startText(when, timezone), duration_minutes: when.minutes },
  };
};

/**
 * Here the day and time only help to find an existing appointment, so unlike in `booked` their
 * absence raises no question.
 */
const cancelled: Read = ({ original, text, today }) => {
  const when = comingTime(text, today);
  const people = peopleIn(when.text);
  if (when.isUnclear) return ASK_TIME;
  if (!people || /\d/.test(when.text)) return ASK_ONE_BOOKING;
  return {
    ...commandOf('service.bookingcancel', original, people),
    service: { ...serviceOf(original, people), booked_at: bookedAt(when) },
  };
};

const moved: Read = ({ original, text, today }, timezone, isNamed) => {
  // These verbs aren't in `GENERAL`, so `peopleIn` would take "move" for part of a name if they
  // stayed.
  const verbless = text.replace(
    /(?<=^|\s)(?:reschedule|move|change|push|bring|transfer|forward|back|up)(?=$|\s)/g,
    ' ',
  );
  // "Sana's appointment from tomorrow to friday", "sana ki appointment jumme ko"
  const at = verbless.lastIndexOf(' to ');
  // What stands before the split tells which appointment is meant, what follows is the new time.
  // Without " to " the split falls right behind the word "appointment" or "booking".
  const end = at < 0 ? verbless.search(/(?<=appointment|booking)(?=$|\s)/) : at;
  if (end < 0) return isNamed ? ASK_TIME : null;
  // `BEFORE` has "from" as a sign of the staff, so it is dropped before the old time and the
  // people are read.
  const old = comingTime(verbless.slice(0, end).replace(/(?<=^|\s)from (?=\S)/, ' '), today);
  // A bare hour gets "at" in front: "move sana's appointment to 4" passes on "at 4".
  const next = comingTime(
    withoutCourtesy(verbless.slice(end).replace(/^ to /, '').trim()).replace(/^\d{1,2}$/, 'at $&'),
    today,
  );
  const isTime = next.day !== null || next.time !== null;
  // "Move the booking deposit to the bank" is about money.
  if (!isTime && !isNamed) return null;
  // Only the part before the split is searched for people. The new part may hold nothing but a
  // time and little words, so "to hina" ends in `ASK_TIME`.
  const people = peopleIn(old.text);
  if (old.isUnclear || next.isUnclear || !isTime || !/^(?:(?:par|ko|at|time|for|pe|§)(?: |$))*$/.test(next.text))
    return ASK_TIME;
  if (!people || /\d/.test(old.text)) return ASK_ONE_BOOKING;
  return {
    ...commandOf('service.reschedule', original, people),
    service: {
      ...serviceOf(original, people),
      booked_at: bookedAt(old),
      starts_at: startText(next, timezone),
      duration_minutes: next.minutes,
    },
  };
};

/** Which appointment is meant: its day, its time or both. */
const bookedAt = ({ day, time }: ComingTime): string | null => [day, time].filter(Boolean).join(' ') || null;

const commandOf = (operation: string, original: string, { party, item }: People): Command => ({
  ...blankCommand(operation),
  party_name: party ? nameGiven(original, party) : null,
  lines: [{ ...blankCommandLine(), item_name: item }],
});

const serviceOf = (original: string, { staff }: People) => ({ staff_name: staff ? nameGiven(original, staff) : null });

interface People {
  readonly party: string | null;
  readonly staff: string | null;
  readonly item: string | null;
  /** "Sana's appointment" */
  readonly isOwned: boolean;
}

/**
 * A run of words and the part it plays. The role is "object" where no little word marks it.
 */
interface Said {
  readonly role: 'object' | 'for' | 'of' | 'whom' | 'with';
  readonly words: string;
  /** Behind "a" or "an" stands no person: "a facial". */
  readonly isThing: boolean;
}

/** The little words for a role stand before the phrase in English, and behind it in Urdu. */
const BEFORE = new Map<string, Said['role']>([
  ['for', 'for'],
  ['of', 'of'],
  ...'with under from'.split(' ').map((word) => [word, 'with'] as const),
]);
/**
 * Such a word ends the phrase in front of it and gives it its role, even over one set by a word
 * from `BEFORE`.
 */
const BEHIND = new Map<string, Said['role']>([
  ['keliye', 'for'],
  ...'ko ne'.split(' ').map((word) => [word, 'whom'] as const),
  ...'ka ki ke kay k'.split(' ').map((word) => [word, 'of'] as const),
  ...'with_ se'.split(' ').map((word) => [word, 'with'] as const),
]);
/** Words that name neither a person nor a service. */
const GENERAL = new Set(
  `book booked schedule reserve fix set make create add new give arrange put get appointment booking cancel slot service
the an please up in on at time kar karo hain hai , : § mein to wants want needs chahiye chahye customer client gahak
dena deni lena leni karna karni rakhna rakhni rahi raha rahe di wali wala delete remove drop is was been has this
his her their my our uski uska inki unki mera meri`.split(/\s+/),
);

/** The customer, the member of staff and the service of an appointment; undefined where the text names several. */
function peopleIn(text: string): People | undefined {
  const all = phrasesIn(text);
  const of = (wanted: (phrase: Said) => boolean) => all.filter(wanted);
  const staff = of(({ role }) => role === 'with');
  const things = of(({ role, isThing }) => role !== 'with' && isThing);
  const others = of(({ role, isThing }) => role !== 'with' && !isThing);
  const party =
    others.find(({ words }) => isKnownParty(words)) ?? others.find(({ role }) => role === 'whom') ?? others[0];
  // People who aren't the customer count as services. In "book sana for facial", with neither name
  // known, "sana" comes first and is the customer, and "facial" becomes the item. A second
  // customer therefore shows up as one item too many.
  const items = [...things, ...others.filter((one) => one !== party)];
  const isSeveral = /(?<=^|\s)(?:and|aur|all|every|sab|saari|sari|tamam)(?=$|\s)/.test(text);
  if (staff.length > 1 || items.length > 1 || isSeveral) return undefined;
  return {
    party: party?.words ?? null,
    staff: staff[0]?.words ?? null,
    item: items[0]?.words ?? null,
    isOwned: party?.role === 'of',
  };
}

/**
 * Goes through the words once, collecting a phrase until a little word ends it. "Book sana for
 * facial with hina" gives "sana" as object, "facial" as for and "hina" as with. A general word
 * also ends a phrase, but leaves the role alone while no words have been collected, as in "for the
 * facial".
 */
function phrasesIn(text: string): readonly Said[] {
  const phrases: Said[] = [];
  let role: Said['role'] = 'object';
  let words: string[] = [];
  let isThing = false;
  const close = (as = role) => {
    if (words.length > 0) phrases.push({ role: as, words: words.join(' '), isThing });
    [role, words, isThing] = ['object', [], false];
  };
  for (const token of text.replace(/[,;]/g, ' , ').split(/\s+/)) {
    const [before, behind] = [BEFORE.get(token), BEHIND.get(token)];
    if (behind) close(behind);
    else if (before) {
      // Close first: `close` resets the role to "object" and would wipe out the new one.
      close();
      role = before;
    } else if (token === 'a' || token === 'an') {
      // "For a facial"
      if (words.length > 0) close();
      // Set after `close`, which clears it. In "for a facial" nothing is closed, so the role "for"
      // is kept.
      isThing = true;
    } else if (!GENERAL.has(token)) words.push(token);
    else if (words.length > 0) close();
  }
  // The last phrase usually has no little word behind it to end it.
  close();
  return phrases;
}
