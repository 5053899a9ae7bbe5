import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Settings } from './settings.ts';

/** The text size at which every size of the style sheets holds as written. */
const NATURAL_TEXT_SIZE = 13;

const HEADER_HEIGHT = 40;

/** Keeps the document's look in step with the settings and with the system's own preference. */
export function followAppearance(settings: Settings, api: PageApi): void {
  const prefersDark = matchMedia('(prefers-color-scheme: dark)');
  const apply = () => {
    const config = settings.config.get();
    if (!config) return;
    draw(config, prefersDark.matches);
    const ink = getComputedStyle(document.documentElement).getPropertyValue('--ink').trim();
    void api.invoke('app:setWindowControls', ink, HEADER_HEIGHT);
  };
  prefersDark.addEventListener('change', apply);
  settings.config.subscribe(apply);
  apply();
}

function draw(config: AppConfig, systemIsDark: boolean): void {
  const root = document.documentElement;
  root.classList.toggle('dark', config.theme === 'dark' || (config.theme !== 'light' && systemIsDark));
  root.dataset.contrast = config.contrastLevel;
  root.style.setProperty('--text', String(config.appFontSize / NATURAL_TEXT_SIZE));
  if (config.fontFamily)
    root.style.setProperty('--sans', `${JSON.stringify(config.fontFamily)}, "Plex Sans", system-ui, sans-serif`);
  else root.style.removeProperty('--sans');
}
