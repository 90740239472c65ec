import { isRecord } from '../../../../packages/shared/record.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { pageMoney } from '../../../shared/money.ts';
import { type CONSOLIDATION_RESULTS, consolidationResultMatches } from '../../consolidation-result.ts';
import { pharmacyResultMatches } from '../../pharmacy-result.ts';
import { type RENTAL_RESULTS, rentalResultMatches } from '../../rental-result.ts';
import { recoveryOwner, type SubmissionRequest } from '../submission-intents.ts';
import { type UK_COMPANY_RESULTS, ukFoundationResultMatches } from '../uk-foundation-result.ts';
import { type UK_PREPARATION_RESULTS, ukPreparationResultMatches } from '../uk-preparation-result.ts';
import { type UK_VAT_RESULTS, ukVATResultMatches } from '../uk-vat-result.ts';
import { LEDGER_RESULTS } from './ledger.ts';
import { OPERATION_RESULTS } from './operations.ts';
import { judge, namesDocument } from './proof.ts';

type Sent = Pick<SubmissionRequest, 'path' | 'body'>;

const RESULTS = { ...LEDGER_RESULTS, ...OPERATION_RESULTS };

/** What the pages ask of the answer to each write. `server/http/route.ts` holds the routes to it. */
export type SubmissionResults = typeof RESULTS &
  typeof RENTAL_RESULTS &
  typeof CONSOLIDATION_RESULTS &
  typeof UK_COMPANY_RESULTS &
  typeof UK_PREPARATION_RESULTS &
  typeof UK_VAT_RESULTS;

/** Workspaces that bring their own judge, by the beginning of their paths. */
const WORKSPACES: readonly [path: string, matches: (sent: Sent, answer: unknown, user: () => string) => boolean][] = [
  ['/compliance/uk-vat/', ({ path, body }, answer, user) => ukVATResultMatches(path, body, answer, user())],
  [
    '/compliance/uk-accounts/',
    ({ path, body }, answer, user) => ukPreparationResultMatches(path, body, answer, user()),
  ],
  ['/compliance/uk-ct/', ({ path, body }, answer, user) => ukPreparationResultMatches(path, body, answer, user())],
  ['/compliance/uk-company', ({ body }, answer, user) => ukFoundationResultMatches(body, answer, user())],
  [
    '/pharmacy/',
    ({ path, body }, answer) => pharmacyResultMatches(path, body, answer, pageMoney().functionalCurrency()),
  ],
  ['/consolidation/', ({ path, body }, answer) => consolidationResultMatches(path, body, answer)],
  ['/rentals', ({ path, body }, answer) => rentalResultMatches(path, body, answer)],
  ['/contracts', ({ path, body }, answer) => rentalResultMatches(path, body, answer)],
];

/**
 * Gives the answer back when it proves that this very write was saved; a success status alone proves nothing. Fails
 * otherwise, and the write stays kept. Outside the page it needs the money object and the id of the person who sent it.
 */
export function confirmResult(
  answer: unknown,
  sent: Sent,
  user: () => string = () => recoveryOwner().user,
): Record<string, unknown> {
  if (!isRecord(answer) || Object.keys(answer).length === 0 || 'error' in answer) throw unconfirmed();
  const workspace = WORKSPACES.find(([path]) => sent.path.startsWith(path));
  const isProved = workspace
    ? workspace[1](sent, answer, user)
    : judge(RESULTS, { ...sent, answer, user }, namesDocument);
  if (!isProved) throw unconfirmed();
  return answer;
}

/** The failure of a write that may have been saved: its request is kept, and nothing is sent anew. */
export function unconfirmed(
  message = 'Submission outcome is unconfirmed; the request may already be saved. Keep the original intent and reconcile Pending submissions before retrying.',
): ApiError {
  return new ApiError(message, { code: 'SUBMISSION_UNCONFIRMED' });
}
