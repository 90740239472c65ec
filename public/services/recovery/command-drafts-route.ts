import { isDocumentId } from '../document-identity.ts';

/** The forms to which a reviewed command can be handed. */
const FORMS: readonly unknown[] = ['/sales/new', '/purchases', '/payroll', '/manufacturing', '/stock-transfers'];
const MAX_CHARACTERS = 300;

/**
 * The address that leads a reloaded page back to the form with its handed-over draft. Null when the address names no
 * command; fails when it names one in any other form than this.
 */
export function commandRecoveryHash(hash: unknown): string | null {
  if (typeof hash !== 'string' || hash.length > MAX_CHARACTERS) return null;
  const [path, query = '', ...more] = hash.replace(/^#/, '').split('?');
  const parameters = new URLSearchParams(query);
  const command = parameters.get('command');
  if (command === null) return null;
  if (more.length > 0 || !FORMS.includes(path) || [...parameters].length !== 1 || !isDocumentId(command)) {
    throw new Error('The saved command destination is invalid. Re-enter the instruction in the current business.');
  }
  return `#${path}?command=${command}`;
}
