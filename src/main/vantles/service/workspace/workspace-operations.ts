import { basename, dirname } from 'node:path';
import { assertRecord } from '../../../../lib/validation.ts';
import { VANTLE_UNSUPPORTED_WORKSPACE_OPERATION } from '../../../../lib/vantles/service-refusals.ts';
import { hasSucceeded, runGitProgram } from '../../../git/git-runner.ts';
import { findPrograms } from '../../../drivers/project-program-search.ts';
import { gitCommand } from './git-command.ts';
import { vantleGitEnvironment } from './git-environment.ts';
import { ScopeClones } from './scope-clone.ts';
import { FILE_OPERATIONS } from './workspace-files.ts';
import { workspacePath, workspaceRoot } from './workspace-paths.ts';

/** One named step in a folder of this machine. */
export class WorkspaceService {
  readonly #clones = new ScopeClones();

  async run(input: unknown): Promise<unknown> {
    const request = assertRecord(input, 'The workspace operation');
    const { operation, root: folder, path, url, localIdentityFile, action, harnessId } = request;
    const root = workspaceRoot(folder);
    if (operation === 'clone') return this.#clones.clone(root, url, localIdentityFile);
    if (operation === 'git' && action === 'branch') return { text: await currentBranch(root) };
    if (operation === 'git' && action === 'versioned')
      return { text: await versionedFolder(await workspacePath(root, path, 'entry')) };
    if (operation === 'programs')
      return (await findPrograms(String(harnessId), root)) ?? { programs: [], fingerprint: '' };
    if (!isFileOperation(operation)) throw new Error(VANTLE_UNSUPPORTED_WORKSPACE_OPERATION);
    return FILE_OPERATIONS[operation](root, request);
  }
}

/** `HEAD` for a checkout that is on no branch; a new repository is on one before it has a commit. */
async function currentBranch(root: string): Promise<string> {
  const env = await vantleGitEnvironment();
  return (await gitCommand(root, ['branch', '--show-current'], { env })) || 'HEAD\n';
}

/** Nothing without a repository, or a commit. */
async function versionedFolder(path: string): Promise<string> {
  const run = await runGitProgram(dirname(path), ['ls-tree', '-d', '--name-only', 'HEAD', '--', basename(path)]);
  return hasSucceeded(run) ? run.stdout.toString('utf8') : '';
}

function isFileOperation(operation: unknown): operation is keyof typeof FILE_OPERATIONS {
  return typeof operation === 'string' && Object.hasOwn(FILE_OPERATIONS, operation);
}
