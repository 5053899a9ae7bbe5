/*
 * Renders all that was said and done on a pull request as one timeline, with forms to answer.
 * Comments, diff threads, reviews and events come from separate lists, are each paired with a
 * time, and are then sorted together. PullComment serves both plain and diff comments and adds
 * editing, deleting, hiding and reactions. Threads and reviews get their data from the bundle,
 * while the events are read separately here.
 */
import { type ReactNode, useState } from 'react';
import type { ConversationComment, ReactionContent } from '../../../lib/types/source-control/github.ts';
import {
  type CommentKind,
  MINIMIZE_REASONS,
  type MinimizeReason,
  type PullRequestReview,
  type ReviewComment,
} from '../../../lib/types/source-control/pull-request.ts';
import { patchLines } from '../../git/file-diff.tsx';
import { count } from '../../ui/count.ts';
import { Mark, type MarkName } from '../../ui/mark.tsx';
import type { MenuEntry } from '../../ui/menu.tsx';
import { CommentForm } from '../comment-form.tsx';
import { Comment, type Editing } from '../comment.tsx';
import { TimelineLine } from '../timeline-line.tsx';
import { useReading } from '../use-reading.ts';
import type { HandingProps } from './pull-request-sheet.tsx';
import { type PullProps, REVIEW_DEEDS } from './pull-request-words.ts';

const LINES_OF_HUNK = 4;
/**
 * A state that is not listed, such as a plain comment, gets no mark.
 */
const REVIEW_MARKS: Record<string, MarkName> = { APPROVED: 'done', CHANGES_REQUESTED: 'fail' };
const HIDING_REASONS: Record<MinimizeReason, string> = {
  RESOLVED: 'Resolved',
  OUTDATED: 'Outdated',
  OFF_TOPIC: 'Off topic',
  DUPLICATE: 'A duplicate',
  SPAM: 'Spam',
  ABUSE: 'Abuse',
};

/** Its description, then all that was said and done in the order of time. */
export function PullRequestConversation(props: HandingProps) {
  const { repository, bundle, onHandOver } = props;
  const { api, args, changes } = repository;
  const { detail } = bundle;
  const { number } = detail;
  // Until the events are read, or if that fails, the conversation is shown without them.
  const events =
    useReading(String(number), () => api.invoke('issue:timeline', ...args, number), { changes }).value ?? [];
  // A reply names the comment that opened its thread, which itself names none. So comment 7 and
  // its replies 8 and 9 all fall under the key 7. The group's first member is taken as the opening
  // comment below, which relies on the bundle listing it before its replies.
  const threads = [...Map.groupBy(bundle.reviewComments, ({ id, inReplyToId }) => inReplyToId ?? id)];
  // GitHub wraps every comment on the diff into a review that says nothing.
  const reviews = bundle.reviews.filter(({ state, body }) => state !== 'COMMENTED' || body !== '');
  // Each kind puts its own word into the key, because a comment and a review could have the same
  // number. A thread takes the time of its first comment, so a later reply does not move it down.
  const entries: [time: string, entry: ReactNode][] = [
    ...bundle.comments.map((comment): [string, ReactNode] => [
      comment.createdAt,
      <article key={`comment ${comment.id}`} className="remark">
        <PullComment
          {...props}
          kind="conversation"
          comment={comment}
          entries={[{ label: 'Hand to an agent…', run: () => onHandOver({ kind: 'comment', comments: [comment] }) }]}
        />
      </article>,
    ]),
    ...threads.map(([id, comments]): [string, ReactNode] => [
      comments[0]?.createdAt ?? '',
      <ReviewThread key={`thread ${id}`} {...props} comments={comments} />,
    ]),
    ...reviews.map((review): [string, ReactNode] => [
      review.submittedAt,
      <Review key={`review ${review.id}`} {...props} review={review} />,
    ]),
    ...events.map((event, index): [string, ReactNode] => [
      event.createdAt,
      <TimelineLine key={`event ${index}`} event={event} />,
    ]),
  ];
  // The description stands outside the sorting and so stays on top. The times are compared as
  // text, which gives the order of time only if all lists write them in the same format. For equal
  // times the order above holds, as toSorted is stable: comments, threads, reviews, events.
  return (
    <>
      <article className="remark">
        <Comment
          repository={repository}
          said={detail}
          {...reactionsOf(props, detail.nodeId)}
          edit={editing(props, (body) => api.invoke('pr:update', ...args, number, undefined, body))}
        />
      </article>
      {entries.toSorted(([a], [b]) => a.localeCompare(b)).map(([, entry]) => entry)}
      <CommentForm
        repository={repository}
        draftKey={`comment ${number}`}
        conversation={bundle.comments}
        label="Comment"
        placeholder="Write a comment"
        confirm="Comment"
        rows={2}
        onSend={(body) => repository.send(() => api.invoke('pr:comment', ...args, number, body))}
      />
    </>
  );
}

function editing({ repository: { api, args }, bundle: { detail } }: PullProps, save: Editing['save']): Editing {
  // Reads the whole bundle again instead of using the one on screen, which may be older than the
  // text on GitHub. The description, the comments and the diff comments come back as one list
  // because any of them may be the one being edited; reviews are missing as they offer no editing
  // here.
  const readAll = async () => {
    const now = await api.invoke('pr:bundle', ...args, detail.number);
    return [now.detail, ...now.comments, ...now.reviewComments];
  };
  return { readAll, save };
}

