import type { AcpAgentSettings } from '../../src/lib/types/providers/acp-agent.ts';
import type { RateLimitWindow } from '../../src/lib/types/providers/account-usage.ts';
import type { HarnessAccount, TerminalHandoff } from '../../src/lib/types/harness.ts';
import { providerRecord } from '../support/provider-record.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/**
 * `rest` is spread last, so it can replace a default: the private account becomes 'managed' and is
 * created at 2 instead of 1.
 */
const account = (
  id: string,
  harnessId: string,
  providerId: string,
  providerName: string,
  label: string,
  rest: Partial<HarnessAccount> = {},
): HarnessAccount => ({
  id,
  harnessId,
  providerId,
  providerName,
  label,
  containerKind: 'legacy-default',
  createdAt: 1,
  updatedAt: 1,
  ...rest,
});
/**
 * Arguments are passed one by one and gathered into an array, so nothing has to be split at
 * spaces.
 */
const handoff = (title: string, command: string, ...args: string[]): TerminalHandoff => ({
  kind: 'terminal',
  title,
  command,
  args,
});

const HOUR = 3_600_000;
/**
 * Makes the two windows that both accounts have: 300 minutes are five hours and 10,080 are seven
 * days. `resetsIn` is a span in milliseconds and moves the short window alone; the weekly one is
 * reset 60 hours from now.
 */
const limitsAt = (fiveHours: number, week: number, resetsIn: number): RateLimitWindow[] => [
  {
    id: 'five_hour',
    label: '5-hour limit',
    usedPercent: fiveHours,
    windowMinutes: 300,
    resetsAt: Date.now() + resetsIn,
  },
  {
    id: 'seven_day',
    label: 'Weekly limit',
    usedPercent: week,
    windowMinutes: 10_080,
    resetsAt: Date.now() + 60 * HOUR,
  },
];
/**
 * Keyed by account id, which is how `agent:refreshAccountUsage` looks them up; an id without an
 * entry gets an empty list there. The times are reckoned once, when the module is loaded. The
 * private account stands at 100 percent, a limit that is used up, while the work account has a
 * third window for a single model.
 */
const limits: Record<string, RateLimitWindow[]> = {
  work: [
    ...limitsAt(62, 44, 2 * HOUR),
    {
      id: 'seven_day_opus',
      label: 'Weekly opus limit',
      usedPercent: 83,
      windowMinutes: 10_080,
      model: 'opus',
      resetsAt: Date.now() + 60 * HOUR,
    },
  ],
  private: limitsAt(100, 71, HOUR),
};

