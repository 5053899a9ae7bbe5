/*
 * Builds the worlds that the answers read from: an empty one, and a busy one with three projects
 * whose threads are in many different states. Small makers fill in the fields that a test seldom
 * cares about, and `busyWorld` lays its projects, threads, messages and open requests over
 * `emptyWorld`. The parts find each other by plain ids, so a thread's id has to be the same in its
 * row, its messages, its permissions and its questions. Times are counted back from one moment,
 * taken when the module loads.
 */
import type { AgentMessage, AgentPart, ToolPart } from '../../src/lib/types/agent-message.ts';
import type { PermissionRequest } from '../../src/lib/types/agent-event.ts';
import type { ImageDescriptorCard } from '../../src/lib/types/tools/image-descriptor.ts';
import type { HarnessDetectionRow } from '../../src/lib/types/harness.ts';
import type { PendingQuestionRequest } from '../../src/lib/types/pending-question.ts';
import type { TurnCheckpointSummary } from '../../src/lib/types/checkpoint.ts';
import { tempWorkspaceRefusal } from '../../src/lib/temp-workspace.ts';
import type { OpenedPath, Project } from '../../src/lib/types/project.ts';
import type { ProviderCatalog } from '../../src/lib/types/provider-catalog.ts';
import type { ScopeBoard } from '../../src/lib/types/scope.ts';
import type { Thread, ThreadAddress, ThreadStatus } from '../../src/lib/types/thread.ts';
import { noAssistants, type AssistantWorld } from './assistant-world.ts';
import { turnsOfThreads } from './changes-fixtures.ts';
import type { Plans } from './planning-fixtures.ts';

/**
 * In milliseconds, like the ages that the makers below take.
 */
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/**
 * Read once, so that the ages of threads, messages and tool calls keep their distance to each
 * other however long a run takes.
 */
const now = Date.now();

/**
 * What one test starts from and then changes. `texts` goes by the path within the project and
 * `notes` by subject; messages, permissions and questions go by thread id alone, without the
 * project, so a thread id must not occur twice, not even in two projects.
 */
export interface World {
  projects: Project[];
  /** Projects whose folder is not there. */
  missing: string[];
  /** Files in which an open merge has conflicts. */
  conflicted?: string[];
  /**
   * Each `projectId` here has to be the id of an entry in `projects`, which `makeProject` sets to
   * the name.
   */
  threads: Thread[];
  openThread?: ThreadAddress | null;
  /** What the app was started with. */
  openedPaths?: OpenedPath[];
  keptTexts?: Record<string, string | null>;
  /**
   * By thread, with the oldest message first.
   */
  messages: Record<string, AgentMessage[]>;
  /**
   * Requests by thread that still wait for a yes or no. In the busy world the thread's own status
   * says so as well, and the two are set separately.
   */
  permissions: Record<string, PermissionRequest[]>;
  questions: Record<string, PendingQuestionRequest[]>;
  /** That nobody could describe. */
  pictures: Record<string, ImageDescriptorCard[]>;
  turns: Record<string, TurnCheckpointSummary[]>;
  boards: Record<string, ScopeBoard>;
  /** Files whose text is not the one of the fixtures. */
  texts: Record<string, string>;
  /**
   * By subject, which the note answers also hand out as `threadId`. Deleting a note removes its
   * key, and the list of present notes is made of the keys that are left.
   */
  notes: Record<string, string>;
  harnesses: HarnessDetectionRow[];
  /** Agents that are brought up to date at every start. */
  keptCurrent: Record<string, boolean>;
  /**
   * Tied to `harnesses` through `harnessId`: a catalog offers its models for the row with that id.
   */
  catalogs: ProviderCatalog[];
  /** By thread. */
  plans: Record<string, Plans>;
  assistants: AssistantWorld;
  /** The folder the next picker answers. */
  picked: string | null;
}

/**
 * The defaults describe an agent that is installed and ready. `rest` is spread last, so a row can
 * replace any of them: Cline's `error` takes the place of `available`.
 */
