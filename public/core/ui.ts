import { createModal } from './modal.ts';
import { empty, skeleton, stockBadge } from './placeholders.ts';
import { confirm, reasonPrompt } from './questions.ts';
import { toast } from './toast.ts';

/** How every screen speaks with the person. */
export const ui = { toast, confirm, reasonPrompt, modal: createModal, skeleton, empty, stockBadge };
