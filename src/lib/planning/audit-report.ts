import {
  CHECK_KINDS,
  CHECK_STATUSES,
  REQUIRED_CHECK_KINDS,
  SEVERITIES,
  UTILITY_STATUSES,
  type AuditedFile,
  type AuditFinding,
  type AuditReportContent,
  type AuditVerification,
  type AuditVerificationCheck,
  type AuditVerificationUtility,
} from '../types/planning/audit-report.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../validation.ts';
import { withoutAbsent } from '../without-absent.ts';
import { parseGeneratedJson } from './generated-json.ts';

/**
 * Both are off when left out. A report may then lack its verification, but one that is present is
 * checked in full, and its checks must agree with the findings and audited files.
 */
export interface AuditValidationOptions {
  /** The report stands for executed checks. */
  requireVerification?: boolean;
  /** The user edits a stored report, whose parts may no longer refer to each other. */
  tolerateCrossReferenceDrift?: boolean;
}

/** A report with faults. The auditor reads the issues word for word. */
export class AuditReportValidationError extends Error {
  override readonly name = 'AuditReportValidationError';
  /**
   * Kept apart from the joined message, so that a caller can show or count the faults one by one.
   */
  readonly issues: readonly string[];

  constructor(issues: readonly string[]) {
    super(`The audit report is invalid: ${issues.join('; ')}`);
    this.issues = issues;
  }
}

/** Whether the work goes back: notes alone let it pass. */
export function auditRequiresRework({ findings }: Pick<AuditReportContent, 'findings'>): boolean {
  // A report without findings passes, since some() is false for an empty list. Every severity
  // other than info counts, so one added to SEVERITIES later would also send the work back.
  return findings.some(({ severity }) => severity !== 'info');
}

/** The report in an auditor's words, which may stand in prose or in a code fence. */
export function parseAuditReportContent(rawOutput: string, options?: AuditValidationOptions): AuditReportContent {
  return validateAuditReportContent(parseGeneratedJson(rawOutput, 'The audit report is not valid JSON'), options);
}

/** Finds every fault before it throws. */
export function validateAuditReportContent(value: unknown, options: AuditValidationOptions = {}): AuditReportContent {
  const record = assertRecord(value, 'Audit report');
  // An option that was left out is undefined; the comparison makes it a plain false, which is the
  // strict mode.
  const collector = new Collector(options.tolerateCrossReferenceDrift === true);
  // This is the collector's own array and not a copy: what the readers note later and what is
  // pushed below end up in one list.
  const { issues } = collector;
  // Read ahead of the object below, so faults in findings are listed before a missing
  // executiveSummary. Labels count from 0, as in findings[0].title.
  const findings = collector.entries(record['findings'], 'findings', (entry, label) => collector.finding(entry, label));
  // The verification is still open here, because reading it needs the findings and audited files
  // of this very object. The older member requiredRemediation is used only if
  // resolutionRecommendation is null or missing; an empty string there does not fall back and is
  // reported.
  const content: AuditReportContent = withoutAbsent({
    executiveSummary: collector.text(record['executiveSummary'], 'executiveSummary'),
    findings,
    resolutionRecommendation: collector.markdown(
      record['resolutionRecommendation'] ?? record['requiredRemediation'],
      'resolutionRecommendation',
    ),
    conclusion: collector.text(record['conclusion'], 'conclusion'),
    auditedFiles: collector.auditedFiles(record['auditedFiles']),
    verification: undefined,
  });
  const verification = collector.verification(record['verification'], content);
  // A verification that is no object comes back as undefined, so with requireVerification it is
  // noted twice: as not an object, and as required.
  if (options.requireVerification) issues.push(...missingEvidence(content, verification));
  if (issues.length > 0) throw new AuditReportValidationError(issues);
  // Spreading undefined adds nothing, so a report without a verification gets no value for it from
  // here.
  return { ...content, ...(verification && { verification }) };
}

/**
 * Holds what an audit of executed work needs beyond a well-formed report: at least one audited
 * file, and checks that ran or are all explained.
 */
