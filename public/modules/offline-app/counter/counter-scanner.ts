/*
 * Puts goods on the bill by barcode or SKU, read by the camera or typed into a sheet that is added
 * to the page once, at install. Both ways end in the same lookup and the same check that the bill
 * grew, and a refusal is written in the sheet's status line. The camera way waits several times,
 * for the stream, the playback, the reader and each detection. A shared counter tells it after
 * such waits whether a stop or a newer start has overtaken it.
 */
import { personsPlace } from '../../../core/persons-place.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { answers, button, field, mainButton, sheet, sub } from '../../../services/shell-assets/parts.ts';
import { barcodeReader, stopTracks } from '../../../services/till/shell-pos-scanner.ts';
import { goodsWithCode, SEVERAL_WITH_CODE } from '../../../shared/scanned-code.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Adding an item by its barcode: by camera, or typed. */
export interface ScannerFunctions {
  startPosScanner(): Promise<void>;
  /** Turns the camera off. Harmless at any time. */
  stopPosScanner(): void;
  /** Adds the one item with this code or barcode; true when the bill grew. */
  addScannedItem(code: string): boolean;
  /** The one item with this code or barcode, or a sentence that says why there is none. */
  itemByBarcode(code: string): StockItem | string;
}

declare module '../context.ts' {
  interface ShellFunctions extends ScannerFunctions {}
}

const SHEET = sheet(
  'posScanSheet',
  {
    title: 'Scan an item',
    titleId: 'posScanT',
    lead: sub('Point the camera at a barcode, or enter the barcode or SKU.'),
  },
  `<video id="posScanVideo" class="hide" playsinline muted></video>
  <p class="hint" id="posScanStatus" role="status" aria-live="polite"></p>
  ${field('posScanCode', 'Barcode or SKU', 'type="text" inputmode="text" autocomplete="off" data-no-voice data-no-draft')}
  ${answers(button('Close', 'id="posScanClose" data-close'), mainButton('Add item', 'id="posScanAdd"'))}`,
);

export function installScanner(shell: Shell): ScannerFunctions {
  const { $, root, platform } = shell;
  root.insertAdjacentHTML('beforeend', SHEET);
  const code = $<HTMLInputElement>('#posScanCode');
  const video = $<HTMLVideoElement>('#posScanVideo');
  /** Counts the starts and stops. Whoever waited for something goes on only while his number is the newest. */
  let posScanToken = 0;
  let camera: MediaStream | undefined;
  // Does nothing until a frame is asked for, so that a stop before the first start can call it
  // too.
  let cancelFrame = () => {};

  const status = (phrase: Phrase) => tell($('#posScanStatus'), phrase);

  function typeInstead(phrase: Phrase, place = personsPlace()): void {
    status(phrase);
    place.leadTo(code);
  }

  async function startPosScanner(): Promise<void> {
    const permissions = globalThis.ZarlenPermissions;
    if (!permissions || !video || !globalThis.navigator?.mediaDevices) {
      typeInstead('Camera barcode scanning is unavailable here. Enter a barcode or SKU below.');
      return;
    }
    posScanToken += 1;
    const token = posScanToken;
    const isOver = () => token !== posScanToken;
    const place = personsPlace();
    try {
      const stream = await permissions.openCamera({ facingMode: { ideal: 'environment' } });
      // A stop during the wait found no stream in `camera` yet, so this late one has to be turned
      // off here or it would keep running.
      if (isOver()) return stopTracks(stream);
      camera = stream;
      video.srcObject = stream;
      video.classList.remove('hide');
      await video.play();
      const reader = await barcodeReader();
      if (isOver()) return;
      status('Align a barcode in the camera view.');

      /** The code that was refused last: it may lie before the camera for a while, and is refused once. */
      let refused: string | undefined;
      // Asks for the next frame only after a detection has ended, so two never overlap within one
      // start. An added item ends the loop. Only the last refused code is remembered: A, A, B, A
      // is looked up as A, B, A.
      const look = async () => {
        if (isOver()) return;
        try {
          const [found] = await reader.detect(video);
          if (isOver()) return;
          if (found && found.rawValue !== refused) {
            if (addScannedItem(found.rawValue)) return;
            refused = found.rawValue;
          }
          cancelFrame = platform.timers.nextFrame(look);
        } catch {
          // No further frame is asked for, so reading ends here and typing remains.
          if (!isOver()) status('Camera could not read the barcode. Enter its code below.');
        }
      };
      cancelFrame = platform.timers.nextFrame(look);
    } catch (error) {
      if (isOver()) return;
      const isRefused = error instanceof Error && 'code' in error && String(error.code).startsWith('PERMISSION_');
      typeInstead(isRefused ? error.message : 'Camera unavailable. Enter a barcode or SKU below.', place);
    }
  }

  function stopPosScanner(): void {
    // Raised first, so that whatever still waits finds itself outdated. Cancelling the frame alone
    // wouldn't reach a detection that is already under way.
    posScanToken += 1;
    cancelFrame();
    stopTracks(camera);
    camera = undefined;
    if (!video) return;
    video.srcObject = null;
    video.classList.add('hide');
  }

  function itemByBarcode(text: string): StockItem | string {
    // A second match is enough to refuse: which of the two is meant can't be told from the code.
    const [item, another] = goodsWithCode(text, shell.liveItems());
    if (another) return SEVERAL_WITH_CODE;
    return item ?? 'No item has this code on this device. If it is new, sync and try again.';
  }

  function addScannedItem(text: string): boolean {
    const wanted = text.trim();
    const item = wanted ? itemByBarcode(wanted) : 'Enter a barcode or SKU.';
    if (typeof item === 'string') {
      status(item);
      return false;
    }
    // The quantity before and after tells whether the line was added. From undefined to 1 the bill
    // grew; from 3 to 3 it didn't, and the person is told that stock is short.
    const before = shell.inCart(item.c)?.q;
    shell.addLine(item.c);
    if (shell.inCart(item.c)?.q === before) {
      status(['{item} has no more stock available.', { item: item.n }]);
      return false;
    }
    shell.closeSheets();
    shell.toast(['Added {item} to the bill', { item: item.n }]);
    return true;
  }

  function addTyped(): void {
    // After a refusal the text is selected, so the next entry replaces it.
    if (!addScannedItem(code?.value ?? '')) code?.select();
  }

  $('#posScan')?.addEventListener('click', () => {
    shell.tap();
    shell.closeSheets();
    if (code) code.value = '';
    $('#posScanStatus')?.replaceChildren();
    shell.sheet('#posScanSheet', true);
    void startPosScanner();
  });
  $('#posScanAdd')?.addEventListener('click', addTyped);
  code?.addEventListener('keydown', (event) => {
    // While an input method is composing, Enter confirms its text and must not add the item.
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    addTyped();
  });

  return { startPosScanner, stopPosScanner, addScannedItem, itemByBarcode };
}
