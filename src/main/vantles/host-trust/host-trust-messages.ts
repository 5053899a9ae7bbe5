import { HOST_KEY_CHANGED } from '../../../lib/vantles/connection-refusals.ts';

/** The run of the SSH client that the process watches. */
export interface HostTrustStart {
  type: 'start';
  executable: string;
  cwd: string;
  env: Record<string, string>;
  args: string[];
}

export type HostTrustOrder = HostTrustStart | { type: 'answer'; approved: boolean } | { type: 'cancel' };

export type HostTrustReport =
  | { type: 'prompt'; prompt: string }
  | { type: 'done' }
  | { type: 'error'; message: string };

const MAX_PROMPT = 4_096;
const KEY_REFUSED = /REMOTE HOST IDENTIFICATION HAS CHANGED|REVOKED HOST KEY|Host key verification failed/;
const QUESTION = /\(yes\/no(?:\/\[fingerprint\])?\)\?\s*$/;
const QUESTION_START = 'The authenticity of host ';

/** What the client's terminal says by now: nothing yet, a question for the user, or that it is over. */
export function readHostTrustOutput(output: string): Exclude<HostTrustReport, { type: 'done' }> | undefined {
  if (KEY_REFUSED.test(output)) return { type: 'error', message: HOST_KEY_CHANGED };
  if (!QUESTION.test(output)) return undefined;
  const prompt = output.slice(Math.max(0, output.lastIndexOf(QUESTION_START))).trim();
  return /SHA256:[A-Za-z0-9+/]/.test(prompt)
    ? { type: 'prompt', prompt: prompt.slice(0, MAX_PROMPT) }
    : { type: 'error', message: 'OpenSSH did not provide a host fingerprint to verify.' };
}
