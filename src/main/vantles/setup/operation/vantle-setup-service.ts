import { randomUUID } from 'node:crypto';
import { errorText } from '../../../../lib/error-text.ts';
import type {
  PreflightReport,
  VantlePreflight,
  VantleSetupOperation,
  VantleSetupProgress,
  VantleSetupStep,
} from '../../../../lib/types/vantle-setup.ts';
import type { VantleSetupConfiguration } from '../../../../lib/types/vantle.ts';
import { lastText } from '../../../../lib/text-bounds.ts';
import { isAnswerLost } from '../../../../lib/vantles/lost-answer.ts';
import { Logger } from '../../../base/logger.ts';
import { isInstanceAlive } from '../../../base/temporary-paths.ts';
import { CONNECTION_FAILED } from '../../ssh/connection-failure.ts';
import { readableOutput } from '../../ssh/remote-failure.ts';
import { assessPreflight } from '../machine/assessment.ts';
import { deviceTimezone } from '../machine/clock.ts';
import { buildSetupPlan, type PlannedStep, plannedStepsToSetupSteps, type SetupPlan } from '../plan/setup-plan.ts';
import type { SetupPorts } from './setup-ports.ts';
import { appended, type SetupJournal, SetupRecords } from './setup-records.ts';
import { type RunningStep, SetupSteps } from './setup-steps.ts';

const INTERRUPTED = 'Reroruv closed while this step was running. Its result is re-checked before setup continues.';
const STILL_ENDING =
  'The step that was running when setup was cancelled has not ended on the Vantle yet. Try again once it has.';

const MAX_OUTPUT = 50_000;
/** What each run of a step tells anew. */
const FIELDS_OF_A_RUN = [
  'finishedAt',
  'durationMs',
  'error',
  'installProgress',
  'skippedReason',
  'detail',
  'output',
] as const;

/** What the transport and its diagnosis say when sudo or root is missing. */
const REFUSED_ELEVATION =
  /^sudo:|not allowed to run this command with sudo|require root or sudo|cannot authenticate sudo|incorrect password attempt/i;

/** The set-up of one Vantle. */
interface Setup {
  operation?: VantleSetupOperation;
  /** Another running instance of the app works on the operation. */
  foreignOwner?: string;
  journal?: SetupJournal;
  /** Never stored: after a restart the machine is looked at anew. */
  plan?: SetupPlan;
  report?: PreflightReport;
  /** Ends with the last step that has begun and what is written about it. */
  execution?: Promise<void>;
  isCancelled: boolean;
}

/** Prepares Vantles for agents: looks, plans, and goes through the steps, one set-up at a time for each Vantle. */
export class VantleSetupService {
  readonly #ports: SetupPorts;
  readonly #steps: SetupSteps;
  readonly #records: SetupRecords;
  readonly #setups = new Map<string, Setup>();
  #recovered: Promise<number> | undefined;

  constructor(storage: ConstructorParameters<typeof SetupRecords>[0], ports: SetupPorts) {
    this.#records = new SetupRecords(storage);
    this.#ports = ports;
    this.#steps = new SetupSteps(ports);
  }

  async preflight(vantleId: string): Promise<VantlePreflight> {
    await this.recover();
    const report = await this.#ports.preflight(vantleId);
    this.#setupOf(vantleId).report = report;
    return { report, assessment: assessPreflight(report) };
  }

  /** Answers as soon as the steps begin. A set-up that is under way is answered as it is. */
  async startSetup(vantleId: string, configuration: VantleSetupConfiguration): Promise<VantleSetupOperation> {
    const running = await this.getOperationForVantle(vantleId);
    const setup = this.#setupOf(vantleId);
    if (running && isActive(running)) {
      Logger.dev('Vantle setup already active', { vantleId, operationId: running.id });
      return running;
    }
    if (setup.execution) await settled(setup);
    const { assessment } = await this.#look(vantleId);
    const blocking = assessment.issues.find((issue) => issue.blocking)?.message;
    const plan = buildSetupPlan(assessment, configuration, deviceTimezone());
    const obstacle = blocking ?? plan.blockers[0];
    if (obstacle !== undefined) throw new Error(`${obstacle} Fix this on the Vantle, then run setup again.`);

    if (setup.execution) await settled(setup);
    // Somebody else may have started one while the machine was looked at.
    const { operation: former } = setup;
    if (former && isActive(former)) return structuredClone(former);
    const now = Date.now();
    const operation: VantleSetupOperation = {
      id: randomUUID(),
      vantleId,
      status: 'running',
      setupComplete: former?.setupComplete === true || former?.status === 'succeeded',
      configuration,
      steps: plannedStepsToSetupSteps(plan),
      startedAt: now,
      updatedAt: now,
    };
    Object.assign(setup, { operation, plan, journal: { sequence: 0, events: [] } });
    delete setup.foreignOwner;
    return this.#begin(vantleId, setup, operation, plan);
  }

