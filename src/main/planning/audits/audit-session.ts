import { errorText } from '../../../lib/error-text.ts';
import { generateId } from '../../../lib/ids.ts';
import { AuditReportValidationError, parseAuditReportContent } from '../../../lib/planning/audit-report.ts';
import { GeneratedJsonParseError } from '../../../lib/planning/generated-json.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import type { AuditReport, AuditReportContent } from '../../../lib/types/planning/audit-report.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { assignmentAuditErrorsUnchanged, auditCorrectionPrompt } from '../../chat/chat-engine/pure/audit-evidence.ts';
import { type AuditorTurns, type AuditPrompt, rawAuditOutput } from './auditor-turns.ts';
import { validateAssignmentAuditExecutionEvidence } from './execution-evidence.ts';

/** The first answer and its corrections. */
const MAX_ATTEMPTS = 4;

export interface AuditJob extends AuditPrompt {
  /** The thread whose work is judged. */
  coordinator: Thread;
  auditor: Thread;
  settings: ThreadSettings;
  /** The newest report on the thread. */
  previous?: AuditReport | null;
  /** Throws once the user has ended the audit. */
  checkStop?: () => void;
  /** An Assignment's audit keeps its attempts. */
  attempts?: AttemptKeeper;
}

export interface KeptAttempt {
  runId: string;
  /** Counted from 1. */
  attempt: number;
  content?: AuditReportContent;
  errors: readonly string[];
  /** Of the attempt before. */
  previousErrors?: readonly string[];
}

export interface AttemptKeeper {
  /** Stores an answer, and reads the report from what was stored. */
  keep(runId: string, attempt: number, rawOutput: string): Promise<AuditReportContent>;
  /** Notes what came of it, and answers what the auditor is asked next when its form was wrong. */
  judge(attempt: KeptAttempt): Promise<string>;
}

export interface JudgedReport {
  runId: string;
  content: AuditReportContent;
  invocations: ReadonlyMap<string, ToolPart>;
  evidenceIssues: string[];
}

interface Started {
  runId: string;
  /** The prompt that the audit began with. */
  firstPromptId: string;
  /** Of the newest prompt. */
  promptId: string;
}

const MARK = /^\[audit-run:([\w-]+)\]/;

/** Has an auditor write a report until it holds: in form, and against what the auditor really ran. */
export async function conductAudit(host: ChatEngine, turns: AuditorTurns, job: AuditJob): Promise<JudgedReport> {
  const { auditor, settings, attempts, checkStop, ...prompt } = job;
  const ask = async (text: string): Promise<string> => {
    checkStop?.();
    return turns.ask(auditor, settings, { ...prompt, text });
  };
  const interrupted = await findInterrupted(host, job);
  const runId = interrupted?.runId ?? generateId();
  // What was answered before the app ended is not asked for again.
  const isAnswered = interrupted && isReport(rawAuditOutput(await turns.read(auditor, interrupted.promptId)));
  let promptId = isAnswered
    ? interrupted.promptId
    : await ask(openingOf(runId, prompt.text, interrupted !== undefined));
  const firstPromptId = interrupted?.firstPromptId ?? promptId;
  let previousErrors: readonly string[] | undefined;
  for (let attempt = 1; ; attempt += 1) {
    const rawOutput = rawAuditOutput(await turns.read(auditor, promptId));
    const { content, error } = await readReport(rawOutput, () => attempts?.keep(runId, attempt, rawOutput));
    const evidence =
      content && validateAssignmentAuditExecutionEvidence(content, await turns.read(auditor, firstPromptId));
    const errors = evidence?.issues ?? issuesOf(error);
    const isSettled = attempt >= MAX_ATTEMPTS || isUnchanged(previousErrors, errors);
    const accepted = content && evidence && (errors.length === 0 || isSettled);
    const formPrompt = await attempts?.judge({
      runId,
      attempt,
      errors,
      ...(accepted && { content }),
      ...(previousErrors && { previousErrors }),
    });
    if (accepted) return { runId, content, invocations: evidence.invocations, evidenceIssues: errors.slice() };
    if (attempt >= MAX_ATTEMPTS) throw new Error(`The auditor returned no valid report: ${errors.join('; ')}`);
    previousErrors = errors;
    const isFormFault = error instanceof AuditReportValidationError;
    promptId = await ask(
      (isFormFault && formPrompt) || auditCorrectionPrompt(evidence ? new AuditReportValidationError(errors) : error),
    );
  }
}

function openingOf(runId: string, text: string, wasInterrupted: boolean): string {
  const note =
    wasInterrupted &&
    'You were interrupted while you audited this work. Go on from what you have verified already; it still counts as evidence.';
  return [`[audit-run:${runId}]`, note, text].filter(Boolean).join('\n\n');
}

/** An audit that ended without a report, of work that is as it was. */
async function findInterrupted(
  { threadManager }: ChatEngine,
  { coordinator, auditor, previous }: AuditJob,
): Promise<Started | undefined> {
  const { projectId } = coordinator;
  const promptsOf = async (threadId: string) =>
    (await threadManager.loadMessageRecords(projectId, threadId)).filter(({ role }) => role === 'user');
  const prompts = await promptsOf(auditor.id);
  const newest = prompts.at(-1);
  const runId = prompts.map(runIdOf).findLast((id) => id !== undefined);
  const first = prompts.find((message) => runIdOf(message) === runId);
  if (!newest || !first || runId === undefined) return undefined;
  // Harnesses date their answers anew when they read them again.
  const asked = (await promptsOf(coordinator.id)).at(-1);
  const isOver = Math.max(previous?.createdAt ?? 0, asked?.createdAt ?? 0) > first.createdAt;
  return isOver ? undefined : { runId, firstPromptId: first.id, promptId: newest.id };
}

function runIdOf({ parts, transportParts = parts }: AgentMessage): string | undefined {
  const [first] = transportParts;
  return first?.type === 'text' ? MARK.exec(first.text)?.[1] : undefined;
}

function isReport(rawOutput: string): boolean {
  try {
    parseAuditReportContent(rawOutput);
    return true;
  } catch {
    return false;
  }
}

async function readReport(
  rawOutput: string,
  keep: () => Promise<AuditReportContent> | undefined,
): Promise<{ content?: AuditReportContent; error?: unknown }> {
  try {
    return { content: withoutOwnPaths((await keep()) ?? parseAuditReportContent(rawOutput)) };
  } catch (error) {
    // Anything else is no fault of the auditor.
    if (
      error instanceof AuditReportValidationError ||
      error instanceof GeneratedJsonParseError ||
      error instanceof TypeError
    )
      return { error };
    throw error;
  }
}

/** Only the app says where output is stored. */
function withoutOwnPaths(content: AuditReportContent): AuditReportContent {
  const { verification } = content;
  if (!verification) return content;
  const checks = verification.checks.map(({ evidencePath: _path, ...check }) => check);
  return { ...content, verification: { ...verification, checks } };
}

function issuesOf(error: unknown): readonly string[] {
  return error instanceof AuditReportValidationError ? error.issues : [errorText(error)];
}

function isUnchanged(previous: readonly string[] | undefined, errors: readonly string[]): boolean {
  return previous !== undefined && assignmentAuditErrorsUnchanged({ status: 'invalid', errors: previous }, errors);
}
