/*
 * Opens a test shell with one form sheet and the sections that entry forms rely on, and returns
 * the means to fill it in and save. openForms stubs the globals for session, uploader and
 * accounts, then adds fixed answers for other parts of the shell, which a test can replace through
 * its second argument. The helpers work on the markup itself: they set fields, press the button
 * and read the message a user would see. The stubs last until closeForms removes them.
 */
import { vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import type { Phrase } from '../../../public/core/phrases.ts';
import type { Section } from '../../../public/modules/offline-app/context.ts';
import { installEntryForms } from '../../../public/modules/offline-app/forms/entry-forms.ts';
import { installLocalDocuments } from '../../../public/modules/offline-app/forms/local-documents.ts';
import { installSheets } from '../../../public/modules/offline-app/frame/sheets.ts';
import { installRecordMarks } from '../../../public/modules/offline-app/sync/record-marks.ts';
import { installUpload } from '../../../public/modules/offline-app/sync/upload.ts';
import { createMoney } from '../../../public/shared/money.ts';
import { openShell } from './shell.ts';

const FORM = `<div class="sheetwrap" id="formSheet"><h4 id="formT"></h4><p id="formS"></p>
  <div id="formBody"></div><button id="formSave"></button></div>`;

/** The ids that records and documents get, in their order. */
export const uid = (at: number) => `00000000-0000-4000-8000-${String(at).padStart(12, '0')}`;

/** The sheet of the entry forms with those under test. End the test with `closeForms`. */
export function openForms(sections: readonly Section[], more: ReturnType<Section> = {}) {
  // The session and Money hand out this same object, so a change that a test makes to it later is
  // seen by both.
  const business = { tenantId: 't1', userId: 'u1', role: 'owner', currency: 'PKR' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => business, generation: () => 1 });
  // Signed out by default. A test that needs the server stubs this again after openForms.
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => false, nextHlc: () => 'now' });
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true, accountPostings: () => null });
  const go = vi.fn();
  let ids = 0;
  const ground: Section = ({ toast }) => ({
    persist: vi.fn(),
    persistNow: async () => true,
    bookLocked: () => false,
    go,
    saySaved: async (phrase: Phrase) => toast(phrase),
    newUid: () => uid(++ids),
    taxRegistrationOn: () => 'registered',
    taxCountryToday: () => 'PK',
    moduleIsEnabled: () => true,
    ...more,
  });
  const shell = openShell(FORM, [
    installSheets,
    installRecordMarks,
    installUpload,
    installLocalDocuments,
    installEntryForms,
    ground,
    ...sections,
  ]);
  vi.stubGlobal(
    'Money',
    createMoney({ engine: () => ({ getCurrency, Money: MoneyValue }), identities: () => [business] }),
  );
  shell.S.cur = 'PKR';
  const field = (name: string) => shell.$<HTMLInputElement>(`#form-${name}`);
  return {
    shell,
    go,
    field,
    business,
    said: () => shell.$('#toast')?.textContent,
    isOpen: () => shell.$('#formSheet')?.classList.contains('on'),
    write(values: Readonly<Record<string, string>>) {
      for (const [name, value] of Object.entries(values)) {
        const control = field(name);
        // A misspelt name fails right here and not later as a puzzling message from the form.
        if (!control) throw new Error(`There is no field "${name}"`);
        control.value = value;
        // Both events bubble, as they do from a real control, so listeners higher up in the sheet
        // hear them too.
        for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
      }
    },
    async save() {
      shell.$('#formSave')?.click();
      // A timer runs after the promises that are already settled, so a save that waits for nothing
      // slower has ended by then.
      await new Promise((settled) => setTimeout(settled));
    },
  };
}

export function closeForms() {
  vi.unstubAllGlobals();
  // unstubAllGlobals restores just what stubGlobal has set, so this one is removed separately.
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
}
