import { withPlainSigns } from '../../../lib/commands/shell-words.ts';
import { hasTraversal, isAbsolutePath, isWithinDirectory } from '../../../lib/path-text.ts';
import { isVantleMode } from '../../../lib/permission-level.ts';
import { deletionTargets, isTheVoid, scratchListingPaths } from '../../../lib/commands/shell-targets.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../../lib/types/app-config.ts';
import type {
  PermissionDecision,
  PermissionPolicyOptions,
  PermissionRisk,
  PermissionScope,
  PermissionVerdict,
  PolicyFiles,
  PolicyRequest,
} from '../../../lib/types/permission.ts';
import { isScratchCommand, MAX_PROVEN_COMMAND_LENGTH, readRemovals, removedBehindLink } from './command-proofs.ts';
import { isDestructiveCommand } from './destructive-commands.ts';
import { appFileMatcher, givesRights } from './guarded-files.ts';
import { startedTexts, withoutLongTexts } from './here-documents.ts';
import { OwnedPaths } from './owned-paths.ts';
import { ownershipOf } from './ownership.ts';
import type { Ownership } from './script-steps.ts';
import { exists, isFilled } from './touched-places.ts';
import {
  classifyPermissionRisk,
  isDestructivePermission,
  isSafeAutoPermission,
  isShellPermission,
  normalizePermissionName,
  SENSITIVE_FILES_PERMISSION,
} from './permission-terms.ts';
import { withoutOwnRemovals } from './own-values.ts';
import { policyFiles } from './policy-files.ts';
import { lossByFiles } from './project-scripts.ts';
import {
  DEFAULT_PROTECTED_PATTERNS,
  followed,
  isPlainlyNamed,
  protectedFilesOf,
  protectedPathMatcher,
} from './protected-paths.ts';
import { withoutHarmless } from './shown-text.ts';

/** An approval outlives the card it was given on. */
export const DEFAULT_APPROVAL_TTL_MS = 604_800_000;

/** Agents keep plans and what they remember there. */
const AGENTS_NOTES = /[\\/](?:\.(?:claude|codex|cline|gemini|opencode|pi)|harness-accounts)[\\/]/;

/** A request as the rules read it. */
interface ReadRequest {
  /** Normalised. */
  permission: string;
  risk: PermissionRisk;
  paths: readonly string[];
  commands: readonly string[];
  unclassifiedTool: string | undefined;
  scope: PermissionScope;
}

interface Denial {
  reason: string;
  risk: PermissionRisk;
}

/**
 * Decides whether what a harness asks for may pass without the user. Whatever can't be read to its end is not proven,
 * and so ends on a card where proof is needed. Keeps nothing between requests.
 */
export class PermissionPolicy {
  private readonly options: PermissionPolicyOptions;
  readonly files: PolicyFiles;
  private readonly owned: OwnedPaths;
  private readonly protectedPatterns: readonly string[];
  /** What no command may use unasked. */
  private readonly secretPatterns: readonly string[];
  private readonly protectedPlace: (resolved: string) => string | undefined;
  private readonly isAppFile = appFileMatcher();
  private readonly restrictToAllowed: boolean;
  private readonly sensitiveFileProtectionEnabled: boolean;

  constructor(options: PermissionPolicyOptions) {
    const vantleMode = isVantleMode(options.mode);
    this.options = options;
    this.files = options.files ?? policyFiles;
    this.owned = new OwnedPaths(options);
    this.protectedPatterns = vantleMode
      ? []
      : [...DEFAULT_PROTECTED_PATTERNS, ...(options.protectedPathPatterns ?? [])];
    this.protectedPlace = protectedPathMatcher(this.owned.projectRoot, this.protectedPatterns, this.files);
    this.restrictToAllowed = options.restrictToAllowed === true && !vantleMode;
    this.sensitiveFileProtectionEnabled = options.sensitiveFileProtectionEnabled !== false && !vantleMode;
    // A harness that asks for secret files itself may be told not to.
    const isGuarded = options.guardsSecretFiles !== true || this.sensitiveFileProtectionEnabled;
    this.secretPatterns = isGuarded ? this.protectedPatterns : [];
  }

