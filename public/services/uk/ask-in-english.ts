import { createModal } from '../../core/modal.ts';
import { confirm, type Question } from '../../core/questions.ts';
import { keepEnglish } from './keep-english.ts';

/** True only when the person pressed the confirming button. The dialog is in English whatever language they read. */
export const askInEnglish = (question: Question): Promise<boolean> =>
  confirm({ danger: false, ...question }, (markup, options) => {
    const modal = createModal(markup, options);
    keepEnglish(modal.el);
    return modal;
  });
