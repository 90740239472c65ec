import { expect, it } from 'vitest';
import { linesOf } from '../../../public/shared/pull-book/lines-of.ts';

it('reads names in any script, also where a part of the file ends within a letter', async () => {
  const names = ['Tea, 500 g', 'چائے', 'Crème brûlée', '🍵 green'];
  // Of uneven length, so that the parts end at every place of a letter.
  const lines = Array.from({ length: 40_000 }, (_, at) => `${at} ${names[(at >> 12) % 4]?.repeat(1 + (at % 7))}`);
  const read: string[] = [];
  for await (const line of linesOf(new Blob([`${lines.join('\n')}\n\n`]))) read.push(line);
  expect(read).toEqual(lines);
});
