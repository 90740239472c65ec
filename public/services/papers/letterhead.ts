import { countryOf } from '../../../packages/shared/countries.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { KeyValueStore } from '../../platform/platform.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';
import { fromBase64 } from '../../shared/base64.ts';
import { businessKeys } from '../../shared/storage-keys.ts';

/** Under whose name a document goes out. What the business has not entered stays empty: nothing is ever made up. */
export interface DocumentIdentity {
  readonly name: string;
  /** The registered name; it may be the same. */
  readonly legalName: string;
  /** An inline image, or empty. */
  readonly logo: string;
  readonly contact: readonly string[];
  readonly registration: readonly string[];
  readonly footer: string;
}

/** The settings that make a letterhead. */
const FIELDS = [
  'business_name',
  'legal_name',
  'logo',
  'address',
  'phone',
  'business_email',
  'website',
  'ntn',
  'strn',
  'tax_id',
  'country_code',
  'registration_number',
  'document_footer',
] as const;

export type LetterheadSettings = Readonly<Partial<Record<(typeof FIELDS)[number], unknown>>>;

/** The copy of the letterhead that this device keeps, for documents without a connection. */
export interface IdentityCache {
  /** False when it could not be kept. Give it only settings that the server confirmed for this business. */
  save(settings: Readonly<Record<string, unknown>> | null | undefined): boolean;
  /** Null when there is none of this very business. */
  read(): LetterheadSettings | null;
  clear(): void;
}

/** What the PDF writer makes of a picture. */
interface PdfImage {
  readonly width: number;
  readonly height: number;
}

/** The PDF that is being written, as far as pictures go. */
interface PictureHost<Image extends PdfImage> {
  embedPng(bytes: Uint8Array): Promise<Image>;
  embedJpg(bytes: Uint8Array): Promise<Image>;
}

export const IDENTITY_CACHE_KEY = businessKeys.letterhead;

/** A picture of 256 KB, as text. */
const LONGEST_LOGO = 350_000;
const LOGO = /^data:image\/(png|jpeg);base64,([A-Za-z0-9+/]+={0,2})$/;

/** The logo if it is a picture that every document can show; otherwise empty. */
export function safeLogo(value: unknown): string {
  const text = String(value ?? '').trim();
  return text.length <= LONGEST_LOGO && LOGO.test(text) ? text : '';
}

export function documentIdentity(
  settings: LetterheadSettings | null | undefined,
  fallbackName: unknown = '',
): DocumentIdentity {
  const of = (name: (typeof FIELDS)[number], label = '') => {
    const value = clean(settings?.[name]);
    return value && label + value;
  };
  const { taxNumbers } = countryOf(settings?.country_code);
  return Object.freeze({
    name: of('business_name') || clean(fallbackName),
    legalName: of('legal_name'),
    logo: safeLogo(settings?.logo),
    contact: Object.freeze([of('address'), of('phone', 'Tel: '), of('business_email'), of('website')].filter(Boolean)),
    registration: Object.freeze(
      [
        ...taxNumbers.map(({ setting, printed }) => of(setting, `${printed}: `)),
        of('registration_number', 'Reg. No: '),
      ].filter(Boolean),
    ),
    footer: of('document_footer'),
  });
}

/** The letterhead of the business that is signed in. */
export function currentLetterhead(settings: LetterheadSettings | null | undefined): DocumentIdentity {
  const me: object = globalThis.__ZARLEN_ME__ ?? {};
  const { businessName, shop_name } = me as { businessName?: unknown; shop_name?: unknown };
  return documentIdentity(settings, businessName || shop_name);
}

/** The head of a printed page. `safe` makes text safe for markup. */
export function identityHeaderHtml(
  identity: DocumentIdentity | null | undefined,
  safe: (value: unknown) => string,
): string {
  if (!identity) return '';
  const { name, logo } = identity;
  const text = (value: string) => safeHtml(safe(value));
  const picture = logo && html`<img src="${text(logo)}" alt="">`;
  const heading = name && html`<h1>${text(name)}</h1>`;
  const lines = linesBelowName(identity, '  ·  ').map((line) => html`<p><bdi>${text(line)}</bdi></p>`);
  return html`<div class="doc-identity" data-no-i18n>${safeHtml([picture, heading, ...lines].join(''))}</div>`;
}

export function identityFooterHtml(
  identity: DocumentIdentity | null | undefined,
  safe: (value: unknown) => string,
): string {
  if (!identity?.footer) return '';
  return html`<p class="doc-identity-footer" data-no-i18n><bdi>${safeHtml(safe(identity.footer))}</bdi></p>`;
}

/** What stands below the name in a PDF. */
export const pdfIdentityLines = (identity: DocumentIdentity): string[] => linesBelowName(identity, ' · ');

/** The document under this letterhead; the one that was given stays as it is. */
export function withPdfIdentity<Model extends Pick<AccountingDocumentModel, 'business'>>(
  model: Model,
  identity: DocumentIdentity | null | undefined,
): Model & Pick<AccountingDocumentModel, 'identity'> {
  if (!identity) return model;
  const { name, logo, footer } = identity;
  return { ...model, business: name || model.business, identity: { logo, lines: pdfIdentityLines(identity), footer } };
}

/** Puts the logo into a PDF and says how large to draw it: never larger than it is. Null when it can't be drawn. */
export async function embedLogo<Image extends PdfImage>(
  pdf: PictureHost<Image>,
  logo: string,
  maxWidth = 120,
  maxHeight = 48,
): Promise<{ image: Image; width: number; height: number } | null> {
  const [, type, data = ''] = LOGO.exec(logo) ?? [];
  if (!type) return null;
  try {
    const bytes = fromBase64(data);
    const image = await (type === 'png' ? pdf.embedPng(bytes) : pdf.embedJpg(bytes));
    const { width, height } = image;
    if (!(width > 0 && height > 0)) return null;
    const scale = Math.min(maxWidth / width, maxHeight / height, 1);
    return { image, width: width * scale, height: height * scale };
  } catch {
    // The logo can't be drawn. The letterhead has the business's name in any case.
    return null;
  }
}

export function createIdentityCache(
  storage: Pick<KeyValueStore, 'readJson' | 'write' | 'remove'>,
  tenantKey: (base: string) => string,
  tenantId: string,
): IdentityCache {
  const key = () => tenantKey(IDENTITY_CACHE_KEY);
  return {
    save(settings) {
      if (!tenantId || !settings) return false;
      const given = FIELDS.filter((name) => (settings[name] ?? null) !== null);
      const kept = given.map((name) => [name, name === 'logo' ? safeLogo(settings.logo) : String(settings[name])]);
      return storage.write(key(), JSON.stringify({ tenantId, fields: Object.fromEntries(kept) }));
    },
    read() {
      const copy = storage.readJson(key());
      return isRecord(copy) && copy.tenantId === tenantId && isRecord(copy.fields) ? copy.fields : null;
    },
    clear: () => void storage.remove(key()),
  };
}

/** In one line, whatever was typed or imported. */
const clean = (value: unknown) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();

function linesBelowName({ name, legalName, contact, registration }: DocumentIdentity, joint: string): string[] {
  return [legalName === name ? '' : legalName, ...contact, registration.join(joint)].filter(Boolean);
}
