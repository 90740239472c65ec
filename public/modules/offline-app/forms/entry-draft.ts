import { isRecord } from '../../../../packages/shared/record.ts';
import { say } from '../../../core/phrases.ts';
import { type FormKind, isTouched } from '../../../services/forms/shell-form-runtime.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import type { AccountHead, Party, StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';
import { contentOf, enter, typedFields } from './typed-fields.ts';

/** A half-typed entry form outlives the page and the session: its person is offered it at the next visit. */
export interface EntryDraftFunctions {
  /** Call it for every entry form that opens, with the record that it edits. */
  watchEntryForm(kind: string, edited?: object): void;
  /** Call it before every save: what may be posted by now must never be offered again. Ends when it is off the disk. */
  dropEntryDraft(): Promise<void>;
  /**
   * Keeps what stands in the open form. What is typed there is kept without being asked; `isUnsent` also keeps it while it is
   * being saved, up to where it is sent.
   */
  keepEntryDraft(isUnsent?: true): Promise<void>;
  /** The open form with what stands in it. */
  entryNow(): EntryDraft | undefined;
  /** Opens a form as it was left. */
  resumeEntry(entry: EntryDraft): void;
  /** Draws the open form anew with what stands in it, as there is more to choose from by now; not while somebody chooses. */
  renewEntry(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends EntryDraftFunctions {}
}

export interface EntryDraft {
  readonly kind: FormKind;
  /** The record that is edited. */
  readonly edited?: Meant;
  /** The sale whose goods come back, as `returnInv` names it. */
  readonly sale?: string;
  /** The contents of the fields, by their ids and in their order. Of a record that is edited, only what was changed. */
  readonly fields: readonly (readonly [id: string, content: string | boolean, chosen?: Meant | null])[];
}

/** A record by what lasts: another one may have its code when the entry is taken up again. */
interface Meant {
  readonly list: (typeof LISTS)[number];
  readonly name: string;
  readonly uid?: string;
}

const LISTS = ['accounts', 'customers', 'suppliers', 'items'] as const;
type Named = AccountHead | Party | StockItem;

/** Forms that keep their words themselves, or say what somebody earns: that is left on no device that others use. */
const NOT_KEPT = ['aientry', 'employee'];
const NOTE = 'entryDraft';
/** A storage that gives no answer keeps nobody from saving. */
const LONGEST_DROP_MS = 2_000;

export function installEntryDraft(shell: Shell): EntryDraftFunctions {
  const { $, D, S, FORMS_STATE: FORMS, platform } = shell;
  const sheet = $('#formSheet');
  const body = $('#formBody');
  let form: { kind: FormKind; edited: object | undefined } | undefined;
  let draft: EntryDraft | undefined;
  /** The entry of the last visit, until the person goes on with it or gives it up. */
  let left: EntryDraft | undefined;
  let isRead = false;
  const keeper = createDraftKeeper('entry-form', () => draft ?? left);

  async function change(next: EntryDraft | undefined): Promise<void> {
    draft = next;
    const markKept = (isKept: boolean) => sheet?.toggleAttribute('data-draft-kept', isKept);
    markKept(false);
    await keeper.keep();
    markKept(draft !== undefined && keeper.isKept());
  }

  function entryNow(): EntryDraft | undefined {
    if (!form || !body) return undefined;
    const { kind, edited } = form;
    const record = edited && meant((one) => one === edited);
    const fields = typedFields(body)
      .filter((field) => !edited || isTouched(field))
      .map((field) => [field.id, contentOf(field), chosenIn(field) ?? null] as const);
    const sale = kind === 'return' ? S.returnInv : undefined;
    return { kind, ...(record && { edited: record }), ...(sale && { sale }), fields };
  }

  function meant(isIt: (record: Named) => boolean): Meant | undefined {
    for (const list of LISTS) {
      const record = (D[list] as Named[]).find(isIt);
      if (record) return { list, name: record.n, ...(record.uid && { uid: record.uid }) };
    }
    return undefined;
  }

  /** Choices have the code of their record for a value, and name it. */
  function chosenIn(field: ReturnType<typeof typedFields>[number]): Meant | undefined {
    const [option] = 'selectedOptions' in field ? field.selectedOptions : [];
    return option?.value ? meant(({ c, n }) => c === option.value && option.text.includes(n)) : undefined;
  }

  const recordOf = ({ list, name, uid }: Meant): Named | undefined =>
    (D[list] as Named[]).find((record) => (uid ? record.uid === uid : record.n === name));

  async function keepEntryDraft(isUnsent = false): Promise<void> {
    if (!sheet?.classList.contains('on') || (body?.getAttribute('aria-busy') === 'true' && !isUnsent)) return;
    const entry = entryNow();
    if (entry) await change(entry);
  }

  async function offer(): Promise<void> {
    if (isRead) return;
    isRead = true;
    try {
      const kept = await keeper.load();
      if (!isEntryDraft(kept)) return;
      left = kept;
    } catch (error) {
      console.warn('[form] the unfinished entry could not be read:', error);
      return;
    }
    const text = say(['You have not finished this entry: {form}', { form: say(FORMS[left.kind]?.t ?? '') }]);
    // Also where the person is now: after the PIN that is the page on which the entry was begun.
    const note = { text, action: { label: 'Continue', run: goOn }, onDismiss: giveUp };
    for (const page of new Set(['dashboard', shell.callIfThere('shownPage') ?? ''])) {
      showOnDashboard(shell, { ...note, id: idOn(page), page });
    }
  }

  function hideOffer(): void {
    for (const note of shell.$$(`[id^="${NOTE}"]`)) note.remove();
  }

  function giveUp(): void {
    left = undefined;
    hideOffer();
    void keeper.keep();
  }

  async function goOn(): Promise<void> {
    if (left?.sale && !(await shell.documentsForTap())) return;
    if (left) resumeEntry(left);
    giveUp();
  }

  function resumeEntry({ kind, edited, sale, fields }: EntryDraft): void {
    const record = edited && recordOf(edited);
    if (edited && !record) {
      shell.toast('That record is no longer here');
      return;
    }
    if (sale) S.returnInv = sale;
    shell.openForm(kind, record);
    // What was sent before stands there as it was sent.
    const isOpen = form?.kind === kind && body?.dataset.reviewLocked === undefined;
    if (isOpen) for (const [id, content, chosen] of fields) write(id, chosen ? (recordOf(chosen)?.c ?? '') : content);
  }

  function renewEntry(): void {
    const entry = entryNow();
    const focused = document.activeElement;
    // Under a finger that is choosing, the list stays.
    const isChoosing = CSS.supports('selector(:open)') && focused?.matches('select:open');
    if (!entry || !body || isChoosing || isBookOpening()) return;
    if (body.getAttribute('aria-busy') === 'true' || body.dataset.reviewLocked !== undefined) return;
    // What nobody has chosen yet begins with what is usual.
    const entered = typedFields(body).filter((field) => contentOf(field) !== '' || isTouched(field));
    const fields = entry.fields.filter(([id]) => entered.some((field) => field.id === id));
    const scrolled = body.closest('.sheet')?.scrollTop ?? 0;
    const { selectionStart: start = null, selectionEnd: end = null } = focused as Partial<HTMLInputElement>;
    const searched = focused instanceof HTMLInputElement && focused.dataset.narrows;
    resumeEntry({ ...entry, fields });
    const name = searched ? `[data-narrows="${CSS.escape(searched)}"]` : focused?.id && `#${CSS.escape(focused.id)}`;
    const again = focused?.isConnected ? focused : name && $<HTMLInputElement>(name, body);
    // Whom somebody is looking for may be among those who have come.
    if (searched && again) enter(again as HTMLInputElement, focused.value);
    const comeBack = () => {
      if (!(again instanceof HTMLElement)) return;
      again.focus({ preventScroll: true });
      if (start !== null) (again as HTMLInputElement).setSelectionRange(start, end);
    };
    comeBack();
    // Behind the form's own first step, which shows its beginning, and goes there from outside.
    platform.timers.nextFrame(() => {
      if (again === document.body) (document.activeElement as HTMLElement).blur();
      else if (document.activeElement !== again) comeBack();
      body.closest('.sheet')?.scrollTo(0, scrolled);
    });
  }

  function write(id: string, content: string | boolean): void {
    const find = () => typedFields(body as Element).find((field) => field.id === id);
    // A voucher may have had more lines.
    if (!find()) $('#jvAdd')?.click();
    const field = find();
    if (field) enter(field, content);
  }

  for (const type of ['input', 'change']) body?.addEventListener(type, () => void keepEntryDraft());
  if (sheet) {
    // However it was closed.
    new MutationObserver(() => {
      if (sheet.classList.contains('on')) return;
      form = undefined;
      if (draft) void change(undefined);
    }).observe(sheet, { attributeFilter: ['class'] });
  }

  function release(): void {
    keeper.release();
    form = undefined;
    draft = undefined;
    left = undefined;
    isRead = false;
    hideOffer();
  }
  listen(platform.page, 'zarlen:tenant-reset', release);
  listen(platform.page, 'zarlen:book-lock', ({ locked }) => {
    if (locked) release();
  });
  listen(platform.page, 'zarlen:book-ready', () => void offer());

  return {
    watchEntryForm(kind, edited) {
      form = NOT_KEPT.includes(kind) ? undefined : { kind: kind as FormKind, edited };
      if (draft) void change(undefined);
    },
    dropEntryDraft() {
      // Who passed the offer by and entered it anew must not be asked to enter it once more.
      if (left && left.kind === form?.kind && !left.edited === !form.edited) giveUp();
      return Promise.race([change(undefined), platform.timers.wait(LONGEST_DROP_MS)]);
    },
    keepEntryDraft,
    entryNow,
    resumeEntry,
    renewEntry,
  };
}

const idOn = (page: string) => (page === 'dashboard' ? NOTE : `${NOTE}-${page}`);

const isEntryDraft = (value: unknown): value is EntryDraft =>
  isRecord(value) && typeof value.kind === 'string' && Array.isArray(value.fields) && value.fields.every(Array.isArray);