  evaluate({ permission: name, path, paths = [], commands = [], unclassifiedTool }: PolicyRequest): PermissionDecision {
    const permission = normalizePermissionName(name);
    const touched = path === undefined ? paths : [path, ...paths];
    const request: ReadRequest = {
      permission,
      risk: classifyPermissionRisk(permission),
      paths: touched,
      commands: commands.map(withPlainSigns),
      unclassifiedTool,
      scope: this.createScope(touched),
    };
    const { mode } = this.options;
    if (isVantleMode(mode)) {
      return this.createDecision(
        'vantle_mode',
        true,
        'Vantle Mode   the agent works on an external Vantle, so every operation is auto-approved.',
        request.risk,
        request.scope,
      );
    }
    if (permission === SENSITIVE_FILES_PERMISSION) return this.evaluateSensitiveFiles(request);
    if (permission === '')
      return this.createDecision('ask', false, 'A permission name is required.', 'low', request.scope);
    return mode === 'auto_review' ? this.evaluateAutoReview(request) : this.evaluateFullAccess(request);
  }

  private evaluateSensitiveFiles({ paths, scope }: ReadRequest): PermissionDecision {
    if (!this.sensitiveFileProtectionEnabled) {
      return this.createDecision(
        this.options.mode,
        true,
        'Sensitive-file checks are disabled in settings.',
        'low',
        scope,
      );
    }
    const outside = paths.filter((path) => !this.owned.isWorkspacePath(path) && !this.owned.isAgentCreatedPath(path));
    if (paths.length > 0 && outside.length === 0) {
      return this.createDecision(
        'auto_review',
        true,
        "Auto-approved: the protected file is inside this session's own workspace.",
        'low',
        scope,
      );
    }
    return outside.length < paths.length
      ? this.createDecision(
          'ask',
          false,
          "This action targets a protected file outside this session's own workspace. Approval is required for this invocation.",
          'critical',
          this.createScope(outside),
        )
      : this.createDecision(
          'ask',
          false,
          'This action targets a file in your sensitive-file block list. Approval is required for this invocation.',
          'critical',
          scope,
        );
  }

  private evaluateFullAccess({ risk, scope }: ReadRequest): PermissionDecision {
    return this.createDecision(
      'full_access',
      true,
      'Full Access   yolo mode, every operation is auto-approved.',
      risk,
      scope,
    );
  }

  private evaluateAutoReview(asked: ReadRequest): PermissionDecision {
    const written = {
      ...asked,
      commands: asked.commands.map((command) =>
        withoutOwnRemovals(withoutHarmless(command), (path) => exists(this.owned.resolve(path), this)),
      ),
    };
    const request = { ...written, commands: written.commands.map(withoutLongTexts) };
    const { permission, paths, commands, risk, scope, unclassifiedTool } = request;
    const approve = (reason: string): PermissionDecision =>
      this.createDecision('auto_review', true, reason, risk, scope);
    const ask = (denial: Denial): PermissionDecision =>
      this.createDecision('ask', false, denial.reason, denial.risk, scope);

    if (commands.some(({ length }) => length > MAX_PROVEN_COMMAND_LENGTH))
      return ask({ reason: 'This command is too long to be checked.', risk: 'critical' });

    const loss = this.lossDenial(written.commands);
    if (unclassifiedTool === undefined && loss === undefined && this.isScratchScope(request)) {
      return approve("Auto-approved: the operation stays inside this thread's scratch folder.");
    }
    if (this.isAgentCreatedCleanup(request))
      return approve('Auto-approved: the agent is removing a file this session created itself.');
    if (this.isWorkspaceRemoval(request))
      return approve("Auto-approved: the tool removes only files inside this session's own workspace.");
    if (isDestructivePermission(permission))
      return ask({ reason: `Destructive permission requires explicit approval: ${permission}`, risk });

    if (commands.some(isDestructiveCommand))
      return this.evaluateDestructiveCommands({ ...request, asked: asked.commands }, loss, approve, ask);
    if (loss !== undefined) return ask(loss);

    const listed = unclassifiedTool === undefined ? this.listedScratchFolders(request) : undefined;
    if (listed !== undefined) {
      return this.createDecision(
        'auto_review',
        true,
        'Auto-approved: listing the workspace directory owned by this chat.',
        'low',
        this.createScope(listed),
      );
    }
    if (this.restrictToAllowed) {
      return this.isAttachedRead(request)
        ? approve('Auto-approved: a read of a file the user attached to this chat.')
        : ask(restrictedDenial(risk));
    }
    const denial =
      this.protectedFileDenial(commands) ??
      this.getAutoReviewPathDenial(paths, risk, permission) ??
      unclassifiedDenial(unclassifiedTool);
    return denial === undefined
      ? approve('Auto Review   every permission that is not explicitly denied is auto-approved.')
      : ask(denial);
  }