const harness = (id: string, name: string, rest: Partial<HarnessDetectionRow>): HarnessDetectionRow => ({
  id,
  name,
  command: id,
  integration: 'ready',
  supportsCustomProviders: false,
  supportsManualCompaction: false,
  transport: 'native',
  status: 'available',
  ...rest,
});

/**
 * One row for each condition worth showing: bundled, installed, installed but signed out, failing
 * with a reason, and not found, which has neither a path nor a version. `emptyWorld` hands out
 * this very array, so a test that needs another row should put a new array in its world rather
 * than change this one.
 */
const harnesses = [
  harness('pi', 'TDL Pi', {
    version: '0.61.2',
    executionTarget: { kind: 'bundled' },
    supportsCustomProviders: true,
  }),
  harness('claude-code', 'Claude Code', {
    version: '2.1.14 (Claude Code)',
    resolvedPath: '/home/maria/.local/bin/claude',
    keepsAccountsApart: true,
  }),
  harness('codex', 'Codex CLI', {
    version: 'codex-cli 0.88.0',
    resolvedPath: '/home/linuxbrew/.linuxbrew/bin/codex',
    signIn: { state: 'unauthenticated', accounts: [] },
  }),
  harness('cline', 'Cline', {
    status: 'error',
    detail: 'Did not answer in 5 seconds',
    resolvedPath: '/home/maria/.npm-global/bin/cline',
  }),
  harness('antigravity', 'Antigravity', { status: 'not_found' }),
];

/**
 * The expression matches the first character only, so `low` gets the label `Low`. `makeThread`
 * picks `high` from these ids.
 */
const levels = ['low', 'medium', 'high'].map((id) => ({
  id,
  label: id.replace(/^./, (letter) => letter.toUpperCase()),
}));
/**
 * The models share the one `levels` array, so a change made to it in place reaches all of them.
 */
const model = (id: string, providerId: string, name: string) => ({
  id,
  providerId,
  name,
  reasoning: true,
  toolcall: true,
  thinkingPresets: levels,
});
/**
 * `makeThread` sets the harness `claude-code`, the provider `anthropic` and the model `opus`;
 * whoever renames one of these here has to rename it there, or new threads point to a model that
 * no catalog has. Sonnet alone offers a fast mode and a choice of context windows, and its current
 * window is one of the two in the list.
 */
const catalogs: ProviderCatalog[] = [
  { id: 'openai', name: 'OpenAI', harnessId: 'codex', models: [model('gpt', 'openai', 'GPT-5.2 Codex')] },
  {
    id: 'anthropic',
    name: 'Anthropic',
    harnessId: 'claude-code',
    models: [
      model('opus', 'anthropic', 'Opus 4.5'),
      {
        ...model('sonnet', 'anthropic', 'Sonnet 4.5'),
        fastSupported: true,
        contextWindow: 200_000,
        contextWindows: [200_000, 1_000_000],
      },
    ],
  },
];

/**
 * A function and not a constant, because the answers write into the world: saved files land in
 * `texts` and notes in `notes`. Each call gives new records and lists, so nothing leaks from one
 * world into the next, except through `harnesses` and `catalogs`, which are shared. The picked
 * folder is the path that `makeProject` gives to `ledger-api`.
 */
export const emptyWorld = (): World => ({
  projects: [],
  missing: [],
  threads: [],
  messages: {},
  permissions: {},
  questions: {},
  pictures: {},
  turns: {},
  boards: {},
  texts: {},
  notes: {},
  harnesses,
  keptCurrent: {},
  catalogs,
  plans: {},
  assistants: noAssistants(),
  picked: '/home/maria/code/ledger-api',
});

/**
 * The name serves as id and as last part of the path, so threads can refer to a project by its
 * name. `busyWorld` passes this function straight to `map`, which also hands over the index and
 * the array; a second parameter would receive the index there.
 */
