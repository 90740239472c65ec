/*
 * Runs numbered checks on the phone's plugins, one after another, when the button is pressed or
 * `runSelfTest` is called on the global object. The stages depend on each other: without both
 * storage plugins, an open database and a written entry, the run ends early and later checks leave
 * no line. `check` turns whatever a step throws into a failed line, and `record` keeps, logs and
 * shows each line. `results` and `keys` live as long as the page, so a second run adds to the
 * first. A key must be in `keys` before a message that could hold it is recorded.
 */
import { messageOf } from '../packages/shared/message-of.ts';
import {
  type AppFiles,
  type AppFolder,
  isMissing,
  type NativeSqlite,
  phoneBridge,
  type SecureStorage,
  type ShareSheet,
} from './platform/phone-bridge.ts';
import { toBase64 } from './shared/base64.ts';

/**
 * Proves on a real phone what the application needs of it: a keystore, an encrypted database that holds its rules, files
 * and the share sheet. People copy the report and send it, so no key may ever stand in it.
 */

interface CheckResult {
  readonly name: string;
  /**
   * Also true for lines that only inform, such as 4.5, which passes whatever the folder answers.
   */
  readonly ok: boolean;
  readonly detail: string;
}

/**
 * `passed` and `failed` add up to the length of `results`.
 */
interface Report {
  readonly passed: number;
  readonly failed: number;
  readonly results: readonly CheckResult[];
}

const DB_NAME = 'dodevav_selftest';
/**
 * The key outlives the run, as the database does. Under another alias the next run would find no
 * key and make one that doesn't open the existing database.
 */
const KEY_ALIAS = 'dodevav.db.key.v1';
const DATABASE = { database: DB_NAME, readonly: false };
const PROBE = 'dodevav storage probe';
/**
 * Holds for one call, not for a check: 3.2 makes four inserts, and each may take this long.
 */
const LONGEST_ANSWER_MS = 8000;

/**
 * Tables of an earlier run are kept, and only rows with the prefix `selftest-` are cleared. The
 * CHECK wants exactly one side above zero: 100 and 0 pass, while 100 and 100 or 0 and 0 are
 * refused.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS journal_entries (
  id TEXT PRIMARY KEY, entry_date TEXT NOT NULL, memo TEXT, currency TEXT NOT NULL, engine_version TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS journal_lines (
  id TEXT PRIMARY KEY, journal_entry_id TEXT NOT NULL, line_no INTEGER NOT NULL, account_code TEXT NOT NULL,
  debit_minor INTEGER NOT NULL DEFAULT 0, credit_minor INTEGER NOT NULL DEFAULT 0, currency TEXT NOT NULL,
  CHECK ((debit_minor > 0 AND credit_minor = 0) OR (credit_minor > 0 AND debit_minor = 0)));
DELETE FROM journal_lines WHERE journal_entry_id LIKE 'selftest-%';
DELETE FROM journal_entries WHERE id LIKE 'selftest-%';`;

/** In paisa, as everywhere in the books. */
type Line = readonly [account: string, debit: number, credit: number];
/**
 * Balanced: 2,500,000 + 450,000 on the credit side make the 2,950,000 of the debit side.
 */
const LINES: readonly Line[] = [
  ['1010', 2_950_000, 0],
  ['4010', 0, 2_500_000],
  ['2200', 0, 450_000],
];
/**
 * Both sums are compared with this and not just with each other, so 0 against 0 doesn't pass as
 * balanced.
 */
const TOTAL = 2_950_000;

/** All runs since the page was loaded. */
const results: CheckResult[] = [];
/** Phones may name a key in the message of a failure. */
const keys = new Set<string>();

const element = (id: string) => document.getElementById(id);

async function runSelfTest(): Promise<Report> {
  const phone = phoneBridge();
  // Stays undefined where the bridge or the plugin is missing, which the checks below rely on.
  const nativeSqlite = answering(phone?.nativeSqlite);
  const secureStorage = answering(phone?.secureStorage);
  const files = answering(phone?.files);
  const share = answering(phone?.share);
  record('1.1 The native runtime of the phone bridge is available', phone !== null, phone?.platform ?? 'missing');
  record(
    '1.2 Native SQLite plugin is available',
    Boolean(nativeSqlite),
    nativeSqlite ? 'native SQLite registered' : 'missing',
  );
  record(
    '1.3 SecureStorage plugin is available',
    Boolean(secureStorage),
    secureStorage ? 'SecureStorage registered' : 'missing',
  );
  // Missing files or share sheet don't end the run here, because the database can be tested
  // without them.
  if (!nativeSqlite || !secureStorage) return finish();

  const isOpen = await testEncryption(nativeSqlite, secureStorage);
  const isKept = isOpen && (await testJournal(nativeSqlite));
  // Closed whether or not the checks before it passed. A refusal to close doesn't count against
  // the phone.
  await nativeSqlite.closeConnection(DATABASE).catch(ignored);
  if (!isKept) return finish();

  record('4.1 Filesystem plugin is available', Boolean(files));
  if (files) await testFiles(files);
  await testShare(share);
  return finish();
}

