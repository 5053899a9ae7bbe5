/*
 * Keeps the user's agents in a JSON file, with a copy in memory for callers that cannot wait. The
 * first read fills `#agents`, importing the older single-agent file or dropping unusable rows
 * where needed. Changes run inside the store's update on freshly read rows, and the memory copy is
 * then replaced by the result. Callers that get agents receive deep copies, so editing one changes
 * neither the cache nor the file.
 */
import type { AcpAgentInput, AcpAgentStatus } from '../../lib/types/providers/acp-agent.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { pathIsAccessible, readJson } from '../base/stored-files.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import { type Log, Logger } from '../base/logger.ts';
import { isAcpAgentId, nameKey, normalizeAcpAgent, readStoredAgents } from '../agents/acp-agent-rules.ts';

const STORE_PATH = 'acp-agents.json';
/** Held the one agent that earlier versions knew. */
const LEGACY_CONFIG_PATH = 'acp-agent.json';

interface AcpAgentDocument {
  version: 1;
  /** Read with `readStoredAgents`. */
  agents: readonly unknown[];
}

/** The agents the user added, each known by its name. */
export class AcpAgentStore {
  readonly #storage: JsonStoreStorage;
  readonly #store: JsonStore<AcpAgentDocument | null>;
  readonly #log: Log;
  /**
   * `undefined` means not read yet, which differs from an empty list: `#load` reads again only in
   * the first case.
   */
  #agents: AcpAgent[] | undefined;
  /**
   * Shared by callers that arrive during a read, so they do not start a second one or a second
   * import.
   */
  #loading: Promise<AcpAgent[]> | undefined;

