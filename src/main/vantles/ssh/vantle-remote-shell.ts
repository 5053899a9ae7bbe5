/** What the SSH server of a Vantle runs commands with. */
export type RemoteShell = 'cmd' | 'powershell' | 'posix';

/** What the detection needs of the SSH transport. */
export interface RemoteCommandRunner {
  execute(vantleId: string, command: string, input?: string, options?: { timeoutMs?: number }): Promise<string>;
}

const DETECTION_TIMEOUT_MS = 15_000;

interface Detection {
  running: Promise<RemoteShell>;
  shell?: RemoteShell;
}

/** By transport. */
const detected = new WeakMap<RemoteCommandRunner, Map<string, Detection>>();

/** Asks each Vantle once. */
export function remoteShell(ssh: RemoteCommandRunner, vantleId: string): Promise<RemoteShell> {
  const shells = detected.get(ssh) ?? new Map<string, Detection>();
  detected.set(ssh, shells);
  const known = shells.get(vantleId);
  if (known) return known.running;
  const running = detectRemoteShell(ssh, vantleId);
  const detection: Detection = { running };
  shells.set(vantleId, detection);
  running.then(
    (shell) => (detection.shell = shell),
    () => shells.delete(vantleId),
  );
  return running;
}

/** Undefined for a Vantle that was not asked yet. */
export function knownRemoteShell(ssh: RemoteCommandRunner, vantleId: string): RemoteShell | undefined {
  return detected.get(ssh)?.get(vantleId)?.shell;
}

/** The Vantle may be another machine by now. */
export function forgetRemoteShell(ssh: RemoteCommandRunner, vantleId: string): void {
  detected.get(ssh)?.delete(vantleId);
}

/** Each shell understands another part of one line, and none takes offence at the rest. */
export async function detectRemoteShell(ssh: RemoteCommandRunner, vantleId: string): Promise<RemoteShell> {
  const answer = await ssh.execute(vantleId, 'echo %OS%; uname -s; exit 0', '', { timeoutMs: DETECTION_TIMEOUT_MS });
  if (answer.includes('Windows_NT')) return 'cmd';
  const lines = answer.split('\n').map((line) => line.trim());
  return lines.includes('Linux') || lines.includes('Darwin') ? 'posix' : 'powershell';
}

export function isWindowsShell(shell: RemoteShell): boolean {
  return shell !== 'posix';
}

/** An encoded command works in both shells of Windows. */
export function shellForPlatform(platform: string): RemoteShell {
  return platform === 'win32' ? 'powershell' : 'posix';
}

/** Needs no quoting in any shell of Windows, and leaves standard input to the script. */
export function windowsEncodedCommand(script: string, interactive = false): string {
  const shell = `powershell -NoProfile ${interactive ? '-NoExit' : '-NonInteractive'}`;
  return script.trim() === '' ? shell : `${shell} -EncodedCommand ${Buffer.from(script, 'utf16le').toString('base64')}`;
}
