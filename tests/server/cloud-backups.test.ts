import { expect } from 'vitest';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { test } from './harness.ts';

test('a backup that the server keeps outlives a fresh start, and can be restored', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/customers', { name: 'Ali' });
  const stored = await owner.post('/cloud-backups', {});
  server.pass({ minutes: 1 });
  for (let again = 0; again < 6; again += 1) await owner.post('/cloud-backups', {});
  const { backups } = await owner.get('/cloud-backups');
  expect(backups).toHaveLength(7);
  expect(backups.at(-1)).toEqual({ ...stored, expired: false });

  await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  expect(await owner.get('/customers')).toEqual([]);
  const backup = await owner.get(`/cloud-backups/${stored.id}`);
  expect(await owner.post('/backup/verify', backup)).toMatchObject({ valid: true });
  const cashier = await server.hire(owner, 'cashier');
  await expect(cashier.get(`/cloud-backups/${stored.id}`)).rejects.toMatchObject({ status: 403 });
});
