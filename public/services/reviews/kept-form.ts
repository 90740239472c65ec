import { isRecord } from '../../../packages/shared/record.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { liveSaleReview } from '../live-sale-review.ts';
import type { OfflineCommand } from '../offline-commands.ts';
import type { CommandStateId } from '../recovery/command-drafts.ts';
import { createDraftKeeper } from '../recovery/draft-keeper.ts';
import { isOnlyTab } from '../recovery/only-tab.ts';
import { type EnteredField, enterAgain } from './entered-fields.ts';

/** A half-entered form, as it lies on this device for the person who enters it. */
export interface FormDraft<Line> {
  readonly fields: readonly EnteredField[];
  readonly lines: readonly Line[];
  /** The record or the instruction for which it was opened: no other form takes it up. */
  readonly of?: string | undefined;
  /** The change made offline that it takes the place of: the server has refused it. */
  readonly corrects?: string | undefined;
  /** The id of that document. The corrected one keeps it: should both be sent, the server posts one. */
  readonly documentId?: string | undefined;
}

/** Keeps a form through a lock or a reload, until it is sent or given up: the `draft` of a dialog. */
export interface KeptForm<Line = unknown> {
  readonly id?: CommandStateId;
  /** What stands in the lines now. */
  lines?(): readonly Line[];
  /** What was interrupted. */
  readonly before: FormDraft<Line> | undefined;
  /** The form shows a record, or today: what nobody has typed follows those. */
  readonly typedOnly?: boolean;
  /** What stands in the fields now; undefined once it must not be offered again. */
  keep(fields: readonly EnteredField[] | undefined): Promise<void>;
}

interface Kept<Line> extends Pick<FormDraft<Line>, 'of'> {
  /** Something was sent by this form that is still open: it shows that. */
  readonly isSent: boolean;
  /** The lines of the form, as they are now. */
  lines(): readonly Line[];
  /** Leaves an earlier one where it is, for whoever means that one. */
  isMeant?(draft: FormDraft<Line>): boolean;
}

/** So many drafts are kept that nobody has come back to. */
const MOST = 8;

/** Takes up the latest that was left, and keeps the others beside it. In a second tab nothing is kept. */
export async function keepForm<Line>(
  id: CommandStateId,
  { of, isSent, lines, isMeant = () => true }: Kept<Line>,
): Promise<KeptForm<Line>> {
  const given = takeRefused<Line>(id);
  const refused = isSent ? undefined : given;
  if (!(await isOnlyTab(browserPlatform(), `zarlen-${id}`))) {
    return { id, lines, before: refused, keep: async () => undefined };
  }
  let others: readonly FormDraft<Line>[] = [];
  let fields: readonly EnteredField[] | undefined;
  let before: FormDraft<Line> | undefined;
  const keeper = createDraftKeeper(id, () => {
    const { corrects, documentId } = before ?? {};
    const all = fields ? [...others, { fields, lines: lines(), of, corrects, documentId }] : others;
    return all.length > 0 ? all.slice(-MOST) : undefined;
  });
  const left = await keeper.load().catch((error) => {
    console.warn(`[drafts] ${id} could not be read:`, error);
  });
  // Earlier releases kept a single one.
  const drafts = [left].flat().filter(isDraft<Line>);
  const isWanted = (draft: FormDraft<Line>) =>
    refused ? draft.corrects === refused.corrects : draft.of === of && isMeant(draft);
  before = isSent ? undefined : (drafts.findLast(isWanted) ?? refused);
  others = drafts.filter((draft) => draft !== before);
  fields = before?.fields;
  return {
    id,
    lines,
    before,
    typedOnly: id.startsWith('trade:'),
    keep(entered) {
      fields = entered;
      return keeper.keep();
    },
  };
}

/** The change that somebody corrects: the next form of its kind begins with it. */
const refusedEntry = () => liveSaleReview<OfflineCommand>(window, 'refused-offline', signedIn());

/** Gives a change that the server refused back to its form, which somebody then opens. It stays until the form was sent. */
export function correctOffline(command: OfflineCommand): void {
  refusedEntry().intent = command;
}

/** The kind of change that somebody has asked to correct on another page. */
export const refusedKind = (): string | undefined => refusedEntry().intent?.kind;

export function takeRefused<Line>(form: string): FormDraft<Line> | undefined {
  const record = refusedEntry();
  const { entry, local_id, body } = record.intent ?? {};
  if (entry?.form !== form) return undefined;
  record.intent = null;
  const documentId = typeof body?.id === 'string' ? body.id : undefined;
  return { fields: entry.fields, lines: entry.lines as readonly Line[], corrects: local_id, documentId };
}

/** Fills in what was entered. It counts as typed only against the fields as they are now. */
export function beginAgain(form: HTMLFormElement, kept: KeptForm | undefined): void {
  if (!kept?.before) return;
  globalThis.ZarlenDismissal?.refresh();
  // What the server refused is shown as it was sent.
  enterAgain(form, kept.before.fields, { typedOnly: kept.typedOnly === true && !kept.before.corrects });
}

/** Says that an entry is unfinished, once its form is complete. Closing that asks first, as if everything had just been typed. */
export function tellUnfinished(form: HTMLFormElement, title: Phrase): void {
  form.dispatchEvent(new Event('input', { bubbles: true }));
  toast(['You have not finished this entry: {form}', { form: say(title) }]);
}

const isDraft = <Line>(value: unknown): value is FormDraft<Line> =>
  isRecord(value) && Array.isArray(value.fields) && Array.isArray(value.lines);
