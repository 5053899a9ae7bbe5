/*
 * Words the prompts that send an auditor back to correct its report, and measures claimed commands
 * against observed tool calls. Validation errors choose the prompt: evidence gaps ask for more
 * work, other errors for a corrected form. For the comparison, each tool part is first reduced to
 * normalized text, then a claim is split into words and paths that are looked up in it. Both sides
 * must pass through the same normalization, or equal commands would not meet.
 */
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { isAbsolutePath, toPosixPath } from '../../../../lib/path-text.ts';
import { normalizedToolName } from '../../../../lib/conversation/tool-names.ts';
import type { AgentMessage, ToolPart } from '../../../../lib/types/agent-message.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { textsIn } from '../../../../lib/wire-readers.ts';

/** What an auditor is told when its report does not hold, and how its claims are compared with what it really ran. */

const EVIDENCE_GAPS = [
  'no tdl_util_find call',
  'no matching completed command',
  'no matching invocation',
  'no matched invocation to persist',
  'did not explicitly target audited file',
];
/**
 * Matched as a fragment of the validator's error text, so a change of wording there would switch
 * the advice below.
 */
const NO_EVIDENCE_AT_ALL = 'requires at least one executed verification check';

/** Missing work can still be done in the open session; anything else is a matter of form. */
export function auditCorrectionPrompt(error: unknown): string {
  // One gap is enough to choose the prompt for missing work, and that prompt then lists the gaps
  // alone; issues of form beside them are not passed on.
  const gaps = issuesOf(error).filter((issue) => EVIDENCE_GAPS.some((marker) => issue.includes(marker)));
  if (gaps.length === 0) {
    return [
      'Your previous audit response was not valid JSON.',
      'Correct only the reported contract violation in your previous audit response. Preserve its findings and evidence, and return exactly one corrected audit-report JSON object with no Markdown fences or commentary.',
      `Previous validation error: ${isRecord(error) && typeof error['message'] === 'string' && error['message'] !== '' ? error['message'] : 'unknown format error'}`,
    ].join('\n\n');
  }
  return [
    'Your previous audit report was rejected because its verification claims do not match the executed evidence in this session:',
    ...gaps.map((issue) => `- ${issue}`),
    'This session is still open, so the app utility gateway (search with tdl_util_find, activate, invoke) and the read-only tools remain available for this turn. Do the missing work now.',
    'Call tdl_util_find for every framework, MCP or skill utility your report mentions, activate and invoke the relevant result in non-writing mode, and execute the commands your report claims. Then return exactly one corrected audit-report JSON object that reflects only evidence observed in this session.',
    'Never claim passed or failed for a check that you did not execute. A check that genuinely cannot be executed or scoped in this repository gets the status "not_applicable" with the concrete reason in its "justification" field. A substantive justification is accepted without a matching transcript command; a one-word "n/a" is not enough.',
    'Preserve the findings that remain accurate, update the verification evidence for what you just executed, and never invent execution evidence. Return the corrected JSON object with no Markdown fences or commentary.',
  ].join('\n');
}

/**
 * An error that is not a record contributes no issues, which leads its caller to the prompt about
 * form.
 */
function issuesOf(error: unknown): string[] {
  return textsIn(isRecord(error) ? error['issues'] : undefined);
}

/** The newest attempt at correcting a stored audit report. */
export interface AuditRepairManifest {
  status: 'invalid' | 'valid';
  attempt: number;
  /** Relative to the project. */
  attemptPath: string;
  errors: readonly string[];
  /**
   * Errors of the attempt before this one; the repair prompt derives from them what has been fixed
   * since.
   */
  previousErrors?: readonly string[];
}

export function assignmentAuditRepairPrompt({
  attempt,
  attemptPath,
  errors,
  previousErrors = [],
}: AuditRepairManifest): string {
  // Resolved means listed before and absent now, compared as exact text. With previous errors old,
  // a, old and current errors b, a, only "old" remains, once.
  const resolved = [...new Set(previousErrors)].filter((error) => !errors.includes(error));
  // A report without any executed check cannot be mended by editing, so this case asks for the
  // inspection itself. The other advice forbids repeating the audit, and the two must not appear
  // together.
  const advice = errors.some((error) => error.includes(NO_EVIDENCE_AT_ALL))
    ? [
        'This attempt contains no executed verification evidence and is not a usable audit. Do not pad it with expected file names, and do not present the failed artifact as the audited implementation. Resume only the missing implementation inspection and verification work, and report only evidence observed in this auditor session. Never invent execution evidence.',
      ]
    : [
        'For a missing auditedFiles entry, add the exact named file only when the persisted report contains evidence that it was inspected, and keep the existing inventory. For an unmatched verification claim, correct it to match an observed command or utility, or, when no matching invocation exists, use not_applicable with the concrete limitation. Never invent execution evidence.',
        'Do not repeat the audit, specification, Assignment, or project inspection.',
      ];
  return [
    `The persisted audit report at ${attemptPath} failed deterministic validation.`,
    `This is incremental correction attempt ${attempt}. Continue from that persisted report; do not restart the audit.`,
    'Correct only these validation errors:',
    ...errors.map((error) => `- ${error}`),
    ...(resolved.length > 0
      ? [
          'The previous correction resolved these errors; do not reintroduce them:',
          ...resolved.map((error) => `- ${error}`),
        ]
      : []),
    'Read that file, preserve its audit findings and evidence, and return exactly one complete corrected audit-report JSON object with no Markdown fences or commentary.',
    ...advice,
  ].join('\n');
}

