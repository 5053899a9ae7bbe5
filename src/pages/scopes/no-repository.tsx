/*
 * Finds out why a project has no usable git source and shows one of three answers: a repository
 * that is bare or has no commit, a failure in git's words, or no repository at all, with a button
 * to make one.
 */
import { useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { isNoRepository } from '../git/git-failures.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/** Says why the scopes of a project can't have branches, and what helps. */
export function NoRepository({ project: { id, path } }: { project: Project }) {
  const { api, notices } = useWorkspace();
  const [made, setMade] = useState(0);
  // `made` goes along so that the question is put again after a repository was made, though the
  // project's id is the same.
  const found = useAnswer(id, () => api.invoke('project:preflightRepository', path), made)?.value;
  const make = () =>
    void notices.attempt(async () => {
      await api.invoke('project:initializeRepository', path);
      // Reached only if the repository was made. A refusal leaves the count, and with it the
      // answer shown, as it was.
      setMade(made + 1);
    });
  if (found?.status === 'git')
    return (
      <StateLine mark="todo">
        {found.isBare
          ? 'The project’s folder is a bare repository, which has no files to work on. In a clone of it, scopes can have branches.'
          : 'The project’s repository has no commit yet. After the first one, scopes can have branches.'}
      </StateLine>
    );
  // Git also refuses a repository that belongs to somebody else, and can't read a broken one.
  if (found && !isNoRepository(found.detail)) return <StateLine mark="fail">{found.detail}</StateLine>;
  // Shows nothing while the answer is pending, so the button does not appear before it is known to
  // help.
  return (
    found && (
      <StateLine
        mark="todo"
        action={
          <button type="button" className="plain" onClick={make}>
            Make it a repository
          </button>
        }
      >
        The project’s folder is no git repository, so all its threads share the same files.
      </StateLine>
    )
  );
}
