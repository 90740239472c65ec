import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, type ReplayCounts, send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { turns } from '../../shared/turns.ts';
import { sameJson } from '../answers/answer-reading.ts';
import { askWhilePending } from '../api/pending-first.ts';
import { getFromServer } from '../api.ts';
import type {
  OfflineChange,
  OfflineCommand,
  OfflineCommandCounts,
  OfflineCommands,
  OfflineResult,
} from '../offline-commands.ts';
import { forgetSubmission, isSameRequest } from '../recovery/forget-submission.ts';
import { giveUpSubmission } from '../submission-recovery.ts';
import { idInPath, type OfflineRoute, offlineRoute } from './offline-commands-routes.ts';
import { sendCommand } from './offline-commands-send.ts';
import { createOfflineRecords, keeping, recordsOwner } from './offline-records.ts';
import { sendByItself } from './send-by-itself.ts';

const MAX_LABEL = 200;

const POSTED = 'This is in the books already. Do not enter it again.';
const UNKNOWN = 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.';
const BEING_SENT = 'This was sent to the server meanwhile, and may be posted. Look at it again before you discard it.';

export function createOfflineCommands(platform: Platform): OfflineCommands {
  const { clock, locks, network, page, random } = platform;
  const records = createOfflineRecords<OfflineCommand>(platform, {
    database: 'zarlen-offline-commands',
    store: 'commands',
    seal: 'offline-command',
  });

  /** Save pressed twice keeps one change: the second looks when the first is stored. */
  const inTurn = turns();

  async function list(): Promise<OfflineCommand[]> {
    const owner = recordsOwner();
    const own = await records.list(`${owner}|`).catch(() => []);
    return own.sort((a, b) => a.seq - b.seq || (a.created_at < b.created_at ? -1 : 1));
  }

  async function save(command: OfflineCommand): Promise<OfflineCommand> {
    if (keeping() === 'none' || command.owner !== recordsOwner()) {
      throw new CodedError('BOOK_LOCKED', 'Unlock this business on this device to keep changes made offline.');
    }
    await records.put(recordKey(command), command, {});
    send(page, 'zarlen:offline-commands');
    return command;
  }

  /** The change as it is now; what the caller holds may be older. */
  const current = async (command: OfflineCommand) =>
    (await records.get(recordKey(command)).catch(() => undefined))?.payload;

  /** What the form changes afterwards, and who signs in meanwhile, doesn't concern the change. */
  async function keep(change: OfflineChange): Promise<OfflineCommand> {
    const terms = termsOf(change);
    const { method, path, key, body } = terms;
    const made = {
      ...terms,
      owner: recordsOwner() ?? '',
      local_id: random.uuid(),
      created_at: clock.iso(),
      state: 'queued',
      error: null,
      result: null,
      attempts: 0,
      sent: change.sent === true,
      failures: 0,
    } as const;
    return inTurn(async () => {
      const own = await list();
      const isSame = (one: OfflineCommand) =>
        one.method === method &&
        one.path === path &&
        ([one.key, ...(one.previous_keys ?? [])].includes(key) || (body.id !== undefined && one.body.id === body.id));
      // A clock that was set back doesn't change the order.
      const seq = Math.max(clock.now(), (own.at(-1)?.seq ?? 0) + 1);
      const kept = own.find(isSame);
      if (!kept && !made.sent && method === 'POST') await askWhilePending(page, made, own);
      if (!kept) return save({ ...made, seq });
      const isSameAgain = sameJson(kept.body, made.body);
      if (isSameAgain && !kept.error) return kept;
      // Corrected, while another tab may have had it posted as it was.
      if (!isSameAgain && kept.sent && !kept.error) throw new Error(kept.state === 'done' ? POSTED : UNKNOWN);
      return save(queuedAgain({ ...kept, ...terms, key: kept.key }));
    });
  }

  async function sendAll(): Promise<ReplayCounts> {
    const counts = { done: 0, review: 0, waiting: 0 };
    const owner = businessOwner();
    // Another tab may be at the same changes.
    const release = await locks?.wait('zarlen-offline-commands');
    try {
      for (const listed of await list()) {
        const command = await current(listed);
        if (!owner.holds()) break;
        if (!command || command.state === 'done') continue;
        const state = command.state === 'queued' ? await sendOne(command, owner.holds) : 'review';
        if (state === 'done') counts.done += 1;
        else if (state === 'queued') counts.waiting += 1;
        else counts.review += 1;
        if (state === 'queued') break;
      }
    } finally {
      release?.();
    }
    send(page, 'zarlen:offline-commands-replayed', counts);
    return counts;
  }

  async function sendOne(command: OfflineCommand, isCurrent: () => boolean): Promise<OfflineCommand['state']> {
    if (!network.online()) return 'queued';
    // The page may go before the answer comes. A device that can't store this still sends: the key stays the same.
    if (!command.sent) await save({ ...command, sent: true }).catch(() => {});
    if (!isCurrent() || keeping() === 'none') return 'queued';
    const outcome = await sendCommand(command, clock.iso);
    if (!isCurrent()) return 'queued';
    // Discarded meanwhile: then only that it was posted after all is worth telling.
    if (outcome.result) await followed(command, outcome.result);
    // What went out from a form and got no answer lies under Pending submissions, too.
    if (outcome.result || (outcome.error && !outcome.sent)) await forgetSubmission(page, command);
    const isKept = outcome.state === 'done' || (await current(command));
    if (isKept) await save({ ...command, ...outcome }).catch(() => {});
    return outcome.state;
  }

  /** Later edits of the same record were built on this one: they take over the version that the server gave it. */
  async function followed({ path, body }: OfflineCommand, { version, revision }: OfflineResult): Promise<void> {
    const made = { expected_version: version, expected_revision: revision };
    for (const next of await list()) {
      const isOfSame = next.confirm === 'target' && idInPath(next.path) === idInPath(path);
      if (!isOfSame || next.state !== 'queued' || next.sent) continue;
      const renewed = Object.entries(made).filter(
        ([name, value]) => value && body[name] && next.body[name] === body[name],
      );
      if (renewed.length > 0)
        await save({ ...next, body: { ...next.body, ...Object.fromEntries(renewed) } }).catch(() => {});
    }
  }

  const replay = repeatable(sendAll);
  /** Commands that only this page holds, also of whoever was signed out by the clock and finds them when they sign in again. */
  const inMemory = () => records.remembered('');

  // A PIN was set: now the device may keep them.
  listen(page, 'zarlen:book-lock', () => {
    if (keeping() === 'sealed') for (const command of inMemory()) void save(command).catch(() => {});
  });

  /** A change that needed the person, as it goes out again. */
  function queuedAgain(command: OfflineCommand): OfflineCommand {
    const { key, previous_keys = [], sent, confirm } = command;
    // The server repeats a refusal under its key. But only its key keeps a record without an id from being made twice.
    const keepsKey = sent && confirm === 'created';
    const renewed = keepsKey ? {} : { key: random.uuid(), previous_keys: [...previous_keys, key] };
    return { ...command, ...renewed, state: 'queued', error: null, counted: undefined, failures: 0 };
  }

  async function requeue(command: OfflineCommand): Promise<ReplayCounts> {
    await save(queuedAgain(command));
    return replay();
  }

  async function forget(command: OfflineCommand): Promise<void> {
    // Whoever decided saw it as it was then, and it may have gone out while they were asked.
    const { state, sent } = (await current(command)) ?? command;
    if (state === 'done' && command.state !== 'done') throw new Error(POSTED);
    if (sent && !command.sent) throw new Error(BEING_SENT);
    await records.remove(recordKey(command));
    send(page, 'zarlen:offline-commands');
  }

  async function counts(): Promise<OfflineCommandCounts> {
    const counted = { queued: 0, review: 0, done: 0 };
    for (const { state } of await list()) counted[state === 'conflict' ? 'review' : state] += 1;
    return counted;
  }

  return {
    list,
    replay,
    counts,
    keptByPage: (of) => inMemory().filter(({ owner, state }) => owner === (of ?? owner) && state !== 'done').length,
    keep,
    async correct(id, change, refusal) {
      const refused = (await list()).find(({ local_id, state }) => local_id === id && state === 'review');
      if (refused)
        await save({
          ...refused,
          ...termsOf(change),
          sent: refusal === undefined,
          error: refusal ?? UNKNOWN,
          counted: undefined,
        });
    },
    async settledElsewhere(request, refusal) {
      const twin = (await list()).find((command) => isSameRequest(request, command));
      if (!twin) return;
      if (refusal === undefined) await forget(twin);
      else await save({ ...twin, sent: false, error: refusal });
    },
    async retry(command, answer) {
      const stored = await current(command);
      return stored?.state === 'review' ? requeue({ ...stored, body: { ...stored.body, ...answer } }) : replay();
    },
    async settle(command, choice) {
      const stored = await current(command);
      if (stored?.state !== 'conflict') return null;
      if (choice === 'theirs') return void (await forget(stored));
      if (choice !== 'mine') throw new Error('Choose whose change to keep.');
      const { expected_version: _version, expected_revision: _revision, ...body } = stored.body;
      return requeue({ ...stored, body, overrode_version: true });
    },
    forget,
    async discard(command) {
      // Its answer was lost: it may be posted, or still be on its way.
      const key = command.sent && (await acceptedKey(command));
      if (key) {
        // The server says once more what it posted.
        await save({ ...command, key, state: 'queued', error: null, failures: 0 });
        await replay();
        throw new Error(POSTED);
      }
      await forget(command);
      await forgetSubmission(page, command);
    },
  };
}

