/** A report as it stands on the screen: everything in it is text for the eye. */
export interface DrawnReport {
  /** Its title, and the line that says what it covers. */
  readonly n: string;
  readonly sub: string;
  /** Each column's heading; `n` marks a column of figures. */
  readonly cols: readonly { readonly h: string; readonly n?: boolean | 0 | 1 }[];
  /** Each row's cells, and the kind of a row that isn't an ordinary one, such as "total". */
  readonly rows: readonly { readonly c: readonly (string | number)[]; readonly k?: string }[];
}

/** The reports that were drawn last, by their keys. */
export interface ReportState {
  R?: Readonly<Record<string, DrawnReport>>;
}
