import { spawn } from 'node:child_process';
import { BROWSER_PROGRAMS } from './chromium/browser-program.ts';

/**
 * A command of the shell that shows `$1` where nothing of a desktop is there to show it. `xmessage` breaks no lines by itself,
 * and bare window managers come without it, but not without the browser that the app needs. The disk may be full.
 */
export const PLAIN_MESSAGE = `if command -v xmessage; then xmessage -center "$(printf %s "$1" | fold -s -w 80)"; else
      for browser in ${BROWSER_PROGRAMS.join(' ')}; do command -v $browser && break; done
      notice=$(mktemp -dp /dev/shm || mktemp -d) && printf '\\357\\273\\277%s' "$1" >"$notice/notice.txt" &&
        BREAKPAD_DUMP_LOCATION="$notice" $browser --user-data-dir="$notice" --no-first-run --window-size=640,240 --app="file://$notice/notice.txt"
      rm -rf "$notice"
    fi`;

/** Stays when the program ends. */
export function showPlainMessage(text: string): void {
  spawn('sh', ['-c', PLAIN_MESSAGE, 'sh', text], { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref();
}
