/*
 * Loads the context section's code only once it is needed.
 */
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const capabilities: Feature = {
  ContextSection: later(async () => (await import('./context-utilities.tsx')).ContextUtilities),
};
