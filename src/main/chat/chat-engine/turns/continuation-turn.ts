import { basename } from 'node:path';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { PromptOptions } from './turn-preparation.ts';

/** Goes on with the thread's work: an ordinary turn that relays everything the user still has no answer to. */
export async function sendContinuation(
  host: ChatEngine,
  { projectId, id, settings }: Thread,
  nudge = 'Continue',
  { specAction, onlyAtRest }: Pick<PromptOptions, 'specAction' | 'onlyAtRest'> = {},
): Promise<void> {
  if (!settings) throw new Error(`Thread settings are unavailable: ${id}`);
  const { text, attachments, references, projectReferences } = await host.units.turns.continuationTurnRequest(
    projectId,
    id,
    nudge,
  );
  await host.sendInternalPrompt(projectId, id, validateThreadSettings(settings), text, {
    attachments,
    specAction,
    onlyAtRest,
    promptReferences: references,
    projectReferences: projectReferences?.map(({ path, kind = 'file' }) => ({
      id: path,
      name: basename(path),
      path,
      kind,
    })),
  });
}
