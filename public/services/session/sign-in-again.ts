import { ApiError } from '../../shared/api-error.ts';
import type { StepUpPost } from '../api/step-up.ts';

/** Asks for the password alone: the page stays as it is, with what is open or waits on it. */
export async function signInAgain(email: string | undefined): Promise<boolean> {
  const { DodevaVtepUp: dialog, ZarlenUploader: uploader } = globalThis;
  if (!dialog || !uploader || !email) return false;
  const prove: StepUpPost = async (_path, { password, code }) => {
    const askCode = (problem: string) => {
      if (!code || problem) throw new ApiError(problem, { code: code ? undefined : 'MFA_CODE_REQUIRED' });
      return code;
    };
    await uploader.signIn(email, password, { askCode });
  };
  return dialog.ask(prove, 'Enter your password to continue.');
}
