/** Stands wherever people make a backup. */
export const BACKUP_LIMITS =
  'A backup opens only in the business it was taken from. If the server is lost, only a copy of its data folder brings everything back: whoever runs it keeps one.';
