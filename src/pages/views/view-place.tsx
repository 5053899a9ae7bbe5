import { useEffect, useEffectEvent, useRef } from 'react';
import type { Rectangle } from '../../lib/windows/view-layers.ts';
import { useWorkspace } from '../state/workspace.ts';
import { layersOf } from './layers.ts';

interface ViewPlaceProps {
  label: string;
  /** Where it is, whenever that changes; `isNew` when it had no place before. */
  onPlaced: (bounds: Rectangle, isNew: boolean) => void;
  /** It has no room any more, or is gone. */
  onHidden: () => void;
}

/** Fills its parent and keeps that room free for a view, which the main process lays over it. Give it the view's key. */
export function ViewPlace({ label, onPlaced, onHidden }: ViewPlaceProps) {
  const layers = layersOf(useWorkspace());
  const place = useRef<HTMLButtonElement>(null);
  const tellPlace = useEffectEvent(onPlaced);
  const tellHidden = useEffectEvent(onHidden);
  useEffect(() => {
    const element = place.current;
    if (!element) return undefined;
    let told = '';
    const observer = new ResizeObserver(() => {
      const box = element.getBoundingClientRect();
      const [x, y] = [Math.max(0, Math.round(box.left)), Math.max(0, Math.round(box.top))];
      const bounds = { x, y, width: Math.round(box.right) - x, height: Math.round(box.bottom) - y };
      const now = bounds.width > 0 && bounds.height > 0 ? JSON.stringify(bounds) : '';
      if (now === told) return;
      if (now) tellPlace(bounds, told === '');
      else tellHidden();
      told = now;
    });
    observer.observe(element);
    observer.observe(document.body);
    return () => {
      observer.disconnect();
      if (told) tellHidden();
    };
  }, []);
  return (
    <button
      ref={place}
      type="button"
      className="view-place"
      aria-label={`Go into the page: ${label}`}
      onClick={({ currentTarget }) => layers.enter(currentTarget)}
    />
  );
}
