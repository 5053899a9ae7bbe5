import { randomUUID } from 'node:crypto';
import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import type {
  GatewayExecutors,
  ToolContext,
} from '../../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The process tools. A command that an agent hands the app is judged as it would be in the agent's own shell. */
export function agentProcessExecutor(host: ChatEngine): GatewayExecutors['agentProcess'] {
  return async (action, input, context) => {
    if (action === 'start' && !isUnrestrictedLevel(context.permissionLevel)) {
      const [command = '', cwd] = [textOf(input, 'command'), textOf(input, 'cwd')];
      // Its paths are meant from its own folder.
      await review(host, context, cwd ? `cd '${cwd.replaceAll("'", `'\\''`)}' && ${command}` : command);
    }
    return host.units.processes.runAgentProcessTool(action, input, context);
  };
}

async function review(host: ChatEngine, { harnessId, sessionId }: ToolContext, command: string): Promise<void> {
  const refusal = Promise.withResolvers<string | undefined>();
  const permission = {
    id: `tdl-process-${randomUUID()}`,
    sessionId,
    permission: 'bash',
    patterns: [command],
    metadata: { tool: 'bash', command, input: { command } },
  };
  await host.units.permissions.handlePermissionAsked(
    harnessId,
    { type: 'permission.asked', sessionId, permission },
    undefined,
    (approved, instruction = 'Do not run it in another way.') =>
      refusal.resolve(approved ? undefined : `The user rejected this action. ${instruction}`),
  );
  const sentence = await refusal.promise;
  if (sentence !== undefined) throw new Error(sentence);
}
