import { element } from '../../../core/element.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { fromItsSide } from '../../../core/messages.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { manualMessages } from '../../../services/messages/manual-message.ts';
import type { ReminderDraft } from '../../../services/messages/reminder-contract.ts';
import type { ReminderKind, ReminderTemplateModel } from '../../../services/messages/reminder-template.ts';
import { listen } from '../../../shared/events.ts';
import type { LanguageCode } from '../../../shared/languages.ts';
import type { ManualDelivery, ManualResult, MessageChannel } from '../../../shared/manual-message.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import type { DailyAction, DailyActions } from './daily-actions.ts';
import { knownByMarkup } from './party-markup.ts';

/**
 * Every message to a customer or supplier is read, changed and sent by hand in this one sheet:
 *
 *   const sheet = shell.dailyOpenShareReview('Review balance', [{ name, message, phone }], 'Nothing is sent automatically.');
 *
 * What else is done to people's messages, such as a queue of them, is drawn into its `body`. `message-wording.ts` adds the
 * kinds of reminders to the cards that have a `templateModel`.
 */
export interface MessageSheetFunctions {
  /** Opens a sheet with messages for review, in place of the one that is open. */
  dailyOpenShareReview(title: string, items: readonly ShareReviewItem[], note: Phrase): ReviewSheet;
  /** Drops what the sheet held. */
  dailyCloseReminderReview(): void;
  /** The sheet that the person sees, if any. */
  openReview(): ReviewSheet | undefined;
  /** Hands one message of that sheet on, as it reads by now. */
  dailyShareReminder(index: number, way: MessageChannel): Promise<void>;
}

/** One message, and what its card keeps. */
export interface ShareReviewItem {
  readonly name: string;
  readonly message: string;
  /** The number to which a text message goes. */
  readonly phone?: string | null;
  /** Tells the person from others of that name. */
  readonly knownBy?: Party;
  /** The server's id of a customer whose reminder may be scheduled. */
  readonly partyId?: string;
  /** The amount for which a reminder asks. */
  amount?: string;
  readonly currency?: string;
  readonly templateModel?: ReminderTemplateModel;
  /** The kind of a reminder: a friendly one until the person chooses another. */
  templateKind?: ReminderKind;
  /** The language in which the message is written: that of the screen where none is named. */
  language?: LanguageCode;
  isScheduled?: boolean;
  isReadingReferences?: boolean;
  /** The line with the numbers of open documents that was added last. */
  referencesLine?: string;
}

export interface ReviewSheet {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  readonly items: readonly ShareReviewItem[];
  readonly delivery: ManualDelivery;
  /** The connection of whoever was signed in when the sheet opened. */
  readonly client: Uploader | undefined;
  /** Drafts that were sent to be kept, and whose answer is awaited or was lost. Their terms stand still until then. */
  schedule: HeldSchedule | null;
  /** The field of a card's message. */
  textOf(index: number): HTMLTextAreaElement | null;
  /** True while the person has it open, in the same business. It may be used without a connection. */
  active(): boolean;
  /** Whether it may ask the server now. Ask before each call and after its answer. */
  canWrite(): boolean;
  tell(phrase: Phrase, isFailure?: boolean): void;
}

export interface HeldSchedule {
  /** Whether all that were reviewed go in one request. */
  readonly isBulk: boolean;
  /** The cards of the drafts. */
  readonly indices: readonly number[];
  readonly drafts: readonly ReminderDraft[];
  isBusy: boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends MessageSheetFunctions {}
}

const WAYS = {
  whatsapp: 'WhatsApp',
  sms: 'Open SMS',
  email: 'Open email',
  share: 'Share',
  copy: 'Copy',
} as const satisfies Readonly<Record<MessageChannel, string>>;

const ENDS: Readonly<Record<ManualResult['status'], string>> = {
  copied: 'Copied. Nothing was sent yet.',
  composer_requested: 'Your message app opens. Read the message and send it there.',
  cancelled: 'Share cancelled. Nothing was confirmed as sent.',
  share_sheet_closed: 'Closed. Zarlen can’t see whether it was sent.',
};
/** They would be missing in the message. */
export const REFERENCES_COME = 'Wait for the document references to finish loading.';
const CHAT_REQUESTED = 'WhatsApp opens. Look for this person’s chat there, and send the message.';

