import { type PersonsPlace, personsPlace } from '../../../core/persons-place.ts';
import { say, tell } from '../../../core/phrases.ts';
import { clearProblem } from '../../../services/dialogs/empty-fields.ts';
import type { EntryForm, FormKind, FormTable, SaveForm } from '../../../services/forms/shell-form-runtime.ts';
import { isVisible } from '../../../services/shell-accessibility/layers.ts';
import { wasNotSent } from '../../../shared/api-error.ts';
import { deviceBookOpened, isBookOpening, SAID_UNTIL_OPEN_MS } from '../../../shared/device-book.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { tellEarlierEntry } from './earlier-entry.ts';
import { offerLateChoices } from './late-choices.ts';
import { serverItemEditor } from './server-item-editor.ts';

/** Opens and saves the entry forms. How one is written stands at the top of `shell-form-runtime.ts`. */
export interface EntryFormFunctions {
  /**
   * Opens a form, once the books are open; `record` is what it edits. Forms that edit nothing ignore it. What is to stand in the
   * form, `fill` enters.
   */
  openForm(kind: string, record?: object, fill?: () => void): void;
  /** Opens the form of the customer, supplier or item with that code. */
  openEditor(kind: string, code: string): void;
  /** Call it when the sheet shows something else than fields: what was entered is settled, and nothing is left to save. */
  endForm(): void;
  /** The form can't be saved before somebody knows what became of an earlier entry: says so, and leads there. */
  tellEarlierEntry(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends EntryFormFunctions {}
  interface ShellStates {
    /** Every entry form by its key. Each form's section adds its own. */
    readonly FORMS_STATE: FormTable;
  }
}

const EDITED_LISTS = { customer: 'customers', supplier: 'suppliers', item: 'items' } as const;

const OPENING = 'Opening your books…';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement | HTMLButtonElement;
const CONTROLS = 'input, select, textarea, button';
/** Fields to which Enter leads. Of chips, the chosen one stands for all; from long texts no Enter leads on. */
const FIELDS = 'input:not([type="radio"]:not(:checked)), select';

export function installEntryForms(shell: Shell): EntryFormFunctions {
  const { $, $$, D, S, FORMS_STATE: FORMS, callIfThere, platform } = shell;
  const { onTap } = formControls(shell);
  const openServerItem = serverItemEditor(shell);
  const body = $('#formBody');
  const button = $<HTMLButtonElement>('#formSave');
  let saveFn: SaveForm | null = null;
  /** The form whose entry has been on its way, whatever became of it. */
  let sent: SaveForm | null = null;
  /** How many forms were asked for: only the last one opens. */
  let asked = 0;

  /** Opens a form once the device book is there: forms say what is owed, taxed and withheld. */
  function openForm(kind: string, record?: object, fill = () => {}): void {
    asked += 1;
    if (isBookOpening()) return void openLater(kind, record, fill);
    beginForm(kind, record, fill);
  }

  function beginForm(kind: string, record: object | undefined, fill: () => void): void {
    showForm(kind, record);
    fill();
    // At once: on a slow device the next keys wait already, and would be typed before the next frame.
    enterFields();
  }

  async function openLater(kind: string, record: object | undefined, fill: () => void): Promise<void> {
    const owner = businessOwner();
    const own = asked;
    shell.toast(OPENING, SAID_UNTIL_OPEN_MS);
    await deviceBookOpened();
    shell.withdraw(OPENING);
    if (owner.holds() && own === asked) beginForm(kind, record, fill);
  }

  function showForm(kind: string, record?: object): void {
    const item = record as StockItem | undefined;
    if (kind === 'item' && S.online && (!item || isOnServer(item))) {
      // Stock items that the server knows are edited there.
      void openServerItem(item);
      return;
    }
    const form: EntryForm | undefined = FORMS[kind as FormKind];
    if (!form || !body || !button) return;
    const edited = form.edits ? record : undefined;
    tell($('#formT'), edited ? (form.te ?? `Edit ${form.t.replace(/^(Add|New) /, '')}`) : form.t);
    tell($('#formS'), (edited && form.se) || form.s);
    for (const mark of ['noVoice', 'commandOrigin', 'reviewLocked']) delete body.dataset[mark];
    body.setAttribute('aria-busy', 'false');
    body.innerHTML = form.body(edited);
    tell(button, form.saveLabel ?? 'Save');
    button.disabled = false;
    button.hidden = kind === 'aientry';
    // A form that fails to start must not save with the function of the last one.
    saveFn = null;
    saveFn = form.init(edited);
    shell.sheet('#formSheet', true);
    callIfThere('startFormUndo', kind);
    callIfThere('watchEntryForm', kind, edited);
    const own = saveFn;
    // Drawn anew, a form no longer knows what it has sent, and couldn't send the very same again.
    const isUnsent = () => own === saveFn && own !== sent && isShown();
    // A record's own form has all it needs, and online that of an item is the server's.
    if (!edited && kind !== 'item') void offerLateChoices(shell, isUnsent, () => callIfThere('renewEntry'));
  }

  function enterFields(): void {
    if (!body || !isShown()) return;
    // It may have been scrolled with the last form.
    body.closest('.sheet')?.scrollTo(0, 0);
    if (body.contains(document.activeElement)) return;
    ($('[autofocus]', body) ?? $('input, select, textarea', body))?.focus();
  }

  const isShown = () => $('#formSheet')?.classList.contains('on') === true;

  function endForm(): void {
    saveFn = null;
    if (button) button.hidden = true;
    body?.setAttribute('aria-busy', 'false');
  }

  async function save(): Promise<void> {
    const owner = saveFn;
    if (!owner || !body || !button || button.disabled) return;
    // There is no open book yet that could take the entry.
    if (callIfThere('bookIsOpen') === false) return shell.toast('The books are not open yet. Your draft is kept.');
    button.disabled = true;
    callIfThere('restartFormUndo');
    const release = freeze($$<Control>(CONTROLS, body));
    body.setAttribute('aria-busy', 'true');
    const focused = body.ownerDocument.activeElement;
    const place = personsPlace();
    let isSent = true;
    try {
      await callIfThere('dropEntryDraft');
      const answering = saveFn === owner && owner();
      // What is refused at once went nowhere.
      isSent = answering !== false;
      if (isSent) sent = owner;
      const answer = await answering;
      if (answer !== false && saveFn === owner) {
        shell.persist();
        // Whoever has gone on meanwhile may have another sheet open.
        if (isShown()) shell.closeSheets();
        callIfThere('warnIfCashBelowZero');
      }
    } catch (error) {
      isSent = !wasNotSent(error);
      if (saveFn !== owner) return;
      if (!isSent && S.online) tellEarlierEntry(shell);
      else shell.toast(reasonOf(error, say('Entry was not saved. Your draft is kept.')));
    }
    if (saveFn !== owner || !button.isConnected || body.dataset.reviewLocked !== undefined) return;
    button.disabled = false;
    body.setAttribute('aria-busy', 'false');
    release();
    if (!isSent) callIfThere('keepEntryDraft');
    refocus(place, focused);
  }

  /** A control that is disabled loses the focus, and the field that was refused could not take it. */
  function refocus(place: PersonsPlace, focused: Element | null): void {
    if (!isShown()) return;
    const refused = $('[aria-invalid="true"]', body ?? undefined);
    if (refused) place.leadTo(refused);
    else if (focused instanceof HTMLElement && focused.isConnected) place.leadTo(focused);
  }

  onTap('#formSave', save);
  // Before the field's own listeners, which may refuse what is typed now.
  body?.addEventListener('input', ({ target }) => (target as Control).setAttribute('aria-invalid', 'false'), true);
  body?.addEventListener('keydown', (event) => leadOn(event, () => $$<Control>(FIELDS, body), button));
  // The next business must neither see nor save what was typed for the last one.
  onRelease(platform.page, 'session', () => {
    endForm();
    body?.replaceChildren();
  });

  return {
    openForm,
    openEditor(kind, code) {
      if (!Object.hasOwn(EDITED_LISTS, kind)) return;
      const list = D[EDITED_LISTS[kind as keyof typeof EDITED_LISTS]];
      const record = list.findLast(({ c }) => String(c) === code);
      if (!record) {
        shell.toast('That record is no longer here');
        return;
      }
      shell.closeSheets();
      openForm(kind, record);
    },
    endForm,
    tellEarlierEntry: () => tellEarlierEntry(shell),
  };
}

/** Switches controls off while what they say is sent. Gives what lets them be as they were. */
function freeze(controls: readonly Control[]): () => void {
  const before = controls.map((control) => ({ control, disabled: control.disabled }));
  for (const control of controls) {
    control.disabled = true;
    clearProblem(control);
  }
  return () => {
    for (const { control, disabled } of before) if (control.isConnected) control.disabled = disabled;
  };
}

/**
 * Enter leads to the next field, and from the last to the button: whoever types many entries stays on the keys. A scanner ends
 * its code with Enter too, so it never saves half a form.
 */
function leadOn(event: KeyboardEvent, fields: () => Control[], button: HTMLButtonElement | null): void {
  const { key, target, isComposing, defaultPrevented } = event;
  if (key !== 'Enter' || isComposing || defaultPrevented) return;
  if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
  event.preventDefault();
  const open = fields().filter((field) => !field.disabled && isVisible(field));
  const next = open[open.indexOf(target) + 1] ?? button;
  next?.focus();
  if (next instanceof HTMLInputElement) next.select();
}
