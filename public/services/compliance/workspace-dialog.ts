import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { createModal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import { deliverRecord } from './record-file.ts';

/** The compliance card of one business, on its host. What it opens ends with it. */
export interface Workspace {
  readonly platform: Platform;
  readonly signal: AbortSignal;
  active(): boolean;
  /** Reads from the server. Fails where the business or the session isn't the same any more. */
  get(path: string, signal?: AbortSignal): Promise<unknown>;
}

export interface WorkspaceDialog {
  readonly el: HTMLElement;
  /** Everything that can be filled in. */
  readonly fields: HTMLFieldSetElement;
  readonly status: HTMLElement;
  readonly signal: AbortSignal;
  /** Ask after every wait. */
  current(): boolean;
  close(): void;
  get(path: string): Promise<unknown>;
  /** Adds a button, which can't be pressed while it works. What fails is said in the dialog. */
  act(label: string, work: () => unknown, look?: string): HTMLButtonElement;
}

export function openDialog(
  workspace: Workspace,
  title: string,
  {
    isBusy,
    leave,
    mayLeave = async () => true,
  }: {
    /** For a form that records something: nobody loses what was typed there without being asked. */
    isBusy?: () => boolean;
    /** For a whole workspace, which says itself what leaving it means: the words of the button that closes it. */
    leave?: string;
    /** Asks whether what was typed there may go. */
    mayLeave?: () => Promise<boolean>;
  } = {},
): WorkspaceDialog {
  const open = new AbortController();
  const { signal } = open;
  const { el, close } = createModal(`<div class="dialog"${isBusy || leave ? '' : ' data-no-draft'}></div>`, {
    ...(isBusy && { busy: isBusy }),
    onClose: () => open.abort(),
  });
  const fields = element('fieldset', { class: 'compliance-fields' });
  const status = element('p', { role: 'status' });
  const cancel = element('button', { type: 'button', class: 'btn btn--ghost' }, leave ?? 'Cancel');
  if (leave) {
    cancel.addEventListener('click', async () => {
      if (await mayLeave()) close();
    });
  } else cancel.dataset.close = '';
  const heading = element('h2', { id: `compliance-${workspace.platform.random.uuid()}` }, title);
  part(el, '.dialog').append(heading, fields, element('div', { class: 'dialog__actions' }, status, cancel));
  const panel = part(el, '[role="dialog"]');
  panel.removeAttribute('aria-label');
  panel.setAttribute('aria-labelledby', heading.id);
  onRelease(workspace.platform.page, 'screen', close, { signal });
  workspace.signal.addEventListener('abort', close, { signal });

  const current = () => !signal.aborted && workspace.active();
  return {
    el,
    fields,
    status,
    signal,
    current,
    close,
    get: (path) => workspace.get(path, signal),
    act(label, work, look = '') {
      const button = element('button', { type: 'button', class: `btn ${look}` }, label);
      button.addEventListener('click', async () => {
        if (!current()) return;
        const empty = [...fields.querySelectorAll<HTMLInputElement>('input:required')].find(({ value }) => !value);
        if (empty) {
          tell(status, ['Fill in "{field}" first.', { field: empty.labels?.[0]?.textContent ?? '' }]);
          empty.focus();
          return;
        }
        const release = busy(button);
        try {
          await work();
        } catch (error) {
          if (current()) tell(status, reasonOf(error));
        }
        release();
        if (current()) focusIfLost(button);
      });
      cancel.before(button);
      return button;
    },
  };
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Puts a control with its label into the dialog. */
export function labelled<Kind extends Control>(
  { platform }: Workspace,
  area: HTMLElement,
  label: Phrase,
  control: Kind,
): Kind {
  control.id = `compliance-${platform.random.uuid()}`;
  const text = element('label', { for: control.id });
  tell(text, label);
  const isCheck = control.type === 'checkbox';
  area.append(element('div', { class: isCheck ? 'check' : 'f' }, ...(isCheck ? [control, text] : [text, control])));
  return control;
}

/** A day that has to be given. */
export const dateField = (workspace: Workspace, area: HTMLElement, label: string): HTMLInputElement =>
  labelled(workspace, area, label, element('input', { type: 'date', required: '' }));

/** "privacy_request" as people read it. */
export function readable(key: string): string {
  const words = key.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

export interface Preview {
  readonly title: string;
  /** What the file is named after. */
  readonly kind: string;
  readonly value: unknown;
  /** What else can be done with it. `closes`: the preview has served its purpose then. */
  readonly uses?: readonly { readonly label: string; readonly run: () => unknown; readonly closes?: true }[];
  /** Reads and shows what comes after it. The preview is given: whoever has closed it is shown nothing more. */
  readonly next?: ((preview: WorkspaceDialog) => Promise<unknown>) | false | undefined;
}

/** Shows an answer whole, before anybody saves or shares it. */
export function openPreview(workspace: Workspace, { title, kind, value, uses = [], next }: Preview): void {
  const dialog = openDialog(workspace, title);
  const text = element(
    'pre',
    { class: 'compliance-record', tabindex: '0', role: 'region', dir: 'ltr', 'data-no-i18n': '' },
    JSON.stringify(value, null, 2),
  );
  text.setAttribute('aria-label', `${title} preview`);
  dialog.fields.append(text);
  tell(
    dialog.status,
    'Review this file before downloading or sharing. It may contain personal or financial information.',
  );
  for (const { label, run, closes } of uses) {
    dialog.act(label, async () => {
      await run();
      if (closes) dialog.close();
    });
  }
  if (next) dialog.act('Load next page', () => next(dialog));
  dialog.act(
    'Download JSON',
    async () => {
      const { status } = await deliverRecord(value, kind, dialog.current, workspace.platform);
      if (status === 'canceled' || !dialog.current()) return;
      tell(dialog.status, 'Download started or share sheet opened. Delivery to another person is not confirmed.');
    },
    'btn--primary',
  );
}
