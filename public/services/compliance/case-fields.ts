/*
 * Draws the fields of a workflow into a dialog and reads them back as one plain object.
 * `drawFields` picks a drawer from `FIELDS` by the type of each field, gives it the stored value
 * and keeps the reader it returns beside the field's key. Nothing is copied on the way: a value is
 * taken from its control when `read` is called. The digest and subject fields also ask for things
 * in the background, so each holds state of its own, reports through `place.changed` when code
 * sets its value, and can make `read` throw.
 */
import { element } from '../../core/element.ts';
import { type Phrase, say, tell } from '../../core/phrases.ts';
import { ApiError } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import type { WorkflowField } from './case-answers.ts';
import { ownWords, searchField } from './record-search.ts';
import { labelled, readable, type Workspace, type WorkspaceDialog } from './workspace-dialog.ts';

/** The fields of one workflow, as they stand in the dialog. */
export interface CaseFields {
  /** What is sent; a field without a value is left out. Fails while a file is being read. */
  read(): Readonly<Record<string, unknown>>;
  /** Puts a text into the field of that key. */
  fill(key: string, text: string): void;
}

interface Place {
  readonly workspace: Workspace;
  readonly dialog: WorkspaceDialog;
  readonly area: HTMLElement;
  /** A case keeps the person whom it is about. */
  readonly isCase: boolean;
  /** The value was changed by something else than typing. */
  changed(): void;
}

/**
 * What a drawer returns. `undefined` or an empty text from `read` means that there is no value;
 * `fill` is missing where a field can't take a text from outside.
 */
interface Drawn {
  read(): unknown;
  fill?(text: string): void;
}

export function drawFields(
  place: Place,
  specs: readonly WorkflowField[],
  data: Readonly<Record<string, unknown>>,
): CaseFields {
  const drawn = specs.map((spec) => {
    // A type without a drawer of its own becomes a plain text field.
    const draw = FIELDS[spec.type] ?? textField;
    return [spec.key, draw(place, spec, data[spec.key])] as const;
  });
  return {
    // Only `undefined` and empty text drop out. An unticked box is still sent as `false`, a nought
    // as 0 and notes without any text as an empty list.
    read: () =>
      Object.fromEntries(
        drawn
          .map(([key, field]) => [key, field.read()] as const)
          .filter(([, value]) => value !== undefined && value !== ''),
      ),
    // An unknown key, or a field without `fill`, is passed over in silence.
    fill: (key, text) => drawn.find(([known]) => known === key)?.[1].fill?.(text),
  };
}

type Draw = (place: Place, spec: WorkflowField, value: unknown) => Drawn;

const shown = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/**
 * Being required is only announced to assistive technology here: no reader in `FIELDS` refuses an
 * empty value.
 */
function put<Control extends HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(
  { workspace, area }: Place,
  { label, required }: Pick<WorkflowField, 'label' | 'required'>,
  control: Control,
  text: Phrase = label,
): Control {
  if (required) control.setAttribute('aria-required', 'true');
  return labelled(workspace, area, text, control);
}

/** A field whose text is sent as it is typed. */
function typed(place: Place, spec: WorkflowField, value: unknown, attributes: Readonly<Record<string, string>>): Drawn {
  const input = put(place, spec, element('input', attributes));
  input.value = shown(value);
  return {
    read: () => input.value.trim(),
    fill(text) {
      input.value = text;
    },
  };
}

const textField: Draw = (place, spec, value) =>
  typed(place, spec, value, { dir: 'auto', ...(spec.max && { maxlength: String(spec.max) }) });

const FIELDS: Readonly<Record<string, Draw>> = {
  date: (place, spec, value) => typed(place, spec, value, { type: 'date' }),

  // The control knows no time zone and would reject a trailing "Z", so that is cut off for showing
  // and put back for reading: "2026-03-12T10:20:30.000Z" is shown as "2026-03-12T10:20:30" and
  // read as the first text again. Without the "Z", `Date` would take the entry for local time.
  datetime(place, spec, value) {
    const input = put(place, spec, element('input', { type: 'datetime-local', step: '1' }), [
      '{label} (UTC)',
      { label: say(spec.label) },
    ]);
    input.value = shown(value).replace(/\.\d{3}Z$/, '');
    return { read: () => (input.value ? new Date(`${input.value}Z`).toISOString() : undefined) };
  },

  integer(place, spec, value) {
    const input = put(place, spec, element('input', { type: 'number', step: '1', inputmode: 'numeric' }));
    input.value = shown(value);
    // Nothing is no nought: what nobody entered is no fact.
    return { read: () => (input.value === '' ? undefined : Number(input.value)) };
  },

  checkbox(place, spec, value) {
    const input = put(place, spec, element('input', { type: 'checkbox' }));
    // Only a real `true` ticks the box; the text "true" does not.
    input.checked = value === true;
    return { read: () => input.checked };
  },

  select(place, spec, value) {
    const options = spec.options ?? [];
    const select = put(place, spec, choiceOf(options.map((option) => [option, readable(option)])));
    // A stored value that is no longer among the options gives way to the first one, and a list
    // without options reads as empty and is left out.
    select.value = options.find((option) => option === value) ?? options[0] ?? '';
    return { read: () => select.value.trim() };
  },

  // One text area for each topic of the field, all sent together under its single key. A stored
  // note finds its area by topic; if two share a topic, the first is shown.
  notes(place, spec, value) {
    const known = Array.isArray(value) ? value.map(fieldsOf) : [];
    const areas = (spec.topics ?? []).map((topic) => {
      const area = put(
        place,
        spec,
        element('textarea', { rows: '3', dir: 'auto', maxlength: '2000' }),
        readable(topic),
      );
      area.value = shown(known.find((entry) => entry.topic === topic)?.note);
      return { topic, area };
    });
    return {
      read: () =>
        areas.map(({ topic, area }) => ({ topic, note: area.value.trim() })).filter(({ note }) => note !== ''),
    };
  },

  digest: digestField,
  subject: subjectField,
};

