/*
 * Shows the files that a merge or rebase left unmerged and settles them, by an edited text, by
 * staging what was resolved elsewhere, or by taking one side. Work enters through the core's lane
 * for the checkout: `read` for a look, `change` for drafts, `mutate` where the caller wants the
 * resulting status. `#analyze` comes first wherever a file's text matters, and its flags decide
 * whether that text may be written back. Drafts live in a scratch folder named after the branch,
 * each beside a JSON sidecar whose source hash ties it to one state of the working file.
 */
import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type {
  ConflictAnalysis,
  ConflictSide,
  ConflictWorkFile,
  GitStatus,
} from '../../../lib/types/source-control/git.ts';
import { replaceFile } from '../../base/replace-file.ts';
import {
  buildInitialConflictWorkFile,
  type ConflictWorkMetadata,
  hasConflictMarkers,
  parseConflictHunks,
  parseConflictWorkMetadata,
  parseConflictWorkState,
} from './conflict-hunks.ts';
import type { GitClient } from './git-client.ts';
import { GitRefusal } from './git-failures.ts';
import { assertRelativePath, unmergedStages, workingFileContent, writablePath } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';

export const DEFAULT_MAX_CONFLICT_FILE_BYTES = 1_572_864;
const SCRATCH_FOLDER = '.tdl/git/merge-conflict';
const SIDECAR = '.merge.json';
const SUBMODULE_MODE = '160000';
/**
 * Index stages of an unmerged path, with the checkout option that takes the same side. During a
 * rebase git swaps what one might expect: stage 2 is the branch being rebased onto, stage 3 the
 * commit being replayed.
 */
const SIDES = { current: { stage: '2', option: '--ours' }, incoming: { stage: '3', option: '--theirs' } };

/** Settling the files that an integration left unmerged. Texts travel with line feeds; a file keeps its own line ends. */
export class GitServiceConflictResolution {
  readonly #core: GitServiceCore;
  /**
   * Asked again at each analysis, so a changed limit applies to the next file without a new
   * instance.
   */
  readonly #conflictFileLimit: () => Promise<number>;

  constructor(core: GitServiceCore, conflictFileLimit: () => Promise<number>) {
    this.#core = core;
    this.#conflictFileLimit = conflictFileLimit;
  }

  /**
   * A rejected promise counts as 0, and 0, a negative number, NaN or Infinity give the default. A
   * limit of 2048.9 becomes 2048.
   */
  async conflictFileBytes(): Promise<number> {
    const limit = await this.#conflictFileLimit().catch(() => 0);
    return Number.isFinite(limit) && limit > 0 ? Math.floor(limit) : DEFAULT_MAX_CONFLICT_FILE_BYTES;
  }

  analyzeConflict(projectPath: string, path: string): Promise<ConflictAnalysis> {
    return this.#core.read(projectPath, (git) => this.#analyze(git, path));
  }

