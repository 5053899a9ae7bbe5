import { cutText } from '../../../../lib/text-bounds.ts';
import type { PowerState, TaskManagerSnapshot, TaskManagerSurface } from '../../../../lib/types/task-manager.ts';
import { hasFolderHere } from '../../../../lib/workspace/project-folder.ts';
import type { ProcessResources } from '../../../drivers/agent-process-service.ts';
import type { Log } from '../../../base/logger.ts';
import { canonicalPath, isInside } from '../../../base/contained-path.ts';
import type { ChatEngine } from '../chat-engine.ts';

const MAX_TITLE_LENGTH = 120;
const UNTITLED = 'Page';

export interface PageReading {
  /** Not known from the first moment. */
  pid: number | undefined;
  kind: TaskManagerSurface['kind'];
  title: string;
  url: string;
}

/** Each read may throw: a page can go at any moment. */
export interface OpenPage extends Readonly<PageReading> {
  isDestroyed(): boolean;
}

export interface ProjectFolder {
  id: string;
  /** Canonical. */
  path: string;
}

/** Everything that the app runs. */
export async function listTaskManagerProcesses(host: ChatEngine): Promise<TaskManagerSnapshot> {
  const { state, log } = host;
  const owned = await state.agentProcesses.listAll();
  const services = state.appServices.list();
  const projects = await state.projectManager.listProjects();
  const folders = (
    await Promise.all(
      projects.filter(hasFolderHere).map(({ id, path }): Promise<ProjectFolder[]> =>
        canonicalPath(path).then(
          (canonical) => [{ id, path: canonical }],
          () => [],
        ),
      ),
    )
  ).flat();
  const processes = await Promise.all(
    owned.map(async (row) => ({
      ...row,
      projectId: row.projectId ?? (await projectIdForWorkingDirectory(row.cwd, folders)),
    })),
  );
  const names = await nameOwners(host, [...processes, ...services]);
  const resources = state.agentProcesses.processResources(services.flatMap(({ pid }) => (pid === null ? [] : [pid])));
  return {
    processes: processes.map((row) => ({ ...row, ...names(row) })),
    services: services.map((row) => ({
      ...row,
      ...names(row),
      ...((row.pid !== null && resources.get(row.pid)) || { cpuPercent: null, memoryBytes: null }),
    })),
    surfaces: collectSurfaceMetrics(state.openPages, (pids) => state.agentProcesses.processResources(pids), log),
    power: state.readPower?.() ?? UNKNOWN_POWER,
    sampledAt: Date.now(),
  };
}

const UNKNOWN_POWER: PowerState = { source: 'ac', thermalState: 'unknown' };

/** The innermost project that holds the folder. */
export async function projectIdForWorkingDirectory(
  folder: string | null | undefined,
  projects: readonly ProjectFolder[],
): Promise<string | null> {
  const path = folder ? await canonicalPath(folder).catch(() => undefined) : undefined;
  if (path === undefined) return null;
  const holding = projects.filter((project) => isInside(project.path, path));
  return holding.toSorted((left, right) => right.path.length - left.path.length)[0]?.id ?? null;
}

interface Owner {
  projectId: string | null;
  threadId: string | null;
}

/** Looks each project and thread up once. What is gone is called by its id. */
async function nameOwners(
  { state, threadManager }: ChatEngine,
  rows: readonly Owner[],
): Promise<(row: Owner) => { projectName?: string; threadTitle?: string }> {
  const projectNames = new Map<string, string>();
  const threadTitles = new Map<string, string>();
  for (const { projectId, threadId } of rows) {
    if (projectId === null) continue;
    if (!projectNames.has(projectId))
      projectNames.set(projectId, (await state.projectManager.getProject(projectId))?.name ?? projectId);
    if (threadId !== null && !threadTitles.has(threadId))
      threadTitles.set(threadId, (await threadManager.getThread(projectId, threadId))?.title ?? threadId);
  }
  return ({ projectId, threadId }) => ({
    ...(projectId !== null && { projectName: projectNames.get(projectId) ?? projectId }),
    ...(threadId !== null && { threadTitle: threadTitles.get(threadId) ?? threadId }),
  });
}

/** Pages that share a process are shown as the first of them. */
export function buildSurfaceMetrics(
  metrics: ReadonlyMap<number, ProcessResources>,
  pages: readonly PageReading[],
): TaskManagerSurface[] {
  const surfaces = new Map<number, TaskManagerSurface>();
  for (const { pid, kind, title, url } of pages) {
    const metric = pid === undefined ? undefined : metrics.get(pid);
    if (pid === undefined || !metric || surfaces.has(pid)) continue;
    const address = displayAddress(url);
    surfaces.set(pid, {
      pid,
      kind,
      url: address,
      title: cutText(title.trim(), MAX_TITLE_LENGTH) || address || UNTITLED,
      ...metric,
    });
  }
  return [...surfaces.values()].toSorted(
    (left, right) =>
      (right.cpuPercent ?? 0) - (left.cpuPercent ?? 0) || (right.memoryBytes ?? 0) - (left.memoryBytes ?? 0),
  );
}

/** A page that cannot be read costs its own row alone. */
export function collectSurfaceMetrics(
  openPages: () => readonly OpenPage[],
  resourcesOf: (pids: readonly number[]) => ReadonlyMap<number, ProcessResources>,
  log: Log,
): TaskManagerSurface[] {
  const pages =
    attempt(openPages, (error) => log.error('Listing web contents for the surface readout failed:', error)) ?? [];
  const readings = pages.flatMap(
    (page) =>
      attempt(() =>
        page.isDestroyed()
          ? []
          : [
              {
                pid: page.pid,
                kind: page.kind,
                title: attempt(() => page.title) ?? '',
                url: attempt(() => page.url) ?? '',
              },
            ],
      ) ?? [],
  );
  const pids = readings.flatMap(({ pid }) => (pid === undefined ? [] : [pid]));
  const metrics = attempt(
    () => resourcesOf(pids),
    (error) => log.error('Reading app metrics for the surface readout failed:', error),
  );
  return metrics ? buildSurfaceMetrics(metrics, readings) : [];
}

function attempt<T>(read: () => T, report?: (error: unknown) => void): T | undefined {
  try {
    return read();
  } catch (error) {
    report?.(error);
    return undefined;
  }
}

/** Without what an address may carry for nobody's eyes: names, passwords and parameters. */
function displayAddress(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  return url.protocol === 'http:' || url.protocol === 'https:'
    ? `${url.host}${url.pathname === '/' ? '' : url.pathname}`
    : url.protocol;
}
