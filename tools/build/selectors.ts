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
  if (hasName(part)) return [selector];
  for (const choice of part.matchAll(/:(is|where)\(/g)) {
    const begin = choice.index + choice[0].length;
    // Within another one it can't be written out alone.
    if (depthAt(part, choice.index) > 0) continue;
    const [inside = ''] = partsOf(part.slice(begin), ')');
    const options = partsOf(inside, ',');
    if (options.length < 2 || (choice[1] === 'is' && new Set(options.map(weightOf)).size > 1)) continue;
    const [head, tail] = [selector.slice(0, last + begin), part.slice(begin + inside.length)];
    return options.flatMap((option) => writtenOut(head + option + tail));
  }
  return [selector];
}

/** Whether the browser finds it by a class, an id, a tag or an attribute already. */
function hasName(part: string): boolean {
  let outside = part;
  while (/\([^()]*\)/.test(outside)) outside = outside.replace(/\([^()]*\)/g, '');
  return outside.replace(/::?[\w-]+/g, '') !== '';
}

/** All options weigh as much as the heaviest, so only equal ones can stand alone. Undefined options count as different. */
function weightOf(option: string): string {
  const plain = option.replace(/\[[^\]]*\]/g, '.a').replace(/:where\(.*\)/g, '');
  // Of what holds more than names nobody needs to know the weight.
  if (/\(|::/.test(plain)) return `only ${option}`;
  const count = (pattern: RegExp) => plain.match(pattern)?.length ?? 0;
  return [count(/#[\w-]+/g), count(/[.:][\w-]+/g), count(/(?<![\w.#:-])[a-z][\w-]*/gi)].join();
}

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
function partsOf(text: string, separator: string): string[] {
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
