/*
 * Builds the sample world in which the assistant tests run. Small makers for assistants, threads,
 * messages, revisions and utilities fill in the common fields, and `assistedWorld` puts their
 * results on top of `busyWorld`. The parts refer to each other by plain string ids: runs name
 * their task, messages and answers are keyed by thread, and revisions and checkpoints by
 * assistant. Renaming an id therefore means renaming it in every place, and the tests also look
 * for many of the texts word for word.
 */
import type { AgentMessage, AgentPart, MessageAuthor } from '../../src/lib/types/agent-message.ts';
import type { Assistant, AssistantKnowledgeRevision } from '../../src/lib/types/assistant.ts';
import type { Utility } from '../../src/lib/types/utility.ts';
import { busyWorld, makeThread, type World } from './fixtures.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Read once when the module loads, so that times in the sample data are measured from the same
 * moment and keep their distances and order.
 */
const now = Date.now();

/**
 * Shared by `orvo` and `watch`. The fallback of `watch` spreads it and replaces only `modelId`, so
 * harness and provider stay the same.
 */
const SONNET = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'sonnet' };
/**
 * Serves as the default instructions in `makeAssistant` and also as revision 3 of `watch`. The
 * newest revision thus equals what that assistant holds now, and restoring version 2 is a visible
 * change.
 */
const KNOWLEDGE = `You are brief and name the version that you mean.

## Manner

Say first whether something is urgent. Never write more than five lines unless somebody asks.

## Work

1. Read the new advisories for every package in the lock files of \`ledger-api\`, \`atlas-web\` and \`edge-proxy\`.
2. Try each upgrade that is due on a branch of its own, and run the tests.
3. Report which ones are safe.

## Never

Merge anything, or write to anybody outside the team.`;

/**
 * `rest` is spread last and wins over every default, also with an empty string: `notes` passes
 * `knowledge: ''` and has no instructions. A key that is given as undefined erases the default as
 * well, so leave out what should keep it.
 */
export function makeAssistant(id: string, name: string, rest: Partial<Assistant> = {}): Assistant {
  return {
    id,
    name,
    scheduled: false,
    schedule: null,
    knowledge: KNOWLEDGE,
    knowledgeUpdatedAt: now - 2 * DAY,
    connections: [],
    paused: false,
    pinned: false,
    color: '#6b8afd',
    createdAt: now - 30 * DAY,
    updatedAt: now - 2 * DAY,
    ...rest,
  };
}

/**
 * The conditional type takes the parameters of `makeThread` without the first one, which is bound
 * to 'assistant' here. A change to that signature therefore reaches the calls below through the
 * type checker.
 */
const thread = (...args: Parameters<typeof makeThread> extends [string, ...infer Rest] ? Rest : never) =>
  makeThread('assistant', ...args);

/**
 * The part id follows from the message id, so a message can hold one part made by this helper
 * before ids repeat. `messageID` has to be the id of the message that the part is put in.
 */
const text = (messageID: string, words: string): AgentPart => ({
  type: 'text',
  id: `${messageID}-text`,
  messageID,
  text: words,
});
/**
 * `ago` is in milliseconds before `now`, so a larger number is an older message, and the
 * conversations below list the largest first. Creation and completion coincide, which makes every
 * message a finished one. `satisfies` checks the shape but keeps the narrower type of the literal.
 */
const said = (id: string, role: 'user' | 'assistant', ago: number, parts: AgentPart[], author?: MessageAuthor) =>
  ({
    id,
    role,
    createdAt: now - ago,
    completedAt: now - ago,
    parts,
    ...(author && { author }),
  }) satisfies AgentMessage;

/**
 * The last message of the setup talk of `notes`, with two fenced blocks: the instructions, then
 * the settings as JSON. The outer fence of the instructions has four backticks, so three inside it
 * would not end it. GitHub comes without `setup` because a utility of that name is installed
 * below, while Slack brings the words for installing it. The interview test expects these settings
 * in the saved patch, and weekday 5 at 09:00 on the card as "Weekly on Fri at 9:00 AM".
 */
const RECAP = `I look through the release notes of your tools every Friday and tell you what breaks.

\`\`\`\`knowledge
## Manner

Friendly and short.

## Work

Read the release notes of Node.js, Vite and React. List what breaks in our code.
\`\`\`\`
\`\`\`assistant
${JSON.stringify({
  name: 'Release notes',
  scheduled: true,
  scheduleName: 'Friday notes',
  schedule: { cadence: 'weekly', times: ['09:00'], weekdays: [5] },
  connections: [{ name: 'GitHub' }, { name: 'Slack', setup: 'Install the Slack server and ask me for its token.' }],
  delivery: { channel: 'slack', target: '#frontend' },
  priority: { timeliness: 'this-week', impact: 'team' },
})}
\`\`\``;

/**
 * The counts are derived from the text, so they cannot drift from it. Blank lines are not counted:
 * "Read the advisories.", "## Work" and "Report what is new." with an empty line between them give
 * 3 lines, 50 characters and the first line as excerpt. The id is built from `sequence`, and the
 * restore test expects `version-2`. `label` is left out entirely when there is none.
 */
