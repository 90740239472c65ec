import { SOURCE_TYPES, type UKCompanyProfile, type UKSource, VERIFICATIONS } from '../../shared/uk/company-data.ts';
import type { Fields } from '../answers/answer-reading.ts';
import type { UKFrame } from './workspace-frame.ts';

export type CompanySection = 'company' | 'registrations' | 'reporting';

/** What the forms of UK Company work with. */
export interface CompanyView {
  readonly frame: UKFrame;
  readonly configured: boolean;
  readonly profile: UKCompanyProfile;
  /** The unconfirmed change of this section, or one that was refused: its form shows what was typed there. */
  kept(section: CompanySection): Fields | undefined;
  /** The form of a section, which sends what `read` gives. The fields go into it before it is finished. */
  form(section: CompanySection, title: string): { readonly form: HTMLFormElement; finish(read: () => Fields): void };
}

const [SELF, DOCUMENT, ACCOUNTANT, OFFICIAL] = SOURCE_TYPES;
const [SELF_DECLARED, REVIEWED] = VERIFICATIONS;

export interface SourceReader {
  /** The field of the reference, which the caller may require. */
  readonly reference: HTMLInputElement;
  read(): UKSource;
}

/** Where a declaration comes from. A reviewed one names the reviewer and the digest of what they saw. */
export function readSource(
  { frame }: Pick<CompanyView, 'frame'>,
  parent: Element,
  prefix: string,
  source: Partial<UKSource> | null | undefined,
  isRequired = true,
): SourceReader {
  const group = frame.section(parent, `${prefix} source evidence`);
  const grid = frame.grid(group);
  const type = frame.select(
    grid,
    `${prefix} source type`,
    [
      [SELF, 'Self declaration'],
      [DOCUMENT, 'Company document'],
      [ACCOUNTANT, 'Accountant review'],
      [OFFICIAL, 'Official publication'],
    ],
    source?.source_type ?? SELF,
  );
  const reference = frame.field(grid, `${prefix} source reference`, 'text', source?.source_reference, isRequired);
  reference.maxLength = 500;
  const since = frame.field(grid, `${prefix} source effective date`, 'date', source?.source_effective_date);
  const verification = frame.select(
    grid,
    `${prefix} verification`,
    [
      [SELF_DECLARED, 'Self declared — not verified'],
      [REVIEWED, 'Source reviewed — attributed, not certified'],
    ],
    source?.verification_state ?? SELF_DECLARED,
  );
  const reviewer = frame.field(grid, `${prefix} reviewer`, 'text', source?.reviewer);
  const digest = frame.field(grid, `${prefix} evidence SHA-256`, 'text', source?.evidence_sha256);
  digest.maxLength = 64;
  const note = frame.note(group, 'Files stay on this device. Only the selected reference and digest are sent.');
  frame.digestFile(grid, `${prefix} evidence file (hash locally)`, digest, note);

  const require = () => {
    reviewer.required = digest.required = verification.value === REVIEWED;
  };
  verification.addEventListener('change', require);
  require();
  return {
    reference,
    read: () => ({
      source_type: type.value as UKSource['source_type'],
      source_reference: reference.value.trim(),
      source_effective_date: textOrNull(since),
      verification_state: verification.value as UKSource['verification_state'],
      evidence_sha256: digest.value.trim().toLowerCase() || null,
      reviewer: textOrNull(reviewer),
    }),
  };
}

/** What is left empty is null. */
export const textOrNull = ({ value }: { readonly value: string }): string | null => value.trim() || null;