/** False when there is no database to go on with. */
async function testEncryption(sqlite: NativeSqlite, keystore: SecureStorage): Promise<boolean> {
  let key = '';
  const hasKey = await check('2.1 Android Keystore-backed key storage works', async () => {
    // A keystore that is only busy keeps its key: another one would lock the database for ever.
    const stored = await keystore.get(KEY_ALIAS).catch((error) => {
      // Only a key that is truly missing becomes the empty text, which makes the next step create
      // one.
      if (isMissing(error)) return '';
      throw error;
    });
    key = stored || randomKey();
    // Noted before it is stored, because the message of a failing `set` might already name it.
    keys.add(key);
    if (stored) return 'existing key retrieved';
    await keystore.set(KEY_ALIAS, key);
    return 'key provisioned';
  });
  // A key that could not be stored must not encrypt anything: the next start could not open the
  // database.
  if (!hasKey) return false;

  // The outcome doesn't stop the run. Whether the database opens in 2.3 decides that.
  await check('2.2 SQLite encryption secret accepted', async () => {
    try {
      await sqlite.setEncryptionSecret({ passphrase: key });
      return '';
    } catch (error) {
      // The secret may be left from an earlier run. That refusal passes, with its message as the
      // detail.
      if (saysAlreadySet(messageOf(error))) return messageOf(error);
      throw error;
    }
  });
  const isOpen = await check('2.3 Encrypted SQLite database opens', async () => {
    // Clears a connection that an earlier run may have left. If there is none, a refusal is of no
    // interest.
    await sqlite.closeConnection(DATABASE).catch(ignored);
    await sqlite.createConnection({ ...DATABASE, encrypted: true, mode: 'secret', version: 1 });
    await sqlite.open(DATABASE);
    return '';
  });
  if (!isOpen) return false;

  await check('2.4 Database reports ENCRYPTED', async () => {
    const answer = await sqlite.isDatabaseEncrypted(DATABASE);
    return expected(answer.result === true, JSON.stringify(answer));
  });
  await check('2.5 Database is present in native storage', async () => {
    const { values = [] } = await sqlite.getDatabaseList();
    // The phone may add an ending to the name.
    const isThere = values.some((name) => name.startsWith(DB_NAME));
    return expected(isThere, JSON.stringify(values));
  });
  await check('2.6 Secure key round-trip matches', async () => {
    const again = await keystore.get(KEY_ALIAS);
    // The detail tells the three outcomes apart without showing either key.
    return expected(again === key, again === key ? 'match' : again ? 'another key came back' : 'missing');
  });
  // 2.4 to 2.6 only report: the journal needs no more than an open database.
  return true;
}

