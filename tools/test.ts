/*
 * Runs the checks and the Node.js tests side by side, then the browser tests alone. run starts
 * each command as a child process and throws if it fails; the first failure aborts what still runs
 * through one shared signal. Vitest leaves JSON reports on disk, from which printTotals draws the
 * sums at the end, also after a failure.
 */
import { spawn } from 'node:child_process';
import { readFile, rm } from 'node:fs/promises';
import { delimiter, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { chromiumPath } from './chromium.ts';

const projects = ['node', 'browser'] as const;
/**
 * The process id keeps two runs at the same time from reading or removing each other's reports.
 */
const reportOf = (project: string) => `node_modules/.cache/zarlen/${project}-${process.pid}.json`;
/**
 * The default reporter is for people, the JSON one for printTotals. run splits commands at spaces,
 * so no argument may contain one.
 */
const vitest = (project: (typeof projects)[number]) =>
  `vitest run --project ${project} --reporter default --reporter json --outputFile.json ${reportOf(project)}`;

/** Checks and tests everything. What fails ends the run at once, and stands last. */
export default async function main() {
  const failure = new AbortController();
  const step = (name: string, command: string, watched?: boolean) => run(name, command, failure.signal, watched);
  try {
    await Promise.all([
      step('Types', 'tsc -p tsconfig.json'),
      step('Types of the engine', 'tsc -p packages/tsconfig.json'),
      step('Lint', 'biome check --error-on-warnings'),
      step('Imports', 'node tools/imports.mjs'),
      step('ARCHITECTURE.md', 'node tools/map.mjs'),
      step('Tests in Node.js', vitest('node')),
      chromiumPath(),
    ]);
    await step('Tests in Chromium', vitest('browser'), true);
  } catch (error) {
    failure.abort();
    console.error(error instanceof Error ? error.message : error);
    // Sets the code without leaving, so that printTotals still runs.
    process.exitCode = 1;
  }
  await printTotals();
}

/** Silent while all is well, unless it is the long step that somebody watches alone. */
async function run(name: string, command: string, signal: AbortSignal, watched = false) {
  const started = performance.now();
  const [program = '', ...args] = command.split(' ');
  const output = watched ? 'inherit' : 'pipe';
  const child = spawn(program, args, {
    signal,
    stdio: ['ignore', output, output],
    shell: process.platform === 'win32',
    env: { ...process.env, PATH: `${resolve('node_modules/.bin')}${delimiter}${process.env.PATH}` },
  });
  // The code is null when a signal ended the child, which counts as failure too. An abort or a
  // missing program arrives as error.
  const ended = new Promise<number | null>((done, fail) => child.on('close', done).on('error', fail));
  // Reading starts before the wait: a full pipe would otherwise block the child, and it would
  // never end. A watched child has no streams here.
  const said = [child.stdout, child.stderr].map((stream) => (stream ? text(stream) : ''));
  const code = await ended;
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  if (code !== 0) throw new Error(`${(await Promise.all(said)).join('')}\n${name}: failed after ${seconds} s`);
  console.log(`${name}: fine (${seconds} s)`);
}

interface Report {
  numPassedTests: number;
  numFailedTests: number;
  testResults: { status: string; assertionResults: TestResult[] }[];
}

interface TestResult {
  status: string;
  fullName: string;
  /** Those of earlier tries stay, also when a later one passed. */
  failureMessages: string[];
}

async function printTotals() {
  const totals = { passed: 0, failed: 0 };
  const retried: string[] = [];
  let hasRun = false;
  for (const file of projects.map(reportOf)) {
    // A report is missing when its tests never ran, such as those in Chromium after a failed
    // check.
    const report: Report | undefined = await readFile(file, 'utf8').then(JSON.parse, () => undefined);
    if (!report) continue;
    hasRun = true;
    totals.passed += report.numPassedTests;
    // A test file that doesn't even load holds no test, but has failed all the same.
    const unloaded = report.testResults.filter(
      (file) => file.status === 'failed' && file.assertionResults.length === 0,
    );
    // Three failed tests and one file that didn't load make 4.
    totals.failed += report.numFailedTests + unloaded.length;
    const tests = report.testResults.flatMap(({ assertionResults }) => assertionResults);
    const late = tests.filter(({ status, failureMessages }) => status === 'passed' && failureMessages.length > 0);
    retried.push(
      ...late.map(({ fullName, failureMessages }) => [fullName.trim(), ...failureMessages.map(ownLines)].join('\n')),
    );
    // Each run has new file names, so reports left behind would pile up.
    await rm(file);
  }
  for (const test of retried) console.log(`Passed only after another try: ${test}`);
  if (hasRun) console.log(`${totals.passed} passed, ${totals.failed} failed`);
}

/** What went wrong, and where in our files. */
const ownLines = (failure: string) =>
  failure
    .split('\n')
    .filter((line) => !/node_modules|<anonymous>/.test(line))
    .join('\n');
