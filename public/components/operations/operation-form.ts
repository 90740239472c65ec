/**
 * The pages of a trade: jobs, bookings, restaurant, rental, pharmacy, workshop, projects. Each is written as every page is
 * (`components/page.ts`), and each of its changes is one call of `reviewedOperationForm`:
 *
 *   export const rentalAssetsPage = definePage(async (page) => {
 *     const may = await readPermissions(page);
 *     page.root.innerHTML = …pageHead, filterBar, <section data-list>…
 *     const assets: Register = openRegister(page, part(page.root, '[data-list]'), {
 *       read: (number) => readListPage(page, '/rentals', number, readAssets),
 *       …
 *       actions: { archive: (asset) => archiveAsset(page, asset, assets.reload) },
 *     });
 *     …
 *   });
 *
 *   const archiveAsset = (page: Page, { id, version, identity }: Asset, saved: () => unknown) =>
 *     reviewedOperationForm(page.dialog(), {
 *       title: 'Archive rental asset',
 *       key: `archive-rental:${id}`,
 *       path: `/rentals/${id}/archive`,
 *       terms: html`<p>${ownText(identity)}</p>`,
 *       reason: { label: 'Archive reason', refusal: 'Give a reason.' },
 *       body: (_typed, reason) => ({ expected_version: version, reason }),
 *       describe: ({ reason }) => [`${identity} · ${reason}`, 'Retain saved history.'],
 *       saved,
 *     });
 *
 * - What the answer must prove stands in `services/recovery/submission-results/operations.ts`, by path: the id, the next
 *   version, the terms. Without it nothing counts as saved, so a form checks nothing of that again. For a path that isn't
 *   there, it gives `accepts`.
 * - Which changes can wait for the connection stands in `services/offline/offline-commands-routes.ts`. The others don't open
 *   without one. What waits a page shows by `showOfflineChanges` (`components/offline-changes.ts`).
 * - What is typed outlives a lock, a reload and the end of the session, and waits where somebody else's change came first.
 * - Fields with a name show a held request by themselves. What they can't show, such as lines, begins with `heldBody`, or with what
 *   `keepOperation` kept of them.
 * - The customer is chosen, or added, by `operationalPartyPicker` in `customer-field.ts`; services, accounts and goods are chosen by `recordChoice` (`components/choices.ts`), lines are a `lineEditor`, one
 *   record is shown by `openRecordView`, and work is billed with `billFields` beside this file.
 */
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import { html, isAway, safeHtml } from '../../core.ts';
import { offlineRoute } from '../../services/offline-commands.ts';
import { type HeldForm, heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type KeptForm, keepForm } from '../../services/reviews/kept-form.ts';
import type { Choice } from '../choices.ts';
import type { Dialog } from '../page.ts';
import { serveCustomerField } from './customer-field.ts';

type Body = Readonly<Record<string, unknown>>;

interface OperationRequest<Sent extends Body> extends ReviewedRequest {
  readonly body: Sent;
}

type FormParts =
  'terms' | 'reason' | 'fields' | 'note' | 'danger' | 'ready' | 'preview' | 'reread' | 'verify' | 'draft' | 'kept';

export interface Operation<Sent extends Body> extends Pick<HeldForm<OperationRequest<Sent>>, FormParts> {
  readonly title: string;
  /** Names the action and its record. Whoever opens it again finds what was sent and is still open. */
  readonly key: string;
  readonly method?: 'POST' | 'PATCH' | 'PUT';
  readonly path: string;
  /** Makes the request of what was typed. What it refuses is said in the form, best by a `WrongField`. */
  body(typed: FormData, reason: string): Sent;
  /** Says line by line what is about to happen, before anything is sent. */
  describe(body: Sent): readonly Phrase[];
  /** By how many of these lines a change is known that waits for the connection. Absent: by the first. */
  readonly knownBy?: number;
  /** On the button of a form that shows already all there is to review: it sends at once. */
  readonly sends?: string;
  /** Whether the answer shows that this was saved, where no table judges it. */
  accepts?(answer: unknown, body: Sent): boolean;
  /** Said when the answer doesn't show it. */
  readonly unconfirmed?: string;
  /** Said when `verify`, which reads the record again, doesn't find it as it was sent. */
  readonly unverified?: string;
  /**
   * Shows the records as they are now: the change is saved, and the form has closed. Without an answer, somebody else's change
   * came first.
   */
  saved(answer?: unknown): unknown;
}

