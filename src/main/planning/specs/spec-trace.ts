/*
 * Translates the events of a session that writes a specification into updates for the thread, and
 * its parts into a short status line. Events and parts with nothing to show give undefined. Part
 * ids are prefixed with the session id in both kinds of part update, so a delta and the full part
 * it belongs to carry the same id.
 */
import { basename } from 'node:path';
import { normalizedToolName } from '../../../lib/conversation/tool-names.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentPart, ToolPart } from '../../../lib/types/agent-message.ts';
import type { SpecTraceUpdate } from '../../../lib/types/planning/planning-event.ts';

/** The text of the answer is the document, which the thread shows once it is stored. */
const SHOWN_PARTS: ReadonlySet<AgentPart['type']> = new Set(['reasoning', 'tool', 'subagent', 'step-finish']);

/** What a thread shows of the session that writes its specification. */
export function specTraceUpdate(threadId: string, sessionId: string, event: AgentEvent): SpecTraceUpdate | undefined {
  switch (event.type) {
    case 'session.idle':
    case 'session.error':
      return { type: 'completed' };
    case 'message.completed':
      // A completed message ends the trace only if it carries structured output; otherwise the
      // session may still go on, and the idle or error event ends it.
      return event.structuredOutput === undefined ? undefined : { type: 'completed' };
    case 'message.part.delta':
      return {
        type: 'part.delta',
        partId: `${sessionId}:${event.partId}`,
        field: event.field,
        delta: event.delta,
      };
    case 'message.part.updated': {
      const { part } = event;
      if (!SHOWN_PARTS.has(part.type)) return undefined;
      // The part is copied rather than changed, and its message id is replaced by one made from
      // the thread id, which gathers the parts of a thread's trace under a single message.
      return {
        type: 'part.updated',
        part: { ...part, id: `${sessionId}:${part.id}`, messageID: `spec-trace:${threadId}` },
      };
    }
    default:
      return undefined;
  }
}

/** The thread's status line while such a part is at work. */
export function specActivityLabel(part: AgentPart): string | undefined {
  switch (part.type) {
    case 'reasoning':
      return 'Reasoning through the engineering specification';
    case 'subagent':
      return 'Coordinating specification research';
    case 'tool':
      return toolLabel(part);
    default:
      return undefined;
  }
}

function toolLabel({ tool, state }: ToolPart): string {
  switch (normalizedToolName(tool)) {
    case 'read': {
      // The first value that is a string wins, with `filePath` ahead of `path`. An input of
      // `src/lib/a.ts` gives "Inspecting a.ts"; a missing or empty path gives "Inspecting project
      // files".
      const path = [state.input?.['filePath'], state.input?.['path']].find((value) => typeof value === 'string');
      return `Inspecting ${path ? basename(path) : 'project files'}`;
    }
    case 'grep':
    case 'glob':
    case 'list':
      return 'Searching project context';
    default:
      // A title that is missing or only whitespace falls through to the tool's name as it was
      // reported, not its normalized form.
      return state.title?.trim() || `Using ${tool}`;
  }
}
