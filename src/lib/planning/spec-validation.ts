import { hasTraversal, isAbsolutePath, isWindowsPath } from '../path-text.ts';
import type {
  EngineeringSpec,
  SpecPhase,
  SpecSection,
  SpecValidation,
  SpecValidationIssue,
} from '../types/planning/spec.ts';

/** Whether a specification is complete enough to be approved. Issues that the user dismissed don't count. */
export function validateEngineeringSpec(spec: EngineeringSpec): SpecValidation {
  const dismissed = spec.dismissedValidationIssues ?? [];
  const issues = new Findings(spec).issues.filter((issue) => !dismissed.some((each) => isSameIssue(each, issue)));
  return { valid: issues.length === 0, issues };
}

export function isSameIssue(left: SpecValidationIssue, right: SpecValidationIssue): boolean {
  return (
    left.code === right.code &&
    left.section === right.section &&
    left.path === right.path &&
    left.message === right.message
  );
}

function isProjectRelativePath(path: string): boolean {
  return !isBlank(path) && !isAbsolutePath(path) && !isWindowsPath(path) && !hasTraversal(path);
}

class Findings {
  readonly issues: SpecValidationIssue[] = [];
  /** Every id of the record, with the place that used it first. */
  readonly #ids = new Map<string, string>();

  constructor({ content, annotations, context }: EngineeringSpec) {
    this.#text(content.problem, 'Problem', 'problem', 'content.problem');
    this.#text(content.resolutionSummary, 'Resolution summary', 'resolution', 'content.resolutionSummary');
    if (content.phases.length === 0)
      this.#require('Resolution must contain at least one phase.', 'resolution', 'content.phases');
    for (const [index, phase] of content.phases.entries()) this.#phase(phase, `content.phases[${index}]`);
    this.#texts(content.successCriteria, 'Success criteria', 'success_criteria', 'content.successCriteria');
    this.#text(content.testStrategy, 'Test strategy', 'test_strategy', 'content.testStrategy');
    this.#texts(
      content.documentationRequirements,
      'Documentation requirements',
      'documentation',
      'content.documentationRequirements',
    );
    this.#text(content.commitPattern, 'Commit pattern', 'commit_pattern', 'content.commitPattern');
    this.#texts(content.constraints, 'Constraints', 'constraints_risks', 'content.constraints');
    this.#texts(content.risks, 'Risks', 'constraints_risks', 'content.risks');

    for (const [index, { id, section }] of annotations.entries())
      this.#uniqueId(id, 'Annotation', section, `annotations[${index}].id`);
    for (const [index, { id, label, path }] of context.entries()) {
      this.#uniqueId(id, 'Context reference', 'constraints_risks', `context[${index}].id`);
      this.#text(label, 'Context reference label', 'constraints_risks', `context[${index}].label`);
      if (path !== undefined) this.#path(path, 'constraints_risks', `context[${index}].path`);
    }
  }

  #phase({ id, title, objective, commit, checkpoints, fileOperations }: SpecPhase, at: string): void {
    this.#uniqueId(id, 'Phase', 'resolution', `${at}.id`);
    this.#text(title, 'Phase title', 'resolution', `${at}.title`);
    this.#text(objective, 'Phase objective', 'resolution', `${at}.objective`);
    this.#text(commit, 'Phase commit', 'commit_pattern', `${at}.commit`);
    if (checkpoints.length === 0)
      this.#require('Each phase must contain at least one checkpoint.', 'resolution', `${at}.checkpoints`);
    for (const [index, checkpoint] of checkpoints.entries()) {
      const path = `${at}.checkpoints[${index}]`;
      this.#uniqueId(checkpoint.id, 'Checkpoint', 'resolution', `${path}.id`);
      this.#text(checkpoint.description, 'Checkpoint description', 'resolution', `${path}.description`);
      if (isBlank(checkpoint.evidence))
        this.#report(
          'missing_evidence',
          `Checkpoint "${checkpoint.id || index + 1}" requires observable evidence.`,
          'resolution',
          `${path}.evidence`,
        );
    }
    if (fileOperations.length === 0)
      this.#require(
        'Each phase must declare at least one expected file operation.',
        'resolution',
        `${at}.fileOperations`,
      );
    for (const [index, { path, reason }] of fileOperations.entries()) {
      this.#path(path, 'resolution', `${at}.fileOperations[${index}].path`);
      this.#text(reason, 'File operation reason', 'resolution', `${at}.fileOperations[${index}].reason`);
    }
  }

  #report(code: SpecValidationIssue['code'], message: string, section: SpecSection, path: string): void {
    this.issues.push({ code, section, path, message });
  }

  #require(message: string, section: SpecSection, path: string): void {
    this.#report('required', message, section, path);
  }

  #text(value: string, label: string, section: SpecSection, path: string): void {
    if (isBlank(value)) this.#require(`${label} is required.`, section, path);
  }

  #texts(values: readonly string[], label: string, section: SpecSection, path: string): void {
    if (values.length === 0) this.#require(`${label} must contain at least one item.`, section, path);
    for (const [index, value] of values.entries()) this.#text(value, `${label} item`, section, `${path}[${index}]`);
  }

  #uniqueId(id: string, label: string, section: SpecSection, path: string): void {
    const first = this.#ids.get(id);
    if (isBlank(id)) this.#require(`${label} id is required.`, section, path);
    else if (first === undefined) this.#ids.set(id, path);
    else this.#report('duplicate_id', `${label} id "${id}" duplicates ${first}.`, section, path);
  }

  #path(value: string, section: SpecSection, path: string): void {
    if (!isProjectRelativePath(value))
      this.#report('invalid_path', 'The path must be relative to the project and stay within it.', section, path);
  }
}

/** Also of what an older or foreign record lacks. */
function isBlank(value: unknown): boolean {
  return typeof value !== 'string' || value.trim() === '';
}
