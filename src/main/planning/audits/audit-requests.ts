/*
 * Builds the opening text of an audit together with an origin record that names what the audit
 * rests on. The yardstick depends on the entry point: the thread's own documents, the transcript
 * alone, or a completed Assignment told task by task. Paths, annotations and later messages are
 * gathered from the planning services and the thread manager, then joined by a helper that drops
 * what is absent. If the thread has a report already, it is appended so that the auditor checks
 * its findings again.
 */
import { formatConversationTranscript } from '../../../lib/conversation/history-recap.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { AuditReportOrigin } from '../../../lib/types/planning/audit-report.ts';
import type { DocumentAnnotation } from '../../../lib/types/planning/document.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import { toldTasks } from '../assignments/told-tasks.ts';
import { saidSince } from '../documents/said-since.ts';
import type { Planning } from '../planning.ts';
import { laterBrainstorm } from '../specs/agreed-documents.ts';
import { wordsToWorkers } from '../workers/words-to-workers.ts';

const MAX_TRANSCRIPT = 80_000;

type Services = Pick<Planning, 'assignments' | 'auditReports' | 'brainstorms' | 'files' | 'specs'>;

/** What an auditor judges by, and where the report says so. */
export interface AuditRequest {
  text: string;
  origin: Omit<AuditReportOrigin, 'provenance'>;
}

/** Writes what auditors are asked. They may work elsewhere than in the project's folder, so they get whole paths. */
export class AuditRequests {
  readonly #host: ChatEngine;
  readonly #services: Services;

  constructor(host: ChatEngine, services: Services) {
    this.#host = host;
    this.#services = services;
  }

