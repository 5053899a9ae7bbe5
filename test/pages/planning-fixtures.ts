/*
 * Builds the world in which the planning pages are tested: threads of one project at different
 * stages, with their documents, messages and permissions. plannedWorld starts from busyWorld,
 * swaps out that project's threads and hangs the documents on the new ones by thread id. Small
 * builders turn a thread id into a document, and `base` gives them a common head. The parts find
 * each other through ids put together from strings, such as `worker-e` or `assignment-tls`, so an
 * id that changes in one place has to change in the others. Ages are counted back from one moment,
 * taken when the module loads.
 */
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { AssignmentPlan, AssignmentTask, AssignmentTaskStatus } from '../../src/lib/types/planning/assignment.ts';
import type { AuditReport } from '../../src/lib/types/planning/audit-report.ts';
import { BRAINSTORM_SECTION_DEFINITIONS, type BrainstormDocument } from '../../src/lib/types/planning/brainstorm.ts';
import type { EngineeringLifecycleState } from '../../src/lib/types/planning/lifecycle.ts';
import { PRD_SECTION_DEFINITIONS, type PrdDocument } from '../../src/lib/types/planning/prd.ts';
import type { EngineeringSpec } from '../../src/lib/types/planning/spec.ts';
import { busyWorld, makeThread, type World } from './fixtures.ts';

/** The versions of each document of a thread, the newest last. */
export interface Plans {
  /**
   * Null as long as no run of stages has been put in. A document that is lacking is an empty array
   * instead.
   */
  lifecycle: EngineeringLifecycleState | null;
  brainstorm: BrainstormDocument[];
  prd: PrdDocument[];
  /**
   * plannedWorld gives `limits` three versions and `tls` just the newest of them, so the current
   * one is at the end of the array and not at a fixed index.
   */
  spec: EngineeringSpec[];
  /**
   * Holds one plan at most in this world, so the tests can reach for `assignment[0]`.
   */
  assignment: AssignmentPlan[];
  audit: AuditReport[];
}

const MINUTE = 60_000;
/**
 * Read once, so that the gaps between documents are exact: version 3 of the specification is 25
 * minutes old and its first open note 12, which leaves 13 minutes between them however long the
 * building takes.
 */
const now = Date.now();
/**
 * planning.test.ts spells this id out in the arguments that it expects, so the two change
 * together.
 */
const PROJECT = 'edge-proxy';

/**
 * A function and not a constant, so that each thread gets arrays of its own. With a shared object,
 * a version pushed into one thread would turn up in the others.
 */
export const noPlans = (): Plans => ({ lifecycle: null, brainstorm: [], prd: [], spec: [], assignment: [], audit: [] });

/**
 * Fills in a lifecycle around the few fields that a thread cares about. `selection` follows the
 * first selected stage: `['spec', 'assignment']` gives `spec`, and no stages give `none`. As
 * `state` is spread last, it wins over whatever was derived, which `pool` uses to have the stage
 * `achievement` selected and still say `none`.
 */
const run = (threadId: string, state: Partial<EngineeringLifecycleState>): EngineeringLifecycleState => ({
  projectId: PROJECT,
  threadId,
  selection: state.selectedStages?.[0] ?? 'none',
  selectedStages: [],
  completedStages: [],
  updatedAt: now,
  startedAt: now - 200 * MINUTE,
  ...state,
});

/**
 * Has no time of its own; whoever spreads it into a provenance adds `createdAt`.
 */
const opus = { source: 'agent', actor: 'Sr. Engineer', providerId: 'anthropic', modelId: 'opus' } as const;
/**
 * The head that the documents share. The id is made of kind and thread without the version, so the
 * versions of one document have the same id and are told apart by `version`. Spread it first:
 * `annotations` starts empty, and specs puts its notes over it.
 */
const base = (threadId: string, kind: string, version: number, ago: number) => ({
  schemaVersion: 1 as const,
  id: `${kind}-${threadId}`,
  projectId: PROJECT,
  threadId,
  version,
  annotations: [],
  createdAt: now - ago,
  updatedAt: now - ago,
});

