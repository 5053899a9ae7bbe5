/*
 * Answers three IPC queries: the tools of a model, the servers and skills that apply in one
 * thread, and everything found across projects. The thread query merges what the harness finds on
 * disk with matching entries of the application's registry, while the full listing takes only what
 * discovery finds. One discovery service serves the queries and the edit handlers, which are
 * registered last and receive the full listing as their lookup.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { DEFAULT_AGENT_ID, PI_AGENT_ID } from '../../lib/agents.ts';
import { applicationAgentTools } from '../../lib/planning/application-tools.ts';
import type { AllCapabilities, CapabilityEntry, ContextCapabilities } from '../../lib/types/tools/capability.ts';
import type { Utility } from '../../lib/types/utility.ts';
import { validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { CapabilityDiscoveryService, mcpDetail } from '../capabilities/capability-discovery-service.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import type { Core } from '../core/core.ts';
import { scopeApplies } from '../utilities/registry/utility-matching.ts';
import { serveCapabilityEdits } from './capability-edits.ts';
import type { Utilities } from './install.ts';
import { ToolCatalogs } from './tool-catalog.ts';
import { resolveThreadPath } from '../chat/chat-engine/threads/thread-paths.ts';

/** Answers the pages' questions about the tools, servers and skills that agents have. */
export function serveCapabilityLists(core: Core, { registry, gateway }: Pick<Utilities, 'registry' | 'gateway'>): void {
  const { ipc, chatEngine, threadCreation, threadManager, projectManager, accountRegistry } = core;
  const discovery = new CapabilityDiscoveryService();
  // The served tools are passed as a function, so they are looked up when the catalogs ask and not
  // once at registration.
  const catalogs = new ToolCatalogs(chatEngine, () => applicationAgentTools(gateway.servedTools()));

  async function listContextCapabilities(
    projectId: string,
    threadId: string,
    chosen: string | undefined,
  ): Promise<ContextCapabilities> {
    // Waits for the thread's creation before reading it; without this, a thread still being set up
    // could be looked up too early.
    await threadCreation.requireReady(threadId);
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    // An explicit choice wins over the thread's own harness, and the default applies when neither
    // is set.
    const harnessId = chosen ?? thread.settings?.harnessId ?? DEFAULT_AGENT_ID;
    const [driver, native, utilities] = await Promise.all([
      chatEngine.sharedDriver(harnessId),
      resolveThreadPath(chatEngine, projectId, threadId).then((path) => discovery.discover(path, harnessId)),
      registry.list(),
    ]);
    const own = utilities
      .filter((utility) => scopeApplies(utility.scope, { projectId, threadId }) && gateway.serves(utility))
      .flatMap(registryEntry);
    // Native entries come first, so they win over registry entries of the same name when both are
    // enabled.
    const listOf = (kind: CapabilityEntry['kind']): CapabilityEntry[] =>
      firstOfEachName([...native[kind], ...own.filter((entry) => entry.kind === kind)]);
    // An agent without a record counts as loading its own servers.
    const loadsOwnServers = !agentRecord(harnessId)?.loadsAppServersOnly;
    return {
      harnessId,
      harnessName: driver?.name ?? harnessId,
      loadsOwnServers,
      // A server that is not loaded must not hide the one that is.
      mcp: loadsOwnServers ? listOf('mcp') : [...native.mcp, ...own.filter(({ kind }) => kind === 'mcp')],
      skill: listOf('skill'),
    };
  }

  async function listAllCapabilities(): Promise<AllCapabilities> {
    const projects = projectManager.listProjects().filter(hasFolderHere);
    // If the accounts cannot be listed, only their folders are missing from the result; the
    // default Pi folder is still searched.
    const accounts = await accountRegistry.list(PI_AGENT_ID).catch(() => []);
    const piFolders = accounts.map(
      (account) => accountRegistry.environment(account)['PI_CODING_AGENT_DIR']?.trim() ?? '',
    );
    // Accounts whose environment names no Pi folder became empty strings above and are dropped
    // here.
    const agentFolders = [join(homedir(), '.pi/agent'), ...piFolders.filter(Boolean)];
    const [found, ofPi, brokenFiles] = await Promise.all([
      discovery.discoverAll(projects),
      discovery.discoverPiMcp(agentFolders, projects),
      discovery.findBrokenFiles(agentFolders, projects),
    ]);
    // Names may repeat here, since nothing is merged: an entry hidden in a thread's list must
    // still be found when an edit looks up its source.
    return { mcp: [...found.mcp, ...ofPi], skill: found.skill, brokenFiles };
  }

  // Only the literal `true` forces a reload; other values count as false.
  ipc.handle('capabilities:listTools', (_, projectId, harnessId, providerId, modelId, force) =>
    catalogs.listTools(projectId, harnessId, providerId, modelId, force === true),
  );
  ipc.handle('capabilities:listContext', (_, projectId, threadId, harnessId) =>
    listContextCapabilities(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(threadId, 'Thread ID'),
      harnessId === undefined ? undefined : validateBoundedString(harnessId, 'Harness ID', 1, 64),
    ),
  );
  ipc.handle('capabilities:listAll', listAllCapabilities);
  // Edits are checked against the same function that answers `listAll`, so a source can be edited
  // exactly when a listing made now would contain it.
  serveCapabilityEdits(core, discovery, listAllCapabilities);
}

/**
 * Returns a list so that `flatMap` can drop the other kinds of utility. A skill with the id `7`
 * becomes `application:skill:7`, and an absent description leaves no key behind.
 */
function registryEntry(utility: Utility): CapabilityEntry[] {
  if (utility.kind !== 'mcp' && utility.kind !== 'skill') return [];
  const { id, name, kind, enabled, description } = utility;
  return [
    {
      id: `application:${kind}:${id}`,
      name,
      kind,
      enabled,
      origin: 'application',
      ...(description && { description }),
      ...(utility.kind === 'mcp' && { detail: mcpDetail(utility.config) }),
      source: { kind: 'registry', utilityId: id },
    },
  ];
}

/**
 * Names are compared without regard to case, and each group keeps the place of its first entry.
 * With `Git` disabled and `git` enabled, `git` is kept; if neither is enabled, the first one
 * stays.
 */
function firstOfEachName(entries: readonly CapabilityEntry[]): CapabilityEntry[] {
  return [...Map.groupBy(entries, ({ name }) => name.toLocaleLowerCase()).values()].flatMap(
    (same) => same.find(({ enabled }) => enabled) ?? same.slice(0, 1),
  );
}
