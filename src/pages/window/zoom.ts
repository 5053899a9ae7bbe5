import type { Workspace } from '../state/workspace.ts';

export const ZOOMS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2];

export function zoom({ settings }: Workspace, way: 'in' | 'out'): void {
  const now = settings.config.get()?.zoomLevel ?? 1;
  const zoomLevel = way === 'in' ? ZOOMS.find((step) => step > now) : ZOOMS.findLast((step) => step < now);
  if (zoomLevel) void settings.change({ zoomLevel });
}
