/*
 * Turns a thread's settings and prompt into the command, arguments and input that run one turn of
 * a harness. harnessCommand takes the program's name from the agent list and lets the harness's
 * own run function write the arguments. It does not call assertProviderGoesAlong, so a caller that
 * needs that check has to make it separately.
 */
import { findAgent } from '../../../lib/agents.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { hasNativeProviderCatalog } from '../../../lib/providers/base-url-provider-rules.ts';
import { isReroruvCustomProviderId } from '../../../lib/providers/custom-provider-id.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { VantleRunStart } from '../../../lib/vantles/service-protocol.ts';
import type { TurnElsewhere } from '../../drivers/elsewhere.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';

/**
 * The omitted fields are derived from settings in harnessCommand, so a caller cannot pass values
 * that contradict them.
 */
export interface HarnessTurn extends Omit<TurnElsewhere, 'providerId' | 'modelId' | 'thinkingLevel' | 'isFree'> {
  harnessId: string;
  settings: ThreadSettings;
}

export type HarnessInvocation = Pick<VantleRunStart, 'command' | 'args' | 'environment' | 'input' | 'closeInput'>;

/**
 * Only the agent's own files go along. Without the provider that the user added, the prompt would go to the agent's own one,
 * under the user's own account.
 */
export function assertProviderGoesAlong(harnessId: string, providerId = ''): void {
  // A provider passes if the user did not add it, or if the harness has a native provider catalog.
  if (!isReroruvCustomProviderId(providerId) || hasNativeProviderCatalog(harnessId)) return;
  throw new Error(
    `A provider that you added for ${findAgent(harnessId)?.name ?? harnessId} works on this computer only. Choose another one for a Vantle.`,
  );
}

/** One turn as a single run of the harness's program. */
export function harnessCommand({ harnessId, settings, ...turn }: HarnessTurn): HarnessInvocation {
  const agent = findAgent(harnessId);
  const run = elsewhereOf(harnessId)?.run;
  if (!agent || !run) throw new Error(`The Vantle cannot run ${harnessId}. Choose an installed CLI harness.`);
  const { providerId, modelId, thinkingLevel, permissionLevel = 'auto_review' } = settings;
  // Unset values are left out as keys instead of being passed as undefined. The model id 'default'
  // is dropped as well, so run sees no model at all.
  const invocation = run({
    ...turn,
    ...(providerId && { providerId }),
    ...(modelId && modelId !== 'default' && { modelId }),
    ...(thinkingLevel && { thinkingLevel }),
    isFree: isUnrestrictedLevel(permissionLevel),
  });
  // closeInput is set just when run gave no input; otherwise the key is absent.
  return { command: agent.command, ...invocation, ...(invocation.input === undefined && { closeInput: true }) };
}
