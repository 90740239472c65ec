/*
 * Works out the accounts of a period from a draft, the ledger and the company's declaration.
 * prepareAccounts reads the draft, sorts the books by it and hands both to the checks, whose
 * sentences become blockers of two stages, one for figures and one for notes. It also returns
 * digests of what the work rests on, and the content to show. Blockers don't end the work:
 * statements are still made, with null for a figure that isn't known.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { AccountsDraft } from '../../../public/shared/uk/accounts-data.ts';
import { readBody } from '../../http/read.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { type AccountSums, earnedSoFar, resultOf } from '../statements/account-sums.ts';
import type { BooksOfPeriod } from '../statements/financial-statements.ts';
import { ledgerSource, type PeriodLedger } from './accounts-books.ts';
import type { Caption } from './accounts-captions.ts';
import { type Catalogue, catalogueOf, type Framework, tellCatalogue } from './accounts-catalogue.ts';
import { controlsOn, inventoryOn } from './accounts-controls.ts';
import { checkDisclosures, notesOf } from './accounts-disclosures.ts';
import { accountsDraft } from './accounts-draft.ts';
import { declarationGaps, eligibilityGaps, isMicro, openedLate, presentationGaps } from './accounts-gaps.ts';
import { checkRecognition } from './accounts-recognition.ts';
import { checkSchedules } from './accounts-schedules.ts';
import { type SortedBooks, sortBooks } from './accounts-sorted.ts';
import { statementsOf } from './accounts-statements.ts';
import type { DeclaredCompany } from './company-profile.ts';
import { sha256Of } from './digest.ts';
import type { Blocker, Config, DeclaredPeriod, Source, Working } from './preparation-kind.ts';

/** The accounts that the reviewed evidence gives, with all that is missing or doesn't agree. */
export function prepareAccounts(
  call: ReadCall,
  company: DeclaredCompany,
  periods: { readonly period: DeclaredPeriod; readonly declared: readonly DeclaredPeriod[] },
  config: Config,
): Working {
  const { period, declared } = periods;
  const draft = readBody(accountsDraft, config);
  const catalogue = catalogueOf(draft.framework, period.start, draft.early_adoption);
  // Undefined if the draft names no comparative period, or one that isn't among the declared ones.
  // The ledger source of the earlier period is then left out below.
  const earlier = declared.find(({ id }) => id === draft.comparative_period_id);
  const books = sortBooks(call, draft, period, earlier);
  const inventory = inventoryOn(call, period.end);
  const checks = controlsOn(call, period.end, books.current.accounts, inventory);
  // Lets checkRecognition ask for the closing balance under a caption. It adds up the accounts
  // that the draft's sorting puts there, with the signs the ledger gives them.
  const held = (caption: Caption) => sum(books.heldUnder([caption]).map(({ id }) => books.ledger.closing(id)));
  const recognition = checkRecognition({ ...books, held }, catalogue.gaps, draft.recognition_reviews);

  // Each sentence is a reason why the figures aren't reconciled yet. A control counts only if
  // balanced is exactly false, so a check that leaves it null or undefined adds no sentence.
  const figures = [
    ...declarationGaps(call, company, draft, period, earlier),
    ...openedLate(call, period, earlier, books),
    ...checks.filter(({ balanced }) => balanced === false).map(({ name }) => `${name} does not agree`),
    ...books.amounts.found,
    ...(books.earlierAmounts?.found ?? []),
    ...draft.foreign_currency_reviews.map(
      ({ journal_id }) => `currency review of ${books.ledger.nameOf(journal_id)} which is kept in GBP`,
    ),
    ...checkSchedules({ ...books, earned: earnedIn(books.current) }, draft.schedules),
    ...recognition.found,
  ];
  // Kept apart from the figures because these sentences block a different stage.
  const notes = [...noteGaps(catalogue, draft, books), ...eligibilityGaps(company), ...presentationGaps(draft, books)];
  // The last ledger source gets no start, only an end on the day before the earliest period used:
  // a start of 2024-04-01 gives 2024-03-31. The sources carry digests, so a change in what the
  // accounts rest on shows when digests are compared.
  return {
    legal_name: company.profile.company?.legal_name ?? '',
    sources: [
      ledgerSource(call, period),
      ...(earlier ? [ledgerSource(call, earlier)] : []),
      ledgerSource(call, { end: shift((earlier ?? period).start, { days: -1 }) }),
      source('The chart of accounts', chartOf(books)),
      source('The stock of the accounts date', [inventory.ledger_cost_value, inventory.movement_cost_value]),
      source('The declaration of the company', declarationOf(company, period, earlier)),
      source('The catalogue of notes', tellCatalogue(draft.framework, period.start, draft.early_adoption)),
    ],
    blockers: [...blockersOf('figures_reconciled', figures), ...blockersOf('disclosures_reviewed', notes)],
    shown: {
      controls: { checks },
      inventory_history: inventory,
      figures: {
        current: tellBooks(books.current),
        ...(books.comparative && { comparative: tellBooks(books.comparative) }),
      },
      disclosures: draft.disclosures.map(({ topic, state, reason }) => ({ topic, state, reason })),
      ...present(draft, books),
      schedules: draft.schedules,
      recognition_evidence: { verified: recognition.verified },
      names: namesIn([draft.schedules, recognition.verified], books.ledger),
    },
  };
}

