/*
 * Holds the issues and pull requests in one list and serves what both have in common: comments,
 * labels, reactions and search. `rest` and `node` put the same stored item into the terms of
 * either API, and merge in the extra fields that an item supplies through its own `rest` and
 * `node` functions. GitHubPulls extends items in this way, and the other classes take ids and
 * times from `written`. Handlers change the stored objects in place, so tests and later requests
 * see the result.
 */
import { REACTION_CONTENTS } from '../../../src/lib/types/source-control/github.ts';
import { type Fields, found, type GitHubServer, paged } from './github-server.ts';

export const OWNER = 'acme';
export const REPO = 'ledger-api';
export const WEB = `https://github.com/${OWNER}/${REPO}`;

export interface Comment {
  id: number;
  login: string;
  body: string;
  at: string;
}

/** An issue, or what a pull request has in common with one. */
export interface Item extends Comment {
  /**
   * The values double as GraphQL's type names and as the subject types of notifications.
   */
  kind: 'PullRequest' | 'Issue';
  number: number;
  title: string;
  state: 'open' | 'closed';
  labels: string[];
  assignees: string[];
  /**
   * Counts from 1 into the list of milestone titles; null means none.
   */
  milestone: number | null;
  comments: Comment[];
  /** As the timeline lists them. */
  events: Fields[];
  /** Its own fields beyond these, in REST's terms and in GraphQL's. */
  rest?: () => Fields;
  /**
   * Called anew for each answer, so that they can reflect the latest state.
   */
  node?: () => Fields;
}

/** The repository's issues and pull requests, with their comments, labels, reactions and the search among them. */
export class GitHubItems {
  /**
   * In order of creation, and nothing is taken out: item n must stay at index n - 1, where `get`
   * looks for it.
   */
  readonly all: Item[] = [];
  readonly labels = ['bug', 'webhooks', 'docs'];
  readonly people = ['ada', 'api-oncall', 'payments-lead'];
  readonly milestones = ['October release'];
  /** The node ids of the comments that were hidden. */
  readonly hidden: string[] = [];
  readonly #reactions: { subject: string; content: string; login: string }[] = [];
  readonly #server: GitHubServer;
  /** GitHub's ids have outgrown 32 bits. */
  #lastId = 3_000_000_000;
  /**
   * Starts ten minutes back and moves on by a second for each thing written, so the first 600
   * times don't lie ahead of the clock at the start.
   */
  #lastTime = Date.now() - 600_000;

  constructor(server: GitHubServer) {
    this.#server = server;
    this.#serveRest();
    this.#serveGraphql();
  }

