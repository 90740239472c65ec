import { isRecord } from '../../packages/shared/record.ts';
import type { Platform } from '../platform/platform.ts';
import { definiteRefusal } from '../shared/api-error.ts';
import type { AccessPolicy, BusinessAccess } from '../shared/business-access.ts';
import { featureForPath } from '../shared/business-capabilities.ts';
import { listen, send } from '../shared/events.ts';
import { isSessionTaken } from '../shared/expected-owner.ts';
import { fullBookAllowed } from '../shared/offline-access.ts';
import { businessOwner, type OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';
import { ownedKeys } from '../shared/storage-keys.ts';
import { untilAnswered } from './api/until-answered.ts';
import { judgeAccess } from './rights/access-judgement.ts';
import { paintAccess, watchAdditions } from './rights/business-access-paint.ts';

/** The start asks several times within a second; one answer serves them all. */
const REUSE_MS = 2_000;

const SIGN_IN = 'Connect and sign in to authorize this document action.';

/** A policy with the key of its copy, which names the business, the person and the role. */
interface HeldPolicy {
  readonly key: string;
  readonly text: string;
  readonly access: AccessPolicy;
}

/** One question to the server, shared by all who ask meanwhile for the same person. */
interface Reading {
  readonly owner: OwnerSnapshot;
  readonly abort: AbortController;
  readonly outcome: Promise<AccessPolicy | null>;
  /** It went out with the sign-in. */
  readonly isEarly: boolean;
}

export function createBusinessAccess(platform: Platform): BusinessAccess {
  const { clock, network, storage, page } = platform;
  let held: HeldPolicy | null = null;
  /** Survives a locked book, so that a sign-out finds the copy. */
  let keptUnder: string | null = null;
  /** Rises when an answer on its way has lost its meaning. */
  let revision = 0;
  let reading: Reading | null = null;
  /** What was asked at the sign-in, and under which key its answer belongs. */
  let early: { readonly key: string; readonly answer: Promise<unknown> } | undefined;
  let confirmed: { at: number; owner: OwnerSnapshot } | null = null;
  /** The last question got no answer. */
  let isUnanswered = false;
  /** The policy by which the page was last painted after an answer. The start asks often, and hears the same each time. */
  let told: AccessPolicy | null = null;

  const identity = () => globalThis.ZarlenTenantSession?.context() ?? null;

  function keyNow(): string | null {
    const person = identity();
    return person?.tenantId && person.userId ? ownedKeys.featurePolicy(person) : null;
  }

  const snapshot = () => (held && held.key === keyNow() ? held.access : null);
  const ownerNow = () => businessOwner(() => [revision, keyNow()]);

  const judge = judgeAccess(identity, snapshot);

  function apply(roots: Iterable<ParentNode> = [document]): void {
    const role = identity()?.role;
    const opens = (id: string) =>
      (!role || globalThis.ZarlenWorkspace?.allowed(id, role) !== false) && judge.pageAllowed(id);
    const mayBegin: BusinessAccess['may'] = (method, path, body) =>
      body ? judge.may(method, path, body) : judge.mayOpen(method, path);
    paintAccess({ may: mayBegin, pageAllowed: opens, reportAllowed: judge.reportAllowed }, roots);
    send(page, 'zarlen:access-painted');
  }

  /** An equal policy leaves the object as it is: exports under way compare it to see whether their rights have changed. */
  function take(key: string, access: AccessPolicy): AccessPolicy {
    const text = JSON.stringify(access);
    if (held?.key !== key || held.text !== text) held = { key, text, access };
    keptUnder = key;
    return held.access;
  }

  function takeKept(): void {
    // The copy may be the older one: a full storage keeps what it has.
    const key = snapshot() ? null : keyNow();
    const kept = key && storage.local.readJson(key);
    if (key && isRecord(kept) && kept.identity === key && isAccessPolicy(kept.value)) take(key, kept.value);
  }

  /** What is asked already, or was answered a moment ago, serves whoever wants to know it now. */
  function read(): Promise<AccessPolicy | null> {
    takeKept();
    if (!network.online()) return painted();
    const key = keyNow();
    if (!key || !globalThis.ZarlenUploader?.isAuthenticated()) return Promise.resolve(null);
    if (reading?.owner.holds()) return reading.outcome;
    const isRecent = confirmed?.owner.holds() && clock.elapsed() - confirmed.at < REUSE_MS;
    // After an answer the page is painted already.
    if (isRecent && snapshot()) return told === snapshot() ? Promise.resolve(told) : painted();

    interruptReading();
    const owner = ownerNow();
    const abort = new AbortController();
    const asked = early?.key === key ? early.answer : undefined;
    early = undefined;
    const outcome = ask(key, owner, abort.signal, asked).finally(() => {
      if (reading?.abort === abort) reading = null;
    });
    reading = { owner, abort, outcome, isEarly: asked !== undefined };
    return outcome;
  }

  function painted(): Promise<AccessPolicy | null> {
    apply();
    return Promise.resolve(snapshot());
  }

  async function ask(
    key: string,
    owner: OwnerSnapshot,
    signal: AbortSignal,
    asked?: Promise<unknown>,
  ): Promise<AccessPolicy | null> {
    const isOver = () => signal.aborted || !owner.holds();
    try {
      const answer = await (asked ?? globalThis.ZarlenUploader?.get('/capabilities/access', { signal }));
      isUnanswered = false;
      if (isOver()) return newerAnswer(signal);
      if (!isAccessPolicy(answer)) {
        held = null;
        throw new Error('Business access configuration is unavailable');
      }
      const value = take(key, answer);
      confirmed = { at: clock.elapsed(), owner };
      if (told === value) return value;
      told = value;
      // Where the storage refuses, the next start asks again.
      storage.local.write(key, JSON.stringify({ identity: key, value, confirmed_at: clock.iso() }));
      apply();
      send(page, 'zarlen:capabilities-changed');
      return value;
    } catch (error) {
      if (isOver()) return newerAnswer(signal);
      isUnanswered = !definiteRefusal(error);
      // Only a clear refusal takes the rights away. Without an answer they stay as they were.
      if (definiteRefusal(error) && !isSessionTaken(error)) held = null;
      apply();
      console.warn('Business access unavailable:', messageOf(error));
      return null;
    }
  }

  /** The answer for those whose question was broken off, because a newer one was asked: that of the newer one. */
  const newerAnswer = (signal: AbortSignal) => (reading?.abort.signal === signal ? null : (reading?.outcome ?? null));

  function interruptReading(): void {
    reading?.abort.abort();
    reading = null;
  }

  function reset(erase = true): void {
    revision += 1;
    interruptReading();
    held = null;
    if (!erase) return;
    if (keptUnder) storage.local.remove(keptUnder);
    keptUnder = null;
  }

  /** Who comes in on a new device has no rights there until the server has told them. */
  function learn(): void {
    const { holds } = businessOwner();
    const ask = async () => {
      await read();
      return !isUnanswered;
    };
    void untilAnswered(platform, ask, holds);
  }

  /** What was asked before a change may be answered as it was before. */
  function refresh(): Promise<AccessPolicy | null> {
    interruptReading();
    confirmed = null;
    return read();
  }

  async function authorize(
    feature: string,
    action: string,
    { offline = !network.online() }: { offline?: boolean } = {},
  ): Promise<void> {
    if (!keyNow()) throw new Error(SIGN_IN);
    if (offline) {
      if (fullBookAllowed(identity()?.role) && judge.mayAction(feature, action)) return;
      throw new Error('Reconnect to authorize this document action.');
    }
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) throw new Error(SIGN_IN);
    const owner = ownerNow();
    await uploader.get(`/capabilities/access?${new URLSearchParams({ feature, action })}`);
    if (!owner.holds()) throw new Error('The business access context changed. Review this document again.');
  }

  listen(page, 'zarlen:tenant-active', learn);
  for (const event of ['online', 'focus'] as const) listen(page, event, () => void read());
  for (const event of ['zarlen:modules-changed', 'zarlen:capability-policy-saved'] as const) {
    listen(page, event, () => {
      // The sign-in names the modules, too, and its rights are no older.
      if (reading?.isEarly && reading.owner.holds()) return;
      revision += 1;
      told = null;
      void refresh();
    });
  }
  for (const event of ['zarlen:tenant-reset', 'zarlen:session-cleared'] as const) {
    listen(page, event, () => {
      reset();
      apply();
    });
  }
  listen(page, 'zarlen:book-lock', ({ locked }) => {
    if (locked === false) return void read();
    reset(false);
    apply();
  });
  listen(page, 'pagehide', interruptReading);
  watchAdditions(apply);
  void read();

  return {
    snapshot,
    may: judge.may,
    mayAction: judge.mayAction,
    pageAllowed: judge.pageAllowed,
    reportAllowed: judge.reportAllowed,
    featureForPath,
    askEarly(person) {
      const key = ownedKeys.featurePolicy(person);
      // Who only signs in again opens no books: the answer would lie there until the next question, however old.
      if (key === keyNow()) return;
      const answer = Promise.resolve(globalThis.ZarlenUploader?.get('/capabilities/access'));
      // Whoever takes it hears of a failure.
      answer.catch(() => {});
      early = { key, answer };
    },
    authorize,
    reset,
    apply,
    refresh,
  };
}

export const installBusinessAccess = (platform: Platform) =>
  publish('ZarlenBusinessAccess', createBusinessAccess(platform));

const isAccessPolicy = (value: unknown): value is AccessPolicy =>
  isRecord(value) &&
  Array.isArray(value.allowed) &&
  isRecord(value.policy) &&
  Array.isArray(value.policy.disabled) &&
  isRecord(value.policy.role_denied);
