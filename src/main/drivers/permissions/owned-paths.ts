import { hasTraversal, isWithinDirectory, parentPath, resolvePath, toPosixPath } from '../../../lib/path-text.ts';
import { isReadableTarget, type PossibleFolders } from '../../../lib/commands/shell-folders.ts';
import type { PermissionPolicyOptions, PolicyFiles } from '../../../lib/types/permission.ts';
import { BuildOutput } from '../../git/build-output.ts';
import { policyFiles } from './policy-files.ts';

export const TDL_SCRATCH_DIRECTORY = '.tdl';
/** The app keeps its own files there, some of them the only copies. */
export const SCRATCH_RESERVED_DIRECTORIES = [
  'designs',
  'git',
  'secrets',
  'specs',
  'utilities',
  'videos',
  'work',
] as const;

/** What tests and builds leave there is nobody's work, unless the project itself lies there. */
const TEMPORARY = '/tmp';

/** An installation or the start of a program writes them anew. */
const LOCK = /(?:\.(?:lock|pid)|[\\/](?:package-lock\.json|pnpm-lock\.yaml))$/;

/**
 * Which paths a session may work with on its own. A path counts only when no link lies on the way from the folder
 * that the session owns: behind a link everything could be someone else's.
 */
export class OwnedPaths {
  readonly projectRoot: string;
  readonly scratchPaths: readonly string[];
  readonly workspaceRoots: readonly string[];
  private readonly allowedPaths: readonly string[];
  private readonly agentCreatedPaths: ReadonlySet<string>;
  private readonly scratchReserved: readonly string[];
  private readonly workspaceReserved: readonly string[];
  private readonly files: PolicyFiles;
  private readonly turnBegan: number;
  private readonly runsHere: boolean;
  /** Of the project. */
  readonly isLostWithoutUndo: NonNullable<PermissionPolicyOptions['isLostWithoutUndo']>;
  /** Whether it is neither the session's own nor anything temporary. */
  readonly isOutside: (path: string) => boolean;

  constructor(options: PermissionPolicyOptions) {
    this.files = options.files ?? policyFiles;
    this.turnBegan = options.turnBegan ?? Infinity;
    this.runsHere = options.runsHere === true;
    this.projectRoot = resolvePath(options.projectRoot, '');
    const all = (paths: Iterable<string> = []): string[] => [...paths].map((path) => this.resolve(path));
    this.scratchPaths = all(options.scratchPaths);
    this.workspaceRoots = all(options.workspaceRoots);
    this.allowedPaths = all(options.allowedPaths);
    this.agentCreatedPaths = new Set(all(options.agentCreatedPaths).map(toPosixPath));
    this.scratchReserved = reservedIn(
      this.scratchPaths.filter((root) => toPosixPath(root).endsWith(`/${TDL_SCRATCH_DIRECTORY}`)),
    );
    this.workspaceReserved = reservedIn(this.workspaceRoots.map((root) => resolvePath(root, TDL_SCRATCH_DIRECTORY)));
    // Where no turn is under way, git's word must do.
    const isLost = options.isLostWithoutUndo ?? ((path) => this.isIgnored(path));
    const brought = options.brought ?? new Set();
    this.isLostWithoutUndo = (path, isReplaced) =>
      [...brought].some((each) => isWithinDirectory(each, path) || isWithinDirectory(path, each)) ||
      isLost(path, isReplaced);
    this.isOutside = this.outsideMatcher();
  }

  /** Some agents' tools read "~" as a shell does. */
  resolve(path: string): string {
    return resolvePath(
      this.projectRoot,
      /^~(?:[\\/]|$)/.test(path) ? (this.files.realPath('~') ?? '~') + path.slice(1) : path,
    );
  }

  /** Where an operand of a command leads. Left by "..", a link leads to its target's parent, which nobody knows here. */
  readonly follow = (folder: string, operand: string): string | undefined => {
    const names = operand.split(/[\\/]/);
    const leavesLink = names.some(
      (name, index) => name === '..' && this.files.isLink(resolvePath(folder, names.slice(0, index).join('/'))),
    );
    return leavesLink ? undefined : resolvePath(folder, operand);
  };

