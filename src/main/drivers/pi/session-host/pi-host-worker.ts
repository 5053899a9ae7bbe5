// The program of a session host: requests come on its input, a line each, and all it says goes to its output.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type * as Pi from '@earendil-works/pi-coding-agent';
import { errorText } from '../../../../lib/error-text.ts';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import { followProxySettings } from '../../../base/proxy-settings.ts';
import { PiSessionHost } from './pi-session-host.ts';

const GOODBYE_MS = 1_000;
const [libraryPath = ''] = process.argv.slice(2);

process.title = 'reroruv-pi-host';
// Both are usually kept in the system's temporary folder, where other users could put code that runs here.
process.env['JITI_FS_CACHE'] = 'false';
enableCompileCache(join(/^.*node_modules/s.exec(libraryPath)?.[0] ?? libraryPath, '.cache/compiled'));
followProxySettings();

const output = process.stdout.write.bind(process.stdout);
// What extensions print is no part of the protocol.
process.stdout.write = process.stderr.write.bind(process.stderr);

const library: typeof Pi = await import(pathToFileURL(libraryPath).href);
// The first line end closes whatever a child process may have left on the output.
const host = new PiSessionHost(library, (line) => output(`\n${JSON.stringify(line)}\n`));

function end(): void {
  setTimeout(() => process.exit(0), GOODBYE_MS);
  void host.dispose().then(() => process.exit(0));
}

const lines = new LineReader();
process.stdin.on('data', (chunk: Buffer) => lines.push(chunk).forEach((line) => host.take(line))).on('end', end);
process.stdout.on('error', end);
process.on('SIGTERM', end);
// One session's extension must not end the others.
process.on('uncaughtException', (error) => host.notice(undefined, errorText(error)));
