/** The largest file that is taken as evidence, in megabytes. */
export const LARGEST_EVIDENCE = 25;

/** What one UK workspace says while it reads and records, and how its elements are marked. These workspaces stay English. */
export interface UKWords {
  /** The attribute that marks the host, with its value. */
  readonly host: readonly [attribute: string, value: string];
  /**
   * The values are `uk-`, `uk-vat-` and `uk-prep-`. The first is also the beginning of the other
   * two, so a test for `uk-` alone matches all three sets.
   */
  readonly idPrefix: string;
  /** The attributes that mark the status line and the button of a section, which carries the section's key. */
  readonly statusMark: string;
  /**
   * A bare attribute name, as `statusMark` is: openUKGround uses that one directly as an attribute
   * key, so a selector has to add the brackets itself.
   */
  readonly sectionMark: string;
  /** Remembers whether a control was disabled before the forms were locked. */
  readonly lockMark: string;
  /** Stands above everything else. */
  readonly title?: string;
  /** The summary comes before an unconfirmed change. */
  readonly summaryFirst?: true;
  /** While a change is unconfirmed, the button of a form checks that one instead. */
  readonly submitChecks?: true;

  /**
   * The status line holds this from the moment openUKGround builds it, before anything is read,
   * and keeps it until `say` replaces the text.
   */
  readonly loading: string;
  /**
   * Becomes the `aria-label` of the navigation, so it is the name that a screen reader gives that
   * area and not text on the page.
   */
  readonly sections: string;
  /**
   * Drawn as the last paragraph of the host, below the work area. It stays there while the work
   * area is drawn anew, and goes when the host is emptied.
   */
  readonly disclaimer: string;
  /**
   * The message of the error that `get` throws when the workspace is already inactive before the
   * request. If it becomes inactive during the request, `get` throws a different, fixed message.
   */
  readonly reopen: string;

  /** An earlier change is unconfirmed; `check` is the button that sends it again. */
  readonly notice: string;
  readonly check: string;
  readonly checking: string;
  /**
   * The revision is `unknown` because it may come straight from an answer. It is put into the
   * sentence unchecked, so a missing one would read "revision undefined".
   */
  found(revision: unknown): string;
  /**
   * The opposite outcome of `found`. It promises that the intent is still kept, so it is only true
   * while the change is unconfirmed.
   */
  readonly stillOpen: string;

  readonly sending: string;
  /** The form can't be read; otherwise `notSaved`. */
  readonly notRead?: string;
  readonly notSaved: string;
  /**
   * Differs from `notSaved` in what is known: there the change was not saved and the typed fields
   * remain, here the outcome is open and the encrypted original is what has to be sent again.
   */
  readonly held: string;
  /** The change was saved, and what the record looks like now couldn't be read. */
  savedUnread(revision: unknown): string;
  /**
   * As `savedUnread`, but for an earlier change that was found confirmed. The VAT and preparation
   * sets use one function for both; the company set words them differently.
   */
  foundUnread(revision: unknown): string;

  /**
   * A code and not a sentence for the screen. Each set has its own, and it can't be reworded
   * freely like the texts around it.
   */
  readonly staleCode: string;
  /** Said after a stale refusal; otherwise `notSaved`. */
  readonly stale?: string;
  readonly compare: string;
  readonly comparison: string;
  /**
   * Takes a number, unlike `found` and `savedUnread`: a revision has to be known as a number
   * before it can be announced as selected.
   */
  compared(revision: number): string;
  readonly notCompared: string;

  /**
   * From here to `tooLarge` the texts follow one evidence file: waiting for its digest, making it,
   * having it, failing to, and refusing the file for its size.
   */
  readonly stillHashing: string;
  readonly hashing: string;
  readonly hashed: string;
  readonly notHashed: string;
  /**
   * Each set builds this from LARGEST_EVIDENCE, so the sentence follows the limit: with 25 it says
   * "at most 25 MB".
   */
  readonly tooLarge: string;
  /** On the control that takes an evidence file, behind the name of the evidence, and below it. */
  readonly evidenceFile: string;
  readonly evidenceNote: string;

  readonly noAmount: string;
}

