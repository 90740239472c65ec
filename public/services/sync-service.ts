/** Its address is known to other pages and the phone application. */
export * from './older/sync-service.ts';
