/*
 * Checks that keepForm stores several unfinished drafts under one form name and hands back the one
 * that fits. Each call of open makes a new form over the same stored value; before is the draft it
 * found, and keep writes fields or, given undefined, gives the draft up. The steps build on each
 * other, so their order matters.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { keepForm } from '../../../public/services/reviews/kept-form.ts';

afterEach(() => void vi.unstubAllGlobals());

const fields = (supplier: string) => [{ name: 'supplier', value: supplier, label: supplier }];

test('each half-entered form waits for whoever means it, until it is sent or given up', async () => {
  const page = new EventTarget();
  vi.stubGlobal('window', Object.assign(page, { window: page, document: page }));
  vi.stubGlobal('navigator', {});
  let stored: unknown;
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => stored,
    saveCommandState: async (_id: string, value: unknown) => {
      // The copy cuts the stored value off from the form's own objects, so later changes to them
      // can't reach it.
      stored = structuredClone(value);
    },
    discardCommandState: async () => {
      stored = undefined;
    },
  });
  const open = (more: { of?: string; isSent?: boolean; supplier?: string } = {}) =>
    keepForm('purchase-form', {
      of: more.of,
      isSent: more.isSent ?? false,
      lines: () => ['rice'],
      // Without a supplier any draft fits, and the form then gets the latest: Indus before Ravi.
      isMeant: (draft) => !more.supplier || draft.fields[0]?.value === more.supplier,
    });
  const found = async (more: Parameters<typeof open>[0]) => (await open(more)).before?.fields[0]?.value;

  await (await open({ supplier: 'Ravi' })).keep(fields('Ravi'));
  await (await open({ supplier: 'Indus' })).keep(fields('Indus'));
  await (await open({ of: 'instruction' })).keep(fields('Chenab'));
  // What was sent and is still open is shown in place of a draft, and takes none away.
  await (await open({ isSent: true })).keep(undefined);
  expect(await found({ supplier: 'Ravi' })).toBe('Ravi');
  expect(await found({ of: 'instruction' })).toBe('Chenab');
  // Another tab has it open: here it would be sent again.
  vi.stubGlobal('navigator', {
    locks: { request: (_name: string, _how: object, work: (lock: null) => unknown) => work(null) },
  });
  // The null lock means that another tab holds the draft. This form finds none, and its Jhelum
  // isn't stored either, since the next form still finds Indus.
  const second = await open();
  await second.keep(fields('Jhelum'));
  expect(second.before).toBeUndefined();
  vi.stubGlobal('navigator', {});
  const latest = await open();
  expect(latest.before).toMatchObject({ fields: fields('Indus'), lines: ['rice'] });
  await latest.keep(undefined);
  expect(await found({})).toBe('Ravi');
  for (const of of [undefined, 'instruction']) await (await open({ ...(of && { of }) })).keep(undefined);
  expect(stored).toBeUndefined();
});
