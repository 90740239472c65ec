import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import { element } from '../../core/element.ts';
import type { Platform } from '../../platform/platform.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, isText } from '../answers/answer-reading.ts';
import { lastReviews } from './last-review.ts';
import { LARGEST_EVIDENCE, type UKWords } from './workspace-words.ts';

export type UKChoices = readonly (readonly [value: string, text: string])[];

/** Where a record of evidence comes from. The file itself stays on the device. */
export interface UKEvidence {
  readonly source_reference: string;
  readonly evidence_sha256: string;
}

/** Evidence with the person who reviewed it. */
export interface UKReviewProof extends UKEvidence {
  readonly reviewer: string;
}

/** Fields that are read together. `hidden` and `disabled` take them out of their form. */
export interface UKGroup<Reading> {
  readonly el: HTMLFieldSetElement;
  read(): Reading;
}

/** What the forms of the UK workspaces are made of. Everything is put at the end of `parent`; all texts are English. */
export interface UKFields {
  /** A control with its label. */
  field(parent: Element, label: string, type: 'textarea', value?: unknown, isRequired?: boolean): HTMLTextAreaElement;
  field(parent: Element, label: string, type?: string, value?: unknown, isRequired?: boolean): HTMLInputElement;
  select(parent: Element, label: string, choices: UKChoices, value?: unknown, isRequired?: boolean): HTMLSelectElement;
  check(parent: Element, label: string, isTicked?: boolean): HTMLInputElement;
  /** A titled group of fields. */
  section(parent: Element, title: string): HTMLFieldSetElement;
  /** Columns as wide as the screen allows. */
  grid(parent: Element): HTMLElement;
  note(parent: Element, text: string): HTMLElement;
  /** The caller places it. */
  button(label: string, press: () => unknown): HTMLButtonElement;
  /** Facts below a caption: a label and its value in each row. */
  table(
    parent: Element,
    caption: string,
    rows: readonly (readonly [label: string, value: unknown])[],
  ): HTMLTableElement;
  /** A record that shows its content when it is opened. */
  entry(parent: Element, summary: string, ...content: readonly (Node | string)[]): HTMLDetailsElement;
  /** Outside data as it came. */
  record(parent: Element, value: unknown): HTMLElement;

  /** Reference, digest and the file that is hashed here. Gives their reader. */
  evidence(parent: Element, prefix: string, kept?: Fields): () => UKEvidence;
  /** Evidence in a group of its own, with its reviewer. An empty one can take over what was filled in last. */
  proof(parent: Element, label: string, kept?: Fields): UKGroup<UKReviewProof>;
  /** A file whose digest fills `target`, and what is said about it below. The file never leaves the device. */
  digestFile(parent: Element, label: string, target: HTMLInputElement, note: HTMLElement): void;

  /** "GBP 1.20" of the text "120". Fails for everything that is no exact amount. */
  amount(minor: unknown): string;
}

/** "figures_reconciled" as people read it. */
export const inWords = (code: unknown): string => String(code ?? '').replaceAll('_', ' ');

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** A field with its label. Between the two may stand what holds its microphone. */
export const placeOf = (control: Control): HTMLElement | null => control.closest<HTMLElement>('.fld');