/**
 * Shared by all three sets, so a new wording here changes each of them. Revision 4 gives "Saved
 * online as revision 4." followed by the warning that the readout is old.
 */
const savedUnread = (revision: unknown) =>
  `Saved online as revision ${revision}. The latest readout could not be refreshed.`;

/**
 * The only set with `summaryFirst` and `submitChecks`: openUKGround puts the summary above the
 * notice for it. Without a `title` no heading is drawn, and without `notRead` a form that can't be
 * read is answered with `notSaved`.
 */
export const COMPANY_WORDS: UKWords = {
  host: ['data-uk-company', ''],
  idPrefix: 'uk-',
  statusMark: 'data-uk-status',
  sectionMark: 'data-section',
  lockMark: 'data-uk-was-disabled',
  summaryFirst: true,
  submitChecks: true,

  loading: 'Loading UK Company from the server…',
  sections: 'UK Company sections',
  disclaimer:
    'Company information is declared or source-reviewed, never government-verified here. VAT returns, Corporation Tax returns, Companies House filing and statutory approval are unavailable.',
  reopen: 'Reopen UK Company in the current business.',

  notice:
    'An original UK change is encrypted on this device and is not yet confirmed. Reconcile it before sending another change.',
  check: 'Check original UK change',
  checking: 'Checking the original UK change against the authenticated server…',
  found: (revision) => `Original change confirmed online as revision ${revision}. No new declaration was created.`,
  stillOpen: 'The original change is not confirmed. Its encrypted intent is retained.',

  sending: 'Saving the original declaration securely, then waiting for server confirmation…',
  notSaved: 'The change was not saved. Your typed fields are retained.',
  held: 'The change is not confirmed. Its original intent is encrypted on this device; retry only that original change.',
  savedUnread,
  // Not the shared `savedUnread`, because here nothing was saved just now: the sentence says that
  // the original change is confirmed.
  foundUnread: (revision) =>
    `Original change confirmed as revision ${revision}. The latest readout could not be refreshed.`,

  staleCode: 'UK_PROFILE_STALE',
  stale: 'The profile changed. Your typed fields are retained. Compare the latest server version before saving.',
  compare: 'Compare latest UK version',
  comparison: 'Latest server version for comparison',
  compared: (revision) =>
    `Revision ${revision} selected after review. Your typed fields are retained; review their effective date before saving.`,
  notCompared: 'The comparison is unavailable. Your fields are retained.',

  stillHashing: 'Wait for the selected evidence file to finish hashing.',
  hashing: 'Hashing this file locally…',
  hashed: 'File digest ready. Review its source and attribution; no file was uploaded.',
  notHashed: 'The file digest is unavailable.',
  tooLarge: `Choose evidence of at most ${LARGEST_EVIDENCE} MB. Nothing was uploaded.`,
  evidenceFile: 'evidence file (hash locally)',
  evidenceNote: 'Files stay on this device. Only the selected reference and digest are sent.',

  noAmount: 'The exact GBP source amount is unavailable.',
};

/**
 * Leaves out every optional text and switch. The notice therefore stands above the summary, there
 * is no heading, and a stale refusal is answered with `notSaved`.
 */
