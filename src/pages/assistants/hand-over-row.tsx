/*
 * Recognizes tool calls by which one conversation gives work to another, and shows them as a row
 * that leads to the other thread. The same reading of the call decides whether the row applies and
 * supplies its verb and title; the thread's id comes from the output.
 */
import { bareToolName } from '../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../lib/types/agent-message.ts';
import { recordOf, textOf } from '../../lib/wire-readers.ts';
import { ToolRow } from '../conversation/steps/tool-row.tsx';
import type { ToolRowProps } from '../feature.ts';
import { ThreadRow } from './thread-row.tsx';

/**
 * Doubles as the list of recognized tools: a name without a verb here is no hand-over.
 */
const VERBS: Readonly<Record<string, string>> = {
  tdl_orchestrate_dispatch: 'Handed',
  tdl_orchestrate_continue: 'Told',
};

/** Work that one conversation hands to another, called by itself or through the gateway. */
function handOver({ tool, state: { input } }: ToolPart): { verb: string; title: string | undefined } | undefined {
  const name = bareToolName(tool);
  // A call through the gateway carries the real tool's name and its arguments inside its own
  // input. With tool "tdl_orchestrate_dispatch" and arguments holding the title "Sort mail", the
  // result is "Handed" and "Sort mail", the same as for a direct call.
  const call = name === 'tdl_util_use' ? (recordOf(input, 'input') ?? {}) : undefined;
  const verb = VERBS[call ? (textOf(call, 'tool') ?? '') : name];
  if (!verb) return undefined;
  return { verb, title: textOf(call ? (recordOf(call, 'arguments') ?? {}) : input, 'title') };
}

export const isHandOver = (part: ToolPart): boolean => handOver(part) !== undefined;

/** Leads to the conversation that does the work, once there is one. */
export function HandOverRow(props: ToolRowProps) {
  const { state } = props.part;
  const { verb = '', title } = handOver(props.part) ?? {};
  // Searches the output as text instead of parsing it. Backslashes before the quotes are optional,
  // so JSON that was escaped into another string matches too: both "threadId": "t-1" and
  // \"threadId\": \"t-1\" give t-1.
  const found = (name: string) => new RegExp(`"${name}\\\\*":\\s*\\\\*"([\\w-]+)`).exec(state.output ?? '')?.[1];
  const threadId = state.status === 'completed' ? found('threadId') : undefined;
  const projectId = found('projectId');
  // A call that is still running, has failed or names no thread keeps the ordinary tool row.
  if (!threadId) return <ToolRow {...props} />;
  return <ThreadRow threadId={threadId} {...(projectId && { projectId })} title={title} verb={verb} />;
}
