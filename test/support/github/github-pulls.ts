/*
 * Answers the routes and GraphQL fields about pull requests, reviews and branches, with commits,
 * diffs and merges worked out by git in a bare repository. A pull is the very object that
 * GitHubItems keeps, extended with shas, reviews and threads, so labels, comments and search there
 * act on it too. Nothing announces a push: `#follow` reads the branches again when a pull is
 * looked up by its number or put into REST's terms, and leaves it alone once it is no longer open.
 * The checks come from GitHubActions by the head's sha.
 */
import type { TestRepository } from '../git-repository.ts';
import type { GitHubActions } from './github-actions.ts';
import { type Comment, type GitHubItems, type Item, OWNER, REPO } from './github-items.ts';
import { connection, type Call, type Fields, found, type GitHubServer, paged, Reply } from './github-server.ts';

interface ReviewThread {
  id: string;
  path: string;
  line: number;
  isResolved: boolean;
  /**
   * The first opened the thread; the others are served as replies to it.
   */
  comments: Comment[];
}

export interface Pull extends Item {
  /**
   * Names of branches; the commits they point to are in the shas below.
   */
  head: string;
  base: string;
  /** The full name of the fork that its head lies in. */
  fork?: string;
  draft: boolean;
  /** Both stay as they were once it is merged. */
  headSha: string;
  baseSha: string;
  /**
   * Tells a merged pull request from one that was just closed, since `state` is closed for both.
   */
  mergedAt: string | null;
  reviews: (Comment & { state: string })[];
  threads: ReviewThread[];
}

const REVIEW_STATES: Record<string, string> = {
  APPROVE: 'APPROVED',
  REQUEST_CHANGES: 'CHANGES_REQUESTED',
  COMMENT: 'COMMENTED',
};
/**
 * Making a commit needs an author and a committer, and a repository made by `publish` has neither
 * configured. Git takes these options just before the subcommand.
 */
const IDENTITY = ['-c', 'user.name=GitHub', '-c', 'user.email=noreply@example.invalid'];

/** Pull requests between the branches of a real bare repository. */
export class GitHubPulls {
  readonly all: Pull[] = [];
  readonly #items: GitHubItems;
  readonly #actions: GitHubActions;
  readonly #origin: TestRepository;

  constructor(server: GitHubServer, items: GitHubItems, actions: GitHubActions, origin: TestRepository) {
    this.#items = items;
    this.#actions = actions;
    this.#origin = origin;
    this.#servePulls(server);
    this.#serveReviews(server);
    this.#serveBranches(server);
  }

