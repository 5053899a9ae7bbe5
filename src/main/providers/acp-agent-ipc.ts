/*
 * Serves the settings page for ACP agents, turning untyped arguments into checked ones before the
 * store or the sign-in code gets them. Saving and removing follow one order: write to the store,
 * await `onAgentsChanged`, then read the settings again for the reply. The sign-in handlers first
 * resolve the id to a stored agent and then ask that agent in a chosen folder.
 */
import type { AcpAgentSettings, AcpAuthStatus } from '../../lib/types/providers/acp-agent.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { isAcpAgentId, KNOWN_ACP_AGENTS, readAcpAgentInput } from '../agents/acp-agent-rules.ts';
import type { AcpAgentStore } from './acp-agent-store.ts';

export interface AcpAgentIpcOptions {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  store: AcpAgentStore;
  signIn: {
    acpAgentAuthStatus(agent: AcpAgent, projectPath: string): Promise<AcpAuthStatus>;
    authenticateAcpAgent(agent: AcpAgent, methodId: string, projectPath: string): Promise<AcpAuthStatus>;
  };
  /** Where agents are asked when no project is named. */
  defaultFolder(): string | Promise<string>;
  /** Makes sure that every agent can be chosen. */
  ensureDrivers: () => Promise<void>;
  /** `signedInId` names the agent the user has just signed in to: its running processes do not know of that. */
  onAgentsChanged: (signedInId?: string) => Promise<void>;
}

/** The settings of the agents the user adds. */
export function registerAcpAgentIpc({
  ipc,
  store,
  signIn,
  defaultFolder,
  ensureDrivers,
  onAgentsChanged,
}: AcpAgentIpcOptions): void {
  const settings = async (): Promise<AcpAgentSettings> => ({
    agents: await store.statuses(),
    knownAgents: KNOWN_ACP_AGENTS.map((agent) => ({ ...agent, args: [...agent.args] })),
  });
  // Anything but a non-empty string, including an empty one, falls back to the default folder.
  const folder = (projectPath: unknown): string | Promise<string> =>
    typeof projectPath === 'string' && projectPath ? projectPath : defaultFolder();

  ipc.handle('acpAgents:list', () => {
    // Started but not awaited, so the list does not wait for the drivers. The catch keeps a
    // failure from becoming an unhandled rejection.
    void ensureDrivers().catch(() => undefined);
    return settings();
  });
  ipc.handle('acpAgents:save', async (_event, submission) => {
    await store.save(readAcpAgentInput(submission));
    await onAgentsChanged();
    return settings();
  });
  ipc.handle('acpAgents:remove', async (_event, id) => {
    await store.remove(requireAgentId(id));
    await onAgentsChanged();
    return settings();
  });
  ipc.handle('acpAgents:authStatus', async (_event, id, projectPath) =>
    signIn.acpAgentAuthStatus(await requireAgent(store, id), await folder(projectPath)),
  );
  ipc.handle('acpAgents:authenticate', async (_event, id, methodId, projectPath) => {
    // An unknown agent is reported before a missing method id, and no process is started for
    // either.
    const agent = await requireAgent(store, id);
    if (typeof methodId !== 'string' || methodId.trim() === '') throw new TypeError('A sign-in method id is required');
    const status = await signIn.authenticateAcpAgent(agent, methodId.trim(), await folder(projectPath));
    // Reached only if the attempt did not reject. The id tells listeners which agent's processes
    // predate the sign-in.
    await onAgentsChanged(agent.id);
    return status;
  });
}

function requireAgentId(id: unknown): string {
  // Checks the form of the id only; whether such an agent exists is decided by `requireAgent` or
  // the store.
  if (!isAcpAgentId(id)) throw new TypeError('An ACP agent id is required');
  return id;
}

async function requireAgent(store: AcpAgentStore, id: unknown): Promise<AcpAgent> {
  const agent = await store.get(requireAgentId(id));
  if (!agent) throw new Error('This ACP agent is no longer configured. Add it again in Harnesses.');
  return agent;
}