  async retrySetup(vantleId: string): Promise<VantleSetupOperation> {
    await this.recover();
    const setup = this.#setupOf(vantleId);
    const { operation, plan: former } = setup;
    if (!operation) throw new Error('There is no vantle setup operation to retry.');
    if (isActive(operation)) throw new Error('This vantle setup is still running.');
    // From before the app's last start, which the machine has outlived in whatever state.
    if (!former) return this.startSetup(vantleId, operation.configuration);
    if (setup.execution) await settled(setup);
    const { assessment } = await this.preflight(vantleId);
    const plan = buildSetupPlan(assessment, operation.configuration, deviceTimezone());
    if (plan.blockers[0] !== undefined)
      throw new Error(`${plan.blockers[0]} Fix this on the Vantle, then retry setup.`);
    if (isActive(operation)) throw new Error('This vantle setup is still running.');
    const isSamePlan = plan.steps.every(({ id }, index) => id === former.steps[index]?.id);
    setup.plan = plan;
    operation.status = 'running';
    operation.updatedAt = Date.now();
    delete operation.error;
    delete operation.finishedAt;
    if (isSamePlan) for (const step of operation.steps) step.retryCount = (step.retryCount ?? 0) + 1;
    else operation.steps = plannedStepsToSetupSteps(plan);
    return this.#begin(vantleId, setup, operation, plan);
  }

  /** What already runs on the Vantle ends there by itself, and its outcome is kept. */
  async cancelSetup(vantleId: string): Promise<VantleSetupOperation> {
    const setup = this.#setupOf(vantleId);
    const { operation } = setup;
    if (!operation) throw new Error('There is no vantle setup operation to cancel.');
    if (!isActive(operation)) return structuredClone(operation);
    setup.isCancelled = setup.execution !== undefined;
    for (const step of operation.steps)
      if (step.status === 'running' || step.status === 'pending') step.status = 'cancelled';
    this.#end(operation, 'cancelled');
    await this.#store(setup);
    await this.#publish(vantleId, 'finalize', undefined, 'Setup cancelled. Completed steps were kept.');
    return structuredClone(operation);
  }

  /** The Vantle leaves the list. Answers where the git key lies that was given for it. */
  async forget(vantleId: string): Promise<string | undefined> {
    await this.recover();
    const setup = this.#setupOf(vantleId);
    const { operation, execution } = setup;
    // What already runs there ends by itself, and is written down no more.
    setup.isCancelled = execution !== undefined;
    delete setup.operation;
    this.#setups.delete(vantleId);
    await this.#records.remove(vantleId);
    return operation?.configuration.git.privateKeyRef;
  }

  async getOperationForVantle(vantleId: string): Promise<VantleSetupOperation | null> {
    await this.recover();
    const setup = this.#setupOf(vantleId);
    if (setup.foreignOwner !== undefined) await this.#readStored(vantleId, setup);
    return setup.operation ? structuredClone(setup.operation) : null;
  }

  async progress(vantleId: string, after = 0): Promise<VantleSetupProgress> {
    await this.recover();
    const setup = this.#setupOf(vantleId);
    if (!setup.journal || setup.foreignOwner !== undefined) setup.journal = await this.#records.readJournal(vantleId);
    const seen = Number.isSafeInteger(after) && after > 0 ? after : 0;
    const events = setup.journal.events.filter(({ sequence }) => sequence > seen);
    return { events: structuredClone(events), hasMore: events.length < setup.journal.events.length };
  }

  /** Answers how many set-ups the app's last end has interrupted. */
  recover(): Promise<number> {
    this.#recovered ??= (async () => {
      let interrupted = 0;
      for (const vantleId of await this.#records.vantleIds())
        if (await this.#readStored(vantleId, this.#setupOf(vantleId))) interrupted += 1;
      return interrupted;
    })();
    return this.#recovered;
  }