export function makeProject(name: string): Project {
  return {
    id: name,
    name,
    path: `/home/maria/code/${name}`,
    source: 'local',
    providerId: '',
    workflowId: 'default',
    threadLimit: 70,
    changeTrackingMode: 'git',
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * `ago` is in milliseconds and sets the four times alike, so a thread looks as if it was created,
 * last active and last changed in status at one moment. `rest` can set them apart.
 */
export function makeThread(
  projectId: string,
  id: string,
  title: string,
  status: ThreadStatus,
  ago: number,
  rest: Partial<Thread> = {},
): Thread {
  // `rest` comes last and replaces whole fields: a test that passes `settings` has to give the
  // complete object, not just the level it wants to change. The session id is made of the thread
  // id, and the cards and the permission of the busy world use the same pattern.
  return {
    id,
    projectId,
    providerId: 'anthropic',
    title,
    titleSource: 'auto',
    status,
    pinned: false,
    bookmarked: false,
    archived: false,
    read: true,
    userInputLocked: false,
    engineering: false,
    independentAudit: false,
    independentAuditInitialized: false,
    settings: {
      harnessId: 'claude-code',
      providerId: 'anthropic',
      modelId: 'opus',
      thinkingLevel: 'high',
      permissionLevel: 'auto_review',
    },
    createdAt: now - ago,
    updatedAt: now - ago,
    lastActivity: now - ago,
    statusAt: now - ago,
    workingDirectory: `/home/maria/code/${projectId}`,
    sessionId: `session-${id}`,
    ...rest,
  };
}

/**
 * `messageID` has to name the message that holds the part; nothing here checks that.
 */
const text = (messageID: string, id: string, words: string): AgentPart => ({
  type: 'text',
  id,
  messageID,
  text: words,
});
/**
 * A finished call by default. Each one starts two minutes before `now`, and `took` adds its length
 * in milliseconds: 38,000 makes a call that ended 82 seconds ago. `rest` is laid over the state,
 * so a failed call passes its own `status` and `error` and still keeps its input and time.
 */
const tool = (
  messageID: string,
  id: string,
  name: string,
  input: Record<string, unknown>,
  rest: Partial<ToolPart['state']> = {},
  took = 400,
): ToolPart => ({
  type: 'tool',
  id,
  messageID,
  callID: id,
  tool: name,
  state: { status: 'completed', input, time: { start: now - 2 * MINUTE, end: now - 2 * MINUTE + took }, ...rest },
});
/**
 * The text comes first and gets the id of the message with `-text` behind it. Files follow as they
 * are given, so they have to carry this message's id already, as the log of `ask-2` does.
 */
const user = (id: string, words: string, ago: number, files: AgentPart[] = []): AgentMessage => ({
  id,
  role: 'user',
  origin: 'user',
  createdAt: now - ago,
  parts: [text(id, `${id}-text`, words), ...files],
});
const lines = (count: number): string => Array.from({ length: count }, (_, index) => `line ${index}`).join('\n');

/**
 * The same path that `makeProject` builds for `ledger-api`. Tool inputs start with it, and the
 * permission of `drop` names it as the project's root.
 */
const folder = '/home/maria/code/ledger-api';

function retries(): AgentMessage[] {
  // Each part of the second answer has to repeat this id. Within that answer the edit replaces 46
  // lines by 23, of which the first five are the same on both sides, so a diff shows 18 added and
  // 41 removed. The thought lasts 14 seconds, from 160 to 146 seconds before `now`, shortly after
  // the message itself at 162.
  const a = 'answer-2';
  return [
    user(
      'ask-1',
      'Which code decides whether a webhook is sent again? Only read, don’t change anything yet.',
      22 * MINUTE,
    ),
    {
      id: 'answer-1',
      role: 'assistant',
      createdAt: now - 21 * MINUTE,
      parts: [
        ...Array.from({ length: 9 }, (_, index) =>
          tool('answer-1', `read-${index}`, 'Read', { file_path: `${folder}/src/webhooks/file-${index}.ts` }),
        ),
        ...Array.from({ length: 4 }, (_, index) =>
          tool('answer-1', `grep-${index}`, 'Grep', { pattern: `retry${index}` }, {}, 38_000),
        ),
        text(
          'answer-1',
          'text-1',
          'Two places do. `sender.ts` retries whenever the status is not exactly 200, and the worker’s `retryOn` list adds 409 on top. Neither knows about the other, which is why the schedule in the documentation matches neither of them.',
        ),
      ],
    },
    user(
      'ask-2',
      'Customers get the same webhook up to six times although they answered 202 or 409. Fix it, and keep the schedule for real failures as it is.',
      3 * MINUTE,
      [
        {
          type: 'file',
          id: 'log',
          messageID: 'ask-2',
          mime: 'text/plain',
          url: 'file:///tmp/incident-4417.log',
          filename: 'incident-4417.log',
        },
      ],
    ),
    {
      id: a,
      role: 'assistant',
      createdAt: now - 2.7 * MINUTE,
      parts: [
        {
          type: 'reasoning',
          id: 'thought',
          messageID: a,
          text: 'The retry decision belongs in one place; the worker should ask it too\n\nBoth call sites look at the status.',
          time: { start: now - 160_000, end: now - 146_000 },
        },
        tool(a, 'todo', 'TodoWrite', {
          todos: [
            { content: 'Collect every place that decides on a retry', status: 'completed' },
            { content: 'Write the rule as one function, with tests', status: 'completed' },
            { content: 'Use it in the sender', status: 'completed' },
            { content: 'Send an idempotency key with every attempt', status: 'in_progress' },
            { content: 'Use it in the worker', status: 'pending' },
            { content: 'Bring the documentation in line', status: 'pending' },
          ],
        }),
        tool(
          a,
          'write',
          'Write',
          { file_path: `${folder}/src/webhooks/retry-policy.ts`, content: lines(46) },
          { output: 'File created successfully' },
        ),
        tool(a, 'edit', 'Edit', {
          file_path: `${folder}/src/webhooks/sender.ts`,
          old_string: `${lines(5)}\n${lines(41).replaceAll('line', 'old')}`,
          new_string: `${lines(5)}\n${lines(18).replaceAll('line', 'new')}`,
        }),
        tool(
          a,
          'refused',
          'Bash',
          { command: 'cp openapi/webhooks.yaml /tmp/before.yaml' },
          { status: 'error', error: tempWorkspaceRefusal([{ reference: '/tmp' }], '.tdl/tmp') },
        ),
        tool(
          a,
          'run',
          'Bash',
          { command: 'npx vitest run test/webhooks', description: 'Run the webhook tests' },
          {
            status: 'error',
            error:
              'FAIL  sender.test.ts > sends the same key with every attempt\n      expected "idempotency-key" to be "wh_01J8ZQ"\nTests 1 failed, 31 passed (32)      Duration 4.12 s',
          },
          6_200,
        ),
        {
          type: 'subagent',
          id: 'agent',
          messageID: a,
          activity: {
            status: 'running',
            agent: 'explore',
            description: 'Check all callers of retryOn in apps/worker',
            time: { start: now - 64_000 },
          },
        },
        text(
          a,
          'text-2',
          [
            'The sender treated every answer except 200 as a failure. The rule now lives in `retry-policy.ts`, and both the sender and the worker ask it:',
            '',
            '```ts',
            'const ACCEPTED = new Set([200, 201, 202, 204, 208, 409]);',
            '',
            'export function verdictOf(status: number): Verdict {',
            '  if (ACCEPTED.has(status)) return "accepted";',
            '  return status === 410 ? "gone" : "retry";',
            '}',
            '```',
            '',
            '| Answer | Until now | From now on |',
            '|-|-|-|',
            '| `202` `204` `409` | sent five more times | delivered |',
            '| `410` | sent five more times | endpoint switched off |',
            '| `5xx`, timeout | six attempts in 2 h 51 min | unchanged |',
            '',
            'The failing test is right: the key is created inside the attempt, so each one gets its own. I am moving it to the job, where it is written once and then',
          ].join('\n'),
        ),
      ],
    },
  ];
}

/**
 * Ends at the point where the agent needs a permission. The command it wants to run is no part of
 * these messages; it stands under `drop` in the permissions of `busyWorld`, and the last text
 * gives the reason for it, so the two should be changed together.
 */
function dropTables(): AgentMessage[] {
  return [
    user(
      'drop-ask',
      'The backfill is through. Drop the invoice_v1 tables and everything that still reads them, and prove that a fresh database comes up without them.',
      8 * MINUTE,
    ),
    {
      id: 'drop-answer',
      role: 'assistant',
      createdAt: now - 7 * MINUTE,
      parts: [
        tool('drop-answer', 'typecheck', 'Bash', { command: 'npm run typecheck' }, {}, 11_800),
        text(
          'drop-answer',
          'drop-text',
          'Nothing reads `invoice_v1` any more: the last caller was the CSV export, which now uses the view.\n\nTo prove it on an empty database I have to reset the local one. Your fixtures cache holds dumps with the old tables, so it has to go as well.',
        ),
      ],
    },
  ];
}

/**
 * A finished conversation of three rounds with nothing but text, for pages that need several
 * questions in one thread without any tool calls.
 */
function upgrades(): AgentMessage[] {
  // Takes the id pattern of `user`, so `up-1-answer` holds the part `up-1-answer-text`.
  const answer = (id: string, ago: number, words: string): AgentMessage => ({
    id,
    role: 'assistant',
    createdAt: now - ago,
    parts: [text(id, `${id}-text`, words)],
  });
  // From the oldest to the newest, 73 down to 29 minutes ago; a new round belongs at the end with
  // a smaller age.
  return [
    user('up-1', 'Which code decides whether a webhook is sent again?', 73 * MINUTE),
    answer('up-1-answer', 72 * MINUTE, 'Two places do: `sender.ts` and the worker’s `retryOn` list.'),
    user(
      'up-2',
      'Customers get the same webhook up to six times although they answered 202 or 409. Fix it.',
      54 * MINUTE,
    ),
    answer(
      'up-2-answer',
      50 * MINUTE,
      'The rule now lives in `retry-policy.ts`, and both the sender and the worker ask it. All 32 tests pass.',
    ),
    user('up-3', 'Rename verdictOf to judge', 30 * MINUTE),
    answer('up-3-answer', 29 * MINUTE, 'Done. Nothing else used the old name.'),
  ];
}

/**
 * An untouched card with a single question. `answers` holds one list per question, so a card with
 * two would need `[[], []]`. The request id comes from the thread alone, which makes it unique
 * only as long as a thread has one card.
 */
const card = (
  threadId: string,
  projectId: string,
  ago: number,
  question: PendingQuestionRequest['questions'][number],
): PendingQuestionRequest => ({
  requestId: `card-${threadId}`,
  sessionId: `session-${threadId}`,
  projectId,
  threadId,
  createdAt: now - ago,
  activeQuestionIndex: 0,
  answers: [[]],
  interactedQuestionIndexes: [],
  questions: [question],
});

/**
 * Fourteen threads in three projects. The three that are `awaiting_approval` each have the request
 * they wait for: `drop` a permission, `rotate` a question that asks for a secret, and `table` one
 * with options to choose from. A new thread with that status needs such an entry too, or the page
 * has nothing to answer.
 */
export function busyWorld(): World {
  // The spread has to come first: the fields named below replace the empty ones, while boards,
  // texts, notes, plans and assistants stay as `emptyWorld` made them.
  return {
    ...emptyWorld(),
    projects: ['ledger-api', 'atlas-web', 'edge-proxy'].map(makeProject),
    threads: [
      makeThread('ledger-api', 'retries', 'Stop sending accepted webhooks again', 'executing', 161_000, {
        branch: 'fix/webhook-retries',
        scopeBucketId: 'retries',
      }),
      makeThread(
        'ledger-api',
        'drop',
        'Drop the legacy invoice tables after the September backfill',
        'awaiting_approval',
        6 * MINUTE,
        { branch: 'main', read: false },
      ),
      makeThread(
        'ledger-api',
        'rotate',
        'Rotate the webhook signing key without downtime',
        'awaiting_approval',
        7 * MINUTE,
        { read: false },
      ),
      makeThread('ledger-api', 'cents', 'Round invoice totals in integer cents, not floats', 'completed', 8 * MINUTE, {
        read: false,
      }),
      makeThread(
        'ledger-api',
        'drift',
        'Find why the nightly reconciliation drifts by one cent',
        'working-paused',
        90 * MINUTE,
      ),
      makeThread('ledger-api', 'fastify', 'Upgrade Fastify 4 to 5 in all eleven services', 'completed', 3 * DAY, {
        scopeBucketId: 'fastify',
      }),
      makeThread(
        'atlas-web',
        'table',
        'Make the invoice table usable with a keyboard and a screen reader',
        'awaiting_approval',
        4 * MINUTE,
        { read: false },
      ),
      makeThread(
        'atlas-web',
        'flaky',
        'Flaky test: checkout-total.spec.ts fails one run in thirty',
        'failed',
        20 * MINUTE,
        { read: false },
      ),
      makeThread(
        'atlas-web',
        'temporal',
        'Replace moment.js with Temporal in the report filters',
        'executing',
        18 * MINUTE,
      ),
      makeThread('atlas-web', 'reports', 'Bring the first load of /reports under 200 kB', 'planning', 32 * MINUTE),
      makeThread('atlas-web', 'pdf', 'Dark theme for the PDF export', 'interrupted', 4 * DAY),
      makeThread('edge-proxy', 'limits', 'Per-tenant rate limits: specification', 'spec', 25 * MINUTE, { read: false }),
      makeThread('edge-proxy', 'simd', 'Port the header parser to SIMD and benchmark it', 'executing', 41 * MINUTE),
      makeThread('edge-proxy', 'tls', 'Read through the TLS session cache', 'created', 50 * MINUTE, {
        draftJson: '{"text":"Read through the TLS session cache and say what it is for.","files":[]}',
      }),
    ],
    turns: turnsOfThreads(),
    messages: { retries: retries(), drop: dropTables(), fastify: upgrades() },
    permissions: {
      drop: [
        {
          id: 'permission-drop',
          sessionId: 'session-drop',
          permission: 'Bash',
          patterns: [],
          metadata: {
            tool: 'Bash',
            input: {
              command:
                'cd infra/local && docker compose down --volumes && rm -rf ~/.cache/ledger-fixtures && docker compose up -d postgres',
            },
          },
          policy: {
            risk: 'critical',
            reason: 'The command deletes files outside this project.',
            scope: { projectRoot: folder, paths: [] },
          },
        },
      ],
    },
    questions: {
      table: [
        card('table', 'atlas-web', 4 * MINUTE, {
          prompt: 'How should arrow keys move in the table?',
          richOptions: [
            {
              label: 'Between rows',
              recommended: true,
              description: 'One tab stop for the table. Enter opens the invoice.',
            },
            { label: 'Between cells', description: 'The grid pattern. Amounts and links can be reached one by one.' },
            { label: 'Not at all', description: 'Plain table, every link is a tab stop. 50 stops on a full page.' },
          ],
        }),
      ],
      rotate: [
        card('rotate', 'ledger-api', MINUTE, {
          prompt: 'Save the next signing key',
          description: 'The second signing key, from the payment provider’s dashboard.',
          secretRequest: true,
          secretId: 'AB12CD34',
          secretEnvironmentVariable: 'WEBHOOK_SIGNING_KEY_NEXT',
        }),
      ],
    },
  };
}
