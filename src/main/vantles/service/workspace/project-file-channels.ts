/*
 * Builds the table of file channels for one checkout. Each entry checks the untyped arguments and
 * hands them to the files service, the search, the citation helpers or the trash. The root is
 * fixed when the table is built, so no request can choose another. Deleting and bringing back meet
 * through the trash, where root and path together identify an entry.
 */
import { realpath, stat } from 'node:fs/promises';
import { errorText } from '../../../../lib/error-text.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../../lib/types/scope.ts';
import { assertEnum, requireString, validateBoundedString, validateStringList } from '../../../../lib/validation.ts';
import { VANTLE_UNSUPPORTED_WORKSPACE_OPERATION } from '../../../../lib/vantles/service-refusals.ts';
import { isInside } from '../../../base/contained-path.ts';
import { readProjectEntries } from '../../../editor/project-file-listing.ts';
import { searchEntries } from '../../../editor/project-file-search.ts';
import { resolveCitationPath } from '../../../editor/project-files/citation-paths.ts';
import { type DirectoryToList, listDirectory } from '../../../editor/project-files/directory-listing.ts';
import { ProjectFilesService } from '../../../editor/project-files-service.ts';
import { validateIdeRequest } from '../../../ipc/validation/ide-request.ts';
import { grep, NO_RIPGREP } from '../../../language/project-search.ts';
import type { BackgroundIo } from '../../../system/background-io.ts';
import type { MachineTrash } from './machine-trash.ts';

/** Takes what the app's page sends after the project's id, without its scope and thread: the checkout is known. */
export type RootChannel = (...args: unknown[]) => unknown;

const SCOPE = DEFAULT_SCOPE_BUCKET_ID;
/**
 * Lowercase only: the same digest in capitals is refused.
 */
const REVISION = /^[0-9a-f]{64}$/;
const MAX_CITATIONS = 256;
const MAX_PATH_LENGTH = 4_096;
const NO_RIPGREP_THERE = 'This needs ripgrep (rg), which is not installed on the Vantle.';