/** Installs, sign-ins and the agents that the person added. */
export function harnessAnswers(standIn: StandIn): Handlers {
  // Replaced by a new object on update, so a record that was handed out before keeps its old
  // values.
  let mine = providerRecord({
    id: 'tdl-mine',
    harnessId: 'codex',
    baseURL: 'https://models.example.com/v1',
    usagePath: '/status',
    apiKeyRef: 'mine',
  });
  // Deleting flips this and leaves the record itself alone.
  let isMineThere = true;
  const { world } = standIn;
  let accounts = [
    account('work', 'claude-code', 'anthropic', 'Anthropic', 'Work', { isDefault: true }),
    account('private', 'claude-code', 'anthropic', 'Anthropic', 'Private', { containerKind: 'managed', createdAt: 2 }),
  ];
  // One object for as long as these answers live: saving and removing replace its `agents` list
  // and return the same object.
  const added: AcpAgentSettings = {
    agents: [],
    knownAgents: [
      {
        name: 'Gemini CLI',
        command: 'gemini',
        args: ['--acp'],
        updateCommand: 'npm install -g @google/gemini-cli@latest',
      },
    ],
  };
  // An unknown id yields a fresh account with empty fields instead of undefined. Renaming or
  // hiding it therefore gives an answer, but adds nothing to `accounts`.
  const find = (id: string) => accounts.find((each) => each.id === id) ?? account(id, '', '', '', '');
  return {
    'harnessUpdates:checkAll': () => [
      { harnessId: 'claude-code', state: 'update_available', currentVersion: '2.1.14', latestVersion: '2.2.0' },
    ],
    'harnessUpdates:check': (harnessId) => ({ harnessId, state: 'current' }),
    'harnessUpdates:handoff': () => handoff('Update Claude Code', 'claude', 'update'),
    'harnessInstall:getInfo': (harnessId) => ({ harnessId, pageUrl: 'https://example.org', methods: ['npm'] }),
    'harnessInstall:handoff': () => handoff('Install Antigravity', 'npm', 'install', '-g', 'agy'),
    'providers:getManifest': () => ({ pi: { loadsAgentsMd: true, manualCompaction: true, multipleAccounts: false } }),
    'baseUrlProviders:list': () => (isMineThere ? [mine] : []),
    'baseUrlProviders:delete': () => {
      isMineThere = false;
      return true;
    },
    'baseUrlProviders:update': (_harnessId, _id, { baseURL = mine.baseURL, headers = mine.headers, removeApiKey }) => {
      // An address or headers that weren't given fall back to the present ones through the
      // defaults in the parameters. The spread makes a copy first, so the `delete` below takes the
      // key from the new record and not from one that was returned earlier.
      mine = { ...mine, baseURL, ...(headers && { headers }) };
      if (removeApiKey) delete mine.apiKeyRef;
      return mine;
    },
    'baseUrlProviders:fetchModels': () => [{ id: 'large-9', name: 'Large 9' }],
    'baseUrlProviders:fetchUsage': (harnessId, providerId) => ({
      harnessId,
      providerId,
      source: 'https://models.example.com/status',
      rateLimits: [{ id: 'custom:0', label: 'Daily', usedPercent: 25 }],
    }),
    'harnessAutoUpdate:list': () => world.keptCurrent,
    'harnessAutoUpdate:set': ({ harnessId, value }) => {
      world.keptCurrent[harnessId] = value;
    },
    'agent:refreshAccountUsage': ({ harnessId = '', providerId = '', accountId = '' }) =>
      limits[accountId]
        ? [{ harnessId, providerId, accountId, rateLimits: limits[accountId], bankedResets: { availableCount: 2 } }]
        : [],
    'agent:activateBankedReset': () => null,
    'agent:retry': () => undefined,
    'agent:restartHarnessRuntime': (harnessId) => ({ harnessId, restarted: true, interruptedSessions: 0 }),
    'providerAccounts:list': (harnessId) =>
      accounts.filter((each) => harnessId === undefined || each.harnessId === harnessId),
    'providerAccounts:listOffered': () => [{ id: 'anthropic', name: 'Anthropic', modelCount: 1, authenticated: false }],
    'providerAccounts:setApiKey': () => undefined,
    'providerAccounts:beginLogin': (harnessId) => ({
      ...handoff('Sign in to Codex CLI', 'codex', 'login'),
      ...(harnessId === 'claude-code' && { accountId: 'pending' }),
    }),
    'providerAccounts:getAuthStatus': () => ({ capabilities: null, state: 'unsupported', accounts: [], detail: '' }),
    'providerAccounts:discardPending': () => undefined,
    'providerAccounts:logout': () => undefined,
    'providerAccounts:remove': (id) => {
      accounts = accounts.filter((each) => each.id !== id);
      return true;
    },
    'providerAccounts:rename': (id, label) => Object.assign(find(id), { label }),
    'providerAccounts:setHidden': (id, hidden) => Object.assign(find(id), { hidden }),
    'providerAccounts:activate': () => undefined,
    'providerAccounts:setDefault': (id) => {
      // The mark is taken from all accounts before one gets it, so there are never two defaults
      // among them.
      for (const each of accounts) delete each.isDefault;
      return Object.assign(find(id), { isDefault: true as const });
    },
    'acpAgents:list': () => added,
    'acpAgents:save': ({ name, command, args = [], updateCommand }) => {
      // The id is derived from the name: 'Mine' becomes 'acp-Mine'. Saving under the same name
      // thus replaces the agent, and a new name adds one.
      const agent = { id: `acp-${name}`, name, command, args, enabled: true, ...(updateCommand && { updateCommand }) };
      // The old entry with this id is filtered out before the new one goes to the end, so saving
      // twice leaves one.
      added.agents = [...added.agents.filter((each) => each.id !== agent.id), agent];
      // The same replacement in the world's list, under the same id. Both lists have to change
      // together, or an agent would be known in one place and missing in the other.
      world.harnesses = [
        ...world.harnesses.filter((each) => each.id !== agent.id),
        {
          id: agent.id,
          name,
          command,
          integration: 'ready',
          supportsCustomProviders: false,
          supportsManualCompaction: false,
          transport: 'acp',
          status: 'available',
          resolvedPath: `/usr/bin/${command}`,
        },
      ];
      return added;
    },
    'acpAgents:remove': (id) => {
      // Removes from both lists, as saving wrote to both. An id that isn't there changes nothing.
      added.agents = added.agents.filter((each) => each.id !== id);
      world.harnesses = world.harnesses.filter((each) => each.id !== id);
      return added;
    },
    'acpAgents:authStatus': () => ({
      state: 'unauthenticated',
      accounts: [],
      methods: [{ id: 'browser', name: 'In the browser', description: 'Opens a page of the maker' }],
    }),
    'acpAgents:authenticate': () => ({ state: 'authenticated', accounts: [], methods: [] }),
  };
}
