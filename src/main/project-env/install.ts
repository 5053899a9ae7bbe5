/*
 * Connects the service for a project's env files to the app and builds the environment for the
 * commands of agents. The chat engine and the gateway's executor both go through one function,
 * which settles the project, reads its values, registers the masks and adds the thread's own
 * secrets. Values that cannot be had become a notice to the user, and the agent goes on without
 * them.
 */
import { basename } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import { holdsCredential, missingWords } from '../../lib/secrets/project-env.ts';
import type { EnvLaunchContext } from '../../lib/types/project-env.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import { addSecretMask } from '../base/secret-masks.ts';
import type { Core } from '../core/core.ts';
import { literalPath } from '../git/engine/git-client.ts';
import { gitText } from '../git/git-runner.ts';
import { ProjectEnvService } from '../secrets/project-env-service.ts';
import { ProjectEnvStore } from '../secrets/project-env-store.ts';
import { noticeOnce } from '../storage/unheard-notices.ts';
import { registerProjectEnvHandlers } from './project-env-handlers.ts';

/** The secrets that a project's env files name, for every process that the app starts in it. */
export function installProjectEnv(core: Core, utilities: Utilities | undefined): ProjectEnvService {
  const { ipc, storage, vault, projectManager, threadManager, agentSecrets, chatEngine, hooks } = core;
  const service = new ProjectEnvService({
    store: new ProjectEnvStore(storage, Logger),
    secrets: vault,
    // A hidden project, or one without a folder here, has no path, and `projectEnvironment`
    // answers a null path with an empty environment and no notice.
    resolveProjectPath: async (projectId) => {
      const project = await projectManager.getProject(projectId);
      return hasFolderHere(project) && !project.hidden ? project.path : null;
    },
    // `git ls-files` prints a path only when the index holds it, so empty output means that git
    // does not track the file.
    isInGit: async (folder, path) => (await gitText(folder, ['ls-files', '--', literalPath(path)])) !== '',
    log: Logger,
  });
  registerProjectEnvHandlers(ipc, service);

  /** For the commands of agents. What they print of it is masked, as are the secrets that the thread collected. */
  const agentEnvironment = async (context: EnvLaunchContext & { threadId: string }) => {
    // An assistant's task may work in a project's checkout.
    const { projectId } = resolveThreadBoundScope(threadManager.findThread(context.threadId)) ?? context;
    const own = await projectEnvironment(service, { ...context, projectId });
    // The masks are registered before the environment is handed out, so they stand before a
    // command can print a value.
    for (const [name, value] of Object.entries(own))
      if (holdsCredential(name, value)) addSecretMask(context.threadId, value);
    // The thread's secrets are spread last and win over a project value of the same name.
    return { ...own, ...(await agentSecrets.secretEnvironment(context.threadId)) };
  };
  chatEngine.state.agentEnvironment = agentEnvironment;
  utilities?.gateway.setExecutor('sessionEnvironment', ({ projectId, threadId }) =>
    agentEnvironment({ projectId, threadId, directory: '' }),
  );

  hooks.threadDeleted.add((_projectId, threadId) => service.forgetThread(threadId));
  hooks.projectDeleted.add((projectId) => service.forgetProject(projectId));
  return service;
}

/** An agent that lacks a value may try for long to do without, so its user hears of that. */
export async function projectEnvironment(
  service: Pick<ProjectEnvService, 'projectPath' | 'environmentForLaunch'>,
  context: EnvLaunchContext,
): Promise<Record<string, string>> {
  const path = await service.projectPath(context.projectId);
  if (path === null) return {};
  // The words are part of the id, so the same lack is told once per project, while another set of
  // names or another reason makes a new notice.
  const tellWithout = (words: string) =>
    noticeOnce({
      id: `env:${context.projectId}:${words}`,
      type: 'error',
      message: `Agents in ${basename(path)} work without ${words}`,
    });
  // Only failures from here on turn into a notice and an empty environment; a rejection of
  // `projectPath` above reaches the caller.
  try {
    const { environment, preview } = await service.environmentForLaunch(context);
    missingWords(preview.skipped).forEach(tellWithout);
    return environment;
  } catch (error) {
    Logger.error('Project env could not be applied to the commands of an agent:', error);
    tellWithout(`the project's secrets. ${errorText(error)}`);
    return {};
  }
}
