/*
 * Answers the routes about single issues, their relations and the notifications. The items
 * themselves live in GitHubItems, which also changes and comments on them; this class holds just
 * the links between their numbers and the notification threads. Tests may fill `relations` and
 * `notifications` directly or through `notify`, and requests read and change the same arrays.
 */
import { type GitHubItems, type Item, OWNER, REPO } from './github-items.ts';
import { type Fields, found, type GitHubServer, paged } from './github-server.ts';

interface Notification {
  id: string;
  item: Item;
  reason: string;
  at: string;
  state: 'unread' | 'read' | 'done';
  ignored: boolean;
}

/** What only issues have, and the notifications about issues and pull requests. */
export class GitHubIssues {
  /** Pairs of numbers: a parent with its sub-issue, a blocked issue with its blocker. */
  readonly relations: Record<'SubIssue' | 'BlockedBy', [number, number][]> = { SubIssue: [], BlockedBy: [] };
  readonly notifications: Notification[] = [];
  readonly #items: GitHubItems;

  constructor(server: GitHubServer, items: GitHubItems) {
    this.#items = items;
    this.#serveIssues(server);
    this.#serveNotifications(server);
  }

  notify(item: Item, reason: string): Notification {
    // Just the id and the time are used here, so the login stays empty.
    const { id, at } = this.#items.written('');
    const notification: Notification = { id: String(id), item, reason, at, state: 'unread', ignored: false };
    this.notifications.unshift(notification);
    return notification;
  }

  #serveIssues(server: GitHubServer): void {
    const items = this.#items;
    const issue = (number: unknown): Fields => {
      const item = items.get(number);
      // The reason isn't a declared field of Item: it lands on the object when a PATCH body is
      // assigned to it. An open issue gets null, even if an earlier closing left a reason behind.
      const reason: unknown = item.state === 'closed' ? Reflect.get(item, 'state_reason') : null;
      return { ...items.rest(item), state_reason: reason, ...(item.kind === 'PullRequest' && { pull_request: {} }) };
    };
    // `side` says which half of the pair the given number is, and the answer is the other half.
    // With the SubIssue pair [1, 2], side 0 and number 1 give issue 2, the child; side 1 and
    // number 2 give issue 1, the parent.
    const related = (link: 'SubIssue' | 'BlockedBy', side: 0 | 1, number: unknown): Fields[] =>
      this.relations[link].filter((pair) => pair[side] === Number(number)).map((pair) => issue(pair[1 - side]));
    const path = 'GET /issues/{issue_number}';
    server.on(path, ({ params }) => issue(params['issue_number']));
    server.on(`${path}/parent`, ({ params }) => found(related('SubIssue', 1, params['issue_number'])[0]));
    server.on(`${path}/sub_issues`, ({ params }) => related('SubIssue', 0, params['issue_number']));
    server.on(`${path}/dependencies/blocked_by`, ({ params }) => related('BlockedBy', 0, params['issue_number']));
    server.on(`${path}/dependencies/blocking`, ({ params }) => related('BlockedBy', 1, params['issue_number']));
    server.on('GET /issues', (call) =>
      paged(
        call,
        items.all.map(({ number }) => issue(number)),
      ),
    );
    // The item is added with an empty title, which the request's body then fills in along with its
    // other fields.
    server.on('POST /issues', ({ body, viewer }) => issue(Object.assign(items.add('Issue', viewer, ''), body).number));

    // Translates node ids to numbers, in the order that `relations` expects: the parent or blocked
    // issue first, then the sub-issue or the blocker, whichever the input names.
    const pairOf = ({ issueId, subIssueId, blockingIssueId }: Fields): [number, number] => {
      const numberOf = (nodeId: string) => found(items.all.find(({ id }) => `N_${id}` === nodeId)).number;
      return [numberOf(issueId), numberOf(subIssueId ?? blockingIssueId)];
    };
    for (const link of ['SubIssue', 'BlockedBy'] as const) {
      server.graphql[`add${link}`] = ({ input }) => void this.relations[link].push(pairOf(input));
      server.graphql[`remove${link}`] = ({ input }) => {
        // Compared as text such as '1,2', since two arrays with equal numbers are not equal by
        // themselves.
        this.relations[link] = this.relations[link].filter((pair) => pair.join() !== pairOf(input).join());
      };
    }
  }

  #serveNotifications(server: GitHubServer): void {
    const thread = ({ id, item, reason, at, state }: Notification): Fields => ({
      id,
      reason,
      unread: state === 'unread',
      updated_at: at,
      subject: {
        type: item.kind,
        title: item.title,
        url: `https://api.github.com/repos/${OWNER}/${REPO}/${item.kind === 'Issue' ? 'issues' : 'pulls'}/${item.number}`,
      },
      repository: { name: REPO, full_name: `${OWNER}/${REPO}`, html_url: `https://github.com/${OWNER}/${REPO}` },
    });
    const named = ({ thread_id }: Fields) => found(this.notifications.find(({ id }) => id === thread_id));
    const path = '/notifications/threads/{thread_id}';
    server.on('GET /notifications', (call) => {
      // Threads marked as done stay out of both lists, yet can still be fetched by their id.
      const states = call.query.has('all') ? ['unread', 'read'] : ['unread'];
      return paged(call, this.notifications.filter(({ state }) => states.includes(state)).map(thread));
    });
    server.on('PUT /notifications', ({ body }) => {
      // Without a time, everything up to now is marked. Threads updated later stay unread, and
      // done ones stay done.
      const until = Date.parse(body['last_read_at'] ?? new Date().toISOString());
      for (const each of this.notifications)
        if (each.state === 'unread' && Date.parse(each.at) <= until) each.state = 'read';
    });
    server.on(`GET ${path}`, ({ params }) => thread(named(params)));
    server.on(`PATCH ${path}`, ({ params }) => void (named(params).state = 'read'));
    server.on(`DELETE ${path}`, ({ params }) => void (named(params).state = 'done'));
    // Kept on the notification for tests to look at; the served thread doesn't show it.
    server.on(`PUT ${path}/subscription`, ({ params, body }) => void (named(params).ignored = body['ignored']));
    server.on(`DELETE ${path}/subscription`, ({ params }) => void (named(params).ignored = false));
  }
}
