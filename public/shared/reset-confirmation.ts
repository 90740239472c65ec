/** The server clears a business's books only for a request that says exactly this: no slip can send it. */
export const RESET_CONFIRMATION = 'CLEAR-ALL-THESE-BOOKS';