  isAllowedPath(path: string): boolean {
    const resolved = this.resolve(path);
    return this.allowedPaths.some((root) => resolved === root || this.isWithoutLink(root, resolved, 'below'));
  }

  isWorkspacePath(path: string): boolean {
    return isPlain(path) && this.workspaceRoots.some((root) => this.isWithoutLink(root, this.resolve(path)));
  }

  hasCreated(): boolean {
    return this.agentCreatedPaths.size > 0;
  }

  /** Exactly a path the session made; a folder around it may hold more. */
  isAgentCreatedPath(path: string): boolean {
    const resolved = this.resolve(path);
    if (!this.agentCreatedPaths.has(toPosixPath(resolved))) return false;
    return this.isWithoutLink(
      isWithinDirectory(this.projectRoot, resolved) ? this.projectRoot : resolvePath(resolved, '/'),
      resolved,
      'below',
    );
  }

  isScratchRoot(resolved: string): boolean {
    return (
      this.scratchPaths.some((root) => this.isWithoutLink(root, resolved)) &&
      !isWithinAny(this.scratchReserved, resolved)
    );
  }

  isScratchPath(base: string, path: string): boolean {
    return isPlain(path) && this.isScratchRoot(resolvePath(base, path));
  }

  /** Every operand lies in scratch, in whichever of the folders the command runs. */
  areScratchTargets(folders: PossibleFolders, operands: readonly string[]): boolean {
    return operands.every(
      (operand) =>
        isReadableTarget(operand) &&
        folders.every((folder) => folder !== undefined && this.isScratchPath(folder, operand)),
    );
  }

  /** Removing it takes only what the session owns. */
  isConfinedDeletionTarget(resolved: string): boolean {
    if (this.holdsReserved(resolved)) return false;
    // A link is removed itself, so only the way to it counts.
    const isOwned = (root: string): boolean =>
      this.isWithoutLink(root, resolved === root ? root : parentPath(resolved));
    return (
      this.holdsOnlyCreated(resolved) ||
      ((LOCK.test(resolved) || this.isMade(resolved)) &&
        isOwned(this.projectRoot) &&
        !isWithinAny(this.scratchReserved, resolved)) ||
      (this.scratchPaths.some(isOwned) && !isWithinAny(this.scratchReserved, resolved)) ||
      (this.workspaceRoots.some(isOwned) && !isWithinAny(this.workspaceReserved, resolved))
    );
  }

  /** The operand of a removal lies where only the session's own work is. */
  isConfinedRemoval(folder: string | undefined, operand: string): boolean {
    // All that a folder holds is as safe as the folder.
    const target = operand.replace(/(?<=[\\/])\*$/, '.');
    // All names with one ending are as safe as that ending.
    if (folder === undefined || !isReadableTarget(target.replace(/(?<=^|[\\/])\*(?=\.[\w.-]+$)/, '_'))) return false;
    const resolved = this.follow(folder, target);
    // A name means the link itself; a separator or dots at the end mean what it leads to.
    return (
      resolved !== undefined &&
      this.isConfinedDeletionTarget(resolved) &&
      !(/(?:^|[\\/])\.{0,2}$/.test(target) && this.files.isLink(resolved))
    );
  }

  /** Nothing is there that a removal could take. */
  isVacant(folder: string | undefined, operand: string): boolean {
    const resolved = folder === undefined || !isReadableTarget(operand) ? undefined : this.follow(folder, operand);
    return (
      resolved !== undefined &&
      this.runsHere &&
      !this.isOutside(resolved) &&
      this.files.realPath(resolved) === undefined &&
      !this.files.isLink(resolved)
    );
  }

