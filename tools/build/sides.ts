import { partsOf } from './selectors.ts';

/**
 * Writes `padding-inline: var(--space-2)` out as its start and its end, and a border as its width, style and colour. Where a
 * sheet takes back the rules of its own layer (`revert-layer`), Safari forgets what a variable gave to several at once.
 */
export const writeOutSides = (sheet: string): string =>
  sheet.replace(SHORT, (_, before: string, name: string, value: string) => before + writtenOut(name, value));

const SHORT =
  /([{;\s])((?:(?:scroll-)?(?:padding|margin)|inset|border)-(?:inline|block)(?:-start|-end)?):\s*([^;{}]*\bvar\([^;{}]*)/g;

function writtenOut(name: string, value: string): string {
  const parts = partsOf(value.trim().replace(/\s+/g, ' '), ' ');
  const isOneSide = /(start|end)$/.test(name);
  if (!name.startsWith('border')) {
    const [start, end = start] = parts;
    return isOneSide ? `${name}: ${value}` : `${name}-start: ${start}; ${name}-end: ${end}`;
  }
  if (!isOneSide) return `${writtenOut(`${name}-start`, value)}; ${writtenOut(`${name}-end`, value)}`;
  const [width, style, color] = parts;
  return `${name}-width: ${width}; ${name}-style: ${style}; ${name}-color: ${color}`;
}
