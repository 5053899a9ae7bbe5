import type { Project } from '../../lib/types/project.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import type { ProjectPrograms } from './project-programs.ts';

type AskedProject = Pick<Project, 'name' | 'path'>;

/** `isNeeded` says that nothing is done without them. */
type ProgramsRequest = [project: AskedProject, programs: readonly ProjectProgram[], isNeeded?: boolean];

/** Asks outside of any thread whether what a project's own files name may run. A yes holds for good. */
export class ProjectTrust {
  readonly #programs: Pick<ProjectPrograms, 'isTrusted' | 'allowAlways' | 'followProject'>;
  readonly #ask: (...request: ProgramsRequest) => Promise<boolean>;
  /** By folder: whoever waits for the same answer shares the question. */
  readonly #asked = new Map<string, Promise<boolean>>();

  constructor(
    programs: Pick<ProjectPrograms, 'isTrusted' | 'allowAlways' | 'followProject'>,
    ask: (...request: ProgramsRequest) => Promise<boolean>,
  ) {
    this.#programs = programs;
    this.#ask = ask;
  }

  isGiven(projectPath: string): Promise<boolean> {
    return this.#programs.isTrusted(projectPath);
  }

  followProject(from: string, to: string): Promise<void> {
    return this.#programs.followProject(from, to);
  }

  async request(...request: ProgramsRequest): Promise<boolean> {
    const [{ path }, programs] = request;
    if (programs.length === 0 || (await this.isGiven(path))) return true;
    const asked = this.#asked.get(path) ?? this.#ask(...request).finally(() => this.#asked.delete(path));
    this.#asked.set(path, asked);
    const isAllowed = await asked;
    if (isAllowed) await this.#programs.allowAlways('project', path, 'all');
    return isAllowed;
  }
}
