/*
 * Draws the UK VAT workspace: a profile summary, section buttons and one form or record at a time.
 * Mounting wraps the shared frame as the view that the section modules draw with, looks for an
 * open change, then reads the profile. A read rebuilds the navigation and redraws the section
 * shown before; without one, the unconfirmed change decides where to begin. Forms from writeForm
 * send through the frame and carry the revision they build on in data-revision.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { ukVATWritePath } from '../recovery/uk-vat-result.ts';
import { listHistory } from './recorded-history.ts';
import { readProfile } from './vat-answers.ts';
import { journalForm, showJournal } from './vat-journals.ts';
import { postingForm } from './vat-postings.ts';
import { profileForm } from './vat-profile.ts';
import { returnForm } from './vat-return.ts';
import { saleForm } from './vat-sale.ts';
import { showSource } from './vat-sources.ts';
import type { UKVATProfile, VatSection, VatSectionForm, VatView, VatWrite } from './vat-view.ts';
import { workingForm } from './vat-working.ts';
import type { UKWrite } from './workspace-changes.ts';
import { openUKFrame, type UKNavigation } from './workspace-frame.ts';
import type { UKMount } from './workspace-ground.ts';
import { VAT_WORDS } from './workspace-words.ts';

const PROFILE = '/compliance/uk-vat/profile';

const SECTIONS: readonly (readonly [VatSection, string])[] = [
  ['profile', 'VAT profile'],
  ['working', 'Nine-box working'],
  ['posting', 'Post with VAT evidence'],
  ['sale', 'Record UK sale'],
  ['return', 'Return original UK goods'],
  ['journal', 'Journal evidence'],
  ['history', 'Evidence history'],
];

/** Where the form of a write stands, by its path. */
const FORM_OF: Readonly<Record<string, VatSection>> = {
  profile: 'profile',
  reviews: 'working',
  sources: 'working',
  invoices: 'posting',
  bills: 'posting',
  sales: 'sale',
  returns: 'return',
  journals: 'journal',
};

/** Keeps the VAT evidence of a business in the United Kingdom, and makes the working of a period from it. */
export async function mountUKVAT(host: HTMLElement, mount: UKMount = {}): Promise<void> {
  // Undefined until the first read succeeds. A later read that fails leaves the previous profile
  // in place.
  let profile: UKVATProfile | undefined;
  let navigation: UKNavigation<VatSection> | undefined;
  /** The period of the working that was prepared last. */
  const period = { from: '', to: '' };

  const frame = openUKFrame(host, VAT_WORDS, mount, { isOwnPath: ukVATWritePath, reload: read });

  const view: VatView = {
    ...frame,
    select: (parent, label, choices, value, isRequired = true) =>
      frame.select(parent, label, choices, value, isRequired),
    profile() {
      if (!profile) throw new Error('The VAT profile has not been read.');
      return profile;
    },
    show(...content) {
      const { work } = frame;
      // Asked before the content is replaced: removing the focused element drops its focus, and
      // the answer would then be false.
      const isLeft = work.contains(document.activeElement);
      work.replaceChildren(...content);
      frame.drawn();
      // New forms come unlocked, so the lock has to follow the drawing. Otherwise a form could be
      // filled in while a change is still unconfirmed.
      frame.lock();
      if (isLeft) goTo(work);
    },
    form: (write) => writeForm(view, write, refreshProfile),
    // The navigation's own choose doesn't ask about typed fields, only its buttons do. Hence the
    // question here.
    async choose(section) {
      if (await frame.mayDrop()) await navigation?.choose(section);
    },
    async showSource(entry, following) {
      if (!(await frame.mayDrop())) return;
      frame.say();
      await showSource(view, entry, following);
    },
    async showJournal(entry, known) {
      if (!(await frame.mayDrop())) return;
      frame.say();
      await showJournal(view, entry, known);
    },
  };
  const forms: Readonly<Record<VatSection, VatSectionForm>> = {
    profile: profileForm,
    // Gets the one period object on each build, so its dates outlive the form that is drawn from
    // them.
    working: () => workingForm(view, period),
    posting: postingForm,
    sale: saleForm,
    return: returnForm,
    journal: journalForm,
    history: historyForm,
  };

  async function read(): Promise<void> {
    profile = readProfile(await frame.get(PROFILE));
    drawSummary(frame.summary, profile);
    // Taken from the old navigation before it is replaced, since a new one starts with nothing
    // shown.
    const shown = navigation?.shown();
    navigation = frame.navigate({
      sections: SECTIONS,
      mayLeave: frame.mayDrop,
      build(key) {
        frame.say();
        // The result is handed back so that the frame can wait for it and report a section that
        // fails to build.
        return forms[key](view);
      },
    });
    // This goes past mayLeave, so a reload redraws the section without asking about typed fields.
    if (shown) await navigation.choose(shown);
    else await begin(navigation);
    frame.say(
      profile.configured
        ? 'VAT profile loaded. Review evidence before preparing a working.'
        : 'UK VAT is not configured. Review the separate registration and scheme first.',
    );
  }

  /** Opens the form whose change is unconfirmed: should the server refuse it, what was typed can be corrected there. */
  async function begin({ choose }: UKNavigation<VatSection>): Promise<void> {
    const { path = PROFILE, body } = frame.pending() ?? {};
    // For example, '/compliance/uk-vat/sources/abc' gives the kind 'sources' and the id 'abc'.
    // With nothing pending, the profile path gives 'profile' and an empty id.
    const [kind = '', id = ''] = path.replace('/compliance/uk-vat/', '').split('/');
    const { from, to } = fieldsOf(fieldsOf(body).data);
    // Must precede the choice below, which builds the working form from this period. The object is
    // changed in place because the form builder holds on to it.
    if (kind === 'reviews') Object.assign(period, { from, to });
    await choose(FORM_OF[kind] ?? 'profile');
    // Comes after the section is chosen, because choosing empties the work area and would wipe the
    // source again.
    if (kind === 'sources') await view.showSource(id);
    if (kind === 'journals') await view.showJournal(id);
  }

  // Runs after a profile was saved. If the reading fails, the summary is replaced by a warning, so
  // that figures from before the saving don't pass for current ones.
  async function refreshProfile(): Promise<void> {
    try {
      profile = readProfile(await frame.get(PROFILE));
    } catch (error) {
      if (frame.active()) {
        frame.summary.replaceChildren(
          'Latest VAT profile unavailable. Reload the current server evidence before relying on its summary.',
        );
      }
      // Passed on to the frame's send, which already has the server's answer and so reports a
      // saved change that couldn't be read, not a failed saving.
      throw error;
    }
    drawSummary(frame.summary, profile);
  }

  await frame.start('UK VAT', read);
}