  /** By what was specified: an approved specification, a finalized Brainstorm, or the goal with the conversation about it. */
  async implementation(coordinator: Thread): Promise<AuditRequest> {
    const { projectId, id, achievementGoal } = coordinator;
    const { specs, brainstorms } = this.#services;
    const { threadManager, units } = this.#host;
    const spec = specs.getActive(projectId, id);
    const brainstorm = await units.brainstorm?.implementationBrainstormContract(projectId, id);
    const isSpecified = spec?.status === 'approved';
    // Spreading false or undefined adds nothing, so a document that does not apply leaves no keys.
    // A finalized Brainstorm is recorded also beside an approved specification, although the
    // specification is then the contract.
    const origin = {
      ...(isSpecified && { specId: spec.id, specVersion: spec.version }),
      ...(brainstorm && { brainstormId: brainstorm.id, brainstormVersion: brainstorm.version }),
    };
    // A text from laterBrainstorm takes the place of the plain Brainstorm paragraph below.
    const later = isSpecified ? await laterBrainstorm(this.#services, spec) : undefined;
    // Conditions that fail leave a falsy value, which paragraphs drops. An approved specification
    // gives its path, its open annotations and what was said since its approval. A Brainstorm
    // alone is named the contract and counts from finalizedAt, with the goal added if there is
    // one. With neither, the goal and the transcript remain.
    const text = paragraphs(
      'Audit the implementation of this thread.',
      isSpecified &&
        `Specification, which is the contract: ${await specs.markdownPath(projectId, id, spec.id, spec.version)}`,
      isSpecified && openAnnotations(spec.annotations),
      later,
      !later &&
        brainstorm &&
        `Finalized Brainstorm${isSpecified ? '' : ', which is the contract'}: ${await brainstorms.markdownPath(projectId, id, brainstorm.id, brainstorm.version)}`,
      (isSpecified || brainstorm) &&
        (await saidSince(threadManager, projectId, id, isSpecified ? spec.approvedAt : brainstorm?.finalizedAt)),
      !isSpecified && achievementGoal && `Achievement goal:\n${achievementGoal}`,
      !isSpecified && !brainstorm && (await this.#transcript(coordinator)),
      await this.#previousReport(coordinator),
    );
    return { text, origin };
  }

  /** By the conversation alone. */
  async independent(coordinator: Thread): Promise<AuditRequest> {
    const text = paragraphs(
      'Audit what was delivered in the thread whose transcript follows.',
      await this.#transcript(coordinator),
      await this.#previousReport(coordinator),
    );
    // The origin names no document, even if the thread has an approved specification, since none
    // was consulted.
    return { text, origin: { independent: true } };
  }

  async assignment(plan: AssignmentPlan, coordinator: Thread): Promise<AuditRequest> {
    const { id, version, projectId, coordinatorThreadId, specId, specVersion, content, auditCycle, approvedAt } = plan;
    const { assignments, specs } = this.#services;
    const linked = specId !== undefined && specVersion !== undefined ? { specId, specVersion } : undefined;
    // May be null though the plan is linked. The path of the specification is still given then,
    // but the later Brainstorm is skipped and the messages are counted from the plan's own
    // approval.
    const spec = linked && specs.getVersion(projectId, coordinatorThreadId, linked.specId, linked.specVersion);
    // Task blocks are built concurrently, yet Promise.all returns them in the order of toldTasks.
    const text = paragraphs(
      `Audit the completed Assignment "${content.title}".`,
      `Assignment: ${await assignments.artifacts.markdownPath(projectId, coordinatorThreadId)}`,
      linked &&
        `Specification, which is the contract: ${await specs.markdownPath(projectId, coordinatorThreadId, linked.specId, linked.specVersion)}`,
      spec && (await laterBrainstorm(this.#services, spec)),
      `All paths below .tdl/ are in the project's own folder, ${this.#services.files.place(projectId, coordinatorThreadId).project.path}.`,
      ...(await Promise.all(toldTasks(content.tasks).map((task) => this.#taskBlock(plan, task)))),
      await saidSince(this.#host.threadManager, projectId, coordinatorThreadId, spec?.approvedAt ?? approvedAt),
      await wordsToWorkers(this.#host, plan, content.tasks),
      await this.#previousReport(coordinator),
    );
    // The rework cycle is compared with undefined and not tested for truth, so a cycle of 0 would
    // still be recorded.
    return {
      text,
      origin: {
        ...linked,
        assignmentId: id,
        assignmentVersion: version,
        ...(auditCycle?.reworkCycle !== undefined && { reworkCycle: auditCycle.reworkCycle }),
      },
    };
  }

  async #taskBlock(plan: AssignmentPlan, task: AssignmentTask): Promise<string> {
    const { id, title, expectedFiles, auditChecklist, report, review, leftOut } = task;
    // Compared with undefined, so an empty reason counts as left out too. Such a task ends here:
    // no evidence is read, and no checklist is given that the auditor could hold against the work.
    if (leftOut !== undefined)
      return `Task ${id}: ${title}\nThe user had it left out: “${leftOut}”. That it is missing is no fault.`;
    const { artifacts } = this.#services.assignments;
    const baseline = await artifacts.readEvidence(plan, task, 'baseline');
    const check = await artifacts.readEvidence(plan, task, 'check');
    // Expected files and checklist are shown even when empty, as None, while the commit, the
    // worker's evidence and the checklist review vanish when there is nothing to report.
    return [
      `Task ${id}: ${title}`,
      'Expected files:',
      ...listed(expectedFiles),
      'Audit checklist:',
      ...listed(auditChecklist),
      `Baseline evidence: ${baseline.path}`,
      `Final-check evidence: ${check.path}`,
      ...(report?.commitHash ? [`Reported commit: ${report.commitHash}`] : []),
      ...(report?.evidence.length ? ['Worker-reported evidence:', ...listed(report.evidence)] : []),
      ...(review?.checklistResults.length
        ? [
            'Sr. Engineer checklist review:',
            ...review.checklistResults.map(
              ({ passed, item, evidence: shown }) =>
                `  - ${passed ? 'PASS' : 'FAIL'}: ${item}${shown ? ` - ${shown}` : ''}`,
            ),
          ]
        : []),
    ].join('\n');
  }

  /** What the user asked, and what the agent said it did. */
  async #transcript({ projectId, id }: Thread): Promise<string> {
    const messages = await this.#host.threadManager.loadMessageRecords(projectId, id);
    // A record without a visibility counts as conversation. Records with another value are removed
    // before the character limit is applied, so they use up none of it.
    const said = messages.filter(({ visibility = 'conversation' }) => visibility === 'conversation');
    const transcript = formatConversationTranscript(said, { maxCharacters: MAX_TRANSCRIPT });
    return `Transcript:\n<transcript>\n${transcript}\n</transcript>`;
  }

  async #previousReport({ projectId, id }: Thread): Promise<string | undefined> {
    const report = this.#services.auditReports.getActive(projectId, id);
    // A first audit has no predecessor, and the undefined drops out in paragraphs.
    if (!report) return undefined;
    return paragraphs(
      `Previous audit report: ${await this.#services.auditReports.markdownPath(projectId, id, report.id, report.version)}`,
      'The work went on since. Check each of its findings and each open annotation against the work as it is now.',
      openAnnotations(report.annotations),
    );
  }
}

function openAnnotations(annotations: readonly DocumentAnnotation[]): string {
  return `Open annotations:\n${formatOpenAnnotations(annotations)}`;
}

function listed(entries: readonly string[]): string[] {
  return entries.length > 0 ? entries.map((entry) => `  - ${entry}`) : ['  - None'];
}

/**
 * Empty strings drop out as well as false, null and undefined, so no double gap appears in the
 * text.
 */
function paragraphs(...texts: (string | false | undefined | null)[]): string {
  return texts.filter(Boolean).join('\n\n');
}
