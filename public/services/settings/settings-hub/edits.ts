import type { SettingsSaveNotice } from '../../../shared/events.ts';

const CHOOSE = 'Choose what you want to set.';
const UNSAVED = 'Not saved yet. Press Save in this section.';
const KEPT = 'Save failed. Your edits remain available; review the error and retry.';

/** Changed fields, each with the number of its last edit. */
type Changes = Map<string, number>;

/** The edits of a settings screen that aren't saved yet. */
export interface SettingsEdits {
  /** True while leaving the screen would lose something. */
  unsaved(): boolean;
  forget(): void;
  /** The person goes to another screen, and has read how the last save ended. */
  rest(): void;
}

/** Follows what is typed and what becomes of it, and tells the person in one line. `saved`: nothing is left to lose. */
export function followEdits(
  host: HTMLElement,
  tell: (status: string) => void,
  saved: () => void,
  signal: AbortSignal,
): SettingsEdits & { follow(notice: SettingsSaveNotice): void } {
  const changes = new Map<HTMLElement, Changes>();
  /** What each save on its way covers. */
  const saves = new Map<string, readonly (readonly [form: HTMLElement, field: string, edit: number])[]>();
  let edits = 0;
  tell(CHOOSE);

  /** A form that the screen has drawn anew has taken its edits with it. */
  const unsaved = () => [...changes.keys()].some((form) => form.isConnected);

  function note({ target }: Event): void {
    const control = target instanceof HTMLElement ? target : null;
    const form = control?.closest('form') ?? (control?.hasAttribute('data-settings-field') ? host : null);
    const field = control && nameOf(control);
    if (!form || !field) return;
    edits += 1;
    changes.set(form, (changes.get(form) ?? new Map()).set(field, edits));
    tell(UNSAVED);
  }

  function forgetField(form: HTMLElement, field: string): void {
    changes.get(form)?.delete(field);
    if (changes.get(form)?.size === 0) changes.delete(form);
  }

  function begin(id: string, fields: readonly string[]): void {
    const covered = [...changes].flatMap(([form, changed]) =>
      [...changed].filter(([field]) => fields.includes(field)).map(([field, edit]) => [form, field, edit] as const),
    );
    if (covered.length === 0) return;
    saves.set(id, covered);
    tell('Saving changes…');
  }

  function end(id: string, isSaved: boolean): void {
    const covered = saves.get(id);
    if (!covered) return;
    saves.delete(id);
    for (const [form, field, edit] of isSaved ? covered : []) {
      // What was typed since is newer than what was saved.
      if (changes.get(form)?.get(field) === edit) forgetField(form, field);
    }
    if (!isSaved) tell(KEPT);
    else if (unsaved()) tell('Earlier changes saved. Newer edits remain unsaved.');
    else {
      saved();
      tell('Saved successfully.');
    }
  }

  function revert(fields: readonly string[]): void {
    for (const form of [...changes.keys()]) for (const field of fields) forgetField(form, field);
    tell(unsaved() ? KEPT : 'Save failed. Previous value restored.');
  }

  for (const event of ['input', 'change']) host.addEventListener(event, note, { capture: true, signal });
  const followReset = (event: Event) => {
    const form = event.target as HTMLElement;
    // Whether it happens is known once everybody has heard of it.
    queueMicrotask(() => {
      if (event.defaultPrevented || !changes.delete(form)) return;
      if (!unsaved()) tell(CHOOSE);
    });
  };
  host.addEventListener('reset', followReset, { capture: true, signal });

  return {
    unsaved,
    forget() {
      changes.clear();
      saves.clear();
      tell(CHOOSE);
    },
    rest() {
      if (!unsaved() && saves.size === 0) tell(CHOOSE);
    },
    follow({ phase, fields, id }) {
      if (phase === 'saving') begin(id, fields);
      else if (phase === 'reverted') revert(fields);
      else end(id, phase === 'saved');
    },
  };
}

const nameOf = (control: HTMLElement) => control.getAttribute('name') || control.dataset.settingsField || control.id;
