import { wordOptions } from '../../components/filters.ts';
import { heldBody, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Dialog } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import type { CommandStateId } from '../../services/recovery/command-drafts.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { type KeptForm, keepForm } from '../../services/reviews/kept-form.ts';
import { SHORTEST_BASIS } from '../../shared/written-reasons.ts';

/** A field of a record, as it is asked for and as the question repeats it. */
export interface PharmacyField {
  readonly name: string;
  readonly label: string;
  readonly markup: string;
  /** What people call the value. */
  textOf?(value: string): string;
}

interface PharmacyForm {
  readonly title: string;
  /** The last part of its path. */
  readonly kind: 'country-reviews' | 'dispensers' | 'medicines' | 'receipts' | 'batch-events' | 'writeoffs';
  /** Names the record that it is about, where there are several. */
  readonly about?: string;
  /** Markup above the fields. */
  readonly terms?: string;
  readonly note: string;
  readonly fields: readonly PharmacyField[];
  /** What else the record says: nobody types it. */
  readonly given?: Readonly<Record<string, unknown>>;
  /** Said first in the question. */
  readonly facts?: readonly Phrase[];
  readonly danger?: boolean;
  /** Keeps what was typed through a lock or a reload. */
  readonly draft?: KeptForm;
  ready?(form: HTMLFormElement): void;
  readonly saved: () => unknown;
}

/** Every change of the pharmacy's records: typed, repeated as a question, and saved once under an id of its own. */
export function openPharmacyForm(dialog: Dialog, form: PharmacyForm): Promise<void> {
  const { title, kind, terms = '', note, fields, given = {}, facts = [], danger = false, draft, ready, saved } = form;
  const path = `/pharmacy/${kind}`;
  return reviewedOperationForm<Readonly<Record<string, unknown>>>(dialog, {
    title,
    terms,
    danger,
    saved,
    path,
    key: keyOf(form),
    ...(draft && { draft }),
    fields: fields.map(({ markup }) => markup).join(''),
    note: html`<p class="note">${inMarkup(note)}</p>`,
    ready(sheet) {
      serveEvidence(sheet);
      ready?.(sheet);
    },
    body(typed) {
      const entered = fields.map(({ name }) => [name, String(typed.get(name) ?? '').trim()] as const);
      // The only answer of a list that is no text.
      const read = (name: string, value: string) =>
        name === 'additional_sale_restrictions' ? value === 'true' : value;
      return {
        id: newRequestId(),
        ...given,
        ...Object.fromEntries(entered.map(([name, value]) => [name, read(name, value)])),
      };
    },
    describe: (body) => [
      ...facts,
      ...fields.map(({ name, label, textOf = String }): Phrase => {
        return ['{name}: {value}', { name: say(label), value: textOf(String(body[name])) }];
      }),
    ],
    unconfirmed: 'Medicine save is unconfirmed. Keep the original request and reconcile it.',
  });
}

const keyOf = ({ about, kind }: Pick<PharmacyForm, 'about' | 'kind'>) => `pharmacy:${about ?? `/pharmacy/${kind}`}`;

/** What was typed into such a form before a lock or a reload, unless it was sent since. */
export const keepPharmacyForm = (id: CommandStateId, kind: PharmacyForm['kind']): Promise<KeptForm> =>
  keepForm(id, { isSent: heldBody(keyOf({ kind })) !== undefined, lines: () => [] });

interface TextRules {
  readonly max?: number;
  readonly value?: string;
  readonly isNumber?: boolean;
}

export const textField = (name: string, label: string, { max = 1000, value = '', isNumber }: TextRules = {}) => ({
  name,
  label,
  markup: operationField(
    label,
    html`<input name="${name}" required maxlength="${max}" value="${value}" dir="auto" autocomplete="off" ${safeHtml(isNumber ? 'inputmode="decimal"' : '')}>`,
  ),
});

export const areaField = (name: string, label: string, { min = SHORTEST_BASIS, max = 2000 } = {}) => ({
  name,
  label,
  markup: operationField(
    label,
    html`<textarea name="${name}" rows="3" required minlength="${min}" maxlength="${max}" dir="auto"></textarea>`,
  ),
});

export const reasonField = areaField('reason', 'Reason');

export const dayField = (name: string, label: string, value = '') => ({
  name,
  label,
  markup: operationField(label, html`<input type="date" name="${name}" required value="${value}">`),
});

/** How long a review holds. */
export const reviewDays = (today: string): readonly PharmacyField[] => [
  dayField('effective_from', 'Review effective date', today),
  dayField('valid_until', 'Review valid until'),
];

type Words = readonly (readonly [value: string, label: string])[];

/** The first of the words stands there while nothing is chosen. */
export const wordField = (name: string, label: string, words: Words): PharmacyField => ({
  name,
  label,
  markup: operationField(label, html`<select name="${name}" required>${wordOptions(words)}</select>`),
  textOf: (value) => say(words.find(([word]) => word === value)?.[1] ?? value),
});

/** The fingerprint of a paper that was reviewed. Nobody has to work it out: it is that of the file that they choose. */
export const evidenceField: PharmacyField = {
  name: 'evidence_sha256',
  label: 'Evidence SHA-256',
  markup: html`${safeHtml(
    operationField(
      'Evidence SHA-256',
      html`<input name="evidence_sha256" required minlength="64" maxlength="64" pattern="[0-9a-fA-F]{64}" dir="ltr" autocomplete="off">`,
    ),
  )}${safeHtml(operationField('Take it from the evidence file', '<input type="file" data-evidence>'))}`,
};

function serveEvidence(form: HTMLFormElement): void {
  const chooser = form.querySelector<HTMLInputElement>('[data-evidence]');
  chooser?.addEventListener('change', async () => {
    const file = chooser.files?.[0];
    if (!file) return;
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer()));
    const field = part<HTMLInputElement>(form, '[name="evidence_sha256"]');
    field.value = [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  });
}
