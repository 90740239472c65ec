/** The one dialog of the pages, by the name under which other pages and the phone application know it. */
export { closeOnClick, createModal, type Modal, type ModalOptions } from '../core/modal.ts';