export const VAT_WORDS: UKWords = {
  host: ['data-uk-vat', ''],
  idPrefix: 'uk-vat-',
  statusMark: 'data-uk-vat-status',
  sectionMark: 'data-vat-tab',
  lockMark: 'data-vat-disabled',

  loading: 'Loading UK VAT from the server…',
  sections: 'UK VAT sections',
  disclaimer: 'Filing is unavailable. Recorded evidence and reviews do not certify VAT compliance or submit a return.',
  reopen: 'Reopen UK VAT in the current business.',

  notice:
    'An original VAT change is encrypted on this device and is not confirmed. Reconcile it before making another change.',
  check: 'Check original VAT change',
  checking: 'Checking the original VAT change against the authenticated server…',
  found: (revision) => `Original VAT change confirmed as revision ${revision}. No new intent was created.`,
  stillOpen: 'The original VAT change is not confirmed. Its encrypted intent is retained.',

  sending: 'Saving the original VAT intent, then waiting for server confirmation…',
  notSaved: 'The VAT change was not saved. Your fields are retained.',
  held: 'The VAT change is not confirmed. Its encrypted original is retained.',
  savedUnread,
  foundUnread: savedUnread,

  staleCode: 'UK_VAT_STALE',
  compare: 'Compare latest VAT revision',
  comparison: 'Latest server evidence — compare before using',
  compared: (revision) => `Revision ${revision} selected after comparison. Your typed fields are retained.`,
  notCompared: 'Comparison unavailable. Your draft is retained.',

  stillHashing: 'Wait for the evidence digest to finish.',
  hashing: 'Hashing this file locally…',
  hashed: 'File digest ready. No file was uploaded.',
  notHashed: 'Digest unavailable.',
  tooLarge: `Choose a file of at most ${LARGEST_EVIDENCE} MB.`,
  evidenceFile: 'evidence file (hash locally)',
  evidenceNote: 'Only a reference and digest are sent. The evidence file stays on this device.',

  noAmount: 'The exact GBP source amount is unavailable.',
};

/**
 * The kind is used as it stands for the value of the host's attribute, so renaming a member also
 * changes the markup.
 */
export type PreparationKind = 'accounts' | 'ct';

/**
 * The Record demands a title for every kind: a kind added to the type without one here doesn't
 * compile.
 */
const PREPARATION_TITLES: Readonly<Record<PreparationKind, string>> = {
  accounts: 'UK statutory accounts preparation',
  ct: 'UK Corporation Tax working',
};

/**
 * A function and not a constant, because the kind decides the host's value, the title and the name
 * of the navigation. The return type makes `title` required, so callers can use it without a
 * check. `ct` gives `data-uk-preparation="ct"` and "UK Corporation Tax working sections".
 */
export function preparationWords(kind: PreparationKind): UKWords & { readonly title: string } {
  const title = PREPARATION_TITLES[kind];
  // Both kinds share the id prefix and the marks below; only the value on the host tells them
  // apart. Each call returns a new object, so two results for one kind are equal in content but
  // not identical.
  return {
    host: ['data-uk-preparation', kind],
    idPrefix: 'uk-prep-',
    statusMark: 'data-uk-preparation-status',
    sectionMark: 'data-preparation-tab',
    lockMark: 'data-prep-disabled',
    title,

    loading: 'Loading the current UK preparation context…',
    sections: `${title} sections`,
    disclaimer:
      'Private accountant review workings only. No auditor opinion, government connection, CT600, valid iXBRL or filing acceptance is created.',
    reopen: 'Reopen this workspace in the current business.',

    notice:
      'An original preparation intent is encrypted on this device and remains unconfirmed. Reconcile it before submitting another.',
    check: 'Check original preparation change',
    checking: 'Checking the original retained intent against the authenticated server…',
    found: (revision) =>
      `Original preparation change confirmed as revision ${revision}. No new financial intent was created.`,
    stillOpen: 'Original change not confirmed. Its encrypted intent is retained.',

    sending: 'Retaining the original intent and waiting for server confirmation…',
    notRead: 'Draft not sent. Your fields remain.',
    notSaved: 'The change was not saved. Your typed draft remains.',
    held: 'The change is not confirmed. Its encrypted original remains retained.',
    savedUnread,
    foundUnread: savedUnread,

    staleCode: 'UK_PREPARATION_STALE',
    compare: 'Compare latest retained revision',
    comparison: 'Latest retained working — compare before using',
    compared: (revision) => `Revision ${revision} selected after comparison. Your typed draft is retained.`,
    notCompared: 'Comparison unavailable. Your draft is retained.',

    stillHashing: 'Wait for the evidence digest to finish.',
    hashing: 'Hashing this file locally…',
    hashed: 'Digest ready. No evidence file was uploaded.',
    notHashed: 'Evidence digest unavailable.',
    tooLarge: `Choose an evidence file of at most ${LARGEST_EVIDENCE} MB.`,
    evidenceFile: 'evidence file (hash on this device)',
    evidenceNote: 'Only the reference and digest are retained. The file stays on this device.',

    noAmount: 'Exact GBP figures are unavailable.',
  };
}
