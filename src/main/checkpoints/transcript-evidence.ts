import { parseJson } from '../../lib/formats/parse-json.ts';
import { ACTIVITY_STATUSES } from '../../lib/types/agent-message.ts';
import type { ToolSource } from '../../lib/types/checkpoint.ts';
import type { Row } from '../../lib/types/database.ts';
import { isRecord } from '../../lib/validation.ts';
import { boundsOfCall, changedPathsFromTool, fileChangeSource } from './write-targets.ts';
import type { ReadToolPart } from './write-targets.ts';

export const MAX_SOURCES_PER_PATH = 4;
/** Every path of the evidence is compared with every change. */
const EVIDENCE_SUFFIX_MAX_CANDIDATES = 2_000;

/** A stored part that is a tool call. Rows of early versions or of a cut write may hold anything. */
export function toolPart(value: unknown): ReadToolPart | undefined {
  if (!isRecord(value) || value['type'] !== 'tool') return undefined;
  const { id, messageID, callID, tool, state } = value;
  if (typeof id !== 'string' || typeof messageID !== 'string' || typeof tool !== 'string' || !isRecord(state))
    return undefined;
  const { input } = state;
  const status = ACTIVITY_STATUSES.find((each) => each === state['status']);
  if (!status || !isRecord(input)) return undefined;
  // What is read here is over: a call without an end was cut off.
  const isOpen = status === 'running' || status === 'pending';
  return {
    id,
    messageID,
    callID: typeof callID === 'string' ? callID : id,
    tool,
    state: { status: isOpen ? 'aborted' : status, input },
  };
}

/** The paths that the tool calls of a turn that is over wrote, with the calls that prove it. */
export function transcriptWriteEvidence(projectPath: string, rows: readonly Row[]): Map<string, ToolSource[]> {
  const evidence = new Map<string, ToolSource[]>();
  for (const value of rows.flatMap(({ parts }) => parseParts(parts))) {
    const part = toolPart(value);
    const source = part && fileChangeSource(part);
    // An edit fails most often because somebody else has just saved the file, or is refused.
    if (!source || (part.state.status === 'error' && boundsOfCall(projectPath, part))) continue;
    for (const path of changedPathsFromTool(projectPath, part)) {
      const sources = evidence.get(path) ?? [];
      if (sources.some(({ toolPartId }) => toolPartId === source.toolPartId)) continue;
      evidence.set(path, [...sources, source].slice(-MAX_SOURCES_PER_PATH));
    }
  }
  return evidence;
}

function parseParts(parts: unknown): unknown[] {
  const value = parseJson(String(parts));
  return Array.isArray(value) ? value : [];
}

/**
 * Which changed file each path of the evidence stands for. A command that ran in a folder below the project may have been
 * read as if it ran in the project itself; it counts when only one change fits.
 */
export function alignEvidencePaths(evidencePaths: Iterable<string>, changes: ReadonlySet<string>): Map<string, string> {
  const aligned = new Map<string, string>();
  if (changes.size > EVIDENCE_SUFFIX_MAX_CANDIDATES) return aligned;
  for (const path of new Set(evidencePaths)) {
    if (path === '' || path.includes('\0')) continue;
    const [target, ...others] = changes.has(path)
      ? [path]
      : [...changes].filter((change) => change.endsWith(`/${path}`));
    if (target !== undefined && others.length === 0) aligned.set(path, target);
  }
  return aligned;
}

/** Whether one of these tools came to its end, or the file was seen to change while it ran. */
export const hasWritten = (sources: readonly ToolSource[] = []): boolean =>
  sources.some(({ status, window }) => status === 'completed' || window !== undefined);

/** The evidence of each changed file. */
export function evidenceOfChanges(
  projectPath: string,
  rows: readonly Row[],
  changes: ReadonlySet<string>,
): Map<string, ToolSource[]> {
  const evidence = transcriptWriteEvidence(projectPath, rows);
  const folded = new Map<string, ToolSource[]>();
  for (const [path, target] of alignEvidencePaths(evidence.keys(), changes)) {
    folded.set(target, [...(folded.get(target) ?? []), ...(evidence.get(path) ?? [])]);
  }
  return folded;
}

/** When the agent went on from the last step that tells of a changed file: later than that, somebody else may have written there. */
export function timesGoneOn(
  projectPath: string,
  newestFirst: readonly Row[],
  changes: ReadonlySet<string>,
): Map<string, number> {
  const times = new Map<string, number>();
  let next = Infinity;
  for (const row of newestFirst) {
    // The end of a turn that was cut off is noted without any.
    if (parseParts(row['parts']).length === 0) continue;
    for (const path of evidenceOfChanges(projectPath, [row], changes).keys())
      if (!times.has(path)) times.set(path, next);
    next = Number(row['created_at']);
  }
  return times;
}