/** False when the database keeps no entries. */
async function testJournal(sqlite: NativeSqlite): Promise<boolean> {
  // Begins with the prefix that `TABLES` clears, so the entry stays after a good run and goes at
  // the next.
  const entry = `selftest-${Date.now()}`;
  const run = (statement: string, ...values: (string | number)[]) =>
    sqlite.run({ ...DATABASE, statement, values, transaction: true });
  // `ending` only makes the id unique, and `at` is the line number: the refused line of 3.5 ends
  // in `-bad` and has number 4.
  const addLine = (ending: string | number, at: number, [account, debit, credit]: Line) => {
    const statement = 'INSERT INTO journal_lines VALUES (?, ?, ?, ?, ?, ?, ?)';
    return run(statement, `${entry}-${ending}`, entry, at, account, debit, credit, 'PKR');
  };
  const readLines = async () => {
    const statement = `SELECT SUM(debit_minor) AS d, SUM(credit_minor) AS c, COUNT(*) AS n
      FROM journal_lines WHERE journal_entry_id = ?`;
    const { values } = await sqlite.query({ ...DATABASE, statement, values: [entry] });
    // Without rows SQL sums to NULL, which becomes 0. Without an answer the figures are NaN, which
    // equals nothing, so the checks fail.
    const { d, c, n } = values?.[0] ?? {};
    return { debit: Number(d), credit: Number(c), lines: Number(n) };
  };

  const hasTables = await check('3.1 Ledger tables created in encrypted DB', async () => {
    await sqlite.execute({ ...DATABASE, statements: TABLES, transaction: true });
    return '';
  });
  if (!hasTables) return false;

  const isWritten = await check('3.2 Balanced journal entry writes successfully', async () => {
    const memo = 'Offline production self-test';
    await run('INSERT INTO journal_entries VALUES (?, ?, ?, ?, ?)', entry, '2026-08-16', memo, 'PKR', '6.2.0');
    // `entries()` counts from 0 and the lines from 1, so the ids end in -1, -2 and -3.
    for (const [at, line] of LINES.entries()) await addLine(at + 1, at + 1, line);
    return '';
  });
  if (!isWritten) {
    // Each insert stands by itself, so half of the entry may be there.
    await run('DELETE FROM journal_lines WHERE journal_entry_id = ?', entry).catch(ignored);
    await run('DELETE FROM journal_entries WHERE id = ?', entry).catch(ignored);
    return false;
  }

  // Declared outside the check for 3.4 to use. It is set before the count is judged, so a wrong
  // count still gets its sums reported, while a failed query leaves 3.4 out.
  let read: Awaited<ReturnType<typeof readLines>> | undefined;
  await check('3.3 Journal reads back exactly', async () => {
    read = await readLines();
    return expected(read.lines === LINES.length, `lines=${read.lines}`);
  });
  if (read) {
    const { debit, credit } = read;
    record('3.4 Debit equals credit exactly', debit === TOTAL && credit === TOTAL, `debit=${debit} credit=${credit}`);
  }
  await check('3.5 Invalid debit+credit line is rejected', async () => {
    const isRefused = await addLine('bad', LINES.length + 1, ['1010', 100, 100]).then(
      () => false,
      () => true,
    );
    // Throws when the row was accepted, and so ends the check as failed.
    expected(isRefused, 'CHECK unexpectedly accepted invalid row');
    // A lost connection refuses everything.
    const { lines } = await readLines();
    expected(lines === LINES.length, `lines=${lines}`);
    return 'CHECK constraint enforced';
  });
  return true;
}

async function testFiles(files: AppFiles) {
  const path = `selftest-${Date.now()}.txt`;
  // Gathers the failed writes of `testFolder` only. 4.4 searches them, so it must come after all
  // three folders.
  const refusals: string[] = [];
  const remove = (folder: AppFolder) => files.delete(folder, path).catch(ignored);

  /** Whether the folder can be written to. */
  async function testFolder(folder: AppFolder, isSpare: boolean): Promise<boolean> {
    const name = `4.2 ${folder} write and read back`;
    try {
      await files.write(folder, path, PROBE, 'utf8');
    } catch (error) {
      refusals.push(messageOf(error));
      // With `isSpare` a refused write passes. EXTERNAL is spare only if DATA worked; otherwise
      // its refusal counts as a failure.
      record(name, isSpare, messageOf(error));
      await remove(folder);
      return false;
    }
    const isRead = await check(name, async () => {
      const text = await files.read(folder, path);
      return expected(text === PROBE, text === PROBE ? 'exact match' : `got ${JSON.stringify(text)?.slice(0, 40)}`);
    });
    await check(`4.3 ${folder} reports a real path`, async () => {
      const uri = await files.uri(folder, path);
      return expected(Boolean(uri), uri || 'no uri');
    });
    await remove(folder);
    // The missing path of 4.3 has its own line and doesn't make the folder unusable.
    return isRead;
  }

  await testFolder('CACHE', false);
  const hasData = await testFolder('DATA', false);
  // A phone may have no such volume; exports then go to the application's own files.
  await testFolder('EXTERNAL', hasData);

  // A phone without this method takes the same way as one that refuses the call. The answer is
  // only shown: 4.4 is decided by `refusals`.
  const permissions = files.checkPermissions?.() ?? Promise.reject(new Error('the phone names none'));
  const detail = await permissions.then(JSON.stringify, (error) => `not applicable: ${messageOf(error)}`);
  record(
    '4.4 No storage permission is being demanded',
    !refusals.some((why) => /permission|EACCES/i.test(why)),
    detail,
  );

  // Both outcomes become a text, and a refusal here stays out of `refusals`, so it can't fail 4.4.
  const outcome = await files.write('DOCUMENTS', path, PROBE, 'utf8').then(
    () => 'writable on this device, but the export path does not use it',
    (error) => `refused as expected: ${messageOf(error)}`,
  );
  await remove('DOCUMENTS');
  record('4.5 Public DOCUMENTS is not relied upon', true, outcome);
}

