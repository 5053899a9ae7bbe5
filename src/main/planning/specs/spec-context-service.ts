/*
 * Captures the files that a user picks as context for a specification and later hands the
 * attachments to a prompt. A project file is only referenced by its path and hash, while an
 * attachment is copied below the config root under the reference's id. That id is the link between
 * the two public methods: capture names the copy by it, and promptAttachments rebuilds the path
 * from it without looking at the disk.
 */
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { mkdir, open, realpath, stat, writeFile } from 'node:fs/promises';
import type { FileHandle } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { mimeTypeForPath } from '../../../lib/formats/mime-types.ts';
import { generateId } from '../../../lib/ids.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { SpecContextReference } from '../../../lib/types/planning/spec.ts';
import type { Project } from '../../../lib/types/project.ts';
import { isEntityId } from '../../../lib/validation.ts';
import { isInside } from '../../base/contained-path.ts';

const MAX_ATTACHMENT_BYTES = 16 * 1024 * 1024;
/**
 * The size in bytes of the one buffer that hashOf reuses for every read.
 */
const HASHED_AT_ONCE = 65_536;

interface Projects {
  getProject(projectId: string): Promise<Project | null | undefined>;
}

/** Files that a specification is written from: the project's own where they lie, others in a copy that stays as it is. */
export class SpecContextService {
  readonly #configRoot: string;
  readonly #projects: Projects;

  constructor(configRoot: string, projects: Projects) {
    this.#configRoot = configRoot;
    this.#projects = projects;
  }

  /** The reference to a file that the user picked. */
  async capture(
    projectId: string,
    selectedFile: string,
    type: Exclude<SpecContextReference['type'], 'memory'>,
  ): Promise<SpecContextReference> {
    // Comes first because the id later becomes a folder name in #folder.
    assertProjectId(projectId);
    const project = await this.#projects.getProject(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    if (project.source !== 'local') throw new Error('Spec context capture is not available for SSH projects');
    // Resolving links first means that the later checks and the opening work on the real target.
    // Any failure to resolve is reported as a missing file.
    const path = await realpath(selectedFile).catch(() => {
      throw new Error('Selected context file does not exist');
    });
    // An attachment may lie anywhere, so it has no place; further down, undefined marks that case.
    const place = type === 'attachment' ? undefined : await placeInProject(project, path);
    // A pipe would wait for its writer.
    await using file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
    // Asked of the open handle and not of the path, so the file that is checked is also the one
    // that is read.
    const stats = await file.stat();
    if (!stats.isFile()) throw new Error('Selected context must be a file');
    const reference = { id: generateId(), type, selectedAt: Date.now() };
    if (place !== undefined)
      return { ...reference, label: basename(place), path: toPosixPath(place), contentHash: await hashOf(file) };
    // The same bytes are written and hashed, so contentHash fits the copy even if the original
    // changes meanwhile.
    const bytes = await readAttachment(file, stats.size);
    await this.#keep(projectId, reference.id, bytes);
    // The label comes from the path as it was picked, so a link keeps its own name. No path is
    // returned, as the copy is found by its id.
    return {
      ...reference,
      label: basename(selectedFile),
      contentHash: createHash('sha256').update(bytes).digest('hex'),
    };
  }

  /** The attachments of a version, as a prompt takes them. */
  promptAttachments(projectId: string, context: readonly SpecContextReference[]): PromptAttachment[] {
    assertProjectId(projectId);
    // The MIME type is taken from the label, because the copy is stored under its bare id without
    // the original name.
    return context
      .filter(({ type }) => type === 'attachment')
      .map(({ id, label }) => ({
        mime: mimeTypeForPath(label),
        url: pathToFileURL(join(this.#folder(projectId), id)).href,
        filename: label,
      }));
  }

  async #keep(projectId: string, id: string, bytes: Buffer): Promise<void> {
    const folder = this.#folder(projectId);
    await mkdir(folder, { recursive: true });
    // The flag 'wx' fails if the name is taken, so an existing copy is never overwritten. The mode
    // gives access to the owner alone.
    await writeFile(join(folder, id), bytes, { flag: 'wx', mode: 0o600 });
  }

  #folder(projectId: string): string {
    return join(this.#configRoot, 'projects', projectId, 'spec-context', 'attachments');
  }
}

function assertProjectId(projectId: string): void {
  if (!isEntityId(projectId)) throw new Error('Project ID contains unsupported characters');
}

/** The file's path within the project. Links are resolved on both sides, so none leads out of it. */
async function placeInProject({ path: folder }: Project, file: string): Promise<string> {
  if (!folder) throw new Error('Local project has no filesystem root');
  // The selected file has been resolved already; comparing it with an unresolved root would refuse
  // valid files wherever the root is reached through a link.
  const root = await realpath(folder).catch(() => {
    throw new Error('Project root does not exist');
  });
  if (!(await stat(root)).isDirectory()) throw new Error('Project root is not a directory');
  if (!isInside(root, file)) throw new Error('Selected context file is outside the project root');
  // With the root /work/app the file /work/app/docs/note.md gives docs/note.md. The root itself
  // gives an empty string, which is refused as no file.
  const place = relative(root, file);
  if (place === '') throw new Error('Selected context must be a file');
  return place;
}

async function readAttachment(file: FileHandle, size: number): Promise<Buffer> {
  const tooLarge = () => new Error('Attachment exceeds the 16 MiB size limit');
  // Checked before the read so that a file known to be too large is not loaded at all. Exactly 16
  // MiB is still accepted.
  if (size > MAX_ATTACHMENT_BYTES) throw tooLarge();
  const bytes = await file.readFile();
  // It may have grown meanwhile.
  if (bytes.length > MAX_ATTACHMENT_BYTES) throw tooLarge();
  return bytes;
}

/** A project's file may be larger than what fits in memory. */
async function hashOf(file: FileHandle): Promise<string> {
  const hash = createHash('sha256');
  // The buffer starts with arbitrary memory, which is why only the part that was just filled may
  // go into the hash.
  const buffer = Buffer.allocUnsafe(HASHED_AT_ONCE);
  // Ends at the first read that yields nothing. With full reads, 100,000 bytes come as 65,536,
  // then 34,464, then 0. The position grows by what was really read, so a short read skips
  // nothing.
  for (let position = 0; ;) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, position);
    if (bytesRead === 0) return hash.digest('hex');
    hash.update(buffer.subarray(0, bytesRead));
    position += bytesRead;
  }
}
