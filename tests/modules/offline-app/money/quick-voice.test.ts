// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Section } from '../../../../public/modules/offline-app/context.ts';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { installQuickVoice } from '../../../../public/modules/offline-app/money/quick-voice.ts';
import { installVoiceHandOff } from '../../../../public/modules/offline-app/money/voice-hand-off.ts';
import { voiceSheet } from '../../../../public/services/commands/shell-qv-sheet.ts';
import { send } from '../../../../public/shared/events.ts';
import type { StopCapture, VoiceReport } from '../../../../public/shared/voice-services.ts';
import { openShell } from '../shell.ts';

/**
 * One slot for the saved draft, whatever key the code under test passes. Saving overwrites it,
 * discarding sets it back to undefined, and a test can fill it before opening the sheet to play an
 * earlier visit.
 */
let kept: unknown;
beforeEach(() => {
  kept = undefined;
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true });
  vi.stubGlobal('ZarlenCommandDrafts', {
    async saveCommandState(_: string, value: unknown) {
      kept = value;
    },
    loadCommandState: async () => kept,
    async discardCommandState() {
      kept = undefined;
    },
  });
});
// unstubAllGlobals restores only what vi.stubGlobal replaced. The two names below get onto
// globalThis another way, so they are deleted by hand, or the next test would start with objects
// that belong to the previous shell.
afterEach(() => {
  vi.unstubAllGlobals();
  for (const name of ['DodevaVhellDismissal', 'DodevaVhellVoiceDraft']) Reflect.deleteProperty(globalThis, name);
});

/**
 * A timer callback runs after the promise reactions that are already queued, so one await lets the
 * chains started by a click or a report run to their end, as long as they wait for no timer
 * themselves.
 */
const settled = () => new Promise((done) => setTimeout(done));

/**
 * Comes back with the sheet already asked for, since the microphone button is tapped before the
 * return. Globals that opening may read, such as kept words or an uploader, have to be in place
 * before the call.
 */
async function openVoice({ role = 'owner' } = {}) {
  const recordings: { report: VoiceReport; stop: StopCapture }[] = [];
  vi.stubGlobal('ZarlenVoiceInput', {
    // Nothing is recorded. The callback is stored so that speak can play the engine, and the
    // returned stop works in two ways: calling it gives the recording up, calling its finish ends
    // it and still lets the words come.
    capture(_: string, report: VoiceReport) {
      const stop = Object.assign(vi.fn(), { finish: vi.fn() });
      recordings.push({ report, stop });
      return stop;
    },
  });
  const opened: unknown[][] = [];
  // Puts the name in front of the arguments, so one call reads as a single row, for example
  // ['openSpokenEntry', 'payout', 'the words'], and tests can compare the whole list of opened
  // forms.
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void opened.push([name, ...values]);
  const ground: Section = () => ({
    dailyRole: () => role,
    // The one refusal is an accountant's payout; the test of dictated commands relies on it.
    dailyMayCreate: (key) => key !== 'payout' || role !== 'accountant',
    bookLocked: () => false,
    openSpokenEntry: note('openSpokenEntry'),
    openEntryPartyPayment: note('openEntryPartyPayment'),
  });
  const frame = '<button id="zarlenMic"></button><div class="sheetwrap" id="formSheet"><div id="formBody"></div></div>';
  const shell = openShell(frame + voiceSheet, [installSheets, installQuickVoice, installVoiceHandOff, ground]);
  Object.assign(shell.S, { cur: 'PKR', online: false, offlineSession: true });
  const tap = async (selector: string) => {
    shell.$(selector)?.click();
    await settled();
  };
  const box = shell.$<HTMLTextAreaElement>('#qvText');
  if (!box) throw new Error('The sheet has no box');
  await tap('#zarlenMic');
  return {
    shell,
    recordings,
    opened,
    tap,
    box,
    isOpen: () => shell.$('#qvSheet')?.classList.contains('on'),
    status: () => shell.$('#qvStatus')?.textContent,
    label: () => shell.$('#qvLabel')?.textContent,
    async speak(...report: Parameters<VoiceReport>) {
      // Reports go to the newest recording, even after it was stopped. That is how a test can send
      // words that arrive too late.
      recordings.at(-1)?.report(...report);
      await settled();
    },
    async type(words: string) {
      box.value = words;
      // Setting value from a script fires no event, so the sheet would not notice the typing
      // without this one.
      box.dispatchEvent(new Event('input', { bubbles: true }));
      await settled();
    },
  };
}