/** The button that was pressed has gone with its view: reading goes on at the top of the new one. */
function goTo(work: HTMLElement): void {
  // Makes the area focusable by script without adding it to the tab order.
  work.tabIndex = -1;
  work.focus({ preventScroll: true });
  work.scrollIntoView();
}

function drawSummary(summary: HTMLElement, { configured, revision, registration }: UKVATProfile): void {
  const { state, identifier } = registration;
  summary.replaceChildren(
    element('h3', {}, configured ? `VAT profile · revision ${revision}` : 'UK VAT is not configured'),
    element('p', {}, `Separate declared VAT registration: ${state}${identifier ? ` · ${identifier}` : ''}`),
    element(
      'p',
      { class: 'muted' },
      'Worked out for standard, cash, flat-rate and annual accounting. Retail, margin and complex partial-exemption schemes are unsupported.',
    ),
  );
}

type Question = UKWrite['question'];

const POST: Question = {
  title: 'Post this document with VAT evidence?',
  message:
    'This posts the reviewed draft to the accounts and retains its VAT evidence in the same transaction. Review every original line and tax point. It does not file a VAT return.',
  confirmText: 'Post document with evidence',
};
const RECORD: Question = {
  title: 'Record this VAT evidence?',
  message:
    'Review the scheme, dates, treatments and source references. This records evidence online; it does not certify compliance or file a return.',
  confirmText: 'Record VAT evidence',
};

/** Writes that post a document; the others only record evidence. */
const POSTINGS: readonly VatWrite['kind'][] = ['posting', 'sale', 'return'];

/**
 * Builds the form and its submit button but doesn't join them: the caller places the button. The
 * revision is kept on the form and read at each sending, so a saving or a comparison can move it
 * forward.
 */