/**
 * Takes the sections from the definitions that are marked as required, in their order, so a new
 * required section turns up here by itself. A text under an id that is not among them is dropped
 * without a word, and a section without a text gets the fallback line.
 */
const brainstormSections = (texts: Partial<Record<string, string>>) =>
  BRAINSTORM_SECTION_DEFINITIONS.filter(({ required }) => required).map(({ id, title }) => ({
    id,
    title,
    markdown: texts[id] ?? '- Decided with you in the interview.',
  }));

/**
 * The thread `status` waits at the gate `prototype_selection`, so this document carries two
 * prototypes to choose between. They differ in id, title, paths and hash.
 */
function brainstorm(threadId: string, status: BrainstormDocument['status']): BrainstormDocument {
  // Kept in a constant because it is used twice below, as the content and as what was generated.
  // The two fields are one object, so a change made in place to one would show in the other.
  const content: BrainstormDocument['content'] = {
    title: 'A status page for tenants',
    summary: 'Tenants see for themselves whether the proxy refuses them, before they write to support.',
    sections: brainstormSections({
      context:
        'Support answers the same question 40 times a month: is it you, or is it us?\n\n- The counts are there; nobody outside sees them.\n- Two tenants have built their own page from our logs.',
      open_questions: '- Does the page need a sign-in?',
    }),
    prototypes: [
      {
        id: 'L1',
        fidelity: 'lofi',
        title: 'One line for each limit',
        entryFile: 'index.html',
        artifactPath: '.tdl/specs/status/prototypes/L1',
        previewPath: 'tdl/status-l1/',
        contentHash: 'a'.repeat(64),
        createdAt: now,
      },
      {
        id: 'L2',
        fidelity: 'lofi',
        title: 'A calendar of refusals',
        entryFile: 'index.html',
        artifactPath: '.tdl/specs/status/prototypes/L2',
        previewPath: 'tdl/status-l2/',
        contentHash: 'b'.repeat(64),
        createdAt: now,
      },
    ],
  };
  return {
    ...base(threadId, 'brainstorm', 1, 9 * MINUTE),
    status,
    content,
    generatedContent: content,
    decisionComments: [],
    provenance: { ...opus, createdAt: now - 9 * MINUTE },
  };
}

/**
 * Unlike the brainstorm, this takes all sections of the definitions, required or not.
 * `open_questions` is left empty, so the document is finalized with nothing open; the other texts
 * are made from the titles.
 */
function prd(threadId: string): PrdDocument {
  const content = {
    title: 'Per-tenant rate limits',
    summary: 'One tenant’s retries must never take another tenant’s requests.',
    sections: PRD_SECTION_DEFINITIONS.map(({ id, title }) => ({
      id,
      title,
      markdown: id === 'open_questions' ? '' : `What was agreed on ${title.toLowerCase()}.`,
    })),
  };
  return {
    ...base(threadId, 'prd', 1, 170 * MINUTE),
    status: 'finalized',
    content,
    generatedContent: content,
    provenance: { ...opus, createdAt: now - 170 * MINUTE },
  };
}

const checkpoint = (id: string, description: string) => ({ id, description, evidence: 'the replay’s summary' });

/**
 * Returns three versions, the newest last. They share one `content` object and differ in number,
 * status, age, provenance and notes, so a comparison of two of them finds no change in the text.
 */
