/*
 * Reads the colours of both themes from the style sheet and checks that text and outlines stand
 * out enough from the grounds they are used on. The pairs are listed by name; contrast is worked
 * out from the hex values.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

/**
 * What comes before the dark selector counts as light, the rest as dark.
 */
const [light = '', dark = ''] = readFileSync('public/styles/app.css', 'utf8').split(':root[data-theme="dark"]');
const coloursOf = (rules: string) =>
  Object.fromEntries([...rules.matchAll(/--([\w-]+): (#[\da-f]{3,6});/g)].map(([, name, colour]) => [name, colour]));

const grounds = ['page', 'surface', 'surface-sunken', 'surface-raised'];
const onEveryGround = (names: string[]) => names.flatMap((name) => grounds.map((ground) => [name, ground]));
const text = [
  ...onEveryGround(['ink', 'muted', 'primary', 'primary-strong', 'danger']),
  ...['success', 'warning', 'danger', 'info'].flatMap((kind) => [kind, 'ink'].map((name) => [name, `${kind}-soft`])),
  ['primary-strong', 'primary-soft'],
  ['on-primary', 'primary'],
  ['on-primary', 'primary-strong'],
  ['on-danger', 'danger'],
];
const outlines = onEveryGround(['border-strong', 'success', 'warning', 'info']);

// Dark is laid over light, so a colour that the dark theme doesn't set keeps its light value.
test.for([
  ['light', coloursOf(light)],
  ['dark', { ...coloursOf(light), ...coloursOf(dark) }],
] as const)('in the %s theme everybody can read the text and see the fields', ([, colours]) => {
  const contrast = ([one, other]: string[]) => ratio(colours[one ?? ''], colours[other ?? '']);
  // The negated comparison also catches NaN, which a missing colour gives; a plain "less than"
  // would let it through.
  expect(text.filter((pair) => !(contrast(pair) >= 4.5))).toEqual([]);
  expect(outlines.filter((pair) => !(contrast(pair) >= 3))).toEqual([]);
});

/** As the accessibility guidelines define it. */
function ratio(one = '', other = ''): number {
  // Sorting makes the order of the pair irrelevant. Black and white give 1.05 / 0.05 = 21.
  const [darker = Number.NaN, lighter = Number.NaN] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance(colour: string): number {
  // Short colours have each digit doubled: #1af becomes #11aaff.
  const digits = colour.length === 4 ? colour.replace(/[\da-f]/g, '$&$&') : colour;
  const [red = Number.NaN, green = Number.NaN, blue = Number.NaN] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
