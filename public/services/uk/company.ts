import { element } from '../../core/element.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import type { CompanySection, CompanyView } from './company-form.ts';
import { drawReadout, readable, readReadout, type UKFoundationReadout } from './company-readout.ts';
import { reportingSection } from './company-reporting.ts';
import { companySection, registrationsSection } from './company-sections.ts';
import { londonToday, openUKFrame, type UKMount, type UKWrite } from './workspace-frame.ts';
import { COMPANY_WORDS } from './workspace-words.ts';

const PATH = '/compliance/uk-company';

const SECTIONS = [
  ['company', 'Company'],
  ['registrations', 'Registrations'],
  ['reporting', 'Accounts & Framework'],
  ['history', 'History'],
] as const;
type Section = (typeof SECTIONS)[number][0];

const FORMS: Readonly<Record<CompanySection, (view: CompanyView) => void>> = {
  company: companySection,
  registrations: registrationsSection,
  reporting: reportingSection,
};

const RECORD: UKWrite['question'] = {
  title: 'Record this UK declaration?',
  message:
    'Confirm that you reviewed the identifiers, dates and source shown in this form. This records business evidence online; it does not verify registration, certify accounts or submit a filing.',
  confirmText: 'Record declaration',
};

/** What a company in the United Kingdom declares of itself: who it is, where it is registered, and which accounts it keeps. */
export async function mountUKCompany(host: HTMLElement, mount: UKMount = {}): Promise<void> {
  let state: UKFoundationReadout | undefined;
  let isDirty = false;

  const frame = openUKFrame(host, COMPANY_WORDS, mount, { isOwnPath: (path) => path === PATH, reload });
  const navigation = frame.navigate<Section>({ sections: SECTIONS, build, mayLeave });
  const buttons = frame.navigation.querySelectorAll('button');
  for (const button of buttons) button.disabled = true;
  frame.navigation.append(frame.button('Refresh server readout', refresh));

  const read = async () => readReadout(await frame.get(PATH));

  function adopt(readout: UKFoundationReadout): void {
    state = readout;
    drawReadout(frame.summary, readout);
  }

  /** Shows the section of an unconfirmed change first: it is what the person was at. */
  async function open(): Promise<void> {
    for (const button of buttons) button.disabled = false;
    const unconfirmed = fieldsOf(frame.pending()?.body).section;
    const [section] = SECTIONS.find(([key]) => key === unconfirmed) ?? [navigation.shown() ?? 'company'];
    await navigation.choose(section);
  }

  async function reload(confirmed?: Fields): Promise<void> {
    try {
      adopt(await read());
    } catch (error) {
      if (!confirmed || !frame.active()) throw error;
      adopt(readReadout(confirmed));
      await open();
      throw error;
    }
    await frame.findPending();
    if (frame.active()) await open();
  }

  async function refresh(): Promise<void> {
    if (!frame.active()) return;
    if (isDirty) {
      const isSure = await frame.ask({
        title: 'Refresh this UK profile?',
        message: 'Unsent form edits will be discarded. Encrypted unconfirmed requests remain available for recovery.',
        confirmText: 'Refresh readout',
        danger: true,
      });
      if (!isSure || !frame.active()) return;
      frame.forget(PATH);
    }
    // What is typed now would be drawn over without a question.
    frame.work.inert = true;
    try {
      await reload();
      if (frame.active()) frame.say('Server readout refreshed. Review requirements remain.');
    } catch (error) {
      if (frame.active()) frame.say('The server readout is unavailable.', reasonOf(error));
    } finally {
      frame.work.inert = false;
    }
  }

  async function mayLeave(next: Section): Promise<boolean> {
    if (!isDirty || next === navigation.shown()) return true;
    const isSure = await frame.askToLeave();
    if (isSure) frame.forget(PATH);
    return isSure;
  }

  function build(section: Section): unknown {
    // What the server refused stands in its form again, and nowhere else.
    isDirty = !frame.pending() && frame.unsaved(PATH)?.section === section;
    if (!state) throw new Error('Load an authenticated UK foundation readout before editing.');
    if (section === 'history') return history();
    const { configured, profile } = state;
    if (!configured && section !== 'company') {
      frame.note(frame.work, 'Explicitly enable and review the Company section first.');
      return;
    }
    FORMS[section]({ frame, configured, profile, kept, form });
  }

  function kept(section: CompanySection): Fields | undefined {
    const unsaved = frame.unsaved(PATH);
    return unsaved?.section === section ? unsaved : undefined;
  }

  function form(section: CompanySection, title: string): ReturnType<CompanyView['form']> {
    const drawn = element('form', { 'data-uk-section': section }, element('h4', {}, title));
    // Somebody else may enable it while this form is open.
    const isEnabling = () => section === 'company' && !state?.configured;
    const touch = () => {
      isDirty = true;
    };
    drawn.addEventListener('input', touch);
    drawn.addEventListener('change', touch);
    frame.work.replaceChildren(drawn);

    function finish(readData: () => Fields): void {
      const unsaved = kept(section);
      const since = frame.field(
        drawn,
        'Change effective date (UK)',
        'date',
        unsaved?.effective_from ?? state?.effective_from ?? londonToday(frame.platform),
        true,
      );
      const reason = frame.field(drawn, `Reason for this ${section} change`, 'textarea', unsaved?.reason, true);
      reason.maxLength = 500;
      frame.note(
        drawn,
        'Changes require authenticated online confirmation. Closing or reloading discards edits that have not been sent. A sent but unconfirmed original request is encrypted for recovery; it is not an approved server record.',
      );
      const label = `Review and save ${section === 'reporting' ? 'accounts and framework' : section}`;
      const save = isEnabling() ? 'Enable UK Company after review' : label;
      drawn.append(element('button', { type: 'submit', class: 'btn btn--primary' }, save));
      drawn.addEventListener('submit', (event) => {
        event.preventDefault();
        void frame.send({
          form: drawn,
          path: PATH,
          method: isEnabling() ? 'POST' : 'PUT',
          question: RECORD,
          read: () => ({
            expected_revision: state?.revision,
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
    return { form: drawn, finish };
  }

  async function saved(answer: Fields): Promise<void> {
    adopt(readReadout(answer));
    isDirty = false;
    await reload();
    frame.say(`Saved online as revision ${answer.revision}. Review requirements and all filing restrictions remain.`);
  }

  async function latest() {
    const readout = await read();
    return {
      revision: readout.revision,
      show: (parent: HTMLElement) => {
        const view = element('div', {});
        drawReadout(view, readout);
        parent.append(view);
      },
      use: () => adopt(readout),
    };
  }

  async function history(): Promise<void> {
    const loading = frame.note(frame.work, 'Loading immutable UK history…');
    const page = element('section', {}, element('h4', {}, 'Immutable UK change history'));
    frame.work.append(page);
    try {
      await frame.history(page, {
        path: (after) => `${PATH}/history${after ? `?after_revision=${after}` : ''}`,
        row: drawRevision,
        empty: 'No UK change is recorded yet.',
        more: 'Load later history',
        failed: 'History is unavailable.',
      });
    } finally {
      loading.remove();
    }
  }

  function drawRevision(parent: HTMLElement, row: Fields): void {
    const { revision, section, effective_from, reason, entered_by, entered_at, profile } = row;
    const known = profile as UKFoundationReadout['profile'];
    const period = known.reporting.periods.find(({ id }) => id === known.reporting.current_period_id);
    const readout = element('div', {});
    drawReadout(readout, {
      configured: true,
      revision: Number(revision),
      profile: known,
      readiness: {
        accounts_period: period ?? null,
        missing_prerequisites: [],
        warnings: ['Historical declared evidence. It is not the latest version or a statutory approval.'],
      },
    });
    frame.entry(
      parent,
      `Revision ${revision} · ${readable(section)} · ${effective_from}`,
      element('p', {}, String(reason)),
      element('p', { class: 'muted' }, `Recorded by ${entered_by} at ${londonTime(entered_at)}`),
      readout,
    );
  }

  try {
    await reload();
    if (!frame.active()) return;
    frame.say(
      state?.configured
        ? `Loaded confirmed revision ${state.revision}. Review declarations before changing them.`
        : 'No UK profile is configured. Enablement is explicit.',
    );
  } catch (error) {
    if (!frame.active()) return;
    for (const area of [frame.summary, frame.work]) area.replaceChildren();
    frame.say(causeOf(error), reasonOf(error));
    await frame.findPending().catch(() => {});
    if (frame.active()) frame.lock();
  }
}

/** What keeps the profile from being shown; the failure's own words follow. */
function causeOf(error: unknown): string {
  const code = codeOf(error);
  if (error instanceof Object && 'status' in error && error.status === 403) {
    return 'An owner or admin must review UK Company.';
  }
  if (code === 'UK_COUNTRY_REQUIRED') return 'The authoritative tax location must be GB.';
  if (String(code).startsWith('RECOVERY_')) {
    return 'Secure UK recovery storage is unavailable. No new change can be sent.';
  }
  return 'UK Company needs an authenticated server connection.';
}

const londonTime = (moment: unknown): string =>
  new Date(String(moment)).toLocaleString('en-GB', {
    dateStyle: 'medium',
    timeStyle: 'short',
    timeZone: 'Europe/London',
  });
