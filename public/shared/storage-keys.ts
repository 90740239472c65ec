import type { TenantIdentity } from './tenant-identity.ts';

type Person = Pick<TenantIdentity, 'tenantId' | 'userId'>;

/**
 * Every key under which the pages keep something in the browser's storage. The names are public: stored data of earlier
 * releases lies under them. The value is text, or JSON text where the line says so.
 */

/** Local storage, one value for the device, whoever signs in. */
export const localKeys = {
  // How the pages look and speak
  /** "light", "dark" or "system"; read before the first paint. */
  theme: 'vq-theme',
  /** "light" or "dark": the choice made on the settings page. */
  themePreference: 'theme_preference',
  language: 'dodevav.language',
  briefingLanguage: 'zarlen.briefingLanguage',
  /** The language in which customers were written to last. */
  customerLanguage: 'zarlen.customerLanguage',
  /** "true" or "false": fewer animations and no sync by itself. */
  ecoMode: 'eco_mode',
  /** JSON: user id to "simple" or "professional". */
  interfaceModes: 'dodevav_interface_mode_v1',
  /** "off", or no key: whether queued records are sent, and changes fetched, when the connection is back. */
  autoUpload: 'dodevav.autoUpload',
  autoPull: 'dodevav.autoPull',
  /** "on", or no key. */
  developerTools: 'zarlen:developer-tools',
  /** JSON: menu group to whether it is open. */
  openMenuGroups: 'korvel.nav.openGroups',
  menuScroll: 'korvel.nav.scrollTop',
  /** JSON: item ids in the person's order. */
  quickCreateOrder: 'qc_item_order',
  sitePrivacy: 'zarlen-site-privacy',
  persistenceAsked: 'dodevav_persist_asked',
  storageAdviceDismissed: 'dodevav_storage_advice_dismissed',
  /** JSON: error texts of the last start. */
  bootErrors: 'boot_errors',

  // Sign-in
  /** JSON: who may open the device book without a connection. Holds no credential. */
  offlineIdentity: 'zarlen_cached_auth',
  /** JSON: the server's last answer about the person. */
  cachedUser: 'zarlen_cached_user',
  /** "1" until the server has confirmed a sign-out. */
  logoutPending: 'zarlen_logout_pending',
  /** When somebody last touched any tab, in milliseconds since 1970. */
  lastActivity: 'zarlen_last_activity',
  lastEmail: 'dodevav_lastEmail',
  lastBusinessName: 'dodevav_lastTenant',
  signUpCurrency: 'dodevav_currency',
  /** JSON: details of the sign-up that the server hasn't saved yet, with its `tenantId`, or the `email` until it is answered. */
  signUpProfile: 'dodevav_profile',
  /** The email whose newest recovery codes nobody has confirmed to keep. */
  unsavedCodes: 'zarlen:unsaved-recovery-codes',

  // Who this device is: three ids for three readers, never to be exchanged
  /** The id under which the first person of this install uploads. */
  uploadDevice: 'dodevav_device_id',
  /** JSON: user id to upload device id. */
  uploadDevices: 'dodevav_device_ids_v2',
  /** Milliseconds since 1970: the server's latest stamp that this device's slow clock had not reached. */
  serverTimeSeen: 'dodevav_server_time_seen',
  /** Milliseconds since 1970: about when the server answered last, by its own clock. */
  serverTimeLast: 'zarlen_server_time_last',
  /** "1" while the server still works out what thousands of sales have cost. */
  costsWaiting: 'zarlen_costs_waiting',
  registeredDevice: 'dodevav_deviceId',
  /** "true" after the server took the registration. */
  deviceRegistered: 'dodevav_deviceRegistered',
  syncClientDevice: 'device_id',

  // Till, documents, sync
  /** JSON: paths of shared files that are still to be deleted from the phone's cache. */
  stagedFiles: 'dodevav_staged_pdfs_v1',
  olderPendingOperations: 'sync_pending_operations',

  // Left by earlier releases: read once or removed, never written
  olderDeviceIdentity: '__zarlen_device_id',
  olderSession: 'dodevav_session_v1',
  olderToken: 'zarlen_auth_token',
  oldestToken: 'auth_token',
  olderSealingKey: '__zarlen_encryption_key',
} as const;

