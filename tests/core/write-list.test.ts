// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { writeList } from '../../public/core/write-list.ts';

test('a row that didn’t change stays the very same, whatever comes, goes and changes around it', () => {
  const body = document.createElement('tbody');
  const write = (...cells: string[]) => {
    writeList(
      body,
      cells.map((cell) => `<tr><td>${cell}</td></tr>`),
    );
    return [...body.children];
  };
  const [first, second] = write('rice 40', 'tea 5');
  const changed = write('rice 39', 'tea 5', 'salt 9');
  expect(changed.map(({ textContent }) => textContent)).toEqual(['rice 39', 'tea 5', 'salt 9']);
  expect([changed[0] === first, changed[1] === second]).toEqual([false, true]);
  expect(write('rice 39')).toEqual([changed[0]]);

  // Somebody else has emptied the place.
  body.replaceChildren();
  expect(write('rice 39')).toHaveLength(1);
});