type Choice = readonly [value: string, label: string];

/** A list to choose from. */
export function choiceOf(choices: readonly Choice[]): HTMLSelectElement {
  const select = element('select', {});
  select.append(...optionsOf(choices));
  return select;
}

export const optionsOf = (choices: readonly Choice[]): HTMLOptionElement[] =>
  choices.map(([value, label]) => {
    const option = element('option', { value });
    tell(option, label);
    return option;
  });

/** In megabytes. */
const LARGEST_FILE = 10;

/** The fingerprint of a file, which itself stays on the device. */
function digestField(place: Place, spec: WorkflowField, value: unknown): Drawn {
  const { dialog } = place;
  const input = put(place, spec, element('input', { maxlength: '64', dir: 'ltr', autocomplete: 'off' }));
  input.value = shown(value);
  // Not marked as required, since the digest can just as well be typed. The chooser has no reader
  // of its own: only the text in `input` is sent.
  const chooser = put(place, { label: spec.label, required: false }, element('input', { type: 'file' }), [
    'Calculate {label} from a local file',
    { label: say(spec.label).toLowerCase() },
  ]);
  /** The file that is being read; only the newest one counts. */
  let reading: File | undefined;
  // Typing outranks a file that is still being read: its result is then dropped instead of
  // overwriting what was typed.
  input.addEventListener('input', () => {
    reading = undefined;
  });
  chooser.addEventListener('change', async () => {
    const file = chooser.files?.[0];
    if (!file) return;
    // Checked before the file is loaded into memory. Exactly 10 × 1024 × 1024 = 10,485,760 bytes
    // still pass. Emptying the chooser lets the same file be chosen again with a new `change`
    // event.
    if (file.size > LARGEST_FILE * 1024 * 1024) {
      chooser.value = '';
      tell(dialog.status, ['Choose a file up to {size} MB, or enter its digest.', { size: LARGEST_FILE }]);
      return;
    }
    reading = file;
    // The old digest goes at once, so that a failed reading can't leave it standing beside another
    // file.
    input.value = '';
    const isNewest = () => reading === file && dialog.current();
    try {
      const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer()));
      if (!isNewest()) return;
      // 32 bytes become 64 characters. The padding matters: 10 must give "0a", not "a", or the
      // digest would be too short.
      input.value = [...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('');
      // Setting a value from code fires no `input` event, so the change has to be reported by
      // hand.
      place.changed();
    } catch (error) {
      if (isNewest()) tell(dialog.status, reasonOf(error));
    }
    // An older file that ends late must not clear the mark of a newer one, or `read` would stop
    // refusing while that one is still being read.
    if (reading === file) reading = undefined;
  });
  return {
    read() {
      if (reading) throw new Error('The file is still being read. Try again in a moment.');
      return input.value.trim();
    },
    fill(text) {
      reading = undefined;
      input.value = text;
    },
  };
}

const SUBJECT = 'Customer or supplier — search by name';

/** The person or firm that a case is about. */
function subjectField(place: Place, spec: WorkflowField, value: unknown): Drawn {
  const { workspace, dialog, area, isCase } = place;
  // The id is what is sent; the name in the control is only for people.
  let id = shown(value);
  if (isCase) {
    const name = put(place, spec, element('input', { readonly: '', dir: 'auto', 'data-no-i18n': '' }), SUBJECT);
    // Reading doesn't wait for the name, so the id can be sent even if looking up the name fails.
    void partyName(dialog, id).then(
      (known) => {
        name.value = known;
      },
      (error) => {
        if (dialog.current()) tell(dialog.status, reasonOf(error));
      },
    );
    return { read: () => id.trim() };
  }
  const field = searchField(workspace, dialog, area, {
    label: SUBJECT,
    kinds: ['customers', 'suppliers'],
    noneFound: 'No matching customer or supplier.',
    withArchived: true,
    about: ({ secondary }) => (secondary ? ownWords(secondary) : undefined),
    choose(row) {
      // Typing calls this without a row, which clears the id: a changed name can't keep the id of
      // the earlier choice.
      id = row?.id ?? '';
      place.changed();
    },
  });
  if (spec.required) field.setAttribute('aria-required', 'true');
  return {
    read() {
      // A name that was typed and not chosen stands for nobody.
      if (!id && field.value.trim()) throw new Error('Choose the customer or supplier from the matches.');
      return id.trim();
    },
  };
}

export async function partyName(dialog: WorkspaceDialog, id: string): Promise<string> {
  try {
    const { displayName, name } = fieldsOf(await dialog.get(`/parties/${encodeURIComponent(id)}`));
    return String(displayName || name || 'Selected record');
  } catch (error) {
    // Who was cleared with the books has no name any more, and the case can still be closed.
    if (error instanceof ApiError && error.status === 404) return 'Selected record';
    throw error;
  }
}