test('a second recording adds to the words, and one that fails leaves them alone', async () => {
  const { tap, speak, box, label, status, shell } = await openVoice();
  // Each round is a complete recording: tap, listening, heard. The second one's words join the
  // first one's after a line break.
  for (const words of ['paid Bilal 2000', 'by bank']) {
    await tap('#qvMic');
    await speak('listening', 'en-US', { engine: 'Speech service of this phone' });
    expect(status()).toBe('Recording… Tap the microphone to stop.');
    await speak('heard', words);
  }
  expect(box.value).toBe('paid Bilal 2000\nby bank');
  // The joined words are in the draft store although nobody has tapped #qvGo.
  expect(kept).toEqual({ text: 'paid Bilal 2000\nby bank' });

  await tap('#qvMic');
  await speak('error', 'The microphone could not record. Retry or type.', { code: 'CAPTURE_FAILED' });
  expect([box.value, label()]).toEqual(['paid Bilal 2000\nby bank', 'Earlier words — nothing new was heard']);
  expect(shell.$('#qvSheet')?.dataset.voiceError).toBe('CAPTURE_FAILED');
});

test('what is heard after a recording was given up counts no more', async () => {
  const { tap, speak, box, status, recordings, shell } = await openVoice();
  const halts: [string, () => unknown][] = [
    ['another language', () => tap('[data-qvlang="ur"]')],
    ['a closed sheet', () => shell.closeSheets()],
    ['another business', () => send(shell.platform.page, 'zarlen:tenant-reset')],
  ];
  // The opening tap is repeated in each round because a halt may have closed the sheet. The late
  // words go through the callback of the very recording that was halted, and the box has to stay
  // empty.
  for (const [name, halt] of halts) {
    await tap('#zarlenMic');
    await tap('#qvMic');
    await speak('listening');
    await halt();
    const [stopped] = recordings.slice(-1);
    expect(stopped?.stop, name).toHaveBeenCalled();
    await speak('heard', 'too late');
    expect(box.value, name).toBe('');
  }

  await tap('#zarlenMic');
  await tap('[data-qvlang="roman"]');
  expect(status()).toContain('You can type Roman Urdu');
  expect(shell.$<HTMLButtonElement>('#qvMic')?.disabled).toBe(true);
});

test('a tap ends the recording with what was heard, or gives it up where that is impossible', async () => {
  const { tap, speak, status, recordings } = await openVoice();
  await tap('#qvMic');
  await speak('listening');
  await tap('#qvMic');
  const [first] = recordings;
  expect([first?.stop.finish, first?.stop]).toEqual([expect.any(Function), expect.any(Function)]);
  // Finishing leaves the recording valid, so the words reported next are still taken. Calling stop
  // itself here would throw them away.
  expect(first?.stop.finish).toHaveBeenCalled();
  expect(first?.stop).not.toHaveBeenCalled();

  await speak('heard', 'rent 5000');
  await tap('#qvMic');
  await speak('listening');
  // Without finish a recording cannot be ended with a result, so the second tap has only stop left
  // to call.
  delete recordings[1]?.stop.finish;
  await tap('#qvMic');
  expect(recordings[1]?.stop).toHaveBeenCalled();
  expect(status()).toBe('Stopped. Previous input is kept; retry or type.');
});

// Three ways to fail: a promise that stays pending, an answer with a reason, and a rejection. A
// reason from the server is passed on as the code, while silence and rejection both end as
// NETWORK_FAILURE.
test.for([
  ['never answers', () => new Promise(() => {}), 'Server speech availability timed out.', 'NETWORK_FAILURE'],
  ['has no provider', async () => ({ reason: 'QUOTA' }), 'The server can’t listen.', 'QUOTA'],
  ['is out of reach', async () => Promise.reject(new Error()), 'The server could not be reached.', 'NETWORK_FAILURE'],
] as const)('a server that %s is no reason to wait', async ([, get, sentence, code]) => {
  vi.stubGlobal('ZarlenUploader', { get });
  const { tap, status, shell } = await openVoice();
  const source = shell.$<HTMLSelectElement>('#qvSource');
  // Picks the server as the listener; the uploader's get is what the three rows vary.
  if (source) source.value = 'external';
  await tap('#qvMic');
  // Moves the platform's own clock, so the row that gets no answer reaches its time limit without
  // a real wait of 15 seconds.
  await shell.platform.advance(15_000);
  expect(status()).toContain(sentence);
  expect(shell.$('#qvSheet')?.dataset.voiceError).toBe(code);
});

const cash = { code: '1000', name: 'Cash in Hand', money: true };

