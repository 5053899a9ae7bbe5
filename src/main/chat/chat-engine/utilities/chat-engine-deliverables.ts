/*
 * Shows the user what a turn has made. A rendered artifact is published at once, while cited paths
 * are collected by session and become file cards in one message when `publishCitedEntries` runs.
 * Both ways end in `#publish`, which stores the message and then broadcasts its parts. The record
 * of a session is dropped when its turn's `ended` signal aborts, so `publishCitedEntries` and
 * `visualCorrection` have to be called before that. `hasMadeFiles` stands apart and judges from
 * the messages and the latest completed checkpoint.
 */
import { basename, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { toolKindOf } from '../../../../lib/conversation/tool-names.ts';
import { summarizeUserMessage } from '../../../../lib/conversation/user-message-summary.ts';
import { mimeTypeForPath } from '../../../../lib/formats/mime-types.ts';
import { objectSchema, textSchema } from '../../../../lib/gateway/tool-definition.ts';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { validateStringArray } from '../../../../lib/validation.ts';
import type { UtilityExecutor } from '../../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { TurnContext, UtilityTurnState } from '../../../utilities/utility-orchestration-service/turn-state.ts';
import { resolveCitedEntries } from '../../cited-entries-service.ts';
import { inlineArtifactMessage, publishedMessage } from '../../inline-artifact.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { EngineUnit } from '../engine-unit.ts';
import { visualDeliverableRepairPrompt, visualDeliverableRequest } from '../media/visual-deliverables.ts';
import type { FiledReport } from '../workflows/assistant-units.ts';

/**
 * Stated to the agent in the schema and enforced again on the call. It limits a single call, not
 * the turn: the paths of several calls add up.
 */
const MAX_CITED_PATHS = 60;
const MAX_PATH_LENGTH = 4_096;

const RENDER = {
  name: 'render',
  description:
    'Render a generated local file inline in this conversation. The app validates its path and format and chooses the image, audio, video or themed HTML/SVG preview.',
  inputSchema: objectSchema(
    { path: textSchema('Absolute or workspace-relative path to an existing generated file.') },
    ['path'],
  ),
};
const CITE_REPORT = {
  name: 'cite_report',
  description: 'Show the user one card for each file or folder, below your answer.',
  inputSchema: objectSchema(
    { paths: { type: 'array', minItems: 1, maxItems: MAX_CITED_PATHS, items: { type: 'string' } } },
    ['paths'],
  ),
};

interface Delivered {
  /**
   * As the agent gave them, in the order of its calls; a path that was cited twice is in here
   * twice.
   */
  citedPaths: string[];
  hasRendered: boolean;
}

/** What an agent puts in front of the user: artifacts in the conversation, and cards for the files it cites. */
export class ChatEngineDeliverables extends EngineUnit {
  /** By the session, for as long as its turn has the gateway. */
  readonly #delivered = new Map<string, Delivered>();

  /** Serves `tdl:artifact`. */
  readonly artifacts: UtilityExecutor = {
    needsNoActivation: true,
    capability: () => ({ tools: [RENDER] }),
    invoke: async (turn, _utility, operation, input) => {
      if (operation !== RENDER.name) throw new Error('The artifact utility has one operation: render');
      const { projectId, threadId, scopeBucketId, projectPath: root } = turn.request;
      // The flag below is set after this has succeeded. If the file is refused or the message
      // can't be stored, the call fails and the turn still counts as one that rendered nothing.
      await this.#publish(
        turn.request,
        await inlineArtifactMessage(input, { root, projectId, threadId, scopeBucketId }),
      );
      this.#of(turn).hasRendered = true;
      return { rendered: true };
    },
  };

  /** Serves `tdl:cite-report`. The paths are looked up once the turn is over and its files are written. */
  readonly citations: UtilityExecutor = {
    needsNoActivation: true,
    capability: () => ({ tools: [CITE_REPORT] }),
    invoke: async (turn, _utility, operation, input) => {
      if (operation !== CITE_REPORT.name) throw new Error('The cite utility has one operation: cite_report');
      const paths = validateStringArray(input['paths'], 'paths', 1, MAX_PATH_LENGTH, MAX_CITED_PATHS);
      // Recorded before the lookup, so that a path whose file does not exist yet can still get its
      // card at the end of the turn.
      this.#of(turn).citedPaths.push(...paths);
      // Looked up one by one, so that `found[i]` belongs to `paths[i]`. Of three paths of which
      // the second leads nowhere, `found` has an empty list at index 1: `missing` holds that path
      // and `cited` is 3 - 1 = 2.
      const found = await Promise.all(paths.map((path) => resolveCitedEntries(turn.request.projectPath, [path])));
      const missing = paths.filter((_path, index) => found[index]?.length === 0);
      return {
        cited: paths.length - missing.length,
        ...(missing.length > 0 && {
          missing,
          note: 'What is missing gets no card, unless it is in this workspace when your turn ends.',
        }),
      };
    },
  };

  /** One card for each thing that the turn left behind. Never rejects. */
  async publishCitedEntries(record: SessionRecord, report: FiledReport | null = null): Promise<void> {
    // Taken out before the first `await`, so the end of the turn may drop the record meanwhile,
    // and a second call does not show the same cards again. After a failure below they are not
    // tried again either.
    const paths = this.#delivered.get(record.sessionId)?.citedPaths.splice(0) ?? [];
    try {
      const workRoots = this.host.state.authoredWorkRoots?.(record.projectId);
      const entries = (await resolveCitedEntries(record.projectPath, paths, workRoots)).map((entry) => ({
        ...entry,
        file: resolve(record.projectPath, entry.path),
      }));
      // The report comes first, before the cited files. Without a title it is named after its
      // file: `plans/week.md` gives `week.md`.
      if (report) {
        const { title, path, file } = report;
        entries.unshift({ name: title || basename(path), path, file, kind: 'file', modifiedAt: Date.now() });
      }
      if (entries.length === 0) return;
      // `name` and `file` are split off, and the rest of the entry (`path`, `kind` and
      // `modifiedAt` for a report) travels in `cited`. The index keeps the part ids apart within
      // the message: two entries end in `-cited-0` and `-cited-1`.
      const message = publishedMessage((messageID) =>
        entries.map(({ name, file, ...cited }, index) => ({
          type: 'file',
          id: `${messageID}-cited-${index}`,
          messageID,
          mime: cited.kind === 'directory' ? 'inode/directory' : mimeTypeForPath(file),
          url: pathToFileURL(file).href,
          filename: name,
          cited,
        })),
      );
      await this.#publish(record, message);
    } catch (error) {
      this.host.log.error('Cited work could not be shown:', error);
    }
  }

  /** The prompt of a further turn, when the user asked for something to look at and the turn made nothing. */
  visualCorrection({ sessionId }: SessionRecord, asked: AgentMessage): string | undefined {
    const request = visualDeliverableRequest(summarizeUserMessage(asked.parts).content);
    if (!request || !this.host.units.utilities?.grantsTool(sessionId, 'tdl_util_use')) return undefined;
    // A session without a record counts as one that rendered nothing. Once the turn's end has
    // dropped the record, even a turn that did render would get the correction.
    return this.#delivered.get(sessionId)?.hasRendered ? undefined : visualDeliverableRepairPrompt(request);
  }

  #of({ request: { sessionId }, ended }: UtilityTurnState): Delivered {
    const delivered = this.#delivered.get(sessionId) ?? { citedPaths: [], hasRendered: false };
    // An aborted signal does not fire again, so an entry stored now would never be removed by it.
    // A late call gets an object that nobody keeps. The second condition sees to it that an entry
    // gets one listener.
    if (ended.aborted || this.#delivered.has(sessionId)) return delivered;
    this.#delivered.set(sessionId, delivered);
    ended.addEventListener('abort', () => this.#delivered.delete(sessionId));
    return delivered;
  }

  async #publish(
    { projectId, threadId, sessionId }: Pick<TurnContext, 'projectId' | 'threadId' | 'sessionId'>,
    message: AgentMessage,
  ): Promise<void> {
    // Stored first: a failed write rejects before anything is broadcast, so no window shows a part
    // that was not kept.
    await this.host.threadManager.upsertMessages(projectId, threadId, [message], sessionId);
    for (const part of message.parts) this.host.broadcast({ type: 'message.part.updated', sessionId, part });
  }
}

/** Whether the turn has files to show for itself. */
export async function hasMadeFiles(
  { checkpointManager }: ChatEngine,
  { projectId, threadId }: SessionRecord,
  turn: readonly AgentMessage[],
): Promise<boolean> {
  // The messages are at hand, so the checkpoint is asked for only if they show no file. No
  // checkpoint, or one without changes, counts as no files.
  if (turn.some(({ role, parts }) => role === 'assistant' && parts.some(makesFile))) return true;
  return Boolean((await checkpointManager.getLatestCompleted(projectId, threadId))?.changes.length);
}

function makesFile(part: AgentPart): boolean {
  // The fence has to start a line, with `artifact-` right behind it: three backticks and
  // `artifact-html` match, an indented fence or one with a space in between does not.
  if (part.type === 'text') return /^(?:`{3,}|~{3,})artifact-/m.test(part.text);
  return part.type === 'file' || (part.type === 'tool' && ['write', 'edit'].includes(toolKindOf(part.tool)));
}
