import { bareToolName, toolKindOf } from '../../../lib/conversation/tool-names.ts';
import { UTILITY_SEARCH_TOOL_NAME } from '../../../lib/gateway/utility-tools.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import type { AuditReportContent, AuditVerificationCheck } from '../../../lib/types/planning/audit-report.ts';
import { matchToolInvocation, observedToolCall } from '../../chat/chat-engine/pure/audit-evidence.ts';
import type { ObservedToolCall } from '../../chat/chat-engine/pure/audit-evidence.ts';

export interface ExecutionEvidence {
  /** By check id, the call that ran it. */
  invocations: ReadonlyMap<string, ToolPart>;
  /** Claims that the auditor's session does not show. */
  issues: string[];
}

/** A word or two is no reason. */
const MIN_JUSTIFICATION = 12;
/** The checks that have to cover every file that was read. */
const SCOPED_KINDS: readonly string[] = ['format', 'lint'];

/** Whether a check need not be seen in the auditor's session. */
export function auditCheckIsExempt({ status, justification = '' }: AuditVerificationCheck): boolean {
  return status === 'not_applicable' && justification.trim().length >= MIN_JUSTIFICATION;
}

/** Compares what the report says was run with what the auditor's messages show. */
export function validateAssignmentAuditExecutionEvidence(
  { verification }: AuditReportContent,
  messages: readonly AgentMessage[],
): ExecutionEvidence {
  const invocations = new Map<string, ToolPart>();
  if (!verification) return { invocations, issues: [] };
  const calls = endedCalls(messages);
  const issues: string[] = [];
  for (const check of verification.checks) {
    if (auditCheckIsExempt(check)) continue;
    if (check.status === 'not_applicable') {
      issues.push(`verification check ${check.id} needs a concrete justification: there is no matching invocation`);
      continue;
    }
    const found = findInvocation(check, calls);
    if (typeof found === 'string') issues.push(found);
    else invocations.set(check.id, found);
  }
  const searched = calls.some(({ part }) => bareToolName(part.tool) === UTILITY_SEARCH_TOOL_NAME);
  const claimsUse = verification.utilities.some(({ status }) => status === 'used');
  if (claimsUse && !searched)
    issues.push(`verification.utilities claims a used utility, and there is no ${UTILITY_SEARCH_TOOL_NAME} call`);
  return { invocations, issues };
}

/** A command that ended with an error has run, too. */
function endedCalls(messages: readonly AgentMessage[]): ObservedToolCall[] {
  return messages
    .flatMap(({ parts }) => parts)
    .flatMap((part) => {
      if (part.type !== 'tool' || (part.state.status !== 'completed' && part.state.status !== 'error')) return [];
      return [observedToolCall({ ...part, state: { ...part.state, status: 'completed' } })];
    });
}

/** The call, or what is missing. */
function findInvocation(
  { id, command, files, kind }: AuditVerificationCheck,
  calls: readonly ObservedToolCall[],
): ToolPart | string {
  const tools = new Set(calls.map(({ part }) => part.tool.toLowerCase()));
  const shells = new Set(calls.flatMap(({ part }) => (toolKindOf(part.tool) === 'run' ? [part.tool] : [])));
  // Auditors name the command, and rarely the tool that ran it.
  const matches = [command, ...[...shells].map((shell) => `${shell} ${command}`)].flatMap(
    (claim) => matchToolInvocation(claim, [], tools, calls) ?? [],
  );
  const match = matches.find(({ missing }) => missing.length === 0);
  if (!match) return `verification check ${id} has no matching completed command: ${command}`;
  const named = files.filter(
    (file) => matchToolInvocation(`${match.call.part.tool} ${file}`, [], tools, [match.call])?.missing.length === 0,
  );
  // A command that names no file at all covers the project.
  const unnamed =
    SCOPED_KINDS.includes(kind) && named.length > 0 ? files.find((file) => !named.includes(file)) : undefined;
  return unnamed === undefined
    ? match.call.part
    : `verification check ${id} did not explicitly target audited file ${unnamed}`;
}
