/*
 * Finds or creates the thread in which an auditor judges a coordinator's work, and prepares that
 * auditor's settings and tools. The implementation, independent and Achievement paths validate
 * their input, share a running call through a SingleFlight, check the coordinator and then meet in
 * #ensure. There the auditor is looked up or created, loses a session whose runtime no longer
 * fits, and is linked with its coordinator in both directions. The auditor of a completed
 * Assignment comes from the rework service instead. No thread is kept in the class: the thread
 * manager stores them, and the calls read them from there.
 */
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { UtilityTurn } from '../../chat/chat-engine/utilities/chat-engine-utilities.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import type { BudgetContext } from '../../utilities/utility-orchestration-service/turn-state.ts';
import type { Planning } from '../planning.ts';

export interface PreparedAuditUtilities {
  /** What the auditor is told of its tools. */
  instructions?: string;
  /**
   * False can come together with instructions, because a failed preparation puts its reason there.
   * Their presence is therefore no proof that the tools work.
   */
  runtimeAvailable: boolean;
}

type Services = Pick<Planning, 'assignments'>;

/**
 * The threads in which work is judged. Each thread has one auditor, and each Assignment one of its own: with its session
 * it keeps what it found before, and can check that after the rework.
 */
export class AuditorThreads {
  readonly #host: ChatEngine;
  readonly #services: Services;
  /**
   * Each kind of audit has a flight of its own, as the key holds only project and coordinator. In
   * a shared one, a call could join another kind's run and skip its own checks.
   */
  readonly #implementation = new SingleFlight<Thread>();
  readonly #independent = new SingleFlight<Thread>();
  readonly #achievement = new SingleFlight<Thread>();

  constructor(host: ChatEngine, services: Services) {
    this.#host = host;
    this.#services = services;
  }

