/*
 * Shows one issue: its state and the actions on it, then its description, the conversation and a
 * form for a new comment. Detail and comments arrive ready in the bundle, whereas the timeline is
 * read here and is merged into the comments by time once it is there. A change of state goes
 * through the repository's `write` and a new comment through its `send`; edits, reactions and
 * deletions are handed to the child components as functions to call.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import type { IssueStateReason, ReactionContent } from '../../../lib/types/source-control/github.ts';
import type { IssueState } from '../../../lib/types/source-control/issue.ts';
import { Detail } from '../../ui/patterns/frame.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../../ui/menu.tsx';
import { CommentForm } from '../comment-form.tsx';
import { Comment } from '../comment.tsx';
import { useMomentOf } from '../people.tsx';
import { FailureLine, OpenOnGitHub } from '../reading-lines.tsx';
import { RenameDialog } from '../rename-dialog.tsx';
import { TimelineLine } from '../timeline-line.tsx';
import { useReading } from '../use-reading.ts';
import { type IssueProps, standingOf } from './issue-words.ts';

export function IssueSheet({ repository, bundle }: IssueProps) {
  const { api, args } = repository;
  const { detail } = bundle;
  const { number } = detail;
  const [isRenaming, setIsRenaming] = useState(false);
  // Dated from the closing if there is one, otherwise from the opening, to fit the words of the
  // lead: "closed since" or "open since".
  const since = useMomentOf()(detail.closedAt ?? detail.createdAt);
  const isOpen = detail.state === 'open';
  // The button closes as completed and the menu gives the two other reasons. Reopening passes no
  // reason. The menu entries are disabled on a closed issue, so there they cannot replace the
  // reason it was closed with.
  const setState = (state: IssueState, reason?: IssueStateReason) =>
    void repository.write(() => api.invoke('issue:state', ...args, number, state, reason));
  const entries: MenuEntry[] = [
    { label: 'Rename…', run: () => setIsRenaming(true) },
    { label: 'Close as not planned', apart: true, disabled: !isOpen, run: () => setState('closed', 'not_planned') },
    { label: 'Close as a duplicate', disabled: !isOpen, run: () => setState('closed', 'duplicate') },
  ];
  return (
    <Detail
      title={detail.title}
      lead={`#${number}, ${standingOf(detail).words} since ${since}`}
      actions={
        <>
          <button
            type="button"
            className="plain"
            onClick={() => (isOpen ? setState('closed', 'completed') : setState('open'))}
          >
            {isOpen ? 'Close issue' : 'Reopen'}
          </button>
          <OpenOnGitHub url={detail.url} />
          <Menu entries={entries} trigger={<IconButton label="More of the issue" icon={Ellipsis} title="More" />} />
        </>
      }
    >
      <IssueConversation repository={repository} bundle={bundle} />
      {isRenaming && (
        <RenameDialog
          repository={repository}
          item={detail}
          rename={(title) => api.invoke('issue:update', ...args, number, title)}
          onClose={() => setIsRenaming(false)}
        />
      )}
    </Detail>
  );
}

/** Its description, then all that was said and done in the order of time. */
function IssueConversation({ repository, bundle: { detail, comments, reactions } }: IssueProps) {
  const { api, args, changes } = repository;
  const { number } = detail;
  // An empty list stands in until the timeline is read, or if that fails, so the comments do not
  // wait for it.
  const events = useReading('', () => api.invoke('issue:timeline', ...args, number), { changes }).value ?? [];
  // Without a node id there is nothing to react to on GitHub. The result is then null or empty,
  // and spreading it gives the comment neither of the two props.
  const reactionsOf = (nodeId: string | null) =>
    nodeId && {
      reactions: reactions[nodeId],
      react: (content: ReactionContent, add: boolean) =>
        api.invoke('issue:react', ...args, number, nodeId, content, add),
    };
  // Asks GitHub again instead of using the bundle on the screen, so an edit can work with what
  // stands there now. Description and comments come as one list because both kinds of edit share
  // this function.
  const readAll = async () => {
    const now = await api.invoke('issue:bundle', ...args, number);
    return [now.detail, ...now.comments];
  };
  // Both lists carry their times as text of one format, which sorts by time. The sort is stable
  // and comments are put in first, so at equal times a comment precedes an event. A new array is
  // made and the bundle stays as it is.
  const entries = [...comments, ...events].toSorted((a, b) => a.createdAt.localeCompare(b.createdAt));
  // A detail that counts 4 comments beside an empty list means that they were not read, and a line
  // offers to try again; if both are zero nothing is said. In the merged list, entries with a
  // `kind` are events, the rest are comments.
  return (
    <>
      <article className="remark">
        <Comment
          repository={repository}
          said={detail}
          {...reactionsOf(detail.nodeId)}
          edit={{ readAll, save: (body) => api.invoke('issue:update', ...args, number, undefined, body) }}
        />
      </article>
      {comments.length === 0 && detail.comments > 0 && (
        <FailureLine failure="Its comments could not be read." onRetry={repository.refresh} />
      )}
      {entries.map((entry, index) =>
        'kind' in entry ? (
          <TimelineLine key={`event ${index}`} event={entry} />
        ) : (
          <article key={entry.id} className="remark">
            <Comment
              repository={repository}
              said={entry}
              {...reactionsOf(entry.nodeId)}
              edit={{ readAll, save: (body) => api.invoke('issue:commentEdit', ...args, entry.id, body) }}
              remove={() => api.invoke('issue:commentDelete', ...args, entry.id)}
            />
          </article>
        ),
      )}
      <CommentForm
        repository={repository}
        draftKey={`comment ${number}`}
        conversation={comments}
        label="Comment"
        placeholder="Write a comment"
        confirm="Comment"
        rows={2}
        onSend={(body) => repository.send(() => api.invoke('issue:comment', ...args, number, body))}
      />
    </>
  );
}
