// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { element } from '../../../public/core/element.ts';
import type { Fields } from '../../../public/services/answers/answer-reading.ts';
import { openUKFrame } from '../../../public/services/uk/workspace-frame.ts';
import { LARGEST_EVIDENCE, VAT_WORDS } from '../../../public/services/uk/workspace-words.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const PATH = '/compliance/uk-vat/profile';
/**
 * Status 0 means that no answer came, so the change may or may not have been saved. The 422 below
 * is a definite no, and the two must lead to different behaviour of the forms.
 */
const LOST = new ApiError('No answer.', { status: 0, code: 'API_TIMEOUT' });
const REFUSED = new ApiError('The rate is wrong.', { status: 422, code: 'INVALID_FIELD' });

/** What submission recovery keeps on the device. */
let stored: Fields[] = [];
/**
 * Built afresh before each test, so call counts and prepared answers do not carry over.
 */
let server: Record<'getFromServer' | 'postOnceToServer' | 'recoverOriginalSubmission', ReturnType<typeof vi.fn>>;

beforeEach(() => {
  stored = [];
  server = { getFromServer: vi.fn(), postOnceToServer: vi.fn(), recoverOriginalSubmission: vi.fn() };
  // The spread copies these functions into the global once. A test must therefore prepare them
  // with their mock methods; putting a new function into "server" would change nothing for the
  // frame.
  vi.stubGlobal('ZarlenHttpClient', { ...server, referenceReadSource: () => 'server' });
  // The list is read when it is asked for, so a test can replace "stored" halfway and the frame
  // sees the new value.
  vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => stored });
});
afterEach(() => vi.unstubAllGlobals());

const keep = (body: Fields) => ({ path: PATH, method: 'POST', body, headers: {}, key: 'this business|profile' });

/** A workspace with one form: what is typed, a control that is disabled for a reason of its own, and its button. */
async function openForm() {
  document.body.innerHTML = '<div id="host"></div><div id="overlay-root"></div>';
  const host = document.getElementById('host') as HTMLElement;
  const platform = fakePlatform();
  const reload = vi.fn(async () => {});
  const frame = openUKFrame(host, VAT_WORDS, { platform }, { isOwnPath: (path) => path === PATH, reload });
  const form = element('form', {});
  const rate = frame.field(form, 'Rate', 'text', '20');
  const off = frame.field(form, 'Unavailable');
  // Disabled before the frame first locks anything, so unlocking has a state of its own to restore
  // for this control.
  off.disabled = true;
  const save = element('button', { type: 'submit' }, 'Save');
  form.append(save);
  frame.work.append(form);
  await frame.findPending();
  frame.lock();
  let revision = 1;
  // Revision 7 becomes the expected one only through use(). Loading or showing the latest copy
  // leaves the form at revision 1.
  const latest = async () => ({
    revision: 7,
    show: () => {},
    use() {
      revision = 7;
    },
  });
  return {
    host,
    platform,
    frame,
    form,
    rate,
    off,
    save,
    reload,
    status: () => host.querySelector('[role="status"]')?.textContent,
    // Presses the first button with exactly this label and does nothing when there is none, so it
    // can be repeated while waiting for a button to appear.
    press: (label: string) =>
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)?.click(),
    // Asks to send, confirms the question and waits for the outcome. When the frame holds the
    // change back before asking, there is no button to click and the call simply ends.
    async send(): Promise<void> {
      const sending = frame.send({
        form,
        path: PATH,
        question: { title: 'Record it?', confirmText: 'Record' },
        stale: { latest },
        read: () => ({ expected_revision: revision, rate: rate.value }),
        // Reads the record again before announcing it, so a failed or outdated read keeps this
        // sentence from being the last word.
        saved: async (answer) => {
          await frame.get(PATH);
          frame.say(`Saved as ${answer.revision}.`);
        },
      });
      // Lets the frame run as far as its question; awaiting the sending itself here would hang, as
      // nobody would have confirmed yet.
      await Promise.resolve();
      document.querySelector<HTMLElement>('[data-c="1"]')?.click();
      await sending;
    },
  };
}

test('a change without an answer locks the forms; once it is refused they are as before, with what was typed', async () => {
  const { frame, rate, off, save, status, press, send } = await openForm();
  // The request is kept first and the answer is lost afterwards, as when a connection drops after
  // sending.
  server.postOnceToServer.mockImplementation(async (_path, body) => {
    stored = [keep(body)];
    throw LOST;
  });
  rate.value = '17.5';
  await send();
  expect(status()).toBe(`${VAT_WORDS.held} No answer.`);
  expect([rate.disabled, off.disabled, save.disabled]).toEqual([true, true, true]);

  // Nothing new goes out, only the request that is kept.
  const [{ body }] = stored as [ReturnType<typeof keep>];
  // Recovery empties the store before it throws: a refusal settles the request, so nothing is
  // pending any more and the forms may open.
  server.recoverOriginalSubmission.mockImplementation(async () => {
    stored = [];
    throw REFUSED;
  });
  press(VAT_WORDS.check);
  await vi.waitFor(() => expect(status()).toContain('The original request was refused.'));
  // The recovered request has the body that was kept, not one read again from the form.
  expect(server.recoverOriginalSubmission.mock.calls[0]).toMatchObject([PATH, { method: 'POST', body }]);
  // The second control stays disabled. Enabling everything on unlock would open a field that was
  // closed for another reason.
  await vi.waitFor(() => expect([rate.disabled, off.disabled, save.disabled]).toEqual([false, true, false]));
  // The refused body, with the rate of 17.5, remains available as unsaved work.
  expect(frame.unsaved(PATH)).toEqual(body);
});

