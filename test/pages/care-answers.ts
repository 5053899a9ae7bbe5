/*
 * Answers the channels for storage, cleanup, archive, usage, notifications, editors and cloning in
 * the page tests. Calling `careAnswers` creates the storage areas, exclusions, last run and inbox
 * anew, and the handlers close over them, so changes last as long as that one set of handlers.
 * Handlers that change the cleanup state also emit it, built by the same `cleanup` function that
 * answers the query. The threads, utilities and settings come from `standIn`, and the usage report
 * is fixed apart from its dates and range.
 */
import type { AdmissionDecision } from '../../src/lib/types/admission.ts';
import type { InboxNotification } from '../../src/lib/types/notification.ts';
import type { StorageAreaUsage } from '../../src/lib/types/storage-area.ts';
import type { TdlCleanupExclusion, TdlCleanupSummary } from '../../src/lib/types/tdl-cleanup.ts';
import type { UsageGroup } from '../../src/lib/types/providers/usage-report.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/**
 * Sizes are counted in steps of 1,024, so 1.4 * GB is not a whole number of bytes.
 */
const MB = 1_048_576;
const GB = 1_024 * MB;
const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/**
 * Both resources are short: 1 percent of the processor is free, and 0.2 GB of memory lies under
 * the floor of 2 GB. The gate answers with it when a test lets `agent:sendPrompt` fail with a
 * message that contains "memory", so the gate and the failure tell the same story.
 */
const NO_ROOM: AdmissionDecision = {
  action: 'queue',
  reason: 'cpu-and-memory-short',
  cpuAvailablePercent: 1,
  memoryAvailableBytes: 0.2 * GB,
  memoryFloorBytes: 2 * GB,
  totalMemoryBytes: 32 * GB,
  sampledAt: 0,
};

/**
 * Without an action the area has nothing to press, as with the project data. `action` and
 * `actionLabel` belong together, so give both or neither.
 */
const area = (
  id: StorageAreaUsage['id'],
  label: string,
  detail: string,
  bytes: number,
  action: StorageAreaUsage['action'] = null,
  actionLabel: string | null = null,
): StorageAreaUsage => ({ id, label, detail, bytes, files: 9, action, actionLabel });
/**
 * `estimatedUsd` is a part of `costUsd`, not an addition to it. The groups by harness, model and
 * project each add up to the totals of the report: 900 + 384 = 1,284 events, and 48.30 + 12.88 =
 * 61.18 dollars. Change one figure and the others have to follow.
 */
const group = (id: string, events: number, tokens: number, costUsd: number, estimatedUsd = 0): UsageGroup => ({
  id,
  events,
  tokens,
  costUsd,
  estimatedUsd,
});
/**
 * The id is derived from the thread, so two entries for one thread would be dismissed together.
 */
const newsOf = (threadId: string, title: string, body: string): InboxNotification => ({
  id: `news-${threadId}`,
  kind: 'completed',
  title,
  body,
  projectId: 'ledger-api',
  threadId,
  source: 'project',
  projectName: 'ledger-api',
  timestamp: Date.now() - 3 * DAY,
});
/**
 * Swedish dates are written as year-month-day, which gives a sortable key in the local time zone,
 * where `toISOString` would give the day in UTC. The usage report leaves out some days, such as 4
 * and 5, so its chart has gaps. Its figures follow from the offset: day 3 has 2 + 21 % 9 = 5
 * million tokens and costs 1 + 15 % 6 = 4 dollars.
 */
const dayAgo = (days: number) => new Intl.DateTimeFormat('sv').format(Date.now() - days * DAY);