/** Session storage: ends with the tab. */
export const sessionKeys = {
  /** JSON: the `TenantIdentity` of the tab, so that a reload finds its business. */
  identity: 'zarlen_auth_context',
  /** "1": nobody has been told yet that the person was signed out for being away. */
  endedIdle: 'zarlen_ended_idle',
  /** "1": the server ended the session, and the sign-in that comes next has to say so. */
  endedByServer: 'zarlen_ended_by_server',
  /** JSON: where somebody of the staff was when their session ended by itself, and what they had begun to enter. */
  leftPlace: ({ tenantId, userId }: Person) => `zarlen.left.place:${tenantId}:${userId}`,
  /** JSON: the address of the page on the screen, with the filters and the tab chosen there. */
  pageChoices: ({ tenantId, userId }: Person) => `zarlen.page.choices:${tenantId}:${userId}`,
  /** JSON. */
  auditFilters: ({ tenantId, userId }: Person) => `zarlen.audit.filters:${tenantId}:${userId}`,
  olderToken: 'zarlen_auth_token',
  oldestToken: 'auth_token',
} as const;

/**
 * Local storage, one value for each business. These are the first halves: `ZarlenTenantSession.key` makes the key of
 * the business that is signed in, `businessKey` that of a given one.
 */
export const businessKeys = {
  /** JSON: the shell's book, as the vault keeps it. */
  book: 'dodevav_book_v1',
  /** "1" if Home led to the business's setup when it was opened last. */
  setupOpen: 'zarlen_setup_open',
  /** "1" while the owner has emptied the book on purpose. */
  cleared: 'dodevav_cleared_v1',
  pullCursor: 'dodevav_pull_cursor_v1',
  dataEpoch: 'dodevav_data_epoch_v1',
  /** "1": the book waits for a rebuild. "rebuilding": it is under way. */
  recoveryRequired: 'dodevav_recovery_required_v1',
  /** JSON. */
  rebuild: 'dodevav_rebuild_v1',
  /** JSON: list of the kept records. */
  quarantineIndex: 'dodevav_quarantine_index_v1',
  /** Vault key of a kept record; a colon and the time of keeping follow. */
  quarantine: 'dodevav_quarantine_v1',
  /** JSON. */
  letterhead: 'dodevav.letterhead',
  /** JSON: the switches of the settings page, the type of business and its taxes, for a browser that keeps no book. */
  switches: 'dodevav.switches',
  /** JSON: what cashiers may do to a price. */
  counterPolicy: 'dodevav.counterPolicy',
  /** JSON: how the owner wants amounts written. */
  moneyLook: 'dodevav.moneyLook',
  /** How far the older store has read the server's changes. */
  olderSyncCursor: 'sync_cursor',
  /** JSON: the `DeviceIdentity` that writes this business's book. */
  deviceIdentity: '__zarlen_device_id',
} as const;

export function businessKey(base: string, tenantId: string): string {
  return `${base}:${encodeURIComponent(tenantId)}`;
}

/** Local storage, one value for each business, person or record, with the ids written as they are. */
export const ownedKeys = {
  /** The server id of the location from which this till sells. */
  tillLocation: (tenantId: string) => `dodevav.tillLocation:${tenantId}`,
  /**
   * JSON: the last number that this device gave to a document of each kind, `till`, which one of the business it is, and `sale`, the
   * last number that the server gave a sale made here.
   */
  documentNumbers: (tenantId: string) => `zarlen.numbers:${tenantId}`,
  /** Days, as text. */
  bankWindow: (tenantId: string) => `zarlen.bank.window:${tenantId}`,
  /** JSON: module id to what the server says of it. */
  moduleInfo: (tenantId: string) => `zarlen-module-info|${tenantId}`,
  /** JSON. */
  reportsRange: ({ tenantId, userId }: Person) => `zarlen.reports.range:${tenantId}:${userId}`,
  /** JSON. */
  offlineDownload: ({ tenantId, userId }: Person) => `zarlen-offline-download|${tenantId}|${userId}`,
  /** JSON: how the person likes the screens, and what the server knows of it. */
  ownChoices: (userId: string) => `zarlen.choices:${userId}`,
  /** JSON: the rights of the role, as the server confirmed them. */
  featurePolicy: ({ tenantId, userId, role }: Person & { role: string }) =>
    `zarlen_feature_policy_v1:${tenantId}:${userId}:${role}`,
} as const;
