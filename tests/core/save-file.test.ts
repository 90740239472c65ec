/*
 * Checks how data reaches the user as a named file on a phone: through the share sheet, or onto
 * the phone's storage when nothing can share it. Each test builds its own in-memory disk under a
 * fake phone and platform, so what was written can be read back by the prefix of its name. CACHE/
 * holds the copies staged for sharing, EXTERNAL/ and DATA/ the files that are kept. The list of
 * staged files in local storage is checked beside the disk.
 */
import { expect, test, vi } from 'vitest';
import { say } from '../../public/core/phrases.ts';
import { saveFile } from '../../public/core/save-file.ts';
import { installSaveFile } from '../../public/services/files/shell-save-file.ts';
import { send } from '../../public/shared/events.ts';
import { localKeys } from '../../public/shared/storage-keys.ts';
import { fakePhone } from '../fakes/phone.ts';
import { memoryDisk } from '../fakes/phone-disk.ts';
import { fakePlatform } from '../fakes/platform.ts';

const backup = new Blob(['{"book":1}']);

function phone() {
  const disk = memoryDisk();
  const { bridge, controls } = fakePhone({ disk });
  const platform = fakePlatform({ phone: bridge });
  // Reads the disk anew on each call, so the same helper shows the state before and after an
  // event.
  const cached = async () => (await disk.names()).filter((name) => name.startsWith('CACHE/'));
  return { platform, controls, cached, save: (name: string) => saveFile(backup, name, platform) };
}

test('the share sheet gets the file, and its copy goes with the business', async () => {
  const { platform, controls, cached, save } = phone();
  expect(await save('backup 1 (#2).json')).toEqual({ status: 'opened_share_sheet' });
  expect(controls.shared).toMatchObject([
    { title: 'backup 1 (#2).json', dialogTitle: 'Save or send backup 1 (#2).json', contents: [btoa('{"book":1}')] },
  ]);
  // The sheet shows the name as given, while the copy gets a cleaned one: the spaces, brackets and
  // # of `backup 1 (#2).json` each become an underscore, which leaves `backup_1___2_.json` behind
  // a generated part.
  expect(await cached()).toEqual([expect.stringMatching(/^CACHE\/file-[\w-]+-backup_1___2_\.json$/)]);

  send(platform.page, 'zarlen:tenant-reset');
  // The copies are removed asynchronously after the event, so the disk may be looked at only once
  // the platform has settled.
  await platform.settle();
  expect(await cached()).toEqual([]);
  expect(platform.storage.local.readJson(localKeys.stagedFiles)).toEqual([]);
});

test('a dismissed share sheet is no failure, a full phone is one', async () => {
  const { platform, controls, save } = phone();
  await controls.fail('share cancelled');
  expect(await save('backup.json')).toEqual({ status: 'canceled' });
  await controls.fail('storage full');
  await expect(save('backup.json')).rejects.toThrow('No space left on device');
  // Both attempts stay in the list, the canceled one and the one that failed.
  expect(platform.storage.local.readJson(localKeys.stagedFiles)).toHaveLength(2);
});

test('without an application to take it, a file is kept on the phone; a full phone harms none kept before', async () => {
  const disk = memoryDisk();
  const { bridge, controls } = fakePhone({ disk });
  // Sharing would reject if it were tried, so a save that succeeds here has gone by `canShare`.
  const share = { canShare: async () => false, share: () => Promise.reject(new Error('No application')) };
  installSaveFile(fakePlatform({ phone: { ...bridge, share } }));
  const toast = vi.fn();
  const save = globalThis.DodevaVhellSaveFile?.create({ toast: (phrase) => toast(say(phrase)) });
  expect(await save?.('backup.json', 'the first')).toBe(true);
  expect(toast).toHaveBeenLastCalledWith('Saved: phone://EXTERNAL/backup.json');
  await controls.fail('storage full');
  expect(await save?.('backup.json', 'the second')).toBe(false);
  expect(toast).toHaveBeenLastCalledWith('Could not save: No space left on device');
  const kept = (await disk.names()).filter((name) => /^(EXTERNAL|DATA)/.test(name));
  expect(kept).toEqual(['EXTERNAL/backup.json']);
  // The second save used the same name, so its failure must not have emptied or overwritten the
  // first file.
  expect(await disk.get('EXTERNAL/backup.json')).toBe('the first');
});

test.for(['', '../book.json', 'a\\b'])('%j is no plain file name', async (name) => {
  const { save, cached } = phone();
  await expect(save(name)).rejects.toThrow('A file and a plain file name are required');
  expect(await cached()).toEqual([]);
});
