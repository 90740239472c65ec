declare global {
  /** There while the New Sale form is open. */
  var DodevaValeDraft: { flush(): Promise<unknown> } | undefined;
}

/**
 * Stores what is typed into an open New Sale form. Call it before every call that the server may answer with the end of
 * the session, because the form goes with it; fails when the draft could not be stored.
 */
export async function storeOpenSale(): Promise<void> {
  await globalThis.DodevaValeDraft?.flush();
}
