/*
 * Turns the raw findings of a preflight into a verdict: whether set-up can run, whether the
 * prerequisites are met, how each harness is doing and which issues to show. The harnesses are
 * judged first, because the issue list is derived from their health. Nothing is fetched or stored
 * here; everything follows from the report passed in.
 */
import type {
  HarnessObservation,
  PreflightAssessment,
  PreflightIssue,
  PreflightReport,
} from '../../../../lib/types/vantle-setup.ts';
import { isSetupPlatform, isSupportedArchitecture, nodeSatisfiesServiceRequirement } from './capabilities.ts';
import { WINDOWS_SSHD_SERVICE } from './preflight-scripts.ts';

/** For the user to paste into an elevated PowerShell. */
export const WINDOWS_SSHD_STARTUP_COMMAND = `Set-Service -Name ${WINDOWS_SSHD_SERVICE} -StartupType Automatic`;

/** The same report always gets the same verdict. */
export function assessPreflight(report: PreflightReport): PreflightAssessment {
  const { platform, architecture, packageManager, git, node, osUpdateDetail, sshStartsAtBoot } = report;
  const supported = isSetupPlatform(platform) && isSupportedArchitecture(platform, architecture);
  const harnesses = assessHarnesses(report.harnesses);
  // The two flags answer different questions. A supported Vantle with git and Node.js 22 but an
  // unknown package manager has its prerequisites satisfied and yet is not capable of set-up.
  // Missing curl or npm affects neither flag and appears only as an issue. Optional values are
  // spread in when defined, so an absent one leaves no key behind.
  return {
    vantleId: report.vantleId,
    checkedAt: report.checkedAt,
    platform,
    architecture,
    osName: report.osName,
    supported,
    setupCapable: supported && packageManager !== 'unknown',
    prerequisitesSatisfied:
      supported && git.installed && node.installed && nodeSatisfiesServiceRequirement(node.version),
    issues: issuesOf(report, harnesses),
    harnesses,
    packageManager,
    privilege: report.privilege,
    ...(node.version !== undefined && { nodeVersion: node.version }),
    timezone: report.timezone,
    osUpdateRequired: report.osUpdateRequired,
    ...(osUpdateDetail !== undefined && { osUpdateDetail }),
    rebootRequired: report.rebootRequired,
    ...(sshStartsAtBoot !== undefined && { sshStartsAtBoot }),
  };
}

export function assessHarnesses(observations: readonly HarnessObservation[]): HarnessObservation[] {
  // The order of the checks decides the result: platform support first, then the broken marker,
  // then the path, then the version. An unsupported harness is thus reported as unsupported even
  // when a copy of it is present.
  return observations.map((observation): HarnessObservation => {
    const { supported, installedVersion, executablePath } = observation;
    if (!supported) return { ...observation, health: 'unsupported', issueCategory: 'unsupported-platform' };
    // `broken` is a marker in the version field, not a version. It is tested before the path, so a
    // harness with the marker counts as broken even without a path.
    if (installedVersion === 'broken') {
      // Taken out so that the marker is never shown or compared as a version.
      const { installedVersion: _version, ...rest } = observation;
      return { ...rest, health: 'broken', issueCategory: 'broken-executable' };
    }
    if (executablePath === undefined) return { ...observation, health: 'missing', issueCategory: 'not-installed' };
    // Found at a path but without a version to report, which counts as broken rather than missing.
    if (installedVersion === undefined) return { ...observation, health: 'broken', issueCategory: 'broken-executable' };
    return { ...observation, health: 'healthy' };
  });
}

function issuesOf(report: PreflightReport, harnesses: readonly HarnessObservation[]): PreflightIssue[] {
  const { platform, architecture, osName, git, curl, node, npm } = report;
  const isPlatformKnown = isSetupPlatform(platform);
  // One row per possible issue, in the order shown to the user. Each message is built whether or
  // not its row applies, hence the fallbacks for absent values. The Node.js rows exclude one
  // another: without Node.js only `node-missing` applies, while v20.1.0 gives `node-too-old`. npm
  // is reported only where Node.js is present. An unsupported harness without a reason adds no
  // issue.
  const issues: [applies: boolean, code: string, message: string, blocking?: true][] = [
    [
      !isPlatformKnown,
      'unsupported-platform',
      `Reroruv cannot set up this Vantle (${osName}). Setup supports Linux, macOS, and native Windows.`,
      true,
    ],
    [
      !isSupportedArchitecture(platform, architecture),
      'unsupported-architecture',
      `${architecture} is not a verified Vantle architecture. Setup supports x64 and arm64.`,
      true,
    ],
    [
      isPlatformKnown && report.packageManager === 'unknown',
      'unknown-package-manager',
      'Reroruv does not know how to upgrade packages on this Vantle. Install Node.js 22 or later yourself, then run setup again.',
    ],
    [!git.installed, 'missing-git', 'Git is required on the Vantle to clone and update project repositories.'],
    [!curl.installed, 'missing-curl', 'curl is required on the Vantle to download Node.js and native harnesses.'],
    [!node.installed, 'node-missing', 'Node.js 22 or later is required to run the Vantle service.'],
    [
      node.installed && !nodeSatisfiesServiceRequirement(node.version),
      'node-too-old',
      `The Vantle runs Node.js ${node.version ?? 'an unknown version'}. The Vantle service needs Node.js 22 or later.`,
    ],
    [
      node.installed && !npm.installed,
      'npm-missing',
      'npm is required to install the selected harnesses from their npm channels.',
    ],
    [
      report.osUpdateRequired,
      'os-update-pending',
      report.osUpdateDetail ??
        'This Vantle has pending operating-system updates. Reroruv never upgrades the OS release; update it yourself when convenient.',
    ],
    [
      report.rebootRequired,
      'reboot-required',
      'This Vantle needs a reboot before package changes take effect. Reboot it yourself, then run setup again.',
    ],
    [
      platform === 'win32' && report.sshStartsAtBoot === false,
      'windows-ssh-manual',
      `Windows starts this Vantle’s SSH server only when someone starts it by hand, so the Vantle stops answering after a restart. Setup can fix this when it runs with administrator rights; otherwise run this once in an elevated PowerShell: ${WINDOWS_SSHD_STARTUP_COMMAND}`,
    ],
    ...harnesses.map(({ name, health, unsupportedReason = '' }): [boolean, string, string] => [
      health === 'unsupported' && unsupportedReason !== '',
      'harness-unsupported',
      `${name} cannot be installed on this Vantle: ${unsupportedReason}`,
    ]),
    ...harnesses.map(({ name, health }): [boolean, string, string] => [
      health === 'broken',
      'harness-broken',
      `${name} is on the Vantle but its executable does not answer. Repair or remove it, then run setup again.`,
    ]),
  ];
  // Rows that do not apply vanish and the order of the rest is kept. Only the platform and
  // architecture rows set the fourth element; all others become non-blocking by the default.
  return issues.flatMap(([applies, code, message, blocking = false]) => (applies ? [{ code, message, blocking }] : []));
}
