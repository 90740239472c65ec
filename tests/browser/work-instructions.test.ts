/*
 * Types everyday sentences into the shop page, takes each through its review until the server has
 * accepted it, and then reads the server's records to see what came of them. The sentences share
 * one page and one shop and build on one another: a booking is made, moved and cancelled, a job
 * opened, finished and invoiced, so their order matters. A case carries its sentence, three button
 * names and two optional hooks, and one loop plays them all.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer, Client } from '../server/harness.ts';
import { openWorkshop } from '../server/workshop.ts';
import { businessDay, test } from './harness.ts';

interface Case {
  readonly words: string;
  /** The buttons from the review to what is saved. */
  readonly presses: readonly [open: string, send: string, confirm: string];
  /** Changes what was understood, before it is validated again. */
  edit?(page: Page): Promise<unknown>;
  /**
   * Fills what the review form still asks for; it runs once the send button is there and before it
   * is pressed.
   */
  fill?(page: Page): Promise<unknown>;
}

const SERVICE = ['Review service workflow', 'Review action', 'Confirm service action'] as const;
const PRODUCTION = ['Review in Manufacturing', 'Review and post', 'Confirm production posting'] as const;

/**
 * Just the first press: the BOM cases spread it and add two names of their own to make up the
 * three.
 */
const BOM = ['Review in Manufacturing'] as const;

const CASES: readonly Case[] = [
  {
    words: 'book Sana for a facial with Hina tomorrow at 4',
    // Replaces the hour and keeps the date, so the booking stays on the day that the sentence
    // gave: 16:00 becomes 17:00.
    async edit(page) {
      const start = page.getByLabel('Starts at');
      await start.fill((await start.inputValue()).replace('T16:00', 'T17:00'));
    },
    presses: SERVICE,
  },
  { words: "move Sana's appointment to 6 pm", presses: SERVICE },
  {
    words: "cancel Sana's booking",
    fill: (page) => page.getByLabel('Cancellation reason').fill('She is travelling'),
    presses: ['Review service workflow', 'Review action', 'Cancel booking'],
  },
  {
    words: 'new job for Sana: facial 2 hours at 1500',
    // With no tax the job comes to 2 hours × 1500 = 3000.00, the total that is checked at the end.
    fill: (page) => page.getByLabel('explicit tax amount').fill('0'),
    presses: SERVICE,
  },
  { words: "Sana's job is finished", presses: SERVICE },
  { words: "invoice Sana's job", presses: ['Review service workflow', 'Review action', 'Post job invoice'] },
  { words: '90 minutes labour on MO-501 at 300 an hour', presses: PRODUCTION },
  { words: 'overhead on MO-501 20 units at 15', presses: PRODUCTION },
  { words: 'finished 5 of MO-501', presses: PRODUCTION },
  {
    words: 'reverse the completion of MO-501',
    fill: (page) => page.getByLabel('Correction reason').fill('Counted twice by mistake'),
    presses: ['Review in Manufacturing', 'Review reversal', 'Reverse completion'],
  },
  { words: 'new revision of the chair BOM', presses: [...BOM, 'Review draft revision', 'Save draft'] },
  { words: 'edit bom CHAIR', presses: [...BOM, 'Review draft changes', 'Save draft'] },
  { words: 'activate BOM CHAIR', presses: [...BOM, 'Review activation', 'Activate BOM'] },
  { words: 'plan materials for 14 days', presses: ['Review in Manufacturing', 'Review planning', 'Create plan'] },
];

test('work that is said in a sentence is reviewed, and saved once', async ({ shop }) => {
  const { owner } = shop;
  const order = await openWork(owner);
  const page = await shop.open({ width: 360, timeZone: 'Asia/Karachi' });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  for (const { words, presses, edit, fill } of CASES) {
    const [open, send, confirm] = presses;
    await page.locator('#zarlenMic').click();
    await page.locator('#qvText').fill(words);
    await page.locator('#qvGo').click();
    if (edit) {
      await edit(page);
      await button('Check').click();
    }
    await button(open).click();
    await button(send).waitFor();
    await fill?.(page);
    // The wait starts before the presses, as an answer that came first would be missed. The header
    // picks out the saving request from other traffic.
    const saved = page.waitForResponse((answer) => 'x-command-review-id' in answer.request().headers());
    await button(send).click();
    await button(confirm).click();
    expect((await saved).ok(), words).toBe(true);
    // The next sentence starts on the same page, so the old confirm button has to be gone, or a
    // later case could find it under the same name.
    await button(confirm).waitFor({ state: 'detached' });
    await page.evaluate(() => dispatchEvent(new Event('zarlen:route-change')));
  }

  const [from, to] = ['2020-01-01T00:00:00Z', '2100-01-01T00:00:00Z'];
  const bookings: Answer[] = await owner.get(`/calendar?from=${from}&to=${to}`);
  // An array match also checks the length, so moving the booking made no second one. 6 pm in
  // Karachi is 13:00 UTC.
  expect(bookings).toMatchObject([{ status: 'cancelled', starts_at: expect.stringContaining('T13:00:00') }]);
  expect((await owner.get('/jobs')).items).toMatchObject([{ status: 'invoiced', total: '3000.00' }]);
  const { production_order: made, completions } = await owner.get(`/production-orders/${order}`);
  // Amounts are in minor units: 1.5 hours × 300 = 450.00 gives 45000, and 20 × 15 = 300.00 gives
  // 30000. The five finished pieces were reversed, which leaves 0 completed and one completion on
  // record.
  expect(made).toMatchObject({ actual_labor_minor: '45000', actual_overhead_minor: '30000', completed_qty: '0' });
  expect(completions).toHaveLength(1);
  expect(await owner.get('/boms?versions=all')).toMatchObject([{ status: 'active' }, { status: 'superseded' }]);
});

/** A workshop with an order that is being made, which also takes appointments. */
async function openWork(owner: Client): Promise<string> {
  await owner.post('/modules/enable', { modules: ['services', 'appointments'] });
  const { chair, bom_id } = await openWorkshop(owner);
  const { id }: Answer = await owner.post('/production-orders', {
    order_no: 'MO-501',
    product_id: chair,
    bom_id,
    planned_qty: '20',
    planned_start: businessDay(),
    planned_end: businessDay(),
  });
  await owner.post(`/production-orders/${id}/release`, {});
  await owner.post('/customers', { name: 'Sana Khan' });
  await owner.post('/staff', { name: 'Hina' });
  // The job sentence names 2 hours and 1500 instead of these 45 minutes and 2500, so its total
  // shows which of them counted.
  await owner.post('/services', { name: 'Facial', pricing_model: 'fixed', price: '2500', duration_minutes: 45 });
  return id;
}
