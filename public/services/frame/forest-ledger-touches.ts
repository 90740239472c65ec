import { drawing } from '../../core/icons.ts';

/** The strokes of the icon on each figure card of the dashboard, on a field of 24 by 24. */
const FIGURE_ICONS: Readonly<Record<string, string>> = {
  kpiToday: 'M3.5 20h17M7 16.5v-5M12 16.5V5M17 16.5V9',
  kpiMtd: 'M3.5 17l6-6 4 4 7-8M15.5 7h5v5',
  kpiExp: 'M6 3.5h12v17H6ZM9 8h6M9 12h6M9 16h3.5',
  kpiGp: 'M4 4v16h16M7.5 15.5l3.5-4 3 2.5 5-6.5',
  kpiDeb: 'M8.5 8a3.5 3.5 0 1 0 7 0a3.5 3.5 0 1 0-7 0M5 20c0-3.6 2.9-6 7-6s7 2.4 7 6',
  kpiCred: 'M5 20.5v-17h14v17M3 20.5h18M10 20.5v-5h4v5M9 7.5h1M14 7.5h1M9 11.5h1M14 11.5h1',
};

export function addFigureIcons(root: Element): void {
  for (const [id, strokes] of Object.entries(FIGURE_ICONS)) {
    const icon = document.createElement('span');
    icon.className = 'forest-metric-icon';
    icon.setAttribute('aria-hidden', 'true');
    icon.innerHTML = drawing(id, strokes);
    root.querySelector(`#${id}`)?.closest('.kpi')?.querySelector('.kpi-h')?.append(icon);
  }
}

/** The chip says more than its one word: it opens what is known about the connection. */
export function equipConnectionChip(root: Element): void {
  const chip = root.querySelector<HTMLElement>('#connChip');
  if (!chip) return;
  chip.tabIndex = 0;
  const attributes = {
    role: 'button',
    'aria-label': 'Connection, and what is uploaded',
    // Its word, then its name: who speaks to the device says what stands there.
    'aria-labelledby': 'connLbl connChip',
    'aria-haspopup': 'dialog',
    'aria-controls': 'connSheet',
  };
  for (const [name, value] of Object.entries(attributes)) chip.setAttribute(name, value);
  chip.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    if (!event.repeat) chip.click();
  });
}
