/*
 * Builds sample data about one webhook project: turns grouped by thread, an undo plan for a single
 * turn and a diff for a single path. The list of changed files is the shared source behind a turn,
 * the running files and the diffs, so a path or count edited there shows up in each of them. The
 * two sender texts are templates filled by small line generators, and they differ only in the
 * imports and in the bodies of deliver and close. Times are read from the clock whenever the turns
 * are built, not when the module loads.
 */
import type {
  CheckpointChangeSummary,
  CheckpointFileDiff,
  TurnCheckpointSummary,
} from '../../src/lib/types/checkpoint.ts';
import { CHANGED_SINCE, type UndoPlan, type UndoRequest } from '../../src/lib/types/turn-undo.ts';

const MINUTE = 60_000;

/**
 * Only the middle line depends on the flag. Both versions therefore have three import lines, and
 * the class starts at the same line number in each.
 */
const imports = (after: boolean): string =>
  [
    'import type { Queue } from "../queue/queue.ts";',
    after
      ? 'import { KEY_HEADER, delayAfter, verdictOf } from "./retry-policy.ts";'
      : 'import { backoff } from "./backoff.ts";',
    'import type { WebhookJob } from "./webhook-job.ts";',
  ].join('\n');
/**
 * The end is exclusive: filler(0, 44) stops at step 43 and filler(44, 110) goes on with step 44,
 * so no number occurs twice in a text.
 */
const filler = (from: number, to: number): string =>
  Array.from({ length: to - from }, (_, index) => `    this.step(${from + index});`).join('\n');

/**
 * Everything but the three inserted calls is plain text that never runs. The 66 equal lines inside
 * open keep the change in deliver far away from the one in close.
 */
const before = `${imports(false)}

export class Sender {
  constructor(readonly endpoints: EndpointStore) {
${filler(0, 44)}
  }

  async deliver(job: WebhookJob): Promise<void> {
    const endpoint = await this.endpoints.get(job.endpoint);
    const res = await this.http.post(endpoint.url, job.body, {
      timeout: 10_000,
    });
    if (res.status !== 200) {
      job.attempt += 1;
      await this.queue.defer(job, backoff(job.attempt));
      return;
    }
    await this.queue.complete(job);
  }

  async open(): Promise<void> {
${filler(44, 110)}
  }

  async close(): Promise<void> {
    clearInterval(this.timer);
    await this.queue.release(this.id);
  }
}
`;

/**
 * The inserted steps must be the same as in the earlier text. Other ranges here would turn the
 * long equal stretches into changes of their own.
 */
const after = `${imports(true)}

export class Sender {
  constructor(readonly endpoints: EndpointStore) {
${filler(0, 44)}
  }

  async deliver(job: WebhookJob): Promise<void> {
    const { url } = await this.endpoints.find(job.endpoint);
    const res = await this.http.post(url, job.body, {
      timeout: 10_000,
      headers: { [KEY_HEADER]: job.key },
    });
    switch (verdictOf(res.status)) {
      case "accepted":
        return this.queue.complete(job);
      case "gone":
        return this.endpoints.stop(job.endpoint);
      case "retry":
        return this.queue.defer(job, delayAfter(job));
    }
  }

  async open(): Promise<void> {
${filler(44, 110)}
  }

  async close(): Promise<void> {
    this.timer.unref();
    await this.inFlight.settled();
    await this.queue.release(this.id);
  }
}
`;

/**
 * Also mere text, so its MINUTE is unrelated to the constant above. It is 46 lines long, the
 * number of additions listed for this path below; nothing counts them, so both have to be edited
 * together. By its own rules, attempt 0 waits one minute plus 0 to 59 seconds, and attempt 5 finds
 * no delay.
 */
