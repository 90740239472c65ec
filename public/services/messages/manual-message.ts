/*
 * Hands a message that a person wrote to another app, the clipboard or the share sheet, and
 * reports how far that got. A delivery checks the view, the text and the channel, then calls the
 * channel at once. The links for WhatsApp, SMS and email only ask for a composer, so their result
 * doesn't claim that anything was sent. Copying and sharing take time, so the view is checked
 * again when they end.
 */
import { phoneBridge, runsOnPhone } from '../../platform/phone-bridge.ts';
import type {
  ManualDelivery,
  ManualMessages,
  ManualResult,
  MessageChannel,
  MessageOptions,
  MessagePage,
} from '../../shared/manual-message.ts';
import { publish } from '../../shared/publish.ts';
import { plainDigits } from '../../shared/search-text.ts';
import { isIdentityText, refuse } from '../answers/answer-reading.ts';

const CHAT_HOST = 'wa.me';
const ANY_CHAT = `https://${CHAT_HOST}/`;

const CHANGED = 'The message view has changed; reopen it';
const NO_COPY = 'Copy is unavailable on this device; select the draft text to copy it';
const NO_SHARE_SHEET = 'The device share sheet is unavailable; choose Copy instead';
const NO_BROWSER_SHARE = 'Sharing is unavailable in this browser; choose Copy instead';

export const manualMessages: ManualMessages = {
  whatsAppUrl(suggested, message) {
    const { protocol, host, pathname } = new URL(suggested);
    // The path may be a bare slash or 7 to 15 digits: /1234567 passes, /123456 and /+1234567 fail.
    if (protocol !== 'https:' || host !== CHAT_HOST || !/^\/(?:\d{7,15})?$/.test(pathname)) {
      refuse('The WhatsApp destination is invalid');
    }
    // Built from the path alone, so a query in the suggested address is dropped and can't bring a
    // second text.
    return `https://${CHAT_HOST}${pathname}?text=${encodeURIComponent(written(message))}`;
  },
  create,
};

export const installManualMessage = () => publish('ZarlenManualMessage', manualMessages);

function create(page: MessagePage, active: () => boolean): ManualDelivery {
  let isBusy = false;
  const assertActive = () => active() || refuse(CHANGED);

  const open = (url: string): ManualResult => {
    // With noopener this returns null even when a window opened, so nothing more than the request
    // can be reported.
    page.open(url, '_blank', 'noopener,noreferrer');
    return { status: 'composer_requested' };
  };

  /** Nothing is awaited before the page is asked: it must still be the tap that asks. */
  const CHANNELS: Readonly<
    Record<MessageChannel, (text: string, options: MessageOptions) => ManualResult | Promise<ManualResult>>
  > = {
    whatsapp: (text, { destination = ANY_CHAT }) => open(manualMessages.whatsAppUrl(destination, text)),
    sms: (text, { recipient = '' }) => open(`sms:${smsNumber(recipient)}?body=${encodeURIComponent(text)}`),
    email: (text, options) => open(emailLink(text, options)),
    async copy(text) {
      // A browser that forbids it says so in a programmer's words.
      const isCopied = await page.navigator.clipboard?.writeText(text).then(
        () => true,
        () => false,
      );
      // A view that changed meanwhile is reported first, whether or not the copy succeeded.
      // Without a clipboard the chain above gives undefined, which counts as not copied.
      assertActive();
      return isCopied ? { status: 'copied' } : refuse(NO_COPY);
    },
    async share(text, { title }) {
      try {
        await openShareSheet(page, { text, ...(title && { title }) });
      } catch (error) {
        assertActive();
        if (isCancel(error)) return { status: 'cancelled' };
        throw error;
      }
      assertActive();
      return { status: 'share_sheet_closed' };
    },
  };

  return {
    isBusy: () => isBusy,
    async deliver(channel, message, options = {}) {
      assertActive();
      // Stands before the try, so that a refused second call doesn't clear the flag of the action
      // still running.
      if (isBusy) refuse('Wait for the current share action to finish');
      const text = written(message);
      if (!Object.hasOwn(CHANNELS, channel)) refuse('Unsupported message action');
      isBusy = true;
      try {
        // The await keeps the flag set until a copy or share has ended; a bare return would clear
        // it at once.
        return await CHANNELS[channel](text, options);
      } finally {
        isBusy = false;
      }
    },
  };
}

const written = (message: unknown): string =>
  isIdentityText(message) ? message.trim() : refuse('Write a message before sharing');

function openShareSheet({ navigator }: MessagePage, request: { text: string; title?: string }): Promise<void> {
  if (runsOnPhone()) return phoneBridge()?.share?.share(request) ?? refuse(NO_SHARE_SHEET);
  return navigator.share?.(request) ?? refuse(NO_BROWSER_SHARE);
}

/** Browsers name it, phones say it in words. */
const isCancel = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === 'AbortError' || /^(?:share (?:action )?)?(?:cancelled|canceled|dismissed)\.?$/i.test(error.message));

function smsNumber(typed: string): string {
  const recipient = plainDigits(typed);
  const number = recipient.replace(/[^\d+]/g, '');
  // Both forms are tested: stripping alone would turn 12a34567 into the valid 1234567, and the
  // typed form alone would accept 12-34-56 with its six digits. An empty recipient passes and is
  // left to the SMS app.
  const isNumber = /^\+?[\d ().-]{7,30}$/.test(recipient) && /^\+?\d{7,15}$/.test(number);
  return recipient === '' || isNumber ? number : refuse('The SMS recipient is invalid');
}

function emailLink(text: string, { recipient = '', title = '' }: MessageOptions): string {
  if (recipient && !/^[\w.+-]+@[a-z\d.-]+\.[a-z]{2,}$/i.test(recipient)) refuse('The email recipient is invalid');
  if (/[\r\n]/.test(title)) refuse('The email subject is invalid');
  return `mailto:${recipient}?subject=${encodeURIComponent(title)}&body=${encodeURIComponent(text)}`;
}