export function createUKFields({ random }: Platform, words: UKWords, active: () => boolean): UKFields {
  const offerLast = lastReviews();

  function labelled<Kind extends Control>(parent: Element, label: string, control: Kind): Kind {
    control.id = words.idPrefix + random.uuid();
    const text = element('label', { for: control.id }, label);
    const isCheck = control.type === 'checkbox';
    const parts = isCheck ? [control, text] : [text, control];
    parent.append(element('div', { class: isCheck ? 'check fld' : 'f fld' }, ...parts));
    return control;
  }

  function field(
    parent: Element,
    label: string,
    type: 'textarea',
    value?: unknown,
    isRequired?: boolean,
  ): HTMLTextAreaElement;
  function field(
    parent: Element,
    label: string,
    type?: string,
    value?: unknown,
    isRequired?: boolean,
  ): HTMLInputElement;
  function field(parent: Element, label: string, type = 'text', value?: unknown, isRequired = false) {
    const control =
      type === 'textarea' ? element('textarea', { rows: '3' }) : element('input', { type, autocomplete: 'off' });
    if (type !== 'file') control.value = String(value ?? '');
    control.required = isRequired;
    return labelled(parent, label, control);
  }

  function digestFile(parent: Element, label: string, target: HTMLInputElement, note: HTMLElement): void {
    const chooser = field(parent, label, 'file');
    /** Only the newest file may fill the field. */
    let latest = 0;
    let filled = '';
    chooser.addEventListener('change', async () => {
      const file = chooser.files?.[0];
      if (!file) return;
      const turn = ++latest;
      const isLatest = () => turn === latest;
      if (filled && target.value === filled) put('');
      if (file.size > LARGEST_EVIDENCE * 1024 * 1024) {
        chooser.dataset.hashing = 'false';
        note.textContent = words.tooLarge;
        return;
      }
      chooser.dataset.hashing = 'true';
      note.textContent = words.hashing;
      try {
        const digest = await digestOfFile(file);
        if (!isLatest() || !active() || !chooser.isConnected) return;
        filled = digest;
        put(digest);
        note.textContent = words.hashed;
      } catch (error) {
        if (isLatest() && active()) note.textContent = `${words.notHashed} ${reasonOf(error)}`;
      } finally {
        if (isLatest()) chooser.dataset.hashing = 'false';
      }
    });

    function put(digest: string): void {
      target.value = digest;
      target.dispatchEvent(new Event('input', { bubbles: true }));
    }
  }

  function evidence(parent: Element, prefix: string, kept: Fields = {}): () => UKEvidence {
    const reference = field(parent, `${prefix} source reference`, 'text', kept.source_reference, true);
    reference.maxLength = 500;
    const digest = field(parent, `${prefix} evidence SHA-256`, 'text', kept.evidence_sha256, true);
    digest.maxLength = 64;
    // People paste digests in capitals.
    digest.pattern = '[0-9a-fA-F]{64}';
    digest.title = '64 hexadecimal digits';
    const note = element('small', { role: 'status' }, words.evidenceNote);
    digestFile(parent, `${prefix} ${words.evidenceFile}`, digest, note);
    parent.append(note);
    return () => ({
      source_reference: reference.value.trim(),
      evidence_sha256: digest.value.trim().toLowerCase(),
    });
  }

  function section(parent: Element, title: string): HTMLFieldSetElement {
    const group = element('fieldset', { class: 'uk-group' }, element('legend', {}, title));
    parent.append(group);
    return group;
  }

  function grid(parent: Element): HTMLElement {
    const columns = element('div', { class: 'uk-grid' });
    parent.append(columns);
    return columns;
  }

  function button(label: string, press: () => unknown): HTMLButtonElement {
    const control = element('button', { type: 'button', class: 'btn' }, label);
    control.addEventListener('click', () => void press());
    return control;
  }

  return {
    field,
    digestFile,
    evidence,
    section,
    grid,
    button,
    select(parent, label, choices, value = '', isRequired = false) {
      const options = choices.map(([key, text]) => element('option', { value: key }, text));
      const select = labelled(parent, label, element('select', {}, ...options));
      select.value = String(value ?? '');
      if (select.selectedIndex < 0) select.selectedIndex = 0;
      select.required = isRequired;
      return select;
    },
    check(parent, label, isTicked = false) {
      const box = labelled(parent, label, element('input', { type: 'checkbox' }));
      box.checked = isTicked;
      return box;
    },
    note(parent, text) {
      const note = element('p', { class: 'muted' }, text);
      parent.append(note);
      return note;
    },
    table(parent, caption, rows) {
      const lines = rows.map(([label, value]) =>
        element('tr', {}, element('th', { scope: 'row' }, label), element('td', { class: 'num' }, String(value ?? ''))),
      );
      const table = element(
        'table',
        { class: 'uk-table' },
        element('caption', {}, caption),
        element('tbody', {}, ...lines),
      );
      parent.append(table);
      return table;
    },
    entry(parent, summary, ...content) {
      const entry = element('details', { class: 'uk-entry' }, element('summary', {}, summary), ...content);
      parent.append(entry);
      return entry;
    },
    record(parent, value) {
      const record = element(
        'pre',
        { class: 'compliance-record', tabindex: '0' },
        JSON.stringify(value, null, 2) ?? '',
      );
      parent.append(record);
      return record;
    },
    proof(parent, label, kept = {}) {
      const group = section(parent, label);
      const fields = grid(group);
      const reviewer = field(fields, `${label} reviewer`, 'text', kept.reviewer, true);
      reviewer.maxLength = 200;
      const source = evidence(fields, label, kept);
      fields.before(offerLast(fields, button));
      return { el: group, read: () => ({ reviewer: reviewer.value.trim(), ...source() }) };
    },
    amount(minor) {
      if (!isText(minor) || !isSignedDigits(minor)) throw new Error(words.noAmount);
      return `GBP ${MoneyValue.ofMinor(minor, 'GBP').toDecimalString()}`;
    },
  };
}

/** The SHA-256 digest of a file in lower-case hexadecimal digits. */
async function digestOfFile(file: File): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer());
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
