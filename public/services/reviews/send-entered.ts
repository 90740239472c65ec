import { toast } from '../../core/toast.ts';
import { refusalIn } from '../../core/wrong-field.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { newDocumentId } from '../document-identity.ts';
import {
  commandStorageMode,
  correctOfflineCommand,
  keepOfflineCommand,
  type OfflineChange,
  type OfflineCommand,
  offlineRoute,
} from '../offline-commands.ts';
import { confirmReviewedAction } from '../owned-confirmation.ts';
import { withCountAnswer } from './count-question.ts';
import { type EnteredField, enteredIn } from './entered-fields.ts';
import type { Entered, FormPlace, HeldForm, HeldRecord, Saved } from './held-form.ts';
import { readReason } from './held-form-markup.ts';
import { type ReviewedRequest, type SubmissionResult, sendThrough, submitHeld } from './held-submission.ts';
import type { KeptForm } from './kept-form.ts';

/** What became of a press on the button of a held form. */
export interface Press<Request extends ReviewedRequest> {
  readonly result: SubmissionResult;
  /** What stood in the fields. */
  readonly entered: readonly EnteredField[];
  /** What went to the server, also when it had been sent before. */
  readonly sent: Request | undefined;
  /** What was thrown on the way, which may name a field. */
  readonly problem: unknown;
  /** The request waits on this device for the connection. */
  readonly waiting: { readonly change: OfflineCommand; readonly saved: Saved } | undefined;
}

export interface FormSending<Request extends ReviewedRequest> {
  readonly place: FormPlace;
  readonly record: HeldRecord<Request>;
  readonly form: HeldForm<Request>;
  /** The name by which a change that waits on this device finds its form again. */
  readonly name: string;
  readonly sheet: HTMLFormElement;
  readonly draft: KeptForm | undefined;
}

const WAITS =
  'Saved on this device. Not posted yet. It is sent to the server when the connection returns, and listed under Changes made offline until then.';
/** Said in place of `WAITS` of what was sent before. */
const SENT_AGAIN =
  'This may be saved already. It is sent again by itself when the connection returns, and never saved twice. Until then it is listed under Changes made offline.';
/** Said in place of `WAITS` in a browser without a PIN, which writes nothing down. */
const WAITS_IN_PAGE =
  'Not posted yet, and kept only by this page: leave it open. It is sent to the server when the connection returns, and listed under Changes made offline until then.';

/** Sends what stands in the fields, or once more the request that is held. */
export async function sendEntered<Request extends ReviewedRequest>(
  sending: FormSending<Request>,
): Promise<Press<Request>> {
  const { place, record, form, name, sheet, draft } = sending;
  const { active } = place;
  const { texts, waits } = form;
  // Fields that are switched off have no value.
  const typed = new FormData(sheet);
  const entered = enteredIn(sheet);
  let sent: Request | undefined = record.intent ?? undefined;
  let problem: unknown;
  let waiting: Press<Request>['waiting'];
  const changeOf = ({ path, method, body, key }: Request, label: string): OfflineChange => ({
    path,
    body,
    label,
    entry: { form: name, fields: entered, lines: draft?.lines?.() ?? [] },
    ...(method && { method }),
    ...(key && { key }),
  });
  /** The list of changes made offline has the corrected one from now on, also after a reload. */
  async function correct(refusal?: string): Promise<void> {
    const { corrects } = draft?.before ?? {};
    if (!corrects || !waits || !sent) return;
    const change = changeOf(sent, waits(sent).label);
    await correctOfflineCommand(corrects, change, refusal).catch((error) => toast(reasonOf(error), 'error'));
  }
  const result = await submitHeld<Request & Entered>({
    ...form,
    ...texts,
    review: record,
    active,
    async build() {
      try {
        const request = await form.request(typed, readReason(form, typed));
        const body = withCountAnswer(withId(request, draft?.before?.documentId), sheet);
        return { ...request, body, entered };
      } catch (error) {
        problem = error;
        throw error;
      }
    },
    async confirm(request) {
      const question = form.question?.(request);
      return !question || confirmReviewedAction(active, { danger: form.danger ?? false, ...question });
    },
    ...(waits && {
      async keep(intent) {
        await draft?.keep(undefined);
        const { label, notice } = waits(intent);
        const before = intent.uncertain && { sent: true, key: intent.key ?? `recovery-${intent.body.id}` };
        const change = await keepOfflineCommand({ ...changeOf(intent, label), ...before });
        const isInPage = commandStorageMode() === 'memory';
        const saved = before ? { text: SENT_AGAIN } : isInPage ? { text: WAITS_IN_PAGE } : { text: WAITS, notice };
        waiting = { change, saved };
      },
    }),
    async send(intent) {
      sent = intent;
      await correct();
      // From here on the request itself is kept.
      await draft?.keep(undefined);
      try {
        return await sendThrough(place, intent);
      } catch (error) {
        problem = refusalIn(sheet, error);
        throw error;
      }
    },
  });
  if (result.end === 'refused') await correct(result.message);
  return { result, entered, sent, problem, waiting };
}

/**
 * The body with the id by which the server knows the record when it comes again: what was refused and is corrected keeps its own, for
 * another tab may send it as it was.
 */
function withId({ method = 'POST', path, body }: ReviewedRequest, before: string | undefined): ReviewedRequest['body'] {
  const isNew = offlineRoute(method, path)?.confirm === 'created';
  if (!isNew && !(before && 'id' in body)) return body;
  return { ...body, id: before ?? newDocumentId() };
}
