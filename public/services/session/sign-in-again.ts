import { ApiError } from '../../shared/api-error.ts';
import type { StepUpPost } from '../api/step-up.ts';

/**
 * Signs the same person in again: they enter nothing but their password, and the page stays as it is, with what is open or waits on
 * it. False when they gave up.
 */
export async function signInAgain(email: string | undefined): Promise<boolean> {
  const { DodevaVtepUp: dialog, ZarlenUploader: uploader } = globalThis;
  if (!dialog || !uploader || !email) return false;
  // The dialog that asks for a password sends it to a path of its own choice. Here a whole sign-in stands in for that request.
  const prove: StepUpPost = async (_path, { password, code }) => {
    // The dialog shows its field for the code once this fails for want of one.
    const askCode = (problem: string) => {
      if (!code || problem) throw new ApiError(problem, { code: code ? undefined : 'MFA_CODE_REQUIRED' });
      return code;
    };
    await uploader.signIn(email, password, { askCode });
  };
  return dialog.ask(prove, 'Enter your password to continue.');
}
