import { LONGEST_INSTRUCTION, type Naming } from '../../../packages/shared/text-lengths.ts';
import { type ReadingDay, readInstruction } from './read-instruction.ts';

const MOST_INSTRUCTIONS = 10;

/** The words with which an instruction begins. "Then" starts a new one only before these. */
const STARTS =
  'sold|bought|activate budget|set budget|revise budget|review user|review permissions|record|accrue|prepay|recognize|schedule prepaid|staff advance|settle staff advance|reimburse|collect|receive|received|pay supplier|paid supplier|show|open|sale|purchase|service|stock|transfer|deposit|withdraw|register|acquire|dispose|depreciate|production|issue production|complete production|plan production|create|add|update|edit|archive|close period|lock period|opening|budget|debit|reverse sale|correct sale|reverse purchase|correct purchase|reverse stock|reverse bank movement|opening bank|import statement|match statement|return';
const URDU_STARTS = 'بجٹ ورژن|سروس جاب|سروس بکنگ|عملے کی رسائی|بی او ایم|مواد کی ضروریات';
const COURTESY = String.raw`(?:please|kindly),?\s+|barah\s+e\s+karam\s+|براہِ? کرم\s+|مہربانی کر کے\s+`;
const STARTS_INSTRUCTION = new RegExp(
  String.raw`^(?:(?:${COURTESY})?(?:${STARTS})(?!\w)|(?:${URDU_STARTS})(?!\S))`,
  'i',
);

/** A line of hyphens, the heading of a further instruction, or a word that leads to one. */
const MARKER =
  /\r?\n[ \t]*-{3,}[ \t]*(?:\r?\n|$)|\r?\n[ \t]*next instruction:[ \t]*|(?:;\s*)?(?:\b(?:then|phir)\b|پھر|اس کے بعد)\s+/gi;
const EXPLICIT = /-{3}|Next instruction:|;/;

/** What stands between two instructions that people say in one breath. */
const JOINT = /(?:[,;.۔،]\s*|\s+)(?:(?:and|&|also|aur|اور|then|phir|پھر)\s+)+|[,;۔،]\s+|\.\s+(?=\D)|\s*\n\s*/gi;
const MOST_JOINTS = 12;

/** Words that refer to what was said before, so that a part with one of them can't stand alone. */
const LEANS = /(?<=^|\s)(?:him|her|them|it|back|us ?ko|usay|un ?ko|wapas|اسے|اس کو|انہیں|واپس)(?=$|[\s.۔])/i;

/** Replaces each character of a quoted name, so that no marker is found in it and positions stay the same. */
const QUOTED = '\0';

/**
 * The instructions of a text, in their order and in the person's own words. Fails with a sentence where one would be lost or
 * cut in two.
 */
export function splitAccountingInstructions(input: string): readonly string[] {
  if (typeof input !== 'string' || !input.trim() || input.length > LONGEST_INSTRUCTION) {
    throw new Error('Enter instructions of at most 8,000 characters.' satisfies Naming<typeof LONGEST_INSTRUCTION>);
  }
  const parts: string[] = [];
  let start = 0;
  for (const { 0: marker, index } of withoutQuoted(input).matchAll(MARKER)) {
    const end = index + marker.length;
    if (!EXPLICIT.test(marker) && !STARTS_INSTRUCTION.test(input.slice(end).trimStart())) continue;
    const part = input.slice(start, index).trim();
    if (!part) throw new Error('Each instruction needs its own details. No empty instruction was discarded.');
    parts.push(part);
    start = end;
  }
  const last = input.slice(start).trim();
  if (!last) throw new Error('Complete the final instruction before reviewing.');
  parts.push(last);
  if (parts.length > MOST_INSTRUCTIONS) {
    throw new Error('Review at most 10 separate instructions at a time. None were truncated.');
  }
  return parts;
}

/**
 * Also splits at words such as "and": "received 5000 from Bilal and paid 2000 to Akram". Only where the text makes no sense as
 * one instruction, and each part does by itself.
 */
export function splitSpokenInstructions(input: string, day: ReadingDay): readonly string[] {
  const parts = splitAccountingInstructions(input).flatMap((part) => takenApart(part, day));
  return parts.length > MOST_INSTRUCTIONS ? splitAccountingInstructions(input) : parts;
}

function takenApart(text: string, day: ReadingDay): readonly string[] {
  const joints = [...withoutQuoted(text).matchAll(JOINT)].slice(0, MOST_JOINTS + 1);
  if (joints.length === 0 || joints.length > MOST_JOINTS || commandOf(text, day)) return [text];
  const ends = [...joints.map(({ index }) => index), text.length];
  const starts = [0, ...joints.map(({ 0: joint, index }) => index + joint.length)];
  /** How the text goes on from each joint. The longest part that makes sense comes first: "cash and carry" is one name. */
  const rests: (readonly string[] | null)[] = [...starts.map(() => null), []];
  for (let from = starts.length - 1; from >= 0; from -= 1) {
    for (let to = ends.length - 1; to >= from && !rests[from]; to -= 1) {
      const rest = rests[to + 1];
      const part = text.slice(starts[from], ends[to]).trim();
      if (rest && commandOf(part, day)) rests[from] = [part, ...rest];
    }
  }
  const parts = rests[0] ?? [text];
  // If only some parts have a day, it may be meant for all of them.
  const dated = parts.filter((part) => commandOf(part, day)?.date);
  const isClear = dated.length === 0 || dated.length === parts.length;
  // The same goes for "from the bank".
  const commands = parts.map((part) => commandOf(part, day));
  const isShared =
    commands.some((command) => command?.settlement?.method === 'bank' || command?.settlement?.source_name) &&
    commands.some((command) => command && !command.settlement && !command.payment_method);
  return isClear && !isShared && !parts.some((part) => LEANS.test(part)) ? parts : [text];
}

const commandOf = (text: string, day: ReadingDay) => (text ? readInstruction(text, day).command : undefined);

function withoutQuoted(text: string): string {
  let [copy, isQuoted, isEscaped] = ['', false, false];
  for (const character of text.split('')) {
    const isMark = character === '"';
    if (isMark && !isEscaped) isQuoted = !isQuoted;
    copy += isMark || isQuoted ? QUOTED : character;
    isEscaped = character === '\\' && !isEscaped;
  }
  if (isQuoted) throw new Error('Close the quoted name or detail before reviewing the instructions.');
  return copy;
}