/** What the app keeps of its own, and what agents have used. */
export function careAnswers(standIn: StandIn): Handlers {
  const { world } = standIn;
  // The objects are changed by `storageManager:clear`, and the total is summed anew on each query,
  // so clearing the caches lowers it by 1.4 GB.
  const areas = [
    area(
      'database',
      'Database',
      'Threads, messages, projects and settings. Compacting hands free pages back to disk.',
      812 * MB,
      'vacuum',
      'Compact',
    ),
    area(
      'caches',
      'Caches',
      'Browser caches, the search index, prepared playback copies and build scratch. All of it rebuilds itself.',
      1.4 * GB,
      'delete',
      'Clear caches',
    ),
    area(
      'logs',
      'Logs',
      'Durable diagnostics the app writes per day, one folder per day.',
      38 * MB,
      'delete',
      'Delete logs',
    ),
    area(
      'workspaces',
      'Conversation workspaces',
      'Files and scratch the app keeps per chat, assistant and browser tab. TDL Cleanup removes what went stale instead of everything.',
      96 * MB,
      'cleanup',
      'Clean up',
    ),
    area(
      'projects',
      'Project data',
      'Earlier versions of changed files for Undo, design history and attachments. Deleting a thread removes the versions that only it needs, removing a project all of its data.',
      4.2 * GB,
    ),
  ];
  // Paths are kept relative to the `.tdl` folder, while the page sends them with that prefix.
  let exclusions: TdlCleanupExclusion[] = [
    { projectId: 'ledger-api', scopeBucketId: 'default', path: 'tmp/incident-4417', createdAt: 0 },
  ];
  let lastRun: TdlCleanupSummary = {
    runId: 'last',
    origin: 'scheduled',
    phase: 'completed',
    startedAt: 0,
    finishedAt: Date.now() - 5 * HOUR,
    targetsSwept: 3,
    entriesRemoved: 128,
    bytesRemoved: 44 * MB,
  };
  // The spread entry overrides `kind`, and `as const` keeps it the literal 'error' where a plain
  // string would not fit the type.
  let inbox = [
    newsOf('cents', 'ledger-api Done', 'Round invoice totals finished in ledger-api.'),
    newsOf('old-audit', 'ledger-api Done', 'Audit the refunds finished in ledger-api.'),
    {
      ...newsOf('old-import', 'ledger-api hit an error', 'The bank’s file could not be read.'),
      kind: 'error' as const,
    },
  ];
  // A function and not an object, because `lastRun` and `exclusions` are replaced rather than
  // changed, and a stored object would go on showing the old ones. The next run is a day after the
  // last: finished 5 hours ago, it is due in 19.
  const cleanup = () => ({
    retentionDays: standIn.config.tdlCleanupRetentionDays,
    nextRunAt: lastRun.finishedAt + DAY,
    running: false,
    lastRun,
    exclusions,
  });
  // An archive search splits the query at spaces and wants every word in the title or the project
  // id. The empty query splits into one empty word, which every text contains, so all archived
  // threads are listed. Tabs other than `threads` are empty.
  return {
    'system:threadResourceGate': () => ({
      wait: standIn.failing.get('agent:sendPrompt')?.includes('memory') ? NO_ROOM : null,
      target: { kind: 'device' },
    }),
    'storageManager:usage': () => ({
      totalBytes: areas.reduce((sum, { bytes }) => sum + bytes, 0),
      reclaimableBytes: 1.5 * GB,
      areas,
      folders: [
        { path: '/home/ada/.config/hollowmere/reroruv', detail: 'All that you have made.', bytes: 3 * GB },
        { path: '/home/ada/.cache/reroruv', detail: 'The installed program.', bytes: 336 * MB },
      ],
      measuredAt: Date.now(),
      clearing: [],
    }),
    'storageManager:clear': (target) => {
      const found = areas.find((each) => each.id === target);
      // Read before the area is set to zero, or the answer would report nothing freed. Clearing
      // the same area twice frees 0 bytes the second time, and so does an unknown target.
      const freedBytes = found?.bytes ?? 0;
      if (found) found.bytes = 0;
      return { target, freedBytes, removedFiles: 9 };
    },
    'storageManager:vacuum': () => ({ ok: true, freedBytes: 12 * MB }),
    'storageManager:reveal': () => true,
    'tdlCleanup:state': cleanup,
    'tdlCleanup:run': () => {
      // The new summary is in place before the event is sent, since `cleanup` reads it. Fields not
      // named here stay as they were in the last run.
      lastRun = { ...lastRun, origin: 'manual', finishedAt: Date.now(), entriesRemoved: 7, bytesRemoved: 3 * MB };
      // Delayed so that the caller has its answer before the news of the finished run arrives. The
      // state is built when the timer fires, so a change made within those 50 ms is included.
      setTimeout(() => standIn.emit('tdlCleanup:stateChanged', cleanup()), 50);
      return { runId: 'next', started: true };
    },
    'tdlCleanup:toggleExclusion': ({ path, ...mount }) => {
      // The prefix is added for the comparison: the stored `tmp/incident-4417` matches
      // `.tdl/tmp/incident-4417` from the page.
      const others = exclusions.filter((each) => `.tdl/${each.path}` !== path);
      // Equal lengths mean that nothing was taken out, so the path was not excluded before and is
      // added now. A shorter list means that it was, and the toggle has just removed it.
      const excluded = others.length === exclusions.length;
      // `mount` is the rest of the request and names the project and scope. The slice cuts the
      // five characters of `.tdl/`, which brings the path back to the stored form.
      exclusions = excluded ? [...exclusions, { ...mount, path: path.slice('.tdl/'.length), createdAt: 0 }] : others;
      // Has to follow the assignment above, as the state that is sent reads `exclusions`.
      standIn.emit('tdlCleanup:stateChanged', cleanup());
      return { excluded, exclusions };
    },
    'archive:list': (tab, _offset, query = '') =>
      tab === 'threads'
        ? world.threads
            .filter((thread) => thread.archived)
            .filter(({ title, projectId }) =>
              query.split(' ').every((word) => `${title} ${projectId}`.toLowerCase().includes(word)),
            )
            .map(({ id, title, projectId }) => ({
              kind: 'thread',
              id,
              name: title,
              projectId,
              ownerName: projectId,
              archivedAt: Date.now() - 3 * DAY,
            }))
        : [],
    'account:getLocalUsage': (range) => ({
      range,
      totals: {
        events: 1_284,
        tokens: 92_400_000,
        costUsd: 61.18,
        estimatedUsd: 12.88,
        uncounted: 3,
        uncachedInput: 9_100_000,
        cachedInput: 78_000_000,
        cacheWrite: 3_000_000,
        output: 2_300_000,
        reasoning: 400_000,
        failures: 9,
        durationMs: 31 * HOUR,
      },
      coverage: { knownUsd: 48.3, estimatedUsd: 12.88, unavailableEvents: 46, totalEvents: 1_284 },
      pricesOf: '2026-12-11',
      efficiency: {
        turns: 212,
        costPerTurnUsd: 0.29,
        tokensPerTurn: 435_000,
        outputTokensPerTurn: 10_800,
        durationPerTurnMs: 526_000,
        cachedInputShare: 0.87,
        successShare: 0.94,
      },
      days: [0, 1, 2, 3, 6, 7, 8, 9, 10, 13, 14, 15, 17, 20, 21, 22, 23, 24, 28].map((days) => ({
        day: dayAgo(days),
        events: 40,
        tokens: 1_000_000 * (2 + ((days * 7) % 9)),
        costUsd: 1 + ((days * 5) % 6),
        estimatedUsd: days % 2,
      })),
      harnesses: [group('claude-code', 900, 71_000_000, 48.3), group('codex', 384, 21_400_000, 12.88, 12.88)],
      providers: [],
      models: [
        { ...group('opus', 640, 58_000_000, 44.1), harnessId: 'claude-code', providerId: 'anthropic' },
        { ...group('gpt', 384, 21_400_000, 12.88, 12.88), harnessId: 'codex', providerId: 'openai' },
        { ...group('sonnet', 260, 13_000_000, 4.2), harnessId: 'claude-code', providerId: 'anthropic' },
      ],
      projects: [
        { ...group('ledger-api', 800, 60_000_000, 41), name: 'ledger-api' },
        { ...group('edge-proxy', 484, 32_400_000, 20.18), name: 'edge-proxy' },
      ],
      features: [],
      utilities: [],
      designQuality: [],
      activity: { range, days: [] },
    }),
    'utilities:list': () => [
      ...standIn.world.assistants.utilities,
      {
        id: 'descriptor',
        kind: 'image_descriptor',
        name: 'Image descriptor',
        description: 'Describes a picture in words.',
        config: { harnessId: '', providerId: '', modelId: '' },
        enabled: true,
        activation: 'on_demand',
        scope: { level: 'global' },
        credentials: [],
        harnessBindings: [],
        appOwned: true,
        createdAt: 0,
        updatedAt: 0,
      },
    ],
    'account:clearLocalUsage': () => ({ agentResponses: 1_284, utilities: 0 }),
    'notification:listInbox': () => ({ notifications: inbox, dismissed: [] }),
    'notification:dismissInbox': (id) => {
      // Replaces the list, and the inbox query reads the variable at each call. An id that is not
      // there changes nothing.
      inbox = inbox.filter((news) => news.id !== id);
    },
    'notification:clearInbox': () => {
      inbox = [];
    },
    'notification:getPermissionStatus': () => ({ platform: 'other' }),
    'notification:test': () => ({ status: 'shown', message: 'The test notification was shown.' }),
    'diagnostics:export': () => '/home/maria/reroruv-diagnostics.json',
    'shell:revealExternalPath': () => true,
    'editors:detect': () => [
      { id: 'system', name: 'System default', available: true },
      { id: 'vscode', name: 'VS Code', available: true },
      { id: 'zed', name: 'Zed', available: true },
      { id: 'vim', name: 'Vim', available: false },
    ],
    'editors:getPreferred': () => standIn.config.preferredEditor || null,
    'editors:setPreferred': (id) => {
      // Kept in the shared settings, where `editors:getPreferred` reads it and turns an empty
      // choice into null.
      standIn.config.preferredEditor = id;
    },
    'dialog:pickCloneDestination': () => '/home/maria/code',
    'git:cloneHandoff': ({ url, destination }) => {
      // The last part of the address without its ending: one that ends in `/ledger-api.git` gives
      // `ledger-api`.
      const repoName = url.split('/').at(-1)?.replace('.git', '') ?? 'repo';
      // A folder that was picked is used as it is. With null or undefined the clone goes to a
      // folder named after the repository.
      const target = destination ?? `/home/maria/.config/clones/${repoName}`;
      // Nothing is cloned here, the page gets the command to hand on. The `--` ends git's options,
      // so what follows is read as address and folder even when it begins with a dash.
      return { command: 'git', args: ['clone', '--', url, target], destination: target, repoName };
    },
  };
}
