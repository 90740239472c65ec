import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { sayNote } from '../../core/entry-note.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { sameId } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { type JournalEntry, readJournalDetail } from '../../services/journal-values.ts';
import { chosenIn, forAnother } from '../../services/reviews/for-another.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { reversalDay } from '../../services/reviews/reversal-day.ts';
import type { Transport } from '../../shared/http-client.ts';
import { isReversibleEntry } from '../../shared/reversible-entries.ts';
import { headName } from '../accounts/account-row.ts';
import { readAssets } from '../ledger/asset-rows.ts';
import { correctModal, jeModal } from './entry-form.ts';

export interface EntryViewOptions {
  /** Reads anew what shows the journal. Without it the entry is only shown. */
  readonly changed?: () => unknown;
  /** The reviewed instruction to take the entry back: that is posted under its review, and nothing is entered in its place. */
  readonly instruction?: CommandDraft | undefined;
}

/** An entry of a list, or one that was opened. */
interface Posted {
  readonly id: string;
  readonly date: string;
  readonly reference?: unknown;
  readonly ref?: unknown;
  readonly source_type?: unknown;
  readonly is_reversed?: unknown;
}

/** Only what people wrote by hand is put right here; a document takes its own entries back. */
export const isManual = ({ source_type: source }: Posted): boolean =>
  source === undefined || source === null || source === 'manual';

/** An entry is put right once: then it is its replacement that counts. */
export const mayCorrect = (entry: Posted): boolean => isManual(entry) && entry.is_reversed !== true;

/** Only entries without a document are reversed here. The others are taken back with their document. */
export const mayReverse = (entry: Posted): boolean =>
  entry.is_reversed !== true && isReversibleEntry(entry.source_type);

export const entryName = ({ id, reference, ref }: Posted): string => sayNote(reference || ref || id);

export async function readEntry({ get }: Pick<Place, 'get'>, id: string): Promise<JournalEntry> {
  return readJournalDetail(await get(`/journal/${encodeURIComponent(id)}`), id, summaryCurrency() ?? '');
}

/** Shows a posted entry, with the ways to put it right. */
export async function viewJE(place: Place, id: string, { changed, instruction }: EntryViewOptions = {}): Promise<void> {
  const dialog = place.dialog();
  const entry = await readEntry(dialog, id);
  const isOpen = changed !== undefined && mayCorrect(entry);
  const { closing } = openRecordView(dialog, {
    title: ['Entry #{number}', { number: entryName(entry) }],
    draw(body) {
      body.innerHTML = entryMarkup(entry) + (isOpen ? APPEND_ONLY : '');
    },
    buttons: changed === undefined ? '' : correctionButtons(entry),
    actions: {
      reverse: () => reverseEntry(place, entry, { instruction, changed: closing(changed) }),
      correct: () => correctModal(place, entry, { changed: closing(changed) }),
    },
  });
}

/** The buttons of the actions `reverse` and `correct`, as far as this entry has them. */
export const correctionButtons = (entry: Posted): string =>
  (mayReverse(entry) ? actionButton('reverse', 'Reverse only', { posts: '/journal/:id/reverse' }) : '') +
  (mayCorrect(entry) ? actionButton('correct', 'Correct entry', { isMain: true, posts: '/journal/:id/correct' }) : '');

const APPEND_ONLY = html`<p class="muted">${inMarkup('What is entered stays.')}
  “${inMarkup('Correct entry')}” ${inMarkup('takes the entry back and enters the right one at once;')}
  “${inMarkup('Reverse only')}” ${inMarkup('only takes it back.')}</p>`;

