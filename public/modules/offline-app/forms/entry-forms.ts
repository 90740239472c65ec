import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import type { EntryForm, FormKind, FormTable, SaveForm } from '../../../services/forms/shell-form-runtime.ts';
import { isVisible } from '../../../services/shell-accessibility/layers.ts';
import { wasNotSent } from '../../../shared/api-error.ts';
import { deviceBookOpened, isBookOpening } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { ProductEditor } from '../../../shared/product-editor.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Opens and saves the entry forms. How one is written stands at the top of `shell-form-runtime.ts`. */
export interface EntryFormFunctions {
  /** Opens a form; `record` is what it edits. Forms that edit nothing ignore it. */
  openForm(kind: string, record?: object): void;
  /** Opens the form of the customer, supplier or item with that code. */
  openEditor(kind: string, code: string): void;
  /** What was entered is settled, and the sheet shows something else now: nothing is left to save. */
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

const EARLIER = 'An earlier entry has no answer yet, so this one was not sent. Check that one first, then save this.';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement | HTMLButtonElement;
const CONTROLS = 'input, select, textarea, button';
/** Where Enter leads. Of chips, the chosen one stands for all; from long texts no Enter leads on. */
const FIELDS = 'input:not([type="radio"]:not(:checked)), select';

export function installEntryForms(shell: Shell): EntryFormFunctions {
  const { $, $$, D, S, FORMS_STATE: FORMS, callIfThere, platform } = shell;
  const { onTap } = formControls(shell);
  const body = $('#formBody');
  const button = $<HTMLButtonElement>('#formSave');
  let saveFn: SaveForm | null = null;
  let stockEditorLoading = false;
  /** How many forms were asked for: only the last one opens. */
  let asked = 0;

  /** What is owed, taxed and withheld stands in the device book, and forms say it. */
  function openForm(kind: string, record?: object): void {
    asked += 1;
    if (isBookOpening()) void openLater(kind, record);
    else showForm(kind, record);
  }

  async function openLater(kind: string, record?: object): Promise<void> {
    const [owner, own] = [businessOwner(), asked];
    shell.toast('Opening your books…');
    await deviceBookOpened();
    if (owner.holds() && own === asked) showForm(kind, record);
  }

  function showForm(kind: string, record?: object): void {
    const item = record as StockItem | undefined;
    if (kind === 'item' && S.online && (!item || isOnServer(item))) {
      void openProductEditor(item);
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
    // Once the page has noticed the sheet, and noted where the focus goes back to.
    platform.timers.nextFrame(enterFields);
  }

  function enterFields(): void {
    // It may have been scrolled with the last form. Any sooner the browser would lay the new one out twice.
    body?.closest('.sheet')?.scrollTo(0, 0);
    if (!body?.contains(document.activeElement)) $('input, select, textarea', body ?? undefined)?.focus();
  }

  const isShown = () => $('#formSheet')?.classList.contains('on') === true;

  function endForm(): void {
    saveFn = null;
    if (button) button.hidden = true;
    body?.setAttribute('aria-busy', 'false');
  }

  function tellEarlierEntry(): void {
    $('[data-earlier-entry]', body ?? undefined)?.remove();
    const note = element('section', { class: 'note', role: 'alert', 'data-earlier-entry': '' });
    note.innerHTML = html`<p>${inMarkup(EARLIER)}</p>
      <button type="button" class="btn">${inMarkup('Check the earlier entry')}</button>`;
    $('button', note)?.addEventListener('click', () => document.getElementById('pendingSubmissions')?.click());
    // Beside the button that was pressed.
    body?.append(note);
    note.scrollIntoView({ block: 'nearest' });
    listen(platform.page, 'zarlen:recovery-changed', () => note.remove(), { once: true });
  }

  async function save(): Promise<void> {
    const owner = saveFn;
    if (!owner || !body || !button || button.disabled) return;
    // Nothing would keep it.
    if (callIfThere('bookIsOpen') === false) return shell.toast('The books are not open yet. Your draft is kept.');
    button.disabled = true;
    callIfThere('restartFormUndo');
    const controls = $$<Control>(CONTROLS, body).map((control) => ({ control, disabled: control.disabled }));
    for (const { control } of controls) {
      control.disabled = true;
      control.removeAttribute('aria-invalid');
    }
    body.setAttribute('aria-busy', 'true');
    const focused = body.ownerDocument.activeElement;
    let isSent = true;
    try {
      await callIfThere('dropEntryDraft');
      const answering = saveFn === owner && owner();
      // What is refused at once went nowhere.
      isSent = answering !== false;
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
      if (!isSent && S.online) tellEarlierEntry();
      else shell.toast(reasonOf(error, say('Entry was not saved. Your draft is kept.')));
    }
    if (saveFn !== owner || !button.isConnected || body.dataset.reviewLocked !== undefined) return;
    button.disabled = false;
    body.setAttribute('aria-busy', 'false');
    for (const { control, disabled } of controls) if (control.isConnected) control.disabled = disabled;
    if (!isSent) callIfThere('keepEntryDraft');
    refocus(focused);
  }

  /** A control that is disabled loses the focus, and the field that was refused could not take it. */
  function refocus(focused: Element | null): void {
    if (!isShown()) return;
    const refused = $('[aria-invalid="true"]', body ?? undefined);
    if (refused) refused.focus();
    else if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }

  onTap('#formSave', save);
  // Before the field's own listeners, which may refuse what is typed now.
  body?.addEventListener('input', ({ target }) => (target as Control).removeAttribute('aria-invalid'), true);
  // Whoever types many entries stays on the keys, and a scanner ends its code with Enter too: it never saves half a form.
  body?.addEventListener('keydown', (event) => {
    const { key, target, isComposing, defaultPrevented } = event;
    if (key !== 'Enter' || isComposing || defaultPrevented) return;
    if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
    event.preventDefault();
    const fields = $$<Control>(FIELDS, body).filter((field) => !field.disabled && isVisible(field));
    const next = fields[fields.indexOf(target) + 1] ?? button;
    next?.focus();
    if (next instanceof HTMLInputElement) next.select();
  });
  // The next business must neither see nor save what was typed for the last one.
  onRelease(platform.page, 'session', () => {
    endForm();
    body?.replaceChildren();
  });

  // Stock items that the server knows are edited there.

  async function openProductEditor(item: StockItem | undefined): Promise<void> {
    if (stockEditorLoading || shell.bookLocked()) return;
    const isOwned = shell.captureWriteView();
    const adders = $$<HTMLButtonElement>('#p-stock [data-sheet="item"]');
    const setLoading = (loading: boolean) => {
      stockEditorLoading = loading;
      for (const adder of adders) {
        adder.disabled = loading;
        adder.setAttribute('aria-busy', String(loading));
      }
    };

    async function saved(): Promise<void> {
      if (isOwned()) await shell.pullNow();
      if (isOwned()) shell.bookChanged();
    }

    setLoading(true);
    shell.toast('Opening the product form…');
    try {
      const editor: ProductEditor = await import('../../inventory/product-editor.ts');
      if (!isOwned()) return;
      if (item) await editor.openProductEditorByIdentity(item.uid ?? '', item.c, saved, isOwned);
      else await editor.openProductEditor(null, saved, isOwned);
    } catch (error) {
      if (isOwned()) shell.toast(reasonOf(error, String(error)));
    } finally {
      setLoading(false);
    }
  }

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
    tellEarlierEntry,
  };
}
