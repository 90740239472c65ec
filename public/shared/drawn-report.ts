/** A report as it stands on the screen: everything in it is text for the eye. */
export interface DrawnReport {
  /** The report's title; `sub` says what it covers. */
  readonly n: string;
  readonly sub: string;
  readonly cols: readonly ReportColumn[];
  readonly rows: readonly ReportRow[];
}

export interface ReportColumn {
  readonly h: string;
  /** The column holds figures. */
  readonly n?: boolean | 0 | 1;
}

export interface ReportRow {
  readonly c: readonly (string | number)[];
  /** What kind of row it is; absent for an ordinary one. */
  readonly k?: 'grp' | 'warn' | 'total';
  /** The row's first cell stands under a heading. */
  readonly ind?: 1;
  /** The ledger behind it: "ac:", "cu:" or "su:" with the code of an account, customer or supplier. */
  readonly led?: string | undefined;
}

/** A report of the shell with what its card says of it. */
export interface ShellReport extends DrawnReport {
  /** A line of description, the group that it is listed under, and its icon. */
  readonly d: string;
  readonly g: string;
  readonly i: string;
}

/** The reports that were drawn last, by their keys. */
export interface ReportState {
  R?: Readonly<Record<string, DrawnReport>>;
}