async function testShare(share: ShareSheet | undefined) {
  record('4.6 Share plugin is available (the export route)', Boolean(share));
  // Without the method there is nothing to ask, and 4.7 leaves no line.
  if (!share?.canShare) return;
  await check('4.7 This device can present a share sheet', async () => {
    const value = await share.canShare?.();
    // Wrapped in an object so that even an undefined answer gives a text, `{}`.
    return expected(value === true, JSON.stringify({ value }));
  });
}

/** A service of the phone of which every call ends: one that never answers would leave its line, and all after it, unsaid. */
const answering = <Service extends object>(service: Service | undefined): Service | undefined =>
  service &&
  new Proxy({} as Service, {
    get(_, name) {
      const member: unknown = Reflect.get(service, name);
      // Applied to the real service, since `this` would otherwise be the empty proxy. What isn't a
      // function passes through, so a missing method still reads as undefined.
      return typeof member === 'function' ? (...told: unknown[]) => inTime(member.apply(service, told)) : member;
    },
  });

/**
 * The first to settle wins. An answer after the limit is ignored, but the call itself isn't
 * cancelled.
 */
function inTime<Answer>(answer: Answer): Promise<Awaited<Answer>> {
  return new Promise((resolve, reject) => {
    const wait = setTimeout(() => reject(new Error('no answer')), LONGEST_ANSWER_MS);
    Promise.resolve(answer)
      .then(resolve, reject)
      .finally(() => clearTimeout(wait));
  });
}

/** Passes with what the work tells, and fails with what stopped it. */
async function check(name: string, work: () => Promise<string>): Promise<boolean> {
  try {
    record(name, true, await work());
    return true;
  } catch (error) {
    record(name, false, messageOf(error));
    return false;
  }
}

/**
 * Gives the same detail to a passed and a failed line: returned if it holds, thrown for `check` to
 * catch if not.
 */
function expected(isSo: boolean, detail: string): string {
  if (!isSo) throw new Error(detail);
  return detail;
}

function record(name: string, ok: boolean, told = ''): void {
  // Masked before anything is stored, logged or shown, with the keys of all runs. An empty key in
  // the set would put the mask between all letters.
  const detail = [...keys].reduce((text, key) => text.replaceAll(key, '(key)'), told);
  results.push({ name, ok, detail });
  const text = `${ok ? 'PASS' : 'FAIL'}  ${name}${detail && ` — ${detail}`}`;
  console.log(text);
  const line = document.createElement('div');
  line.className = ok ? 'pass' : 'fail';
  line.textContent = text;
  element('results')?.append(line);
}

function finish(): Report {
  const passed = results.filter(({ ok }) => ok).length;
  // The list is copied, so a later run doesn't change a report already handed out.
  const report = { passed, failed: results.length - passed, results: [...results] };
  const summary = `===== DEVICE SELF-TEST: ${passed} passed, ${report.failed} failed =====`;
  console.log(summary);
  element('summary')?.replaceChildren(summary);
  const box = element('json');
  if (box instanceof HTMLTextAreaElement) box.value = JSON.stringify(report, null, 2);
  return report;
}

/**
 * "Passphrase already set" counts, but "already exists, cannot open" doesn't: a word of failure
 * outweighs the rest.
 */
const saysAlreadySet = (message: string) =>
  /\balready\b/i.test(message) &&
  /\b(set|stored?|exists?)\b/i.test(message) &&
  !/\bnot\b|n't\b|fail|unable|cannot/i.test(message);

/** Goes into addresses and commands as it is. */
const randomKey = () =>
  toBase64(crypto.getRandomValues(new Uint8Array(32)))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replace(/=+$/, '');

const ignored = () => undefined;

const button = element('run');
button?.addEventListener('click', async () => {
  // Two runs would share one connection.
  button.toggleAttribute('disabled', true);
  try {
    await runSelfTest();
  } catch (error) {
    // Reached by what throws outside a `check`, such as the bridge itself. `finish` then still
    // fills in the summary and the report.
    record('SELF-TEST UNHANDLED FAILURE', false, messageOf(error));
    finish();
  }
  button.toggleAttribute('disabled', false);
});

Object.assign(globalThis, { runSelfTest });