const policy = `import type { WebhookJob } from "./webhook-job.ts";

export const KEY_HEADER = "idempotency-key";

const ACCEPTED = new Set([200, 201, 202, 204, 208, 409]);
const MINUTE = 60_000;

/** Between two attempts, from the first failure on. */
const DELAYS = [1, 5, 15, 50, 100].map((n) => n * MINUTE);

export type Verdict = "accepted" | "gone" | "retry";

/** What an endpoint's answer means for the job. */
export function verdictOf(status: number): Verdict {
  if (ACCEPTED.has(status)) return "accepted";
  return status === 410 ? "gone" : "retry";
}

/** Nothing once every attempt has been made. */
export function delayAfter(job: WebhookJob) {
  const delay = DELAYS[job.attempt];
  return delay && delay + spread(job.key);
}

/** Keeps jobs that failed together apart. */
function spread(key: string): number {
  let sum = 0;
  for (const letter of key) {
    sum += letter.charCodeAt(0);
  }
  return (sum % 60) * 1000;
}

/** One key for all attempts of a job. */
export function keyOf(job: WebhookJob): string {
  return [job.endpoint, job.event].join(":");
}

/** When the last attempt is over at the latest. */
export function deadlineOf(job: WebhookJob) {
  const left = DELAYS.slice(job.attempt);
  return left.reduce(
    (sum, delay) => sum + delay + MINUTE,
    job.failedAt,
  );
}
`;

/**
 * A deleted file gets no afterSize key at all, because spreading false adds nothing. The counts
 * are taken as given and not compared with any text.
 */
const change = (
  path: string,
  kind: CheckpointChangeSummary['kind'],
  additions: number,
  deletions: number,
): CheckpointChangeSummary => ({
  path,
  kind,
  binary: false,
  additions,
  deletions,
  ...(kind !== 'deleted' && { afterSize: 100 }),
});

/**
 * Other functions pick paths out of this list by their endings: planUndo looks for client.ts,
 * diffOf for sender.ts and retry-policy.ts. The two test files end in .test.ts, so they match none
 * of these and get generated lines.
 */
const files = [
  change('src/webhooks/retry-policy.ts', 'created', 46, 0),
  change('src/webhooks/sender.ts', 'modified', 18, 11),
  change('src/webhooks/endpoint-store.ts', 'modified', 12, 2),
  change('src/webhooks/backoff.ts', 'deleted', 0, 8),
  change('src/http/client.ts', 'modified', 6, 19),
  change('test/webhooks/retry-policy.test.ts', 'created', 74, 0),
  change('test/webhooks/sender.test.ts', 'modified', 38, 11),
  change('docs/webhooks.md', 'modified', 15, 6),
  change('openapi/webhooks.yaml', 'modified', 3, 0),
];

/** A turn whose work is in another branch, too. */
export const MERGED_TURN = 'merged';

/** Somebody has changed the client since. */
export function planUndo(turn: TurnCheckpointSummary | undefined, { paths }: UndoRequest = {}): UndoPlan {
  // Drops the paths that are rolled back already and, if the request names paths, those it doesn't
  // name. Without a turn the list is empty. An empty list in the request also leaves nothing,
  // whereas no list at all means no restriction.
  const open = (turn?.changes ?? [])
    .map(({ path }) => path)
    .filter((path) => !turn?.rolledBackPaths?.includes(path) && (!paths || paths.includes(path)));
  // Decided by the ending alone, so it holds for a client.ts in whatever folder.
  const isChanged = (path: string) => path.endsWith('client.ts');
  // For turn-b without a request, nine paths are open, client.ts is held back and eight are ready.
  // Of these, six are sure, since sender.ts is shared and docs/webhooks.md is unnamed.
  const ready = open.filter((path) => !isChanged(path));
  const shared = turn?.sharedPaths ?? [];
  const unnamed = turn?.unnamedPaths ?? [];
  // Each open path lands either in paths or in left, and sure is a subset of paths. The shared and
  // unnamed lists are passed on whole, even if the request has narrowed the paths.
  return {
    paths: ready,
    sure: ready.filter((path) => !shared.includes(path) && !unnamed.includes(path)),
    left: open.filter(isChanged).map((path) => ({ path, reason: CHANGED_SINCE })),
    missing: [],
    shared,
    others: ['Rotate the webhook secret'],
    unnamed,
    lostVersions: [],
    committedTo: turn?.id === MERGED_TURN ? ['tdl/wrk-alder', 'tdl/plan'] : [],
    leftBehind: '',
    movedSubmodules: [],
    notKept: turn?.notKept ?? [],
  };
}

