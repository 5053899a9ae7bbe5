/*
 * Keeps a pull request's agent assignments as files under `.tdl/git/pr/<number>` in the project.
 * Creation writes a JSON sidecar and returns the path where the agent is to put its Markdown
 * report. There is no index: each read lists the folder again and pairs the two files by the id in
 * their names, so either file alone still counts as an assignment. The report list and the
 * summaries share one reader and depend on its order, newest first.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { PR_AGENT_ASSIGNMENT_KINDS } from '../../lib/github/github-lists.ts';
import type {
  PrAgentAssignmentHandle,
  PrAgentAssignmentInput,
  PrAgentAssignmentSummary,
  PrAgentReport,
} from '../../lib/types/source-control/pull-request.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';
import { oneOf, readId, readString } from '../../lib/formats/payload.ts';

/**
 * The id lands in group 1 for a report and in group 2 for a sidecar: `report-odd.md` and
 * `assignment-odd.json` both give `odd`.
 */
const ASSIGNMENT_FILE = /^(?:report-([\w-]+)\.md|assignment-([\w-]+)\.json)$/;
/** From when a pull request had one assignment at most. */
const LEGACY = { id: 'legacy', report: 'review.md', sidecar: 'thread.json' };

const folderOf = (projectPath: string, pullNumber: number): string =>
  join(projectPath, '.tdl/git/pr', String(pullNumber));
const reportName = (id: string): string => (id === LEGACY.id ? LEGACY.report : `report-${id}.md`);
const sidecarName = (id: string): string => (id === LEGACY.id ? LEGACY.sidecar : `assignment-${id}.json`);

/** Records that a thread works on a pull request. The report is for its agent to write. */
export async function createPrAgentAssignment(
  projectPath: string,
  pullNumber: number,
  threadId: string,
  { kind, title, url }: PrAgentAssignmentInput,
): Promise<PrAgentAssignmentHandle> {
  const directory = folderOf(projectPath, pullNumber);
  const id = randomUUID();
  // Must come before the write, which needs the folder. It also rejects where a link leads the
  // folder out of the project, so no sidecar is written there.
  await makeScratchFolder(directory);
  // JSON drops `undefined`, so a missing address is stored as `null` to keep the field in the
  // file.
  const sidecar = { kind, title, url: url ?? null, threadId, createdAt: Date.now() };
  await writeFile(join(directory, sidecarName(id)), JSON.stringify(sidecar, null, 2));
  return { id, directory, reportPath: join(directory, reportName(id)) };
}

/** The newest first. */
export async function listPrAgentReports(projectPath: string, pullNumber: number): Promise<PrAgentReport[]> {
  const assignments = await readAssignments(folderOf(projectPath, pullNumber));
  return Promise.all(
    assignments.map(async ({ hasReport, ...assignment }) => {
      // A report that disappears after the folder was listed gives empty content and no time,
      // instead of failing the whole list.
      const report = hasReport
        ? await Promise.all([readFile(assignment.path, 'utf8'), stat(assignment.path)]).catch(() => null)
        : null;
      return { ...assignment, content: report?.[0] ?? '', updatedAt: report?.[1].mtimeMs ?? null };
    }),
  );
}

/** By number, of the pull requests that have any. */
export async function summarizePrAgentAssignments(
  projectPath: string,
  numbers: readonly number[],
): Promise<Record<string, PrAgentAssignmentSummary>> {
  const summaries: Record<string, PrAgentAssignmentSummary> = {};
  for (const number of numbers) {
    const assignments = await readAssignments(folderOf(projectPath, number));
    // The first entry is the newest, and the summary takes its thread, title and time. A number
    // without assignments gets no key at all.
    if (!assignments[0]) continue;
    const { threadId, title, createdAt } = assignments[0];
    summaries[number] = { count: assignments.length, threadId, title, createdAt };
  }
  return summaries;
}

/** The newest first. Only ordinary files are read: a repository can carry links to any file. */
async function readAssignments(folder: string) {
  // A folder that can't be listed, as before the first assignment, counts as empty.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // An entry describes the link itself and not its target, so `isFile()` is false for a symbolic
  // link.
  const names = entries.filter((entry) => entry.isFile()).map(({ name }) => name);
  // The set merges a report and its sidecar into one id; names that follow no known pattern drop
  // out through the empty array.
  const ids = new Set(names.flatMap((name) => assignmentIdOf(name) ?? []));
  const assignments = await Promise.all(
    [...ids].map(async (id) => {
      const hasSidecar = names.includes(sidecarName(id));
      const sidecar = hasSidecar && parseJson(await readFile(join(folder, sidecarName(id)), 'utf8').catch(() => ''));
      return {
        id,
        kind: oneOf(PR_AGENT_ASSIGNMENT_KINDS, readString(sidecar, 'kind')) ?? 'triage',
        title: readString(sidecar, 'title') || (id === LEGACY.id ? 'Agent review' : 'Agent assignment'),
        url: readString(sidecar, 'url'),
        threadId: readString(sidecar, 'threadId'),
        createdAt: readId(sidecar, 'createdAt'),
        path: join(folder, reportName(id)),
        hasReport: names.includes(reportName(id)),
      };
    }),
  );
  // An entry without a time counts as 0 and sinks to the end: times 1 and `null` are listed in
  // that order.
  return assignments.toSorted((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
}

function assignmentIdOf(name: string): string | undefined {
  if (name === LEGACY.report || name === LEGACY.sidecar) return LEGACY.id;
  const match = ASSIGNMENT_FILE.exec(name);
  return match?.[1] ?? match?.[2];
}
