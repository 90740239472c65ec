/*
 * Draws two parts of the accounts form, the presentation with its maturity allocations and the
 * policy for the public copy, and returns a reader for each. A reader gives undefined while its
 * part has not been begun, so an untouched part differs from an incomplete one, and a begun
 * presentation without both choices fails. Reviews are shown only once a choice calls for them.
 * Maturity rows are drawn by one function for liabilities and assets alike, which differ only in
 * label, account type and saved key.
 */
import {
  COMPANY_TYPES,
  type MaturityRow,
  PRESENTATION_FORMATS,
  type Presentation,
  PUBLIC_COPY_POLICIES,
  type PublicCopy,
} from '../../shared/uk/accounts-data.ts';
import { severalChoice } from './accounts-choices.ts';
import { accountField, type EvidenceEditor, evidenceRows, penceField, proofField } from './accounts-evidence-parts.ts';
import { savedRows, savedTexts, showIf } from './accounts-fields.ts';
import { inWords } from './fields.ts';
import type { Fields } from './preparation-tools.ts';

/**
 * The empty value means that nothing has been chosen; isBegun relies on its being falsy.
 */
const FORMAT_CHOICES = [
  ['', 'Not looked at yet'],
  ['prescribed', 'Prescribed format'],
  ['adapted', 'Reviewed adapted format'],
] as const;

const COMPANY_CHOICES = [
  ['', 'Not looked at yet'],
  ['limited_by_shares', 'Limited by shares'],
  ['limited_by_guarantee', 'Limited by guarantee'],
] as const;

const POLICY_CHOICES = [
  ['', 'No public copy review recorded'],
  ['omit_profit_and_loss', 'Omit profit and loss; review public notes separately'],
] as const;

/**
 * The format of the accounts, and when liabilities and assets fall due. Reads as nothing while nobody has begun with it.
 * `isCompared`: the accounts show the year before too.
 */
export function presentation(
  editor: EvidenceEditor,
  parent: HTMLElement,
  saved: Fields,
  isCompared: boolean,
): () => Presentation | undefined {
  const { helpers, tools } = editor;
  const group = helpers.section(parent, 'Presentation and maturity evidence');
  const grid = helpers.grid(group);
  const format = helpers.select(grid, 'Presentation format', FORMAT_CHOICES, saved.format);
  const company = helpers.select(grid, 'Company type', COMPANY_CHOICES, saved.company_type);
  const proof = proofField(editor, group, 'Presentation review', saved);
  // One of the two choices is enough to begin, and so to show the review, but reading then demands
  // both.
  const isBegun = () => Boolean(format.value || company.value);
  const showProof = () => showIf(isBegun(), proof.el);
  for (const control of [format, company]) control.addEventListener('change', showProof);
  // Applies the saved choices, since drawing the selects fires no change event.
  showProof();

  // The key picks the saved rows, while the type limits which accounts a row may choose. Both
  // lists share the review editor and the same comparative setting.
  const maturities = (label: string, type: 'Liability' | 'Asset', key: 'liability_terms' | 'asset_terms') =>
    evidenceRows(editor, helpers.section(group, `${label} allocations`), label, savedRows(saved, key), (row, kept) =>
      maturity(editor, row, kept, { type, isCompared }),
    );
  const liabilities = maturities('liability maturity', 'Liability', 'liability_terms');
  const assets = maturities('asset maturity', 'Asset', 'asset_terms');
  group.append(
    tools.node(
      'p',
      'Maturity allocations and comparative figures require reviewed evidence. The server reconciles them to the ledger; no missing figures are assumed to be nil.',
    ),
  );

  return () => {
    // Allocations count as a beginning too. With both selects empty and one liability row, the
    // count is 1, so reading goes on to fail below instead of silently dropping that row.
    if (!isBegun() && liabilities.count + assets.count === 0) return undefined;
    const chosenFormat = PRESENTATION_FORMATS.find((one) => one === format.value);
    const chosenType = COMPANY_TYPES.find((one) => one === company.value);
    // Returning the failure also tells the compiler that both values are known from here on.
    if (!chosenFormat || !chosenType) return tools.fail('Choose a reviewed presentation format and company type.');
    return {
      format: chosenFormat,
      company_type: chosenType,
      liability_terms: liabilities.read(),
      asset_terms: assets.read(),
      ...proof.read(),
    };
  };
}

/**
 * Draws one allocation row and returns its reader. The amounts are read one by one; nothing here
 * compares their sum with the account.
 */
function maturity(
  editor: EvidenceEditor,
  row: HTMLElement,
  kept: Fields,
  { type, isCompared }: { readonly type: 'Liability' | 'Asset'; readonly isCompared: boolean },
): () => MaturityRow {
  const grid = editor.helpers.grid(row);
  const account = accountField(editor, grid, 'Maturity account', kept.account_id, { type });
  const pence = (name: string, key: string) => penceField(editor, grid, name, kept[key]);
  const within = pence('Due within one year', 'due_within_one_year_minor');
  const after = pence('Due after one year', 'due_after_one_year_minor');
  // A row saved with comparative figures keeps those fields even when the accounts no longer show
  // the year before, so saving again doesn't lose them. The test is for the key, so a saved null
  // counts as well.
  const isBefore =
    isCompared || 'comparative_within_one_year_minor' in kept || 'comparative_after_one_year_minor' in kept;
  const before = isBefore && {
    within: pence('Comparative due within one year', 'comparative_within_one_year_minor'),
    after: pence('Comparative due after one year', 'comparative_after_one_year_minor'),
  };
  const proof = proofField(editor, row, 'Maturity review', kept);
  // Without comparatives, before is false and its spread adds nothing: the keys are absent, not
  // null.
  return () => ({
    account_id: account(),
    due_within_one_year_minor: within(),
    due_after_one_year_minor: after(),
    ...(before && {
      comparative_within_one_year_minor: before.within(),
      comparative_after_one_year_minor: before.after(),
    }),
    ...proof.read(),
  });
}

/** What may be left out of the copy that the public sees. Reads as nothing without a policy. */
export function publicCopy(
  editor: EvidenceEditor,
  parent: HTMLElement,
  saved: Fields,
  /** The topics of the notes, as the catalogue has them. */
  topics: readonly string[],
): () => PublicCopy | undefined {
  const { helpers, tools } = editor;
  const group = helpers.section(parent, 'Public review copy');
  const policy = helpers.select(group, 'Public copy policy', POLICY_CHOICES, saved.policy);
  // Saved topics are handed over apart from the catalogue's, so a topic noted earlier is still
  // known if the catalogue has since dropped it.
  const noted = severalChoice(helpers, group, 'Reviewed public note topics', {
    choices: topics.map((topic) => [topic, inWords(topic)]),
    kept: savedTexts(saved, 'required_note_topics').map((topic) => [topic, inWords(topic)]),
  });
  const proof = proofField(editor, group, 'Public copy review', saved);
  group.append(
    tools.node(
      'p',
      'This creates a review policy only. Public exports require separate legal review and are not filing documents.',
    ),
  );
  // The topics and the review mean something only under a policy, so both stay hidden until one is
  // chosen.
  const show = () => showIf(policy.value !== '', noted.control, proof.el);
  policy.addEventListener('change', show);
  show();

  return () => {
    const chosen = PUBLIC_COPY_POLICIES.find((one) => one === policy.value);
    // Without a policy this stops at undefined, and neither the topics nor the review is read,
    // whatever they still hold.
    return chosen && { policy: chosen, required_note_topics: noted.read(), ...proof.read() };
  };
}
