/*
 * Builds the advice for a changed host key out of the SSH client's error text. The new
 * fingerprint, the file and line of the old key and the host name are read from that text; the old
 * fingerprint is computed by `ssh-keygen` from the stored line.
 */
import { readFile } from 'node:fs/promises';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';
import { sshQuote } from './remote-words.ts';

const LIMITS = { timeoutMs: 5_000, maxBytes: 65_536 };
const FINGERPRINT = /SHA256:[\w+/=]+/;

/** What the user needs to judge a key that is another one now, and to go on; the app itself never replaces one. */
export async function changedHostKey(stderr: string, env: Record<string, string>): Promise<string | undefined> {
  const [, shown] = /key sent by the remote host is\s+(SHA256:[\w+/=]+)/.exec(stderr) ?? [];
  const [, file, line] = /^Offending (?:\S+ )?key in (.+):(\d+)\s*$/m.exec(stderr) ?? [];
  const [, host] = /^Host key for (\S+) has changed/m.exec(stderr) ?? [];
  // These three parts are needed for the advice; an old fingerprint that cannot be had only drops
  // out of the sentence.
  if (shown === undefined || file === undefined || host === undefined) return undefined;
  const known = await fingerprintOf(file, Number(line), env);
  const quote = process.platform === 'win32' ? (word: string) => `"${word}"` : sshQuote;
  return [
    `Its key is ${shown} now${known === undefined ? '' : `, and was ${known}`}.`,
    'Either its system was installed anew, or another machine answers in its place.',
    `If its owner confirms the new key, forget the old one in a terminal of this computer, then try again: ssh-keygen -R ${quote(host)} -f ${quote(file)}`,
  ].join(' ');
}

async function fingerprintOf(file: string, line: number, env: Record<string, string>): Promise<string | undefined> {
  const keygen = await resolveExecutablePathAsync('ssh-keygen', env);
  const text = await readFile(file, 'utf8').catch(() => '');
  const input = text.split('\n')[line - 1];
  if (keygen === undefined || input === undefined) return undefined;
  const told = await runProgram(keygen, ['-l', '-E', 'sha256', '-f', '-'], { env, input, ...LIMITS });
  return FINGERPRINT.exec(told.stdout.toString())?.[0];
}