function reactionsOf({ repository: { api, args }, bundle }: PullProps, nodeId: string | null) {
  // Reactions are addressed by node id. Without one the spread adds nothing, so the comment gets
  // neither counts nor a way to react.
  if (!nodeId) return {};
  return {
    reactions: bundle.reactions[nodeId],
    react: (content: ReactionContent, add: boolean) =>
      api.invoke('pr:react', ...args, bundle.detail.number, nodeId, content, add),
  };
}

function PullComment({
  kind,
  comment,
  entries = [],
  ...props
}: PullProps & { kind: CommentKind; comment: ConversationComment; entries?: MenuEntry[] }) {
  const { repository } = props;
  const { api, args, workspace } = repository;
  const { number } = props.bundle.detail;
  const { id, nodeId } = comment;
  const hide = async (subject: string, reason: MinimizeReason) => {
    // The notice follows only a write that gave a truthy result.
    const isHidden = await repository.write(() => api.invoke('pr:commentMinimize', ...args, number, subject, reason));
    if (isHidden) workspace.notices.add({ kind: 'info', message: 'The comment is hidden on GitHub’s own page.' });
  };
  // Hiding goes by the node id, unlike editing and deleting, which use the kind and the number. A
  // comment without a node id therefore lacks this entry but keeps the others.
  const hiding = nodeId
    ? [
        {
          label: 'Hide it as',
          entries: MINIMIZE_REASONS.map((reason) => ({
            label: HIDING_REASONS[reason],
            run: () => void hide(nodeId, reason),
          })),
        },
      ]
    : [];
  return (
    <Comment
      repository={repository}
      said={comment}
      {...reactionsOf(props, nodeId)}
      edit={editing(props, (body) => api.invoke('pr:commentEdit', ...args, number, kind, id, body))}
      remove={() => api.invoke('pr:commentDelete', ...args, number, kind, id)}
      entries={[...entries, ...hiding]}
    />
  );
}

function Review({ review, ...props }: PullProps & { review: PullRequestReview }) {
  const deed = REVIEW_DEEDS[review.state];
  const mark = REVIEW_MARKS[review.state];
  // A review without text shrinks to a brief line. Its time is handed on as createdAt, the field a
  // comment is dated by, and no editing or removing is passed.
  return (
    <article className={review.body ? 'remark' : 'remark brief'}>
      <Comment
        repository={props.repository}
        said={{ ...review, createdAt: review.submittedAt }}
        deed={deed}
        mark={mark && <Mark name={mark} label={deed ?? ''} />}
        {...reactionsOf(props, review.nodeId)}
      />
    </article>
  );
}

/** The comments on one place of the diff. A resolved one is folded. */
function ReviewThread({ comments, onHandOver, ...props }: HandingProps & { comments: ReviewComment[] }) {
  const { repository, bundle } = props;
  const { api, args } = repository;
  const { number } = bundle.detail;
  // Has to stand before the early return for an empty thread, as hooks may not be skipped.
  const [isUnfolded, setIsUnfolded] = useState(false);
  const [first] = comments;
  if (!first) return null;
  // The thread is found through its first comment. If the bundle has none for it, the comments are
  // still shown, as not resolved and without the button to resolve them, since that call needs the
  // thread's node id.
  const thread = bundle.reviewThreads.find(({ commentIds }) => commentIds.includes(first.id));
  const isResolved = thread?.isResolved ?? false;
  // The thread's own word on being outdated wins, even when it is false. Only without a thread
  // does a missing line decide: a first comment with line null then reads just "outdated", with
  // nothing said about resolving.
  const standing = [
    thread && (isResolved ? 'resolved' : 'not resolved'),
    (thread?.isOutdated ?? first.line === null) && 'outdated',
  ];
  // Of the hunk, the first line is dropped and at most four of the rest are kept from its end,
  // where the commented line is: ten lines leave 7 to 10, three leave 2 and 3. Replies go to the
  // first comment whichever was read last, which matches the grouping by opening comment. The
  // agent is handed the whole thread, so the single comments get no such entry.
  return (
    <article className={isResolved && !isUnfolded ? 'remark brief' : 'remark'} aria-label={`Comments on ${first.path}`}>
      <header>
        <Mark name={isResolved ? 'done' : 'review'} label={isResolved ? 'Resolved' : 'Open'} />
        <code className="cut">{first.path}</code>
        <span className="fact">{standing.filter(Boolean).join(', ')}</span>
        <span className="push" />
        {isResolved ? (
          <button
            type="button"
            className="quiet small"
            aria-expanded={isUnfolded}
            onClick={() => setIsUnfolded(!isUnfolded)}
          >
            {count(comments.length, 'comment')}
          </button>
        ) : (
          <button
            type="button"
            className="quiet small"
            onClick={() => onHandOver({ kind: 'comment', comments, place: first })}
          >
            Hand to an agent
          </button>
        )}
        {thread && (
          <button
            type="button"
            className="quiet small"
            onClick={() =>
              void repository.write(() => api.invoke('pr:threadResolve', ...args, number, thread.nodeId, !isResolved))
            }
          >
            {isResolved ? 'Unresolve' : 'Resolve'}
          </button>
        )}
      </header>
      {(!isResolved || isUnfolded) && (
        <>
          {first.diffHunk && <div className="diff">{patchLines(first.diffHunk).slice(1).slice(-LINES_OF_HUNK)}</div>}
          {comments.map((comment) => (
            <PullComment key={comment.id} {...props} kind="review" comment={comment} />
          ))}
          <CommentForm
            repository={repository}
            draftKey={`reply ${first.id}`}
            conversation={bundle.reviewComments}
            label="Reply"
            placeholder="Reply"
            confirm="Reply"
            rows={1}
            onSend={(body) => repository.send(() => api.invoke('pr:commentReply', ...args, number, first.id, body))}
          />
        </>
      )}
    </article>
  );
}
