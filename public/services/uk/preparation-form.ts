import { element } from '../../core/element.ts';
import type { Question } from '../../core/questions.ts';
import type { Fields } from '../answers/answer-reading.ts';
import { draftDifferences } from './draft-differences.ts';
import type { PreparationForm, PreparationRecord } from './preparation-tools.ts';
import type { UKFrame } from './workspace-frame.ts';

interface FormOptions {
  readonly casePath: string;
  /** The step that it takes; empty for a draft. */
  readonly suffix: string;
  /** What its button says. */
  readonly label: string;
  /** The revision of the record that the form was drawn from. */
  readonly revision: number;
  saved(answer: Fields): unknown;
  /** What the server holds by now. */
  latest(): Promise<PreparationRecord>;
  /** Draws everything anew from it. */
  begin(): unknown;
}

/** A form of the work area that changes a case: a draft, or one step. */
export function openPreparationForm(
  frame: UKFrame,
  { casePath, suffix, label, revision, saved, latest, begin }: FormOptions,
): PreparationForm {
  const form = element('form', { 'data-preparation-form': suffix });
  const fields = element('div', { class: 'uk-fields' });
  const save = element('button', { type: 'submit', class: 'btn btn--primary' }, label);
  // The frame locks each control; this says whether the form itself is ready.
  const gate = element('fieldset', { class: 'uk-save' }, save);
  form.append(fields, gate);
  frame.work.append(form);

  let base = revision;
  let read = (): object => ({});

  /** What can't be read yet is compared with nothing: the whole draft is shown. */
  function differencesFrom(saved: unknown): unknown {
    try {
      return draftDifferences(saved, read()) ?? 'The saved draft holds what is typed here.';
    } catch {
      return saved;
    }
  }

  /** Goes on from a newer draft with what is typed. */
  async function compare() {
    const newest = await latest();
    return {
      revision: newest.revision,
      show: (parent: HTMLElement) => frame.record(parent, differencesFrom(newest.payload.config)),
      use() {
        base = newest.revision;
      },
    };
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void frame.send({
      form,
      path: casePath + suffix,
      question: questionOf(label, suffix),
      saved,
      read: () => ({ expected_revision: base, data: read() }),
      // A step is decided on figures, and they have changed.
      stale: suffix ? { label: 'Begin from the latest working', draw: begin } : { latest: compare },
    });
  });
  return {
    el: form,
    fields,
    readBy(reader) {
      read = reader;
      gate.disabled = false;
    },
    wait(reason) {
      read = () => {
        throw new Error(reason);
      };
      gate.disabled = true;
    },
  };
}

const MESSAGES: Readonly<Record<string, string>> = {
  '/post-provision':
    'This posts the reviewed exact current-tax charge or correction through the existing journal engine. Review the period, amount and dedicated CT accounts.',
  '/settlements':
    'This reduces the provided CT payable and the chosen bank/cash balance. It does not charge tax expense again.',
};
const RECORDS =
  'Record this explicit source-bound evidence and review state. No filing, auditor opinion or legal certification is created.';

const questionOf = (label: string, suffix: string): Question => ({
  title: `${label}?`,
  message: MESSAGES[suffix] ?? RECORDS,
  confirmText: `Confirm ${label.toLowerCase()}`,
});
