import { afterEach, expect, test, vi } from 'vitest';
import { atBusinessTime } from '../../../packages/shared/business-day.ts';
import { readBookings } from '../../../public/modules/calendar/read-bookings.ts';
import { addCalendarDays, fiscalToday } from '../../../public/services/fiscal-date.ts';
import { weekFrom } from '../../../public/services/values/calendar-days.ts';

afterEach(() => void vi.unstubAllGlobals());

test.each(['UTC', 'Australia/Sydney', 'America/Los_Angeles'])(
  'in %s a day has its first visitors and its last, also from the copy of yesterday without a connection',
  async (timezone) => {
    vi.stubGlobal('__ZARLEN_ME__', { timezone });
    const today = fiscalToday();
    const day = (number: number) => addCalendarDays(today, number);
    const at = (time: string) => new Date(atBusinessTime(time, timezone)).toISOString();
    // The visits at 00:05 and 23:05 lie close to midnight in the business's zone, so a range cut
    // at midnight of another zone would lose one of them.
    const booking = (number: number, staff_id: string, hour: string) => ({
      id: `0190a1b2-0000-7000-8000-00000000000${number + 1}`,
      reference: `APT-${number}`,
      status: 'booked',
      staff_name: 'Sana',
      staff_id,
      starts_at: at(`${day(number)}T${hour}:05`),
      ends_at: at(`${day(number)}T${hour}:55`),
    });
    const all = [
      booking(-1, 'sana', '23'),
      booking(0, 'sana', '00'),
      booking(1, 'nida', '10'),
      booking(5, 'sana', '23'),
    ];
    const answer = (path: string) => {
      const [from = '', to = ''] = ['from', 'to'].map((name) => new URL(path, 'http://host').searchParams.get(name));
      const [begin, end] = [Date.parse(String(from)), Date.parse(String(to))];
      // A booking belongs to the range if it overlaps it, even if it starts before or ends after
      // it.
      return all.filter(({ starts_at, ends_at }) => Date.parse(starts_at) < end && Date.parse(ends_at) > begin);
    };
    let kept: string | undefined;
    const get = async (path: string) => {
      kept ??= path;
      if (path === kept) return answer(path);
      throw Object.assign(new Error('Open this page once'), { code: 'OFFLINE_COPY_MISSING' });
    };
    const shown = async (asked: Parameters<typeof readBookings>[1]) => {
      const { rows, to } = await readBookings({ get }, asked);
      return [rows.map(({ reference }) => reference).join(' '), to];
    };
    expect(await shown(weekFrom(day(-1)))).toEqual(['APT--1 APT-0 APT-1 APT-5', day(5)]);
    // The kept copy ends with day 5, so the week from today is answered up to there instead of day
    // 6, and yesterday's booking is left out.
    expect(await shown(weekFrom(today))).toEqual(['APT-0 APT-1 APT-5', day(5)]);
    expect(await shown({ from: day(1), to: day(5), staffId: 'sana' })).toEqual(['APT-5', day(5)]);
    // Day 6 lies wholly outside the copy, so the error reaches the caller instead of an empty
    // list.
    await expect(shown(weekFrom(day(6)))).rejects.toThrow('Open this page once');
  },
);
