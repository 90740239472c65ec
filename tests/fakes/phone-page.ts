/** Runs in the page before its first script and turns the browser into the phone application. */
import { fakePhone, type PhoneControls } from './phone.ts';
import { indexedDisk } from './phone-disk.ts';

declare global {
  var ZarlenPhoneTest: PhoneControls | undefined;
}

const { bridge, controls } = fakePhone({ disk: indexedDisk() });
globalThis.ZarlenPhone = bridge;
globalThis.ZarlenPhoneTest = controls;
