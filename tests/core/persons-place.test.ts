import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { parseAst } from 'vitest/node';

/** A part of a syntax tree. */
type Part = Readonly<Record<string, unknown>>;

const LATER = /^(then|catch|finally|after|nextFrame|setTimeout|requestAnimationFrame|queueMicrotask|listen|debounce)$/;
/** These open their dialog right before, and a dialog begins at its first field. */
const OPENS_DIALOG = ['integrations/new-key.ts', 'operations/operation-form.ts'];

const isPart = (value: unknown): value is Part => typeof value === 'object' && value !== null;
const isFunction = ({ type }: Part) => /Function/.test(String(type));
const nameOf = ({ name }: Part): string => String(name ?? '');

/** The name by which a call calls, such as "focus" in `field.focus()`. */
function called({ type, callee }: Part): string | undefined {
  if (type !== 'CallExpression' || !isPart(callee)) return undefined;
  return nameOf(isPart(callee.property) ? callee.property : callee);
}

/** Where a source gives the focus after a wait by itself: the person may be typing elsewhere by then. */
function lateFocus(source: string): string[] {
  const found: string[] = [];
  /** `own` is of the function around the part. */
  function look(part: unknown, own: { isLate: boolean }): void {
    if (Array.isArray(part)) for (const each of part) look(each, own);
    if (!isPart(part) || Array.isArray(part)) return;
    const name = called(part);
    if (name === 'focus' && own.isLate) found.push(source.slice(Number(part.start), Number(part.end)));
    const isPutOff = name !== undefined && LATER.test(name);
    for (const inner of Object.values(part).flat()) {
      if (isPart(inner) && isFunction(inner)) look({ ...inner, type: '' }, { isLate: isPutOff });
      else look(inner, own);
    }
    if (part.type === 'AwaitExpression') own.isLate = true;
  }
  look(parseAst(source, { lang: 'ts' }), { isLate: false });
  return found;
}

test('after a wait, only the kit gives the focus: it knows whether the person has gone on', () => {
  expect(lateFocus('async () => { a.focus(); await b; if (c) d?.focus(); e(() => f.focus()); }')).toEqual([
    'd?.focus()',
  ]);
  expect(lateFocus('timers.after(0, () => a.focus()); on(() => b.focus());')).toEqual(['a.focus()']);
  const files = readdirSync('public', { recursive: true, encoding: 'utf8' }).filter((file) => file.endsWith('.ts'));
  const faults = files.flatMap((file) => {
    const source = OPENS_DIALOG.some((opens) => file.endsWith(opens)) ? '' : readFileSync(`public/${file}`, 'utf8');
    return source.includes('focus(') ? lateFocus(source).map((call) => `${file}: ${call}`) : [];
  });
  expect(faults).toEqual([]);
});
