const OVERRIDES = /[\u202d\u202e]/g;

/** Text without the signs that turn round whatever follows them: after a name that ends in one, 150 would read 051. */
export const withoutOverrides = (text: string): string => text.replace(OVERRIDES, '');