function specs(threadId: string): EngineeringSpec[] {
  // The notes further down quote sentences from `problem` and `resolutionSummary` word for word.
  // Whoever rewords these texts has to reword the quotes with them, or the quotes no longer occur
  // in the section they name.
  const content: EngineeringSpec['content'] = {
    problem:
      'All tenants share one limit of 20,000 requests a second. On 9 November one tenant’s retries used it up, and every other tenant was refused for eleven minutes.',
    resolutionSummary:
      'Each tenant gets a token bucket, sized by its plan. Every node counts by itself and shares its counts once a second, so no request waits for the network. A refused request is answered with `429` and `Retry-After`. Requests without a tenant keep the shared limit.',
    phases: [
      {
        id: 'count',
        title: 'Count per tenant',
        objective: 'Put buckets behind the present limiter and only record what they would refuse.',
        checkpoints: [checkpoint('replay', 'Replaying 9 November refuses one tenant and no other')],
        fileOperations: [
          { path: 'src/limits/bucket.rs', operation: 'create', reason: 'Token bucket without locks' },
          { path: 'src/limits/limiter.rs', operation: 'edit', reason: 'Look the tenant up, count' },
        ],
        commit: 'Count requests per tenant',
      },
      {
        id: 'share',
        title: 'Share counts between nodes',
        objective: 'Send the used tokens over the gossip channel that health checks already use.',
        checkpoints: [],
        fileOperations: [{ path: 'src/gossip/counts.rs', operation: 'create', reason: 'What a node has counted' }],
        commit: 'Nodes share their counts',
      },
      {
        id: 'refuse',
        title: 'Refuse',
        objective: 'Switch from recording to refusing, plan by plan, beginning with the free one.',
        checkpoints: [checkpoint('free', 'The free plan is refused first')],
        fileOperations: [{ path: 'config/plans.toml', operation: 'edit', reason: 'Limits of each plan' }],
        commit: 'Refuse what is over the limit',
      },
    ],
    successCriteria: [
      'One tenant at ten times its limit slows no other tenant down.',
      'The check adds less than 20 µs to a request.',
      'A node that loses its neighbours goes on limiting by itself.',
    ],
    testStrategy: 'Replay the traffic of 9 November against three nodes.',
    documentationRequirements: ['The answer 429 in the guide for tenants'],
    commitPattern: 'A plain sentence for each phase.',
    constraints: ['No lock on the path of a request'],
    risks: ['Clocks of nodes drift apart'],
  };
  // Makes an open note. One that is resolved is made from it by spreading the result and setting
  // `status` and `resolvedAt` over it, as `n1` does.
  const annotation = (id: string, section: 'problem' | 'resolution', quote: string, body: string, ago: number) => ({
    id,
    section,
    quote,
    body,
    author: 'user',
    status: 'open' as const,
    createdAt: now - ago,
  });
  // Version 2 counts as written by hand and the others as written by the agent, so both kinds of
  // provenance occur in one history.
  const version = (number: number, status: EngineeringSpec['status'], ago: number): EngineeringSpec => ({
    ...base(threadId, 'spec', number, ago),
    status,
    content,
    dismissedValidationIssues: [],
    decisionComments: [],
    context: [
      { id: 'c1', type: 'project_file', label: 'limiter.rs', path: 'src/limits/limiter.rs', selectedAt: now },
      { id: 'c2', type: 'project_rule', label: 'AGENTS.md', path: 'AGENTS.md', selectedAt: now },
      { id: 'c3', type: 'attachment', label: 'incident-9-november.pdf', selectedAt: now },
    ],
    provenance: number === 2 ? { source: 'manual', actor: 'user', createdAt: 0 } : { ...opus, createdAt: 0 },
  });
  // Version 3 has one resolved and two open notes. The tests count on that: the button reads
  // “Revise with 2 notes” at the start and 3 after one more is added, so another open note here
  // changes both numbers. `n1` was written 90 minutes ago and resolved 70 minutes ago, which is
  // before version 3 was made; it has been carried along.
  return [
    version(1, 'superseded', 190 * MINUTE),
    version(2, 'superseded', 60 * MINUTE),
    {
      ...version(3, 'in_review', 25 * MINUTE),
      annotations: [
        {
          ...annotation(
            'n1',
            'problem',
            'every other tenant was refused for eleven minutes',
            'Say how long it lasted.',
            90 * MINUTE,
          ),
          status: 'resolved',
          resolvedAt: now - 70 * MINUTE,
        },
        annotation(
          'n2',
          'resolution',
          'shares its counts once a second',
          'With 12 nodes a tenant gets twelve times its burst in that second. State the worst case.',
          12 * MINUTE,
        ),
        annotation(
          'n3',
          'resolution',
          'Requests without a tenant keep the shared limit.',
          'Health checks carry no tenant. They must never be refused.',
          9 * MINUTE,
        ),
      ],
    },
  ];
}

