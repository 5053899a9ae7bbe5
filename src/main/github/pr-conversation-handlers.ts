/*
 * Registers the channels that write to a pull request's conversation: comments, replies, review
 * threads, reactions and reviews. Each goes through `github.writePullRequest`, which receives the
 * whole argument list and calls back with the provider's services and the target. The first four
 * arguments name the pull request, so a channel's own values start at index 4, and the
 * destructurings skip four places for that reason. The values are checked inside the callback,
 * before the service is called with them.
 */
import { REACTION_CONTENTS } from '../../lib/types/source-control/github.ts';
import { COMMENT_KINDS, MINIMIZE_REASONS, REVIEW_EVENTS } from '../../lib/types/source-control/pull-request.ts';
import { assertEnum, validateBoolean } from '../../lib/validation.ts';
import { validateCommentBody, validateGitHubId, validateNodeId } from '../ipc/validation/pull-request.ts';
import type { GitHubContext } from './github-context.ts';

/**
 * `assertEnum` hands the value back with its narrowed type, so the check can stand right where the
 * argument is needed.
 */
const validateKind = (kind: unknown) => assertEnum(kind, COMMENT_KINDS, 'Comment kind');
const validateCommentId = (id: unknown) => validateGitHubId(id, 'Comment ID');

/** Comments, reviews and reactions. */
export function registerPrConversationHandlers(github: GitHubContext): void {
  github.handle('pr:comment', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequestComments }, target) =>
      pullRequestComments.createPullRequestComment(target, validateCommentBody(args[4])),
    ),
  );

  // The kind goes along with the id here and in the deletion; a reply takes the id alone.
  github.handle('pr:commentEdit', (_event, ...args) =>
    github.writePullRequest(args, async ({ pullRequestComments }, target) => {
      const [, , , , kind, id, body] = args;
      await pullRequestComments.updatePullRequestComment(
        target,
        validateKind(kind),
        validateCommentId(id),
        validateCommentBody(body),
      );
      // `as const` keeps the literal type `true`, where a plain `true` would widen to `boolean` in
      // the handler's result.
      return true as const;
    }),
  );

  github.handle('pr:commentDelete', (_event, ...args) =>
    github.writePullRequest(args, async ({ pullRequestComments }, target) => {
      const [, , , , kind, id] = args;
      await pullRequestComments.deletePullRequestComment(target, validateKind(kind), validateCommentId(id));
      return true as const;
    }),
  );

  github.handle('pr:commentReply', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequestComments }, target) => {
      const [, , , , id, body] = args;
      return pullRequestComments.replyToPullRequestReviewComment(
        target,
        validateCommentId(id),
        validateCommentBody(body),
      );
    }),
  );

  // The node ID identifies the comment by itself, so the target is not taken from the callback.
  github.handle('pr:commentMinimize', (_event, ...args) =>
    github.writePullRequest(args, async ({ pullRequestComments }) => {
      const [, , , , nodeId, reason] = args;
      await pullRequestComments.minimizePullRequestComment(
        validateNodeId(nodeId),
        assertEnum(reason, MINIMIZE_REASONS, 'Minimize reason'),
      );
      return true as const;
    }),
  );

  // One channel for both directions: `resolved` says which state the thread is to have, so a
  // repeated call asks for the same state and doesn't toggle it.
  github.handle('pr:threadResolve', (_event, ...args) =>
    github.writePullRequest(args, async ({ pullRequestComments }) => {
      const [, , , , nodeId, resolved] = args;
      await pullRequestComments.setPullRequestReviewThreadResolved(
        validateNodeId(nodeId),
        validateBoolean(resolved, 'Resolved'),
      );
      return true as const;
    }),
  );

  // `add` decides between setting and removing the reaction. The node ID says what it belongs to,
  // again without the target.
  github.handle('pr:react', (_event, ...args) =>
    github.writePullRequest(args, ({ reactions }) => {
      const [, , , , nodeId, content, add] = args;
      return reactions.setReaction(
        validateNodeId(nodeId),
        assertEnum(content, REACTION_CONTENTS, 'Reaction content'),
        validateBoolean(add, 'Add reaction'),
      );
    }),
  );

  github.handle('pr:review', (_event, ...args) =>
    github.writePullRequest(args, async ({ pullRequestComments }, target) => {
      const verdict = assertEnum(args[4], REVIEW_EVENTS, 'Review event');
      const body = validateCommentBody(args[5], true);
      // Approval may come without words, while the other verdicts need some. The trimming is for
      // this test alone: a body of two spaces is refused with them, but a body that passes is sent
      // as it was validated.
      if (verdict !== 'APPROVE' && body.trim() === '')
        throw new Error('Leave a comment explaining the requested changes');
      await pullRequestComments.createPullRequestReview(target, verdict, body);
      return null;
    }),
  );
}
