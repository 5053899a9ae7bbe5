/*
 * Builds the installer used in turn preparation from two sources: harness installs are handed to
 * the injected object, while the preflight look and the git install run over the given SSH
 * connection. The git install goes entirely by the report passed to it and does not look at the
 * machine again.
 */
import type { PreflightReport } from '../../../lib/types/vantle-setup.ts';
import { toolInstallCommands } from '../setup/plan/install-plans.ts';
import { collectPreflight } from '../setup/machine/preflight.ts';
import { remoteArgvCommand } from '../ssh/remote-commands.ts';
import { shellForPlatform } from '../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import type { VantleInstaller } from './vantle-preparation.ts';

const GIT_TIMEOUT_MS = 10 * 60_000;

export function vantleInstaller(
  ssh: Pick<VantleSsh, 'execute'>,
  harnesses: Pick<VantleInstaller, 'installHarness'>,
): VantleInstaller {
  return {
    installHarness: (...harness) => harnesses.installHarness(...harness),
    collectPreflight: (vantleId) => collectPreflight(ssh, vantleId),
    installGit: (vantleId, report) => installGitOnVantle(ssh, vantleId, report),
  };
}

export async function installGitOnVantle(
  ssh: Pick<VantleSsh, 'execute'>,
  vantleId: string,
  { git, platform, packageManager, privilege }: PreflightReport,
): Promise<void> {
  if (git.installed) return;
  const commands = toolInstallCommands('git', platform, packageManager, privilege);
  if (commands.length === 0)
    throw new Error(
      `Reroruv cannot install git with ${packageManager} on this Vantle. Install it on the Vantle itself.`,
    );
  // The whole list is checked before the first command runs, so one elevated entry stops the
  // install with nothing changed on the machine.
  if (platform === 'win32' && commands.some(({ elevated }) => elevated))
    throw new Error(
      'Installing git needs administrator rights, which Reroruv does not request on a Windows Vantle. Install git on the Vantle itself.',
    );
  const shell = shellForPlatform(platform);
  // Commands run in list order, each awaited before the next; a rejection skips the rest. The ten
  // minutes count for each command, not for the whole install.
  for (const { command, args, elevated } of commands)
    await ssh.execute(vantleId, remoteArgvCommand(shell, [command, ...args], { elevated }), '', {
      timeoutMs: GIT_TIMEOUT_MS,
      task: 'Install git',
    });
}
