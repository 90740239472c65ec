/** A stretch of a line that is read in one direction. Its characters stand in the order in which they are typed. */
export interface TextRun {
  readonly text: string;
  readonly rtl: boolean;
}

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;
const DIGIT = /[0-9²³¹\u0660-\u0669\u06f0-\u06f9]/;
const LETTER = /\p{L}/u;
/** Between two digits, part of the number: 2.5, 0300-1234567, 31/12/2026 and ۲٫۵ keep their order in Urdu. */
const INSIDE_NUMBER = /[.,:/+\-\u066b\u066c]/;

/** Before a number that nothing stands against: what is below zero. */
const SIGN = /[+\-\u2212]/;
const FREE = /^[\s([{]?$/;

/** Next to a digit, part of the number too: 10%, $5 and #123 keep their sign on its side. */
const BESIDE_NUMBER = /[#%$¢£¥°±\u066a\u2030\u20a0-\u20cf]/;

const CLOSING: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}' };

/** The first letter decides how a line is read; digits and signs don't. */
export function paragraphRtl(text: string): boolean {
  const letter = [...text].find((point) => /[RL]/.test(classOf(point)));
  return letter !== undefined && classOf(letter) === 'R';
}

/**
 * The runs of one line from left to right, as they are drawn: the Unicode bidirectional algorithm for text without
 * embeddings. `rtl` is how the paragraph is read that the line belongs to.
 */
export function visualRuns(line: string, rtl = paragraphRtl(line)): TextRun[] {
  const points = [...line];
  const classes = resolveClasses(points, rtl ? 'R' : 'L');
  const levels = Array.from(classes, (kind) => levelOf(kind, rtl));
  const runs: TextRun[] = [];
  // Where the next run goes: behind all, or, among runs that are read from the right, before them.
  let place = 0;
  for (let start = 0, end = 0; start < points.length; start = end) {
    const level = levels[start];
    while (end < points.length && levels[end] === level) end += 1;
    const run = { text: points.slice(start, end).join(''), rtl: level === 1 };
    if (level === 0) place = runs.push(run);
    else runs.splice(place, 0, run);
  }
  return runs;
}

/** R and L are letters, E is a number, N has no direction of its own. */
function classOf(point: string): 'R' | 'L' | 'E' | 'N' {
  if (DIGIT.test(point)) return 'E';
  if (RIGHT_TO_LEFT.test(point)) return 'R';
  return LETTER.test(point) ? 'L' : 'N';
}

/** One letter for each character. None is N any more. */
function resolveClasses(points: readonly string[], paragraph: 'R' | 'L'): string {
  const isDigit = (at: number) => DIGIT.test(points[at] ?? '');
  const isInNumber = (at: number) => {
    const [before, after] = [isDigit(at - 1), isDigit(at + 1)];
    const sign = points[at] ?? '';
    if (after && SIGN.test(sign) && FREE.test(points[at - 1] ?? '')) return true;
    return (before && after && INSIDE_NUMBER.test(sign)) || ((before || after) && BESIDE_NUMBER.test(sign));
  };
  const classes = points
    .map((point, at) => (isInNumber(at) ? 'E' : classOf(point)))
    .join('')
    // A number belongs to the Latin word before it.
    .replace(/([RL]|^)[^RL]*/g, (part, letter) => ((letter || paragraph) === 'L' ? part.replaceAll('E', 'L') : part));
  // What stands between two directions goes with the paragraph.
  return resolveBrackets(points, classes, paragraph).replace(/N+/g, (stretch, at: number, all: string) => {
    const before = sideOf(all[at - 1] ?? paragraph);
    const after = sideOf(all[at + stretch.length] ?? paragraph);
    return (before === after ? before : paragraph).repeat(stretch.length);
  });
}

/**
 * Both brackets of a pair go the same way: with the paragraph, unless all between them and the text before them is read
 * the other way. Otherwise "Tea (چائے) 250 g" would lose its closing bracket to the number.
 */
function resolveBrackets(points: readonly string[], classes: string, paragraph: 'R' | 'L'): string {
  const resolved = [...classes];
  const open: number[] = [];
  points.forEach((point, end) => {
    if (point in CLOSING) open.push(end);
    const pair = open.findLastIndex((at) => CLOSING[points[at] ?? ''] === point);
    if (pair < 0) return;
    const [start = 0] = open.splice(pair);
    const inside = new Set(resolved.slice(start, end).filter(isDirected).map(sideOf));
    if (inside.size === 0) return;
    const before = sideOf(resolved.slice(0, start).findLast(isDirected) ?? paragraph);
    const side = inside.has(paragraph) ? paragraph : before;
    resolved[start] = side;
    resolved[end] = side;
  });
  return resolved.join('');
}

const isDirected = (kind: string) => kind !== 'N';
const sideOf = (kind: string) => (kind === 'L' ? 'L' : 'R');

function levelOf(kind: string, rtl: boolean): 0 | 1 | 2 {
  if (kind === 'R') return 1;
  return kind === 'L' && !rtl ? 0 : 2;
}