  /**
   * A call that joins a running one gets that one's thread, and its own isEligible is never asked.
   */
  ensureImplementationAuditorThread(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
    isEligible: (thread: Thread) => Promise<boolean>,
  ): Promise<Thread> {
    return this.#once(this.#implementation, projectId, coordinatorThreadId, settings, async (auditorSettings) => {
      const coordinator = await this.#host.threadManager.getThread(projectId, coordinatorThreadId);
      if (!coordinator) throw new Error('Engineering audit coordinator not found.');
      if (!(await isEligible(coordinator)))
        throw new Error('An approved Engineering implementation is required before audit.');
      // The Assignment chooses the path: a completed one has its own auditor, one in another state
      // ends the attempt, and without one the coordinator's auditor is used.
      const assignment = this.#services.assignments.getActive(projectId, coordinatorThreadId);
      if (assignment?.status === 'completed')
        return this.ensureAssignmentAuditorThread(projectId, coordinatorThreadId, auditorSettings);
      if (assignment)
        throw new Error('The Assignment is still running. Finish and review its remaining tasks before auditing.');
      // Stands after the Assignment checks, so a completed Assignment gets its auditor even while
      // loopMode is on.
      if (coordinator.settings?.loopMode) throw new Error('Achievement audits use their Achievement Auditor thread.');
      return this.#ensure(coordinator, auditorSettings);
    });
  }

  ensureIndependentAuditorThread(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
  ): Promise<Thread> {
    return this.#once(this.#independent, projectId, coordinatorThreadId, settings, async (auditorSettings) =>
      this.#ensure(await this.requireIndependent(projectId, coordinatorThreadId), auditorSettings),
    );
  }

  ensureAchievementAuditorThread(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
  ): Promise<Thread> {
    // The scope comes first because #ensure copies scopeBucketId from the coordinator that it is
    // handed.
    return this.#once(this.#achievement, projectId, coordinatorThreadId, settings, async (auditorSettings) =>
      this.#ensure(await this.ensureAchievementScope(projectId, coordinatorThreadId), auditorSettings),
    );
  }

  /** Of a completed Assignment. */
  async ensureAssignmentAuditorThread(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
  ): Promise<Thread> {
    const { threadManager } = this.#host;
    // Callers can come here without passing #once, so the input is checked here as well. Settings
    // that went through auditorSettings before come out of it the same.
    const next = auditorSettings(validateThreadSettings(settings));
    const auditor = await this.#services.assignments.rework.ensureAuditorThread(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
      next,
    );
    await this.#resetAuditorRuntimeIfChanged(auditor, next);
    await threadManager.updateSettings(projectId, auditor.id, next);
    const updated = await threadManager.updateThread(projectId, auditor.id, { userInputLocked: true });
    return (await threadManager.getThread(projectId, auditor.id)) ?? updated;
  }

  /** The thread that works towards an Achievement, as the root of its workflow. */
  async ensureAchievementScope(projectId: string, coordinatorThreadId: string): Promise<Thread> {
    const { threadManager } = this.#host;
    const thread = await threadManager.getThread(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
    );
    if (!thread) throw new Error('Achievement coordinator not found.');
    // The update below would overwrite the role of an auditor, and findAuditorThread would then no
    // longer recognise it.
    if (thread.achievementRole === 'auditor') throw new Error('An Achievement Auditor cannot coordinate Achievement.');
    return threadManager.updateThread(projectId, coordinatorThreadId, {
      achievementRole: 'coordinator',
      scopeBucketId: thread.scopeBucketId ?? 'default',
    });
  }

  async requireIndependent(projectId: string, coordinatorThreadId: string): Promise<Thread> {
    const coordinator = await this.#host.threadManager.getThread(projectId, coordinatorThreadId);
    if (!coordinator?.independentAudit) throw new Error('Independent audit is not enabled for this thread.');
    return coordinator;
  }

  /** Undefined for a thread that was never audited. The pointer of the thread may be out of date. */
  async findAuditorThread(projectId: string, coordinatorThreadId: string, known?: Thread): Promise<Thread | undefined> {
    const { threadManager } = this.#host;
    const coordinator = known ?? (await threadManager.getThread(projectId, coordinatorThreadId));
    if (!coordinator) return undefined;
    // Role and back link must both match, so a pointer to some other thread is not believed.
    const isAuditor = (thread: Thread | undefined) =>
      thread?.achievementRole === 'auditor' && thread.coordinatorThreadId === coordinatorThreadId;
    const linked =
      coordinator.auditorThreadId && (await threadManager.getThread(projectId, coordinator.auditorThreadId));
    if (linked && isAuditor(linked)) return linked;
    // The search covers a pointer that is absent or leads elsewhere. Of several matches, the first
    // in the list wins.
    return (await threadManager.listThreads(projectId)).find(isAuditor);
  }

  /** Its reports stay: they belong to the thread that was audited. */
  async removeIndependentAuditorThread(projectId: string, coordinatorThreadId: string, known?: Thread): Promise<void> {
    const auditor = await this.findAuditorThread(projectId, coordinatorThreadId, known);
    // The coordinator's pointer is not touched here; findAuditorThread copes with one that leads
    // nowhere.
    if (auditor) await this.#host.threadManager.deleteThread(projectId, auditor.id);
  }

  /** What a provider's limit holds back is the session that met it, so another model begins a new one. */
  async #resetAuditorRuntimeIfChanged(auditor: Thread, next: ThreadSettings): Promise<void> {
    const { units, state } = this.#host;
    const { id, sessionId, settings } = auditor;
    // Without a session there is nothing to drop. Settings without a harnessId cannot show which
    // runtime the session had, so it is dropped too.
    if (!sessionId || (settings?.harnessId && !hasOtherRuntime(settings, next))) return;
    await units.utilities?.cleanupTurnUtilities(sessionId);
    state.retryScheduler?.dropThread(id);
    await units['threads-delete'].dropSession(auditor, sessionId);
  }

  /** The coordinator's settings with the model that its user chose for audits. */
  async loopAuditSettings({ loopAuditor, ...settings }: ThreadSettings): Promise<ThreadSettings> {
    // The thread's own loopAuditor wins, and the configuration is read only without one. If
    // neither names a model, the thread's settings stay whole, account and context window
    // included.
    const model = loopAuditor ?? (await this.#host.storage.getConfig()).agentDefaults?.auditor;
    // What belongs to another model must not be left beside the new one.
    const { accountId: _account, inferenceMode: _inference, contextWindow: _window, ...apart } = settings;
    return { ...(model ? { ...apart, ...model } : settings), permissionLevel: 'auto_review', loopMode: false };
  }

  /** An audit without the app's tools is still an audit, whose report says so. */
  async prepareAuditUtilities(turn: UtilityTurn, budget: BudgetContext): Promise<PreparedAuditUtilities> {
    const { units, log } = this.#host;
    const { sessionId, thread } = turn;
    try {
      // An empty result becomes undefined, so that it counts as no tools, just like an absent
      // utilities unit, and is not reported as an error.
      const instructions = (await units.utilities?.prepareTurnUtilities(turn, budget)) || undefined;
      return { ...(instructions && { instructions }), runtimeAvailable: instructions !== undefined };
    } catch (error) {
      const reason = errorText(error);
      log.error('Audit utility preparation failed', {
        projectId: thread.projectId,
        auditorThreadId: thread.id,
        sessionId,
        error: reason,
      });
      // A preparation that broke off halfway may have left something for this session.
      await units.utilities?.cleanupTurnUtilities(sessionId);
      return {
        runtimeAvailable: false,
        instructions: `The app utility gateway could not be prepared for this audit: ${reason}. Record this exact limitation in verification.utilities and verification.limitations.`,
      };
    }
  }

  #once(
    flight: SingleFlight<Thread>,
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
    create: (settings: ThreadSettings) => Promise<Thread>,
  ): Promise<Thread> {
    // Validation runs before the flight and outside any async function, so bad input throws at the
    // call itself and does not reject the returned promise.
    validateEntityId(projectId, 'Project ID');
    validateEntityId(coordinatorThreadId, 'Coordinator thread ID');
    const next = auditorSettings(validateThreadSettings(settings));
    // The settings are not in the key: of two calls at once for project p and thread t, both under
    // "p:t", the second gets the auditor as the first one's settings made it.
    return flight.run(`${projectId}:${coordinatorThreadId}`, () => create(next));
  }

  async #ensure(coordinator: Thread, settings: ThreadSettings): Promise<Thread> {
    const { threadManager } = this.#host;
    const { projectId, id } = coordinator;
    const auditor =
      (await this.findAuditorThread(projectId, id, coordinator)) ?? (await this.#create(coordinator, settings));
    // Compares with the settings that the auditor was read with. It comes before they are
    // replaced, so if dropping the session fails, the stored ones still show the old runtime and
    // the next call tries again.
    await this.#resetAuditorRuntimeIfChanged(auditor, settings);
    await threadManager.updateSettings(projectId, auditor.id, settings);
    // Repeats what #create has set, for an auditor that was found and may have another scope
    // bucket than its coordinator has now.
    const updated = await threadManager.updateThread(projectId, auditor.id, {
      achievementRole: 'auditor',
      coordinatorThreadId: id,
      scopeBucketId: coordinator.scopeBucketId ?? null,
      userInputLocked: true,
    });
    // Comes last, so the coordinator points to the auditor only once that carries the role and
    // back link that findAuditorThread asks for.
    await threadManager.updateThread(projectId, id, { auditorThreadId: auditor.id });
    return (await threadManager.getThread(projectId, auditor.id)) ?? updated;
  }

  async #create(coordinator: Thread, settings: ThreadSettings): Promise<Thread> {
    const { projectId, id, providerId, title, featureSlug, scopeBucketId, workingDirectory } = coordinator;
    const names = await this.#host.storage.getWorkerNames();
    // The list must hold a name. With 4 names and a random 0.6, floor(2.4) picks index 2.
    const name = names[Math.floor(Math.random() * names.length)];
    // Role and back link are there from the start, so the next call finds this thread even if a
    // later step of #ensure fails.
    return this.#host.threadManager.createThread(
      withoutAbsent({
        projectId,
        providerId: settings.providerId ?? providerId,
        title: `audit-${name}: ${title}`,
        titleSource: 'manual' as const,
        settings,
        featureSlug,
        scopeBucketId,
        workingDirectory,
        coordinatorThreadId: id,
        achievementRole: 'auditor' as const,
        userInputLocked: true,
      }),
    );
  }
}

/**
 * The fixed values come after the spread and win over the caller's: an auditor asked for with
 * loopMode true still gets false.
 */
function auditorSettings({ loopAuditor: _auditor, ...settings }: ThreadSettings): ThreadSettings {
  return { ...settings, permissionLevel: 'auto_review', assignmentMode: false, loopMode: false };
}

/**
 * Only these four fields cost an auditor its session; a changed contextWindow, for one, keeps it.
 * Null and undefined accounts count as the same.
 */
function hasOtherRuntime(settings: ThreadSettings, next: ThreadSettings): boolean {
  return (
    settings.harnessId !== next.harnessId ||
    settings.providerId !== next.providerId ||
    settings.modelId !== next.modelId ||
    (settings.accountId ?? '') !== (next.accountId ?? '')
  );
}
