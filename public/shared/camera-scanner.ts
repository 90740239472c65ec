/** Reads barcodes by camera, or typed, one after the other until the person closes it. */
export type OpenCameraBarcodeScanner = (options: { title?: string; onScan?: (code: string) => void }) => unknown;

declare global {
  /** Absent in a version without the scanner: then nobody offers it. */
  var openCameraBarcodeScanner: OpenCameraBarcodeScanner | undefined;
}
