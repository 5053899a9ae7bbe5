/*
 * Registers the IPC handlers through which skills and MCP servers are read, updated, deleted and
 * relocated. Each handler matches the given source against a fresh list and passes the listed
 * source on to the discovery service. Without a match, reads and relocations answer null, while
 * updates and deletions answer false. The functions at the end turn raw payloads into checked
 * requests.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  CapabilityLists,
  CapabilitySource,
  McpServerContent,
  SkillRelocation,
} from '../../lib/types/tools/capability.ts';
import { assertRecord, isRecord, requireString, validateBoolean, validateEntityId } from '../../lib/validation.ts';
import { listOf, textOf } from '../../lib/wire-readers.ts';
import type { CapabilityDiscoveryService } from '../capabilities/capability-discovery-service.ts';
import type { Core } from '../core/core.ts';
import { validateMcpConnectionConfig } from './mcp-probe-target.ts';
import { resolveProjectPath } from '../chat/chat-engine/changes/turn-paths.ts';

/** Changes the skills and servers that harnesses keep by themselves, where they lie. */
export function serveCapabilityEdits(
  { ipc, chatEngine }: Core,
  discovery: CapabilityDiscoveryService,
  listAll: () => Promise<CapabilityLists>,
): void {
  /** A source names a path to overwrite or delete, so only one that the list holds right now is taken. */
  async function withListed<T>(given: unknown, act: (source: CapabilitySource) => Promise<T>): Promise<T | null> {
    // The comparison is deep and strict, so a source with one changed, extra or missing field
    // finds no match.
    const { mcp, skill } = await listAll();
    const listed = [...mcp, ...skill].find(({ source }) => isDeepStrictEqual(source, given));
    return listed ? act(listed.source) : null;
  }
  // Unlisted sources give null and failed changes give false; both come out as false.
  const changeListed = async (given: unknown, change: (source: CapabilitySource) => Promise<boolean>) =>
    (await withListed(given, change)) === true;

  ipc.handle('capabilities:readSkill', (_event, given) => withListed(given, (source) => discovery.readSkill(source)));
  // The text is checked inside the callback, so an unlisted source answers false even when the
  // instructions are invalid.
  ipc.handle('capabilities:updateSkill', (_event, given, instructions) =>
    changeListed(given, (source) => discovery.updateSkill(source, requireString(instructions, 'Skill instructions'))),
  );
  ipc.handle('capabilities:deleteSkill', (_event, given) =>
    changeListed(given, (source) => discovery.deleteSkill(source)),
  );
  ipc.handle('capabilities:relocateSkill', async (_event, given, value) => {
    if (!isRecord(given) || given['kind'] !== 'skill') throw new TypeError('A skill source is required');
    const request = relocation(value);
    // Without a project id `folder` is simply undefined. Request and project are settled before
    // the source is looked up, so a bad request throws even for an unlisted source.
    const folder = request.projectId && (await resolveProjectPath(chatEngine, request.projectId));
    return withListed(given, (source) => discovery.relocateSkill(source, request, folder));
  });
  ipc.handle('capabilities:readMcp', (_event, given) => withListed(given, (source) => discovery.readMcp(source)));
  ipc.handle('capabilities:updateMcp', (_event, given, content) =>
    changeListed(given, (source) => discovery.updateMcp(source, serverContent(content))),
  );
  ipc.handle('capabilities:deleteMcp', (_event, given) => changeListed(given, (source) => discovery.deleteMcp(source)));
}

function relocation(value: unknown): SkillRelocation {
  const request = isRecord(value) ? value : {};
  const instructions = textOf(request, 'instructions');
  if (instructions === undefined) throw new TypeError('Skill instructions are required');
  // Ids are trimmed, and blanks and non-strings drop out: `[' pi ', '', 3]` becomes `['pi']`.
  // Duplicates stay.
  const harnessIds = (listOf(request, 'harnessIds') ?? []).flatMap((id) => (typeof id === 'string' && id.trim()) || []);
  if (harnessIds.length === 0) throw new TypeError('Select at least one harness');
  // A blank project id counts as none.
  const project = textOf(request, 'projectId')?.trim();
  return { harnessIds, instructions, projectId: project ? validateEntityId(project, 'Project ID') : undefined };
}

function serverContent(value: unknown): McpServerContent {
  // `enabled` is split off so that the connection check sees the connection's fields alone, then
  // added back after its own check.
  const { enabled, ...connection } = assertRecord(value, 'MCP server');
  return { ...validateMcpConnectionConfig(connection), enabled: validateBoolean(enabled, 'MCP server enabled') };
}
