/*
 * Works out which folder on a Vantle belongs to a thread, and makes sure that it is there.
 * Planning only computes paths from the Vantle's home folder, the thread's settings and its
 * project; resolving takes that plan, creates or clones the folder where needed and then reads its
 * branch. A path set on the thread itself goes before everything else and is neither created nor
 * cloned. The small checks at the end ask the service about a folder and differ in how they treat
 * failures.
 */
import { succeeds } from '../../../lib/async/succeeds.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { Project } from '../../../lib/types/project.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { vantleDataRoot, vantleFolder, vantleScopeRoot, vantleSessionsRoot } from '../../../lib/vantles/layout.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { usesThreadWorkspaceMount } from '../../../lib/workspace/thread-roles.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { githubOrigin } from './github-origin.ts';
import type { VantleService } from './vantle-service.ts';

/** Where a thread works on its Vantle. */
export interface VantleThreadRoot {
  vantleId: string;
  /** The checkout; like the others an absolute path there. */
  root: string;
  dataRoot: string;
  sessionsRoot: string;
  /** The project's folder on this computer. */
  localRepository?: string;
  /** What the checkout is cloned from. */
  origin?: string;
  /**
   * Set only by `resolveVantleThreadRoot`; a plan does not have it.
   */
  branch?: string;
}

type Service = Pick<VantleService, 'probe' | 'workspace' | 'clone'>;
export type PlacedThread = Pick<
  Thread,
  'id' | 'projectId' | 'scopeBucketId' | 'boundScope' | 'settings' | 'sessionHarnessId' | 'sessionAccountId'
>;

export interface Projects {
  getProject(projectId: string): Promise<Pick<Project, 'path' | 'source'> | undefined>;
}

/** Changes nothing on the Vantle. */
export async function planVantleThreadRoot(
  service: Pick<Service, 'probe'>,
  thread: PlacedThread,
  projects: Projects,
  observed?: Pick<VantleProbe, 'home'>,
): Promise<VantleThreadRoot> {
  // An assistant's task may work in a project.
  const { projectId, scopeBucketId } = thread.boundScope ?? thread;
  // Read from the thread itself even when `boundScope` supplies the project.
  const { vantleId, vantlePath } = thread.settings ?? {};
  if (!isRemoteVantleId(vantleId)) throw new Error('This thread has no remote Vantle.');
  const project = await projects.getProject(projectId);
  const localRepository = hasFolderHere(project) ? project.path : undefined;
  // A caller that has just probed the Vantle can pass its answer and spare a second round trip.
  const { home } = observed ?? (await service.probe(vantleId));
  const place = {
    vantleId,
    dataRoot: vantleDataRoot(home),
    sessionsRoot: vantleSessionsRoot(home),
    ...(localRepository !== undefined && { localRepository }),
  };
  // No `origin` is given for such a folder, as nothing is to be cloned into it.
  if (vantlePath) return { ...place, root: vantleFolder(home, vantlePath) };
  // Threads of one project and scope bucket share a checkout, while a project with thread mounts
  // gives each thread a root of its own. An empty bucket id falls back to the default one, just
  // like a missing one.
  const scopeId = usesThreadWorkspaceMount(projectId) ? thread.id : scopeBucketId || DEFAULT_SCOPE_BUCKET_ID;
  const origin = localRepository === undefined ? undefined : await githubOrigin(localRepository);
  return { ...place, root: vantleScopeRoot(home, projectId, scopeId), ...(origin !== undefined && { origin }) };
}

/** Makes sure that the checkout is there. `onProgress` hears what takes long before it begins. */
export async function resolveVantleThreadRoot(
  service: Service,
  thread: PlacedThread,
  projects: Projects,
  onProgress?: (step: 'checkout' | 'clone') => void,
): Promise<VantleThreadRoot> {
  const plan = await planVantleThreadRoot(service, thread, projects);
  const { vantleId, origin, localRepository } = plan;
  // `prepare` answers the root that the service reports, which then takes the place of the planned
  // one in the result.
  const root = thread.settings?.vantlePath ? plan.root : await prepare();
  const branch = await checkoutBranch(service, vantleId, root);
  return { ...plan, root, ...(branch !== undefined && { branch }) };

  async function prepare(): Promise<string> {
    if (origin === undefined) {
      onProgress?.('checkout');
      return (await service.workspace(vantleId, { operation: 'ensure', root: plan.root })).root;
    }
    // Without a listener the check for a checkout is not even sent, as its answer serves only the
    // progress note. `clone` is called in both cases, because it also accepts a checkout that
    // already exists.
    onProgress?.((await hasCheckout(service, vantleId, plan.root)) ? 'checkout' : 'clone');
    return service.clone(vantleId, plan.root, origin, localRepository);
  }
}

/** Undefined for a checkout that is on no branch, and for a folder that is none. */
export async function checkoutBranch(
  service: Pick<Service, 'workspace'>,
  vantleId: string,
  root: string,
): Promise<string | undefined> {
  // Any failure counts as having no branch, so a Vantle out of reach looks the same here as a
  // folder without git. Git's `HEAD` stands for a detached checkout; `main` with a line break
  // after it becomes `main`.
  const answer = await service.workspace(vantleId, { operation: 'git', action: 'branch', root }).catch(() => undefined);
  const branch = answer?.text.trim();
  return branch === '' || branch === 'HEAD' ? undefined : branch;
}

/**
 * The kind of `.git` is not looked at, since in a linked worktree it is a file and not a folder.
 */
export function hasCheckout(service: Pick<Service, 'workspace'>, vantleId: string, root: string): Promise<boolean> {
  return succeeds(service.workspace(vantleId, { operation: 'stat', root, path: '.git' }));
}

/**
 * False for a path that is missing or is a plain file. Other errors are thrown on, so that a
 * Vantle out of reach is not taken for one that lacks the folder.
 */
export async function hasFolder(service: Pick<Service, 'workspace'>, vantleId: string, root: string): Promise<boolean> {
  try {
    return (await service.workspace(vantleId, { operation: 'stat', root, path: '' })).file.kind !== 'file';
  } catch (error) {
    if (errorText(error).includes('ENOENT')) return false;
    throw error;
  }
}