function missingEvidence(
  { auditedFiles }: AuditReportContent,
  verification: AuditVerification | undefined,
): readonly string[] {
  const missing: string[] = [];
  if (!auditedFiles?.length) missing.push('auditedFiles is required for an Assignment audit');
  // Returns at once, since the rules below need checks to look at.
  if (!verification) return [...missing, 'verification is required for an Assignment audit'];
  const { checks } = verification;
  // every() is true for an empty list, hence the test of the length. Two checks that did not run,
  // only one of them with a justification, are not explained and give the message below. One check
  // that ran is enough, whatever the others say.
  const isExplained = checks.length > 0 && checks.every((check) => !hasRun(check) && Boolean(check.justification));
  if (!checks.some(hasRun) && !isExplained)
    missing.push(
      'Assignment audit requires at least one executed verification check backed by auditor evidence, or an explicit not_applicable justification for every check',
    );
  return missing;
}

/**
 * A failed check has run as well. Only the status is taken, so #check can ask before its check
 * object exists.
 */
function hasRun({ status }: Pick<AuditVerificationCheck, 'status'>): boolean {
  return status !== 'not_applicable';
}

/** Reads what is there, and notes what is wrong with it. */
class Collector {
  /**
   * In the order of reading, which is also the order in the error message.
   */
  readonly issues: string[] = [];
  readonly #toleratesDrift: boolean;

  constructor(toleratesDrift: boolean) {
    this.#toleratesDrift = toleratesDrift;
  }

  /**
   * Anything but a string counts as missing: the number 5 is reported as required, just like a
   * blank. The caller gets an empty text and can read on.
   */
  text(value: unknown, label: string): string {
    const text = typeof value === 'string' ? value.trim() : '';
    if (text === '') this.issues.push(`${label} is required`);
    return text;
  }

  /** A list becomes bullets. */
  markdown(value: unknown, label: string): string {
    // An empty list goes to text(), which reports the member once as required, where joining it
    // would give an empty text without an issue.
    if (!Array.isArray(value) || value.length === 0) return this.text(value, label);
    // Items count from 1 in these labels, unlike the bracketed ones. ['a', ' b '] becomes two
    // lines, "- a" and "- b".
    return value.map((item, index) => `- ${this.text(item, `${label} item ${index + 1}`)}`).join('\n');
  }

