// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEntryBox } from '../../../public/services/commands/entry-box.ts';
import { send } from '../../../public/shared/events.ts';
import type { AiEntryOptions, VoiceReport } from '../../../public/shared/voice-services.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

let platform: FakePlatform;
let mount: ReturnType<typeof createEntryBox>;
const get = vi.fn();
const aiRequest = vi.fn();
/** The recording under way, and whether it was stopped. */
let heard: VoiceReport;
/**
 * One spy serves every recording, so its calls add up over all the recordings of a test.
 */
const stop = vi.fn();

beforeEach(() => {
  platform = fakePlatform();
  mount = createEntryBox(platform);
  for (const fake of [get, aiRequest, stop]) fake.mockReset();
  vi.stubGlobal('ZarlenUploader', { get, aiRequest });
  vi.stubGlobal('ZarlenVoiceInput', {
    capture(_language: string, report: VoiceReport) {
      heard = report;
      // `finish` is put on the spy itself, so one object is both the function that stops a
      // recording and the holder of `finish`. Calling `finish` reports fixed words at once.
      return Object.assign(stop, { finish: () => report('heard', 'paid Bilal 2000') });
    },
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  // Elements are looked up by id in the whole document, and the first match wins, so a box left
  // behind would be found in place of the next test's.
  document.body.replaceChildren();
});

const part = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
const message = () => part<HTMLTextAreaElement>('aiMessage');
const problem = () => part('aiError').textContent;
const press = async (id: string) => {
  part(id).click();
  await platform.settle();
};

/**
 * Mounts a box in a new host and waits for what it loads at its start. The host is not removed
 * here: a second call puts another box beside the first unless the body is emptied in between.
 */
async function open(options: AiEntryOptions = {}): Promise<() => void> {
  const host = document.body.appendChild(document.createElement('div'));
  const close = mount(host, options);
  await platform.settle();
  return close;
}

async function type(words: string): Promise<void> {
  message().value = words;
  // Setting `value` from a script fires no event, so the box would not notice the words without
  // this.
  message().dispatchEvent(new Event('input', { bubbles: true }));
  await platform.settle();
}

async function choose(file: File): Promise<void> {
  // A file input doesn't accept a plain array as its `files`, so the property is defined over it
  // on the element. `configurable` lets a later call define it again.
  Object.defineProperty(part('aiFile'), 'files', { configurable: true, value: [file] });
  part('aiFile').dispatchEvent(new Event('change'));
  await platform.settle();
}

test('spoken words stand below those that were typed, and are kept though their review closes the box', async () => {
  // `manual` uses `close` before the line that declares it, which works because it runs only after
  // the box is open. The review thus closes the box in the middle of handing over the words, and
  // they must still be saved.
  const [manual, save] = [vi.fn(async () => close()), vi.fn(async () => {})];
  const close = await open({ manual, draftStore: { save, load: async () => '' } });
  await type('From the shop:');
  await press('aiMic');
  heard('listening');
  expect(part('aiMic').textContent).toBe('■ Stop');
  // The second press ends the recording through `finish`, whose words are joined to the typed line
  // with a line break.
  await press('aiMic');
  expect(manual).toHaveBeenCalledWith('From the shop:\npaid Bilal 2000', expect.any(Function));
  expect(save).toHaveBeenLastCalledWith('From the shop:\npaid Bilal 2000');
});

test('kept words never replace what the person has turned to meanwhile', async () => {
  // Loading takes 100 ms of the fake clock, so the focus below falls before the kept words arrive.
  // The second box is left alone and does receive them.
  const load = () => platform.timers.wait(100).then(() => 'from yesterday');
  const draftStore = { save: async () => {}, load };
  await open({ draftStore });
  message().dispatchEvent(new Event('focus'));
  await platform.advance(100);
  expect(message().value).toBe('');
  document.body.replaceChildren();
  await open({ draftStore });
  await platform.advance(100);
  expect(message().value).toBe('from yesterday');
});

test('what was recorded of the words since isn’t offered again', async () => {
  let kept = '';
  const save = async (words: string) => {
    kept = words;
  };
  const draftStore = { save, load: async () => kept };
  await open({ draftStore });
  await type('received 500 from Bilal and paid 200 to Akram');
  // `kept` is changed behind the page's back, as if part of the words had been recorded meanwhile.
  // The store wins over what was typed earlier; when it is empty, the field stays empty and the
  // offer of earlier input is hidden.
  for (const left of ['paid 200 to Akram', '']) {
    kept = left;
    document.body.replaceChildren();
    await open({ draftStore });
    expect([message().value, part('aiPreviousInput').hidden]).toEqual([left, !left]);
  }
  // What the device couldn't keep stands on the page alone.
  await type('sold 5 bags');
  // From here on `kept` can't change, so 'sold 6 bags' can't come from the store.
  draftStore.save = () => Promise.reject(new Error('full'));
  await type('sold 6 bags');
  document.body.replaceChildren();
  await open({ draftStore });
  expect(message().value).toBe('sold 6 bags');
});

test('a recording ends unheard with its sheet or screen, and the words end with the screen', async () => {
  const manual = vi.fn();
  await open({ manual });
  await type('paid');
  await press('aiMic');
  heard('listening');
  // The body is not emptied, so two boxes stand on the page. Opening the second stops the
  // recording of the first and takes over its 'paid'; the second textarea has to be picked by its
  // place.
  await open({ manual });
  expect([stop.mock.calls.length, document.querySelectorAll<HTMLTextAreaElement>('textarea')[1]?.value]).toEqual([
    1,
    'paid',
  ]);
  document.body.replaceChildren();
  await open({ manual });
  await press('aiMic');
  send(platform.page, 'zarlen:route-change');
  // These words come after the screen has changed, so they must not reach `manual`.
  heard('heard', 'late');
  await platform.settle();
  expect([stop.mock.calls.length, manual.mock.calls.length]).toEqual([2, 0]);
  document.body.replaceChildren();
  // There is no draft store here, so words could only have come from the page's own memory, which
  // the route change has emptied.
  await open();
  expect(message().value).toBe('');
});

test.for<[string, number, object, string]>([
  ['too large', 10_485_761, {}, 'Choose audio smaller than 10 MB.'],
  ['no provider', 10_485_760, {}, 'The server can’t listen to voice notes. Speak here, or type.'],
  [
    ...(['too many words', 9, { external_transcription: true }] as const),
    'Nothing was understood. Your words are kept: try again, or type.',
  ],
])('an audio file is refused with its reason, and may be tried again: %s', async ([, size, offer, reason]) => {
  // The limit is 10 × 1024 × 1024 = 10,485,760 bytes. That size still passes; one byte more is
  // refused before the server is asked, hence no call of `get`. A text of 8,001 characters counts
  // as nothing understood.
  get.mockResolvedValue(offer);
  aiRequest.mockResolvedValue({ text: 'a'.repeat(8_001) });
  await open({ manual: vi.fn() });
  const file = new File([], 'note.mp3');
  // The size is only claimed, so no ten megabytes have to be built.
  Object.defineProperty(file, 'size', { value: size });
  await choose(file);
  expect([problem(), part('aiRetry').hidden, get.mock.calls.length]).toEqual([
    reason,
    false,
    size > 10_485_760 ? 0 : 1,
  ]);
  // Only the cases that depend on the server's answer can be mended by a better answer. The retry
  // uses the file chosen before.
  if (!get.mock.calls.length) return;
  get.mockResolvedValue({ external_transcription: true });
  aiRequest.mockResolvedValue({ text: 'sold 5 bags' });
  await press('aiRetry');
  expect([message().value, problem()]).toEqual(['sold 5 bags', '']);
});

test('a draft of the server goes on only once its amount and its party have been checked', async () => {
  const draft = {
    kind: 'customer_receipt',
    party_name: 'Bilal',
    currency: 'PKR',
    amount: '5000',
    payment_method: 'cash',
    purpose: '',
    party_candidates: [{ id: '0000-12345678', name: '<b>Bilal</b>' }],
  };
  const review = vi.fn();
  aiRequest.mockResolvedValue({ draft });
  await open({ review });
  await type('Bilal paid 5000');
  await press('aiInterpret');
  const party = part<HTMLSelectElement>('aiParty');
  // `textContent` shows the tags as letters, so the name was escaped and not read as markup. The
  // end of the id tells people of the same name apart.
  expect(party.textContent).toContain('<b>Bilal</b> · 12345678');
  const confirm = () => document.querySelector<HTMLElement>('[data-ai-confirm]')?.click();
  // The tick vouches for the amount alone; with no party selected the draft must not go on.
  part<HTMLInputElement>('aiVerified').checked = true;
  confirm();
  expect(problem()).toBe('Check the amount and select the correct name before continuing.');
  party.value = '0000-12345678';
  confirm();
  // A second click on the same draft must not hand it over twice.
  confirm();
  expect(review).toHaveBeenCalledExactlyOnceWith({
    ...draft,
    party_id: '0000-12345678',
    amount_verified: true,
    party_verified: true,
  });
  // The draft belongs to the words it was made from: once they change it is cleared, and
  // interpreting is offered again.
  await type('Bilal paid 6000');
  expect([part('aiDraft').textContent, part('aiInterpret').hidden]).toEqual(['', false]);
});
