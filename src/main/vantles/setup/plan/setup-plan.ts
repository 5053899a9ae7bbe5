/*
 * Turns a preflight assessment, the user's choices and this computer's time zone into an ordered
 * list of set-up steps, with a blocker when Node.js cannot be installed. It only computes:
 * commands are returned as data, or a step is marked as handled by the app. Each step builder
 * settles between work and a skipped reason, and that reason alone makes the stored form say
 * skipped instead of pending. The Windows helpers at the end build a script for the SSH service
 * and interpret what it prints.
 */
import type { PreflightAssessment, VantlePrivilege, VantleSetupStep } from '../../../../lib/types/vantle-setup.ts';
import type { VantleSetupConfiguration } from '../../../../lib/types/vantle.ts';
import { vantleCommandForHarness } from '../../../../lib/vantles/harness-commands.ts';
import { WINDOWS_SSHD_SERVICE } from '../machine/preflight-scripts.ts';
import { nodeSatisfiesServiceRequirement } from '../machine/capabilities.ts';
import { isSameZone } from '../machine/same-zone.ts';
import { windowsTimeZoneFor } from '../machine/windows-time-zones.ts';
import {
  harnessInstallCommands,
  NODE_DOWNLOADS,
  npmInstallCommands,
  packageCommands,
  planNodeInstall,
  type PlannedCommand,
  toolInstallCommands,
} from './install-plans.ts';

/**
 * A step can hold commands and a skippedReason at once, as when the login lacks the rights for
 * them, so a filled command list does not mean that the step is due.
 */
export interface PlannedStep {
  id: string;
  name: string;
  phase: 'preflight' | 'prerequisites' | 'service' | 'harnesses' | 'accounts' | 'finalize';
  requiresElevation: boolean;
  commands: PlannedCommand[];
  /** Its success proves the step. */
  verify?: { command: string; args: string[] };
  detail?: string;
  skippedReason?: string;
  /** The app does it itself instead of sending the commands. */
  handledByApp?: true;
  /** The zone that the clock step applies. */
  timezoneZone?: string;
}

export interface SetupPlan {
  steps: PlannedStep[];
  /** What keeps set-up from beginning. */
  blockers: string[];
}

/** The clock is right before the package mirrors are asked, which refuse a machine that lives in the past. */
export function buildSetupPlan(
  assessment: PreflightAssessment,
  configuration: VantleSetupConfiguration,
  deviceZone: string | undefined,
): SetupPlan {
  const { platform, privilege, sshStartsAtBoot } = assessment;
  // The extra fields are spread last, so they win over the defaults. An id outside the list in
  // stepRequiresElevation gets false for elevation.
  const app = (
    id: string,
    name: string,
    phase: PlannedStep['phase'],
    more: Partial<PlannedStep> = {},
  ): PlannedStep => ({
    id,
    name,
    phase,
    requiresElevation: stepRequiresElevation(id, privilege),
    commands: [],
    handledByApp: true,
    ...more,
  });
  // Built ahead of the list because the blockers below are derived from the same step.
  const node = nodeStep(assessment);
  const { selectedHarnesses, synchronizeAccounts, git } = configuration;
  // The order of this array is the order of the plan: tools and Node.js come before the service,
  // and the service before the agents. The SSH step appears only when sshStartsAtBoot is exactly
  // false, so an unknown value adds nothing. Agents without a known command drop out. For the
  // accounts, the later spread wins: with no agent chosen, that reason replaces the one about
  // accounts.
  const steps = [
    app('preflight', 'Check the machine', 'preflight'),
    timezoneStep(assessment, deviceZone),
    packagesStep(assessment, configuration.packageUpgrades),
    node,
    ...(platform === 'win32' && sshStartsAtBoot === false
      ? [
          app('sshd-autostart', 'Start the SSH server with Windows', 'prerequisites', {
            detail: windowsSshdStepDetail(),
          }),
        ]
      : []),
    app('service', 'Install the Vantle service', 'service', {
      detail: 'Keeps the work going while this computer is off.',
    }),
    ...selectedHarnesses.flatMap(({ harnessId }) => harnessStep(harnessId, assessment, configuration) ?? []),
    app('accounts', 'Copy the accounts', 'accounts', {
      ...(!synchronizeAccounts && { skippedReason: 'Accounts were not chosen for this setup.' }),
      ...(selectedHarnesses.length === 0 && { skippedReason: 'No agent was chosen for this setup.' }),
    }),
    app('git-identity', 'Install the Git identity', 'accounts', {
      // One of before would go on to be used there.
      ...(!git.enabled &&
        git.privateKeyRef === undefined && {
          skippedReason: 'A Git identity of its own was not chosen for this setup.',
        }),
    }),
    app('verify', 'Check the result', 'finalize'),
  ];
  // An empty command list alone is not enough, since a machine that already has Node.js and npm
  // also yields one. Only the missing skippedReason tells that Node.js is needed and cannot be
  // installed.
  const isNodeMissing = node.commands.length === 0 && node.skippedReason === undefined;
  return {
    steps,
    blockers: isNodeMissing
      ? [`This Vantle has no package manager that can install Node.js 22. The official one is at ${NODE_DOWNLOADS}.`]
      : [],
  };
}

