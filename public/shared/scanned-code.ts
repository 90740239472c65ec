/** The code as it stands under the bars. Cameras and some scanners put a zero before the twelve digits of a UPC. */
export const printedCode = (code: string): string => code.replace(/^0(?=\d{12}$)/, '');

/** Whether a text looks like a scanned code, rather than a name. */
export const looksScanned = (text: string): boolean => /^\S*\d{4,}\S*$/.test(text);
