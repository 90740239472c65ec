/** Marks a question that comes without its body, and in the answer how many bytes that may have. */
export const ASKED_FIRST = 'x-asked-first';
