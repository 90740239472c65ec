/*
 * Holds, as one CSS string, the layout of metric headings and the way the shell answers an open
 * on-screen keyboard and scripted motion on phones. Scripts steer it through a class, data
 * attributes and custom properties.
 */
import { PHONE_SCREEN } from './forest-ledger-page.ts';

/**
 * The shell is 100% high while --workspace-visible-height isn't set. A sheet marked
 * data-mobile-closing stays displayed but takes no taps, so that its way out can still be seen.
 */
export const styles = `
#zarlenRoot .kpi-h {
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: var(--space-2);
}
#zarlenRoot .forest-metric-icon {
  flex: none;
  color: var(--muted);
  line-height: 0;
}
#zarlenRoot .forest-metric-icon > .icon {
  width: 16px;
  height: 16px;
}

@media screen {
  #zarlenRoot .shell {
    height: var(--workspace-visible-height, 100%);
  }
  #zarlenRoot.workspace-keyboard-open :is(.botnav, .sheet) {
    inset-block-end: var(--workspace-keyboard-inset);
  }
  #zarlenRoot.workspace-keyboard-open .sheet {
    max-height: calc(var(--workspace-visible-height) - var(--space-5));
  }
}

@media ${PHONE_SCREEN} {
  #zarlenRoot.workspace-keyboard-open .botnav {
    display: none;
  }
  #zarlenRoot.workspace-keyboard-open .main {
    padding-block-end: var(--space-4);
  }
}

@media ${PHONE_SCREEN} and (prefers-reduced-motion: no-preference) {
  #zarlenRoot[data-mobile-motion-ready] .main {
    overflow-x: hidden;
  }
  #zarlenRoot[data-mobile-motion-ready] .sheetwrap > :is(.sheet, .sheetbg) {
    animation: none;
    transition: none;
  }
  #zarlenRoot[data-mobile-motion-ready] .sheetwrap[data-mobile-closing] {
    display: block;
    pointer-events: none;
  }
}`;
