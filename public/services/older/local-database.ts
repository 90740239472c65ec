/** What is left of the older way to work without the server, together: for other pages and the phone application. */
export { OfflineAdapter } from './local-database-adapter.ts';
export { Outbox } from './local-database-outbox.ts';
export { LegacyLocalDatabase } from './local-database-store.ts';