/** Also when the zone fits: only reading the clock finds one that went astray in it. */
export function timezoneStep(
  { platform, privilege, timezone }: Pick<PreflightAssessment, 'platform' | 'privilege' | 'timezone'>,
  deviceZone: string | undefined,
): PlannedStep {
  const step: PlannedStep = {
    id: 'timezone',
    name: 'Match the Vantle clock',
    phase: 'prerequisites',
    requiresElevation: false,
    commands: [],
    handledByApp: true,
  };
  // The reason goes into detail as well, and the step keeps requiresElevation false, so a skipped
  // clock step never asks for rights.
  const skipped = (reason: string): PlannedStep => ({ ...step, detail: reason, skippedReason: reason });
  if (deviceZone === undefined) return skipped('This computer did not report a time zone.');
  if (timezone.method === 'unsupported')
    return skipped('The Vantle reports no supported way to change its clock zone.');
  // Windows has its own zone names, so the comparison needs the translated one. The step itself
  // carries deviceZone as it came, in timezoneZone.
  const wanted = platform === 'win32' ? windowsTimeZoneFor(deviceZone) : deviceZone;
  return {
    ...step,
    requiresElevation: stepRequiresElevation('timezone', privilege),
    timezoneZone: deviceZone,
    detail: isSameZone(wanted, timezone.current)
      ? `The Vantle already runs on ${deviceZone}; checks its absolute clock against this computer.`
      : `Sets the Vantle clock to ${deviceZone}, this computer's time zone.`,
  };
}

/** Upgrades when the user wants them, and the tools that are missing in any case. */
function packagesStep(assessment: PreflightAssessment, upgrades: boolean): PlannedStep {
  const { platform, packageManager, privilege } = assessment;
  const upgrade = upgrades ? packageCommands(packageManager, privilege) : { commands: [] };
  // Git comes before curl whatever the order of the issues, and the reasons and installations
  // below follow that order.
  const missing = (['git', 'curl'] as const).filter((tool) => hasIssue(assessment, `missing-${tool}`));
  const installs = missing.flatMap((tool) => toolInstallCommands(tool, platform, packageManager, privilege));
  // A fresh machine has no list of packages yet.
  const lists =
    installs.length > 0 && upgrade.commands.length === 0 && packageManager === 'apt'
      ? packageCommands('apt', privilege).commands.slice(0, 1)
      : [];
  // The lists must be fresh before anything is installed from them. With apt, curl missing and no
  // upgrade, this gives apt-get update, then apt-get install -y curl. When upgrade commands exist,
  // no separate refresh is added.
  const commands = [...upgrade.commands, ...lists, ...installs];
  const detail = [
    installs.length > 0 ? `Installs ${missing.join(' and ')}.` : '',
    ('notice' in upgrade && upgrade.notice) || '',
  ]
    .filter(Boolean)
    .join(' ');
  // The two skipped reasons exclude each other: the first needs at least one elevated command, the
  // second an empty list. Commands stay in the step even when the login may not run them.
  return {
    id: 'packages',
    name: upgrades ? 'Upgrade the packages' : 'Install missing tools',
    phase: 'prerequisites',
    requiresElevation: commands.some(({ elevated }) => elevated) && stepRequiresElevation('packages', privilege),
    commands,
    ...(detail !== '' && { detail }),
    ...(privilege === 'none' &&
      commands.some(({ elevated }) => elevated) && {
        skippedReason:
          installs.length > 0 ? forAdministrator(missing, installs) : 'This login may not upgrade the packages there.',
      }),
    ...(commands.length === 0 && {
      skippedReason:
        missing.length > 0
          ? `Reroruv cannot install ${missing.join(' and ')} on this Vantle. Install it there yourself.`
          : upgrades
            ? 'Reroruv does not know the package manager of this Vantle.'
            : 'Git and curl are there.',
    }),
  };
}

function forAdministrator(missing: readonly string[], commands: readonly PlannedCommand[]): string {
  // Each line gets its own sudo, because one in front of the joined text would cover only the
  // first command. Joined with &&, a failure stops those after it.
  const lines = commands.map(({ command, args }) => ['sudo', command, ...args].join(' '));
  return `This login may not install ${missing.join(' and ')}, which this Vantle lacks. Somebody who may can run there: ${lines.join(' && ')}`;
}