  /** Removals of the session's own work pass, but open no way for what else the request does. */
  private evaluateDestructiveCommands(
    { permission, paths, commands, asked, risk, unclassifiedTool }: ReadRequest & { asked: readonly string[] },
    loss: Denial | undefined,
    approve: (reason: string) => PermissionDecision,
    ask: (denial: Denial) => PermissionDecision,
  ): PermissionDecision {
    const remainders = commands.map((command) => readRemovals(command, this.owned));
    const unproven = commands.findIndex(
      (command, index) => remainders[index] === undefined && isDestructiveCommand(command),
    );
    if (unproven >= 0) {
      const away = removedBehindLink(commands[unproven] ?? '', this.owned, this.files);
      const reason =
        away === undefined
          ? `Recursive or destructive command requires explicit approval: ${asked[unproven]}`
          : `This deletes something behind a link, which Undo can't bring back: ${away}`;
      return ask({ reason, risk: 'critical' });
    }
    const others = paths.filter((path) => !this.owned.isConfinedDeletionTarget(this.owned.resolve(path)));
    if (this.restrictToAllowed && (others.length > 0 || remainders.some((remainder) => remainder !== 'nothing')))
      return ask(restrictedDenial(risk));
    const denial =
      loss ??
      this.protectedFileDenial(commands) ??
      this.getAutoReviewPathDenial(others, risk, permission) ??
      unclassifiedDenial(unclassifiedTool);
    return denial === undefined
      ? approve("Auto-approved: the command removes only files inside this session's own workspace.")
      : ask(denial);
  }

  private isScratchScope({ permission, paths, commands }: ReadRequest): boolean {
    if (this.owned.scratchPaths.length === 0 || paths.length + commands.length === 0) return false;
    const removes = isDestructivePermission(permission);
    return (
      paths.every(
        (path) =>
          this.owned.isScratchPath(this.owned.projectRoot, path) &&
          (isSafeAutoPermission(permission) || !givesRights(this.owned.resolve(path), false)) &&
          !(removes && !this.owned.isConfinedDeletionTarget(this.owned.resolve(path))),
      ) && commands.every((command) => isScratchCommand(command, this.owned))
    );
  }

  private isAgentCreatedCleanup({ permission, paths, commands }: ReadRequest): boolean {
    if (!this.owned.hasCreated()) return false;
    const targets = deletionTargets(permission, paths, commands, this.owned.projectRoot);
    return (
      targets !== undefined &&
      [...paths, ...targets].every(
        (path) => this.owned.isAgentCreatedPath(path) && this.owned.isConfinedDeletionTarget(this.owned.resolve(path)),
      )
    );
  }

  /** As `rm` may there. */
  private isWorkspaceRemoval({ permission, paths, commands, unclassifiedTool }: ReadRequest): boolean {
    if (unclassifiedTool !== undefined || commands.length > 0) return false;
    const targets = deletionTargets(permission, paths, [], this.owned.projectRoot) ?? [];
    return targets.length > 0 && targets.every((path) => this.owned.isConfinedDeletionTarget(path));
  }

  /** The folders a request lists, when they are exactly scratch folders. */
  private listedScratchFolders({ permission, paths, commands }: ReadRequest): string[] | undefined {
    if (!isShellPermission(permission) || commands.length === 0) return undefined;
    const listed = commands.map((command) => scratchListingPaths(command, this.owned.projectRoot));
    const folders = listed.flatMap((targets) => targets ?? []);
    const isScratch = (path: string): boolean => this.owned.scratchPaths.includes(this.owned.resolve(path));
    return listed.every((targets) => targets !== undefined) && [...folders, ...paths].every(isScratch)
      ? folders
      : undefined;
  }

  private isAttachedRead({ permission, paths, commands }: ReadRequest): boolean {
    return (
      commands.length === 0 &&
      isSafeAutoPermission(permission) &&
      paths.length > 0 &&
      paths.every((path) => this.owned.isAllowedPath(path))
    );
  }

