import type { HarnessCommand } from '../../../lib/types/driver.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { LastingCommandVariables } from '../command-variables.ts';
import { isSelectableModel } from './acp-catalog.ts';
import { AcpError, type AcpMcpServer } from './acp-protocol.ts';
import type { AcpTransport } from './acp-transport.ts';

/** One run of the agent's program in one folder, with the sessions it holds. */
export interface AcpProcess {
  readonly transport: AcpTransport;
  /** The agent's session id to the app's. */
  readonly sessions: Map<string, string>;
  commands: HarnessCommand[];
  /** The app's session whose tool servers it holds. */
  owner?: string;
  /** Of its owner's turn. */
  readonly variables: LastingCommandVariables;
}

export interface AcpSessionBinding {
  process: AcpProcess;
  acpSessionId: string;
  /** The model the agent last accepted. */
  modelId?: string;
  /** What still waited when the user stopped a turn; it goes along with the next prompt. */
  readonly unheard: UnknownRecord[];
  /** Until the first prompt: the tool servers that it was opened with, and whether the agent knows nothing of the conversation. */
  opening?: { servers: readonly AcpMcpServer[]; isNew: boolean };
}

export interface AcpBindingRequest {
  process: AcpProcess;
  session: CliSessionRecord;
  modelId: string | undefined;
  known: AcpSessionBinding | undefined;
  servers: readonly AcpMcpServer[];
  log: Log;
}

/** The agent's session behind one of the app's: the one it has, the one it had, or a new one. */
export async function bindAcpSession(request: AcpBindingRequest): Promise<AcpSessionBinding> {
  const { process, session, modelId, known, servers, log } = request;
  let binding = known;
  if (binding?.process !== process) {
    const resumed = await resumeSession(request);
    const acpSessionId = resumed ?? (await openSession(request));
    binding = { process, acpSessionId, unheard: [], opening: { servers, isNew: resumed === undefined } };
    process.sessions.set(acpSessionId, session.id);
  }
  if (isSelectableModel(modelId) && modelId !== binding.modelId) {
    try {
      await process.transport.setModel(binding.acpSessionId, modelId);
      binding.modelId = modelId;
    } catch (error) {
      log.dev('The ACP agent refused the selected model', error);
    }
  }
  return binding;
}

/**
 * Nothing where the agent can't go on. It may only want a sign-in first, so the conversation is given up no earlier than
 * another one has begun in its place.
 */
async function resumeSession({ process, session, servers, log }: AcpBindingRequest): Promise<string | undefined> {
  const { transport } = process;
  const { nativeSessionId } = session;
  if (nativeSessionId === undefined || !transport.agentCapabilities?.loadSession) return undefined;
  try {
    await withServers(servers, log, (each) => transport.loadSession(nativeSessionId, each));
    return nativeSessionId;
  } catch (error) {
    log.dev('The ACP agent could not resume its session', error);
    return undefined;
  }
}

async function openSession({ process: { transport }, servers, log }: AcpBindingRequest): Promise<string> {
  const { sessionId } = await withServers(servers, log, (each) => transport.newSession(each));
  return sessionId;
}

/** Some agents take none of the app's, and work without them. */
async function withServers<T>(
  servers: readonly AcpMcpServer[],
  log: Log,
  open: (servers: readonly AcpMcpServer[]) => Promise<T>,
): Promise<T> {
  return open(servers).catch((error: unknown) => {
    if (servers.length === 0 || !(error instanceof AcpError)) throw error;
    log.dev('The ACP agent refused the app MCP servers', error);
    return open([]);
  });
}
