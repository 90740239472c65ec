/** The type that fits a business, judged by the words of its owner. */
export interface TypeAdvice {
  /** A business type id; null when the words say nothing about it. */
  readonly type: string | null;
  readonly label?: string;
  /** The starting set of modules that fits. */
  readonly preset?: string;
  /** The words that decided it. */
  readonly matched: readonly string[];
  /** Other types that fit nearly as well. */
  readonly alternatives: readonly {
    readonly type: string;
    readonly label: string;
    readonly matched: readonly string[];
  }[];
  readonly reason: 'empty' | 'unmatched' | null;
}

export interface ChartAccount {
  readonly code: string;
  readonly name: string;
}

/** An account that a kind of business usually needs. */
export interface HeadSuggestion {
  readonly key: string;
  readonly name: string;
  /** Asset, Liability, Equity, Income or Expense. */
  readonly type: string;
  /** A sentence for a shopkeeper. */
  readonly why: string;
  /** The account of the chart that holds it already. */
  readonly present: ChartAccount | null;
  /** The next free code for a missing head; null when there is none left. */
  readonly code: string | null;
}

/** Knows the usual kinds of business and their account heads. Asks nobody and changes nothing. */
export interface BusinessAdvisor {
  classify(description: unknown): TypeAdvice;
  heads(type: string, chart?: readonly ChartAccount[]): readonly HeadSuggestion[];
  label(type: string): string | null;
  readonly types: readonly { readonly id: string; readonly label: string; readonly preset: string }[];
}

declare global {
  var ZarlenBusinessAdvisor: BusinessAdvisor | undefined;
}
