import { succeeds } from '../../../../lib/async/succeeds.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { InstallProgress, PreflightReport, VantleSetupOperation } from '../../../../lib/types/vantle-setup.ts';
import { Logger } from '../../../base/logger.ts';
import { remoteArgvCommand, VANTLE_HARNESS_PATH } from '../../ssh/remote-commands.ts';
import { shellForPlatform } from '../../ssh/vantle-remote-shell.ts';
import { HARNESS_PREFIX } from '../harnesses/harness-operations.ts';
import { assessPreflight, WINDOWS_SSHD_STARTUP_COMMAND } from '../machine/assessment.ts';
import type { PlannedCommand } from '../plan/install-plans.ts';
import {
  type PlannedStep,
  sshdStartsAutomatically,
  windowsSshdStartupScript,
  windowsSshdStepDetail,
} from '../plan/setup-plan.ts';
import { VantleInstallProgress } from './install-progress.ts';
import type { SetupPorts } from './setup-ports.ts';

/** A whole system may be upgraded. */
const PACKAGE_TIMEOUT_MS = 60 * 60_000;
const INSTALL_TIMEOUT_MS = 30 * 60_000;
const STEP_TIMEOUT_MS = 20 * 60_000;
const VERIFY_TIMEOUT_MS = 60_000;
const PROGRESS_MS = 750;
const NODE_CHECK = "process.exit(Number(process.versions.node.split('.')[0]) < 22 ? 1 : 0)";

/** One step of a set-up as its executor sees it. */
export interface RunningStep {
  vantleId: string;
  operation: VantleSetupOperation;
  planned: PlannedStep;
  /** The last look at the machine, or a first one. */
  report(): Promise<PreflightReport>;
  /** A fresh look. */
  readAgain(): Promise<PreflightReport>;
  setDetail(detail: string): void;
  isCancelled(): boolean;
  /** Shows how far the installation is. */
  showProgress(progress: InstallProgress): Promise<void>;
  /** Takes what its commands print. */
  hear(text: string): void;
}

/** Carries out the steps of a set-up. Each fails with a sentence for the user. */
export class SetupSteps {
  readonly #ports: SetupPorts;

  constructor(ports: SetupPorts) {
    this.#ports = ports;
  }

  /** Answers why the step was skipped, if it was. */
  async runAppStep(step: RunningStep): Promise<{ skippedReason: string } | undefined> {
    const { vantleId, planned, operation, setDetail } = step;
    const { configuration } = operation;
    switch (planned.id) {
      case 'preflight': {
        const { supported, issues } = assessPreflight(await step.report());
        if (!supported)
          throw new Error(issues.find(({ blocking }) => blocking)?.message ?? 'This Vantle platform is not supported.');
        return undefined;
      }
      case 'accounts': {
        setDetail('Copying selected accounts and portable configuration into the vantle.');
        const { selectedHarnesses, synchronizeConfiguration } = configuration;
        failWithFirst(await this.#ports.syncAccounts(vantleId, selectedHarnesses, synchronizeConfiguration));
        return undefined;
      }
      case 'git-identity':
        failWithFirst(await this.#ports.configureGit(vantleId, configuration.git));
        return configuration.git.enabled
          ? undefined
          : { skippedReason: 'The key of its own that this machine had is deleted there.' };
      case 'timezone':
        return this.#matchClock(step);
      case 'sshd-autostart':
        return this.#startServerWithWindows(step);
      case 'service':
        await this.#ports.installService(vantleId);
        return undefined;
      case 'verify': {
        const chosen = new Set(configuration.selectedHarnesses.map(({ harnessId }) => harnessId));
        const { harnesses, issues } = assessPreflight(await step.readAgain());
        const faulty = harnesses.filter(
          ({ harnessId, supported, health }) =>
            chosen.has(harnessId) && supported && (health === 'missing' || health === 'broken'),
        ).length;
        // Some logins may install nothing.
        const lacking = issues.find(({ code }) => code === 'missing-git')?.message;
        if (faulty > 0) setDetail(`${faulty} ${faulty === 1 ? 'harness' : 'harnesses'} still need attention.`);
        else if (lacking !== undefined) setDetail(lacking);
        return undefined;
      }
      default:
        return undefined;
    }
  }

  /** Answers why the step was skipped, if it was. */
  async runShellStep(step: RunningStep): Promise<{ skippedReason: string } | undefined> {
    const { vantleId, planned } = step;
    const { platform } = await step.report();
    if (platform === 'win32' && planned.commands.some(({ elevated }) => elevated))
      throw new Error(
        'This setup step needs administrator rights, which Reroruv does not request on a Windows Vantle. Run it on the Vantle, then retry.',
      );
    const run = async (): Promise<void> => {
      for (const [index, command] of planned.commands.entries()) await this.#runCommand(step, command, index);
    };
    if (planned.phase !== 'harnesses' || !planned.verify) {
      await run();
      return undefined;
    }
    try {
      await this.#ports.withIdleHarness(vantleId, planned.verify.command, run, () => step.isCancelled());
      return undefined;
    } catch (error) {
      // One that is there works without its update.
      if (step.isCancelled() || !(await succeeds(this.verify(step)))) throw error;
      return { skippedReason: `It stays as it is, since it could not be updated. ${errorText(error)}` };
    }
  }

  /** What the Vantle has now decides, not what an installer answered. */
  async verify({ vantleId, planned, report }: RunningStep): Promise<void> {
    if (!planned.verify) return;
    const { command, args } = planned.verify;
    const argv = planned.id === 'node' ? ['node', '-e', NODE_CHECK] : [command, ...args];
    const line = remoteArgvCommand(shellForPlatform((await report()).platform), argv, {
      prefix: `${VANTLE_HARNESS_PATH} `,
    });
    await this.#ports.ssh.execute(vantleId, line, '', { timeoutMs: VERIFY_TIMEOUT_MS });
  }

  async #matchClock({
    vantleId,
    planned,
    report,
    setDetail,
  }: RunningStep): Promise<{ skippedReason: string } | undefined> {
    const zone = planned.timezoneZone;
    if (zone === undefined) return { skippedReason: 'This computer did not report a time zone.' };
    const { platform, privilege, timezone } = await report();
    const { status, message } = await this.#ports.syncTimezone(vantleId, zone, { platform, privilege, timezone });
    setDetail(message);
    return status === 'unsupported' ? { skippedReason: message } : undefined;
  }

