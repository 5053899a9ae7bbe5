/*
 * Runs the downloader against a local HTTP server that answers every request with the same few
 * bytes, so that size and checksum are verified on a real transfer. Staging and installed models
 * share one temporary folder, whose listing shows what an attempt left behind. The last two tables
 * cover helpers that model downloads share: the wording of errors and the check for disk space.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { speechError } from '../../../lib/speech/speech-error.ts';
import type {
  SpeechDownloadProgress,
  SpeechModelArtifact,
  SpeechModelQualification,
  SpeechRuntime,
} from '../../../lib/types/speech.ts';
import { assertDiskSpace } from '../../base/disk-space.ts';
import { withNextStep } from '../../base/model-downloads.ts';
import { SpeechArtifactDownloader } from './speech-artifact-downloader.ts';

/**
 * The artifact's size and checksum are computed from these bytes, so they match what the server
 * sends.
 */
const CONTENT = Buffer.from('a voice');

let folder: string;
let server: Server;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'speech-downloads-'));
  // Port 0 lets the system pick a free port.
  server = createServer((_request, response) => response.end(CONTENT)).listen(0, '127.0.0.1');
  // The server has no address before it listens, and artifact() reads the port from it.
  await new Promise<void>((resolve) => server.once('listening', resolve));
});
afterEach(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Needs a listening server, so the catalog below builds its artifacts when asked. Only the id and
 * status differ between them.
 */
function artifact(id: string, status: SpeechModelQualification['status'] = 'qualified'): SpeechModelArtifact {
  const file = {
    path: 'voices/af.bin',
    sourceUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    byteSize: CONTENT.length,
    sha256: createHash('sha256').update(CONTENT).digest('hex'),
  };
  const benchmark = { status: 'pending' } as const;
  const reviewed = { licenseReviewed: true, compatibilityReviewed: true, checksumReviewed: true, benchmark };
  return {
    id,
    familyId: 'kokoro',
    capability: 'tts',
    runtime: 'sherpa-onnx',
    label: id,
    description: '',
    tier: 'balanced',
    version: '1',
    repositoryRevision: '',
    platforms: ['linux'],
    architectures: ['x64'],
    languages: [],
    voices: [],
    files: [file],
    byteSize: CONTENT.length,
    license: '',
    attribution: '',
    sourcePageUrl: '',
    minimumMemoryBytes: 0,
    qualification: { status, ...reviewed },
  };
}

test('a model comes with its engine, and without one it is not installed', async () => {
  const progress: SpeechDownloadProgress[] = [];
  const recordInstalled = vi.fn<() => Promise<void>>().mockResolvedValue();
  // The first call fails and later ones succeed, so the same model can be tried without and then
  // with its engine.
  const provisionFor = vi
    .fn<(runtime: SpeechRuntime) => Promise<void>>()
    .mockRejectedValueOnce(new Error('No build for this platform.'))
    .mockResolvedValue();
  const storage = {
    stagingDirectory: join(folder, 'staging'),
    stagingFile: (name: string) => join(folder, 'staging', name),
    modelDirectory: (id: string) => join(folder, id),
  };
  const downloads = new SpeechArtifactDownloader(storage, {
    catalog: () => ({
      version: 1,
      generatedAt: 0,
      families: [],
      artifacts: [artifact('af'), artifact('old', 'retired')],
    }),
    engines: { provisionFor },
    emitDownload: (_artifact, state) => progress.push(state),
    recordInstalled,
  });
  // A retired model is refused by the downloader's own check. An unknown id passes that check and
  // is refused further down. Neither uses up the one failure prepared for the engine.
  await expect(downloads.download('old')).rejects.toThrow('Retired model artifacts cannot be downloaded.');
  await expect(downloads.download('new')).rejects.toThrow('Model artifact was not found.');
  await expect(downloads.download('af')).rejects.toThrow('No build for this platform.');
  // The plain error of the engine has become one with a code that the interface can act on.
  expect(progress.at(-1)).toMatchObject({ state: 'failed', error: { code: 'download-failed', retryable: true } });
  // The engine failed first, so there is no folder for the model.
  expect(readdirSync(folder)).toEqual(['staging']);

  await downloads.download('af');
  expect(provisionFor).toHaveBeenLastCalledWith('sherpa-onnx', expect.any(AbortSignal));
  expect(readFileSync(join(folder, 'af/voices/af.bin'))).toEqual(CONTENT);
  // Only the last two states are compared; how many reports come before them doesn't matter.
  expect(progress.slice(-2)).toMatchObject([{ state: 'verifying' }, { state: 'installed' }]);
  // Once over both attempts, so the failed one recorded nothing.
  expect(recordInstalled).toHaveBeenCalledOnce();
  expect(downloads.active).toEqual([]);
});

test.each([
  [Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' }), 'insufficient-disk'],
  [new TypeError('fetch failed', { cause: new Error('connect ECONNREFUSED') }), 'download-failed'],
])('a download that breaks off says what to do: %s', (error, code) => {
  // The ENOSPC code is what sets the first case apart; a failed connection gets the general code.
  // Both messages must tell the user to try again.
  expect(speechError(withNextStep(error))).toMatchObject({ code, message: expect.stringContaining('try again') });
});

// The numbers are the missing and the free mebibytes. With 10 missing the message asks for 74, so
// a margin of 64 is added: 70 free is refused and 75 is enough. With nothing missing the margin
// isn't asked for either, and 1 free will do.
test.each([
  ['keeps a margin free', 10, 70, 'Not enough disk space to download this model: 74 MB is needed, 70 MB is available.'],
  ['needs no more than the margin', 10, 75, ''],
  ['needs nothing for what is there', 0, 1, ''],
])('a download %s', async (_what, missing, free, refusal) => {
  const mib = 1024 * 1024;
  // The last argument stands in for the real measurement of free space.
  const checked = assertDiskSpace(folder, missing * mib, undefined, async () => free * mib);
  // Where no refusal is expected the check itself is awaited, so a rejection fails the test.
  await (refusal ? expect(checked).rejects.toThrow(refusal) : checked);
});