/**
 * The second column of TASKS names these ids. Their order counts too, since assignment picks the
 * phase without a model by its index.
 */
const PHASES = [
  { id: 'store', title: 'Store', description: 'Certificates can be swapped.' },
  { id: 'swap', title: 'Swap', description: 'A new certificate takes over.' },
  { id: 'prove', title: 'Prove', description: 'No connection is dropped.' },
  { id: 'hand', title: 'Hand over', description: 'The nightly restart goes.' },
];
const sonnet = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'sonnet', thinkingLevel: 'high' } as const;

/**
 * `after` lists the ids of the tasks that have to come first, separated by single spaces, and is
 * empty for none. `worker` and `minutes` are left out for a task that nobody has begun; `minutes`
 * says how long ago its worker started.
 */
type Row = [
  id: string,
  phase: string,
  title: string,
  after: string,
  status: AssignmentTaskStatus,
  worker?: string,
  minutes?: number,
];
/**
 * The states fit the dependencies: a blocked task waits for at least one that is not completed.
 * `i` waits for `e`, which is running, and `l` waits for `h` and `i`. The running tasks `e`, `g`
 * and `j` have their threads in plannedWorld, and `a` has one as well; a task set to running here
 * needs a thread there.
 */
const TASKS: Row[] = [
  ['a', 'store', 'Load certificates into a store that can be swapped', '', 'completed', 'wrk-alder', 12],
  ['b', 'store', 'Check chain, key and dates before use', '', 'completed', 'wrk-birch', 9],
  ['c', 'store', 'A test issuer for the local setup', '', 'completed', 'wrk-cedar', 14],
  ['d', 'swap', 'Pick the certificate at each handshake', 'a', 'completed', 'wrk-hazel', 18],
  ['e', 'swap', 'Watch the folder and swap on change', 'a b', 'running', 'wrk-larch', 6],
  ['f', 'swap', 'Reload on SIGHUP', 'b', 'completed', 'wrk-elm', 7],
  ['g', 'swap', 'Renew from the issuer', 'c', 'running', 'wrk-maple', 5],
  ['h', 'prove', 'Keep tickets valid across a swap', 'd', 'reported', 'wrk-rowan', 11],
  ['i', 'prove', 'Swap under load without a dropped connection', 'e', 'blocked'],
  ['j', 'prove', 'Report the days left as a metric', 'f', 'running', 'wrk-spruce', 2],
  ['k', 'prove', 'Warn when a renewal fails twice', 'g', 'blocked'],
  ['l', 'hand', 'Remove the nightly restart', 'h i', 'blocked'],
  ['n', 'hand', 'Write the runbook', 'j k', 'blocked'],
];

/**
 * Makes the same tasks into either a draft or a plan at work. In a draft the states and workers of
 * TASKS are ignored: tasks are `planned`, nobody is assigned and no approval time is set.
 */