export function installOfflineCommands(platform: Platform): void {
  const commands = publish('ZarlenOfflineCommands', createOfflineCommands(platform));
  sendByItself(platform, async () => (await commands.counts()).queued > 0 && commands.replay());
}

/** Gives up all its sendings at the server, or finds the one that was accepted before. */
async function acceptedKey({ method, path, body, key, previous_keys = [] }: OfflineCommand) {
  for (const sentUnder of [key, ...previous_keys]) {
    const request = { method, path, body, headers: { 'Idempotency-Key': sentUnder } };
    if (!(await giveUpSubmission(request, getFromServer))) return sentUnder;
  }
  return undefined;
}

const recordKey = ({ owner, local_id }: OfflineCommand) => `${owner}|${local_id}`;

/** What is sent, and by what the person knows it. */
function termsOf(change: OfflineChange) {
  const { path, method = 'POST', label, entry } = change;
  const route = offlineRoute(method, path);
  if (!route) throw new Error('This change cannot be kept offline.');
  const { body, key } = checked(change, route);
  return {
    method: route.method,
    path,
    kind: route.kind,
    confirm: route.confirm,
    label: String(label || route.kind).slice(0, MAX_LABEL),
    key,
    body: structuredClone(body),
    ...(entry && { entry: structuredClone(entry) }),
  };
}

/** The body and the key under which the change will always be sent. */
function checked({ body, key, sent }: OfflineChange, { confirm, versioned }: OfflineRoute) {
  if (!isRecord(body)) throw new Error('Nothing to keep.');
  if (confirm === 'document' && !isText(body.id)) {
    throw new Error('A document id is required to keep a change offline.');
  }
  if (versioned && !Number.isSafeInteger(body.expected_version) && !isText(body.expected_revision)) {
    throw new Error('This record has no version on this device yet. Open it once online, then edit it offline.');
  }
  const stable = confirm === 'document' && !sent ? body.id : (key ?? body.id);
  if (!isText(stable)) throw new Error('A stable key is required to keep a change offline.');
  return { body, key: stable };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** One run at a time. Whoever asks during a run shares the one that follows it. */
function repeatable<Result>(run: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | null = null;
  let next: Promise<Result> | null = null;
  return function ask(): Promise<Result> {
    if (running) {
      next ??= running
        .catch(() => {})
        .then(() => {
          next = null;
          return ask();
        });
      return next;
    }
    running = run().finally(() => {
      running = null;
    });
    return running;
  };
}
