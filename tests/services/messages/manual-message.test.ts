import { afterEach, expect, test, vi } from 'vitest';
import { manualMessages } from '../../../public/services/messages/manual-message.ts';
import type { MessageChannel, MessageOptions, MessagePage } from '../../../public/shared/manual-message.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A page that notes what it is asked for, and how it answers. */
function page(navigator: MessagePage['navigator'] = {}) {
  const opened: string[] = [];
  let isThere = true;
  // The second argument is asked again later on, so leave() can change its answer while a delivery
  // is still under way.
  const delivery = manualMessages.create({ open: (url) => void opened.push(url), navigator }, () => isThere);
  return {
    opened,
    delivery,
    leave() {
      isThere = false;
    },
  };
}

// The last column is either the opened link or the error message. The text ' Due & late\n' is
// trimmed and then encoded, which gives Due%20%26%20late. A WhatsApp destination keeps its number
// but loses its old query and fragment.
test.for<[channel: MessageChannel, options: MessageOptions, result: string]>([
  ['whatsapp', {}, 'https://wa.me/?text=Due%20%26%20late'],
  [
    'whatsapp',
    { destination: 'https://wa.me/923001234567?text=Old#x' },
    'https://wa.me/923001234567?text=Due%20%26%20late',
  ],
  ['whatsapp', { destination: 'http://wa.me/923001234567' }, 'The WhatsApp destination is invalid'],
  ['whatsapp', { destination: 'https://wa.me.example/923001234567' }, 'The WhatsApp destination is invalid'],
  ['whatsapp', { destination: 'https://wa.me/123456' }, 'The WhatsApp destination is invalid'],
  ['sms', {}, 'sms:?body=Due%20%26%20late'],
  ['sms', { recipient: '+92 (300) 123-4567' }, 'sms:+923001234567?body=Due%20%26%20late'],
  ['sms', { recipient: '۰۳۰۰-۱۲۳۴۵۶۷' }, 'sms:03001234567?body=Due%20%26%20late'],
  ['sms', { recipient: '0300 ask Ali' }, 'The SMS recipient is invalid'],
  ['email', { title: 'Bill 7' }, 'mailto:?subject=Bill%207&body=Due%20%26%20late'],
  ['email', { recipient: 'a@b.pk' }, 'mailto:a@b.pk?subject=&body=Due%20%26%20late'],
  ['email', { recipient: 'a@b.pk?bcc=c@d.pk' }, 'The email recipient is invalid'],
  ['email', { title: 'Bill\nBcc: c@d.pk' }, 'The email subject is invalid'],
  ['copy', {}, 'Copy is unavailable on this device; select the draft text to copy it'],
  ['share', {}, 'Sharing is unavailable in this browser; choose Copy instead'],
])('%s with %o: %s', async ([channel, options, result]) => {
  const { delivery, opened } = page();
  const end = delivery.deliver(channel, ' Due & late\n', options);
  // A browser opens nothing once the tap is over.
  const atOnce = opened.length;
  // Both outcomes become one string here, so a row needs no mark for whether it should succeed.
  expect(
    await end.then(
      () => opened[0],
      ({ message }) => message,
    ),
  ).toBe(result);
  // A link opened after an await would make this 0 against 1, even though the link itself is
  // right.
  expect(atOnce).toBe(opened.length);
  await expect(delivery.deliver(channel, ' \n')).rejects.toThrow('Write a message before sharing');
});

test('the person may dismiss the share sheet, and one message goes out at a time', async () => {
  let end: (error?: Error) => void = () => undefined;
  const share = () =>
    new Promise<void>((resolve, reject) => {
      end = (error) => (error ? reject(error) : resolve());
    });
  const { delivery, leave } = page({ share });
  const endsWith = async (error?: Error) => {
    const shared = delivery.deliver('share', 'Due');
    // This runs in the same tick as deliver, so share must already have been called by then.
    // Otherwise the previous end would run and the new promise would stay pending.
    end(error);
    return shared;
  };
  expect(await endsWith()).toEqual({ status: 'share_sheet_closed' });
  // Cancelling is recognised by the wording, whatever its case, spelling or full stop. The bank's
  // error below contains "cancelled" too, yet must come through as an error.
  for (const words of ['Share canceled', 'Share action cancelled.', 'DISMISSED']) {
    expect(await endsWith(new Error(words))).toEqual({ status: 'cancelled' });
  }
  await expect(endsWith(new Error('The order was cancelled by the bank'))).rejects.toThrow('bank');

  const first = delivery.deliver('share', 'Due');
  await expect(delivery.deliver('whatsapp', 'Due')).rejects.toThrow('Wait for the current share action to finish');
  // The view changes before the sheet ends, so the changed view wins over the cancellation. The
  // failed delivery must still release the busy state.
  leave();
  end(new Error('cancelled'));
  await expect(first).rejects.toThrow('The message view has changed; reopen it');
  expect(delivery.isBusy()).toBe(false);
});

test('a text counts as copied once the clipboard has it', async () => {
  const writeText = vi.fn(async () => undefined);
  const { delivery } = page({ clipboard: { writeText } });
  expect(await delivery.deliver('copy', 'Due ')).toEqual({ status: 'copied' });
  expect(writeText).toHaveBeenCalledWith('Due');
  // A clipboard that exists but refuses ends in the same advice as a missing one, not in the
  // browser's own words.
  writeText.mockRejectedValue(new Error('Write permission denied.'));
  await expect(delivery.deliver('copy', 'Due')).rejects.toThrow('select the draft text to copy it');
});

test('the phone application shares through the phone, not through its page', async () => {
  const share = vi.fn(async () => undefined);
  vi.stubGlobal('ZarlenPhone', { isNative: true, platform: 'android', share: { share } });
  // The page's share rejects, so falling back to it would fail this test.
  const { delivery } = page({ share: () => Promise.reject(new Error('The page was asked')) });
  expect(await delivery.deliver('share', 'Due', { title: 'Bill' })).toEqual({ status: 'share_sheet_closed' });
  expect(share).toHaveBeenCalledWith({ text: 'Due', title: 'Bill' });
  // The same delivery is used again, so the bridge has to be looked up at each share and not once
  // at creation. A native phone without a share sheet gets an error of its own.
  vi.stubGlobal('ZarlenPhone', { isNative: true, platform: 'android' });
  await expect(delivery.deliver('share', 'Due')).rejects.toThrow('device share sheet is unavailable');
});
