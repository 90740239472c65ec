/*
 * Rewords reminders in the open message sheet: another kind, another language, or a line with the
 * numbers of open documents. The controls are drawn into each card that has a `templateModel`; a
 * `change` listener and an entry in `ACTIONS` then find the sheet through `openReview` and the
 * card by its index. The card's item is the shared state: `reword` builds the text from its model
 * and records the choice, and `addReferences` puts the numbers into that model, so later wordings
 * are built with them at hand. Neither path changes a message while drafts are held in `schedule`
 * or a delivery is busy.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { fromItsSide } from '../../../core/messages.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { customerLanguages, keepCustomerLanguage, wordsIn } from '../../../services/messages/customer-language.ts';
import {
  amountAsked,
  buildMessage,
  type ReminderKind,
  type ReminderTemplateModel,
  referencesLine,
} from '../../../services/messages/reminder-template.ts';
import { partyContext } from '../../../services/parties/party-context.ts';
import type { LanguageCode } from '../../../shared/languages.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { ReviewSheet, ShareReviewItem } from './message-sheet.ts';

/** What a person can make of a reminder without writing: another kind or language, and the numbers of the open documents. */
export interface MessageWordingFunctions {
  /** Markup for a card of the message sheet; empty for a message that has no kinds. */
  dailyReminderTemplateControls(item: ShareReviewItem, index: number): string;
}

/**
 * This adds the type only. `message-sheet.ts` calls the function through `callIfThere`, so its
 * cards don't depend on this module being installed.
 */
declare module '../context.ts' {
  interface ShellFunctions extends MessageWordingFunctions {}
}

/**
 * The options appear in this order, and none is marked as selected, so a new select stands on the
 * first. That has to stay `friendly`, the kind that the code below assumes when an item names
 * none.
 */
const KINDS: Readonly<Record<ReminderKind, string>> = {
  friendly: 'Friendly reminder',
  overdue: 'Overdue reminder',
  final: 'Final reminder',
  statement: 'Statement summary',
};

