/*
 * Builds the session of a sub-agent from the context of its parent. The parent's model runtime is
 * taken over first, then the transcript is opened or created, because both the choice of model and
 * the gate's session id depend on it. Services with the worker's own extensions come next, and the
 * session is made from them and bound last. A failure on the way is thrown to the caller.
 */
import { existsSync } from 'node:fs';
import type { AgentSession, ExtensionAPI, ExtensionContext } from '@earendil-works/pi-coding-agent';
import { parsePiThinkingLevel } from '../pi-thinking.ts';
import { piBaseToolsExtension } from './base-tools.ts';
import { piUtilityGatewayExtension } from './gateway-tools.ts';
import type { Kit } from './hand-off.ts';
import { installToolGate } from './tool-gate.ts';

export interface WorkerChoice {
  /** An id of the parent's provider, or `provider/id`. */
  modelId?: string;
  /**
   * Where parsing yields no level, the parent's current one serves.
   */
  thinkingLevel?: string;
  /** The transcript to go on with. */
  sessionFile?: string;
}

/** A session inside the parent's process, with the parent's credentials, tools and gate. It starts no workers itself. */
export async function openWorkerSession(
  pi: ExtensionAPI,
  kit: Kit,
  parent: ExtensionContext,
  { modelId, thinkingLevel, sessionFile }: WorkerChoice,
): Promise<AgentSession> {
  const { library, options } = kit;
  const { cwd, ui, modelRegistry } = parent;
  // Pi has no public way to the runtime that knows the session's providers and keys.
  const modelRuntime: unknown = Reflect.get(modelRegistry, 'runtime');
  // The class must be that of the Pi that loaded the extension: instanceof fails for the same
  // class from another copy of the library.
  if (!(modelRuntime instanceof library.ModelRuntime)) throw new Error('This release of Pi cannot run sub-agents');
  const folder = parent.sessionManager.getSessionDir();
  // A transcript that is named but no longer on disk is no error; the worker then starts a new one
  // in the parent's session folder.
  const sessionManager =
    sessionFile && existsSync(sessionFile)
      ? library.SessionManager.open(sessionFile, folder, cwd)
      : library.SessionManager.create(cwd, folder);
  // Its transcript names the provider too.
  const isResumed = sessionManager.getEntries().length > 0;
  // A modelId is therefore passed over for a transcript that has entries, and looked up only for
  // an empty one.
  const model = isResumed ? undefined : modelId === undefined ? parent.model : findModel(parent, modelId);
  const tools = (own: ExtensionAPI): void => {
    piBaseToolsExtension(own, kit);
    piUtilityGatewayExtension(own, kit);
    installToolGate(own, kit, { ui, childSessionId: sessionManager.getSessionId() });
  };
  const services = await library.createAgentSessionServices({
    cwd,
    agentDir: options.shellEnvironment['PI_CODING_AGENT_DIR'],
    modelRuntime,
    settingsManager: library.SettingsManager.inMemory(
      { ...pi.getSettings(), packages: [] },
      { projectTrusted: parent.isProjectTrusted() },
    ),
    resourceLoaderOptions: {
      noExtensions: true,
      noThemes: true,
      // As its parent was started.
      noContextFiles: process.argv.includes('--no-context-files'),
      extensionFactories: [tools, library.createCodemodeExtension()],
      appendSystemPromptOverride: (base) => [...base, options.workerContractPrompt],
    },
  });
  // Load errors are collected here and not thrown. Going on in spite of one could leave a worker
  // without its gate.
  const [failure] = services.resourceLoader.getExtensions().errors;
  if (failure) throw new Error(failure.error);
  const { session } = await library.createAgentSessionFromServices({
    services,
    sessionManager,
    model,
    thinkingLevel: parsePiThinkingLevel(thinkingLevel) ?? pi.getThinkingLevel(),
  });
  await session.bindExtensions({});
  return session;
}

function findModel({ modelRegistry, model }: ExtensionContext, name: string) {
  const named = modelRegistry.getAvailable().filter(({ provider, id }) => id === name || `${provider}/${id}` === name);
  // The parent's provider wins where several offer the same id. With a parent on `a`, the name `m`
  // picks `a/m` even if `b/m` is listed first, and `b/m` has to be written in full.
  const found = named.find(({ provider }) => provider === model?.provider) ?? named[0];
  if (!found) throw new Error(`Unknown model: ${name}`);
  return found;
}