  /** Whatever is written is a second later than what came before. */
  written(login: string, body = ''): Comment {
    return { id: (this.#lastId += 1), login, body, at: new Date((this.#lastTime += 1_000)).toISOString() };
  }

  add(kind: Item['kind'], login: string, title: string, body = ''): Item {
    // Issues and pull requests share one sequence: after issue 1, a pull request gets number 2.
    const number = this.all.length + 1;
    const item: Item = {
      ...this.written(login, body),
      kind,
      number,
      title,
      state: 'open',
      labels: [],
      assignees: [],
      milestone: null,
      comments: [],
      events: [],
    };
    this.all.push(item);
    return item;
  }

  get(number: unknown): Item {
    // Accepts the text of a path parameter as well: '3' reads index 2.
    return found(this.all[Number(number) - 1]);
  }

  comment(item: Item, login: string, body: string): Comment {
    const comment = this.written(login, body);
    item.comments.push(comment);
    return comment;
  }

  record(item: Item, login: string, event: string, fields: Fields = {}): void {
    const { id, at } = this.written(login);
    item.events.push({ id, event, actor: this.user(login), created_at: at, ...fields });
  }

  /** In REST's terms and in GraphQL's. */
  user(login: string): Fields {
    const avatar = `${this.#server.url}/avatars/${login}`;
    return { __typename: 'User', login, type: 'User', avatar_url: avatar, avatarUrl: avatar };
  }

  restComment({ id, login, body, at }: Comment): Fields {
    return {
      id,
      node_id: `N_${id}`,
      user: this.user(login),
      body,
      created_at: at,
      updated_at: at,
      author_association: 'MEMBER',
      html_url: `${WEB}#issuecomment-${id}`,
    };
  }

  /**
   * The order of the spreads matters: the item's own address replaces the comment link from
   * `restComment`, and the extra fields of a pull request come last.
   */
  rest(item: Item): Fields {
    const { kind, number, title, state, milestone } = item;
    return {
      ...this.restComment(item),
      number,
      title,
      state,
      html_url: `${WEB}/${kind === 'Issue' ? 'issues' : 'pull'}/${number}`,
      labels: item.labels.map(labelOf),
      assignees: item.assignees.map((login) => this.user(login)),
      milestone: milestone && this.#milestone(milestone),
      comments: item.comments.length,
      ...item.rest?.(),
    };
  }

  /**
   * Built from the REST form, which has the item's own `rest` run before its `node`. The fields
   * from `node` come last, so that a merged pull request can replace the state CLOSED with MERGED.
   */
  node(item: Item): Fields {
    const { number, title, html_url: url, user, labels, assignees, milestone } = this.rest(item);
    return {
      __typename: item.kind,
      id: `N_${item.id}`,
      number,
      title,
      url,
      state: item.state.toUpperCase(),
      author: user,
      createdAt: item.at,
      updatedAt: item.at,
      labels: { nodes: labels },
      assignees: { nodes: assignees },
      milestone: milestone && { ...milestone, state: 'OPEN' },
      comments: { totalCount: item.comments.length },
      totalCommentsCount: item.comments.length,
      ...item.node?.(),
    };
  }

  #milestone(number: number): Fields {
    return { number, title: this.milestones[number - 1], state: 'open' };
  }

  #serveRest(): void {
    const server = this.#server;
    // Looks through the comments on the conversation; those on lines of a pull request are kept in
    // its review threads.
    const commentOf = (id: unknown) =>
      found(this.all.flatMap(({ comments }) => comments).find((each) => each.id === Number(id)));
    server.on('GET /labels', (call) => paged(call, this.labels.map(labelOf)));
    server.on('GET /assignees', () => this.people.map((login) => this.user(login)));
    server.on('GET /milestones', () => this.milestones.map((_, index) => this.#milestone(index + 1)));
    server.on('GET /issues/{issue_number}/timeline', (call) =>
      paged(call, this.get(call.params['issue_number']).events),
    );
    server.on('GET /issues/{issue_number}/comments', (call) =>
      paged(
        call,
        this.get(call.params['issue_number']).comments.map((each) => this.restComment(each)),
      ),
    );
    server.on('POST /issues/{issue_number}/comments', ({ params, body, viewer }) =>
      this.restComment(this.comment(this.get(params['issue_number']), viewer, body['body'])),
    );
    server.on('PATCH /issues/comments/{comment_id}', ({ params, body }) =>
      this.restComment(Object.assign(commentOf(params['comment_id']), body)),
    );
    server.on('DELETE /issues/comments/{comment_id}', ({ params }) => {
      const comment = commentOf(params['comment_id']);
      for (const item of this.all) item.comments = item.comments.filter((each) => each !== comment);
    });
    // The body goes onto the stored item as it is, so fields that Item doesn't declare stay there
    // too, such as the `state_reason` that GitHubIssues reads. Pull requests are reached by this
    // route as well.
    server.on('PATCH /issues/{issue_number}', ({ params, body }) =>
      this.rest(Object.assign(this.get(params['issue_number']), body)),
    );
    server.on('PUT /issues/{issue_number}/labels', ({ params, body, viewer }) => {
      const item = this.get(params['issue_number']);
      // Has to run before the new labels are stored, as it compares with the old ones. Going from
      // [bug] to [bug, docs] records one event, for docs; a label taken away records none.
      for (const name of body['labels'])
        if (!item.labels.includes(name)) this.record(item, viewer, 'labeled', { label: labelOf(name) });
      item.labels = body['labels'];
      return item.labels.map(labelOf);
    });
  }

  #serveGraphql(): void {
    const { graphql } = this.#server;
    graphql['search'] = ({ query, first, after }, { viewer }) => {
      const words: string[] = query.replaceAll('@me', viewer).split(' ');
      const hits = this.all.filter((item) => words.every((word) => matches(item, word)));
      // The hits are in order of creation, so turning them round puts the newest first. `filter`
      // made a new array, so the stored order isn't touched.
      if (!words.includes('sort:created-asc')) hits.reverse();
      // The cursor is the offset at which the previous page ended. With first 2 and after '2', end
      // is 4 and the page holds hits 2 and 3; a fifth hit makes `hasNextPage` true.
      const end = Number(after ?? 0) + first;
      return {
        nodes: hits.slice(end - first, end).map((item) => this.node(item)),
        pageInfo: { hasNextPage: end < hits.length, endCursor: String(end) },
      };
    };
    graphql['nodes'] = ({ ids }, { viewer }) => ids.map((id: string) => this.#reactable(id, viewer));
    graphql['addReaction'] = ({ input: { subjectId, content } }, { viewer }) => {
      this.#reactions.push({ subject: subjectId, content, login: viewer });
      return { subject: this.#reactable(subjectId, viewer) };
    };
    graphql['removeReaction'] = ({ input: { subjectId, content } }, { viewer }) => {
      const index = this.#reactions.findIndex(
        (each) => each.subject === subjectId && each.content === content && each.login === viewer,
      );
      // Without the check, an index of -1 would remove the last reaction of the list.
      if (index >= 0) this.#reactions.splice(index, 1);
      return { subject: this.#reactable(subjectId, viewer) };
    };
    graphql['minimizeComment'] = ({ input }) => {
      this.hidden.push(input.subjectId);
      return { minimizedComment: { __typename: 'IssueComment', isMinimized: true } };
    };
  }

  #reactable(id: string, viewer: string): Fields {
    // Each known content gets a group, also one without reactors.
    const reactionGroups = REACTION_CONTENTS.map((content) => {
      const logins = this.#reactions
        .filter((each) => each.subject === id && each.content === content)
        .map(({ login }) => login);
      const reactors = { totalCount: logins.length, nodes: logins.map((login) => this.user(login)) };
      return { content, viewerHasReacted: logins.includes(viewer), reactors };
    });
    return { __typename: 'IssueComment', id, reactionGroups };
  }
}

function labelOf(name: string): Fields {
  return { name, color: 'ededed' };
}

function matches(item: Item, word: string): boolean {
  const [qualifier, value] = word.split(':');
  // A plain word is looked for in the title alone, whatever its case.
  if (value === undefined) return item.title.toLowerCase().includes(word.toLowerCase());
  switch (qualifier) {
    case 'is':
      return value === item.state || value === (item.kind === 'Issue' ? 'issue' : 'pr');
    case 'repo':
      return value === `${OWNER}/${REPO}`;
    case 'head':
      // An issue has no `rest` function, so the chain gives undefined and doesn't match.
      return item.rest?.()['head']?.ref === value;
    case 'author':
      return item.login === value;
    case 'assignee':
      return item.assignees.includes(value);
    case 'involves':
      return item.login === value || item.assignees.includes(value);
    case 'mentions':
      return item.body.includes(`@${value}`);
    default:
      // Sorting doesn't filter, so it lets each item through. A qualifier not handled above
      // matches nothing, which leaves the search empty.
      return qualifier === 'sort';
  }
}
