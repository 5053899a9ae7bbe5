/*
 * Builds a working coordinator for tests on a test chat engine that a scripted driver answers for.
 * The document and Assignment engines use that engine's own database and storage, and the
 * coordinator is joined through the same function the app uses. Because these parts refer to one
 * another, a silent partners object is handed out first and completed once the coordinator exists.
 * The result exposes the parts with a few shortcuts and cleans up when disposed.
 */
import type { AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { AssignmentEngine } from '../assignments/assignment-engine.ts';
import { ChatEngineAssignmentRun } from '../assignments/chat-engine-assignment-run.ts';
import { AUTHOR, COORDINATOR, ONE_SCOPE, silentPartners, testContent } from '../assignments/test-assignments.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { SpecEngine } from '../specs/spec-engine.ts';
import { joinCoordinator } from './start-coordinator.ts';

/**
 * A fixed pair, so tests can spread it into methods that take project and thread id first.
 */
export const HERE = [TEST_PROJECT, COORDINATOR] as const;

/** A thread that coordinates, with everything but workers and audits. */
export async function testCoordinator(driver: ScriptedDriver) {
  const app = await testEngine([driver]);
  const { engine: host } = app;
  const { database, storage, threadManager: threads } = host;
  await app.createThread(COORDINATOR);
  const files = new FeatureFiles(storage, database);
  const specs = new SpecEngine(database, files);
  // The same object goes to the engine, the run and the coordinator; its fields are filled in
  // later, so it must not be replaced by a new one.
  const assignmentPartners = silentPartners();
  const assignments = new AssignmentEngine({
    database,
    storage,
    files,
    threads,
    partners: assignmentPartners,
    announceThread: () => undefined,
    workerScopes: ONE_SCOPE,
  });
  const assignmentRun = new ChatEngineAssignmentRun(host, assignments, specs, assignmentPartners);
  host.addUnits({ 'assignment-run': assignmentRun });
  const unit = joinCoordinator(host, { assignments, assignmentRun, assignmentPartners, specs, files });
  // Possible only now, since building the unit already needed the partners. One unit fills both
  // roles.
  assignmentPartners.coordinator = assignmentPartners.drafts = unit;
  return {
    app,
    host,
    threads,
    specs,
    assignments,
    assignmentRun,
    partners: assignmentPartners,
    unit,
    // Reads the thread anew on each call; undefined when there is no such thread.
    status: async (id: string = COORDINATOR) => (await threads.getThread(TEST_PROJECT, id))?.status,
    // Stores a draft directly through the Assignment engine, without a model turn or a draft run.
    async draft(...tasks: AssignmentTask[]) {
      return assignments.createDraft({
        projectId: TEST_PROJECT,
        coordinatorThreadId: COORDINATOR,
        content: testContent(...tasks),
        provenance: AUTHOR,
      });
    },
    // The run's API closes first, while the app it was built on is still up.
    async [Symbol.asyncDispose]() {
      await assignmentRun.closeAssignmentApi();
      await app[Symbol.asyncDispose]();
    },
  };
}
