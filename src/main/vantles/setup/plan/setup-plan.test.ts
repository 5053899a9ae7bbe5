/*
 * Checks the plan for one Debian machine and some variations of it, then the install helpers that
 * plans are assembled from. The first test builds whole plans from a shared assessment and
 * configuration, overriding single fields by spreading, and looks at order, status, reasons and
 * blockers. The second calls the helpers directly with combinations of platform, package manager
 * and privilege. No command is run; the expectations read only returned data.
 */
import { expect, test } from 'vitest';
import type { PreflightAssessment, VantlePrivilege } from '../../../../lib/types/vantle-setup.ts';
import type { VantleSetupConfiguration } from '../../../../lib/types/vantle.ts';
import { harnessInstallCommands, planNodeInstall, toolInstallCommands } from './install-plans.ts';
import { buildSetupPlan, plannedStepsToSetupSteps } from './setup-plan.ts';

/**
 * No nodeVersion is given, so the Node.js step takes the full installation path. The one issue is
 * missing-curl, so git counts as present.
 */
const ASSESSMENT: PreflightAssessment = {
  vantleId: 'v',
  checkedAt: 0,
  platform: 'linux',
  architecture: 'x64',
  osName: 'Debian',
  supported: true,
  setupCapable: true,
  prerequisitesSatisfied: false,
  issues: [{ code: 'missing-curl', message: '', blocking: false }],
  harnesses: [],
  packageManager: 'apt',
  privilege: 'sudo',
  timezone: { current: 'UTC', method: 'zoneinfo' },
  osUpdateRequired: false,
  rebootRequired: false,
};
/**
 * The second agent has install and update both off, which leaves its step without work. The first
 * leaves them undefined, which the plan reads as wanted.
 */
const CONFIGURATION: VantleSetupConfiguration = {
  selectedHarnesses: [{ harnessId: 'codex' }, { harnessId: 'pi', install: false, update: false }],
  synchronizeAccounts: false,
  synchronizeConfiguration: false,
  git: { enabled: false, host: 'github' },
  packageUpgrades: false,
};

test('A plan holds what the machine lacks, in an order that works, and says why it leaves the rest out', () => {
  const plan = buildSetupPlan(ASSESSMENT, CONFIGURATION, 'Europe/Berlin');
  expect(plan.blockers).toEqual([]);
  // The whole list is compared, so a step that moves, appears or disappears fails here.
  expect(plannedStepsToSetupSteps(plan).map(({ id, status }) => `${id} ${status}`)).toEqual([
    'preflight pending',
    'timezone pending',
    'packages pending',
    'node pending',
    'service pending',
    'harness:codex pending',
    'harness:pi skipped',
    'accounts skipped',
    'git-identity skipped',
    'verify pending',
  ]);
  // A key that is no longer wanted is taken away, or git would go on using it.
  const git = { ...CONFIGURATION.git, privateKeyRef: 'key' };
  const without = buildSetupPlan(ASSESSMENT, { ...CONFIGURATION, git }, 'Europe/Berlin').steps;
  expect(without.find(({ id }) => id === 'git-identity')?.skippedReason).toBeUndefined();
  const packages = plan.steps.find(({ id }) => id === 'packages');
  // Curl is missing and upgrades are off, so a refresh of the apt lists is put before the single
  // installation.
  expect(packages?.commands.map(({ command, args }) => [command, ...args].join(' '))).toEqual([
    'apt-get update',
    'apt-get install -y curl',
  ]);
  // A login without rights still gets Node.js, for itself.
  const humble = buildSetupPlan({ ...ASSESSMENT, privilege: 'none' }, CONFIGURATION, 'UTC').steps;
  // The sentence offers the installation alone, with sudo in front; the refresh of the lists is
  // not in it.
  expect(humble.find(({ id }) => id === 'packages')?.skippedReason).toMatch(
    /^This login may not install curl, .*: sudo apt-get install -y curl$/,
  );
  expect(humble.find(({ id }) => id === 'node')?.detail).toMatch(/through nvm/);
  // The Node.js step comes out with neither commands nor a reason to skip it, and that pair is
  // what becomes a blocker.
  const mac = { ...ASSESSMENT, platform: 'darwin', packageManager: 'unknown' } as const;
  expect(buildSetupPlan(mac, CONFIGURATION, 'UTC').blockers[0]).toMatch(/^This Vantle has no package manager/);
});

test('Installations follow the machine, its package manager and the rights of the login', () => {
  // Passwordless sudo still marks the command as elevated, but the detail then carries no notice
  // about it.
  const details: [VantlePrivilege, string, boolean | undefined][] = [
    ['root', 'installs Node.js 22.', false],
    ['passwordless-sudo', 'installs Node.js 22.', true],
    ['sudo', 'installs Node.js 22. requires elevation on this Vantle.', true],
  ];
  for (const [privilege, end, elevated] of details) {
    const plan = planNodeInstall('linux', 'x64', 'apt', privilege);
    expect([plan.detail.endsWith(end), plan.commands[0]?.elevated]).toEqual([true, elevated]);
  }
  // What a root shell runs is signed, or it is not downloaded by hand.
  for (const manager of ['apt', 'dnf'] as const)
    expect(planNodeInstall('linux', 'x64', manager, 'root').commands[0]?.args[1]).not.toMatch(/\| *(ba)?sh/);
  expect(planNodeInstall('linux', 'arm64', 'zypper', 'root').detail).toContain('the arm64 user account');
  expect(planNodeInstall('darwin', 'arm64', 'unknown', 'none')).toMatchObject({ method: 'manual', commands: [] });
  // With no known package manager, curl still has one command for root on Linux, while git has
  // none.
  expect(toolInstallCommands('curl', 'linux', 'unknown', 'root')).toHaveLength(1);
  expect(toolInstallCommands('git', 'linux', 'unknown', 'root')).toEqual([]);

  const codex = { command: 'codex', platform: 'linux', installedVersion: '1.2', shouldInstall: true };
  expect(harnessInstallCommands({ ...codex, shouldUpdate: false }).skippedReason).toBe('already installed (1.2)');
  expect(harnessInstallCommands({ ...codex, shouldUpdate: true }).commands).toEqual([
    { command: 'codex', args: ['update'], elevated: false },
  ]);
});
