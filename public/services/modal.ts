/** The one dialog of the hosted front end and of the pages that the shell shows. */
export { closeOnClick, createModal, type Modal, type ModalOptions } from '../core/modal.ts';
