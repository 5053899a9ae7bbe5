/*
 * Runs the manifest lookup and real host processes against a temporary home folder. The first test
 * writes manifests into the search folders and compares the program path or the refusal reason,
 * then takes the registry route. The second connects to a Node script through the messaging class
 * and gathers each delivery in one array, which later steps poll. Its steps build on each other:
 * the closing count of disconnects is right only if each earlier port ended as intended.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { BridgeCommand } from '../../../lib/extensions/wire.ts';
import { INSTANCE_OWNER_ID } from '../../base/process-ownership.ts';
import {
  nativeHostRegistryKeys,
  nativeHostSearchDirectories,
  readRegistryAnswer,
  resolveNativeHostManifest,
} from './host-manifests.ts';
import { BrowserExtensionNativeMessaging } from './native-messaging.ts';

const ID = 'cjpalhdlnbpafiamejdnhcphjbkeiagm';
const ORIGIN = `chrome-extension://${ID}/`;

/** Answers each message with itself, and does what a text asks for. */
const HOST = `#!${process.execPath}
const { stdin, stdout, argv } = process;
const frame = (text) => { const head = Buffer.alloc(4); head.writeUInt32LE(Buffer.byteLength(text)); return Buffer.concat([head, Buffer.from(text)]); };
let kept = Buffer.alloc(0);
stdin.on('data', (chunk) => {
  kept = Buffer.concat([kept, chunk]);
  while (kept.length >= 4 && kept.length >= 4 + kept.readUInt32LE()) {
    const message = JSON.parse(kept.subarray(4, 4 + kept.readUInt32LE()));
    kept = kept.subarray(4 + kept.readUInt32LE());
    if (message === 'fail') { console.error('locked'); process.exitCode = 3; stdin.destroy(); }
    else if (message === 'flood') stdout.write(Buffer.from([0, 0, 0, 0x10]));
    else if (message === 'babble') stdout.write(Buffer.concat([frame('no json')]));
    else if (message === 'twice') stdout.write(Buffer.concat([frame('1'), frame('2')]));
    else if (message === 'args') stdout.write(frame(JSON.stringify(argv.length)));
    else if (message === 'owner') stdout.write(frame(JSON.stringify(process.env.RERORUV_OWNED)));
    else if (message !== 'silence') { const all = frame(JSON.stringify(message)); stdout.write(all.subarray(0, 5)); setTimeout(() => stdout.write(all.subarray(5)), 5); }
  }
});`;

/**
 * Each caller gets a fresh home that is deleted when its test finishes, so manifests of one test
 * can't be found by another.
 */
