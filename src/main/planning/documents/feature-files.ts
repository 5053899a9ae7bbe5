import { posix } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { Project } from '../../../lib/types/project.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';
import type { Database } from '../../database/database.ts';
import { ensureFeatureSlug, requireLocalProject } from '../../threads/feature-slug.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { noticeOnce } from '../../storage/unheard-notices.ts';

type ArtifactStorage = Pick<StorageEngine, 'resolveProjectSpecArtifact' | 'readProjectSpecRaw' | 'writeProjectSpecRaw'>;

/** Where a thread's planning files lie: `.tdl/specs/<slug>` of its project. */
export interface FeaturePlace {
  project: Project;
  slug: string;
}

/** The files of a thread's feature, by their path within its folder. Only projects on this machine have them. */
export class FeatureFiles {
  readonly #storage: ArtifactStorage;
  readonly #database: Database;

  constructor(storage: ArtifactStorage, database: Database) {
    this.#storage = storage;
    this.#database = database;
  }

  /** Names the folder when the thread has none yet. */
  place(projectId: string, threadId: string): FeaturePlace {
    const project = requireLocalProject(this.#database, projectId);
    return { project, slug: ensureFeatureSlug(this.#database, projectId, threadId) };
  }

  /** As prompts name it. */
  relativePath(projectId: string, threadId: string, file: string): string {
    return posix.join(featureArtifactDirectory(ensureFeatureSlug(this.#database, projectId, threadId)), file);
  }

  /** As a thread's agent finds it, which may work elsewhere than in the project's folder. */
  async pathFor({ projectId, id, workingDirectory }: Thread, file: string): Promise<string> {
    const { project } = this.place(projectId, id);
    return workingDirectory !== '' && workingDirectory !== project.path
      ? this.absolutePath(projectId, id, file)
      : this.relativePath(projectId, id, file);
  }

  async absolutePath(projectId: string, threadId: string, file: string): Promise<string> {
    const { project, slug } = this.place(projectId, threadId);
    return this.#storage.resolveProjectSpecArtifact(projectId, slug, file, project);
  }

  async read(projectId: string, threadId: string, file: string): Promise<string | null> {
    const { project, slug } = this.place(projectId, threadId);
    return this.#storage.readProjectSpecRaw(projectId, slug, file, project);
  }

  async write(projectId: string, threadId: string, file: string, text: string): Promise<void> {
    await this.writeAt(this.place(projectId, threadId), file, text);
  }

  async writeAt({ project, slug }: FeaturePlace, file: string, text: string): Promise<void> {
    await this.#storage.writeProjectSpecRaw(project.id, slug, file, text, project);
  }

  /** Of what the app has stored: that counts, and more follows from it, also where its file has to wait for the next change. */
  async mirrorAt(place: FeaturePlace, file: string, text: string): Promise<void> {
    await this.writeAt(place, file, text).catch((error: unknown) => {
      const { id, name } = place.project;
      Logger.error('A planning document could not be written to its project', { projectId: id, file }, error);
      noticeOnce({
        id: `unwritten-documents:${id}`,
        type: 'error',
        message: `Agents may miss planning documents of ${name}, which can’t be written to its folder. ${errorText(error)}`,
      });
    });
  }
}