function assignment(threadId: string, status: AssignmentPlan['status']): AssignmentPlan {
  const isDraft = status === 'draft';
  // Splitting an empty string gives one empty string, not an empty array, so `filter(Boolean)` is
  // what makes `''` into no dependencies; `'a b'` becomes `['a', 'b']`. For a draft or a task
  // without a worker the spread gets `false` or `undefined` and adds no keys at all. A completed
  // task ends now, so `a` with its 12 minutes started 12 minutes ago and took as long.
  const tasks = TASKS.map(([id, phaseId, title, after, taskStatus, worker, minutes = 0]): AssignmentTask => ({
    id,
    phaseId,
    title,
    description: 'Notice new files in the certificate folder, check them, and swap them in as one.',
    prompt: title,
    owner: id === 'l' ? 'senior' : 'worker',
    dependsOn: after.split(' ').filter(Boolean),
    expectedFiles: ['src/tls/watch.rs', 'tests/tls_watch.rs'],
    auditChecklist: ['A broken file keeps the old certificate', 'Links in the folder are followed'],
    status: isDraft ? 'planned' : taskStatus,
    ...(!isDraft &&
      worker && {
        workerName: worker,
        threadId: `worker-${id}`,
        startedAt: now - minutes * MINUTE,
        ...(taskStatus === 'completed' && { completedAt: now }),
      }),
  }));
  // Finds the object inside `tasks` itself, not a copy, so what is assigned to it below is part of
  // the plan that is returned.
  const larch = tasks.find(({ id }) => id === 'e');
  // Sends `e` through one round of rework. The times tell it in order: reported 20 minutes ago,
  // reviewed 8 minutes ago, and started again 6 minutes ago by the number in TASKS. `satisfies`
  // has the compiler check the fields, which Object.assign alone would not do.
  if (larch && !isDraft)
    Object.assign(larch, {
      workKind: 'rework',
      report: {
        status: 'ready_for_audit',
        summary: 'A swap follows a change within 200 ms. 9 new tests pass.',
        evidence: [],
        commitHash: '4f1c9ae000',
        reportedAt: now - 20 * MINUTE,
      },
      review: {
        decision: 'rework',
        checklistResults: [
          { item: 'A broken file keeps the old certificate', passed: true, evidence: '' },
          { item: 'Links in the folder are followed', passed: true, evidence: '' },
          { item: 'Key and certificate change as one', passed: false, evidence: '' },
        ],
        notes: 'When the key arrives a second after the certificate, the pair is refused and never tried again.',
        reviewedAt: now - 8 * MINUTE,
      },
    } satisfies Partial<AssignmentTask>);
  // An assignment names its thread `coordinatorThreadId`, so `threadId` is taken out of the common
  // head. The id still holds the thread: for `tls` it is `assignment-tls`, which the threads in
  // plannedWorld refer to.
  const { threadId: _thread, ...rest } = base(threadId, 'assignment', 2, 60 * MINUTE);
  // The phase at index 1, `swap`, goes without a default model while the other three get one. That
  // leaves room for a test to change the default of the workers and see another model named among
  // the tasks.
  return {
    ...rest,
    coordinatorThreadId: threadId,
    status,
    content: {
      title: 'Rotate certificates without a restart',
      summary:
        'The proxy takes a new certificate while it runs, renews it by itself, and drops no connection. The nightly restart goes last, once that is proved under load.',
      phases: PHASES.map((phase, index) => ({ ...phase, ...(index !== 1 && { defaultModel: sonnet }) })),
      tasks,
      workerScope: { mode: 'dedicated' },
    },
    provenance: { ...opus, createdAt: now },
    ...(!isDraft && { approvedAt: now - 50 * MINUTE }),
  };
}

/**
 * Two findings and three checks, one each of failed, passed and not applicable. The failed check
 * points to the finding `f1` by id, and the one that does not apply has a justification in place
 * of an exit code. Tests read “2 things” from the number of findings, and expect the id
 * `audit-pool` when the report is sent back.
 */