  constructor(storage: JsonStoreStorage, log: Log = Logger) {
    this.#storage = storage;
    this.#log = log;
    this.#store = new JsonStore(storage, {
      path: STORE_PATH,
      parse: parseDocument,
      // Null tells a store that was never written from one whose agents were all removed. Only
      // null leads to `#importLegacy`.
      empty: () => null,
      damaged: 'aside',
      log,
    });
  }

  readonly isAcpAgentId = isAcpAgentId;

  async list(): Promise<AcpAgent[]> {
    return copies(await this.#load());
  }

  /** Waits for nothing; empty until the store was read. */
  snapshot(): AcpAgent[] {
    return copies(this.#agents ?? []);
  }

  async get(id: string): Promise<AcpAgent | undefined> {
    return (await this.list()).find((agent) => agent.id === id);
  }

  /** An agent of the same name is changed, not added a second time. */
  async save(input: AcpAgentInput): Promise<void> {
    await this.#change((agents) => {
      const edited = input.id === undefined ? undefined : agents.find(({ id }) => id === input.id);
      if (input.id !== undefined && !edited) throw new Error(`No ACP agent with id ${input.id} exists`);
      // The edited agent is left out of the search, so saving it under its own name is no
      // conflict.
      const namesake = agents.find((agent) => agent !== edited && nameKey(agent.name) === nameKey(input.name));
      if (edited && namesake)
        throw new Error(`An agent named "${namesake.name}" already exists. Give this one another name.`);
      // Without an id, a namesake becomes the agent to change; with neither, the input is a new
      // agent.
      const target = edited ?? namesake;
      const saved = normalizeAcpAgent(input, target, Date.now());
      if (target) return agents.map((agent) => (agent === target ? saved : agent));
      // Only a new agent needs a free id, because a different name can lead to an id already in
      // use.
      return [...agents, { ...saved, id: freeId(saved.id, agents) }];
    });
  }

  async remove(id: string): Promise<void> {
    // Returning `undefined` for an unknown id tells the store that there is nothing to change.
    await this.#change((agents) =>
      agents.some((agent) => agent.id === id) ? agents.filter((agent) => agent.id !== id) : undefined,
    );
  }

  async statuses(): Promise<AcpAgentStatus[]> {
    const environment = await buildProcessEnvironmentAsync();
    const statuses: AcpAgentStatus[] = [];
    // Takes `env` and the timestamps out before the status leaves for the page, since variables
    // may hold secrets.
    for (const { env: _, createdAt: _created, updatedAt: _updated, ...agent } of await this.list()) {
      const resolvedPath = await resolveExecutablePathAsync(agent.command, environment);
      statuses.push({
        ...agent,
        ...(resolvedPath === undefined ? { detail: `"${agent.command}" was not found on PATH.` } : { resolvedPath }),
      });
    }
    return statuses;
  }

  // As the rest of the app asks for agents

  async ensureAcpAgentsLoaded(): Promise<void> {
    await this.#load();
  }

  currentAcpAgents(): AcpAgent[] {
    return this.snapshot();
  }

  findAcpAgent(id: string): Promise<AcpAgent | undefined> {
    return this.get(id);
  }

  acpHarnessName(id: string): string | undefined {
    // Reads memory only, so it gives `undefined` both for an unknown id and before the first load.
    return this.#agents?.find((agent) => agent.id === id)?.name;
  }

  #load(): Promise<AcpAgent[]> {
    if (this.#agents) return Promise.resolve(this.#agents);
    // Cleared once settled, whatever the outcome, so a failed read can be tried again by the next
    // caller.
    return (this.#loading ??= this.#read().finally(() => {
      this.#loading = undefined;
    }));
  }

  async #read(): Promise<AcpAgent[]> {
    try {
      const document = (await this.#store.read()) ?? (await this.#importLegacy());
      this.#agents = readStoredAgents(document?.agents ?? []);
      // Fewer agents than rows means that some were dropped, as when five rows yield two. The
      // unchanged result is written back so that the file is healed as well.
      if (document && this.#agents.length !== document.agents.length) await this.#change((agents) => agents);
      return this.#agents;
    } catch (error) {
      // The file may be readable the next time, and must not be taken for an empty one.
      this.#log.error('The added agents could not be read:', error);
      return this.#agents ?? [];
    }
  }

  /** Another instance may have changed the file, so each change starts from what it holds. */
  async #change(change: (agents: AcpAgent[]) => AcpAgent[] | undefined): Promise<void> {
    const document = await this.#store.update((stored) => {
      // Starts from the stored rows and not from `#agents`, which may be older than the file.
      const agents = change(readStoredAgents(stored?.agents ?? []));
      return agents && { version: 1, agents };
    });
    this.#agents = readStoredAgents(document?.agents ?? []);
  }

  /** Once: from then on there is a store. */
  async #importLegacy(): Promise<AcpAgentDocument | null> {
    // Looks for the file itself, because a store that exists must block the import even when it
    // yielded no document.
    const exists = await pathIsAccessible(this.#storage.resolve(STORE_PATH));
    const legacy = exists ? null : await readJson(this.#storage.resolve(LEGACY_CONFIG_PATH)).catch(() => null);
    // The old file had one agent without a list entry's id, so an empty id and, if needed, a
    // default name are filled in before the usual reader checks it.
    const [found] = isRecord(legacy)
      ? readStoredAgents([{ ...legacy, id: '', name: legacy['name'] || 'ACP agent' }])
      : [];
    if (!found) return null;
    try {
      const { name, command, args, env } = found;
      const agent = normalizeAcpAgent({ name, command, args, env }, undefined, Date.now());
      // Keeps a document that was written since the check above, rather than replacing it with the
      // imported agent.
      return await this.#store.update((document) => document ?? { version: 1, agents: [agent] });
    } catch (error) {
      this.#log.info('The agent of an earlier version could not be taken over:', error);
      return null;
    }
  }
}

function parseDocument(value: unknown): AcpAgentDocument {
  // Throwing marks the content as damaged. The rows themselves are not checked here;
  // `readStoredAgents` sorts them out later.
  if (!isRecord(value) || !Array.isArray(value['agents']))
    throw new Error('The list of added agents has a form this version does not know');
  return { version: 1, agents: value['agents'] };
}

function freeId(id: string, agents: readonly AcpAgent[]): string {
  const isTaken = (candidate: string): boolean => agents.some((agent) => agent.id === candidate);
  let free = id;
  // Counts up from 2: if acp-my-agent and acp-my-agent-2 are taken, the result is acp-my-agent-3.
  for (let number = 2; isTaken(free); number++) free = `${id}-${number}`;
  return free;
}

function copies(agents: readonly AcpAgent[]): AcpAgent[] {
  // A deep copy, as `args` and `env` would otherwise still be shared with the cache.
  return structuredClone([...agents]);
}
