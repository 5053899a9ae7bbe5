/*
 * Installs the real sherpa-onnx package of this platform from a local server that plays the
 * registry, and then lets it speak where the machine can. The archive is packed once from the
 * installed dependency and served for all tests, while each test gets a new folder to install
 * into. The first test follows the way from a missing engine to a spoken file and a crash of its
 * process; the second covers wrong digests, sizes and platforms.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { canSpeak, writeSpeechModel } from '../../../../test/support/speech-model.ts';
import { childUtilityProcesses } from '../../../shell/child-utility-process.ts';
import { PLATFORM_PACKAGES, SHERPA_VERSION } from './sherpa-release.ts';
import { SherpaRuntime } from './sherpa-runtime.ts';
import { SherpaSpeechBackend } from './sherpa-speech-backend.ts';

const wrapper = dirname(createRequire(import.meta.url).resolve('sherpa-onnx-node/package.json'));
const name = PLATFORM_PACKAGES[`${process.platform}-${process.arch}`]?.name ?? '';
const log = { info: () => undefined };

let folder: string;
let server: Server;
let archive: Buffer;
let address: string;
/**
 * The paths requested so far. It is not emptied between tests, so the exact comparison below
 * relies on the first test running first.
 */
const asked: (string | undefined)[] = [];
// The transform turns `./sherpa-onnx.node` into `package/sherpa-onnx.node`, the layout in which
// the runtime looks for the addon. The raised `maxBuffer` is needed because `execFileSync`
// otherwise accepts only 1 MiB of output.
beforeAll(async () => {
  // As the registry packs it.
  archive = execFileSync('tar', ['-cz', '--transform=s,^\\.,package,', '-C', join(wrapper, '..', name), '.'], {
    maxBuffer: 256 * 1024 * 1024,
  });
  server = createServer(({ url }, response) => {
    asked.push(url);
    response.end(archive);
  }).listen(0, '127.0.0.1');
  await new Promise<void>((resolve) => server.once('listening', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'speech-runtime-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The default digest is worked out at each call, so it needs the archive that `beforeAll` has
 * packed.
 */
function runtimeWith(
  integrity = `sha512-${createHash('sha512').update(archive).digest('base64')}`,
  ceilingBytes?: number,
) {
  return new SherpaRuntime(wrapper, join(folder, 'sherpa'), {
    packages: { here: { name, integrity } },
    platformKey: 'here',
    registry: async () => address,
    log,
    ...(ceilingBytes !== undefined && { ceilingBytes }),
  });
}

test('the first model brings the engine, which then speaks', async () => {
  const runtime = runtimeWith();
  // Preparing does not download, and its failure is what gives the status below a reason.
  await expect(runtime.prepare()).rejects.toThrow('Downloading a sherpa-onnx model installs it.');
  expect(await runtime.status()).toMatchObject({ downloadRequired: true, unavailableReason: expect.any(String) });
  // Two calls at once must lead to one download; both get the very same status object, and the
  // server sees a single request.
  const [one, other] = await Promise.all([runtime.ensure(), runtime.ensure()]);
  expect(one).toBe(other);
  expect(one).toMatchObject({ prepared: true, downloadRequired: false });
  expect(asked).toEqual([`/${name}/-/${name}-${SHERPA_VERSION}.tgz`]);
  expect(existsSync(join(folder, 'sherpa/staging'))).toBe(false);

  if (canSpeak) {
    const directory = join(folder, 'voice');
    writeSpeechModel(directory);
    const broadcastAppToast = vi.fn<(toast: { details?: string }) => void>();
    // A new runtime on the same folder, which finds the engine installed on disk rather than in
    // memory.
    const backend = new SherpaSpeechBackend(runtimeWith(), {
      processes: childUtilityProcesses,
      toasts: { broadcastAppToast },
    });
    const outputPath = join(folder, 'hello.wav');
    const artifact = { id: 'voice', directory };
    const { signal } = new AbortController();
    expect(await backend.capabilities()).toEqual(['asr', 'cleanup', 'tts']);
    await backend.synthesize({ artifact, text: 'Hello there. Good morning.', voiceId: '0', outputPath }, signal);
    expect(readFileSync(outputPath).toString('latin1', 0, 4)).toBe('RIFF');
    // More than the file's header.
    expect(statSync(outputPath).size).toBeGreaterThan(44);
    // A model of another kind ends the engine's process, not the app.
    const other = { id: 'other', directory: join(folder, 'other'), modelFamily: 'whisper' } as const;
    writeSpeechModel(other.directory);
    // The files have the names of a Whisper model's parts but hold a speech model, so the failure
    // comes from loading them and not from missing files.
    for (const role of ['encoder.onnx', 'decoder.onnx'])
      copyFileSync(join(directory, 'model.onnx'), join(other.directory, role));
    await expect(
      backend.transcribe({ artifact: other, audioPath: outputPath, language: 'auto' }, signal),
    ).rejects.toThrow('The speech engine stopped unexpectedly.');
    // The toast has to carry some detail of the crash, not just blank space.
    expect(broadcastAppToast.mock.calls[0]?.[0].details).toMatch(/\S/);
    await backend.dispose();
  }
});

test('what is not the pinned archive is not installed', async () => {
  // 86 characters and two padding signs make 88, the length of a SHA-512 digest in Base64. The
  // digest therefore fails by its value, not by its shape.
  const forged = runtimeWith(`sha512-${'A'.repeat(86)}==`);
  await expect(forged.ensure()).rejects.toThrow('The sherpa-onnx download failed its integrity verification.');
  // One byte below the real size is already too little.
  await expect(runtimeWith(undefined, archive.length - 1).ensure()).rejects.toThrow('exceeded the expected size');
  expect(await forged.isPrepared()).toBe(false);
  const elsewhere = new SherpaRuntime(wrapper, folder, { platformKey: 'none', log });
  expect(await elsewhere.status()).toMatchObject({ supported: false, available: false, downloadRequired: false });
  // Without a package for the platform, each way in gives the same error.
  for (const attempt of [elsewhere.prepare(), elsewhere.ensure(), elsewhere.download()])
    await expect(attempt).rejects.toThrow('The sherpa-onnx engine has no build for this platform.');
});
