import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import type { GatewayExecutors } from '../../../utilities/utility-orchestration-service/gateway-executors.ts';
import { approveAppTool } from '../cards/app-tool-approval.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The process tools. A command that an agent hands the app is judged as it would be in the agent's own shell. */
export function agentProcessExecutor(host: ChatEngine): GatewayExecutors['agentProcess'] {
  return async (action, input, context) => {
    if (action === 'start' && !isUnrestrictedLevel(context.permissionLevel)) {
      const [given = '', cwd] = [textOf(input, 'command'), textOf(input, 'cwd')];
      // Its paths are meant from its own folder.
      const command = cwd ? `cd '${cwd.replaceAll("'", `'\\''`)}' && ${given}` : given;
      const metadata = { tool: 'bash', command, input: { command } };
      await approveAppTool(host, context, { permission: 'bash', patterns: [command], metadata });
    }
    return host.units.processes.runAgentProcessTool(action, input, context);
  };
}