/**
 * The rest is spread last so that it can replace defaults such as the status. The age is in
 * milliseconds: a turn begun 54 minutes ago counts as completed 53 minutes ago.
 */
const turn = (
  threadId: string,
  id: string,
  label: string,
  ago: number,
  changes: CheckpointChangeSummary[],
  rest: Partial<TurnCheckpointSummary> = {},
): TurnCheckpointSummary => ({
  id,
  projectId: 'ledger-api',
  threadId,
  label,
  status: 'completed',
  changes,
  createdAt: Date.now() - ago,
  completedAt: Date.now() - ago + MINUTE,
  ...rest,
});

/** Newest first, as the app lists them. */
export const turnsOfThreads = (): Record<string, TurnCheckpointSummary[]> => ({
  retries: [
    turn('retries', 'turn-2', 'Customers get the same webhook up to six times', 3 * MINUTE, [], {
      status: 'active',
      sourceMessageId: 'ask-2',
    }),
  ],
  fastify: [
    turn(
      'fastify',
      'turn-c',
      'Rename verdictOf to judge',
      30 * MINUTE,
      [change('src/webhooks/retry-policy.ts', 'modified', 2, 2)],
      { sourceMessageId: 'up-3', status: 'rolled_back', rolledBackPaths: ['src/webhooks/retry-policy.ts'] },
    ),
    turn('fastify', 'turn-b', 'Customers get the same webhook up to six times', 54 * MINUTE, files, {
      sourceMessageId: 'up-2',
      sharedPaths: ['src/webhooks/sender.ts'],
      unnamedPaths: ['docs/webhooks.md'],
      notKept: [{ path: 'data/captured.har', reason: 'large', size: 42_000_000, kind: 'deleted' }],
    }),
    turn('fastify', 'turn-a', 'Which code decides whether a webhook is sent again?', 73 * MINUTE, [], {
      sourceMessageId: 'up-1',
    }),
  ],
});

/** The files that the running turn has changed so far. */
export const runningFiles = files;

/**
 * The tests run from special paths to general ones, and the first match answers. It knows the path
 * but not the turn, so a path has the same diff in every turn.
 */
export function diffOf(path: string): CheckpointFileDiff {
  const common = { path, binary: false, truncated: false };
  if (path.endsWith('sender.ts'))
    return { ...common, kind: 'modified', before, after, beforeStartLine: 1, afterStartLine: 1 };
  if (path.endsWith('.png')) return { ...common, kind: 'created', binary: true };
  // Stays undefined for a path outside the list, which then counts as modified with one line on
  // each side.
  const known = files.find((file) => file.path === path);
  const lines = (count: number): string =>
    Array.from({ length: count }, (_, index) => `${path} says line ${index}`).join('\n');
  if (known?.kind === 'deleted')
    return { ...common, kind: 'deleted', before: lines(known.deletions ?? 0), beforeStartLine: 1 };
  // Comes after the lookup but ignores its kind: this path is answered as created even for the
  // turn that lists it as modified.
  if (path.endsWith('retry-policy.ts')) return { ...common, kind: 'created', after: policy, afterStartLine: 1 };
  // Swapping one word makes every old line differ from its new one; client.ts gets 19 old lines
  // and 6 new ones. The fallback is ?? and not ||, so that a listed count of 0 stays 0 and that
  // side remains empty.
  return {
    ...common,
    kind: known?.kind ?? 'modified',
    before: lines(known?.deletions ?? 1).replaceAll('says', 'said'),
    after: lines(known?.additions ?? 1),
    beforeStartLine: 1,
    afterStartLine: 1,
  };
}
