/*
 * Shows changed files and commits as lines that unfold. Commits lead back to the files: opening
 * one mounts CommitFiles, which reads what that commit changed and passes it to ChangedFiles.
 * Since Unfolding makes its content only while open, a long list of commits sends no request for
 * files until one is opened.
 */
import { type ReactNode, useState } from 'react';
import type { PullRequestFile } from '../../../lib/types/source-control/pull-request.ts';
import { patchLines } from '../../git/file-diff.tsx';
import { Delta } from '../../ui/delta.tsx';
import { FailedAnswer, WorkingLine } from '../../ui/state-line.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { useMomentOf } from '../people.tsx';
import type { PullProps } from './pull-request-words.ts';

/** Files stand open until they have shown so many changed lines together. */
const LINES_SHOWN_AT_FIRST = 600;

export function ChangedFiles({ files }: { files: readonly PullRequestFile[] }) {
  // Running sums, where the entry at index + 1 includes the file itself. Files of 400, 150 and 100
  // changed lines give 0, 400, 550, 650, so the first two start open and the third closed. Once
  // the sum is past the limit, all later files start closed, however small.
  const linesBefore = [0];
  for (const { additions, deletions } of files) linesBefore.push((linesBefore.at(-1) ?? 0) + additions + deletions);
  return files.map(({ path, status, additions, deletions, patch }, index) => (
    <Unfolding
      key={path}
      openAtFirst={(linesBefore[index + 1] ?? 0) <= LINES_SHOWN_AT_FIRST}
      summary={
        <>
          <code className="cut">{path}</code>
          {status !== 'modified' && <span className="fact">{status}</span>}
          <Delta added={additions} removed={deletions} />
        </>
      }
    >
      {() =>
        patch ? (
          <div className="diff">{patchLines(patch)}</div>
        ) : (
          <p className="dim">GitHub shows no lines of this file: it is no text, too large, or only moved.</p>
        )
      }
    </Unfolding>
  ));
}

export function Commits({ repository, bundle }: PullProps) {
  const momentOf = useMomentOf();
  return bundle.commits.map(({ sha, shortSha, message, authorName, date }) => (
    <Unfolding
      key={sha}
      summary={
        <>
          <code>{shortSha}</code>
          <span className="cut">{message}</span>
          <span className="fact">{[authorName, momentOf(date)].filter(Boolean).join(', ')}</span>
        </>
      }
    >
      {() => <CommitFiles repository={repository} sha={sha} />}
    </Unfolding>
  ));
}

function CommitFiles({ repository: { api, args }, sha }: RepositoryProps & { sha: string }) {
  const answer = useAnswer(sha, () => api.invoke('pr:commitFiles', ...args, sha));
  if (!answer) return <WorkingLine>Reading the commit</WorkingLine>;
  // A commit without files still has a value, an empty list, so it shows nothing rather than a
  // failure.
  return answer.value ? <ChangedFiles files={answer.value} /> : <FailedAnswer of={answer} />;
}

/** Its content is made only while it is open. */
function Unfolding({
  summary,
  openAtFirst = false,
  children,
}: {
  summary: ReactNode;
  openAtFirst?: boolean;
  /**
   * A function, so that a closed line costs neither the drawing of a patch nor the reading of a
   * commit.
   */
  children: () => ReactNode;
}) {
  // The starting state counts only at mounting. After that the browser's own toggling is copied
  // into the state, so later changes to the sums don't close what the reader has opened.
  const [isOpen, setIsOpen] = useState(openAtFirst);
  return (
    <details className="unfolds" open={isOpen} onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}>
      <summary className="record">{summary}</summary>
      {isOpen && children()}
    </details>
  );
}
