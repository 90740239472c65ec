import { expect, test } from 'vitest';
import { readBookings, weekFrom } from '../../../public/modules/calendar/read-bookings.ts';
import { addCalendarDays, fiscalToday } from '../../../public/services/fiscal-date.ts';

test('on a morning without a connection the week of yesterday tells of its days, and of no others', async () => {
  const today = fiscalToday();
  const day = (number: number) => addCalendarDays(today, number);
  const booking = (number: number, staff_id: string) => ({
    ...{ id: `0190a1b2-0000-7000-8000-00000000000${number + 1}`, reference: `APT-${number}`, status: 'booked' },
    ...{ staff_name: 'Sana', staff_id, starts_at: `${day(number)}T10:00:00Z`, ends_at: `${day(number)}T11:00:00Z` },
  });
  const kept = [booking(-1, 'sana'), booking(0, 'sana'), booking(1, 'nida'), booking(5, 'sana')];
  const get = async (path: string) => {
    if (path === `/calendar?from=${day(-1)}T00%3A00%3A00Z&to=${day(6)}T00%3A00%3A00Z`) return kept;
    throw Object.assign(new Error('No offline copy'), { code: 'OFFLINE_COPY_MISSING' });
  };
  const shown = async (asked: Parameters<typeof readBookings>[1]) => {
    const { rows, to } = await readBookings({ get }, asked);
    return [rows.map(({ reference }) => reference).join(' '), to];
  };
  expect(await shown(weekFrom(today))).toEqual(['APT-0 APT-1 APT-5', day(5)]);
  expect(await shown({ from: day(1), to: day(5), staffId: 'sana' })).toEqual(['APT-5', day(5)]);
  await expect(shown(weekFrom(day(6)))).rejects.toThrow('No offline copy');
});
