/*
 * Turns a title, some head facts and a nested working into one HTML page that loads nothing else.
 * writeFields and writePart call each other down the tree: plain values gather in a table, and
 * records and lists become headed sections. The names of properties steer the format, as an ending
 * of `_minor` marks pence. Names and values go through esc where they enter the markup, and a new
 * branch has to do the same.
 */
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { esc } from '../../../public/shared/escape.ts';
import { groupThousands } from '../../../public/shared/group-thousands.ts';
import { RATE_REGIMES } from '../../../public/shared/uk/ct-working.ts';

type Fields = Readonly<Record<string, unknown>>;

/** Any working as a page to print: a table for its facts, a section for each of its parts, in their own order. */
export function writeWorkingPage({ title, ...head }: Fields, working: Fields, notice: string): string {
  return `<!doctype html>
<html lang="en-GB" dir="ltr">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${esc(title)} · ${esc(head.company)}</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${esc(title)}</h1>
<p>${esc(notice)}</p>
${writeFields(head, 2)}
${writeFields(working, 2)}
</body>
</html>
`;
}

const STYLE = `
html { color-scheme: light; background: #fff; color: #111 }
body { font: 10.5pt/1.45 system-ui, sans-serif; max-width: 60rem; margin: 2rem auto; padding: 0 1rem; }
h1 { font-size: 1.5rem } h2 { font-size: 1.2rem; border-bottom: 1px solid #999 } h3, h4, h5, h6 { font-size: 1rem }
table { border-collapse: collapse; width: 100%; margin: .5rem 0 1rem }
th, td { border-bottom: 1px solid #ddd; padding: .25rem .5rem; text-align: start; vertical-align: top }
td { overflow-wrap: anywhere }
.amount { text-align: end; font-variant-numeric: tabular-nums; white-space: nowrap }
tr { break-inside: avoid }
`;

/** Plain facts first, then what has parts of its own. */
function writeFields(fields: Fields, level: number): string {
  const entries = Object.entries(fields);
  // Facts are pulled together even when parts stand between them: a fact, a record and another
  // fact give one table with two rows, then the section.
  const facts = entries.filter(([, value]) => isFact(value));
  const rows = facts.map(([name, value]) => `<tr><th scope="row">${esc(inWords(name))}</th>${cell(name, value)}</tr>`);
  const parts = entries.filter(([, value]) => !isFact(value)).map(([name, value]) => writePart(name, value, level));
  return (rows.length > 0 ? `<table>${rows.join('\n')}</table>\n` : '') + parts.join('\n');
}

function writePart(name: string, value: unknown, level: number): string {
  // HTML has no heading below h6, so deeper parts share it while the level itself goes on rising.
  const tag = `h${Math.min(level, 6)}`;
  const heading = `<${tag}>${esc(inWords(name))}</${tag}>\n`;
  if (isRecord(value)) return heading + writeFields(value, level + 1);
  const list = value as readonly unknown[];
  // A list with even one plain value is written as a sentence, its items parted by commas.
  if (!list.every(isRecord)) return `${heading}<p>${list.map((one) => esc(one).replaceAll('_', ' ')).join(', ')}</p>`;
  // One nested value in one row is enough to give each row a numbered section instead of a shared
  // table.
  if (list.every((row) => Object.values(row).every(isFact))) return heading + writeRows(list);
  return heading + list.map((row, at) => writePart(`${inWords(name)} ${at + 1}`, row, level + 1)).join('\n');
}

function writeRows(rows: readonly Fields[]): string {
  // Rows may have different keys. Columns follow the order in which keys first appear, and a row
  // without one gets an empty cell.
  const names = [...new Set(rows.flatMap((row) => Object.keys(row)))];
  const head = names.map((name) => `<th scope="col"${looksOf(name)}>${esc(inWords(name))}</th>`).join('');
  const body = rows.map((row) => `<tr>${names.map((name) => cell(name, row[name])).join('')}</tr>`);
  return `<table><tr>${head}</tr>\n${body.join('\n')}</table>`;
}

/** What fits into a cell. An empty list says that there is none. */
const isFact = (value: unknown): boolean =>
  isFraction(value) || (Array.isArray(value) ? value.length === 0 : !isRecord(value));

/**
 * A record, but shown as a single amount. Both members must be digits in text; with real numbers
 * it would become a section.
 */
const isFraction = (value: unknown): value is { numerator: string; denominator: string } =>
  isRecord(value) && isSignedDigits(value.numerator) && isSignedDigits(value.denominator);

const isMinor = (name: string) => name.endsWith('_minor');
const looksOf = (name: string) => (isMinor(name) ? ' class="amount"' : '');

function cell(name: string, value: unknown): string {
  // The name alone is not enough: a `_minor` that is null falls through and reads "Not
  // established".
  const isAmount = isMinor(name) && isSignedDigits(value);
  if (isAmount || isFraction(value))
    return `<td class="amount">${esc(isAmount ? pounds(value) : fraction(value))}</td>`;
  // This row has no such fact, or was told in full and needs no reason.
  if (value === undefined || (name === 'reason' && value === null)) return '<td></td>';
  return `<td>${esc(CODES.has(name) ? inWords(value) : factOf(value))}</td>`;
}

/** Facts that are kept as codes, such as "not_applicable". */
const CODES = new Set(['stage', 'topic', 'state', 'component', 'caption', 'measurement_kind', 'method']);

/**
 * Pence in, pounds out: 12345 becomes GBP 123.45, without floating-point arithmetic.
 */
const pounds = (pence: unknown) => `GBP ${groupThousands(writeDecimal(BigInt(String(pence)), 2))}`;

const fraction = (value: unknown) => {
  const { numerator, denominator } = value as { numerator: string; denominator: string };
  // Never rounded: 500/1 reads GBP 5.00, while 1000/3 stays a fraction of pence.
  return denominator === '1' ? pounds(numerator) : `${numerator}/${denominator} GBP pence`;
};

/**
 * A Map takes a value of any type as its key and finds nothing inherited, as a plain object would
 * for "constructor".
 */
const REGIMES = new Map<unknown, string>(Object.entries(RATE_REGIMES));

function factOf(value: unknown): unknown {
  if (value === null || value === undefined) return 'Not established';
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  // Only an empty list gets this far, as isFact sends the others to writePart.
  if (Array.isArray(value)) return 'None';
  return REGIMES.get(value) ?? value;
}

/** "closing_cost_minor" as people read it. */
function inWords(name: unknown): string {
  // The order matters: the longer name put in for "pbt" has underscores of its own, which the last
  // step turns into spaces. So "pbt_minor" reads "Profit before tax".
  const words = String(name)
    .replace(/(_rational)?_minor$/, '')
    .replace('pbt', 'profit_before_tax')
    .replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
