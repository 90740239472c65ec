/*
 * Rows for running the system itself, from which `pages.ts` derives menus, framed screens and
 * access checks. Pages without a path belong to the shell alone; the others are framed screens.
 * Who finds a page depends on the role check in `for`, while who may open it depends on `reads`,
 * or else on the path, and on `permission`.
 */
import type { PageRows } from '../pages.ts';
import { administers, leads, owns } from '../roles.ts';

/**
 * `controls` is decided by GET /settings and not by its own path. `offlineCopy: false` wins over
 * the `true` in `MODULE_PAGES`, because the row is spread after that default. `controls` and
 * `integrations` have a staff entry without a place, so they are missing from the staff menu.
 */
export const SYSTEM = {
  settings: { label: 'Settings', icon: 'settings', for: administers },
  capabilities: { label: 'Capabilities', icon: 'sparkles', for: administers },
  users: {
    path: '/users',
    label: 'Users & Roles',
    icon: 'usercog',
    for: administers,
    permission: 'user.manage',
    offlineCopy: false,
    // Accounts and lockouts change without a change of the book.
    redraw: 'always',
    staff: { place: 26, icon: 'shield', notAtCounter: true },
  },
  sync: { label: 'Sync & Backup', icon: 'sync' },
  setup: { label: 'Business setup', icon: 'briefcase', rare: true, for: owns },
  systemsettings: {
    path: '/settings',
    label: 'Business settings',
    icon: 'server',
    rare: true,
    for: administers,
    reads: [],
    staff: { place: 29, icon: 'cog', label: 'Settings', notAtCounter: true },
  },
  controls: {
    path: '/business-controls',
    label: 'Business Controls',
    icon: 'lock',
    rare: true,
    for: administers,
    reads: '/settings',
    permission: 'settings.manage',
    offlineCopy: false,
    // They come here from the settings.
    staff: { icon: 'cog' },
  },
  offlinedownload: {
    path: '/offline-download',
    label: 'Download for offline',
    icon: 'download',
    rare: true,
    reads: [],
    offlineCopy: false,
    offlineLocal: true,
  },
  conflicts: { path: '/conflicts', label: 'Sync Conflicts', icon: 'merge', rare: true },
  audit: {
    path: '/audit-logs',
    label: 'Audit Log',
    icon: 'shield',
    rare: true,
    for: leads,
    permission: 'report.view',
    staff: { place: 25, icon: 'box', notAtCounter: true },
  },
  integrations: {
    path: '/integrations',
    label: 'Integrations',
    icon: 'plug',
    for: administers,
    offlineCopy: false,
    staff: { icon: 'cog' },
  },
} as const satisfies PageRows;
