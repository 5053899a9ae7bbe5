import { useEffect, useRef } from 'react';

const LOOK_AGAIN_MS = 50;
const PATIENCE_MS = 2_000;

/** Brings a setting into view by its name and gives it the focus. Pages that ask the app for something draw themselves a little later. */
export function useShownSetting(page: string, name: string | undefined) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!name) return;
    const startedAt = performance.now();
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      const title = [...(place.current?.querySelectorAll('b, h2, h3') ?? [])].find(
        (element) => element.textContent === name,
      );
      const line = title?.closest('.setting, .tick, .section-head, .detail-heading') ?? title;
      if (!line) {
        if (performance.now() - startedAt < PATIENCE_MS) timer = setTimeout(look, LOOK_AGAIN_MS);
        return;
      }
      line.scrollIntoView({ block: 'center' });
      line.classList.add('shown-setting');
      timer = setTimeout(() => line.classList.remove('shown-setting'), PATIENCE_MS);
      const control = line.matches('button')
        ? line
        : (line.querySelector('button, input, textarea') ??
          line.nextElementSibling?.querySelector('button, input, textarea'));
      if (control instanceof HTMLElement) control.focus({ preventScroll: true });
    };
    look();
    return () => clearTimeout(timer);
  }, [page, name]);
  return place;
}