  /** Windows may refuse, which the user can settle with one command. */
  async #startServerWithWindows({
    vantleId,
    report,
    setDetail,
  }: RunningStep): Promise<{ skippedReason: string } | undefined> {
    const argv = ['powershell', '-NoProfile', '-NonInteractive', '-Command', windowsSshdStartupScript()];
    const line = remoteArgvCommand(shellForPlatform((await report()).platform), argv);
    setDetail(windowsSshdStepDetail());
    const skip = (skippedReason: string) => {
      setDetail(skippedReason);
      return { skippedReason };
    };
    let output: string;
    try {
      output = await this.#ports.ssh.execute(vantleId, line, '', { timeoutMs: VERIFY_TIMEOUT_MS });
    } catch (error) {
      return skip(
        `The Vantle did not let Reroruv change its SSH service: ${errorText(error)} Start it with Windows yourself, once, in an elevated PowerShell on the Vantle: ${WINDOWS_SSHD_STARTUP_COMMAND}`,
      );
    }
    if (!sshdStartsAutomatically(output))
      return skip(
        `The Vantle still starts its SSH server by hand, so it will stop answering after a restart. Run this once in an elevated PowerShell on the Vantle: ${WINDOWS_SSHD_STARTUP_COMMAND}`,
      );
    setDetail('The Vantle’s SSH server now starts with Windows.');
    return undefined;
  }

  async #runCommand(step: RunningStep, { command, args, elevated }: PlannedCommand, index: number): Promise<void> {
    const { vantleId, operation, planned } = step;
    if (step.isCancelled()) throw new Error('Setup was cancelled before this command started.');
    const isHarness = planned.phase === 'harnesses';
    const isManaged = isHarness && command === 'npm';
    const argv = [command, ...args, ...(isManaged ? ['--loglevel=http'] : [])];
    const { platform, privilege } = await step.report();
    const about = {
      vantleId,
      operationId: operation.id,
      stepId: planned.id,
      commandIndex: index,
      executable: command,
      elevated,
      ...(isManaged && { installScope: 'managed-user' }),
    };
    Logger.info('Vantle setup command started', about);
    const startedAt = Date.now();
    const timeoutMs = planned.id === 'packages' ? PACKAGE_TIMEOUT_MS : isHarness ? INSTALL_TIMEOUT_MS : STEP_TIMEOUT_MS;
    const run = async (read?: (text: string) => void): Promise<void> => {
      const onOutput = (text: string): void => {
        step.hear(text);
        read?.(text);
      };
      const options = { timeoutMs, onOutput, task: isHarness ? `Install ${planned.name}` : planned.name };
      if (elevated)
        await this.#ports.ssh.executeElevated(vantleId, argv, { ...options, authenticate: privilege === 'sudo' });
      else {
        // Harnesses are updated by themselves, too, and find npm like its own command does.
        const prefix = isHarness ? HARNESS_PREFIX : '';
        const line = remoteArgvCommand(shellForPlatform(platform), argv, { prefix });
        await this.#ports.ssh.execute(vantleId, line, '', options);
      }
    };
    await (isHarness ? withProgress(step, run) : run());
    Logger.info('Vantle setup command finished', { ...about, durationMs: Date.now() - startedAt });
  }
}

/** Tells how far an installer is, at most every so often and only what is new. */
async function withProgress(
  { showProgress }: RunningStep,
  run: (onOutput: (text: string) => void) => Promise<void>,
): Promise<void> {
  const parser = new VantleInstallProgress();
  let latest: InstallProgress = { stage: 'starting' };
  let shown = '';
  let showing: Promise<void> | undefined;
  const read = (text: string): void => void (latest = parser.consume(text) ?? latest);
  const flush = (): void => {
    const next = JSON.stringify(latest);
    if (showing || next === shown) return;
    shown = next;
    showing = showProgress(latest).finally(() => (showing = undefined));
  };
  flush();
  const timer = setInterval(flush, PROGRESS_MS);
  try {
    await run(read);
  } finally {
    clearInterval(timer);
    read('\n');
    await showing;
    flush();
    await showing;
  }
}

function failWithFirst([issue]: readonly string[]): void {
  if (issue !== undefined) throw new Error(issue);
}
