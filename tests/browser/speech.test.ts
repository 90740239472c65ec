/*
 * Tests speaking into fields and whole spoken entries in a browser whose microphone and speech
 * recognition follow a script. The script is installed before the app loads, and each start of the
 * recogniser uses up the next of the given texts, so their order must match the order in which a
 * test starts listening. One test leaves the browser without the script to see how the app copes,
 * and the last also answers for the transcription service through routes.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/** A page whose browser hears these words, one after the other. */
async function openWith(shop: Shop, ...said: string[]): Promise<Page> {
  // An init script acts only on documents loaded after it was added, so the page begins at another
  // address and goes to the app once everything is in place.
  const page = await shop.open({ path: '/healthz', microphones: true });
  await page.context().grantPermissions(['microphone']);
  await page.addInitScript((words) => {
    navigator.mediaDevices.getUserMedia = async () => {
      // A tone, as if somebody spoke.
      const audio = new AudioContext();
      // The oscillator feeds a stream destination, which gives the app a live audio track without
      // any device.
      const [tone, ear] = [audio.createOscillator(), audio.createMediaStreamDestination()];
      tone.connect(ear);
      tone.start();
      return ear.stream;
    };
    class Scripted extends EventTarget {
      start() {
        // Imitates the browser's own structure: a list of results, each a list of alternatives
        // with a mark that it is final. The shift makes every start deliver the next text.
        const results = [Object.assign([{ transcript: words.shift() }], { isFinal: true })];
        // The events come only after start has returned, as with a real recogniser, so handlers
        // attached right after the call still hear them.
        setTimeout(() => {
          this.dispatchEvent(new Event('start'));
          this.dispatchEvent(Object.assign(new Event('result'), { results }));
          this.dispatchEvent(new Event('end'));
        });
      }
      /**
       * There is nothing to interrupt, since each start leads to its own end event.
       */
      stop() {}
      abort() {}
    }
    Object.assign(globalThis, { SpeechRecognition: Scripted });
  }, said);
  await page.goto('/app.html');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return page;
}

async function openForm(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Quick add', exact: true }).click();
  await page.locator('#createSheet').getByRole('button', { name }).first().click();
  await page.locator('#formSheet.on').waitFor();
}

test('a field takes what was said once it has been read, and only what it understands', async ({ shop }) => {
  const page = await openWith(shop, 'Bilal Traders', '1,25,000', '+۱۲۵۰.50');
  await openForm(page, 'Add customer');
  const [name, owed] = [page.getByLabel('Customer name', { exact: true }), page.getByLabel(/^Owes you already/)];
  const speakInto = (field: string) => page.getByRole('button', { name: new RegExp(`^Voice input: ${field}`) }).click();
  const dialog = page.getByRole('dialog', { name: 'Voice input' });
  const press = (button: string) => dialog.getByRole('button', { name: button }).click();
  await name.focus();
  await page.keyboard.press('Tab');
  // Tab passes over the microphone button and lands in the next input, so people who type aren't
  // slowed down by it.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT');

  await speakInto('Customer name');
  await press('Start listening');
  await dialog.getByText('Review the text before applying it.', { exact: true }).waitFor();
  // What was heard waits in the dialog; the field stays untouched until it is applied.
  expect(await name.inputValue()).toBe('');
  await press('Apply to field');
  expect(await name.inputValue()).toBe('Bilal Traders');
  await expect.poll(() => name.evaluate((field) => field === document.activeElement)).toBe(true);

  await speakInto('Owes you already');
  // The first round hears 1,25,000, which is refused with a request for digits, and the dialog
  // stays open. The second hears 1250.50 with its whole part in Eastern Arabic digits, which is
  // accepted and written in Western ones.
  for (const isTaken of [false, true]) {
    await press('Start listening');
    await dialog.getByText('Review the text before applying it.', { exact: true }).waitFor();
    await press('Apply to field');
    if (!isTaken) await dialog.getByText('Review the amount as digits').waitFor();
  }
  expect(await owed.inputValue()).toBe('1250.50');
});

test('a browser that can listen to nobody says so, and what was typed stays', async ({ shop }) => {
  // The permission is granted but getUserMedia isn't replaced here, so the app has to cope with
  // finding no microphone.
  const page = await shop.open({ microphones: true });
  await page.context().grantPermissions(['microphone']);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await openForm(page, 'Add customer');
  await page.getByLabel('Customer name', { exact: true }).fill('Bilal');
  await page.getByRole('button', { name: /^Voice input: Customer name/ }).click();
  await page.getByRole('button', { name: 'Start listening' }).click();
  await page.getByText('No microphone is available.').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.getByLabel('Customer name', { exact: true }).inputValue()).toBe('Bilal');
});

test('a whole entry is spoken and leads to its review; a recording goes to the own server alone', async ({ shop }) => {
  await shop.owner.post('/customers', { name: 'Bilal Ahmed', opening_balance: '5000' });
  const page = await openWith(shop, 'received 500 cash from Bilal');
  await openForm(page, 'AI Entry');
  // The first question about the capabilities is never answered, which keeps the file waiting
  // until it is cancelled. Later ones get through again.
  await page.route('**/api/ai-entry/capabilities', () => {}, { times: 1 });
  await page.setInputFiles('#aiFile', { name: 'note.mp3', mimeType: 'audio/mpeg', buffer: Buffer.from('sound') });
  await page.locator('#aiCancel').click();
  await page.locator('#formSheet.on').getByText('Tap to record').waitFor();
  await page.getByRole('button', { name: 'Record voice note' }).click();
  await page.locator('.accounting-command-dialog').getByRole('combobox', { name: 'Customer' }).waitFor();

  // From here the page believes that recordings can be transcribed. The answer below is the text
  // true only if the request carried more than 1,000 bytes, so an empty recording would be
  // noticed.
  await page.route('**/api/ai-entry/capabilities', (route) =>
    route.fulfill({ json: { external_transcription: true } }),
  );
  await page.route('**/api/ai-entry/transcribe', (route) =>
    route.fulfill({ json: { text: `${(route.request().postDataBuffer()?.length ?? 0) > 1_000}` } }),
  );
  const told = await page.evaluate(
    () =>
      new Promise((done) => {
        // Recording stops 1.5 seconds after listening began. Reports of level and progress are
        // passed over; the first other report settles the promise, so a failure shows up in the
        // comparison by its kind.
        const take = ZarlenAiEntry?.capture('en', (kind, value) => {
          if (kind === 'listening') setTimeout(() => take?.stop(), 1_500);
          else if (kind !== 'level' && kind !== 'processing') done([kind, value]);
        });
      }),
  );
  expect(told).toEqual(['heard', 'true']);
});
