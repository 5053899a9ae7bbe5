import { errorText } from '../../../../lib/error-text.ts';
import type { HarnessAccount } from '../../../../lib/types/harness.ts';
import type { PreflightReport, VantleClockOutcome } from '../../../../lib/types/vantle-setup.ts';
import type { VantleGitConfiguration, VantleHarnessSelection } from '../../../../lib/types/vantle.ts';
import { Logger } from '../../../base/logger.ts';
import type { VantleAccounts } from '../../client/vantle-accounts.ts';
import type { VantleService } from '../../client/vantle-service.ts';
import type { VantleSsh } from '../../ssh/vantle-ssh.ts';
import type { VantleHarnessService } from '../harnesses/vantle-harness-service.ts';
import { type ClockObservation, syncVantleClock, syncVantleTimezone } from '../machine/clock.ts';
import { collectPreflight } from '../machine/preflight.ts';
import type { VantleGitIdentityService } from '../vantle-git-identity.ts';

interface SetupPortsParts {
  ssh: VantleSsh;
  service: Pick<VantleService, 'update' | 'gates'>;
  harnesses: Pick<VantleHarnessService, 'waitForHarnessIdle'>;
  gitIdentity: VantleGitIdentityService;
  accounts: Pick<VantleAccounts, 'sync'>;
  accountRegistry: { list(): Promise<HarnessAccount[]> };
  recentReport(vantleId: string): PreflightReport | null;
  changed(vantleId: string): void;
}

/** All that a set-up does outside the app. */
export interface SetupPorts {
  ssh: Pick<VantleSsh, 'execute' | 'executeElevated'>;
  /** A look at the machine that is young enough to plan from. */
  recentReport(vantleId: string): PreflightReport | null;
  preflight(vantleId: string): Promise<PreflightReport>;
  /** What was known of the machine is out of date. */
  changed(vantleId: string): void;
  installService(vantleId: string): Promise<void>;
  /** Runs the work while no run of the harness is there, or can start. Once that is cancelled, it waits for none to end. */
  withIdleHarness(
    vantleId: string,
    command: string,
    work: () => Promise<void>,
    isCancelled: () => boolean,
  ): Promise<void>;
  syncTimezone(vantleId: string, zone: string, observation: ClockObservation): Promise<VantleClockOutcome>;
  /** Both answer what went wrong. */
  syncAccounts(
    vantleId: string,
    selections: readonly VantleHarnessSelection[],
    synchronizeConfiguration: boolean,
  ): Promise<string[]>;
  configureGit(vantleId: string, git: VantleGitConfiguration): Promise<string[]>;
}

export function createVantleSetupPorts(parts: SetupPortsParts): SetupPorts {
  const { ssh, service, harnesses, gitIdentity, accounts, accountRegistry } = parts;
  const reports = new Map<string, PreflightReport>();
  const preflight = async (vantleId: string): Promise<PreflightReport> => {
    const report = await collectPreflight(ssh, vantleId);
    reports.set(vantleId, report);
    return report;
  };
  return {
    ssh,
    recentReport: (vantleId) => parts.recentReport(vantleId),
    preflight,
    changed: (vantleId) => parts.changed(vantleId),
    installService: (vantleId) => service.update(vantleId),
    withIdleHarness: (vantleId, command, work, isCancelled) =>
      service.gates.withMutation(vantleId, command, async () => {
        await harnesses.waitForHarnessIdle(vantleId, command, isCancelled);
        await work();
      }),
    syncTimezone: async (vantleId, zone, observation) => {
      const clock = await syncVantleClock(ssh, vantleId, observation);
      const outcome = joinOutcomes(clock, await syncVantleTimezone(ssh, vantleId, zone, observation));
      Logger.info('Vantle clock matched', { vantleId, zone, status: outcome.status, offset: clock.message });
      return outcome;
    },
    syncAccounts: async (vantleId, selections, synchronizeConfiguration) => {
      if (selections.length === 0) return [];
      const issues: string[] = [];
      for (const account of await accountRegistry.list()) {
        const { harnessId } = account;
        if (!selections.some((selection) => selection.harnessId === harnessId)) continue;
        try {
          await accounts.sync(vantleId, account, { withSettings: synchronizeConfiguration });
        } catch (error) {
          const message = errorText(error);
          Logger.error('Could not synchronize an account into the vantle', { vantleId, harnessId, message });
          issues.push(`Could not copy the ${harnessId} account into the Vantle: ${message}`);
        }
      }
      return issues;
    },
    configureGit: async (vantleId, git) => {
      const report = async () => reports.get(vantleId) ?? (await preflight(vantleId));
      if (!git.enabled) {
        if (git.privateKeyRef !== undefined) await gitIdentity.remove(vantleId, await report());
        return [];
      }
      if (git.privateKeyRef === undefined && git.publicKey === undefined)
        return ['Paste a dedicated SSH private key before Git setup can run.'];
      return gitIdentity.configure(vantleId, git, await report());
    },
  };
}

/** The clock and its zone are one step. */
export function joinOutcomes(clock: VantleClockOutcome, zone: VantleClockOutcome): VantleClockOutcome {
  const changes = [clock, zone].filter(({ status }) => status === 'updated').map(({ message }) => message);
  if (changes.length > 0) return { ...zone, status: 'updated', message: changes.join(' ') };
  return clock.status === 'unsupported'
    ? { ...zone, status: 'unsupported', message: clock.message }
    : { ...zone, status: 'current' };
}
