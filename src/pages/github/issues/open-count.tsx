/*
 * Shows how many open issues the first page of the list holds, with a plus when more pages follow.
 */
import type { Project } from '../../../lib/types/project.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { readable, useReading } from '../use-reading.ts';
import { useAccess } from '../with-repository.tsx';

export function OpenIssueCount({ project }: { project: Project }) {
  const access = useAccess({ projectId: project.id })?.value;
  // Access can also be a plain word such as "signed out", and only an object carries a repository.
  return typeof access === 'object' && <Count key={access.asker} repository={access.repository} />;
}

function Count({ repository: { api, args, changes } }: RepositoryProps) {
  const read = async () =>
    readable(await api.invoke('issue:page', ...args, 'open', 1, { filter: 'all', sort: 'updated' }));
  const page = useReading('', read, { changes }).value;
  // A page that isn't read yet and an empty one look alike here, so a zero is never shown.
  if (!page?.items.length) return null;
  return (
    <span className="fact">
      {page.items.length}
      {page.hasMore && '+'}
    </span>
  );
}
