/*
 * Registers the Design settings page, the check that may hold back a message, and the card offered
 * in the conversation. Page and card are imported through later, apart from this module.
 */
import { Shapes } from 'lucide-react';
import { DESIGN_TAG, opensSession, VIDEO_TAG } from '../../lib/gateway/message-tags.ts';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { expertQuestionsOf } from './expert-questions.ts';

export const designSettings: Feature = {
  settingsPages: [
    {
      id: 'design',
      name: 'Design',
      about: 'Who writes, paints and composes for designs and videos',
      icon: Shapes,
      Body: later(async () => (await import('./design-settings.tsx')).DesignSettings),
      settings: [
        { name: 'Experts', also: 'copy pictures images video audio model assignment delegate' },
        { name: 'Generation', also: 'replicate token image video audio provider' },
      ],
    },
  ],
  // Text that opens a session with neither tag gives false without raising a question. Otherwise
  // the result of raise decides, and some stops at the first matching tag, so one message raises
  // at most one question.
  holdMessage: (workspace, thread, text) =>
    ([DESIGN_TAG, VIDEO_TAG] as const).some((tag) => opensSession(text, tag)) &&
    expertQuestionsOf(workspace).raise(thread),
  Offers: later(async () => (await import('./experts-card.tsx')).ExpertsOffer),
};
