import { isRecord } from '../../../packages/shared/record.ts';
import { isOffline } from '../../core/state.ts';
import { isWithheld } from '../api/unless-off.ts';
import { getFromServer } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { tradesIn } from '../session/enabled-modules.ts';
import { calendarPath, weekFrom } from '../values/calendar-days.ts';

const PRODUCTS = '/products?pageSize=1000&status=active';
const CUSTOMERS = '/customers';

const WORK_ORDERS = ['/vehicles?limit=50', '/services', PRODUCTS, '/staff', CUSTOMERS];

/** What the form of a page asks for when it opens, so that a change can be made without a connection too. */
const FORM_READS: Readonly<Record<string, readonly string[]>> = {
  purchases: [
    '/suppliers',
    PRODUCTS,
    '/services',
    '/accounts',
    '/tax/codes',
    '/tax/rates',
    '/tax/location',
    '/locations',
    '/payment-sources',
  ],
  billsserver: ['/suppliers', '/accounts', '/tax/codes', '/tax/rates'],
  expenses: ['/suppliers', '/accounts', '/tax/rates', '/payment-sources'],
  stockadj: ['/locations', PRODUCTS],
  projects: ['/services', CUSTOMERS],
  workshop: WORK_ORDERS,
  workshopassets: WORK_ORDERS,
  rentalcontracts: ['/rentals', '/services', CUSTOMERS],
  servicejobs: ['/services', CUSTOMERS],
  appointments: ['/services', '/staff', CUSTOMERS],
};

/**
 * What stands on the other tabs of a page, and the records that it lists first: they can be edited offline only with the revision
 * that their detail names.
 */
const DETAIL_READS: Readonly<Record<string, () => Promise<string[]>>> = {
  payrollops: async () => ['/payroll/advances', '/employees', '/attendance', '/leave', '/payroll/payment-batches'],
  async servicejobs() {
    const jobs = await getFromServer('/jobs?limit=20');
    return pathsOf('/jobs/', isRecord(jobs) ? jobs.items : []);
  },
  async appointments() {
    return pathsOf('/appointments/', await getFromServer(calendarPath(weekFrom(fiscalToday()))));
  },
};

/** Something new can be written there without a connection. */
export const writesOffline = (page: string): boolean => Object.hasOwn(FORM_READS, page);

/** Reads it behind a page that somebody has opened: who loses the connection there may not have opened the form yet. */
export async function keepForForm(page: string, isShown: () => boolean): Promise<void> {
  for (const path of FORM_READS[page] ?? []) {
    if (isOffline() || !isShown()) return;
    if (isUsed(path)) await getFromServer(path).catch(() => {});
  }
}

/** What a page needs offline beyond what it reads by itself. */
export async function furtherReads(page: string): Promise<readonly string[]> {
  const details = await DETAIL_READS[page]?.().catch(() => []);
  return [...(FORM_READS[page] ?? []), ...(details ?? [])].filter(isUsed);
}

/** The server refuses the list of what a business doesn't trade in. */
function isUsed(path: string): boolean {
  if (path === PRODUCTS) return tradesIn('inventory');
  return path === '/services' ? tradesIn('services') : !isWithheld(path);
}

const pathsOf = (root: string, rows: unknown): string[] =>
  Array.isArray(rows) ? rows.flatMap((row) => (isRecord(row) && row.id ? [root + row.id] : [])) : [];
