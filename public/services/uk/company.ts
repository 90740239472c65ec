/*
 * Runs the company page: it loads the server's readout, shows its summary and opens the section
 * forms on it. `state` holds the readout that the forms are built from, and `isDirty` tells
 * whether edits would be lost by leaving or refreshing. Loading goes through `reload`, which
 * adopts a readout, looks for an unconfirmed change and only then opens a section. A saved answer
 * is adopted at once and followed by a fresh load. If the first load fails, the page is emptied,
 * the cause is shown and the frame is locked.
 */
import { element } from '../../core/element.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { type CompanyChanges, openCompanyForm } from './company-change.ts';
import type { CompanySection, CompanyView } from './company-form.ts';
import { drawCompanyHistory } from './company-history.ts';
import { drawReadout, readReadout, type UKFoundationReadout } from './company-readout.ts';
import { reportingSection } from './company-reporting.ts';
import { companySection, registrationsSection } from './company-sections.ts';
import { openUKFrame } from './workspace-frame.ts';
import type { UKMount } from './workspace-ground.ts';
import { COMPANY_WORDS } from './workspace-words.ts';

const PATH = '/compliance/uk-company';

const SECTIONS = [
  ['company', 'Company'],
  ['registrations', 'Registrations'],
  ['reporting', 'Accounts & Framework'],
  ['history', 'History'],
] as const;
type Section = (typeof SECTIONS)[number][0];

/**
 * Keyed by the sections that have a form. History has none and is handled in `build` before this
 * table is used.
 */
const FORMS: Readonly<Record<CompanySection, (view: CompanyView) => void>> = {
  company: companySection,
  registrations: registrationsSection,
  reporting: reportingSection,
};

/** What a company in the United Kingdom declares of itself: who it is, where it is registered, and which accounts it keeps. */
export async function mountUKCompany(host: HTMLElement, mount: UKMount = {}): Promise<void> {
  // Undefined until the first readout is adopted; `build` refuses to draw before that.
  let state: UKFoundationReadout | undefined;
  let isDirty = false;

  const frame = openUKFrame(host, COMPANY_WORDS, mount, { isOwnPath: (path) => path === PATH, reload });
  const navigation = frame.navigate<Section>({ sections: SECTIONS, build, mayLeave });
  // Collected before the refresh button is added, so disabling the sections until a readout is
  // there leaves refreshing available.
  const buttons = frame.navigation.querySelectorAll('button');
  for (const button of buttons) button.disabled = true;
  frame.navigation.append(frame.button('Refresh server readout', refresh));

  const read = async () => readReadout(await frame.get(PATH));

  // The one place where `state` is replaced, so the summary on the page and the readout behind the
  // forms stay in step.
  function adopt(readout: UKFoundationReadout): void {
    state = readout;
    drawReadout(frame.summary, readout);
  }

  /** Shows the section of an unconfirmed change first: it is what the person was at. */
  async function open(): Promise<void> {
    for (const button of buttons) button.disabled = false;
    const unconfirmed = fieldsOf(frame.pending()?.body).section;
    // Without an unconfirmed change the section already shown stays, and on the first opening it
    // is the company.
    const [section] = SECTIONS.find(([key]) => key === unconfirmed) ?? [navigation.shown() ?? 'company'];
    await navigation.choose(section);
  }

  async function reload(confirmed?: Fields): Promise<void> {
    try {
      adopt(await read());
    } catch (error) {
      // With a confirmed answer in hand, a failed read still leaves something true to show. The
      // error is thrown on all the same, so the caller learns that the fresh read failed.
      if (!confirmed || !frame.active()) throw error;
      adopt(readReadout(confirmed));
      await open();
      throw error;
    }
    // Must come before `open`, which picks its section by the pending change, and before `build`,
    // which looks at it too.
    await frame.findPending();
    if (frame.active()) await open();
  }

  async function refresh(): Promise<void> {
    if (!frame.active()) return;
    // The question is asked only if there are edits to lose. Afterwards the frame is checked
    // again, because the page may have gone while the dialog was open.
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
      // Released after a failure as well, otherwise the form would stay unusable.
      frame.work.inert = false;
    }
  }

  async function mayLeave(next: Section): Promise<boolean> {
    // Choosing the section already shown isn't asked about, which also lets `open` draw it again
    // after a reload.
    if (!isDirty || next === navigation.shown()) return true;
    const isSure = await frame.askToLeave();
    if (isSure) frame.forget(PATH);
    return isSure;
  }

  function build(section: Section): unknown {
    // What the server refused stands in its form again, and nowhere else.
    isDirty = !frame.pending() && frame.unsaved(PATH)?.section === section;
    // History comes next and needs no configured profile; the other sections wait until the
    // company section has been saved.
    if (!state) throw new Error('Load an authenticated UK foundation readout before editing.');
    if (section === 'history') return drawCompanyHistory(frame, PATH);
    const { configured, profile } = state;
    if (!configured && section !== 'company') {
      frame.note(frame.work, 'Explicitly enable and review the Company section first.');
      return;
    }
    FORMS[section]({
      frame,
      configured,
      profile,
      kept,
      form: (own, title) => openCompanyForm(frame, own, title, changes),
    });
  }

  // Unsaved data belongs to one section. For any other section this gives undefined, and the form
  // falls back to the profile.
  function kept(section: CompanySection): Fields | undefined {
    const unsaved = frame.unsaved(PATH);
    return unsaved?.section === section ? unsaved : undefined;
  }

  const changes: CompanyChanges = {
    path: PATH,
    // A function and not the value, since `adopt` replaces the readout while a form is open.
    state: () => state,
    kept,
    typed() {
      isDirty = true;
    },
    saved,
    latest,
  };

  // The answer is adopted before the new read, so the saved revision is already on the page if
  // that read fails. In that case the error leaves here and the message below isn't shown.
  async function saved(answer: Fields): Promise<void> {
    adopt(readReadout(answer));
    isDirty = false;
    await reload();
    frame.say(`Saved online as revision ${answer.revision}. Review requirements and all filing restrictions remain.`);
  }

  // Reads the server's current readout without adopting it: `show` draws it beside the form for
  // comparison, and only `use` makes it the page's own.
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

  // The first load stands last because building a form needs `changes`, a constant that can't be
  // used before its line has run.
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
    // Finding a pending change is a last attempt here. Its own failure is swallowed so that the
    // message already shown stays and the lock still follows.
    await frame.findPending().catch(() => {});
    if (frame.active()) frame.lock();
  }
}

/** What keeps the profile from being shown; the failure's own words follow. */
function causeOf(error: unknown): string {
  const code = codeOf(error);
  // Tested before the codes, so a 403 gives the owner or admin message whatever code comes with
  // it.
  if (error instanceof Object && 'status' in error && error.status === 403) {
    return 'An owner or admin must review UK Company.';
  }
  if (code === 'UK_COUNTRY_REQUIRED') return 'The authoritative tax location must be GB.';
  // An error without a code becomes the text 'undefined' here, matches nothing and ends at the
  // general message.
  if (String(code).startsWith('RECOVERY_')) {
    return 'Secure UK recovery storage is unavailable. No new change can be sent.';
  }
  return 'UK Company needs an authenticated server connection.';
}
