/*
 * Registers the IPC channels for the env files of projects and the env values of threads.
 * Arguments arrive with unknown types, and each handler passes them through the small converters
 * at the end before it calls the service. A converter that throws therefore stops the call before
 * the service has done anything. What the service returns becomes the answer of the channel.
 */
import type { EnvFilePlace, EnvLaunchContext, EnvVersion } from '../../lib/types/project-env.ts';
import { assertRecord, requireString, validateEntityId, validateStringList } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { ProjectEnvService } from '../secrets/project-env-service.ts';

export function registerProjectEnvHandlers(ipc: Pick<TrustedIpcMain, 'handle'>, service: ProjectEnvService): void {
  ipc.handle('project:listEnv', (_event, projectId) => service.listProjectEnv(projectOf(projectId)));
  ipc.handle('project:createEnvFile', (_event, projectId, file) =>
    service.createProjectEnvFile(projectOf(projectId), placeOf(file)),
  );
  ipc.handle('project:deleteEnvFile', (_event, projectId, file) =>
    service.deleteProjectEnvFile(projectOf(projectId), placeOf(file)),
  );
  ipc.handle('project:setEnvValue', (_event, projectId, file, name, value) =>
    service.setProjectEnvValue(projectOf(projectId), placeOf(file), textOf(name, 'Name'), textOf(value, 'Value')),
  );
  ipc.handle('project:removeEnvEntry', (_event, projectId, file, name) =>
    service.removeProjectEnvEntry(projectOf(projectId), placeOf(file), textOf(name, 'Name')),
  );
  // The default for `keep` applies only when it is left out or undefined; null goes on to the list
  // check. A missing `from` stays undefined, so the service can tell no version from an empty one.
  ipc.handle('project:applyEnvText', (_event, projectId, file, text, keep = [], from) =>
    service.applyEnvText(
      projectOf(projectId),
      placeOf(file),
      textOf(text, 'Text'),
      validateStringList(keep, 'Names to keep'),
      from === undefined ? undefined : versionFrom(from),
    ),
  );
  // The one answer with values. Agents that steer the app are refused it.
  ipc.handle('project:readEnvValues', (_event, projectId, file) =>
    service.readEnvValues(projectOf(projectId), placeOf(file)),
  );
  ipc.handle('project:writeEnvFile', (_event, projectId, file) =>
    service.writeEnvFileToProject(projectOf(projectId), placeOf(file)),
  );
  // Only the value `true` itself applies the import. A missing argument, 1 or the text "true" all
  // arrive at the service as false.
  ipc.handle('project:importEnv', (_event, projectId, path, file, apply) =>
    service.importProjectEnv(projectOf(projectId), textOf(path, 'Path'), placeOf(file), apply === true),
  );
  // The channels for threads take no project ID; the service gets the thread's ID alone.
  ipc.handle('project:listThreadEnv', (_event, threadId) => service.listThreadEnv(threadOf(threadId)));
  ipc.handle('project:setThreadEnvValue', (_event, threadId, name, value) =>
    service.setThreadEnvValue(threadOf(threadId), textOf(name, 'Name'), textOf(value, 'Value')),
  );
  ipc.handle('project:removeThreadEnvEntry', (_event, threadId, name) =>
    service.removeThreadEnvEntry(threadOf(threadId), textOf(name, 'Name')),
  );
  ipc.handle('project:previewLaunchEnv', (_event, context) => service.previewLaunch(launchOf(context)));
}

function launchOf(value: unknown): EnvLaunchContext {
  // An empty `threadId` counts as absent, like null. For the three optional texts only null and
  // undefined do, and an empty one goes on to `textOf`.
  const { projectId, threadId, cwd, directory, script } = assertRecord(value, 'Launch');
  const optional = (text: unknown, label: string) =>
    text === undefined || text === null ? undefined : textOf(text, label);
  return withoutAbsent({
    projectId: projectOf(projectId),
    threadId: threadId ? threadOf(threadId) : undefined,
    cwd: optional(cwd, 'Working directory'),
    directory: optional(directory, 'Directory'),
    script: optional(script, 'Script'),
  });
}

function versionFrom(value: unknown): EnvVersion {
  const entries = Object.entries(assertRecord(value, 'Version of the env file'));
  // Entries whose value is not a number are dropped without an error: `{ A: 1, B: "2" }` becomes
  // `{ A: 1 }`.
  return Object.fromEntries(entries.filter((entry): entry is [string, number] => typeof entry[1] === 'number'));
}

function placeOf(value: unknown): EnvFilePlace {
  // Just these two fields are read, so whatever else the caller put into the record does not reach
  // the service.
  const { group, fileName } = assertRecord(value, 'Env file');
  return { group: textOf(group, 'Env group'), fileName: textOf(fileName, 'Env file name') };
}

/**
 * Names, values, paths and whole texts all pass here, so a change to the third argument changes
 * the rule for every one of them.
 */
function textOf(value: unknown, label: string): string {
  return requireString(value, label, true);
}

function projectOf(value: unknown): string {
  return validateEntityId(value, 'Project ID');
}

function threadOf(value: unknown): string {
  return validateEntityId(value, 'Thread ID');
}