  /** Where a path lies stops a request only when the request is critical or the path protected. */
  private getAutoReviewPathDenial(
    paths: readonly string[],
    risk: PermissionRisk,
    permission: string,
  ): Denial | undefined {
    for (const path of paths) {
      const resolved = this.owned.resolve(path);
      if (this.owned.isAllowedPath(path)) continue;
      const target = followed(resolved, this.files);
      if (this.isAppFile(target)) return { reason: `This uses the app's own files: ${path}`, risk: 'critical' };
      const place = this.owned.isWorkspacePath(path) ? undefined : this.protectedPlace(resolved);
      if (place !== undefined) {
        const shown = place === resolved ? path : `${path}, which leads to ${place}`;
        return { reason: `Protected path access requires explicit approval: ${shown}`, risk: 'critical' };
      }
      const isElsewhere = !isWithinDirectory(this.owned.projectRoot, target) && !this.owned.isWorkspacePath(path);
      const holdsHome = isWithinDirectory(this.owned.projectRoot, this.files.realPath('~') ?? '/');
      if (!isSafeAutoPermission(permission) && givesRights(target, isElsewhere || holdsHome))
        return { reason: `This changes a file by which rights are given: ${path}`, risk: 'critical' };
      if (risk !== 'critical') {
        if (isSafeAutoPermission(permission) || isShellPermission(permission) || !this.isIrreplaceable(target))
          continue;
        return { reason: `This writes over what Undo can't bring back: ${path}`, risk: 'critical' };
      }
      if (hasTraversal(path)) return { reason: `Path traversal is not permitted: ${path}`, risk };
      if (isWithinDirectory(this.owned.projectRoot, resolved) || this.isAllowedExternalPath(resolved)) continue;
      const kind = isAbsolutePath(path) ? 'absolute external path' : 'path outside the project root';
      return { reason: `The ${kind} is not permitted: ${path}`, risk };
    }
    return undefined;
  }

  /** The files that a command names count as those of a reading or writing tool do. */
  private protectedFileDenial(commands: readonly string[]): Denial | undefined {
    const { projectRoot } = this.owned;
    const named = [...commands, ...commands.flatMap(startedTexts)]
      .flatMap((command) => {
        const filesBy = (patterns: readonly string[]) => protectedFilesOf(command, projectRoot, patterns, this.files);
        const list = DEFAULT_BUNDLED_PI_FILE_PATTERNS;
        const isAsked = this.options.guardsSecretFiles && isPlainlyNamed(command, projectRoot, list, this.files);
        const asked = isAsked ? filesBy(list) : [];
        return filesBy(this.secretPatterns).filter((path) => !asked.includes(path));
      })
      .filter((path) => !this.owned.isAllowedPath(path) && !this.owned.isWorkspacePath(path));
    if (named.length === 0) return undefined;
    const shown = named.map((path) =>
      isWithinDirectory(projectRoot, path) ? path.slice(projectRoot.length + 1) : path,
    );
    return { reason: `This command uses a file that may hold secrets: ${shown.join(', ')}`, risk: 'critical' };
  }

  private isIrreplaceable(path: string): boolean {
    return !AGENTS_NOTES.test(path) && this.ownership().isLost(path) && isFilled(path, this);
  }

  private ownership(): Ownership {
    return ownershipOf(this.owned, this.files, this.secretPatterns, this.options);
  }

  private lossDenial(commands: readonly string[]): Denial | undefined {
    const ownership = this.ownership();
    for (const command of commands) {
      const reason = lossByFiles(command, this.owned.projectRoot, this.files, ownership);
      if (reason !== undefined) return { reason, risk: 'critical' };
    }
    return undefined;
  }

  private isAllowedExternalPath(resolved: string): boolean {
    return isTheVoid(resolved) || this.owned.isScratchRoot(resolved) || this.owned.isWorkspacePath(resolved);
  }

  private createScope(paths: readonly string[]): PermissionScope {
    return { projectRoot: this.owned.projectRoot, paths: paths.map((path) => this.owned.resolve(path)) };
  }

  private createDecision(
    decision: PermissionVerdict,
    approved: boolean,
    reason: string,
    risk: PermissionRisk,
    scope: PermissionScope,
  ): PermissionDecision {
    const facts = { decision, reason, risk, scope };
    if (decision !== 'ask')
      return { ...facts, approved, approval: { required: false }, ledger: { permission: '', ...facts } };
    const expiresAt = (this.options.now ?? Date.now)() + (this.options.approvalTtlMs ?? DEFAULT_APPROVAL_TTL_MS);
    return {
      ...facts,
      approved,
      approval: { required: true, expiresAt },
      ledger: { permission: '', ...facts, expiresAt },
    };
  }
}

function restrictedDenial(risk: PermissionRisk): Denial {
  return {
    reason:
      'Work inside this chat workspace is already authorized; access outside it requires an attached input or your approval.',
    risk,
  };
}

function unclassifiedDenial(tool: string | undefined): Denial | undefined {
  return tool === undefined
    ? undefined
    : {
        reason: `"${tool}" is a tool Reroruv cannot verify as read-only, so it needs your approval.`,
        risk: 'critical',
      };
}
