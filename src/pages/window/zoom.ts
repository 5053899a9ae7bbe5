/*
 * Moves the stored zoom level to the next step up or down, counting from 1 while no settings are
 * loaded.
 */
import { PLAIN_SETTINGS } from '../../lib/settings/plain-settings.ts';
import type { Workspace } from '../state/workspace.ts';

const { steps } = PLAIN_SETTINGS.zoomLevel;

export function zoom({ settings }: Workspace, way: 'in' | 'out'): void {
  const now = settings.config.get()?.zoomLevel ?? 1;
  // Finds the nearest step only while `steps` ascends; past either end it finds none, and nothing
  // changes.
  const zoomLevel = way === 'in' ? steps.find((step) => step > now) : steps.findLast((step) => step < now);
  if (zoomLevel) void settings.change({ zoomLevel });
}
