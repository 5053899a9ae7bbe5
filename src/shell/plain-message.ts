import { spawn } from 'node:child_process';

/** A command of the shell that shows `$1` where only X itself is there to show it. It breaks no lines by itself. */
export const PLAIN_MESSAGE = `xmessage -center "$(printf %s "$1" | fold -s -w 80)"`;

/** Stays when the program ends. */
export function showPlainMessage(text: string): void {
  spawn('sh', ['-c', PLAIN_MESSAGE, 'sh', text], { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref();
}