/** The file tree of a checkout, and the editor in it. */
export function projectFileChannels(root: string, projectId: string, trash: MachineTrash): Record<string, RootChannel> {
  const files = new ProjectFilesService({
    // Whatever a request names, its folder is the checkout.
    scopeRoots: { resolveCompatibilityRoot: () => Promise.resolve(root) },
    projects: { getProject: () => Promise.resolve(undefined), listProjects: () => [] },
    backgroundIo: listHere,
  });
  const directory = (value: unknown): string => requireString(value, 'Project directory', true);
  const file = (value: unknown): string => requireString(value, 'Project file path');
  return {
    'projectFiles:list': (path) => files.listDirectory(projectId, directory(path), SCOPE),
    'projectFiles:search': async (query, category) =>
      searchEntries(
        (await readProjectEntries(root)).values(),
        requireString(query, 'Project file search query', true),
        assertEnum(category, ['all', 'rules'], 'Project file search category'),
      ),
    'projectFiles:getInfo': (path) => files.getInfo(projectId, file(path), SCOPE),
    'projectFiles:measure': (path) => files.measure(projectId, requireString(path, 'Project file path', true), SCOPE),
    'projectFiles:read': async (path) => {
      // The check of the path lies inside too, so a malformed path, an absent file and a failed
      // read all give null. The `await` is needed: a promise returned without it would reject
      // outside this block.
      try {
        return await files.readText(projectId, file(path), SCOPE);
      } catch {
        return null;
      }
    },
    'projectFiles:save': (path, content, revision) => {
      // Only the form is checked here, before the write is asked for: 64 hexadecimal digits.
      const expected = requireString(revision, 'Project file revision');
      if (!REVISION.test(expected)) throw new TypeError('Project file revision must be a SHA-256 digest');
      return files.writeText(
        projectId,
        file(path),
        requireString(content, 'Project file content', true),
        expected,
        SCOPE,
      );
    },
    'projectFiles:createFile': (parent, name) =>
      files.createFile(projectId, directory(parent), requireString(name, 'File name', true), SCOPE),
    'projectFiles:createDirectory': (parent, name) =>
      files.createDirectory(projectId, directory(parent), requireString(name, 'File name', true), SCOPE),
    'projectFiles:rename': (path, name) =>
      files.renameEntry(projectId, file(path), requireString(name, 'File name', true), SCOPE),
    'projectFiles:delete': async (path) => {
      const relativePath = validateBoundedString(path, 'File path', 1, MAX_PATH_LENGTH);
      // The path is resolved before the trash is called, so a refusal moves nothing. The note is
      // named by a hash of root and path, so `projectFiles:bringBack` needs the same spelling:
      // `./a.txt` would not find what was deleted as `a.txt`.
      await trash.take([root, relativePath], await files.resolveForTrash(projectId, relativePath, SCOPE));
      return true;
    },
    'projectFiles:bringBack': (path) => trash.giveBack([root, file(path)]),
    'projectFiles:resolveCitations': async (candidates) => {
      const canonicalRoot = await realpath(root);
      // Each path is resolved once, however often it is cited, and its own text is the key of the
      // result.
      const cited = [...new Set(validateStringList(candidates, 'Cited paths'))];
      return Object.fromEntries(
        await Promise.all(cited.map(async (path) => [path, await resolveCitationPath(canonicalRoot, path)] as const)),
      );
    },
    'projectFiles:citationsExist': (paths) => citationPaths(root, paths),
    'projectFiles:ide': (value) => {
      const request = validateIdeRequest(value);
      // Other actions pass the validation of the request, yet have no counterpart here.
      if (request.action !== 'grep') throw new Error(VANTLE_UNSUPPORTED_WORKSPACE_OPERATION);
      return grep(root, request, process.env).catch((error: unknown) => {
        // The user's own computer may have it.
        throw errorText(error) === NO_RIPGREP ? new Error(NO_RIPGREP_THERE, { cause: error }) : error;
      });
    },
  };
}

/** Which absolute paths name a file of the checkout. */
export async function citationPaths(root: string, paths: unknown): Promise<Record<string, boolean>> {
  // One bad entry refuses the whole list. 256 paths pass and 257 do not; an empty list passes and
  // gives an empty record.
  const isList =
    Array.isArray(paths) &&
    paths.length <= MAX_CITATIONS &&
    paths.every((path): path is string => typeof path === 'string' && path.length <= MAX_PATH_LENGTH);
  if (!isList) throw new Error('Invalid citation paths.');
  // Outside the catch below: when the checkout itself is gone, the call fails instead of calling
  // every path false.
  const canonicalRoot = await realpath(root);
  const isCited = async (path: string): Promise<boolean> => {
    // Links are followed before the comparison. With the root `/w/app`, a link `/w/app/hosts` that
    // leads to `/etc/hosts` gives false, although its name lies inside. The root is canonical for
    // the same reason: behind a link of its own it would match none of its files.
    const canonical = await realpath(path);
    return isInside(canonicalRoot, canonical) && (await stat(canonical)).isFile();
  };
  // A path that cannot be resolved or examined counts as false by itself and does not spoil the
  // others. Duplicates fall together, and the keys are the paths as they were asked for, not their
  // canonical forms.
  return Object.fromEntries(
    await Promise.all([...new Set(paths)].map(async (path) => [path, await isCited(path).catch(() => false)] as const)),
  );
}

/** The service has no worker threads, and listing a folder is all that is asked for here. */
const listHere = ((request: { kind: string } & DirectoryToList) => {
  // The cast below hides from the compiler that just one kind is served. Another kind has to fail
  // here, or it would be treated as a folder to list.
  if (request.kind !== 'list-directory') throw new Error(`Not done on this machine: ${request.kind}`);
  return listDirectory(request);
}) as BackgroundIo;
