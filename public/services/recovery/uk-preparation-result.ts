import { fieldsOf } from '../answers/answer-reading.ts';
import {
  all,
  type Check,
  digest,
  forData,
  is,
  judge,
  next,
  pathId,
  type ResultRules,
  sender,
  sent,
  sentId,
  sentOr,
  sentTrimmed,
  shows,
  text,
} from './submission-results/proof.ts';
import { contains, type SubsetRule } from './submission-results/subset.ts';
import { submissionRoute } from './submission-routes.ts';

const TO_THE_LETTER: SubsetRule = { same: (saved, sent) => saved === sent };

/** Who reviewed the step, and on what evidence. */
const PROOF = { reviewer: sentTrimmed, source_reference: sentTrimmed, evidence_sha256: all(text, sent()) };

/** A record of the case, saved by this person, that claims no filing, no submission and no verification. */
const caseRecord = (kind: 'accounts' | 'ct', stage: Check, entry: Check, payload: Check) =>
  shows({
    id: sentId(),
    created_by: sender,
    revision: next('expected_revision'),
    filing_ready: is(false),
    external_submission_performed: is(false),
    independently_verified: is(false),
    kind: is(kind),
    case_id: pathId(),
    stage: forData(stage),
    source_entry_id: entry,
    payload: forData(payload),
  });

const draft = shows({
  config: (config, { body }) => contains(config, body, TO_THE_LETTER),
  source_digest: digest,
});

const lastReview = (fields: Readonly<Record<string, Check>>): Check => {
  const review = shows(fields);
  return (reviews, ...asked) => Array.isArray(reviews) && review(reviews.at(-1), ...asked);
};

/** What the last steps of the accounts must show beside their review. */
const STAGES = new Map<unknown, Check>([
  [
    'directors_approved_for_issue',
    all(
      (_, { body }) => body.actual_director_signoff === true,
      shows({
        review_history: lastReview({
          actual_director_signoff_recorded: is(true),
          director_name: sentTrimmed,
          signed_on: sent(),
        }),
      }),
    ),
  ],
  [
    'exported',
    shows({
      export: shows({ format: sent('export_format'), scope: sentOr('members', 'export_scope'), sha256: digest }),
    }),
  ],
]);

const transition = all(
  shows({ package_digest: sent(), review_history: lastReview({ ...PROOF, actor_id: sender, stage: sent() }) }),
  (payload, submitted, name) => STAGES.get(submitted.body.stage)?.(payload, submitted, name) ?? true,
);

/** Tax that was provided for or paid: its journal entry has the id of the request. */
const posted = (kind: string, terms: Readonly<Record<string, Check>>) =>
  shows({
    working_digest: sent(),
    approval: shows({ actor_id: sender }),
    posting: shows({ ...PROOF, kind: is(kind), posting_date: sent(), ...terms }),
    after_source_digest: digest,
  });

const reviewed = shows({ working_digest: sent(), review: shows({ ...PROOF, actor_id: sender }) });
const provided = posted('provision', { approved_liability_minor: sent(), rounding_policy: sent() });
const settled = posted('settlement', { amount_minor: sent(), cash_account_id: sentId() });

export const UK_PREPARATION_RESULTS = {
  '/compliance/uk-accounts/packages/{uuid}': caseRecord('accounts', is('draft'), is(null), draft),
  '/compliance/uk-accounts/packages/{uuid}/transitions': caseRecord('accounts', sent(), is(null), transition),
  '/compliance/uk-ct/computations/{uuid}': caseRecord('ct', is('draft'), is(null), draft),
  '/compliance/uk-ct/computations/{uuid}/review': caseRecord('ct', is('reviewed'), is(null), reviewed),
  '/compliance/uk-ct/computations/{uuid}/post-provision': caseRecord('ct', is('provided'), sentId('id'), provided),
  '/compliance/uk-ct/computations/{uuid}/settlements': caseRecord('ct', is('settled'), sentId('id'), settled),
} satisfies ResultRules;

/** True for the writes of UK accounts and Corporation Tax; the id in the path is the declared period's. */
export function ukPreparationWritePath(path: string): boolean {
  const found = submissionRoute(path);
  return found !== undefined && found.route.path in UK_PREPARATION_RESULTS;
}

/** True when the answer proves that this very step of the case was saved by this person. */
export function ukPreparationResultMatches(path: string, body: unknown, result: unknown, actor: string): boolean {
  if (fieldsOf(body).data === undefined) return false;
  return judge(UK_PREPARATION_RESULTS, { path, body, answer: result, user: () => actor });
}
