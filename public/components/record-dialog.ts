import { busy } from '../core/busy-button.ts';
import type { IconName } from '../core/icons.ts';
import { part } from '../core/part.ts';
import { focusIfLost, personsPlace } from '../core/persons-place.ts';
import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { refusalIn, showWrongField } from '../core/wrong-field.ts';
import { html, icons, isAway, isOffline, safeHtml } from '../core.ts';
import { enteredIn } from '../services/reviews/entered-fields.ts';
import { beginAgain, type KeptForm } from '../services/reviews/kept-form.ts';
import { definiteRefusal } from '../shared/api-error.ts';
import { reasonOf } from '../shared/reason-of.ts';
import type { Dialog } from './page.ts';

export interface RecordForm<Body> {
  /** Nobody has saved it yet. */
  readonly isNew: boolean;
  readonly title: string;
  /** Stands before the title. */
  readonly icon?: IconName;
  /** Markup of the fields. */
  readonly fields: string;
  /** What the saving button says. */
  readonly submit: string;
  /** What the saving button says while it works, where that takes long. */
  readonly working?: string;
  /** What the saving button says goes against the record: a warning colour, and words of its own for the way out. */
  readonly ends?: { readonly leave: string };
  /** Makes the request of what was typed. What it refuses is said in the dialog, and nothing is sent. */
  bodyOf(typed: FormData): Body;
  /** Sends the request and checks the answer. */
  save(body: Body): Promise<unknown>;
  /** What is said once the record is saved, unless `save` says it. */
  readonly saved?: Phrase;
  /** Keeps what is entered for whoever is interrupted. */
  readonly draft?: KeptForm;
  /** The dialog has closed, and the server's record may differ from what the page shows. */
  changed?(): unknown;
}

/**
 * A form for one record, new or known. It closes once the record is saved. Whatever fails is said in it, above the buttons,
 * and what was typed stays. What is posted to the books, and may be posted only once, has `openHeldForm`.
 *
 *   const dialog = page.dialog();
 *   const profile = readProfile(await dialog.get(`/customers/${id}/profile`));
 *   openRecordDialog(dialog, {
 *     isNew: false,
 *     title: 'Edit Customer',
 *     fields: fieldsOf(profile),
 *     bodyOf: (typed) => ({ name: typed.get('name'), expected_revision: profile.revision }),
 *     save: (body) => dialog.put(`/customers/${id}`, body),
 *     changed: customers.reload,
 *     …
 *   });
 */
export function openRecordDialog<Body>(dialog: Dialog, record: RecordForm<Body>): HTMLFormElement {
  let isSending = false;
  let mayDiffer = false;
  const { el, close } = dialog.open(markupOf(record), {
    busy: () => isSending,
    onClose() {
      // A lock or another screen takes the dialog out of the page first.
      if (form.isConnected) void draft?.keep(undefined);
      if (mayDiffer) void record.changed?.();
    },
  });
  const { draft } = record;
  const form = part<HTMLFormElement>(el, 'form');
  const button = part<HTMLButtonElement>(form, '[type="submit"]');
  const problem = part(form, '.report-error');

  /** A toast would lie over the button, and go before a long refusal is read. */
  const tell = (failure: unknown, place = personsPlace()) => {
    const error = refusalIn(form, failure);
    problem.hidden = false;
    problem.textContent = say(reasonOf(error));
    showWrongField(form, error, place);
  };

  async function send(body: Body, release: () => void): Promise<void> {
    const entered = enteredIn(form);
    const place = personsPlace();
    try {
      await draft?.keep(undefined);
      await record.save(body);
      mayDiffer = true;
      if (record.saved) dialog.toast(record.saved);
      close();
    } catch (error) {
      // Without a clear no the record may have been saved.
      mayDiffer ||= !definiteRefusal(error);
      void draft?.keep(entered);
      tell(error, place);
    } finally {
      isSending = false;
      release();
    }
    if (dialog.active()) focusIfLost(button);
  }

  function submit(typed: FormData): void {
    try {
      const body = record.bodyOf(typed);
      isSending = true;
      void send(body, busy(button, record.working && say(record.working)));
    } catch (error) {
      tell(error);
    }
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    if (isSending) return;
    problem.hidden = true;
    const typed = new FormData(form);
    if (!isOffline()) return submit(typed);
    // Some records refuse what is typed while the server is out of reach.
    isSending = true;
    const release = busy(button);
    void isAway().finally(() => {
      isSending = false;
      release();
      if (dialog.active()) submit(typed);
    });
  });
  form.addEventListener('input', () => void draft?.keep(enteredIn(form)));
  beginAgain(form, draft);
  form.querySelector<HTMLElement>('input:not([readonly]), select, textarea')?.focus();
  return form;
}

function markupOf({ isNew, title, icon, fields, submit, ends }: Omit<RecordForm<never>, 'bodyOf' | 'save'>): string {
  const leave = html`<button type="button" class="btn btn--ghost" data-close>${inMarkup(ends?.leave ?? 'Cancel')}</button>`;
  // Whoever is asked whether something ends has both answers beside each other.
  const [above, below] = ends ? ['', leave] : [leave, ''];
  return html`<form class="dialog" autocomplete="off">
    <div class="dialog__head"><h2>${safeHtml(icon ? icons[icon] : '')} ${inMarkup(title)}</h2>${safeHtml(above)}</div>
    ${safeHtml(fields)}
    <div class="dialog__actions">
      <p class="report-error" role="alert" hidden></p>
      ${safeHtml(below)}
      <button type="submit" class="btn ${ends ? 'btn--danger' : 'btn--primary'}">${safeHtml(isNew ? icons.plus : icons.check)}${inMarkup(submit)}</button>
    </div>
  </form>`;
}
