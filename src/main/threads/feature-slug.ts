import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { featureArtifactDirectory, featureSlugFromTitle, freeSlug } from '../../lib/slug.ts';
import type { Project } from '../../lib/types/project.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import type { Database } from '../database/database.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';

/**
 * The folder of a thread's planning documents, named after its title when it is first needed. Another thread of the project
 * may have or have had the same title, here or on another machine, and must not lose its documents to this one.
 */
export function ensureFeatureSlug(
  database: Pick<Database, 'get' | 'run'>,
  projectId: string,
  threadId: string,
): string {
  const thread = database.get<{ feature_slug: string | null; title: string }>(
    'SELECT feature_slug, title FROM threads WHERE id = ? AND project_id = ?',
    threadId,
    projectId,
  );
  if (!thread) throw new Error(`Thread not found in project ${projectId}: ${threadId}`);
  if (thread.feature_slug && featureSlugFromTitle(thread.feature_slug) === thread.feature_slug)
    return thread.feature_slug;
  const { path = '' } = database.get<{ path: string }>('SELECT path FROM projects WHERE id = ?', projectId) ?? {};
  const isTaken = (slug: string): boolean =>
    (path !== '' && existsSync(join(path, featureArtifactDirectory(slug)))) ||
    database.get(
      'SELECT 1 FROM threads WHERE project_id = ? AND feature_slug = ? AND id <> ?',
      projectId,
      slug,
      threadId,
    ) !== undefined;
  const slug = freeSlug(featureSlugFromTitle(thread.title), isTaken);
  database.run('UPDATE threads SET feature_slug = ? WHERE id = ?', slug, threadId);
  return slug;
}

export function requireLocalProject(database: Database, projectId: string): Project {
  const project = new ProjectRepo(database).get(projectId);
  if (!project) throw new Error(`Project not found: ${projectId}`);
  if (!hasFolderHere(project)) throw new Error(`Project ${projectId} has no local filesystem root`);
  return project;
}
