/**
 * Writes `a :is(b, c)` out as `a :is(b), a :is(c)`. To the person who writes a sheet they are the same; but browsers keep
 * rules by what their last part names, and try a rule that names several things there on each element of the page. With the
 * hundreds that the sheets have, that is most of what styles cost on a phone.
 */
export function writeOutChoices(sheet: string): string {
  return sheet.replace(/\/\*[\s\S]*?\*\//g, '').replace(/[^{};]+(?=\{)/g, (prelude) => {
    // Not all that stands before a brace names elements; and here a text may have been cut at its own semicolon.
    if (/^\s*(@|from\b|to\b|[\d.]+%)/.test(prelude) || (prelude.match(/"/g)?.length ?? 0) % 2 > 0) return prelude;
    const [before = ''] = prelude.match(/^\s*/) ?? [];
    return before + partsOf(prelude.trim(), ',').flatMap(writtenOut).join(', ');
  });
}

function writtenOut(selector: string): string[] {
  const last = lastPart(selector);
  const part = selector.slice(last);
  if (hasName(part)) return placesWrittenOut(selector, last);
  for (const choice of part.matchAll(/:(is|where)\(/g)) {
    const begin = choice.index + choice[0].length;
    // Within another one it can't be written out alone.
    if (depthAt(part, choice.index) > 0) continue;
    const [inside = ''] = partsOf(part.slice(begin), ')');
    const options = partsOf(inside, ',');
    if (options.length < 2) continue;
    const [head, tail] = [selector.slice(0, last + choice.index), part.slice(begin + inside.length + 1)];
    const alone = choice[1] === 'where' ? options.map((option) => `:where(${option})`) : withOneWeight(options);
    if (alone) return alone.flatMap((option) => writtenOut(head + option + tail));
  }
  return placesWrittenOut(selector, last);
}

/**
 * `:is(#a, #b) td` as `:is(#a) td, :is(#b) td`: by one name the browser sees at once that a cell stands in neither, where it would
 * look through all that is around it. For an id, which is rare, and for what is tried on each element.
 */
function placesWrittenOut(selector: string, last: number): string[] {
  const [choice, kind, inside = ''] = PLACES.exec(selector.slice(0, last)) ?? [];
  const isWorthIt =
    inside.startsWith('#') || !hasName(selector.slice(last).replace(/:(?:is|where)\(([^()]*)\)/g, '$1'));
  if (!choice || !isWorthIt || depthAt(selector, selector.indexOf(choice)) > 0) return [selector];
  return partsOf(inside, ',').flatMap((name) => writtenOut(selector.replace(choice, `:${kind}(${name})`)));
}

/** Several ids, or several classes. */
const PLACES = /:(is|where)\((#[\w-]+(?:,\s*#[\w-]+)+|\.[\w-]+(?:,\s*\.[\w-]+)+)\)/;

/** All options weigh as much as the heaviest: a lighter one gets that weight by what no element is. */
function withOneWeight(options: readonly string[]): string[] | undefined {
  const weights = options.map(weightOf);
  const known = weights.filter((weight) => weight !== undefined);
  if (known.length < options.length) return undefined;
  const heaviest = known.toSorted(byWeight).at(-1) ?? [];
  const [ids = 0, classes = 0, tags = 0] = heaviest;
  const nothing = Array(tags).fill('x-none').join(' ') + '#x-none'.repeat(ids) + '.x-none'.repeat(classes);
  return options.map((option, at) =>
    String(weights[at]) === String(heaviest) ? `:is(${option})` : `:where(${option}):not(${nothing})`,
  );
}

/** Whether the browser finds it by a class, an id, a tag or an attribute already. */
function hasName(part: string): boolean {
  let outside = part;
  while (/\([^()]*\)/.test(outside)) outside = outside.replace(/\([^()]*\)/g, '');
  return outside.replace(/::?[\w-]+|\*/g, '') !== '';
}

/** How many ids, classes and tags it names, as they count. Undefined where it holds more than names. */
function weightOf(option: string): readonly number[] | undefined {
  const plain = option
    .replace(/\[[^\]]*\]/g, '.a')
    .replace(/:where\(.*\)/g, '')
    .replace(/:(?:is|not|has)\(([^(),]*)\)/g, ' $1 ');
  if (/\(|::/.test(plain)) return undefined;
  const count = (pattern: RegExp) => plain.match(pattern)?.length ?? 0;
  return [count(/#[\w-]+/g), count(/[.:][\w-]+/g), count(/(?<![\w.#:-])[a-z][\w-]*/gi)];
}

const byWeight = (one: readonly number[], other: readonly number[]) =>
  one.map((count, at) => count - (other[at] ?? 0)).find((difference) => difference !== 0) ?? 0;

/** Where what names the element itself begins. */
function lastPart(selector: string): number {
  let begin = 0;
  let depth = 0;
  for (const [at, character] of [...selector].entries()) {
    if ('(['.includes(character)) depth += 1;
    else if (')]'.includes(character)) depth -= 1;
    else if (depth === 0 && /[\s>+~]/.test(character)) begin = at + 1;
  }
  return begin;
}

/** The text between such characters, where they stand in no parentheses of their own. */
export function partsOf(text: string, separator: string): string[] {
  const parts = [''];
  let depth = 0;
  for (const character of text) {
    if (character === separator && depth === 0) {
      if (separator === ')') break;
      parts.push('');
      continue;
    }
    if ('(['.includes(character)) depth += 1;
    else if (')]'.includes(character)) depth -= 1;
    parts[parts.length - 1] += character;
  }
  return separator === ')' ? parts : parts.map((part) => part.trim());
}

const depthAt = (text: string, end: number): number => {
  const before = text.slice(0, end);
  return (before.match(/\(/g)?.length ?? 0) - (before.match(/\)/g)?.length ?? 0);
};