const revision = (
  sequence: number,
  cause: AssistantKnowledgeRevision['cause'],
  ago: number,
  knowledge: string,
  label?: string,
) => ({
  id: `version-${sequence}`,
  assistantId: 'watch',
  sequence,
  cause,
  ...(label && { label }),
  characters: knowledge.length,
  lines: knowledge.split('\n').filter(Boolean).length,
  excerpt: knowledge.split('\n', 1)[0] ?? '',
  createdAt: now - ago,
  knowledge,
});

/**
 * The id is what a connection names in `utilityId`: the utility `github` matches the connection of
 * `watch`. Slack has no utility here, and its connection carries an empty `utilityId` and a text
 * for the setup.
 */
const utility = (id: string, name: string): Utility => ({
  id,
  name,
  kind: 'mcp',
  description: '',
  enabled: true,
  activation: 'on_demand',
  scope: { level: 'global' },
  config: { transport: 'http', url: 'https://mcp.example.com' },
  credentials: [],
  harnessBindings: [],
  appOwned: false,
  createdAt: now,
  updatedAt: now,
});

/** Orvo and four assistants: one at work by the clock, one that runs now, one that rests, one that is being set up. */
export function assistedWorld(): World {
  // The base world stays underneath: its threads come first and its messages are spread before the
  // new ones, so a conversation with the same key would be replaced. `texts` and `assistants` are
  // set outright instead of merged.
  const world = busyWorld();
  // Ties tasks, runs and the setup talk to `watch`. The tests open that assistant most, so its
  // threads cover the variety of states.
  const ofWatch = { assistantId: 'watch' };
  // `ago` tells when the run began and `took` how long it lasted. For `run-1` that is 4 hours and
  // 221 seconds, so its last activity lies 14,400,000 - 221,000 = 14,179,000 ms back. `rest` comes
  // last, which lets `run-2` move to the task `upgrades` and `run-3` turn into a failed run.
  const run = (id: string, ago: number, took: number, rest: object = {}) =>
    thread(id, 'Run', 'completed', ago, {
      ...ofWatch,
      assistantTaskId: 'advisories',
      lastActivity: now - ago + took,
      ...rest,
    });
  // Repeats the name, icon and colour of the assistant `watch`, which takes its colour from the
  // default in `makeAssistant`. Messages carry their author as data of their own, so a change
  // there has to be made here too.
  const watchAuthor = { assistantId: 'watch', name: 'Dependency watch', iconType: 'shield', color: '#6b8afd' };
  // Some values depend on each other. The daily times 00:00 and 23:59 of `watch` leave one time
  // behind and one ahead at nearly any hour the tests run. `run-4` has both an error and an
  // answer, which the page joins to "Not delivered to Slack. Nothing new". The dispatch in Orvo's
  // conversation names `run-1` in its output, and the reply that follows names it as its author's
  // thread, so both lead to the same run.
  return {
    ...world,
    threads: [
      ...world.threads,
      thread('orvo', 'Orvo', 'completed', 20 * MINUTE, {
        assistantId: 'orvo',
        pinned: true,
        titleSource: 'manual',
        groupParticipants: ['orvo'],
        groupTitle: 'Orvo',
        read: false,
      }),
      thread('orvo-2', 'Plan the offsite', 'completed', 2 * DAY, {
        assistantId: 'orvo',
        pinned: true,
        groupParticipants: ['orvo'],
        groupTitle: 'Plan the offsite',
      }),
      thread('watch-setup', 'Getting started', 'completed', 2 * DAY, {
        ...ofWatch,
        assistantGettingStarted: true,
        pinned: true,
      }),
      thread('advisories', 'Look for advisories in all lock files', 'created', 20 * DAY, ofWatch),
      thread('upgrades', 'Try the minor upgrades of ledger-api', 'created', 20 * DAY, ofWatch),
      thread('unmaintained', 'List packages that nobody maintains', 'completed', 9 * DAY, {
        ...ofWatch,
        scheduled: false,
      }),
      run('run-1', 4 * HOUR, 221_000, { read: false }),
      run('run-2', 5 * HOUR, 668_000, { assistantTaskId: 'upgrades' }),
      run('run-3', 2 * DAY, 30_000, { status: 'failed', lastError: 'build-box did not answer' }),
      run('run-4', 3 * DAY, 72_000, { lastError: 'Not delivered to Slack' }),
      thread('tickets', 'Count the closed tickets', 'created', 9 * DAY, { assistantId: 'digest' }),
      thread('run-5', 'Run', 'executing', 48_000, { assistantId: 'digest', assistantTaskId: 'tickets' }),
      thread('notes-setup', 'Getting started', 'completed', 3 * MINUTE, {
        assistantId: 'notes',
        assistantGettingStarted: true,
        pinned: true,
      }),
    ],
    texts: {
      'reports/2025-11-18-080341-a1b2c3.md':
        '# One advisory needs an upgrade\n\n- Run: Nov 18, 2025, 8:03 AM\n- Status: Completed\n\n---\n\n`undici` 6.20 leaks request headers across redirects.\n',
      'reports/2025-11-11-080112-d4e5f6.md': '# Upgrades of November\n\n- Status: Completed\n\n---\n\nFour are safe.\n',
    },
    messages: {
      ...world.messages,
      orvo: [
        said('hello', 'user', HOUR, [text('hello', 'Can somebody look whether the new Fastify is safe for us?')]),
        said('handed', 'assistant', HOUR - 5_000, [
          {
            type: 'tool',
            id: 'dispatch',
            messageID: 'handed',
            callID: 'dispatch',
            tool: 'mcp__utilities__tdl_orchestrate_dispatch',
            state: {
              status: 'completed',
              input: { title: 'Is Fastify 5.2 safe for us?', assistantId: 'watch', prompt: 'Look at Fastify 5.2.' },
              output: JSON.stringify({ threadId: 'run-1', projectId: 'assistant', status: 'running' }),
              time: { start: now - HOUR, end: now - HOUR + 900 },
            },
          },
          text('handed', '<assistant_result>Dependency watch looks into it.</assistant_result>'),
        ]),
        said(
          'orvo-delegation-run-1',
          'assistant',
          20 * MINUTE,
          [
            text(
              'orvo-delegation-run-1',
              'Yes. All 214 tests pass with 5.2, and nothing of ours uses what it removed.\n\n@thread:run-1',
            ),
          ],
          { ...watchAuthor, projectId: 'assistant', threadId: 'run-1' },
        ),
      ],
      'run-1': [
        said('run-ask', 'user', 4 * HOUR, [
          text('run-ask', 'Run this task now as Dependency watch: Look for advisories in all lock files'),
        ]),
        said('run-answer', 'assistant', 3.9 * HOUR, [
          text(
            'run-answer',
            'I compared the lock files. <assistant_result>**One advisory needs an upgrade this week**: `undici` 6.20 leaks request headers across redirects. 6.21 fixes it, and our tests pass with it.</assistant_result>',
          ),
        ]),
      ],
      'notes-setup': [
        said('begin', 'user', 10 * MINUTE, [
          text('begin', 'Getting started'),
          {
            type: 'user-presentation',
            id: 'begin-did',
            messageID: 'begin',
            presentation: { action: 'Getting started' },
          },
        ]),
        said('ask-notes', 'user', 5 * MINUTE, [
          text('ask-notes', 'Every Friday at nine, to the frontend channel in Slack. Keep it short.'),
        ]),
        said('recap', 'assistant', 3 * MINUTE, [text('recap', RECAP)]),
      ],
    },
    assistants: {
      list: [
        makeAssistant('orvo', 'Orvo', {
          builtin: true,
          color: '#71717a',
          description: 'Your orchestrator. Tell Orvo what you want done and it puts the work in the right hands.',
          agents: { primary: SONNET, fallbacks: [] },
        }),
        makeAssistant('watch', 'Dependency watch', {
          description:
            'Reads the advisories and new releases for our three repositories, tries each upgrade that is due, and says which ones are safe.',
          iconType: 'shield',
          scheduled: true,
          scheduleName: 'Twice a day',
          schedule: { cadence: 'daily', times: ['00:00', '23:59'] },
          scheduleUpdatedAt: now - 20 * DAY,
          agents: { primary: SONNET, fallbacks: [{ ...SONNET, modelId: 'opus' }] },
          connections: [
            { utilityId: 'github', label: 'GitHub', kind: 'mcp' },
            { utilityId: '', label: 'Slack', required: true, setup: 'Install the Slack server.' },
          ],
          delivery: { channel: 'in-app' },
          priority: { timeliness: 'today', impact: 'team' },
          sortOrder: 1,
        }),
        makeAssistant('digest', 'Support digest', { sortOrder: 2, color: '#5fa38f' }),
        makeAssistant('invoices', 'Invoice reminders', {
          paused: true,
          scheduled: true,
          schedule: { cadence: 'weekdays', times: ['09:00'] },
          sortOrder: 3,
        }),
        makeAssistant('notes', 'Release notes', { knowledge: '', sortOrder: 4, scheduled: false }),
      ],
      skipped: [],
      revisions: {
        watch: [
          revision(3, 'edit', 2 * DAY, KNOWLEDGE),
          revision(
            2,
            'restore',
            9 * DAY,
            'Read the advisories.\n\n## Work\n\nReport what is new.',
            'Restored version 1',
          ),
          revision(1, 'setup', 20 * DAY, 'Read the advisories.\n\n## Work\n\nReport what is new.'),
        ],
      },
      answers: {
        'run-1': 'One advisory needs an upgrade this week: undici 6.20 leaks request headers across redirects.',
        'run-2': '4 upgrades pass, 1 breaks the CSV export',
        'run-4': '**Nothing** new',
      },
      checkpoints: { notes: '- Looks through release notes\n- Every Friday at 9:00\n- Still open: where reports go' },
      utilities: [utility('github', 'GitHub'), utility('linear', 'Linear')],
    },
  };
}
