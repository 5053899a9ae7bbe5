import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { SESSION_ENVIRONMENT_ROUTE } from '../../../../lib/gateway/bridge.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { recordOf } from '../../../../lib/wire-readers.ts';
import { callGateway } from '../../gateway-call.ts';
import type { HandOff, Kit } from './hand-off.ts';

/** Pi's shell with the session's own variables. They reach its commands alone, never the process that sessions share. */
export function piBaseToolsExtension(pi: ExtensionAPI, { library, options, files }: Kit): void {
  pi.registerTool({
    ...library.createBashToolDefinition(process.cwd()),
    async execute(callId, input, signal, onUpdate, ctx) {
      const own = { ...(await threadVariables(files, signal)), ...options.shellEnvironment };
      const { shellPath, shellCommandPrefix } = pi.getSettings();
      const shell = library.createBashToolDefinition(ctx.cwd, {
        shellPath,
        commandPrefix: shellCommandPrefix,
        spawnHook: (spawn) => ({ ...spawn, env: { ...spawn.env, ...own } }),
      });
      return shell.execute(callId, input, signal, onUpdate, ctx);
    },
  });
}

/** Asked for every command: the user may have given a secret since the last. */
async function threadVariables(files: HandOff, signal: AbortSignal | undefined): Promise<Record<string, string>> {
  const endpoint = files.endpoint();
  const answer = endpoint && (await callGateway(endpoint, SESSION_ENVIRONMENT_ROUTE, {}, signal).catch(() => {}));
  const variables = Object.entries((isRecord(answer) && recordOf(answer, 'environment')) || {});
  return Object.fromEntries(variables.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])));
}
