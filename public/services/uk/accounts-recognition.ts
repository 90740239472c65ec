import type {
  CaptionMapping,
  JournalEffect,
  JournalSources,
  RecognitionEvidence,
} from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { deferredTax } from './accounts-deferred-tax.ts';
import { savedText, savedTexts, showIf } from './accounts-fields.ts';
import { type SourceAccount, sourceTools } from './accounts-sources.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

/** What the editors of evidence ask the form around them. */
export interface EvidenceTools extends PreparationTools {
  /** The captions as they are chosen now; an account without one has none. */
  getMappings(): readonly Pick<CaptionMapping, 'account_id' | 'caption'>[];
  /** The topics that the dated catalogue asks to be disclosed. */
  getCatalogue(): readonly { readonly topic: string }[];
}

/** A topic of recognition or measurement that the catalogue finds open. */
export interface RecognitionGap {
  readonly topic: string;
  readonly standard_paragraph: string;
  readonly supported_measurements: readonly string[];
}

/** What all topics are assessed with. */
export interface RecognitionBooks {
  readonly sources: Partial<JournalSources>;
  /** To name the accounts of its lines. */
  readonly accounts?: readonly SourceAccount[];
  readonly helpers: EvidenceTools;
}

interface RecognitionOptions extends RecognitionBooks {
  readonly gap: RecognitionGap;
  /** The review of this topic in the last draft. */
  readonly saved?: Fields | undefined;
}

/**
 * Binds an adjustment to the posted journals that made it, and shows what they did as soon as it can be read. It changes no
 * money. `read` fails with a sentence that stands above the editor too.
 */
export function mountUKRecognitionEvidence(
  parent: HTMLElement,
  { gap, saved = {}, sources, accounts, helpers }: RecognitionOptions,
): { read(): RecognitionEvidence } {
  const tools = sourceTools(parent, sources, helpers, accounts);
  const group = helpers.section(parent, 'Original adjustment evidence');
  const { supported_measurements: supported } = gap;
  const savedKind = savedText(saved, 'measurement_kind');
  const kind = helpers.select(
    group,
    'Measurement kind',
    [['', 'Choose a supported measurement'], ...supported.map((key) => [key, tools.human(key)] as const)],
    savedKind,
    true,
  );

  const savedIds = savedTexts(saved, 'journal_ids');
  const journals = tools.journalSelect(group, 'Original adjustment journals', savedIds);
  const preview = tools.node('div');
  group.append(
    tools.node(
      'p',
      'Select every original adjustment journal. All nonzero lines and their current reviewed captions are retained.',
    ),
    preview,
  );
  const tax = deferredTax({ helpers, tools }, group, fieldsOf(saved.deferred_tax));

  function effects(journalIds: readonly string[]): JournalEffect[] {
    const captions = new Map(helpers.getMappings().map(({ account_id, caption }) => [account_id, caption]));
    return journalIds.flatMap((journal_id) =>
      tools.original(journal_id, true).lines.flatMap((line) => {
        const debit_minus_credit_minor = tools.exact(line);
        if (debit_minus_credit_minor === '0') return [];
        const { id: line_id, account_id } = line;
        const caption =
          captions.get(account_id) ||
          tools.fail(
            `Review the current caption for original account ${tools.labelAccount(account_id)} before saving adjustment evidence.`,
          );
        return { journal_id, line_id, account_id, caption, debit_minus_credit_minor };
      }),
    );
  }

  function read(): RecognitionEvidence {
    tools.check();
    const measurement_kind = kind.value;
    if (!supported.includes(measurement_kind)) tools.fail('Choose a supported measurement kind.');
    const journal_ids = journals.read();
    const found = effects(journal_ids);
    if (found.length === 0) tools.fail('Choose original journals with nonzero accounting effects.');
    const evidence = { measurement_kind, journal_ids, effects: found };
    return measurement_kind === 'deferred_tax' ? { ...evidence, deferred_tax: tax.read() } : evidence;
  }

  function refresh(): void {
    preview.replaceChildren();
    let evidence: RecognitionEvidence;
    try {
      evidence = read();
    } catch {
      // The notice holds the reason.
      return;
    }
    tools.notice.textContent = '';
    const rows = evidence.effects.map(
      ({ journal_id, line_id, caption, debit_minus_credit_minor: effect }) =>
        [`${journal_id} · ${line_id} · ${tools.human(caption)}`, `${effect} GBP pence`] as const,
    );
    helpers.table(preview, 'Selected original adjustment effects', rows);
  }

  const showTax = () => showIf(kind.value === 'deferred_tax', tax.el);
  showTax();
  kind.addEventListener('change', showTax);
  group.addEventListener('change', refresh);
  if (savedIds.length > 0) refresh();
  if (tools.entries && savedKind && !supported.includes(savedKind)) {
    tools.notice.textContent = 'The saved measurement is unavailable in this dated catalogue. Review it before saving.';
  }
  return { read };
}
