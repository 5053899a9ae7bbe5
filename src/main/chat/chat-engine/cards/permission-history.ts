import { relative } from 'node:path';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { PermissionAnswer, PermissionPolicyOptions } from '../../../../lib/types/permission.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { lostWithoutUndo } from '../../../checkpoints/not-kept.ts';
import { addressesGivenBy } from '../../../drivers/permissions/git-repository.ts';
import { policyRequestOf } from '../../../drivers/permissions/policy-request.ts';
import type { ChatEngine } from '../chat-engine.ts';

const MAX_REFUSED = 32;

/** What a command is judged by beside its own words: what the user has said before, and what Undo has of the project. */
export async function permissionHistory(
  { state, checkpointManager }: ChatEngine,
  { projectId, threadId, projectPath }: SessionRecord,
  request: PermissionRequest,
): Promise<Pick<PermissionPolicyOptions, 'refused' | 'addresses' | 'isLostWithoutUndo'>> {
  const { commands = [] } = policyRequestOf(request);
  if (commands.length === 0) return {};
  const addresses = new Map(state.givenAddresses.get(threadId));
  const given = commands.flatMap(addressesGivenBy);
  if (given.length > 0) state.givenAddresses.set(threadId, new Map([...addresses, ...given]));
  const turn = await checkpointManager.getActive(projectId, threadId, []).catch(() => null);
  return {
    refused: state.refusedCommands.get(threadId) ?? [],
    addresses,
    ...(turn && {
      isLostWithoutUndo: (path) => lostWithoutUndo(turn.before, relative(projectPath, path)).length > 0,
    }),
  };
}

/** A later yes to the same takes a no back. */
export function noteAnswer(
  { state }: ChatEngine,
  { threadId }: SessionRecord,
  request: PermissionRequest,
  answer: PermissionAnswer,
): void {
  const { commands = [] } = policyRequestOf(request);
  const others = (state.refusedCommands.get(threadId) ?? []).filter((command) => !commands.includes(command));
  const refused = answer === 'reject' ? [...others, ...commands].slice(-MAX_REFUSED) : others;
  if (refused.length > 0) state.refusedCommands.set(threadId, refused);
  else state.refusedCommands.delete(threadId);
}
