/*
 * Plugs the unattended work into the app: its state is asked for at the start, a sent message
 * dismisses that thread's answers, and both views load lazily.
 */
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { unattendedOf } from './unattended.ts';

export const unattended: Feature = {
  start: (workspace) => void unattendedOf(workspace),
  // Whoever writes there has read what stood above.
  messageSent: (workspace, thread) => unattendedOf(workspace).dismissAnswersIn(thread.id),
  RailSection: later(async () => (await import('./rail-lists.tsx')).RailLists, { ahead: true }),
  Offers: later(async () => (await import('./offers.tsx')).UnattendedOffers, { ahead: true }),
};
