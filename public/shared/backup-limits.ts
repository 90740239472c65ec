/**
 * How many whole ones the server keeps of each origin. Counted apart, so that those made by hand don't push out the automatic ones;
 * one that isn't whole goes once so many newer ones are.
 */
export const KEPT_BACKUPS = 7;

/** Stands wherever people make a backup. */
export const BACKUP_LIMITS =
  'A backup opens only in the business it was taken from. If the server is lost, only a copy of its data folder brings everything back: whoever runs it keeps one.';