function audit(threadId: string): AuditReport {
  return {
    ...base(threadId, 'audit', 1, 4 * MINUTE),
    content: {
      executiveSummary:
        'The pool keeps its size and connections come back. One case leaks a connection when the peer closes early.',
      findings: [
        {
          id: 'f1',
          title: 'A connection is lost when the peer closes during the handshake',
          severity: 'high',
          description: '`Pool::take` counts the connection before the handshake has ended, and nothing gives it back.',
          evidence: '`src/pool.rs:88` adds one; the error path at line 102 returns without taking it off.',
        },
        {
          id: 'f2',
          title: 'The limit is read once',
          severity: 'low',
          description: 'A changed limit holds only after a restart.',
          evidence: '',
        },
      ],
      resolutionRecommendation: 'Count after the handshake. Read the limit at each `take`.',
      conclusion: 'Send it back for the leak; the rest holds.',
      auditedFiles: [{ path: 'src/pool.rs', reason: 'Keeps the connections' }],
      verification: {
        repositoryRevision: 'c0ffee',
        scope: '',
        checks: [
          {
            id: 'c1',
            kind: 'test',
            command: 'cargo test pool',
            files: [],
            status: 'failed',
            exitCode: 101,
            evidence: '1 of 32 failed',
            findingIds: ['f1'],
          },
          {
            id: 'c2',
            kind: 'lint',
            command: 'cargo clippy',
            files: [],
            status: 'passed',
            exitCode: 0,
            evidence: '',
            findingIds: [],
          },
          {
            id: 'c3',
            kind: 'typecheck',
            command: '',
            files: [],
            status: 'not_applicable',
            evidence: '',
            justification: 'The compiler does it.',
            findingIds: [],
          },
        ],
        utilities: [],
        limitations: ['The benchmark was not run.'],
      },
    },
    outcome: 'rework_required',
    evidenceValidation: 'complete',
    evidenceIssues: [],
    provenance: {
      source: 'agent',
      actor: 'auditor',
      harnessId: 'claude-code',
      providerId: 'anthropic',
      modelId: 'opus',
    },
  };
}

/**
 * A question and its answer, so that a thread doesn't open on an empty conversation. `index` is 0
 * for the user and 1 for the assistant, which picks the text and sets the times to 200 and 199
 * minutes ago; the first is also when a run starts.
 */
const talk = (id: string): AgentMessage[] =>
  (['user', 'assistant'] as const).map((role, index) => ({
    id: `${id}-${role}`,
    role,
    createdAt: now - (200 - index) * MINUTE,
    parts: [
      {
        type: 'text',
        id: `${id}-${role}-text`,
        messageID: `${id}-${role}`,
        text: index
          ? 'I have read the limiter and the report on 9 November, and wrote down what we agreed on.'
          : 'One tenant’s retries must not take the requests of all others.',
      },
    ],
  }));