  open(login: string, { title, head, base = 'main', body = '', draft = false }: Fields): Pull {
    // One open pull request is allowed for a head and a base. A closed or merged one doesn't stand
    // in the way of another.
    const twin = this.all.some((other) => other.state === 'open' && other.head === head && other.base === base);
    if (twin || !this.#shaOf(head)) {
      const message = twin ? `A pull request already exists for ${OWNER}:${head}.` : 'The head is invalid';
      throw new Reply(422, {
        message: 'Validation Failed',
        errors: [{ resource: 'PullRequest', code: 'custom', message }],
      });
    }
    // The empty shas make the first `#follow` see a change, so that it writes the pull request's
    // own ref.
    const own = { head, base, draft, headSha: '', baseSha: '', mergedAt: null, reviews: [], threads: [] };
    // Assigning onto the item keeps one shared object in both lists. `node` needn't follow the
    // branches itself, because GitHubItems runs `rest` first.
    const pull: Pull = Object.assign(this.#items.add('PullRequest', login, title, body), own, {
      rest: () => this.#rest(this.#follow(pull)),
      node: () => this.#node(pull),
    });
    this.all.push(pull);
    return this.#follow(pull);
  }

  review(pull: Pull, login: string, event: string, body = ''): Fields {
    // An event that isn't in the table, or none, leaves the review pending.
    const review = { ...this.#items.written(login, body), state: REVIEW_STATES[event] ?? 'PENDING' };
    pull.reviews.push(review);
    return this.#restReview(review);
  }

  commentOnLine(pull: Pull, login: string, path: string, line: number, body: string): ReviewThread {
    const comment = this.#items.written(login, body);
    const thread = { id: `T_${comment.id}`, path, line, isResolved: false, comments: [comment] };
    pull.threads.push(thread);
    return thread;
  }

  #shaOf(branch: string): string {
    try {
      // Each request asks for several, and git would start a program for each.
      return this.#origin.read(`refs/heads/${branch}`).trimEnd();
    } catch {
      // Reached when the branch has no file of its own, because its ref is packed or doesn't
      // exist. For a missing branch git prints nothing, so the answer is an empty string, which
      // callers test for.
      return this.#origin.git('for-each-ref', '--format=%(objectname)', `refs/heads/${branch}`);
    }
  }

  /** Takes in what was pushed meanwhile. */
  #follow(pull: Pull): Pull {
    // Closed and merged pull requests keep their shas, and with them their commits and diff.
    if (pull.state !== 'open') return pull;
    // When the branch has been deleted, the last known commit stays.
    const headSha = this.#shaOf(pull.head) || pull.headSha;
    // This ref keeps the head's commits reachable in the repository after its branch is gone.
    if (headSha !== pull.headSha) this.#origin.git('update-ref', `refs/pull/${pull.number}/head`, headSha);
    return Object.assign(pull, { headSha, baseSha: this.#shaOf(pull.base) || pull.baseSha });
  }

  /** Undefined when they conflict. */
  #mergedTree({ baseSha, headSha }: Pull): string | undefined {
    try {
      // Merges without a working tree, which a bare repository lacks, and prints the hash of the
      // resulting tree. On a conflict git exits with an error, which `git` throws; other failures
      // end in undefined as well.
      return this.#origin.git('merge-tree', '--write-tree', baseSha, headSha);
    } catch {
      return undefined;
    }
  }

  #commits(base: string, head: string): Fields[] {
    // The commits that `head` has and `base` lacks, oldest first, with tabs between the fields.
    const lines = this.#origin.git('log', '--reverse', '--format=%H%x09%an%x09%aI%x09%s', `${base}..${head}`);
    return lines
      .split('\n')
      .filter(Boolean)
      .map((line) => {
        const [sha, name, date, message] = line.split('\t');
        return { sha, commit: { message, author: { name, date } }, author: null, committer: null };
      });
  }

  #files(range: string): Fields[] {
    return this.#origin
      .git('diff', range)
      .split(/^diff --git /m)
      .slice(1)
      .map((diff) => {
        // Takes everything from the first hunk header to the end of this file's diff, which leaves
        // out the header lines with +++ and --- that would spoil the counts. A file without hunks,
        // such as a binary one, has no patch and counts 0 lines.
        const patch = /^@@.*/ms.exec(diff)?.[0].trimEnd();
        return {
          filename: / b\/(.*)/.exec(diff)?.[1],
          status: diff.includes('\nnew file') ? 'added' : diff.includes('\ndeleted file') ? 'removed' : 'modified',
          additions: patch?.match(/^\+/gm)?.length ?? 0,
          deletions: patch?.match(/^-/gm)?.length ?? 0,
          patch,
        };
      });
  }

  #filesOf({ baseSha, headSha }: Pull): Fields[] {
    // Three dots compare the head with the point where it left the base, so that later commits on
    // the base don't show up as changes of the pull request.
    return this.#files(`${baseSha}...${headSha}`);
  }

  #rest(pull: Pull): Fields {
    const repo = { full_name: `${OWNER}/${REPO}` };
    return {
      draft: pull.draft,
      merged: pull.mergedAt !== null,
      merged_at: pull.mergedAt,
      head: { ref: pull.head, sha: pull.headSha, repo: pull.fork ? { full_name: pull.fork } : repo },
      base: { ref: pull.base, sha: pull.baseSha, repo },
      pull_request: {},
    };
  }

  #detail(pull: Pull): Fields {
    // Comes before the diff because it follows the branches: after a PATCH that changed the base,
    // `baseSha` is still the old one until then.
    const fields = this.#items.rest(pull);
    const files = this.#filesOf(pull);
    // Null when it isn't open, as there is nothing left to merge.
    const mergeable = pull.state === 'open' ? this.#mergedTree(pull) !== undefined : null;
    return {
      ...fields,
      mergeable,
      mergeable_state: mergeable === false ? 'dirty' : 'clean',
      commits: this.#commits(pull.baseSha, pull.headSha).length,
      changed_files: files.length,
      additions: files.reduce((sum, file) => sum + file['additions'], 0),
      deletions: files.reduce((sum, file) => sum + file['deletions'], 0),
    };
  }

  /**
   * Adds to the fields from GitHubItems, and replaces the state there once the pull request is
   * merged.
   */
  #node(pull: Pull): Fields {
    const mergeable = this.#mergedTree(pull) !== undefined;
    const threads = pull.threads.map(({ id, isResolved, comments }) => ({
      id,
      isResolved,
      isOutdated: false,
      comments: { nodes: comments.map((comment) => ({ fullDatabaseId: String(comment.id) })) },
    }));
    return {
      ...(pull.mergedAt && { state: 'MERGED' }),
      isDraft: pull.draft,
      headRefName: pull.head,
      baseRefName: pull.base,
      headRepository: { nameWithOwner: pull.fork ?? `${OWNER}/${REPO}` },
      baseRepository: { nameWithOwner: `${OWNER}/${REPO}` },
      mergeable: mergeable ? 'MERGEABLE' : 'CONFLICTING',
      mergeStateStatus: mergeable ? 'CLEAN' : 'DIRTY',
      commits: { nodes: [{ commit: { statusCheckRollup: this.#actions.rollupOf(pull.headSha) } }] },
      reviewThreads: connection(threads),
    };
  }

  #restReview(review: Pull['reviews'][number]): Fields {
    return { ...this.#items.restComment(review), state: review.state, submitted_at: review.at };
  }

  #restLineComment(pull: Pull, { path, line, comments }: ReviewThread, comment: Comment): Fields {
    const patch: string = this.#filesOf(pull).find((file) => file['filename'] === path)?.['patch'] ?? '';
    // Replies point to the first comment of the thread, not to the one before: in a thread of 1, 2
    // and 3, both 2 and 3 name 1. The first names none.
    const answered = comments[0] === comment ? undefined : comments[0]?.id;
    return {
      ...this.#items.restComment(comment),
      path,
      line,
      side: 'RIGHT',
      diff_hunk: patch,
      in_reply_to_id: answered,
    };
  }

  /**
   * Asks for just the parameters, so that the GraphQL field can use it without a whole call.
   */
  #pullOf({ params }: Pick<Call, 'params'>): Pull {
    return this.#follow(found(this.all.find(({ number }) => number === Number(params['pull_number']))));
  }

  #merge(pull: Pull, { body, viewer }: Call): Fields {
    // False when closed or a draft, undefined on a conflict; all of these end in the 405.
    const tree = pull.state === 'open' && !pull.draft && this.#mergedTree(pull);
    if (!tree) throw new Reply(405, { message: 'Pull Request is not mergeable' });
    // The caller may name the head it has seen. If a push has moved the branch since, the merge is
    // refused; without a sha there is no such check.
    if (![undefined, pull.headSha].includes(body['sha']))
      throw new Reply(409, { message: 'Head branch was modified. Review and try the merge again.' });
    // The method 'merge' gives a commit with two parents. Any other gives a single commit on top
    // of the base, which holds all the changes.
    const parents = ['-p', pull.baseSha, ...(body['merge_method'] === 'merge' ? ['-p', pull.headSha] : [])];
    const sha = this.#origin.git(
      ...IDENTITY,
      'commit-tree',
      tree,
      ...parents,
      '-m',
      body['commit_title'] ?? `${pull.title} (#${pull.number})`,
    );
    this.#origin.git('update-ref', `refs/heads/${pull.base}`, sha);
    // Closing it stops `#follow` from taking in the base's new commit. After a merge with two
    // parents, that commit contains the head, and the diff against it would be empty.
    Object.assign(pull, { state: 'closed', mergedAt: new Date().toISOString() });
    this.#items.record(pull, viewer, 'merged', { commit_id: sha });
    return { sha, merged: true, message: 'Pull Request successfully merged' };
  }

  #servePulls(server: GitHubServer): void {
    server.on('GET /pulls', (call) => {
      const wanted = call.query.get('state') ?? 'open';
      // Reversed to list the newest first, on a copy that leaves `all` in order of creation.
      const pulls = this.all.filter(({ state }) => wanted === 'all' || state === wanted).toReversed();
      return paged(
        call,
        pulls.map((pull) => this.#items.rest(pull)),
      );
    });
    server.on('POST /pulls', ({ body, viewer }) => this.#detail(this.open(viewer, body)));
    server.on('GET /pulls/{pull_number}', (call) => this.#detail(this.#pullOf(call)));
    // The changes go onto the stored pull, and `#detail` then works out the shas and the diff for
    // them.
    server.on('PATCH /pulls/{pull_number}', (call) => this.#detail(Object.assign(this.#pullOf(call), call.body)));
    server.on('PUT /pulls/{pull_number}/merge', (call) => this.#merge(this.#pullOf(call), call));
    server.on('GET /pulls/{pull_number}/files', (call) => paged(call, this.#filesOf(this.#pullOf(call))));
    server.on('GET /pulls/{pull_number}/commits', (call) => {
      const { baseSha, headSha } = this.#pullOf(call);
      return paged(call, this.#commits(baseSha, headSha));
    });
    server.graphql['repository'] = () => ({
      pullRequest: ({ number }: Fields) => this.#items.node(this.#pullOf({ params: { pull_number: number } })),
    });
    server.graphql['markPullRequestReadyForReview'] = ({ input }) => {
      // GraphQL names the pull request by its node id, which is made from the item's id and not
      // from its number.
      const pull = found(this.all.find(({ id }) => `N_${id}` === input.pullRequestId));
      return { pullRequest: this.#items.node(Object.assign(pull, { draft: false })) };
    };
  }

  #serveReviews(server: GitHubServer): void {
    // Keeps the pull and the thread next to each comment, because an answer needs the diff of the
    // one and the first comment of the other.
    const lineComments = (pulls: Pull[]) =>
      pulls.flatMap((pull) =>
        pull.threads.flatMap((thread) => thread.comments.map((comment) => [pull, thread, comment] as const)),
      );
    const lineComment = ({ params }: Call) =>
      found(lineComments(this.all).find(([, , { id }]) => id === Number(params['comment_id'])));
    // Changes the stored thread itself, so that the next query for the pull request shows it.
    const setResolved =
      (isResolved: boolean) =>
      ({ input }: Fields) => ({
        thread: Object.assign(
          found(this.all.flatMap(({ threads }) => threads).find(({ id }) => id === input.threadId)),
          { isResolved },
        ),
      });
    server.on('GET /pulls/{pull_number}/reviews', (call) =>
      paged(
        call,
        this.#pullOf(call).reviews.map((each) => this.#restReview(each)),
      ),
    );
    server.on('POST /pulls/{pull_number}/reviews', (call) => {
      const [pull, { event, body }] = [this.#pullOf(call), call.body];
      // Checked before the review is stored. Commenting on one's own pull request, or requesting
      // changes, is accepted.
      if (event === 'APPROVE' && pull.login === call.viewer)
        throw new Reply(422, { message: 'Unprocessable Entity', errors: ['Can not approve your own pull request'] });
      return this.review(pull, call.viewer, event, body);
    });
    server.on('GET /pulls/{pull_number}/comments', (call) =>
      paged(
        call,
        lineComments([this.#pullOf(call)]).map((each) => this.#restLineComment(...each)),
      ),
    );
    server.on('POST /pulls/{pull_number}/comments/{comment_id}/replies', (call) => {
      // Any comment of the thread will do, so a reply to a reply lands in the same thread.
      const [pull, thread] = lineComment(call);
      const reply = this.#items.written(call.viewer, call.body['body']);
      thread.comments.push(reply);
      return this.#restLineComment(pull, thread, reply);
    });
    server.on('PATCH /pulls/comments/{comment_id}', (call) => {
      const [pull, thread, comment] = lineComment(call);
      return this.#restLineComment(pull, thread, Object.assign(comment, call.body));
    });
    server.on('DELETE /pulls/comments/{comment_id}', (call) => {
      const [, thread, comment] = lineComment(call);
      // If the first comment goes, the next one takes its place as the one that replies point to.
      thread.comments = thread.comments.filter((each) => each !== comment);
    });
    server.graphql['resolveReviewThread'] = setResolved(true);
    server.graphql['unresolveReviewThread'] = setResolved(false);
  }

  #serveBranches(server: GitHubServer): void {
    server.on('GET /compare/{basehead}', ({ params }) => {
      // For 'main...feature', base is the sha of main and head that of feature. An empty answer
      // from `#shaOf` becomes null for `found`.
      const [base = '', head = ''] = String(params['basehead'])
        .split('...')
        .map((branch) => found(this.#shaOf(branch) || null));
      // Counted in both directions: two commits on the head alone and one on the base alone give 2
      // and 1, which is 'diverged'.
      const [ahead, behind] = [this.#commits(base, head).length, this.#commits(head, base).length];
      const status = ahead ? (behind ? 'diverged' : 'ahead') : behind ? 'behind' : 'identical';
      return {
        status,
        ahead_by: ahead,
        behind_by: behind,
        total_commits: ahead,
        files: this.#files(`${base}...${head}`),
      };
    });
    // The suffix ^! stands for the commit without its parents, so the diff shows what that commit
    // changed.
    server.on('GET /commits/{ref}', ({ params: { ref } }) => ({ sha: ref, files: this.#files(`${ref}^!`) }));
    server.on('GET /branches/{branch}', ({ params: { branch = '' } }) => ({
      name: branch,
      commit: { sha: found(this.#shaOf(branch) || null) },
      protected: branch === 'main',
    }));
    server.on('DELETE /git/refs/{ref}', ({ params: { ref = '' } }) => {
      if (ref === 'heads/main') throw new Reply(422, { message: 'Cannot delete this protected branch' });
      // The parameter carries the kind of ref, as in 'heads/feature', while `#shaOf` wants the
      // bare name of the branch.
      if (!this.#shaOf(ref.replace('heads/', ''))) throw new Reply(422, { message: 'Reference does not exist' });
      this.#origin.git('update-ref', '-d', `refs/${ref}`);
    });
  }
}