  /** Answers whether its work was cut short. */
  async #readStored(vantleId: string, setup: Setup): Promise<boolean> {
    const stored = await this.#records.readOperation(vantleId);
    if (!stored) return false;
    const { operation, owner } = stored;
    setup.operation = operation;
    delete setup.foreignOwner;
    if (!isActive(operation)) return false;
    if (isInstanceAlive(owner)) {
      setup.foreignOwner = owner;
      return false;
    }
    for (const step of operation.steps)
      if (step.status === 'running') Object.assign(step, { status: 'interrupted', error: INTERRUPTED });
    operation.status = 'interrupted';
    operation.updatedAt = Date.now();
    await this.#store(setup);
    return true;
  }

  /** The pages have often just looked themselves. */
  async #look(vantleId: string): Promise<VantlePreflight> {
    Logger.info('Vantle setup preflight started', { vantleId });
    const recent = this.#ports.recentReport(vantleId);
    if (recent) {
      this.#setupOf(vantleId).report = recent;
      const { platform, packageManager } = recent;
      Logger.info('Vantle setup reused the recent check', { vantleId, platform, packageManager });
      return { report: recent, assessment: assessPreflight(recent) };
    }
    try {
      const found = await this.preflight(vantleId);
      const { platform, packageManager } = found.report;
      Logger.info('Vantle setup preflight finished', { vantleId, platform, packageManager });
      return found;
    } catch (error) {
      Logger.error('Vantle setup preflight failed', { vantleId, message: errorText(error) });
      throw error;
    }
  }

  async #begin(
    vantleId: string,
    setup: Setup,
    operation: VantleSetupOperation,
    plan: SetupPlan,
  ): Promise<VantleSetupOperation> {
    const { promise, resolve } = Promise.withResolvers<void>();
    setup.execution = promise;
    await this.#store(setup);
    const [first] = plan.steps;
    await this.#publish(vantleId, first?.phase ?? 'preflight', first?.id);
    const answer = structuredClone(operation);
    void this.#execute(vantleId, setup, operation, plan).finally(resolve);
    return answer;
  }

  async #execute(vantleId: string, setup: Setup, operation: VantleSetupOperation, plan: SetupPlan): Promise<void> {
    try {
      await this.#runSteps(vantleId, setup, operation, plan);
    } catch (error) {
      const message = errorText(error);
      Logger.error('Vantle setup failed unexpectedly', { vantleId, message });
      if (isActive(operation)) {
        this.#end(operation, 'failed', message);
        await this.#store(setup);
        await this.#publish(vantleId, 'finalize');
      }
    } finally {
      delete setup.execution;
      setup.isCancelled = false;
    }
  }

  async #runSteps(vantleId: string, setup: Setup, operation: VantleSetupOperation, plan: SetupPlan): Promise<void> {
    for (const planned of plan.steps) {
      const step = operation.steps.find(({ id }) => id === planned.id);
      if (!step) continue;
      if (setup.isCancelled) return;
      const about = { vantleId, operationId: operation.id, stepId: step.id };
      if (step.status === 'succeeded') {
        Logger.info('Vantle setup step retained', about);
        continue;
      }
      if (planned.skippedReason !== undefined) {
        const { skippedReason } = planned;
        Object.assign(step, { status: 'skipped', skippedReason, finishedAt: Date.now(), durationMs: 0 });
        Logger.info('Vantle setup step skipped', { ...about, reason: skippedReason });
        continue;
      }
      await this.#runStep(vantleId, setup, operation, planned, step);
      if (setup.isCancelled || operation.status !== 'running') return;
    }
    this.#end(operation, 'succeeded');
    operation.setupComplete = true;
    await this.#store(setup);
    await this.#publish(vantleId, 'finalize', undefined, 'Vantle setup finished.');
  }

  async #runStep(
    vantleId: string,
    setup: Setup,
    operation: VantleSetupOperation,
    planned: PlannedStep,
    step: VantleSetupStep,
  ): Promise<void> {
    const publish = (message?: string, isLogged = true) =>
      this.#publish(vantleId, planned.phase, step.id, message, isLogged);
    const startedAt = Date.now();
    for (const field of FIELDS_OF_A_RUN) delete step[field];
    Object.assign(step, { status: 'running', startedAt }, planned.detail !== undefined && { detail: planned.detail });
    operation.updatedAt = startedAt;
    await this.#store(setup);
    await publish();

    let heard = '';
    const end = (outcome: Partial<VantleSetupStep>): void => {
      const now = Date.now();
      const output = outcome.status === 'succeeded' ? '' : readableOutput(heard);
      Object.assign(step, outcome, { finishedAt: now, durationMs: now - startedAt }, output && { output });
      operation.updatedAt = now;
    };
    const running: RunningStep = {
      ...this.#contextOf(vantleId, setup, operation, planned, step, publish),
      hear: (text) => void (heard = lastText(heard + text, MAX_OUTPUT)),
    };
    try {
      const skipped = planned.handledByApp
        ? await this.#steps.runAppStep(running)
        : await this.#steps.runShellStep(running);
      if (skipped) {
        delete step.installProgress;
        end({ status: 'skipped', ...skipped });
        const about = { vantleId, operationId: operation.id, stepId: step.id, reason: skipped.skippedReason };
        Logger.info('Vantle setup step skipped', about);
      } else {
        if (planned.verify && planned.phase === 'harnesses') await running.showProgress({ stage: 'verifying' });
        await this.#steps.verify(running);
        end({ status: 'succeeded' });
      }
      await this.#store(setup);
      await publish();
    } catch (error) {
      const message = errorText(error);
      delete step.installProgress;
      if (planned.requiresElevation && REFUSED_ELEVATION.test(message)) {
        const blocked = `${message} Setup cannot continue past this step without that access.`;
        end({ status: 'blocked', error: blocked });
        this.#end(operation, 'blocked', blocked);
      } else {
        end({
          status: isAnswerLost(message) || message.startsWith(CONNECTION_FAILED) ? 'interrupted' : 'failed',
          error: message,
        });
        this.#end(operation, 'failed', message);
      }
      await this.#store(setup);
      await publish(message);
    }
  }

  #contextOf(
    vantleId: string,
    setup: Setup,
    operation: VantleSetupOperation,
    planned: PlannedStep,
    step: VantleSetupStep,
    publish: (message?: string, isLogged?: boolean) => Promise<void>,
  ): Omit<RunningStep, 'hear'> {
    const readAgain = async () => (setup.report = await this.#ports.preflight(vantleId));
    return {
      vantleId,
      operation,
      planned,
      report: async () => setup.report ?? readAgain(),
      readAgain,
      setDetail: (detail) => void (step.detail = detail),
      isCancelled: () => setup.isCancelled,
      showProgress: async (installProgress) => {
        if (step.status !== 'running') return;
        step.installProgress = installProgress;
        await publish(undefined, false);
      },
    };
  }

  #end(operation: VantleSetupOperation, status: VantleSetupOperation['status'], error?: string): void {
    const now = Date.now();
    Object.assign(operation, { status, finishedAt: now, updatedAt: now }, error !== undefined && { error });
    this.#ports.changed(operation.vantleId);
  }

  async #store({ operation }: Setup): Promise<void> {
    if (operation) await this.#records.writeOperation(operation);
  }

  async #publish(
    vantleId: string,
    phase: string,
    currentStepId?: string,
    message?: string,
    isLogged = true,
  ): Promise<void> {
    const setup = this.#setupOf(vantleId);
    const { operation } = setup;
    if (!operation) return;
    const { id, status, startedAt, finishedAt, error } = operation;
    const current = operation.steps.find((step) => step.id === currentStepId);
    const told = { ...(message !== undefined && { message }), ...(error !== undefined && { error }) };
    if (isLogged) {
      const level = status === 'failed' || status === 'blocked' ? 'error' : 'info';
      const { status: stepStatus, durationMs } = current ?? {};
      const about = { vantleId, operationId: id, phase, stepId: currentStepId, status, stepStatus, durationMs };
      Logger[level]('Vantle setup progress', { ...about, ...told });
    }
    setup.journal = appended(setup.journal ?? { sequence: 0, events: [] }, {
      operationId: id,
      vantleId,
      status,
      phase,
      steps: operation.steps.map(summarizeStep),
      ...(currentStepId !== undefined && { currentStepId }),
      startedAt,
      ...(finishedAt !== undefined && { finishedAt }),
      ...told,
    });
    await this.#records.writeJournal(vantleId, setup.journal);
  }

  #setupOf(vantleId: string): Setup {
    const setup = this.#setups.get(vantleId) ?? { isCancelled: false };
    this.#setups.set(vantleId, setup);
    return setup;
  }
}

/** A set-up that ended by itself only writes that down; a cancelled one may be busy for long. */
async function settled({ isCancelled, execution }: Setup): Promise<void> {
  if (isCancelled) throw new Error(STILL_ENDING);
  await execution;
}

function isActive({ status }: VantleSetupOperation): boolean {
  return status === 'running' || status === 'preparing';
}

/** Without what carries no value, or is long: each event holds every step. */
function summarizeStep(step: VantleSetupStep): VantleSetupStep {
  const { id, name, status, durationMs, output: _output, ...rest } = structuredClone(step);
  const told = Object.fromEntries(Object.entries(rest).filter(([, value]) => Boolean(value)));
  return { id, name, status, ...told, ...(durationMs !== undefined && { durationMs }) };
}
