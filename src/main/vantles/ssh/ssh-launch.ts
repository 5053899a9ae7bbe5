import type { Greeting } from './greeting.ts';

/** One run of the SSH client to a Vantle, ready to start. */
export interface SshLaunch {
  executable: string;
  /** Options, then `--`, then the destination, then the remote command if there is one. */
  args: string[];
  env: Record<string, string>;
  /** Comes before the lines that the command prints, where the login shell may have words of its own. */
  greeting?: Greeting;
  /** Removes the credentials that the launch brought along; for when the client has ended, or never starts. */
  dispose(): Promise<void>;
}

/** The arguments with further options behind the launch's own. */
export function withOptions({ args }: SshLaunch, ...options: string[]): string[] {
  const end = args.indexOf('--');
  return [...args.slice(0, end), ...options, ...args.slice(end)];
}
