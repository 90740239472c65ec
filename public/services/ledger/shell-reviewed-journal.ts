import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError, settleFailure, wasNotSent } from '../../shared/api-error.ts';
import type { Transport } from '../../shared/http-client.ts';
import { isOnServer } from '../../shared/on-server.ts';
import { accountMeant } from '../../shared/own-codes.ts';
import { publish } from '../../shared/publish.ts';
import { codeOf } from '../../shared/reason-of.ts';
import type { AccountHead } from '../../shared/shell-records.ts';
import type { JournalBody, JournalSpec } from '../offline/post-to-engine.ts';

/** Posts the entry of one form once. True: it is saved. False: the form has gone. Fails with a sentence for the person. */
export type JournalPoster = (spec: JournalSpec) => Promise<boolean>;

/**
 * - `local-pending`, `local-confirmed`: the entry goes into the device book, and nowhere else any more.
 * - `uncertain`: the server may have posted it. Only the very same request may be sent again.
 * - `approval`: a manager decides.
 */
export type PostingState =
  | ('draft' | 'preparing' | 'submitting' | 'confirmed' | 'refused' | 'uncertain' | 'approval')
  | ('local-pending' | 'local-confirmed');

/** The request as the server gets it. */
export interface JournalPacket {
  readonly id: string;
  readonly currency: string;
  readonly entry_date?: string;
  readonly memo: string | null;
  readonly reference?: string;
  readonly lines: readonly {
    readonly account_id: string;
    readonly debit: string;
    readonly credit: string;
    readonly party_id: string | null;
    readonly memo: string | null;
  }[];
}

export interface JournalPosterNeeds {
  /** The draft still belongs to the business, the person and the screen with which it was opened. */
  owner(): boolean;
  fieldsStillCurrent(): boolean;
  online(): boolean;
  /** A road on which every write is reviewed and confirmed before it is sent. It must be the same one for a retry. */
  loadTransport(): Promise<Pick<Transport, 'get' | 'post'>>;
  /** Null when the entry isn't balanced and exact. */
  journalBody(spec: JournalSpec): JournalBody | null | undefined;
  acctOf(code: string): AccountHead | null;
  newUid(): string;
  currency(): string;
  /** Exact decimal text. Fails when the currency had other decimals on that day. */
  formatMinor(minor: number, currency: string, day: string | undefined): string;
  /** Takes the server's changes over. Nobody waits for it. */
  refresh(): Promise<unknown>;
  notify(message: string): void;
  /** Posts into the device book; true once that is stored. */
  postLocal?(spec: JournalSpec & { id: string }): Promise<boolean>;
  /** Whether an entry that wasn't confirmed as stored may stand in the device book all the same; otherwise it may be mended. */
  mayBeHere?(): Promise<boolean>;
  onState?(state: PostingState, packet: JournalPacket | undefined): void;
}

export interface ReviewedJournal {
  create(needs: JournalPosterNeeds): JournalPoster;
}

declare global {
  var DodevaVhellReviewedJournal: ReviewedJournal | undefined;
}

export const installReviewedJournal = () => publish('DodevaVhellReviewedJournal', { create: createJournalPoster });

