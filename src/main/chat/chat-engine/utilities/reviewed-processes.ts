import { posixWord } from '../../../../lib/commands/shell-words.ts';
import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import type { GatewayExecutors } from '../../../utilities/utility-orchestration-service/gateway-executors.ts';
import { approveAppTool } from '../cards/app-tool-approval.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** A command that an agent hands the app is judged as it would be in the agent's own shell. */
export function commandReview(host: ChatEngine): GatewayExecutors['serverCommand'] {
  return async (command, context) => {
    if (isUnrestrictedLevel(context.permissionLevel)) return;
    const metadata = { tool: 'bash', command, input: { command } };
    await approveAppTool(host, context, { permission: 'bash', patterns: [command], metadata });
  };
}

export function agentProcessExecutor(host: ChatEngine): GatewayExecutors['agentProcess'] {
  const review = commandReview(host);
  return async (action, input, context) => {
    if (action === 'start') {
      const [given = '', cwd] = [textOf(input, 'command'), textOf(input, 'cwd')];
      // Its paths are meant from its own folder.
      const command = cwd ? `cd ${posixWord(cwd)} && ${given}` : given;
      await review(command, context);
    }
    return host.units.processes.runAgentProcessTool(action, input, context);
  };
}
