import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import {
  amountAsked,
  buildMessage,
  type ReminderKind,
  referencesLine,
} from '../../../services/messages/reminder-template.ts';
import { partyContext } from '../../../services/parties/party-context.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { ReviewSheet, ShareReviewItem } from './message-sheet.ts';

/** What a person can make of a reminder without writing: another kind, and the numbers of the open documents. */
export interface MessageWordingFunctions {
  /** Markup for a card of the message sheet; empty for a message that has no kinds. */
  dailyReminderTemplateControls(item: ShareReviewItem, index: number): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends MessageWordingFunctions {}
}

const KINDS = [
  ['friendly', 'Friendly reminder'],
  ['overdue', 'Overdue reminder'],
  ['final', 'Final reminder'],
  ['statement', 'Statement summary'],
] as const satisfies readonly (readonly [ReminderKind, string])[];

export function installMessageWording(shell: Shell): MessageWordingFunctions {
  const { root, dailyButton, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  function dailyReminderTemplateControls({ templateModel: model }: ShareReviewItem, index: number): string {
    if (!model) return '';
    const isLate = model.overdue !== undefined && shell.dailySortMinor(model.overdue) > 0n;
    const options = KINDS.map(([kind, label]) => {
      const isOff = safeHtml(kind === 'overdue' && !isLate ? 'disabled' : '');
      return html`<option value="${kind}" data-i18n="${label}" ${isOff}>${say(label)}</option>`;
    });
    const id = `reminderCategory${index}`;
    return html`<div class="fld">
        <label for="${id}">${inMarkup('Message category')}</label>
        <select id="${id}" data-reminder-template="${index}">${safeHtml(options.join(''))}</select>
      </div>
      ${dailyButton('Include recent document references', 'reminder-references', String(index))}`;
  }

  root.addEventListener('change', ({ target }) => {
    const index = target instanceof HTMLSelectElement ? target.dataset.reminderTemplate : undefined;
    const sheet = index && shell.openReview();
    if (sheet) changeKind(sheet, Number(index), target as HTMLSelectElement);
  });

  function changeKind(sheet: ReviewSheet, index: number, select: HTMLSelectElement): void {
    const item = sheet.items[index];
    const text = sheet.textOf(index);
    if (!item?.templateModel || !text) return;
    const kind = select.value as ReminderKind;
    if (text.disabled || sheet.schedule || sheet.delivery.isBusy()) {
      select.value = item.templateKind ?? 'friendly';
      return;
    }
    try {
      text.value = buildMessage(item.templateModel, kind, say);
      item.amount = amountAsked(item.templateModel, kind);
      item.templateKind = kind;
      sheet.tell('Review the updated draft before sharing. Delivery is unconfirmed.');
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
    item.isReadingReferences = true;
    button.ariaBusy = 'true';
    sheet.tell('Loading current document references…');
    try {
      const references = await readReferences(sheet, item.partyId ?? '');
      if (!sheet.canWrite()) return;
      if (references.length > 0) addReferences(sheet, index, references);
      sheet.tell(
        references.length > 0
          ? 'Recent invoice and sale references added. Older documents may be missing; review before sharing.'
          : 'No open documents in the recent invoice and sale lists. The draft is unchanged.',
      );
    } catch (error) {
      const reason = reasonOf(error).replace(/\.$/, '');
      sheet.tell(['Document references unavailable: {reason}. The reviewed draft was preserved.', { reason }], true);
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
    const line = referencesLine(references, say);
    const isAsBuilt = last !== undefined && text.value === buildMessage(model, templateKind, say);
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

/** The public numbers of what is open among the latest invoices and sales. */
async function readReferences({ client }: ReviewSheet, partyId: string): Promise<string[]> {
  const id = encodeURIComponent(partyId);
  const [invoices, sales] = await Promise.all([
    client?.get(`/invoices?partyId=${id}`),
    client?.get(`/customers/${id}/sales?page=1`),
  ]);
  return [
    ...new Set([
      ...partyContext.references(invoices, partyId, 'invoice'),
      ...partyContext.references(sales, partyId, 'sale'),
    ]),
  ];
}