export function installMessageWording(shell: Shell): MessageWordingFunctions {
  const { root, dailyButton, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  function dailyReminderTemplateControls(item: ShareReviewItem, index: number): string {
    const { templateModel: model } = item;
    if (!model) return '';
    // The overdue kind can be chosen only when the model has an overdue amount above zero. A
    // missing amount and zero both disable it; the other kinds stay open.
    const isLate = model.overdue !== undefined && shell.dailySortMinor(model.overdue) > 0n;
    const options = Object.entries(KINDS).map(([kind, label]) => {
      const isOff = safeHtml(kind === 'overdue' && !isLate ? 'disabled' : '');
      return html`<option value="${kind}" data-i18n="${label}" ${isOff}>${say(label)}</option>`;
    });
    const id = `reminderCategory${index}`;
    return html`<div class="fld">
        <label for="${id}">${inMarkup('Message category')}</label>
        <select id="${id}" data-reminder-template="${index}">${safeHtml(options.join(''))}</select>
      </div>
      ${safeHtml(languageMarkup(item, index))}
      ${dailyButton('Include recent document references', 'reminder-references', String(index))}`;
  }

  function languageMarkup(item: ShareReviewItem, index: number): string {
    const options = customerLanguages().map(({ code, label }) => {
      const isChosen = safeHtml(code === languageOf(item) ? 'selected' : '');
      return html`<option value="${code}" data-no-i18n ${isChosen}>${label}</option>`;
    });
    // With fewer than two languages there is nothing to choose, and the field is left out.
    if (options.length < 2) return '';
    const id = `reminderLanguage${index}`;
    return html`<div class="fld">
      <label for="${id}">${inMarkup('Message language')}</label>
      <select id="${id}" data-reminder-language="${index}">${safeHtml(options.join(''))}</select>
    </div>`;
  }

  // One listener on the root serves every card. Sheets are appended to the root and removed again,
  // so a listener on the sheet itself would have to be added each time.
  root.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement)) return;
    const { reminderTemplate, reminderLanguage } = target.dataset;
    // A select carries one of the two attributes, with the card's index in it. The index is still
    // text here, so "0" counts as present and the first card works; it becomes a number in the
    // call below.
    const index = reminderTemplate ?? reminderLanguage;
    const sheet = index && shell.openReview();
    if (sheet) reword(sheet, Number(index), target, reminderTemplate ? 'templateKind' : 'language');
  });

  function reword(
    sheet: ReviewSheet,
    index: number,
    select: HTMLSelectElement,
    changed: 'templateKind' | 'language',
  ): void {
    const item = sheet.items[index];
    const text = sheet.textOf(index);
    if (!item?.templateModel || !text) return;
    // What the card says now, with defaults filled in. It is needed to put the select back if the
    // change is refused, and as the base for the new choice.
    const before = { templateKind: item.templateKind ?? 'friendly', language: languageOf(item) } as const;
    if (text.disabled || sheet.schedule || sheet.delivery.isBusy()) {
      select.value = before[changed];
      return;
    }
    // Only the changed half is replaced: from friendly and `en`, choosing `final` gives final and
    // `en`.
    const chosen = { ...before, [changed]: select.value };
    try {
      // The whole text is built anew, so what was typed by hand is not carried over. If building
      // it throws, the field and the item are still as they were.
      text.value = written(item.templateModel, chosen);
      // The amount asked depends on the kind, so it is renewed together with it.
      Object.assign(item, chosen, { amount: amountAsked(item.templateModel, chosen.templateKind) });
      // A change of kind leaves the remembered language alone.
      if (changed === 'language') keepCustomerLanguage(shell.platform, chosen.language);
      sheet.tell('Read the new message before you send it.');
    } catch (error) {
      sheet.tell(reasonOf(error), true);
    }
  }

  async function dailyIncludeReminderReferences(index: number, button: HTMLElement): Promise<void> {
    const sheet = shell.openReview();
    const item = sheet?.items[index];
    if (!sheet || !item?.templateModel || item.isReadingReferences || item.isScheduled) return;
    if (sheet.schedule || sheet.delivery.isBusy()) return;
    if (!sheet.canWrite()) {
      sheet.tell('Connect and sign in to read document references.', true);
      return;
    }
    // Set before the first wait. It stops a second tap here, and `dailyShareReminder` refuses to
    // hand on any message of the sheet while it is true.
    item.isReadingReferences = true;
    button.ariaBusy = 'true';
    sheet.tell('Loading current document references…');
    try {
      const references = await readReferences(sheet, item.partyId ?? '');
      // The sheet may have been closed or the connection lost during the request. Then nothing is
      // written, and `finally` still clears the flag.
      if (!sheet.canWrite()) return;
      if (references.length > 0) addReferences(sheet, index, references);
      sheet.tell(
        references.length > 0
          ? 'Recent invoice and sale references added. Older documents may be missing; review before sharing.'
          : 'No open documents in the recent invoice and sale lists. The draft is unchanged.',
      );
    } catch (error) {
      // The phrase sets its own full stop after the reason, so "No access." goes in as "No
      // access".
      const reason = reasonOf(error).replace(/\.$/, '');
      sheet.tell(
        ['The numbers of bills could not be loaded: {reason}. The message stays as it was.', { reason }],
        true,
      );
    } finally {
      item.isReadingReferences = false;
      button.ariaBusy = null;
    }
  }

  /** A line that was added before makes room for the new one, unless the person has gone on writing after it. */
  function addReferences(sheet: ReviewSheet, index: number, references: readonly string[]): void {
    const item = sheet.items[index];
    const text = sheet.textOf(index);
    if (!item?.templateModel || !text) return;
    const { templateModel: model, templateKind = 'friendly', referencesLine: last } = item;
    const language = languageOf(item);
    const line = referencesLine(references, wordsIn(language));
    // Compares with what the model yields now, so this must run before `model.references` is
    // replaced below.
    const isAsBuilt = last !== undefined && text.value === written(model, { templateKind, language });
    const isReplaced = last && (isAsBuilt || text.value.endsWith(last));
    const at = isReplaced ? text.value.lastIndexOf(last) : text.value.length;
    text.value = text.value.slice(0, at) + line + text.value.slice(at + (isReplaced ? last.length : 0));
    model.references = references;
    item.referencesLine = line;
  }

  Object.assign(ACTIONS, {
    'reminder-references': (index, button) => dailyIncludeReminderReferences(Number(index), button),
  } satisfies DailyActions);

  return { dailyReminderTemplateControls };
}

/**
 * The item's own language wins, then that of the screen, then English if no translation service is
 * there.
 */
const languageOf = ({ language }: ShareReviewItem): LanguageCode =>
  language ?? globalThis.ZarlenI18n?.language() ?? 'en';

interface Wording {
  readonly templateKind: ReminderKind;
  readonly language: LanguageCode;
}

/**
 * `message-sheet.ts` passes a card's first text through `fromItsSide` as well, so texts compared
 * with this one have the same form.
 */
const written = (model: ReminderTemplateModel, { templateKind, language }: Wording) =>
  fromItsSide(buildMessage(model, templateKind, wordsIn(language), language));

/** The public numbers of what is open among the latest invoices and sales. */
async function readReferences({ client }: ReviewSheet, partyId: string): Promise<string[]> {
  const id = encodeURIComponent(partyId);
  // Both lists are asked for at once. If either request fails, the whole read fails and no half
  // list reaches the message.
  const [invoices, sales] = await Promise.all([
    client?.get(`/invoices?partyId=${id}`),
    client?.get(`/customers/${id}/sales?page=1`),
  ]);
  // A number found in both lists is named once, invoices first: A1, A2 and A2, A3 give A1, A2, A3.
  return [
    ...new Set([
      ...partyContext.references(invoices, partyId, 'invoice'),
      ...partyContext.references(sales, partyId, 'sale'),
    ]),
  ];
}