  /** The draft that the user saved, while it fits the file; otherwise a fresh document. */
  prepareConflictWorkFile(projectPath: string, path: string): Promise<ConflictWorkFile> {
    // Takes the lane of changes although it mostly reads, because a fresh document is written to
    // the scratch folder.
    return this.#core.change(projectPath, async (git) => {
      const analysis = await this.#analyze(git, path);
      const scratchPath = `${await scratchFolder(git)}/${analysis.path}`;
      // Hashes the text with its own line ends, as `saveConflictDraft` does. Normalising in one
      // place and not in the other would make saved drafts of CRLF files look outdated.
      const sourceHash = hash('sha256', analysis.content);
      const read = async (file: string) =>
        readFile(await writablePath(git.directory, file), 'utf8').catch(() => undefined);
      const [draft, sidecar = ''] = await Promise.all([read(scratchPath), read(scratchPath + SIDECAR)]);
      // Compared with undefined because an empty draft is a valid one. The draft counts while the
      // sidecar agrees with the source hash, the number of hunks and the draft's length; a missing
      // sidecar is passed on as an empty text.
      const saved =
        draft !== undefined && parseConflictWorkMetadata(sidecar, sourceHash, analysis.hunks.length, draft.length);
      if (saved) return { analysis, scratchPath, content: draft, hunks: saved };
      // Hunk positions refer to the text with line feeds, so the conversion has to come before the
      // hunks are built.
      const { content, hunks } = buildInitialConflictWorkFile(analysis.content.replaceAll('\r\n', '\n'));
      await writeConflictScratch(git, scratchPath, content, { version: 1, sourceHash, draftSaved: false, hunks });
      return { analysis, scratchPath, content, hunks };
    });
  }

  /** The working file is neither changed nor staged. */
  saveConflictDraft(projectPath: string, path: string, content: string, stateJson: string): Promise<void> {
    return this.#core.change(projectPath, async (git) => {
      const analysis = await this.#analyze(git, path);
      await writeConflictScratch(git, `${await scratchFolder(git)}/${analysis.path}`, content, {
        version: 1,
        sourceHash: hash('sha256', analysis.content),
        draftSaved: true,
        hunks: parseConflictWorkState(stateJson, content.length),
      });
    });
  }

  saveConflictResolution(projectPath: string, file: string, content: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const { path, binary, truncated, content: source } = await this.#analyze(git, file);
      // A path that is no longer unmerged is left untouched, and the caller simply gets the
      // current status.
      if (!(await unmergedStages(git)).has(path)) return;
      if (hasConflictMarkers(content))
        throw new GitRefusal('This file still has unresolved conflict markers   resolve every conflict first.');
      // What the editor never showed would be lost.
      if (binary || truncated)
        throw new GitRefusal(`${path} is too large or not text. Take one side, or resolve it in another editor`);
      // Each split yields one part more than there are line ends, so this compares CRLF with bare
      // LF. Three CRLF and one LF give 4 > 2, hence CRLF; a tie keeps the content as it came.
      const usesCrlf = source.split('\r\n').length > source.split(/(?<!\r)\n/).length;
      await replaceFile(
        await writablePath(git.directory, path),
        usesCrlf ? content.replaceAll(/\r?\n/g, '\r\n') : content,
      );
      // Staging is what marks the path as resolved. The draft goes afterwards, so that it is still
      // there if writing or staging fails.
      await git.runOn([path], 'add', '--update');
      await removeScratch(git, [path]);
    });
  }

  /** Stages a file that was resolved elsewhere; one that may still hold markers stays unmerged. */
  resolveConflicted(projectPath: string, file: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const { path, binary, truncated, content } = await this.#analyze(git, file);
      // A binary or unread file comes back with empty content, and a truncated one with only a
      // part, so a search for markers proves nothing there. Such files stay unmerged without an
      // error.
      const isResolved = !binary && !truncated && !hasConflictMarkers(content);
      if (isResolved && (await unmergedStages(git)).has(path)) await git.runOn([path], 'add', '--update');
    });
  }

  /** For every conflicted file, or for one. Where that side deleted the file, it is deleted. */
  acceptConflictSide(projectPath: string, side: ConflictSide, onlyPath?: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const stages = await unmergedStages(git);
      const paths = [...stages.keys()].filter((path) => onlyPath === undefined || path === onlyPath);
      const entryOf = (path: string) => stages.get(path)?.[SIDES[side].stage];
      // A group without members is absent from the result, which keeps the commands below from
      // running with no paths. A path lacking the chosen stage was deleted on that side: with
      // stages 1 and 2 present, "incoming" puts it in `gone`.
      const { kept, gone, submodules } = Object.groupBy(paths, (path) => {
        if (entryOf(path)?.startsWith(SUBMODULE_MODE)) return 'submodules';
        return entryOf(path) ? 'kept' : 'gone';
      });
      // Adding a submodule would stage whichever commit it has checked out.
      if (submodules) {
        // One record for each submodule: the chosen side's entry, a tab, the path and a NUL. With
        // `-z` a path that contains a line break remains one record.
        const input = submodules.map((path) => `${entryOf(path)}\t${path}\0`).join('');
        await git.with({ input }).run('update-index', '-z', '--index-info');
      }
      if (kept) {
        // Checkout writes the chosen side into the working file but leaves the index unmerged; the
        // `add` after it settles the path.
        await git.runOn(kept, 'checkout', SIDES[side].option);
        await git.runOn(kept, 'add', '--update');
      }
      if (gone) await git.runOn(gone, 'rm', '--quiet', '--force');
      await removeScratch(git, paths);
    });
  }

  /**
   * Two kinds of file come back without text: a binary one, and one for which the read gave null,
   * which is reported as truncated. Callers must look at both flags before they trust an empty
   * `content`.
   */
  async #analyze(git: GitClient, file: string): Promise<ConflictAnalysis> {
    const path = assertRelativePath(git.directory, file);
    const read = await workingFileContent(git.directory, path, await this.conflictFileBytes());
    // Text in another encoding would not survive being written back.
    const binary = read !== null && (read.binary || (!read.truncated && !isUtf8(read.bytes)));
    if (!read || binary) return { path, binary, truncated: !read, content: '', hunks: [] };
    return { path, binary, truncated: read.truncated, content: read.content, hunks: parseConflictHunks(read.content) };
  }
}

/**
 * `feature/login` becomes `feature-login`. A detached checkout, as during a rebase, answers
 * `HEAD`, which is also the fallback for a name with no usable character left.
 */
async function scratchFolder(git: GitClient): Promise<string> {
  const branch = await git.ask('rev-parse', '--abbrev-ref', 'HEAD');
  return `${SCRATCH_FOLDER}/${branch.replaceAll(/[^\w.-]+/g, '-').replaceAll(/^-+|-+$/g, '') || 'HEAD'}`;
}

async function writeConflictScratch(
  git: GitClient,
  path: string,
  content: string,
  metadata: ConflictWorkMetadata,
): Promise<void> {
  // The path keeps the file's subfolders, so `src/a.ts` needs a `src` folder in the scratch
  // folder. The draft is written before the sidecar that describes it.
  const files = { [path]: content, [path + SIDECAR]: JSON.stringify(metadata) };
  for (const [file, text] of Object.entries(files)) {
    const target = await writablePath(git.directory, file);
    await makeScratchFolder(dirname(target));
    await replaceFile(target, text);
  }
}

/** The conflict is settled by now, so what can't be removed is left to the cleanup. */
async function removeScratch(git: GitClient, paths: readonly string[]): Promise<void> {
  // The folder follows the branch at HEAD, so this has to run while the checkout is still where
  // the draft was written.
  const folder = await scratchFolder(git);
  for (const file of paths.flatMap((path) => [path, path + SIDECAR])) {
    await writablePath(git.directory, `${folder}/${file}`)
      .then((target) => rm(target, { force: true }))
      .catch(() => undefined);
  }
}
