/** Finds the barcodes in what the camera shows. */
export interface BarcodeReader {
  detect(picture: HTMLVideoElement): Promise<readonly { readonly rawValue: string }[]>;
}

interface BarcodeReaderClass {
  new (options: { formats: string[] }): BarcodeReader;
  getSupportedFormats(): Promise<readonly string[]>;
}

declare global {
  /** The browser's own reader, which not every browser has. */
  var BarcodeDetector: BarcodeReaderClass | undefined;
}

/** Turns the camera off. */
export function stopTracks(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** The kinds of barcode that shops print, and those that makers print. */
const FORMATS = ['ean_13', 'ean_8', 'code_128', 'code_39', 'upc_a', 'upc_e', 'qr_code'] as const;

const ENGINE = '/vendor/zxing_reader.wasm';

/** The browser's own reader where it reads goods; else one that is loaded now. */
export async function barcodeReader(): Promise<BarcodeReader> {
  const Own = globalThis.BarcodeDetector;
  const known: readonly string[] = (await Own?.getSupportedFormats().catch(() => [])) ?? [];
  const formats = FORMATS.filter((format) => known.includes(format));
  if (Own && formats.includes('ean_13')) return new Own({ formats });

  const { BarcodeDetector, prepareZXingModule } = await import('barcode-detector/ponyfill');
  prepareZXingModule({ overrides: { locateFile: () => ENGINE } });
  return new BarcodeDetector({ formats: [...FORMATS] });
}
