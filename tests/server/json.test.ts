/*
 * Checks that readJson gives what JSON.parse gives for a large text, lets other work run in
 * between, and refuses broken text wherever the fault lies.
 */
import { expect, test } from 'vitest';
import { readJson } from '../../server/http/json.ts';

/**
 * The names hold quotes, brackets and a backslash, which would mislead a reader that counts
 * brackets without minding strings.
 */
const many = Array.from({ length: 10_000 }, (_, at) => ({
  at,
  name: `"]}\\,{[ ${at}`,
  none: [],
  price: { minor: at },
}));
const books = {
  format: 'books',
  data: { sales: { rows: many }, empty: {} },
  many: Object.fromEntries(many.entries()),
  end: 1,
};
const text = JSON.stringify(books, null, 1);

test('a large text is read as JSON.parse reads it, and others get their turn meanwhile', async () => {
  let turns = 0;
  const count = setInterval(() => {
    turns += 1;
  });
  // Comparing as text also proves the order of the keys.
  expect(JSON.stringify(await readJson(text, JSON.parse))).toBe(JSON.stringify(books));
  clearInterval(count);
  // Timers can't fire during one unbroken parse, which would leave the count at 0.
  expect(turns).toBeGreaterThan(2);
});

test('what is no JSON is refused wherever the fault is', async () => {
  // One fault goes into the middle of the first list, the other into the last record.
  const cut = text.indexOf('"at": 5000');
  const late = text.lastIndexOf('"none": []');
  const broken = [
    text.slice(0, -1),
    `${text}]`,
    `${text} 1`,
    `1 ${text}`,
    `[${text},]`,
    `[,${text}]`,
    `[${text} ${text}]`,
    `{"a" ${text}}`,
    `{"a":1${text}}`,
    `[${text}}`,
    `${text.slice(0, cut)},${text.slice(cut)}`,
    `${text.slice(0, late)}"open: []${text.slice(late + 10)}`,
    `${'['.repeat(101)}${']'.repeat(101)}`,
  ];
  for (const [at, content] of broken.entries()) {
    await expect(readJson(content, JSON.parse), String(at)).rejects.toBeInstanceOf(SyntaxError);
  }
});
