/** A backup that the server has checked, for whom and in which sign-in. */
export interface VerifiedBackup {
  readonly backup: object;
  readonly tenantId: string;
  readonly generation: number;
}

/** What the daily pages keep between two steps. */
export interface DailyState {
  /** Waits for the person to confirm its restore. */
  pendingVerifiedBackup?: VerifiedBackup | null;
}
