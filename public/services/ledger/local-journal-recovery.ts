import { isRecord } from '../../../packages/shared/record.ts';
import { say } from '../../core/phrases.ts';
import { publish } from '../../shared/publish.ts';
import { isDocumentId } from '../document-identity.ts';
import type { CommandDrafts, CommandStateId } from '../recovery/command-drafts.ts';

const DRAFTS = { journal: 'local-journal-intent', payment: 'local-payment-intent' } as const satisfies Record<
  string,
  CommandStateId
>;

export type LocalEntryKind = keyof typeof DRAFTS;

/** A journal entry or a payment as it is posted into the device book. Only the id is read here. */
export interface LocalEntry {
  readonly id: string;
  readonly [field: string]: unknown;
}

/** An entry that may be posted already, but isn't known to be stored. */
export interface LocalJournalIntent {
  readonly currency: string;
  readonly spec: LocalEntry;
}

interface PostResult {
  readonly ok: boolean;
  readonly reason?: string | undefined;
  readonly sentence?: string | undefined;
}

export interface SubmitOptions {
  kind?: LocalEntryKind;
  /** True while the business, the person, the screen and the device book are those with which the work began. */
  current(): boolean;
  /** Posts into the device book. Posting the same id again must post nothing new. */
  post(spec: LocalEntry): PostResult | Promise<PostResult>;
  /** True once the device book is stored. */
  flush(): Promise<boolean>;
  currency: string;
}

export interface DiscardOptions {
  kind?: LocalEntryKind;
  current(): boolean;
  /** Whether the device book holds the entry. */
  exists(id: string): boolean | Promise<boolean>;
}

export interface SettleOptions extends DiscardOptions, Pick<SubmitOptions, 'flush'> {}

/**
 * Posts an entry without the server so that it can be neither lost nor doubled: it is kept aside from before its posting
 * until the book that holds it is stored. One entry of each kind can wait.
 */
export interface LocalJournalRecovery {
  pendingLocalJournal(kind?: LocalEntryKind): Promise<LocalJournalIntent | undefined>;
  /** Posts the entry, or the one that waits when it has the same terms, whatever id it now comes with. */
  submitLocalJournal(spec: LocalEntry, options: SubmitOptions): Promise<true>;
  /** Gives up an entry that never got into the book. */
  discardUnpostedLocalJournal(options: DiscardOptions): Promise<void>;
  /** Forgets an entry that the book holds, once that is stored. Gives the one that waits for its person's decision. */
  settleLocalJournal(options: SettleOptions): Promise<LocalJournalIntent | undefined>;
}

declare global {
  var ZarlenLocalJournalRecovery: LocalJournalRecovery | undefined;
}

export function createLocalJournalRecovery(drafts: CommandDrafts): LocalJournalRecovery {
  let busy = false;

  async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    if (busy) throw new Error('A local financial submission is already in progress.');
    busy = true;
    try {
      return await work();
    } finally {
      busy = false;
    }
  }

  async function pendingLocalJournal(kind: LocalEntryKind = 'journal'): Promise<LocalJournalIntent | undefined> {
    const intent = await drafts.loadCommandState(draftOf(kind));
    if (intent === undefined || isIntent(intent)) return intent;
    throw new Error('The saved local intent is invalid. Nothing was reposted.');
  }

  async function submit(given: LocalEntry, { kind = 'journal', current, post, flush, currency }: SubmitOptions) {
    const verify = (message: string) => {
      if (!current()) throw new Error(message);
    };
    verify('Reopen this review in the current business.');
    const stored = await pendingLocalJournal(kind);
    verify('The business changed before local posting.');
    if (stored && (stored.currency !== currency || termsOf(stored.spec) !== termsOf(given))) {
      throw new Error(
        'An earlier local entry needs reconciliation. Review the original pending entry below before creating another.',
      );
    }
    const spec = stored?.spec ?? (JSON.parse(JSON.stringify(given)) as LocalEntry);
    if (!stored) {
      await drafts.saveCommandState(draftOf(kind), { currency, spec } satisfies LocalJournalIntent, spec.id);
      verify('The business changed before local posting.');
    }

    const { ok, reason, sentence = reason } = await post(spec);
    if (!ok) {
      // Refused at its first posting, it is in no book, and must not stand in the way of the next.
      if (!stored) await drafts.discardCommandState(draftOf(kind), spec.id);
      throw new Error(say(['Entry was not posted: {reason}', { reason: say(sentence || 'local validation failed') }]));
    }
    verify('The business changed after local posting. Reconcile the original entry before retrying.');
    if ((await flush().catch(() => false)) !== true) {
      throw new Error(
        'Local posting is awaiting durable storage. Retry the original pending entry; do not create another.',
      );
    }
    verify('The business changed while saving; reconcile the original entry before retrying.');
    await drafts.discardCommandState(draftOf(kind), spec.id);
    return true as const;
  }

  return {
    pendingLocalJournal,
    async submitLocalJournal(spec, options) {
      draftOf(options.kind);
      if (!isDocumentId(spec.id)) throw new Error('A stable local submission identity is required.');
      return alone(() => submit(spec, options));
    },
    async discardUnpostedLocalJournal({ kind = 'journal', current, exists }) {
      const draft = draftOf(kind);
      await alone(async () => {
        const intent = await pendingLocalJournal(kind);
        if (!current()) throw new Error('The business changed.');
        if (!intent) return;
        if (await exists(intent.spec.id)) {
          throw new Error(
            'This entry has local accounting effects. Retry its durable save; posted history cannot be discarded.',
          );
        }
        await drafts.discardCommandState(draft, intent.spec.id);
      });
    },
    async settleLocalJournal({ kind = 'journal', current, exists, flush }) {
      // Whoever is saving now settles it.
      if (busy) return undefined;
      const intent = await pendingLocalJournal(kind);
      if (!intent || busy || !current()) return undefined;
      if (!(await exists(intent.spec.id)) || (await flush().catch(() => false)) !== true) return intent;
      if (current()) await drafts.discardCommandState(draftOf(kind), intent.spec.id);
      return undefined;
    },
  };
}

export function installLocalJournalRecovery(): LocalJournalRecovery {
  const drafts = globalThis.ZarlenCommandDrafts;
  if (!drafts) throw new Error('The store of unfinished work is missing');
  return publish('ZarlenLocalJournalRecovery', createLocalJournalRecovery(drafts));
}

function draftOf(kind: LocalEntryKind = 'journal') {
  if (!Object.hasOwn(DRAFTS, kind)) throw new Error('Unsupported local recovery operation');
  return DRAFTS[kind];
}

function isIntent(value: unknown): value is LocalJournalIntent {
  return isRecord(value) && typeof value.currency === 'string' && isRecord(value.spec) && isDocumentId(value.spec.id);
}

/** What was entered, without the id: a retry may come with a new one. */
const termsOf = ({ id: _, ...terms }: LocalEntry) => JSON.stringify(terms);