  /**
   * An empty list is fine here, a missing one is not. Callers that need at least one item test the
   * length themselves.
   */
  #texts(value: unknown, label: string): string[] {
    if (!Array.isArray(value)) {
      this.issues.push(`${label} must be an array`);
      return [];
    }
    // Blank items are reported by text() and then dropped, so the result holds non-empty, trimmed
    // texts.
    return value.map((item, index) => this.text(item, `${label}[${index}]`)).filter(Boolean);
  }

  /** Entries that are no objects are left out. */
  entries<T>(value: unknown, label: string, read: (entry: UnknownRecord, label: string) => T): T[] {
    if (!Array.isArray(value)) {
      this.issues.push(`${label} must be an array`);
      return [];
    }
    // flatMap lets a bad entry yield nothing while the index still counts it, so a label names the
    // position in the input and not in the result.
    return value.flatMap((entry: unknown, index) => {
      const path = `${label}[${index}]`;
      if (isRecord(entry)) return [read(entry, path)];
      this.issues.push(`${path} must be an object`);
      return [];
    });
  }

  finding(entry: UnknownRecord, label: string): AuditFinding {
    const severity = this.#choice(entry['severity'], SEVERITIES, `${label}.severity`);
    return {
      id: this.text(entry['id'], `${label}.id`),
      title: this.text(entry['title'], `${label}.title`),
      severity,
      description: this.text(entry['description'], `${label}.description`),
      evidence: this.markdown(entry['evidence'], `${label}.evidence`),
    };
  }

  /**
   * Absent and empty differ: a report may leave the list out, but a list that is given, null
   * included, must be an array with entries.
   */
  auditedFiles(value: unknown): AuditedFile[] | undefined {
    if (value === undefined) return undefined;
    if (!Array.isArray(value) || value.length === 0) {
      this.issues.push('auditedFiles must be a non-empty array');
      return undefined;
    }
    const seen = new Set<string>();
    return this.entries(value, 'auditedFiles', (entry, label) => {
      const path = this.text(entry['path'], `${label}.path`);
      // Paths a, b, a give "auditedFiles[2].path duplicates a". A blank path is skipped because
      // text() has reported it already.
      if (path !== '' && seen.has(path)) this.issues.push(`${label}.path duplicates ${path}`);
      seen.add(path);
      return { path, reason: this.text(entry['reason'], `${label}.reason`) };
    });
  }

  /**
   * Reads checks and utilities first, then compares them with each other, with the required kinds
   * and with the rest of the report. The checks it returns may have lost references to findings
   * that are gone.
   */
  verification(value: unknown, content: AuditReportContent): AuditVerification | undefined {
    if (value === undefined) return undefined;
    if (!isRecord(value)) {
      this.issues.push('verification must be an object');
      return undefined;
    }
    const checks = this.entries(value['checks'], 'verification.checks', (entry, label) => this.#check(entry, label));
    const utilities = this.entries(value['utilities'], 'verification.utilities', (entry, label) =>
      this.#utility(entry, label),
    );
    // Appends the name to the message: two checks with the id C1 give "verification.checks
    // duplicates id C1".
    const repeated = (names: readonly string[], message: string) =>
      this.issues.push(...repeatedOf(names).map((name) => `${message} ${name}`));
    repeated(
      checks.map(({ id }) => id),
      'verification.checks duplicates id',
    );
    repeated(
      utilities.map(({ name }) => name),
      'verification.utilities duplicates name',
    );
    // A check with an invalid kind carries the first of CHECK_KINDS and may satisfy this test by
    // that, but its own issue already refuses the report.
    for (const kind of REQUIRED_CHECK_KINDS)
      if (!checks.some((check) => check.kind === kind))
        this.issues.push(`verification.checks must include a ${kind} result`);
    const referring = this.#withKnownFindings(checks, content);
    // An edit may remove a file or a check on its own, so under tolerance the two lists need not
    // match.
    if (!this.#toleratesDrift) this.#requireScope(checks, content);
    if (utilities.length === 0)
      this.issues.push('verification.utilities must record utility/MCP discovery or its unavailability');
    const limitations = this.#texts(value['limitations'], 'verification.limitations');
    // The texts are trimmed by now, so two that differ only in outer spaces count as duplicates.
    if (new Set(limitations).size < limitations.length)
      this.issues.push('verification.limitations must not contain duplicates');
    return {
      repositoryRevision: this.text(value['repositoryRevision'], 'verification.repositoryRevision'),
      scope: this.markdown(value['scope'], 'verification.scope'),
      checks: referring,
      utilities,
      limitations,
    };
  }

  /**
   * Strict mode reports each unknown reference. Under tolerance it is dropped without an issue, so
   * that a stored report survives the removal of a finding.
   */
  #withKnownFindings(
    checks: readonly AuditVerificationCheck[],
    { findings }: AuditReportContent,
  ): AuditVerificationCheck[] {
    const known = new Set(findings.map(({ id }) => id));
    return checks.map((check) => {
      const unknown = check.findingIds.filter((id) => !known.has(id));
      if (!this.#toleratesDrift)
        this.issues.push(...unknown.map((id) => `verification check ${check.id} references unknown finding ${id}`));
      // Copies a check only if it loses a reference; the check that was passed in is not changed.
      return unknown.length === 0 ? check : { ...check, findingIds: check.findingIds.filter((id) => known.has(id)) };
    });
  }

  /** Formatting and lint are checked for every file that was read. */
  #requireScope(checks: readonly AuditVerificationCheck[], { auditedFiles = [] }: AuditReportContent): void {
    // Several checks of a kind may share the files between them. Paths are compared as exact text,
    // so "./a.ts" does not cover "a.ts". Without auditedFiles nothing is demanded.
    for (const { path } of auditedFiles)
      for (const kind of ['format', 'lint'] as const)
        if (!checks.some((check) => check.kind === kind && check.files.includes(path)))
          this.issues.push(`${path} is missing from ${kind} verification scope`);
  }

  /**
   * Reads one check and holds its status against its exit code, command, files and findings. What
   * is demanded depends on whether the check ran.
   */
  #check(entry: UnknownRecord, label: string): AuditVerificationCheck {
    const { issues } = this;
    const kind = this.#choice(entry['kind'], CHECK_KINDS, `${label}.kind`);
    const status = this.#choice(entry['status'], CHECK_STATUSES, `${label}.status`);
    // For optional members: an absent one stays undefined without an issue, while one that is
    // present must hold text.
    const given = (name: string) =>
      entry[name] === undefined ? undefined : this.text(entry[name], `${label}.${name}`);
    // Read without text(), since an empty command is valid for a check that did not run.
    const command = typeof entry['command'] === 'string' ? entry['command'].trim() : '';
    const files = this.#texts(entry['files'], `${label}.files`);
    const findingIds = this.#texts(entry['findingIds'], `${label}.findingIds`);
    // The string "0" is no number and becomes undefined, so a check that ran is told that its exit
    // code is missing.
    const exitCode = typeof entry['exitCode'] === 'number' ? entry['exitCode'] : undefined;
    const evidencePath = given('evidencePath');
    const justification = given('justification');
    if (hasRun({ status })) {
      if (command === '') issues.push(`${label}.command is required when the check ran`);
      if (files.length === 0) issues.push(`${label}.files must identify the scoped check targets`);
      if (!Number.isInteger(exitCode)) issues.push(`${label}.exitCode is required when the check ran`);
      // A passed check without an exit code gets this message along with the one above, because
      // undefined is not 0.
      if (status === 'passed' && exitCode !== 0) issues.push(`${label}.exitCode must be 0 when passed`);
      if (status === 'failed' && exitCode === 0) issues.push(`${label}.exitCode must be non-zero when failed`);
      // Under tolerance a failed check may stand alone, as its finding may have been removed from
      // the stored report.
      if (status === 'failed' && findingIds.length === 0 && !this.#toleratesDrift)
        issues.push(`${label}.findingIds must link a failed check to an audit finding`);
    } else if (exitCode !== undefined) {
      issues.push(`${label}.exitCode must be omitted when the check did not run`);
    }
    return withoutAbsent({
      id: this.text(entry['id'], `${label}.id`),
      kind,
      command,
      files,
      status,
      exitCode,
      evidence: this.markdown(entry['evidence'], `${label}.evidence`),
      evidencePath,
      justification,
      findingIds,
    });
  }

  #utility(entry: UnknownRecord, label: string): AuditVerificationUtility {
    const status = this.#choice(entry['status'], UTILITY_STATUSES, `${label}.status`);
    return {
      name: this.text(entry['name'], `${label}.name`),
      status,
      evidence: this.markdown(entry['evidence'], `${label}.evidence`),
    };
  }

  /** What stands in for an unknown value is never seen: the report is refused. */
  #choice<const Choice extends string>(value: unknown, choices: readonly [Choice, ...Choice[]], label: string): Choice {
    // A missing value gives two issues, "is required" from here and "is invalid" below.
    const text = this.text(value, label);
    const choice = choices.find((known) => known === text);
    if (choice === undefined) this.issues.push(`${label} is invalid`);
    // The parameter type demands at least one choice, so the first one exists and the result needs
    // no undefined.
    return choice ?? choices[0];
  }
}

/** Each once, in the order of its repetition. */
function repeatedOf(names: readonly string[]): string[] {
  // indexOf finds the first place of a name, so each later place passes the filter and the set
  // merges them: a, b, b, a gives b, a. Blanks are left out because they were reported as missing.
  return [...new Set(names.filter((name, index) => name !== '' && names.indexOf(name) < index))];
}
