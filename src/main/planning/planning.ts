/*
 * Builds the planning engines around one set of feature files, then starts the subjects that use
 * them and connects these to the chat engine. The order matters: engines come first, then
 * coordinator, workers and audits, then the writers of documents, and last the turn kinds, stage
 * listener and channels that need those writers. Assignments and their partners refer to each
 * other, which getters resolve late. What is returned holds the engines together with the parts
 * that tools and units call.
 */
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Memory } from '../memory/memory.ts';
import type { NotificationService } from '../notifications/notification-service.ts';
import { AssignmentEngine } from './assignments/assignment-engine.ts';
import type { AssignmentPartners } from './assignments/assignment-partners.ts';
import { ChatEngineAssignmentRun } from './assignments/chat-engine-assignment-run.ts';
import { startAssignments } from './assignments/start-assignments.ts';
import { AuditEngine } from './audits/audit-engine.ts';
import { startAudits, type StartedAudits } from './audits/start-audits.ts';
import { BrainstormEngine } from './brainstorm/brainstorm-engine.ts';
import { startBrainstorm } from './brainstorm/start-brainstorm.ts';
import { serveDocuments } from './channels/serve-documents.ts';
import { startCoordinator } from './coordinator/start-coordinator.ts';
import { FeatureFiles } from './documents/feature-files.ts';
import { AchievementTurns } from './lifecycle/achievement-turns.ts';
import { EngineeringArtifacts } from './lifecycle/engineering-artifacts.ts';
import { ownsDecisions } from './lifecycle/achievement-decisions.ts';
import { followStages } from './lifecycle/follow-stages.ts';
import { PrdEngine } from './prd/prd-engine.ts';
import { startPrd } from './prd/start-prd.ts';
import type { PrototypePreviewService } from './prototypes/prototype-preview-service.ts';
import { startPrototypes } from './prototypes/start-prototypes.ts';
import { SpecEngine } from './specs/spec-engine.ts';
import { startSpecs } from './specs/start-specs.ts';
import type { ChatEngineAssignmentWorkers } from './workers/chat-engine-assignment-workers.ts';
import { startWorkers } from './workers/start-workers.ts';

/** The engines of the planning documents and of the Assignments, one each, which every subject is started with. */
export interface Planning {
  readonly files: FeatureFiles;
  readonly brainstorms: BrainstormEngine;
  readonly prds: PrdEngine;
  readonly specs: SpecEngine;
  readonly assignments: AssignmentEngine;
  readonly auditReports: AuditEngine;
  readonly assignmentPartners: AssignmentPartners;
  readonly assignmentRun: ChatEngineAssignmentRun;
  readonly prototypePreviews: PrototypePreviewService;
}

export interface StartedPlanning extends Planning {
  /** What agents ask for with their tools. */
  readonly artifacts: EngineeringArtifacts;
  readonly workers: ChatEngineAssignmentWorkers;
  readonly audits: StartedAudits;
}

/** Makes the engines, adds their units to the conversation engine and serves their channels. */
export async function startPlanning(
  core: Core,
  memory: FirstUse<Memory> | undefined,
  notifications: Pick<NotificationService, 'notifyIndependentAudit'> | undefined,
): Promise<StartedPlanning> {
  const { chatEngine, storage, database, threadManager, threadBroadcast, workerScopes } = core;
  const files = new FeatureFiles(storage, database);
  const specs = new SpecEngine(database, files);
  // They are made with the engines that they work for.
  const assignmentPartners: AssignmentPartners = {
    // Getters, because the three constants are declared further down. Reading one before its
    // declaration has run throws a ReferenceError, so nothing may ask for a partner while the
    // engines are being made or before that partner has started.
    get coordinator() {
      return coordinator;
    },
    // The coordinator takes both roles: drafts are asked of the same object.
    get drafts() {
      return coordinator;
    },
    get workers() {
      return workers;
    },
    // Partners see the audit engine alone and not the loop that is started with it.
    get audits() {
      return audits.audit;
    },
  };
  const assignments = new AssignmentEngine({
    database,
    storage,
    files,
    threads: threadManager,
    workerScopes,
    partners: assignmentPartners,
    announceThread: (thread) => threadBroadcast.broadcastThreadUpdate(thread),
  });
  // Made once and handed to all subjects below, so they share the same engines. The object is
  // complete only after the prototypes have started, which is awaited here.
  const planning: Planning = {
    files,
    brainstorms: new BrainstormEngine(database, files),
    prds: new PrdEngine(database, files),
    specs,
    assignments,
    auditReports: new AuditEngine(database, files),
    assignmentPartners,
    assignmentRun: new ChatEngineAssignmentRun(chatEngine, assignments, specs, assignmentPartners),
    prototypePreviews: await startPrototypes(core),
  };
  startAssignments(core, planning);
  // From here on the partners become readable one by one: the coordinator and drafts now, the
  // workers and audits after the next two lines.
  const coordinator = startCoordinator(core, planning);
  const workers = startWorkers(core, planning);
  const audits = startAudits(core, planning, notifications);
  const spec = startSpecs(chatEngine, planning);
  const prd = startPrd(chatEngine, planning);
  // Awaited before Brainstorm starts, which is handed the same PRD writer, and before any channel
  // is served.
  await prd.recoverInterruptedPrds();
  const brainstorm = await startBrainstorm(chatEngine, planning, prd);
  // Needs the three writers, which is why it cannot be made with the engines above.
  const artifacts = new EngineeringArtifacts(chatEngine, planning, { brainstorm, prd, spec });
  chatEngine.state.documentTurnKinds.push(artifacts, new AchievementTurns(chatEngine));
  // Takes the loop and not the audit engine, since a stage that reaches Achievement begins with
  // the loop.
  followStages(chatEngine, planning, { brainstorm, prd, spec, achievement: audits.loop });
  // Evaluated anew at each call, so the answer follows the current Assignment, stages and
  // specification.
  chatEngine.state.achievementOwnsDecisions = (thread) => ownsDecisions(chatEngine, planning, thread);
  serveDocuments(core, { planning, brainstorm, prd, memory });
  // The spread copies references. The partners object stays the same one, and its getters go on
  // working.
  return { ...planning, artifacts, workers, audits };
}