test('a request of another tab is not taken for the one that was just refused', async () => {
  const { status, send } = await openForm();
  server.postOnceToServer.mockImplementation(async () => {
    // Something is pending on the same path, but with another body. Judging by the path alone
    // would claim this change as held, although it never left.
    stored = [keep({ id: 'of another tab' })];
    throw new ApiError('An earlier submission is open.', { code: 'SUBMISSION_PENDING' });
  });
  await send();
  expect(status()).toContain('This change was not sent.');
});

test('an older copy is never shown as what was just saved', async () => {
  const { status, send } = await openForm();
  server.postOnceToServer.mockResolvedValue({ revision: 2 });
  // The server saved revision 2 but the read returns 1. The message must name 2 and admit that the
  // readout is old.
  server.getFromServer.mockResolvedValue({ revision: 1 });
  await send();
  expect(status()).toContain('Saved online as revision 2. The latest readout could not be refreshed.');
  server.getFromServer.mockResolvedValue({ revision: 2 });
  await send();
  expect(status()).toBe('Saved as 2.');
});

test('after somebody else’s change, the next saving rests on the revision that was compared', async () => {
  const { rate, status, press, send } = await openForm();
  server.postOnceToServer.mockRejectedValue(new ApiError('Changed.', { status: 409, code: 'UK_VAT_STALE' }));
  rate.value = '5';
  await send();
  // The first attempt posts and is told that it is stale. The second is stopped before the
  // transport, which is why the count below stays at one.
  await send();
  expect(server.postOnceToServer).toHaveBeenCalledTimes(1);
  expect(status()).toContain('Compare the latest server revision before saving.');
  press(VAT_WORDS.compare);
  // The comparison loads asynchronously, so the press is repeated until its button exists and the
  // status confirms the choice.
  await vi.waitFor(() => {
    press('Use reviewed revision 7');
    expect(status()).toContain('Revision 7 selected');
  });
  await send();
  // The second post carries 7 from use() and still the rate of 5 that was typed before the
  // conflict.
  expect(server.postOnceToServer.mock.calls[1]?.[1]).toMatchObject({ expected_revision: 7, rate: '5' });
});

test('the digest is that of the file chosen last, and none while it is too large', async () => {
  const { frame, form, send, status } = await openForm();
  const target = frame.field(form, 'Digest');
  const note = frame.note(form, '');
  frame.digestFile(form, 'File', target, note);
  const chooser = form.querySelector('[type="file"]') as HTMLInputElement;
  const choose = (file: object) => {
    // A file input’s list cannot be filled by script, so the property is defined over it,
    // configurable so that the next choice can replace it.
    Object.defineProperty(chooser, 'files', { configurable: true, value: [file] });
    chooser.dispatchEvent(new Event('change'));
  };
  let finishFirst = (_content: ArrayBuffer) => {};
  const first = {
    size: 9,
    // The read stays open until the test finishes it, which lets a later file overtake this one.
    arrayBuffer: () =>
      new Promise<ArrayBuffer>((resolve) => {
        finishFirst = resolve;
      }),
  };
  choose(first);
  // While a digest is being worked out, saving is held back; otherwise the field would go out
  // without the digest of the chosen file.
  await send();
  expect(status()).toContain(VAT_WORDS.stillHashing);
  const largest = LARGEST_EVIDENCE * 1024 * 1024;
  // Exactly the limit is still accepted. The size is merely stated and the content is empty, so no
  // large buffer is needed.
  choose({ size: largest, arrayBuffer: async () => new ArrayBuffer(0) });
  await vi.waitFor(() => expect(target.value).toMatch(/^e3b0c442/));
  finishFirst(new ArrayBuffer(9));
  // That nothing happens cannot be waited for, so the late digest gets 20 ms in which it could
  // wrongly overwrite the newer one.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(target.value).toMatch(/^e3b0c442/);

  // One byte over the limit. There is no way to read this object, so the size has to be checked
  // first, and the earlier digest must go, as it belongs to another file.
  choose({ size: largest + 1 });
  expect([target.value, note.textContent]).toEqual(['', VAT_WORDS.tooLarge]);
});

test('a locked book empties the workspace, and a late answer touches nothing', async () => {
  const { host, platform, frame } = await openForm();
  let answer = (_value: unknown) => {};
  server.getFromServer.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const reading = frame.get(PATH);
  // The read is already under way when the book locks, and its answer arrives afterwards. It must
  // reject instead of handing data to a workspace that has been emptied.
  platform.page.window.dispatchEvent(new Event('zarlen:book-lock'));
  answer({ revision: 1 });
  await expect(reading).rejects.toThrow('The business changed.');
  expect([host.childElementCount, frame.active()]).toEqual([0, false]);
});