function writeForm(view: VatView, write: VatWrite, refreshProfile: () => Promise<void>) {
  const { kind, path, revision = 0, label, read, anew } = write;
  const posts = POSTINGS.includes(kind);
  const form = element('form', { 'data-uk-vat-form': kind, 'data-revision': String(revision) });
  const save = element('button', { type: 'submit', class: 'btn btn--primary' }, label);

  /** The draft that is posted has a revision of its own, which travels as text. */
  function base(): Fields {
    // With data-revision at 3, a posting sends revision '3', a journal sends expected_revision 3,
    // and a sale or return sends neither.
    if (kind === 'posting') return { revision: form.dataset.revision };
    return posts ? {} : { expected_revision: Number(form.dataset.revision) };
  }

  async function latest() {
    const { revision: newest, shown } = await (write.latest ?? (() => latestAt(view, path)))();
    return {
      revision: newest,
      show: (parent: HTMLElement) => view.record(parent, shown),
      // Moves only the base and leaves the typed fields alone. A form drawn at revision 4 with 6
      // as the newest sends expected_revision 6 next time.
      use() {
        form.dataset.revision = String(newest);
      },
    };
  }

  async function saved(answer: Fields, sent: Fields): Promise<void> {
    if (posts) {
      form.dataset.posted = 'true';
      form.replaceChildren(
        element('p', {}, 'Document posted with its original VAT evidence.'),
        view.button('Review posted VAT source', () => view.showSource(String(answer.posted_entry_id))),
      );
      view.say('Document posted online with VAT evidence. Filing remains unavailable.');
      return;
    }
    // Lets the same form be saved again: the next sending builds on the revision just made.
    form.dataset.revision = String(answer.revision);
    if (kind === 'profile') await refreshProfile();
    view.say(savedWords(kind, answer.revision, fieldsOf(sent.data).status));
    // Has to come before the next step: what was typed is now saved, and opening another view must
    // not ask whether to discard it.
    view.drawn();
    await write.next?.(fieldsOf(sent.data));
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    // A write's own way to start anew comes first. Otherwise evidence can be compared with the
    // latest revision, while postings are offered nothing.
    const stale = anew ?? (posts ? undefined : { latest });
    // Postings are always confirmed. Evidence skips the question only if the form came filled in
    // and nothing was typed since.
    const question = posts ? POST : write.isFilledIn && !view.isTyped() ? undefined : RECORD;
    void view.send({
      form,
      path,
      saved,
      // Called by send, so the revision is that of the moment of sending. Fields of the write win
      // over the base where names coincide.
      read: () => ({ ...base(), ...read() }),
      question,
      ...(stale && { stale }),
    });
  });
  return { form, save };
}

function savedWords(kind: VatWrite['kind'], revision: unknown, status: unknown): string {
  // The status counts for journals only, and there anything but 'draft' is worded as reviewed.
  if (kind !== 'journal') return `Saved online as revision ${revision}. Filing remains unavailable.`;
  return status === 'draft'
    ? `Draft retained online as revision ${revision}. It is excluded from reviewed totals and cannot complete a VAT working.`
    : `Reviewed journal evidence saved as revision ${revision}. It records the existing posting; no VAT return was filed.`;
}

async function latestAt(view: VatView, path: string) {
  const answer = fieldsOf(await view.get(path));
  const { revision, event, evidence } = answer;
  // Text such as '4' or a missing value is refused, so no form is ever based on a revision that
  // isn't a whole number.
  if (!Number.isSafeInteger(revision)) throw new Error('A current revision is unavailable.');
  return {
    revision: Number(revision),
    shown: fieldsOf(event).payload ?? fieldsOf(evidence).payload ?? answer,
  };
}

/** What was recorded in one stream, from its first revision on. */
function historyForm(view: VatView): void {
  const form = element('form', { 'data-no-draft': '' });
  const stream = view.field(form, 'VAT history stream', 'text', 'profile', true);
  const results = element('section', {});
  form.append(element('button', { type: 'submit', class: 'btn btn--primary' }, 'Load VAT history'));
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // Emptied first, so rows of one stream don't stay under the name of another while loading or
    // after a failure.
    results.replaceChildren();
    try {
      await listHistory(view, results, {
        // The stream is typed freely and gets encoded here: 'profile' after revision 20 gives
        // 'stream=profile&after_revision=20'.
        path: (after) =>
          `/compliance/uk-vat/history?${new URLSearchParams({ stream: stream.value, after_revision: String(after) })}`,
        row: (parent, row) => {
          const entry = view.entry(parent, `Revision ${row.revision} · ${row.created_at}`);
          view.record(entry, row);
        },
        empty: 'No retained events in this stream.',
        more: 'Load more VAT history',
        failed: 'VAT history unavailable.',
      });
    } catch (error) {
      // The workspace may have been left during the wait, and then nothing is drawn.
      if (view.active()) results.replaceChildren(`VAT history unavailable. ${reasonOf(error)}`);
    }
  });
  view.show(form, results);
}