/** Markup of what an entry says, and of the accounts that it moved. */
export function entryMarkup(entry: JournalEntry): string {
  const { date, currency, memo, lines, debit, credit } = entry;
  const figures = (...amounts: readonly string[]) =>
    safeHtml(
      amounts
        .map((one) => html`<td class="num">${/[1-9]/.test(one) ? fmt.amount(one, currency, date) : ''}</td>`)
        .join(''),
    );
  const rows = lines.map(({ party_name, memo: note, ...line }) => {
    const details = [party_name, note].flatMap((text) =>
      text ? html`<br><small>${ownText(String(text))}</small>` : [],
    );
    const account = `${line.code} · ${headName(line)}`;
    return html`<tr><td>${ownText(account)}${safeHtml(details.join(''))}</td>${figures(line.debit, line.credit)}</tr>`;
  });
  const facts = factList([
    ['Date', dateMarkup(date)],
    ['Reference', sayNote(entry.reference || entry.ref) || '—'],
    ...(memo ? [['Memo', sayNote(memo)] as const] : []),
    ['Amount', fmt.money(debit, currency, date)],
  ]);
  return html`${safeHtml(facts)}
    <div class="table-wrap"><table class="table">
      <thead><tr><th scope="col">${inMarkup('Account')}</th><th scope="col" class="num">${inMarkup('Debit')}</th><th scope="col" class="num">${inMarkup('Credit')}</th></tr></thead>
      <tbody>${safeHtml(rows.join(''))}</tbody>
      <tfoot><tr><th scope="row">${inMarkup('Total')}</th>${figures(debit, credit)}</tr></tfoot>
    </table></div>`;
}

interface ReversalRequest extends ReviewedRequest {
  readonly calls: Transport | undefined;
}

/** Takes an entry back by its opposite, after a last question. What should have been written is entered then. */
export async function reverseEntry(
  place: Place,
  entry: Posted,
  { changed, instruction }: EntryViewOptions,
): Promise<void> {
  const { id } = entry;
  const held = heldRecord<ReversalRequest>(`journal-reversal:${id}`);
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, { operation: 'journal.reverse' });
  const isReplaced = !instruction && isManual(entry);
  const dialog = place.dialog(calls);
  const others = entry.source_type === 'asset_disposal' && !instruction ? await otherAssets(dialog) : [];
  openHeldForm<ReversalRequest>(dialog, held, {
    title: 'Post a reversing entry?',
    terms: html`<p>${inMarkup(['Reverse {document}? The original remains unchanged.', { document: entryName(entry) }])}</p>
      <p class="muted">${inMarkup('The original stays on the ledger. Review the replacement separately.')}</p>`,
    fields: forAnother(ASSET, others, [
      'Was it another asset?',
      'That one is then disposed of at once, for the same money.',
    ]),
    danger: true,
    takesBack: { day: entry.date, id },
    texts: {
      send: 'Post reversal',
      retry: 'Retry same reversal',
      offline: 'Reconnect before saving to the book.',
      unconfirmed: 'It isn’t known whether it was taken back. Tap Retry.',
    },
    request: (fields) => ({
      path: `/journal/${encodeURIComponent(id)}/reverse`,
      body: { id: newRequestId(), ...chosenIn(fields, ASSET) },
      calls,
    }),
    accepts: (answer) =>
      isRecord(answer) &&
      isUuid(answer.id) &&
      sameId(answer.original_id, id) &&
      typeof answer.replayed === 'boolean' &&
      typeof answer.already_reversed === 'boolean',
    saved: (answer) => ({
      notice:
        isRecord(answer) && answer.already_reversed
          ? 'This was already reversed. Nothing more was changed.'
          : isReplaced
            ? 'Reversal posted. Enter the replacement.'
            : 'Reversal posted',
      async after() {
        await changed?.();
        if (isReplaced) await jeModal(place, changed, await reversalDay(place, { day: entry.date, id }));
      },
    }),
  });
}

const ASSET = 'for_asset_id';

/** Those that are still in use. Who may not see them takes the disposal back all the same. */
const otherAssets = ({ get }: Pick<Place, 'get'>): Promise<SearchedChoice[]> =>
  get('/fixed-assets?status=active').then(
    (answer) => readAssets(answer).map(({ id, name, asset_code }) => [id, `${name} · ${asset_code}`]),
    () => [],
  );
