// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { type Phrase, tell } from '../../public/core/phrases.ts';
import { writeList } from '../../public/core/write-list.ts';

// Compares the elements themselves and not just their text, because a row drawn anew with equal
// text would look right and still lose its focus or a press under way.
test('a row that didn’t change stays the very same, whatever comes, goes and changes around it', () => {
  const body = document.createElement('tbody');
  const write = (...cells: string[]) => {
    writeList(
      body,
      cells.map((cell) => `<tr><td>${cell}</td></tr>`),
    );
    return [...body.querySelectorAll('td')];
  };
  const [first, second] = write('rice 40', 'tea 5');
  const changed = write('rice 39', 'tea 5', 'salt 9');
  expect(changed.map(({ textContent }) => textContent)).toEqual(['rice 39', 'tea 5', 'salt 9']);
  expect([changed[0] === first, changed[1] === second]).toEqual([false, true]);
  // Two rows go at once, and the one that is left must still be the cell made by the write before.
  expect(write('rice 39')).toEqual([changed[0]]);

  // Somebody else has emptied the place.
  body.replaceChildren();
  // The markup equals that of the last write, so a comparison with the remembered markup alone
  // would leave the body empty.
  expect(write('rice 39')).toHaveLength(1);
});

test('a press on a row’s button reaches it although another cell of the row is drawn anew meanwhile', () => {
  const body = document.createElement('tbody');
  const write = (mark: string, state: string, id: string) => {
    writeList(body, [
      `<tr class="${mark}"><td>${state}</td><td><button data-reverse="${id}"><i>Reverse</i></button></td></tr>`,
    ]);
    return body.querySelector('i');
  };
  const pressed = write('new', 'Waiting', 'INV-1');
  // The class of the row and its first cell change, but the cell with the button has the same
  // markup and must keep its elements, down to the icon that was pressed.
  expect(write('', 'On the server', 'INV-1')).toBe(pressed);
  expect(body.innerHTML).toContain('<tr class=""><td>On the server</td>');
  // Nobody reverses the document that has come in its place.
  expect(write('', 'On the server', 'INV-2')).not.toBe(pressed);
});

test('a phrase that is told with other values stays where it stands, unless it is read out', () => {
  const host = document.createElement('p');
  const told = (...phrases: Phrase[]) => {
    tell(host, ...phrases);
    return host.firstElementChild;
  };
  const first = told(['Total {total}', { total: '5' }]);
  // Only the value differs, so the element stays and its text and attributes are brought up to
  // date.
  expect(told(['Total {total}', { total: '6' }])).toBe(first);
  expect(host.innerHTML).toBe(
    '<span data-i18n-template="Total {total}" data-i18n-values="{&quot;total&quot;:&quot;6&quot;}">Total 6</span>',
  );
  host.setAttribute('aria-live', 'polite');
  // In a live region even the same total makes a new element, since screen readers announce what
  // changes there and would pass over an untouched one.
  const again = told(['Total {total}', { total: '6' }]);
  expect(again).not.toBe(first);
  expect(told(['Total {total}', { total: '7' }])).not.toBe(again);
  // Several phrases are joined by a space, and the first element holds the total alone.
  expect(told(['Total {total}', { total: '7' }], 'Cash')?.textContent).toBe('Total 7');
  expect(host.textContent).toBe('Total 7 Cash');
});
