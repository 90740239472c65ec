import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type InstructionGroup, isLive, isRemaining } from './instruction-group.ts';

let stop = () => {};

/** As long as something is left of several instructions, a button on whatever page is shown leads back to them. */
export function installInstructionContinuation(
  group: InstructionGroup,
  resume: (original: string) => Promise<unknown>,
): void {
  stop();
  if (group.parts.length < 2) return;
  const button = element('button', { type: 'button', class: 'btn', 'data-command-continue': '' });
  button.addEventListener('click', () => {
    if (isLive(group)) resume(group.original).catch((error) => ui.toast(reasonOf(error), 'error'));
  });
  let shown = 0;
  let frame = 0;

  function paint(): void {
    frame = 0;
    if (!isLive(group)) {
      stop();
      return;
    }
    const count = group.steps.filter(isRemaining).length;
    // Each change of the page calls for the next painting.
    if (count !== shown) tell(button, ['Continue instructions ({count})', { count }]);
    shown = count;
    if (count > 0) place(button);
    else button.remove();
  }

  const ask = () => {
    frame ||= requestAnimationFrame(paint);
  };
  const pages = new MutationObserver(ask);
  pages.observe(document.body, { childList: true, subtree: true, attributeFilter: ['class'] });
  group.watch = ask;
  stop = () => {
    stop = () => {};
    pages.disconnect();
    cancelAnimationFrame(frame);
    button.remove();
  };
  ask();
}

/** In the head of the page that is shown, or above a page without one. */
function place(button: HTMLElement): void {
  const page = document.querySelector('#zarlenRoot .page.on') ?? document.getElementById('view');
  const heads = [...(page?.querySelectorAll('.page-head__actions, header.stmt-head, .phead') ?? [])];
  const head = heads.find((one) => one.getClientRects().length > 0);
  if (button.parentElement === (head ?? page)) return;
  if (head) head.append(button);
  else page?.prepend(button);
}
