/** What became of a document that was handed to the offline engine. A refusal is an answer, never an error. */
export interface AuthorityResult {
  ok: boolean;
  /** The engine was asked. */
  engaged?: boolean;
  /** The document's id. */
  id?: string;
  /** The figures that the engine posted. */
  result?: unknown;
  /** A refusal's code or sentence. */
  reason?: string;
  /** The refusal itself, which may ask something. */
  refusal?: unknown;
  /** The sentence of a refusal whose reason is a code. */
  sentence?: string;
  /** Ends when a refused document has been kept as a draft; it may rewrite `reason` then. */
  draftSave?: Promise<boolean>;
}

/** What one sending of the engine's queue did. */
export interface OutboxDrainResult {
  uploaded: number;
  failed: number;
  pending?: number;
  reasons?: readonly string[];
  error?: string;
  /** Nothing was sent: this device has not yet stored its own copy of a sale or purchase. */
  held?: 'counter-save-unconfirmed';
  /** No book is open. */
  skipped?: 'no-local';
}