/** Whether a correction left the same errors behind. */
export function assignmentAuditErrorsUnchanged(
  previous: Pick<AuditRepairManifest, 'status' | 'errors'> | undefined,
  errors: readonly string[],
): boolean {
  // Without a previous attempt, or after a valid one, there is nothing to be unchanged from.
  if (previous?.status !== 'invalid') return false;
  // Trims, drops blanks, removes duplicates and sorts, so that only the set of errors counts.
  // Serializing as JSON keeps the borders between errors, which a plain join could blur.
  const plain = (list: readonly string[]) =>
    JSON.stringify([...new Set(list.map((error) => error.trim()).filter(Boolean))].toSorted());
  return plain(previous.errors) === plain(errors);
}

/** The newest answer that looks like a report. */
export function latestAssignmentAuditOutput(messages: readonly AgentMessage[]): string | null {
  // Answers with an error are excluded first, so a failed turn cannot hide an earlier report.
  const outputs = messages.filter(({ role, error }) => role === 'assistant' && !error).map(outputOf);
  // Judged by its opening characters alone, without parsing: the result may still be invalid JSON,
  // and a report after introductory prose is passed over.
  return outputs.findLast((output) => output.startsWith('{') || output.startsWith('```json')) ?? null;
}

function outputOf({ structuredOutput, parts }: AgentMessage): string {
  // Structured output takes precedence over the text parts. An object serializes to text starting
  // with a brace and so qualifies as a report, while an array does not.
  if (structuredOutput !== undefined && structuredOutput !== null) return JSON.stringify(structuredOutput, null, 2);
  return textOfParts(parts).trim();
}

/** A tool call that was seen in the auditor's session. */
export interface ObservedToolCall {
  part: ToolPart;
  normalizedTokens: ReadonlySet<string>;
  /**
   * Kept beside the token set because a path spans several tokens and has to be found as a run of
   * text.
   */
  normalizedInvocation: string;
}

export interface InvocationMatch {
  call: ObservedToolCall;
  /** What the claim names and the call does not show. */
  missing: string[];
}

export function observedToolCall(part: ToolPart): ObservedToolCall {
  // Tool name and input become one line of words: Bash with the command "npm test
  // src/total.test.ts" gives "bash command npm test src/total test ts". Input keys such as
  // "command" are therefore among the tokens too.
  const normalizedInvocation = normalizeInvocation(`${part.tool} ${JSON.stringify(part.state.input ?? {})}`);
  return { part, normalizedInvocation, normalizedTokens: new Set(normalizedInvocation.split(' ')) };
}

/** The completed call that shows most of what a check claims to have run. */
export function matchToolInvocation(
  command: string,
  files: readonly string[],
  observable: ReadonlySet<string>,
  calls: readonly ObservedToolCall[],
): InvocationMatch | null {
  // A remark in parentheses, such as "(all green)", is commentary and would otherwise add words
  // that no call shows.
  const tokens = command
    .replace(/\s\([^()]*\)/g, ' ')
    .split(/\s+/)
    .filter(Boolean);
  // The claim's word is lowercased before the lookup, so the names in observable must be lower
  // case.
  const tool = tokens.find((token) => observable.has(token.toLowerCase()));
  if (tool === undefined) return null;
  // Absolute paths, anything with a slash and plain names with a short extension, like
  // "package.json", count as paths. A bare "total.test.ts" has two dots and does not; it is
  // required as the words total, test and ts instead.
  const isPath = (token: string) =>
    isAbsolutePath(token) || /[\\/]/.test(token) || /^[\w-]+\.[a-z]\w{0,4}$/i.test(token);
  // Words must begin with a letter or underscore, so flags like "--watch", numbers and quoted
  // pieces are not demanded of the call. A script name like "test:unit" is split into test and
  // unit, as it is in the normalized call.
  const required = new Set(
    tokens
      .filter((token) => !isPath(token) && /^[a-z_][\w:.-]*$/i.test(token))
      .flatMap((token) => normalizeInvocation(token).split(' '))
      .filter(Boolean),
  );
  const paths = new Set([...files, ...tokens.filter(isPath)]);
  // Calls of the same tool that have completed are the only candidates. Words are looked up as
  // whole tokens, paths as substrings, so a relative path is also found inside an absolute one.
  const matches = calls
    .filter(
      ({ part }) => part.state.status === 'completed' && normalizedToolName(part.tool) === normalizedToolName(tool),
    )
    .map((call): InvocationMatch => ({
      call,
      missing: [
        ...[...required].filter((token) => !call.normalizedTokens.has(token)),
        ...[...paths].filter((path) => !call.normalizedInvocation.includes(normalizeInvocation(path))),
      ],
    }));
  // The sort is stable, so among equally good calls the earliest in the list wins. The best may
  // still lack something, and the caller has to look at missing before taking it as proof.
  return matches.toSorted((a, b) => a.missing.length - b.missing.length)[0] ?? null;
}

/**
 * Keeps letters and digits of any script, plus the slash that holds paths together; every other
 * run of characters becomes one space. Quotes and braces from the JSON vanish this way.
 */
function normalizeInvocation(text: string): string {
  return toPosixPath(text)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}/]+/gu, ' ')
    .trim();
}