/** Threads at every stage between an idea and audited work. */
export function plannedWorld(): World {
  const world = busyWorld();
  const engineering = { engineering: true } as const;
  // Ties a thread to the plan of `tls`. The thread id has to equal the `threadId` that assignment
  // gives the task with the same letter, or the task would point to a thread that isn't there.
  const worker = (id: string, title: string, status: 'executing' | 'awaiting_approval' | 'completed', ago: number) =>
    makeThread(PROJECT, `worker-${id}`, title, status, ago, {
      assignmentId: 'assignment-tls',
      assignmentRole: 'worker',
      assignmentTaskId: id,
      coordinatorThreadId: 'tls',
    });
  // The threads of other projects stay, while those of this project are replaced. Messages and
  // permissions are laid over those of busyWorld, but `plans` is written anew. `plain` gets
  // neither plan nor talk, as a thread outside the stages. `worker-g` awaits approval, so it needs
  // the permission listed under its id. The specification of `tls` is the last version alone, made
  // approved and rid of its notes.
  return {
    ...world,
    threads: [
      ...world.threads.filter(({ projectId }) => projectId !== PROJECT),
      makeThread(PROJECT, 'limits', 'Per-tenant rate limits', 'spec', 25 * MINUTE, { ...engineering, read: false }),
      makeThread(PROJECT, 'tls', 'Rotate certificates without a restart', 'executing', 50 * MINUTE, {
        ...engineering,
        assignmentId: 'assignment-tls',
        assignmentRole: 'coordinator',
      }),
      worker('e', 'wrk-larch: Watch the folder and swap on change', 'executing', 6 * MINUTE),
      worker('g', 'wrk-maple: Renew from the issuer', 'awaiting_approval', 4 * MINUTE),
      worker('j', 'wrk-spruce: Report the days left as a metric', 'executing', 2 * MINUTE),
      worker('a', 'wrk-alder: Load certificates into a store', 'completed', 40 * MINUTE),
      makeThread(PROJECT, 'status', 'A status page for tenants', 'spec', 9 * MINUTE, engineering),
      makeThread(PROJECT, 'draft', 'Share the proxy’s tests out', 'spec', 8 * MINUTE, engineering),
      makeThread(PROJECT, 'pool', 'Keep connections to upstreams open', 'spec', 4 * MINUTE, {
        ...engineering,
        auditState: 'report_ready',
        achievementGoal: 'Connections to upstreams are kept open and none is lost.',
        achievementRole: 'coordinator',
        loopIteration: 1,
      }),
      makeThread(PROJECT, 'audited', 'Log the tenant with every refusal', 'completed', 3 * MINUTE, {
        independentAudit: true,
        auditState: 'running',
        auditorThreadId: 'auditor',
      }),
      makeThread(PROJECT, 'auditor', 'audit-fern: Log the tenant', 'executing', 3 * MINUTE, {
        achievementRole: 'auditor',
        coordinatorThreadId: 'audited',
        userInputLocked: true,
      }),
      makeThread(PROJECT, 'headers', 'Headers over 16 kB', 'failed', 70 * MINUTE, engineering),
      makeThread(PROJECT, 'geo', 'Answer from the nearest region', 'planning', 3 * MINUTE, engineering),
      makeThread(PROJECT, 'plain', 'Read through the TLS session cache', 'created', 90 * MINUTE),
    ],
    messages: {
      ...world.messages,
      ...Object.fromEntries(
        ['limits', 'tls', 'status', 'draft', 'pool', 'headers', 'geo', 'audited'].map((id) => [id, talk(id)]),
      ),
    },
    permissions: {
      ...world.permissions,
      'worker-g': [
        {
          id: 'permission-maple',
          sessionId: 'session-worker-g',
          permission: 'Bash',
          patterns: [],
          metadata: { tool: 'Bash', input: { command: 'docker compose up -d test-issuer' } },
        },
      ],
    },
    plans: {
      limits: {
        ...noPlans(),
        lifecycle: run('limits', {
          selectedStages: ['spec', 'assignment'],
          completedStages: ['brainstorm', 'prd'],
          humanGate: 'spec_approval',
          resumeToken: 'one',
        }),
        prd: [prd('limits')],
        spec: specs('limits'),
      },
      tls: {
        ...noPlans(),
        lifecycle: run('tls', { completedStages: ['spec', 'assignment'] }),
        spec: specs('tls')
          .map((spec) => ({ ...spec, status: 'approved' as const, annotations: [] }))
          .slice(-1),
        assignment: [assignment('tls', 'running')],
      },
      status: {
        ...noPlans(),
        lifecycle: run('status', {
          selectedStages: ['brainstorm', 'prd'],
          humanGate: 'prototype_selection',
          resumeToken: 'two',
        }),
        brainstorm: [brainstorm('status', 'draft')],
      },
      draft: {
        ...noPlans(),
        lifecycle: run('draft', {
          selectedStages: ['assignment'],
          humanGate: 'assignment_approval',
          resumeToken: 'three',
        }),
        assignment: [assignment('draft', 'draft')],
      },
      pool: {
        ...noPlans(),
        lifecycle: run('pool', {
          selectedStages: ['achievement'],
          selection: 'none',
          completedStages: ['achievement'],
        }),
        audit: [audit('pool')],
      },
      headers: {
        ...noPlans(),
        lifecycle: run('headers', {
          selectedStages: ['prd', 'spec'],
          activeStage: 'prd',
          humanGate: 'terminal_failure',
          resumeToken: 'four',
          failure: 'The model answered three times without a complete document.',
        }),
      },
      geo: { ...noPlans(), lifecycle: run('geo', { selectedStages: ['spec', 'achievement'], activeStage: 'spec' }) },
    },
  };
}
