/*
 * Describes the two preparations as data, so that one workspace can serve both. The workspace
 * takes the entry of its kind and gets from it the paths, the periods on offer, the heading, the
 * editor, the view, the next step and the downloads. The functions of an entry are given the
 * context answer as it came, and read it through `fieldsOf` and `periodsIn`.
 */
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import { editAccounts } from './accounts-editor.ts';
import { drawAccountsWorking } from './accounts-working-view.ts';
import { editCT } from './ct-editor.ts';
import { drawCTWorking } from './ct-working-view.ts';
import { inWords } from './fields.ts';
import type { ExportCopy } from './preparation-export.ts';
import { accountsStep, type StepParts, taxStep } from './preparation-stages.ts';
import type { DeclaredPeriod, PreparationEditor, PreparationRecord, WorkingView } from './preparation-tools.ts';
import type { PreparationKind } from './workspace-words.ts';

/** What sets the two preparations apart. */
interface Kind {
  /**
   * Prefix, family and the encoded period id make the path of a case, such as
   * `/compliance/uk-ct/computations/` and the id. The context is read from the prefix and
   * `/context`.
   */
  readonly prefix: string;
  readonly family: string;
  readonly periodField: string;
  /** The periods that the company has declared for it, and the one to begin with. */
  offered(context: Fields): { readonly periods: readonly DeclaredPeriod[]; readonly first: unknown };
  /** Whose working it is. */
  about(context: Fields): string;
  edit(editor: PreparationEditor): unknown;
  readonly draw: WorkingView;
  step(record: PreparationRecord, parts: StepParts): void;
  readonly exports: readonly ExportCopy[];
}

const PRIVATE_COPIES: readonly ExportCopy[] = [
  { label: 'Download private JSON working', format: 'json', scope: 'members' },
  { label: 'Download printable HTML draft', format: 'html', scope: 'members' },
];

/**
 * `joined` and `periodsIn` are constants declared further down. Entries may use them only inside
 * functions, which run after the module has loaded.
 */
export const KINDS: Readonly<Record<PreparationKind, Kind>> = {
  accounts: {
    prefix: '/compliance/uk-accounts',
    family: 'packages',
    periodField: 'Declared accounts period',
    // Drops the periods of other kinds. The first one is the server's choice and isn't checked
    // against the periods that remain.
    offered({ reporting }) {
      const { periods, current_period_id: first } = fieldsOf(reporting);
      return { periods: periodsIn(periods).filter(({ kind }) => kind === 'accounts'), first };
    },
    about: ({ company, reporting }) => joined(fieldsOf(company).legal_name, inWords(fieldsOf(reporting).framework)),
    edit: editAccounts,
    draw: drawAccountsWorking,
    step: accountsStep,
    exports: [
      ...PRIVATE_COPIES,
      { label: 'Download public JSON review copy', format: 'json', scope: 'public' },
      { label: 'Download filleted HTML review copy', format: 'html', scope: 'filleted' },
    ],
  },
  ct: {
    prefix: '/compliance/uk-ct',
    family: 'computations',
    periodField: 'Declared Corporation Tax period',
    offered(context) {
      const periods = periodsIn(context.periods);
      return { periods, first: periods[0]?.id };
    },
    about({ company, registration }) {
      const { state, utr_masked: reference } = fieldsOf(registration);
      return joined(fieldsOf(company).legal_name, `CT registration ${inWords(state)}`, reference);
    },
    edit: editCT,
    draw: drawCTWorking,
    step: taxStep,
    exports: PRIVATE_COPIES,
  },
};

/** The company may have no name yet. */
const joined = (...facts: readonly unknown[]) => facts.filter(Boolean).join(' · ');

/**
 * Whatever isn't a list counts as no periods. The kind stays as it came, for the strict comparison
 * above.
 */
const periodsIn = (value: unknown) =>
  (isList(value) ? value.map(fieldsOf) : []).map(({ id, kind, label, start, end }) => ({
    id: String(id),
    label: String(label),
    start: String(start),
    end: String(end),
    kind,
  }));