export function createJournalPoster(needs: JournalPosterNeeds): JournalPoster {
  let state: PostingState = 'draft';
  let busy = false;
  let transport: Pick<Transport, 'get' | 'post'> | undefined;
  /** What was reviewed: the request, and the terms from which it was made. */
  let packet: JournalPacket | undefined;
  let reviewed: string | undefined;
  /** The entry in the device book. Its id is kept, so that a retry posts nothing new. */
  let local: { readonly id: string; readonly terms: string } | undefined;

  const isCurrent = () => needs.owner() && needs.fieldsStillCurrent();

  function enter(next: PostingState): void {
    state = next;
    try {
      needs.onState?.(next, packet);
    } catch {
      // A status that can't be drawn says nothing about the entry.
    }
  }

  return async function post(spec) {
    const terms = JSON.stringify(spec);
    refuseUntimely(spec, terms);
    const staysHere = local !== undefined || (!needs.online() && state !== 'confirmed');
    if (staysHere) refuseToStay(terms);
    if (staysHere && state === 'local-confirmed') return true;
    busy = true;
    try {
      return await (staysHere ? postHere(spec, terms) : postToServer(spec, terms));
    } finally {
      busy = false;
    }
  };

  function refuseUntimely({ entryDate }: JournalSpec, terms: string): void {
    if (!isCurrent()) throw new Error('Reopen this draft in the current business.');
    if (entryDate !== undefined && (!isCalendarDay(entryDate) || entryDate.startsWith('0000'))) {
      throw new Error('Enter a valid posting date before saving.');
    }
    if (busy) throw new Error('This is being saved. Wait a moment.');
    if (state === 'approval') {
      throw new Error('This entry is awaiting approval. Review its status before creating another request.');
    }
    if (terms === reviewed) return;
    if (state === 'uncertain') {
      throw new Error(
        'It isn’t known whether the first entry was saved. Look under Pending submissions before you change it.',
      );
    }
    if (state === 'confirmed') {
      throw new Error('This entry was already saved. Open a new draft for different terms.');
    }
  }

  function refuseToStay(terms: string): void {
    if (!needs.postLocal) {
      throw new Error('This needs a connection. What you entered is kept.');
    }
    // The server may have it, or is about to get it: a second copy here would be a second entry.
    if (packet || !['draft', 'local-pending', 'local-confirmed'].includes(state)) {
      throw new Error(
        'Reconnect to reconcile this instruction before changing its posting destination. Your draft is kept.',
      );
    }
    if (local && local.terms !== terms) {
      throw new Error(
        'Restore the original local submission before retrying. Check saved entries before opening another draft.',
      );
    }
  }

  async function postHere(spec: JournalSpec, terms: string): Promise<boolean> {
    local ??= { id: needs.newUid(), terms };
    enter('local-pending');
    let saved = false;
    try {
      saved = (await needs.postLocal?.({ ...spec, id: local.id })) === true;
    } finally {
      if (saved) enter('local-confirmed');
      else if ((await needs.mayBeHere?.().catch(() => true)) === false) {
        local = undefined;
        enter('draft');
      }
    }
    return saved && isCurrent();
  }

  async function postToServer(spec: JournalSpec, terms: string): Promise<boolean> {
    if (state === 'confirmed') return finish();
    const road = transport ?? (await needs.loadTransport());
    if (!isCurrent()) return false;
    transport = road;
    if (!packet) {
      enter('preparing');
      try {
        packet = await prepare(spec, road);
        reviewed = terms;
      } finally {
        if (!packet) enter('draft');
      }
      if (!packet) return false;
    }

    const wasUncertain = state === 'uncertain';
    enter('submitting');
    try {
      await road.post('/journal', packet);
    } catch (error) {
      settle(error, wasUncertain);
      throw error;
    }
    enter('confirmed');
    return isCurrent() && finish();
  }

  function finish(): boolean {
    // It is saved, whenever the lists hear of it.
    void needs.refresh().catch(() => {});
    needs.notify('Entry saved.');
    return true;
  }

  /** Undefined when the form has gone meanwhile. */
  async function prepare(spec: JournalSpec, road: Pick<Transport, 'get'>): Promise<JournalPacket | undefined> {
    const body = needs.journalBody(spec);
    if (!body) throw new Error('Review the amount and accounts before saving.');
    const known = body.lines.map(({ accountCode, account_id }) => {
      const head = needs.acctOf(accountCode);
      return isOnServer(head) && head.uid === (account_id ?? head.uid) ? { id: head.uid } : undefined;
    });
    const answer = known.includes(undefined) && (await road.get('/accounts'));
    if (!isCurrent()) return undefined;
    const accounts = Array.isArray(answer) ? answer.filter(isRecord) : [];
    const currency = needs.currency();
    const amount = (minor: number) => needs.formatMinor(minor, currency, body.entry_date);
    const lines = body.lines.map(({ accountCode, account_id, debit_minor, credit_minor, party_id, memo }, at) => {
      const account = known[at] ?? accountMeant(accounts, accountCode, needs.acctOf(accountCode), account_id);
      if (!account?.id) throw new Error('Choose an existing account in this business.');
      return {
        account_id: String(account.id),
        debit: amount(debit_minor),
        credit: amount(credit_minor),
        party_id: party_id ?? null,
        memo: memo ?? null,
      };
    });
    return { ...body, lines, id: needs.newUid(), currency };
  }

  function settle(error: unknown, wasUncertain: boolean): void {
    // An ended session says nothing of an earlier sending, unless that is settled, too.
    const isOpen = codeOf(error) === 'AUTH_REQUIRED' && !(error instanceof ApiError && error.settled);
    const end = isOpen ? 'held' : settleFailure(error, wasUncertain);
    const next = end === 'held' ? 'uncertain' : end;
    if (next === 'refused') {
      packet = undefined;
      reviewed = undefined;
      transport = undefined;
    }
    enter(next === 'refused' && wasNotSent(error) ? 'draft' : next);
  }
}
