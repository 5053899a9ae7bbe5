/*
 * Adds to the conversation what agents need for extra tools: a card for suggested utilities, a row
 * for utility calls, and the tags offered after an `@`. The card and the row are imported only
 * through `later`.
 */
import { bareToolName } from '../../lib/conversation/tool-names.ts';
import { DESIGN_TAG, ORCHESTRATION_TAG, UTILITY_TAG, VIDEO_TAG } from '../../lib/gateway/message-tags.ts';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

const TAGS = [
  { tag: DESIGN_TAG, where: 'Design screens that you see at once' },
  { tag: VIDEO_TAG, where: 'Make a film that you watch and cut' },
  { tag: UTILITY_TAG, where: 'Let the agent install skills and servers' },
  { tag: ORCHESTRATION_TAG, where: 'Let the agent steer the app' },
];

export const agentTools: Feature = {
  cards: [
    {
      // Only the first question of a request is looked at, as in the card itself.
      takes: (card) => card.kind === 'question' && card.request.questions[0]?.utilitySuggestion !== undefined,
      Card: later(async () => (await import('./suggestion-card.tsx')).SuggestionCard),
    },
  ],
  toolRows: [
    {
      takes: ({ tool }) => /^tdl_util_(?:init|use|docs_lookup)$/.test(bareToolName(tool)),
      Row: later(async () => (await import('./utility-row.tsx')).UtilityRow, { ahead: true }),
    },
  ],
  mentions: async (_workspace, _thread, query) =>
    TAGS.filter(({ tag }) => tag.startsWith(`@${query}`) || tag.startsWith(`@tdl-${query}`)).map(({ tag, where }) => ({
      id: tag,
      word: tag.slice(1),
      title: tag,
      where,
    })),
};
