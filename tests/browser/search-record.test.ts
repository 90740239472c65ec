import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a search result is read again, and says when it is not what was found', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ayesha', phone: '0300 1234567' });
  const page = await openScreen(shop, '<button id="result">Ayesha</button>');
  const open = (kind: 'customers' | 'suppliers', source: 'online' | 'local' = 'online') =>
    page.evaluate(
      (row) => {
        const business = {} as NonNullable<typeof __ZARLEN_ME__>;
        const get = async (path: string, options: RequestInit) => (await fetch(`/api${path}`, options)).json();
        document.getElementById('result')?.focus();
        kit.openSearchRecord({ ...row, label: 'Ayesha' }, { get, context: () => business, generation: () => 1 });
      },
      { id, kind, source },
    );
  const dialog = page.getByRole('dialog', { name: 'Ayesha' });

  await open('customers');
  await dialog.getByText('Current selected record · ').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(/Name\s+Ayesha\s+Phone\s+0300 1234567/);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('result');

  await open('suppliers');
  const problem =
    'Current record unavailable: Selected party type has changed. The search result is not a confirmation.';
  await dialog.getByRole('alert').getByText(problem).waitFor();
  await dialog.getByRole('button', { name: 'Retry' }).waitFor();
  await open('customers', 'local');
  await dialog.getByText('Local search record on this device').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(/Record type\s+customers/);
  await page.evaluate(() => dispatchEvent(new Event('zarlen:session-cleared')));
  expect(await dialog.count()).toBe(0);
});
