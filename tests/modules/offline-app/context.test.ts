// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { Section } from '../../../public/modules/offline-app/context.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a section may take out the name of a function that is added after it', () => {
  let save = () => {};
  // This section is built first and takes `persist` out of the shell before the next one adds it.
  // What it gets must therefore look the function up when it is called, not when it is taken.
  const early: Section = ({ persist }) => {
    save = persist;
    return {};
  };
  const persist = vi.fn();
  openShell('', [early, () => ({ persist })]);
  save();
  expect(persist).toHaveBeenCalledOnce();
});

test('what is missing fails when it is called, and not when nobody would miss it', () => {
  const shell = openShell();
  // The same missing name is tried in three ways: a plain call throws with a code, `callIfThere`
  // quietly gives undefined, and `offers` only answers whether it is there.
  expect(() => shell.qvHalt()).toThrow(expect.objectContaining({ code: 'SHELL_FUNCTION_MISSING' }));
  expect(shell.callIfThere('qvHalt')).toBeUndefined();
  expect(shell.offers('qvHalt')).toBe(false);
});

test('two sections never add the same function', () => {
  const section: Section = () => ({ persist: () => {} });
  expect(() => openShell('', [section, section])).toThrow('persist');
});

test('who calls what isn’t built yet finds the whole shell, or learns each time why it can’t be had', () => {
  const built: string[] = [];
  const named =
    (name: string, adds = {}): Section =>
    () => {
      built.push(name);
      return adds;
    };
  const persist = vi.fn();
  // The sections in the fourth argument wait to be built. `buildNext` builds one of them, while a
  // call of something not yet there builds all the rest, even `menu`, which comes after the
  // section that adds `persist`.
  const shell = openShell('', [], fakePlatform(), [named('book'), named('store', { persist }), named('menu')]);
  expect(shell.buildNext()).toBe(true);
  expect(built).toEqual(['book']);
  shell.callIfThere('persist');
  expect(persist).toHaveBeenCalledOnce();
  expect(built).toEqual(['book', 'store', 'menu']);

  const broken: Section = () => {
    throw new Error('broken');
  };
  const half = openShell('', [], fakePlatform(), [broken, named('never')]);
  // The second call has to fail with the same error as the first, not with that of a missing
  // function, and no section behind the broken one may be built.
  for (const _ of [1, 2]) expect(() => half.persist()).toThrow('broken');
  expect(built).not.toContain('never');
});

test('a group of values is one record for all who use it', () => {
  const shell = openShell();
  const { PULL_STATE } = shell;
  // The value is set through the record taken out earlier and read through the shell, so a copy on
  // either side would fail.
  PULL_STATE.bookCursor = 12;
  expect(shell.PULL_STATE.bookCursor).toBe(12);
});