function setUp() {
  const home = mkdtempSync(join(tmpdir(), 'reroruv-host-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const options = { platform: 'linux', home, userData: join(home, 'app') };
  // An object overrides the default fields, and one set to undefined vanishes, as JSON.stringify
  // drops it. A string is written as it stands, which allows for broken JSON.
  const manifest = (folder: number, name: string, fields: object | string): void => {
    const path = nativeHostSearchDirectories(options)[folder] ?? '';
    mkdirSync(path, { recursive: true });
    // The path is relative, so the lookup has to resolve it against the folder of the manifest,
    // where the script is written too.
    const whole = { name, type: 'stdio', path: 'host.js', allowed_origins: [ORIGIN] };
    writeFileSync(
      join(path, `${name}.json`),
      typeof fields === 'string' ? fields : JSON.stringify({ ...whole, ...fields }),
    );
    writeFileSync(join(path, 'host.js'), HOST);
    // The script is started directly through its first line, and that needs the execute bit.
    chmodSync(join(path, 'host.js'), 0o755);
  };
  return { options, manifest };
}

test('a host is found where the browsers have it, if it admits the extension', async () => {
  const { options, manifest } = setUp();
  // Folds both outcomes into one string, so that a row can expect either a path or a reason.
  const find = async (name: string) => {
    const found = await resolveNativeHostManifest(name, ORIGIN, options);
    return 'host' in found ? found.host.path : found.reason;
  };
  manifest(0, 'com.a', { allowed_origins: ['chrome-extension://other/'] });
  expect(await find('com.a')).toBe('origin-not-allowed');
  // The refusal from folder 0 must not end the search: folder 2 also holds this name, admits the
  // extension by a wildcard, and wins.
  manifest(2, 'com.a', { allowed_origins: ['chrome-extension://*'] });
  expect(await find('com.a')).toBe(join(options.home, '.config/chromium/NativeMessagingHosts/host.js'));
  // The name inside must equal the file's name to the letter, so `com.B` in `com.b.json` is
  // invalid.
  manifest(1, 'com.b', { name: 'com.B' });
  // Both the type and the path are wrong here, and the type is what gets reported.
  manifest(1, 'com.c', { type: 'pipe', path: undefined });
  manifest(1, 'com.d', '{');
  // Three allowances at once: a missing type, an origin without its closing slash, and an absolute
  // path, which is returned unchanged.
  manifest(1, 'com.e', { type: undefined, allowed_origins: [ORIGIN.slice(0, -1)], path: '/bin/true' });
  // No manifest was written for `com.f`. The last name would climb out of the folder and is
  // refused for its form, before it can count as not found.
  expect(await Promise.all(['com.b', 'com.c', 'com.d', 'com.e', 'com.f', '../com.a'].map(find))).toEqual([
    'invalid-manifest',
    'type-unsupported',
    'invalid-manifest',
    '/bin/true',
    'not-found',
    'invalid-name',
  ]);

  // Only the option says Windows; the registry is played by the function passed below, so this
  // runs on other systems too.
  const windows = { ...options, platform: 'win32' };
  const keys = nativeHostRegistryKeys('com.a', 'win32');
  expect([keys.length, keys[2]]).toEqual([16, 'HKCU\\Software\\Google\\Chrome Beta\\NativeMessagingHosts\\com.a']);
  const registered = join(options.home, '.config/chromium/NativeMessagingHosts/com.a.json');
  // The label of the default value is translated by the system and the path is followed by blanks,
  // so reading can't depend on the English label or on an exact line end.
  const answer = `\r\n${keys[3]}\r\n    (par défaut)    REG_SZ    ${registered}  \r\n`;
  // Keys 0 to 2 give undefined, so the lookup must go on past keys without an entry to reach key
  // 3.
  const found = await resolveNativeHostManifest('com.a', ORIGIN, windows, async (key) =>
    key === keys[3] ? readRegistryAnswer(answer) : undefined,
  );
  expect(found).toMatchObject({ host: { manifestPath: registered } });
});

test('an extension talks to its host, and hears why it ended', async () => {
  const { options, manifest } = setUp();
  manifest(0, 'com.host', {});
  // The manifest is valid but its program was never written, so the lookup succeeds and the start
  // is what fails.
  manifest(0, 'com.gone', { path: 'gone.js' });
  const heard: BridgeCommand[] = [];
  const silence = vi.fn<(application: string, isSilent: boolean) => void>();
  const messaging = new BrowserExtensionNativeMessaging(ID, options, (delivery) => heard.push(delivery), silence);
  // Hosts that are still running are killed even when an expectation fails halfway.
  onTestFinished(() => messaging.dispose());
  // The result is delivered before `connect` resolves, so the last one heard belongs to this call.
  // A refused connection gives an empty string.
  const connect = async (application = 'com.host'): Promise<string> => {
    await messaging.connect(heard.length + 1, application);
    const answer = heard.findLast(({ kind }) => kind === 'native-connect-result');
    return answer && 'portId' in answer ? (answer.portId ?? '') : '';
  };
  const messages = () => heard.flatMap((each) => (each.kind === 'native-message' ? [each.message] : []));
  const ends = () => heard.flatMap((each) => (each.kind === 'native-disconnect' ? [each.error] : []));

  const port = await connect();
  // The first row is 20 characters of JSON but 29 bytes, since each ü takes two, so a length
  // counted in characters would cut it. The host also sends its echo in two pieces, 5 bytes and
  // then the rest, which must be joined again. `twice` puts two messages into one write.
  for (const [message, answers] of [
    [{ text: 'ü'.repeat(9) }, [{ text: 'ü'.repeat(9) }]],
    ['twice', [1, 2]],
    // The program and its file, and nothing of ours.
    ['args', [2]],
    // By which a later start knows it, should this one crash.
    ['owner', [INSTANCE_OWNER_ID]],
  ] as const) {
    // Messages of all rows pile up in one array, so only those after this count answer the current
    // row.
    const before = messages().length;
    messaging.post(port, message);
    await expect.poll(() => messages().slice(before)).toEqual(answers);
  }
  messaging.disconnect(port);

  const slow = await connect();
  // Faked only once the host is connected, as connecting needs real time, and before the post, so
  // that its silence timer is a fake one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  messaging.post(slow, 'silence');
  vi.advanceTimersByTime(15_000);
  // Real timers must be back before the next poll, which waits for a live process.
  vi.useRealTimers();
  expect(silence).toHaveBeenLastCalledWith('com.host', true);
  // The host echoes this text, and its first word must take the report of silence back.
  messaging.post(slow, 'unlocked');
  await expect.poll(() => silence.mock.lastCall).toEqual(['com.host', false]);
  messaging.disconnect(slow);

  // Each fault ends its port, so each row connects anew. `flood` sends only a length, 0x10000000
  // or 268,435,456 bytes, with no body: the refusal must come from the length alone.
  for (const [order, reason] of [
    ['fail', 'the host exited with code 3: locked'],
    ['flood', 'the host sent a message larger than the native messaging limit'],
    ['babble', 'the host sent a message that is not JSON'],
  ] as const) {
    messaging.post(await connect(), order);
    await expect.poll(() => ends().at(-1)).toBe(reason);
  }
  await connect('com.gone');
  // The error arrives as a disconnect, not as a refused connection, and so counts among the ends
  // below.
  await expect.poll(() => ends().at(-1)).toContain('ENOENT');
  await connect('com.none');
  expect(heard.at(-1)).toMatchObject({ error: 'the native messaging host "com.none" is not installed', portId: null });
  // The one that was disconnected by the extension ended quietly.
  expect(ends()).toHaveLength(4);
});