/** What follows a change of a record that stays open below the form: whoever thinks better of it is back there. */
export type ChangeEnds = Pick<Operation<Body>, 'saved' | 'kept'>;

const NEEDS_CONNECTION = 'This needs a connection: it changes the books or stock.';

/** One change of a trade's records: entered, described, confirmed, and then sent once. */
export async function reviewedOperationForm<Sent extends Body>(
  dialog: Dialog,
  operation: Operation<Sent>,
): Promise<void> {
  const { title, key, method = 'POST', path, body, describe, sends, accepts = () => true, saved } = operation;
  const mayWait = offlineRoute(method, path) !== null;
  if (!mayWait && (await isAway())) {
    toast(NEEDS_CONNECTION, 'warn');
    return;
  }
  const isTyped = Boolean(operation.fields || operation.reason);
  const draft = operation.draft ?? (isTyped ? await keepOperation(operation) : undefined);
  if (!dialog.active()) return;
  const { el } = openHeldForm(dialog, recordOf<Sent>(key), {
    ...operation,
    draft,
    ready(form) {
      serveCustomerField(form);
      operation.ready?.(form);
    },
    texts: {
      send: sends ?? 'Review action',
      retry: 'Retry same action',
      saving: 'Saving…',
      unconfirmed: operation.unconfirmed ?? 'It isn’t known whether this was saved. Try the same again.',
      unverified: operation.unverified,
      ...(!mayWait && { offline: 'Connect before you save. Nothing was saved.' }),
    },
    request: (typed, reason) => ({ method, path, body: body(typed, reason) }),
    ...(!sends && {
      question: (request) => ({
        title: say(['{action}?', { action: say(title) }]),
        message: describe(request.body).map(say).join('\n'),
        confirmText: 'Confirm action',
      }),
    }),
    ...(mayWait && {
      waits: (request) => ({
        label: [
          title,
          ...describe(request.body)
            .slice(0, operation.knownBy ?? 1)
            .map(say),
        ].join(' · '),
        notice: ['{action}: saved on this device. It is sent when the connection returns.', { action: say(title) }],
      }),
    }),
    accepts: (answer, request) => accepts(answer, request.body),
    outdated: () => saved(),
    saved: (answer) => ({ notice: 'Saved successfully.', after: () => saved(answer) }),
  });
  // Where nothing is to be entered, Enter sends.
  if (sends && !operation.fields) part(el, '[data-review-submit]').focus();
}

/**
 * What was typed into such a form before it was interrupted, for its `draft`. Only a form with lines asks for it: they are what the
 * form itself can't keep.
 */
export function keepOperation<Line>(
  { key, path, of = key }: Pick<Operation<Body>, 'key' | 'path'> & { readonly of?: string | undefined },
  lines: () => readonly Line[] = () => [],
): Promise<KeptForm<Line>> {
  const [, about] = path.split('/');
  return keepForm(`trade:${about}`, { of, isSent: heldBody(key) !== undefined, lines });
}

/** What was sent by the form of this key and may be saved. A form that opens for it shows that, not what was pressed now. */
export const heldBody = <Sent extends Body>(key: string): Sent | undefined => recordOf<Sent>(key).intent?.body;

const recordOf = <Sent extends Body>(key: string) => heldRecord<OperationRequest<Sent>>(`operations:${key}`);

/** Markup of a field with its label. */
export const operationField = (label: Phrase, control: string): string =>
  html`<label class="f">${inMarkup(label)}${safeHtml(control)}</label>`;

/** What people call a record that was chosen. */
export const namesIn =
  (choices: readonly Choice[]) =>
  (id: unknown): string =>
    choices.find((choice) => choice.id === id)?.name ?? '—';
