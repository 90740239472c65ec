/*
 * Writes texts to temporary files and reads them through JsonFile, piece by piece, to check that
 * it agrees with JSON and refuses what is broken or too costly. The open helper makes the file and
 * arranges its removal, and readAll walks a whole one.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { JsonFile } from '../../server/http/json-file.ts';

function open(text: string): JsonFile {
  const folder = mkdtempSync(join(tmpdir(), 'zarlen-json-'));
  const path = join(folder, 'file');
  writeFileSync(path, text);
  const json = new JsonFile(path, () => {});
  // The file is closed before its folder goes, as some systems don't remove a file that is open.
  onTestFinished(() => {
    json.close();
    rmSync(folder, { recursive: true });
  });
  return json;
}

/** Every record that a file holds, read one by one. */
function readAll(json: JsonFile): Record<string, unknown[]> {
  const content: Record<string, unknown[]> = {};
  for (const name of json.members()) {
    const rows: unknown[] = [];
    // The value has to be taken within the loop, because the reader goes through the file only
    // once.
    for (const _ of json.items()) rows.push(json.value());
    content[name] = rows;
  }
  // Nothing may follow the last member. This check is what refuses the case with a 2 behind the
  // object.
  if (json.next() !== '') throw new SyntaxError('Something follows');
  return content;
}

test('a long file is read as it was written, wherever its pieces end', () => {
  const signs = ['گھی', '\\', '"', '\\"', '],[', '}:{', '\n', '😀', '', ' '];
  // Seven shares no factor with ten, so both columns run through all the signs, in different
  // orders.
  const rows = Array.from({ length: 90_000 }, (_, at) => [at, null, -1.5, signs[at % 10], signs[(at * 7) % 10]]);
  const content = { '"odd": name': rows, empty: [], 'last one': [[], {}, 'text', 7] };
  expect(readAll(open(JSON.stringify(content)))).toEqual(content);
  // Line breaks and indents shift where the pieces end.
  expect(readAll(open(JSON.stringify(content, null, 1)))).toEqual(content);
});

test.each([
  '',
  '{',
  '{"a":[1,]}',
  '{"a":[1 2]}',
  '{"a":[1}',
  '{"a" [1]}',
  '{a:[1]}',
  '{"a":["x]}',
  '{"a":[1]} 2',
  '[1]',
])('what is no JSON is not read as some: %s', (text) => expect(() => readAll(open(text))).toThrow(SyntaxError));

test('what would take much more memory than room in the file is not read', () => {
  const deep = `${'['.repeat(5000)}${']'.repeat(5000)}`;
  expect(() => open(deep).value()).toThrow('nested too deeply');
  expect(() => open('[1, []]').row()).toThrow('nested too deeply');
  expect(() => open(JSON.stringify('x'.repeat(2e6))).value()).toThrow('too long');
  // A row takes the long text that a single value refuses.
  expect(open(JSON.stringify(['x'.repeat(2e6)])).row()).toHaveLength(1);
});
