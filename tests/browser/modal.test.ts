/*
 * Pins down how the kit's dialogs open, stack and end: by Escape, by their buttons, by a press
 * beside the panel, or by an event of the page around them. The tests open dialogs inside the page
 * through kit.ui.modal and count onClose calls, overlays or registered owners. Where order or
 * timing matters, several steps run in one evaluate call, so nothing else in the page comes
 * between them.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a dialog opened from a dialog closes first, and each gives the focus back', async ({ shop }) => {
  const page = await openScreen(shop, '<button id="new">New bill</button>');
  await page.evaluate(() => {
    const ended: string[] = [];
    // The list is put on globalThis so that later evaluate calls can read in which order the
    // dialogs ended.
    Object.assign(globalThis, { ended });
    document.getElementById('new')?.addEventListener('click', () => {
      const bill = kit.ui.modal('<h2>New bill</h2><button id="supplier">Choose</button><button data-close>×</button>', {
        onClose: () => ended.push('bill'),
      });
      bill.el.querySelector('#supplier')?.addEventListener('click', () => {
        const supplier = kit.ui.modal('<p>No heading</p><input><button data-close>Done</button>', {
          onClose: () => ended.push('supplier'),
        });
        supplier.el.querySelector('input')?.focus();
      });
    });
  });
  const focused = () => page.evaluate(() => document.activeElement?.id);
  const ended = () => page.evaluate(() => Reflect.get(globalThis, 'ended'));
  const bill = page.getByRole('dialog', { name: 'New bill' });
  // A dialog without a heading still needs an accessible name, and gets "Dialog".
  const supplier = page.getByRole('dialog', { name: 'Dialog', exact: true });

  await page.getByRole('button', { name: 'New bill' }).click();
  await bill.getByRole('button', { name: 'Choose' }).press('Enter');
  await supplier.getByRole('button', { name: 'Done' }).waitFor();
  await page.keyboard.press('Escape');
  await supplier.waitFor({ state: 'hidden' });
  // One Escape ends the upper dialog alone. The focus goes back to the button in the bill that
  // opened it, not to the page below.
  expect([await ended(), await focused()]).toEqual([['supplier'], 'supplier']);

  // The button shows only ×, so it is found by the name that the kit gives it.
  await bill.getByRole('button', { name: 'Close dialog' }).click();
  await bill.waitFor({ state: 'detached' });
  expect([await ended(), await focused()]).toEqual([['supplier', 'bill'], 'new']);
});

test('a press beside the panel closes it, text marked past its edge does not', async ({ shop }) => {
  const page = await openScreen(shop, '');
  // With void the evaluate call returns nothing, so the dialog's handle needn't be carried out of
  // the page.
  await page.evaluate(() => void kit.ui.modal('<h2>Note</h2><p>Delivered to the back door</p>', { small: true }));
  const text = await page.getByText('Delivered to the back door').boundingBox();
  if (!text) throw new Error('The dialog was not drawn');
  await page.mouse.move(text.x + 5, text.y + 5);
  await page.mouse.down();
  // The button goes down on the text and comes up outside the panel. A browser reports such a drag
  // as a click on a common ancestor, which must not be taken for a press beside the panel.
  await page.mouse.move(5, 5);
  await page.mouse.up();
  await page.mouse.click(text.x + 5, text.y + 5);
  expect(await page.getByRole('dialog').isVisible()).toBe(true);
  await page.mouse.click(5, 5);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('nothing of a dialog outlasts its page, its business or its person', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const left = await page.evaluate(() =>
    ['route-change', 'book-lock', 'tenant-reset', 'tenant-active', 'session-cleared', 'pagehide'].map((name) => {
      let closed = 0;
      const dialogs = [1, 2].map(() => kit.ui.modal('<h2>Figures</h2>', { onClose: () => closed++ }));
      dispatchEvent(new CustomEvent(name === 'pagehide' ? name : `zarlen:${name}`, { detail: {} }));
      // Closing again by hand must do nothing more: onClose has to stay at one call for each
      // dialog, so the count is 2 and not 4.
      for (const dialog of dialogs) dialog.close();
      return [closed, document.querySelectorAll('.overlay').length];
    }),
  );
  expect(left).toEqual(Array(6).fill([2, 0]));
});

test('a new form never meets the ids of the one that fades out', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const fields = await page.evaluate(() => {
    // Both calls run without a pause, so the first dialog has had no time to fade out. Two fields
    // with one id would let a lookup by id find the old one.
    kit.ui.modal('<input id="amount">').close();
    kit.ui.modal('<input id="amount">');
    return document.querySelectorAll('#amount').length;
  });
  expect(fields).toBe(1);
});

test('the one who decides about leaving gets the dialog, and Escape with it', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const seen = await page.evaluate(() => {
    const owners: object[] = [];
    // Stands in for the page's register of dismissal owners: it keeps what the dialog hands over
    // and returns a function that takes it out again.
    const register = (_element: Element, owner: object) => {
      owners.push(owner);
      return () => void owners.pop();
    };
    Object.defineProperty(globalThis, 'ZarlenDismissal', { value: { register } });
    const { el, close } = kit.ui.modal('<h2>Sale</h2>', { busy: () => true });
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
    // Read before close, which empties the list. Escape has been pressed by now, and the dialog
    // must still be open, as the decision belongs to the registered owner.
    const open = { owner: Object.keys(owners[0] ?? {}), closing: el.matches('[data-dialog-closed]') };
    close();
    return { ...open, left: owners.length };
  });
  expect(seen).toEqual({ owner: ['busy', 'close'], closing: false, left: 0 });
});
