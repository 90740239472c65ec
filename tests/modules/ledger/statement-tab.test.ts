// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { Page } from '../../../public/components/page.ts';
import { ownStatement } from '../../../public/modules/ledger/statement-tab.ts';

test('a report comes through although sales come in faster than the line answers', async () => {
  const host = document.createElement('div');
  document.body.append(host);
  // Each reading leaves its resolver here and stays open until the test answers it, so the test
  // decides how slow the line is.
  const questions: ((answer: string) => void)[] = [];
  const get = () => new Promise<string>((answer) => void questions.push(answer));
  const statement = ownStatement({ active: () => true, get } as unknown as Page, host, async (request) => {
    host.textContent = String(await request.get('/reports/summary'));
  });

  void statement.load();
  // Both renewals arrive while a reading is under way. Its answer must still be drawn, and the two
  // together may ask for one further reading, not two.
  for (const sales of ['1 sale', '2 sales', '3 sales']) {
    statement.renew();
    statement.renew();
    questions.at(-1)?.(sales);
    await expect.poll(() => host.textContent).toBe(sales);
  }
  questions.at(-1)?.('all sales');
  await expect.poll(() => host.textContent).toBe('all sales');
  // One reading from load and one after each of the three rounds.
  expect(questions.length).toBe(4);
});

test('a report that was hidden while something was sold is read again with the next sale', async () => {
  const host = document.createElement('div');
  document.body.append(host);
  let isShown = true;
  let readings = 0;
  const statement = ownStatement({ active: () => isShown } as Page, host, async () => void readings++);
  await statement.load();
  isShown = false;
  statement.renew();
  // A microtask passes while the report is still hidden, so the first renewal can't profit from
  // the report being shown again.
  await Promise.resolve();
  isShown = true;
  statement.renew();
  // One reading from load and one from the second renewal.
  await expect.poll(() => readings).toBe(2);
});