export function installMessageSheet(shell: Shell): MessageSheetFunctions {
  const { S, root, platform, dailyButton, DAILY_ACTIONS_STATE: ACTIONS } = shell;
  let open: ReviewSheet | undefined;

  for (const event of ['zarlen:tenant-reset', 'zarlen:tenant-active', 'zarlen:session-cleared'] as const) {
    listen(platform.page, event, dailyCloseReminderReview);
  }

  function dailyOpenShareReview(title: string, items: readonly ShareReviewItem[], note: Phrase): ReviewSheet {
    dailyCloseReminderReview();
    const layer = element('div', { class: 'sheetwrap on', id: 'dailyReminderReview' });
    layer.innerHTML = html`<div class="sheetbg" data-close></div>
      <div class="sheet" role="dialog" aria-modal="true" aria-labelledby="dailyReminderTitle">
        <div class="sheet-h">
          <div class="grab"></div>
          <h4 id="dailyReminderTitle">${inMarkup(title)}</h4>
          ${dailyButton('Close', 'reminder-close')}
        </div>
        <div class="sheet-b">
          <p class="sub">${inMarkup(note)}</p>
          ${safeHtml(items.map(cardMarkup).join(''))}
          ${safeHtml(scheduleMarkup(items))}
        </div>
        <p data-message-status role="status" aria-live="polite"></p>
      </div>`;
    root.append(layer);
    open = reviewSheet(layer, items);
    return open;
  }

  function reviewSheet(layer: HTMLElement, items: readonly ShareReviewItem[]): ReviewSheet {
    const { $ } = shell;
    const client = globalThis.ZarlenUploader;
    const isCurrent = shell.dailyWriteGuard(layer, true);
    const active = () => layer.classList.contains('on') && isCurrent();
    const status = $('[data-message-status]', layer);
    return {
      element: layer,
      body: $('.sheet-b', layer) ?? layer,
      items,
      client,
      delivery: manualMessages.create(window, active),
      schedule: null,
      textOf: (index) => $<HTMLTextAreaElement>(`#reminderText${index}`, layer),
      active,
      canWrite: () =>
        active() && S.online && globalThis.ZarlenUploader === client && client?.isAuthenticated() === true,
      tell(phrase, isFailure = false) {
        if (!active()) return;
        status?.setAttribute('role', isFailure ? 'alert' : 'status');
        tell(status, phrase);
      },
    };
  }

  function cardMarkup(item: ShareReviewItem, index: number): string {
    const buttons = Object.entries(WAYS).map(
      ([way, label]) => dailyButton(label, `reminder-${way}`, String(index)).markup,
    );
    const id = `reminderText${index}`;
    return html`<div class="card message-card">
      ${safeHtml(shell.callIfThere('dailyReminderTemplateControls', item, index))}
      <div class="fld">
        <label for="${id}"><b>${ownText(item.name)}</b> ${item.knownBy ? knownByMarkup(item.knownBy) : ''}</label>
        <textarea id="${id}" data-reminder-text rows="5" dir="auto">${fromItsSide(item.message)}</textarea>
      </div>
      <div class="answers">${safeHtml(buttons.join(''))}</div>
      ${safeHtml(item.partyId && offers('reminder-schedule') ? whenMarkup(index) : '')}
    </div>`;
  }

  const whenMarkup = (index: number): string => {
    const id = `reminderWhen${index}`;
    return html`<div class="fld">
        <label for="${id}">${inMarkup('Schedule for review')}</label>
        <input id="${id}" data-reminder-when type="datetime-local">
      </div>
      ${dailyButton('Schedule WhatsApp draft', 'reminder-schedule', String(index))}`;
  };

  function scheduleMarkup(items: readonly ShareReviewItem[]): string {
    const count = items.filter(({ partyId }) => partyId).length;
    const buttons = [
      count > 1 && offers('reminder-schedule-all') && dailyButton('Keep all for later', 'reminder-schedule-all'),
      count > 0 && offers('reminder-queue') && dailyButton('Review scheduled drafts', 'reminder-queue'),
    ];
    return buttons.map((button) => (button ? button.markup : '')).join('');
  }

  const offers = (action: string) => action in ACTIONS;

  function dailyCloseReminderReview(): void {
    open?.element.remove();
    open = undefined;
  }

  const openReview = () => (open?.active() ? open : undefined);

  async function dailyShareReminder(index: number, way: MessageChannel): Promise<void> {
    const sheet = openReview();
    const item = sheet?.items[index];
    const isBusy = sheet?.delivery.isBusy() || sheet?.schedule?.isBusy;
    if (!sheet || !item || isBusy) return;
    if (sheet.items.some((one) => one.isReadingReferences)) return sheet.tell(REFERENCES_COME, true);
    // The application opens nothing after a wait: browsers allow it only within the tap.
    const text = sheet.textOf(index)?.value ?? '';
    const recipient = way === 'sms' ? (item.phone ?? '') : '';
    try {
      const { status } = await sheet.delivery.deliver(way, text, { recipient, title: say('Account reminder') });
      sheet.tell(way === 'whatsapp' ? CHAT_REQUESTED : ENDS[status]);
      // One message that was handed on is no draft any more; of several, the others still are.
      const isDone = status !== 'cancelled' && sheet.items.length === 1;
      if (isDone && sheet.active()) globalThis.ZarlenDismissal?.markClean(sheet.element);
    } catch (error) {
      sheet.tell(reasonOf(error, 'The share action failed. Choose Copy or try again.'), true);
    }
  }

  const shareBy =
    (way: MessageChannel): DailyAction =>
    (index) =>
      dailyShareReminder(Number(index), way);

  Object.assign(ACTIONS, {
    'reminder-close': dailyCloseReminderReview,
    'reminder-whatsapp': shareBy('whatsapp'),
    'reminder-sms': shareBy('sms'),
    'reminder-email': shareBy('email'),
    'reminder-share': shareBy('share'),
    'reminder-copy': shareBy('copy'),
  } satisfies DailyActions);

  return { dailyOpenShareReview, dailyCloseReminderReview, openReview, dailyShareReminder };
}
