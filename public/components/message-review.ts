import { fromItsSide } from '../core/messages.ts';
import { part } from '../core/part.ts';
import { personsPlace } from '../core/persons-place.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { manualMessages } from '../services/messages/manual-message.ts';
import type { ManualDelivery, ManualResult } from '../shared/manual-message.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { actionButton, serveActions } from './actions.ts';
import type { Place } from './page.ts';

/**
 * A text that goes to a customer by hand: the person reads it, changes it and chooses the way. In a dialog:
 *
 *   dialog.open(html`… ${safeHtml(messageReviewMarkup('Review receipt summary', ['share', 'copy']))}`);
 *   const review = serveMessageReview(dialog, el, { title: 'Receipt summary' });
 *   review.show(text);
 */
export interface MessageReview {
  readonly isShown: boolean;
  /** Shows the message. If it is there already, it stays as the person has changed it. */
  show(text?: string): void;
  /** Puts another message in the place of the one that is there. Of several that were asked for, the last one counts. */
  prepare(read: () => Promise<Prepared>): Promise<void>;
}

/** The chat in which the message belongs, and what the person should know about it. */
export interface Chat {
  readonly destination?: string | undefined;
  readonly note?: Phrase;
  /** Without them the person fills in the recipient there. */
  readonly phone?: string | undefined;
  readonly email?: string | undefined;
}

export interface Prepared extends Chat {
  readonly text: string;
}

const WAYS = { whatsapp: 'WhatsApp', sms: 'SMS', email: 'Email', share: 'Share', copy: 'Copy' } as const;

const COMPOSER = 'Your message app opens. Check to whom it goes, and send it there.';
const UNCONFIRMED = 'You send it yourself.';

const ENDS: Readonly<Record<ManualResult['status'], string>> = {
  composer_requested: 'WhatsApp is open. Send the message there.',
  copied: 'Copied. Nothing was sent yet.',
  cancelled: 'Nothing was sent.',
  share_sheet_closed: 'Closed. Zarlen can’t see whether it was sent.',
};

export const messageReviewMarkup = (label: string, ways: readonly (keyof typeof WAYS)[]): string =>
  html`<section class="message-review" data-message-review hidden>
    <label class="f">${inMarkup(label)}<textarea rows="5" dir="auto" data-no-voice></textarea></label>
    <p class="muted">${inMarkup('Change the message as you like, then send it yourself.')}</p>
    <div class="message-review__ways">${safeHtml(ways.map((way) => actionButton(way, WAYS[way])).join(''))}</div>
    <p role="status" aria-live="polite"></p>
  </section>`;

/** `findChat` is asked as soon as the message is shown: a browser opens a chat only from the tap itself. */
export function serveMessageReview(
  place: Place,
  root: HTMLElement,
  { title, findChat }: { readonly title: string; readonly findChat?: () => Promise<Chat> },
): MessageReview {
  const section = part(root, '[data-message-review]');
  const draft = part<HTMLTextAreaElement>(section, 'textarea');
  const status = part(section, '[role="status"]');
  const chatButton = section.querySelector<HTMLButtonElement>('[data-act="whatsapp"]');
  const delivery: ManualDelivery = manualMessages.create(window, place.active);
  const buttons = section.querySelectorAll<HTMLButtonElement>('[data-act]');
  let chat: Chat = {};
  let newest = 0;

  async function send(way: keyof typeof WAYS): Promise<void> {
    if (delivery.isBusy()) return;
    tellStatus('status');
    const own = newest;
    const isWanted = () => own === newest && place.active();
    try {
      const recipient = { sms: chat.phone, email: chat.email }[way as string];
      const options = { title: say(title), destination: chat.destination, recipient };
      const { status: end } = await delivery.deliver(way, draft.value, options);
      if (!isWanted()) return;
      const isTyped = way === 'sms' || way === 'email';
      tellStatus('status', isTyped ? COMPOSER : ENDS[end], ...(way === 'whatsapp' && chat.note ? [chat.note] : []));
      if (end !== 'cancelled') globalThis.ZarlenDismissal?.markClean(root);
    } catch (error) {
      if (isWanted()) tellStatus('alert', reasonOf(error));
    }
  }

  function open(isReady: boolean): void {
    for (const button of buttons) button.disabled = !isReady;
    draft.readOnly = !isReady;
  }

  function tellStatus(role: 'status' | 'alert', ...phrases: Phrase[]): void {
    status.setAttribute('role', role);
    tell(status, ...phrases);
  }

  async function readChat(): Promise<void> {
    if (!chatButton || !findChat) return;
    chatButton.disabled = true;
    chat = await findChat();
    chatButton.disabled = false;
  }

  const ways = Object.keys(WAYS) as (keyof typeof WAYS)[];
  serveActions(place, section, Object.fromEntries(ways.map((way) => [way, () => send(way)])));

  return {
    get isShown() {
      return !section.hidden;
    },
    show(text = '') {
      if (section.hidden) {
        draft.value = fromItsSide(text);
        section.hidden = false;
        tellStatus('status', UNCONFIRMED);
        void readChat();
      }
      draft.focus();
    },
    async prepare(read) {
      if (delivery.isBusy()) return;
      newest += 1;
      const own = newest;
      const at = personsPlace();
      const isWanted = () => own === newest && place.active();
      section.hidden = false;
      open(false);
      tellStatus('status', 'Preparing message…');
      try {
        const { text, ...found } = await read();
        if (!isWanted()) return;
        chat = found;
        draft.value = fromItsSide(text);
        open(true);
        tellStatus('status', UNCONFIRMED);
        at.leadTo(draft);
      } catch (error) {
        if (isWanted()) tellStatus('alert', reasonOf(error));
      }
    },
  };
}