function nodeStep(assessment: PreflightAssessment): PlannedStep {
  const { platform, architecture, packageManager, privilege, nodeVersion } = assessment;
  // The assessment reports npm by its absence, so no npm-missing issue is taken to mean that it is
  // there.
  const hasNpm = !hasIssue(assessment, 'npm-missing');
  const step = { id: 'node', name: 'Install Node.js', phase: 'prerequisites' } as const;
  // A sufficient Node.js is never reinstalled. This branch deals with npm alone and ends in one of
  // three ways: npm is installed, it is left to an administrator, or the step is skipped with a
  // reason.
  if (nodeSatisfiesServiceRequirement(nodeVersion)) {
    const commands = hasNpm ? [] : npmInstallCommands(packageManager, privilege);
    if (privilege === 'none' && commands.some(({ elevated }) => elevated))
      return { ...step, commands, requiresElevation: false, skippedReason: forAdministrator(['npm'], commands) };
    return {
      ...step,
      commands,
      requiresElevation: commands.some(({ elevated }) => elevated) && stepRequiresElevation('node', privilege),
      ...(commands.length > 0
        ? { detail: 'Installs npm, which agents come with.' }
        : {
            skippedReason: hasNpm
              ? `Node.js ${nodeVersion} is there.`
              : `Node.js ${nodeVersion} is there; npm is not, and Reroruv cannot install it on this Vantle.`,
          }),
    };
  }
  // Without any right to change the system there is still the user's own folder.
  const manager =
    platform === 'linux' && privilege === 'none' && packageManager !== 'brew' ? 'unknown' : packageManager;
  // With manager set to unknown, a Linux login without rights gets the plan that installs through
  // nvm. On macOS with no package manager the commands come back empty, which buildSetupPlan turns
  // into a blocker.
  const { commands, detail, elevated } = planNodeInstall(platform, architecture, manager, privilege);
  return {
    ...step,
    commands,
    detail,
    requiresElevation: elevated && stepRequiresElevation('node', privilege),
    verify: { command: 'node', args: ['--version'] },
  };
}

export function harnessStep(
  harnessId: string,
  { platform, harnesses }: PreflightAssessment,
  { selectedHarnesses }: VantleSetupConfiguration,
): PlannedStep | undefined {
  // The rest works with the command, not the harness id: it finds the row in the assessment and
  // forms the step id, as in harness:codex.
  const command = vantleCommandForHarness(harnessId);
  if (command === undefined) return undefined;
  const selection = selectedHarnesses.find((selected) => selected.harnessId === harnessId);
  const observation = harnesses.find((row) => row.command === command);
  // Only an explicit false turns installing or updating off. A missing flag, or a harness that is
  // not among the selected ones, counts as yes to both.
  const { commands, channel, skippedReason } = harnessInstallCommands({
    command,
    platform,
    installedVersion: observation?.installedVersion,
    shouldInstall: selection?.install !== false,
    shouldUpdate: selection?.update !== false,
  });
  return {
    id: `harness:${command}`,
    name: observation?.name ?? command,
    phase: 'harnesses',
    requiresElevation: false,
    commands,
    verify: { command, args: ['--version'] },
    ...(channel?.pageUrl !== undefined && {
      detail: `Installed with ${channel.method}. Official instructions: ${channel.pageUrl}`,
    }),
    ...(skippedReason !== undefined && { skippedReason }),
  };
}

export function stepRequiresElevation(stepId: string, privilege: VantlePrivilege): boolean {
  // These two logins can raise their rights unasked. For the others the answer depends on the step
  // id, so renaming packages, node or timezone has to be done here too. With sudo, packages gives
  // true and service gives false.
  if (privilege === 'root' || privilege === 'passwordless-sudo') return false;
  return ['packages', 'node', 'timezone'].includes(stepId);
}

function hasIssue({ issues }: PreflightAssessment, code: string): boolean {
  return issues.some((issue) => issue.code === code);
}

/** What is stored and shown of a plan. */
export function plannedStepsToSetupSteps({ steps }: SetupPlan): VantleSetupStep[] {
  // Commands, phase and verify are left out. Optional fields are added only when they say
  // something, so requiresElevation is either true or absent, never false.
  return steps.map(({ id, name, skippedReason, detail, requiresElevation }) => ({
    id,
    name,
    status: skippedReason === undefined ? 'pending' : 'skipped',
    ...(skippedReason !== undefined && { skippedReason }),
    ...(detail !== undefined && { detail }),
    ...(requiresElevation && { requiresElevation }),
  }));
}

/** Fails loudly when Windows refuses, and prints how the service starts now. */
export function windowsSshdStartupScript(): string {
  // The script uses this expression twice. The second use asks Windows again, since $server still
  // holds the state from before the change.
  const read = `(Get-Service -Name ${WINDOWS_SSHD_SERVICE})`;
  // The Stop preference comes first so that a refused Set-Service ends the script before the last
  // statement prints. A service that is already automatic is left untouched.
  return [
    "$ErrorActionPreference = 'Stop'",
    `$server = ${read}`,
    `if ($server.StartType -ne 'Automatic') { Set-Service -Name ${WINDOWS_SSHD_SERVICE} -StartupType Automatic }`,
    `${read}.StartType.ToString()`,
  ].join('; ');
}

export function windowsSshdStepDetail(): string {
  return 'Windows starts this Vantle’s SSH server only when someone starts it by hand, so the Vantle stops answering after a restart. This gives that service the automatic start it needs to come back on its own.';
}

export function sshdStartsAutomatically(output: string): boolean {
  // Only the last line counts, so earlier output does no harm, and the inner trim removes what is
  // left around it. "notice\r\nAutomatic\r\n" gives true; "Manual" and empty output give false.
  return output.trim().split('\n').at(-1)?.trim() === 'Automatic';
}