test.for([
  [{ kind: 'expense' }, ['openSpokenEntry', 'payout', 'the words']],
  [{ kind: 'transfer' }, ['openSpokenEntry', 'xfer', 'the words']],
  [
    { kind: 'receipt', amount: '500', party: { id: 'bilal' }, debit: cash },
    ['openEntryPartyPayment', 'rcpt', 'CUST-001', '500'],
  ],
  [{ kind: 'payment', party: { id: 'bilal' }, credit: null }, ['openEntryPartyPayment', 'pay', '', '']],
] as const)('offline, words about %o open their form', async ([proposal, expected]) => {
  vi.stubGlobal('ZarlenVoiceRecommendations', { read: () => proposal, render: () => null });
  const { shell, tap, type, opened, isOpen, box } = await openVoice();
  // The proposal names the party by uid while the form is opened by code, hence 'bilal' becomes
  // CUST-001 for the receipt. The payment expects an empty code although this customer has that
  // uid, and an empty amount because none was proposed.
  shell.D.customers = [{ c: 'CUST-001', n: 'Bilal', uid: 'bilal' }];
  await type('the words');
  await tap('#qvGo');
  expect(opened).toEqual([expected]);
  // A spoken entry takes the words along, so the sheet can close and clear its box. The payment
  // form is not given them as an argument and shows them in its body instead.
  if (expected[0] === 'openSpokenEntry') expect([isOpen(), box.value]).toEqual([false, '']);
  else expect(shell.$('#formBody')?.textContent).toContain('Original instruction: the words');
});

test('what no form takes stays in the box, with the reason', async () => {
  const refusals = [
    [{ kind: 'sale' }, 'Not entered yet:'],
    [{ kind: 'payment', requiresOnline: true, blockingReason: 'A tax.' }, 'Not entered yet: A tax. Your words'],
  ] as const;
  const read = vi.fn();
  vi.stubGlobal('ZarlenVoiceRecommendations', { read, render: () => null });
  const { tap, type, opened, status, box } = await openVoice();
  for (const [proposal, sentence] of refusals) {
    read.mockReturnValue(proposal);
    await type('sold 5 bags');
    await tap('#qvGo');
    expect(status()).toContain(sentence);
    // A refusal must cost the user nothing: no form opened, and the words are both in the box and
    // in the draft store.
    expect([opened, box.value, kept]).toEqual([[], 'sold 5 bags', { text: 'sold 5 bags' }]);
  }
});

test('words that the device could not save are not called saved', async () => {
  vi.stubGlobal('ZarlenVoiceRecommendations', { read: () => ({ kind: 'sale' }), render: () => null });
  const { tap, type, status, box } = await openVoice();
  // Replaced only after opening, so the sheet loads from a working store and just the saving
  // fails.
  vi.stubGlobal('ZarlenCommandDrafts', { saveCommandState: () => Promise.reject(new Error('The device is full.')) });
  await type('sold 5 bags');
  await tap('#qvGo');
  expect(status()).toContain('Nothing was saved, not even your words');
  expect(box.value).toBe('sold 5 bags');
});

test.for([
  ['owner', { kind: 'expense', currency: 'PKR' }, null],
  ['accountant', { kind: 'expense', currency: 'PKR' }, 'Your role cannot record this entry.'],
  ['owner', { kind: 'expense', currency: 'USD' }, 'Review the currency in the original message.'],
  [
    'owner',
    { kind: 'sale', currency: 'PKR' },
    'For a sale choose the customer, the goods and how it is paid, under New sale',
  ],
] as const)('a dictated command of the %s: %o', async ([role, draft, refusal]) => {
  const { opened } = await openVoice({ role });
  // Wrapped in a function because a refusal is thrown at once, and toThrow has to make the call
  // itself to catch it.
  const review = () => globalThis.DodevaVhellVoiceDraft?.review({ ...draft, transcript: 'tea 300' });
  if (refusal) expect(review).toThrow(refusal);
  else review();
  expect(opened).toEqual(refusal ? [] : [['openSpokenEntry', 'payout', 'tea 300']]);
});

test('words that were kept come back into an empty box, and a cashier gets no sheet', async () => {
  kept = { text: 'paid Ahmed 1000' };
  const { box, label } = await openVoice();
  expect([box.value, label()]).toEqual(['paid Ahmed 1000', expect.stringContaining('Recovered instruction')]);
  // afterEach has not run between the two openings of this test, so the globals of the first shell
  // are removed here.
  for (const name of ['DodevaVhellDismissal', 'DodevaVhellVoiceDraft']) Reflect.deleteProperty(globalThis, name);
  expect((await openVoice({ role: 'cashier' })).isOpen()).toBe(false);
});
