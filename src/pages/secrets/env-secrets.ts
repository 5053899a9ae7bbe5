import { envFilePath, normalizeGroup, validateEnvFileName } from '../../lib/secrets/project-env.ts';
import type { DescribedEnvFile, EnvFilePlace } from '../../lib/types/project-env.ts';
import type { Project } from '../../lib/types/project.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** Templates hold no values. */
const ENV_FILE = /^\.env(?!.*\.(?:example|sample|template)$)(?:\..+)?$/;

export interface ProjectSecrets {
  project: Project;
  files: DescribedEnvFile[];
  /** Env files of the project's folder whose values the app doesn't keep. */
  found: string[];
}

/** The text of an env file that is being edited, and when each value that it began with was stored. */
export interface EnvDraft {
  text: string;
  from: Record<string, number>;
}

/** What this window does to the environment secrets of projects and threads. */
class EnvSecrets {
  /** Counts the changes: whoever shows secrets asks anew. */
  readonly version = new Store(0);
  /** What is typed and not saved, by `envSubject`. It holds values, so it is kept nowhere but in memory. */
  readonly drafts = new Map<string, EnvDraft>();
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    // Another instance of the app may have changed them.
    addEventListener('focus', () => this.changed());
  }

  all(projects: readonly Project[]): Promise<ProjectSecrets[]> {
    const { api } = this.#workspace;
    return Promise.all(
      projects.filter(hasFolderHere).map(async (project) => {
        const [files, entries] = await Promise.all([
          api.invoke('project:listEnv', project.id),
          // Its folder may be gone; what is kept for it is not.
          api.invoke('projectFiles:list', project.id, '').catch(() => []),
        ]);
        const found = entries
          .filter(({ kind, name }) => kind === 'file' && ENV_FILE.test(name))
          .map(({ path }) => path)
          .filter((path) => !files.some((file) => envFilePath(file) === path));
        return { project, files, found };
      }),
    );
  }

  /** Tells the reader of a failure, and answers nothing then. */
  async change<T>(work: () => Promise<T>): Promise<T | undefined> {
    const answer = await this.#workspace.notices.attempt(work);
    this.changed();
    return answer;
  }

  changed(): void {
    this.version.update((version) => version + 1);
  }
}

export const envSecretsOf = perWorkspace((workspace) => new EnvSecrets(workspace));

/** Fails for what can be no env file. */
export function envPlaceOf(path: string): EnvFilePlace {
  const parts = path.trim().replaceAll('\\', '/').split('/');
  const fileName = validateEnvFileName(parts.pop() ?? '');
  return { group: normalizeGroup(parts.join('/')), fileName };
}

/** What the page is opened at. */
export const envSubject = (projectId: string, path: string): string => `${projectId} ${path}`;
