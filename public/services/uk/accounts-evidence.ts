/*
 * Mounts the evidence sections of the accounts under one parent and reads them back as one record.
 * The sections share a single editor object that holds the helpers, source tools, accounts and
 * period. Reading runs the two checks first, then the sections' readers, and leaves out the
 * presentation or public copy when its reader gives nothing.
 */
import type {
  AccountsSchedules,
  CurrencyReview,
  DayRange,
  JournalSources,
  Presentation,
  PublicCopy,
} from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { currencyReviews } from './accounts-currency.ts';
import { presentation, publicCopy } from './accounts-presentation.ts';
import type { EvidenceTools } from './accounts-recognition.ts';
import { schedules } from './accounts-schedules.ts';
import { type SourceAccount, sourceTools } from './accounts-sources.ts';
import type { Fields } from './preparation-tools.ts';

interface EvidenceOptions {
  /** The last draft. */
  readonly saved: Fields;
  readonly context: { readonly accounts: readonly SourceAccount[] };
  readonly sources: Partial<JournalSources>;
  readonly period: Partial<DayRange>;
  readonly comparativePeriod?: DayRange | undefined;
  readonly helpers: EvidenceTools;
}

export interface AccountsEvidence {
  schedules: AccountsSchedules;
  foreign_currency_reviews: readonly CurrencyReview[];
  presentation?: Presentation;
  public_copy?: PublicCopy;
}

/**
 * The evidence from which the server presents the accounts. Whether it adds up and agrees with the ledger, the server tells.
 * `read` fails with a sentence that stands above the editor too.
 */
export function mountUKAccountsEvidence(
  parent: HTMLElement,
  { saved, context, sources, period, comparativePeriod, helpers }: EvidenceOptions,
): { read(): AccountsEvidence } {
  const { accounts } = context;
  const tools = sourceTools(parent, sources, helpers, accounts);
  // A period without a start gives way to the one that came with the sources, or to an empty range
  // if they have none.
  const editor = { helpers, tools, accounts, period: period.start ? period : (sources.period ?? {}) };
  const topics = helpers.getCatalogue().map(({ topic }) => topic);
  const presented = presentation(editor, parent, fieldsOf(saved.presentation), comparativePeriod !== undefined);
  const published = publicCopy(editor, parent, fieldsOf(saved.public_copy), topics);
  const scheduled = schedules(editor, parent, fieldsOf(saved.schedules));
  // Anything but a list counts as no metadata.
  const metadata = Array.isArray(sources.metadata) ? sources.metadata : undefined;
  const translated = currencyReviews(editor, parent, saved, metadata);

  return {
    read() {
      // Both checks go before the readers, so a failure there ends the reading before any section
      // is read.
      tools.check();
      translated.check();
      const evidence = { schedules: scheduled(), foreign_currency_reviews: translated.read() };
      const [shown, copied] = [presented(), published()];
      // Reached only when nothing has failed, so it clears the message of an earlier attempt.
      tools.notice.textContent = '';
      return { ...evidence, ...(shown && { presentation: shown }), ...(copied && { public_copy: copied }) };
    },
  };
}