  /** All that has this name or ending, in a folder and those below, is made again. */
  isMadeAgain(folder: string | undefined, operand: string, name: string): boolean {
    const sample = name.replace(/^\*/, '_');
    return this.isMade(this.resolve(sample)) && this.isConfinedRemoval(folder, `${operand}/${sample}`);
  }

  /** Git would clean only inside the folder, and only what the session owns. */
  isConfinedCleaning(folder: string | undefined, ignored: boolean): boolean {
    if (folder === undefined || this.files.isGitRedirected(folder)) return false;
    // The app's own folder is among the ignored files.
    if (ignored && this.holdsReserved(folder)) return false;
    return (
      this.isScratchRoot(folder) ||
      (this.workspaceRoots.some((root) => this.isWithoutLink(root, folder)) &&
        !isWithinAny(this.workspaceReserved, folder))
    );
  }

  /** A build, an installation or a test made it, and would do so again. */
  private isMade(resolved: string): boolean {
    const path = this.pathInProject(resolved);
    return path !== undefined && new BuildOutput(this.projectRoot, this.files).isMade(path);
  }

  /** Whether git keeps no version of it. */
  isIgnored(resolved: string): boolean {
    const path = this.pathInProject(resolved);
    return path !== undefined && new BuildOutput(this.projectRoot, this.files).isIgnored(path);
  }

  /** Undefined outside of it, and for its own folder. */
  private pathInProject(resolved: string): string | undefined {
    return isWithinDirectory(this.projectRoot, resolved)
      ? toPosixPath(resolved).slice(this.projectRoot.length + 1) || undefined
      : undefined;
  }

  /**
   * Others may have put something into a folder since the session made it, or a program of the agent's has moved it there. What
   * can be had again doesn't count.
   */
  private holdsOnlyCreated(path: string): boolean {
    if (!this.isAgentCreatedPath(path)) return false;
    const isLost = isWithinDirectory(this.projectRoot, path)
      ? this.isLostWithoutUndo(path, false) || this.files.holdsOlder(path, this.turnBegan)
      : this.isOutside(path);
    return !isLost || this.files.list(path).every((name) => this.holdsOnlyCreated(resolvePath(path, name)));
  }

  /** Removing the folder would take the app's own files along. */
  private holdsReserved(resolved: string): boolean {
    return [...this.scratchReserved, ...this.workspaceReserved].some(
      (folder) => isWithinDirectory(resolved, folder) && folder !== resolved,
    );
  }

  private outsideMatcher(): (path: string) => boolean {
    const withTargets = (paths: readonly string[]): string[] => [
      ...new Set(paths.flatMap((path) => [path, this.files.realPath(path) ?? path])),
    ];
    // A repository may bring a link in the place of the app's folder.
    const scratch = this.scratchPaths.filter((path) => !this.files.isLink(path));
    const own = withTargets([this.projectRoot, ...this.workspaceRoots, ...scratch]);
    const temporary = withTargets([TEMPORARY]);
    const isTemporary = (path: string): boolean =>
      temporary.some((folder) => isWithinDirectory(folder, path) && path !== folder);
    return (path) => !isWithinAny(own, path) && (isTemporary(this.projectRoot) || !isTemporary(path));
  }

  private isWithoutLink(root: string, path: string, from: 'root' | 'below' = 'root'): boolean {
    if (!isWithinDirectory(root, path)) return false;
    for (let at = path; at !== root; at = parentPath(at)) {
      if (this.files.isLink(at)) return false;
      if (parentPath(at) === at) break;
    }
    return from === 'below' || !this.files.isLink(root);
  }
}

function reservedIn(dataFolders: readonly string[]): string[] {
  return dataFolders.flatMap((folder) => SCRATCH_RESERVED_DIRECTORIES.map((name) => resolvePath(folder, name)));
}

function isWithinAny(folders: readonly string[], path: string): boolean {
  return folders.some((folder) => isWithinDirectory(folder, path));
}

/** Nothing in the path leads out of where it begins. */
function isPlain(path: string): boolean {
  return path !== '' && !path.startsWith('~') && !hasTraversal(path);
}