/** What people call the accounts and journals that the evidence holds by their ids. */
function namesIn(evidence: unknown, ledger: PeriodLedger): Readonly<Record<string, string>> {
  // Searches the evidence as JSON text, so ids are found at any depth and under any field. The
  // quotes on both sides must be there, which passes over an id inside a longer text. Without a
  // match, new Set(null) is simply empty.
  const ids = new Set(JSON.stringify(evidence).match(/(?<=")[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}(?=")/gi));
  return Object.fromEntries(
    [...ids].flatMap((id) => {
      // An id is tried as an account first, then as a journal, which counts only if it has lines.
      // Ids of anything else get no name.
      const account = ledger.account(id);
      if (account) return [[id, `${account.code} ${account.name}`]];
      return ledger.linesOf(id).length > 0 ? [[id, ledger.nameOf(id)]] : [];
    }),
  );
}

const source = (name: string, content: unknown): Source => ({ name, sha256: sha256Of(content) });

/**
 * The same sentence may come from several checks, and the Set keeps it once per stage. "Stock does
 * not agree" becomes the code "Stock_does_not_agree".
 */
const blockersOf = (stage: string, sentences: readonly string[]): Blocker[] =>
  [...new Set(sentences)].map((sentence) => ({ code: sentence.replaceAll(' ', '_'), stage }));

/** The part of the chart that these accounts rest on: a new account or period of next year leaves them as they are. */
const chartOf = ({ current }: SortedBooks) => current.accounts.map(({ account, type }) => [account, type]);

/**
 * What goes into the digest of the declaration. The registrations aren't in it, so a new VAT
 * number leaves that digest unchanged.
 */
const declarationOf = (
  { profile: { company, reporting } }: DeclaredCompany,
  ...periods: readonly (DeclaredPeriod | undefined)[]
) => [company, periods, reporting.framework, reporting.eligibility, reporting.uncertainties];

/**
 * Splits the earnings at the start of the period: with 900 earned so far and 250 of it in the
 * period, before is 650. The account id is undefined if the books have no retained earnings
 * account.
 */
function earnedIn({ accounts }: BooksOfPeriod) {
  const inPeriod = resultOf(accounts);
  const retained = accounts.find(({ account }) => account.code === AccountCode.RetainedEarnings);
  return { account: retained?.account.id, before: earnedSoFar(accounts) - inPeriod, inPeriod };
}

/**
 * Joins the gaps in the disclosures with the accounts that no schedule covers. A topic counts as
 * having something to tell if an account is held under one of its captions.
 */
function noteGaps(catalogue: Catalogue, draft: AccountsDraft, { heldUnder }: SortedBooks): string[] {
  const scheduled = draft.schedules.fixed_assets.flatMap(({ cost_account_ids, depreciation_account_ids }) => [
    ...cost_account_ids,
    ...depreciation_account_ids,
  ]);
  // An account that two topics are about appears twice here; blockersOf later drops the repeated
  // sentence.
  const unscheduled = catalogue.topics
    .flatMap(({ about = [] }) => heldUnder(about))
    .filter(({ id }) => !scheduled.includes(id));
  return [
    ...checkDisclosures(catalogue, draft, ({ about = [] }) => heldUnder(about).length > 0),
    ...unscheduled.map(({ code, name }) => `account ${code} ${name} is in no fixed assets schedule`),
  ];
}

/** Equity begins with what the business brought into its book, also where it did so in the period. */
function tellBooks({ from, to, accounts, statements, openedOn }: BooksOfPeriod) {
  // The sum over these accounts is negated below, so that an increase of equity counts above zero
  // like the result and the closing amount.
  const ofEquity = ({ type }: AccountSums) => type === 'Equity';
  // Of a year before the business moved here only the result is known: it was taken out of the equity that came in.
  const direct = openedOn ? 0n : -sum(accounts.filter(ofEquity).map(({ period }) => period));
  // Worked back from the closing amount, so that opening, result and direct movement always add up
  // to it: 1000 closing, 300 result and 100 direct leave 600. Both values replace those of
  // statements, which is why they come after the spread below.
  const opening = BigInt(statements.equity_changes.closing_minor) - resultOf(accounts) - direct;
  return {
    from,
    to,
    ...statements,
    equity_changes: {
      ...statements.equity_changes,
      opening_minor: String(opening),
      direct_movement_minor: String(direct),
    },
  };
}

/** The statements, once their format is reviewed, in each copy that may be handed on. */
function present(draft: AccountsDraft, { amounts, earlierAmounts }: SortedBooks) {
  const { presentation, framework, public_copy, disclosures } = draft;
  // The empty object adds no presentation to what is shown. The adapted tables are for Section 1A,
  // so a micro-entity draft that asks for them gets no statements.
  if (!presentation || (isMicro(draft) && presentation.format === 'adapted')) return {};
  const statements = statementsOf(framework as Framework, presentation, amounts, earlierAmounts);
  const notes = notesOf(disclosures);
  const members = { statements, notes };
  // Without public_copy just the copy for members exists.
  if (!public_copy) return { presentation: { members } };
  // The public is shown neither the result of the year nor notes that weren't reviewed for it.
  const copy = {
    statements: { 'balance sheet': statements['balance sheet'] },
    notes: notes.filter(({ topic }) => public_copy.required_note_topics.includes(topic)),
  };
  // The public and the filleted copy are one and the same object, so a change made to one would
  // show in the other.
  return { presentation: { members, public: copy, filleted: copy } };
}
