import { element } from '../../core/element.ts';
import type { Fields } from '../answers/answer-reading.ts';
import type { CompanySection, CompanyView } from './company-form.ts';
import type { UKFoundationReadout } from './company-readout.ts';
import type { UKComparison } from './stale-forms.ts';
import type { UKWrite } from './workspace-changes.ts';
import { londonToday, type UKFrame } from './workspace-frame.ts';

/** What the form of a company's declaration starts from, and what follows its saving. */
export interface CompanyChanges {
  readonly path: string;
  /** What the server holds, as it was read last. */
  state(): UKFoundationReadout | undefined;
  /** The unconfirmed or refused change of a section. */
  kept(section: CompanySection): Fields | undefined;
  /** Called when anything is typed. */
  typed(): void;
  saved: UKWrite['saved'];
  readonly latest: UKComparison['latest'];
}

const RECORD: UKWrite['question'] = {
  title: 'Record this UK declaration?',
  message:
    'Confirm that you reviewed the identifiers, dates and source shown in this form. This records business evidence online; it does not verify registration, certify accounts or submit a filing.',
  confirmText: 'Record declaration',
};

/** Puts the form of a section into the work area. It is finished with what each declaration needs: day, reason and button. */
export function openCompanyForm(
  frame: UKFrame,
  section: CompanySection,
  title: string,
  { path, state, kept, typed, saved, latest }: CompanyChanges,
): ReturnType<CompanyView['form']> {
  const form = element('form', { 'data-uk-section': section }, element('h4', {}, title));
  // Somebody else may enable it while this form is open.
  const isEnabling = () => section === 'company' && !state()?.configured;
  form.addEventListener('input', typed);
  form.addEventListener('change', typed);
  frame.work.replaceChildren(form);

  function finish(readData: () => Fields): void {
    const unsaved = kept(section);
    const since = frame.field(
      form,
      'Change effective date (UK)',
      'date',
      unsaved?.effective_from ?? state()?.effective_from ?? londonToday(frame.platform),
      true,
    );
    const reason = frame.field(form, `Reason for this ${section} change`, 'textarea', unsaved?.reason, true);
    reason.maxLength = 500;
    frame.note(
      form,
      'Changes require authenticated online confirmation. Closing or reloading discards edits that have not been sent. A sent but unconfirmed original request is encrypted for recovery; it is not an approved server record.',
    );
    const label = `Review and save ${section === 'reporting' ? 'accounts and framework' : section}`;
    const save = isEnabling() ? 'Enable UK Company after review' : label;
    form.append(element('button', { type: 'submit', class: 'btn btn--primary' }, save));
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      void frame.send({
        form,
        path,
        method: isEnabling() ? 'POST' : 'PUT',
        question: RECORD,
        read: () => ({
          expected_revision: state()?.revision,
          effective_from: since.value,
          reason: reason.value.trim(),
          section,
          data: readData(),
          ...(isEnabling() && { enable: true }),
        }),
        saved,
        stale: { latest },
      });
    });
  }
  return { form, finish };
}
