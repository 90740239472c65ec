import { say } from '../../../core/phrases.ts';
import type { Shell } from '../context.ts';
import { contentOf, enter, typedFields } from './typed-fields.ts';

/** Money out, money in, transfer, payment and receipt. */
const FORM_UNDO_KINDS = ['payout', 'payin', 'xfer', 'pay', 'rcpt'];

/** What stands in the fields of a form, by their ids. */
type FormSnapshot = Record<string, string | boolean>;

/** Undo and redo of what is typed into the entry forms for money. */
export interface FormUndo {
  /** The open form has undo. */
  isOn(): boolean;
  start(kind: string): void;
  /** What was typed before can't be undone any more. */
  restart(): void;
  stop(): void;
}

/** `changed` hears of another form, or another beginning. */
export function createFormUndo({ $ }: Pick<Shell, '$'>, changed: () => void): FormUndo {
  const form = $('#formBody');
  let isOn = false;
  let last: FormSnapshot | null = null;
  let isRestoring = false;

  const fields = () => (form ? typedFields(form) : []);
  const snapshot = (): FormSnapshot => Object.fromEntries(fields().map((field) => [field.id, contentOf(field)]));

  function restoreForm(wanted: FormSnapshot): string | undefined {
    const present = new Map(fields().map((field) => [field.id, field]));
    if (Object.keys(wanted).some((id) => !present.has(id))) {
      return say('This form has changed since; nothing was undone.');
    }
    isRestoring = true;
    try {
      for (const [id, value] of Object.entries(wanted)) {
        const field = present.get(id);
        if (field) enter(field, value);
      }
    } finally {
      isRestoring = false;
      last = snapshot();
    }
    return undefined;
  }

  form?.addEventListener('change', ({ target }) => {
    if (!isOn || isRestoring || !$('#formSheet')?.classList.contains('on')) return;
    const before = last;
    last = snapshot();
    if (!before) return;
    const [label] = (target as Partial<HTMLInputElement>).labels ?? [];
    const name = label?.textContent?.trim() || say('Change');
    globalThis.ZarlenUndo?.record({ scope: 'form', label: name, before, after: last, apply: restoreForm });
  });

  function restart(): void {
    globalThis.ZarlenUndo?.clear('form');
    last = isOn ? snapshot() : null;
    changed();
  }

  return {
    isOn: () => isOn,
    start(kind) {
      isOn = FORM_UNDO_KINDS.includes(kind);
      restart();
    },
    restart,
    stop() {
      if (!isOn && !last) return;
      isOn = false;
      restart();
    },
  };
}
