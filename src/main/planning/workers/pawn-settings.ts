import { parseThinkingLevel, PAWN_DEFAULT_THINKING_LEVEL } from '../../../lib/providers/thinking-levels.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadModelSelection, ThreadSettings } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { delegateSettings } from '../assignments/assignment-worker-selection.ts';

/** What an agent may choose for one of its pawns. */
export interface PawnChoice {
  model?: ThreadModelSelection | undefined;
  thinkingLevel?: string | undefined;
}

/** Throws the sentence that tells the agent what is wrong with its choice. */
export function readPawnChoice(
  { model, thinking_level: level }: UnknownRecord,
  catalogs: readonly ProviderCatalog[],
  spawner: ThreadSettings,
): PawnChoice {
  const thinkingLevel = parseThinkingLevel(level);
  if (level !== undefined && !thinkingLevel) throw new Error('thinking_level names no known level');
  return { thinkingLevel, model: typeof model === 'string' ? findModel(model, catalogs, spawner) : undefined };
}

/** The first model by that name, those of the spawner's own provider and harness before others. */
function findModel(text: string, catalogs: readonly ProviderCatalog[], spawner: ThreadSettings): ThreadModelSelection {
  const wanted = text.trim().toLowerCase();
  const nearness = ({ harnessId, id }: ProviderCatalog): number =>
    (harnessId === spawner.harnessId ? 2 : 0) + (id === spawner.providerId ? 1 : 0);
  for (const { harnessId, id: providerId, models } of catalogs.toSorted((a, b) => nearness(b) - nearness(a))) {
    for (const { id: modelId, name } of models) {
      const names = [modelId, name, `${providerId}/${modelId}`, `${harnessId}/${providerId}/${modelId}`];
      if (names.some((each) => each.toLowerCase() === wanted)) return { harnessId, providerId, modelId };
    }
  }
  throw new Error(
    `No connected agent offers the model "${text.trim()}". Name a model as its agent lists it, or leave \`model\` out.`,
  );
}

/** The spawner's, with the model that was chosen for this pawn or for all. Without a word about thinking a pawn thinks little. */
export function pawnSettings(
  spawner: ThreadSettings,
  { model, thinkingLevel }: PawnChoice,
  preferred: ThreadModelSelection | undefined,
): ThreadSettings {
  return {
    ...delegateSettings(spawner, model ?? preferred),
    thinkingLevel: thinkingLevel ?? preferred?.thinkingLevel ?? PAWN_DEFAULT_THINKING_LEVEL,
  };
}
