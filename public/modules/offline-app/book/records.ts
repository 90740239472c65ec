import type { Platform } from '../../../platform/platform.ts';
import type { BusinessSettings, DocumentCounters, ShellBook, ShellSettings } from '../../../shared/shell-records.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import { freshBanks, freshChart } from './chart.ts';

export const emptyBook = (): ShellBook => ({
  accounts: freshChart(),
  customers: [],
  suppliers: [],
  items: [],
  invoices: [],
  returns: [],
  bills: [],
  payments: [],
  banks: freshBanks(),
  assets: [],
  employees: [],
});

/** What a business has before its own settings are known. A business that goes must leave these behind. */
export const newBusinessSettings = (): Omit<BusinessSettings, 'theme'> => ({
  biz: 'retail',
  grn: true,
  gdn: true,
  raw: true,
  wip: true,
  fin: true,
  gst: 18,
  taxExcl: true,
  taxZero: true,
});

/** The numbers go on from these: they are provisional, and the server gives its own. */
export const newDocumentCounters = (): DocumentCounters => ({
  inv: 1042,
  bill: 207,
  rcpt: 905,
  pay: 318,
  jv: 2210,
  grn: 42,
  gdn: 88,
});

export function newSettings({ storage, network }: Pick<Platform, 'storage' | 'network'>): ShellSettings {
  const theme = storage.local.read(localKeys.theme);
  return {
    ...newBusinessSettings(),
    theme: theme === 'light' || theme === 'dark' ? theme : 'system',
    online: network.online(),
    autoUp: true,
    autoPull: true,
    coaFilter: 'all',
    cur: storage.local.read(localKeys.signUpCurrency)?.slice(0, 3).toUpperCase() || 'PKR',
    user: null,
    tenant: '',
    authed: false,
    offlineSession: false,
  };
}
