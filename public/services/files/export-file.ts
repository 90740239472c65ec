import { say } from '../../core/phrases.ts';
import { saveFile } from '../../core/save-file.ts';
import { toast } from '../../core/toast.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** A row of a table that leaves as a file. The names of the first row's cells are the headings. */
export type ExportRow = Readonly<Record<string, unknown>>;

/** Hands an export to the person, and tells them when that fails: whoever asked for it needn't wait. True when they have it. */
export async function handOverExport(content: BlobPart, type: string, name: string): Promise<boolean> {
  try {
    // Document numbers and ranges in a name may hold what a file's name can't.
    const { status } = await saveFile(new Blob([content], { type }), name.replace(/[/\\]/g, '_'));
    if (status === 'canceled') toast('Export cancelled');
    return status !== 'canceled';
  } catch (error) {
    toast(['Export failed: {reason}', { reason: reasonOf(error, say('unknown error')) }], 'error');
    return false;
  }
}
