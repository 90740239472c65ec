import type { PageRows } from '../pages.ts';
import { administers, leads } from '../roles.ts';

export const SYSTEM = {
  settings: { label: 'Settings', icon: 'settings', for: administers },
  setup: { label: 'Business setup', icon: 'briefcase' },
  systemsettings: {
    path: '/settings',
    label: 'Business settings',
    icon: 'server',
    for: administers,
    reads: [],
    staff: { place: 29, icon: 'cog', label: 'Settings', notAtCounter: true },
  },
  sync: { label: 'Sync & Backup', icon: 'sync' },
  offlinedownload: {
    path: '/offline-download',
    label: 'Download for offline',
    icon: 'download',
    reads: [],
    offlineCopy: false,
    offlineLocal: true,
  },
  conflicts: { path: '/conflicts', label: 'Sync Conflicts', icon: 'merge' },
  audit: {
    path: '/audit-logs',
    label: 'Audit Log',
    icon: 'shield',
    for: leads,
    permission: 'report.view',
    staff: { place: 25, icon: 'box', notAtCounter: true },
  },
  users: {
    path: '/users',
    label: 'Users & Roles',
    icon: 'usercog',
    for: administers,
    permission: 'user.manage',
    offlineCopy: false,
    // Who has an account, and who is locked out, changes without the book.
    redraw: 'always',
    staff: { place: 26, icon: 'shield', notAtCounter: true },
  },
  controls: {
    path: '/business-controls',
    label: 'Business Controls',
    icon: 'lock',
    for: administers,
    reads: '/settings',
    permission: 'settings.manage',
    offlineCopy: false,
    // They come here from the settings.
    staff: { icon: 'cog' },
  },
  integrations: {
    path: '/integrations',
    label: 'Integrations',
    icon: 'plug',
    for: administers,
    offlineCopy: false,
    staff: { icon: 'cog' },
  },
  capabilities: { label: 'Capabilities', icon: 'sparkles', for: administers },
} as const satisfies PageRows;
