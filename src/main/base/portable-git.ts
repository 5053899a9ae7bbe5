/*
 * Downloads the portable build of Git for Windows, unpacks it and moves it to the folder that the
 * app keeps for it. `installPortableGit` leads through the steps: it reads the latest release, has
 * `portableGitAsset` pick and check the archive, downloads that against its size and checksum, and
 * runs it to unpack itself. All of this happens in a staging folder that is removed at the end,
 * whether the installation worked or not. The unpacked folder has to pass `runtimeAt` before it is
 * moved, and the destination has to pass it again afterwards.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';
import { dirname, join } from 'node:path';
import { readFlag, readList, readNumber, readText } from '../../lib/formats/payload.ts';
import { GITHUB_WEB_URL } from '../../lib/github/github-remote.ts';
import { isRecord } from '../../lib/validation.ts';
import { fetchBounded } from './fetch-bounded.ts';
import { Logger } from './logger.ts';
import type { Environment } from './node-versions.ts';
import { downloadFileResumable } from './resumable-download.ts';
import { managedWindowsGitDirectory, type WindowsGitRuntime, windowsGitRuntimeAt } from './windows-git.ts';

const RESPONSE_TIMEOUT_MS = 20_000;
const DOWNLOAD_TIMEOUT_MS = 300_000;
const EXTRACTION_TIMEOUT_MS = 120_000;
const MAX_METADATA_BYTES = 4 * 1024 * 1024;
const MAX_ARCHIVE_BYTES = 128 * 1024 * 1024;
/**
 * The keys are values of `process.arch`; an architecture without an entry is refused.
 */
const ASSET_NAMES = new Map([
  ['x64', /^PortableGit-[\d.]+-64-bit\.7z\.exe$/],
  ['arm64', /^PortableGit-[\d.]+-arm64\.7z\.exe$/],
]);

/**
 * What the release says of the archive. The download is held to `bytes` and `sha256`.
 */
interface PortableGitAsset {
  url: string;
  bytes: number;
  sha256: string;
}

/** Where the copy comes from and where it goes. */
export interface PortableGitPlaces {
  apiUrl: string;
  webUrl: string;
  architecture: string;
  destination: string;
  runtimeAt: (root: string) => Promise<WindowsGitRuntime | undefined>;
}

function usualPlaces(): PortableGitPlaces {
  return {
    apiUrl: 'https://api.github.com',
    webUrl: GITHUB_WEB_URL,
    architecture: process.arch,
    destination: managedWindowsGitDirectory(),
    runtimeAt: windowsGitRuntimeAt,
  };
}

/** Installs the latest Git for Windows as the app's own copy. Only a folder that was verified reaches the destination. */
export async function installPortableGit(env: Environment, places = usualPlaces()): Promise<WindowsGitRuntime> {
  const { destination, runtimeAt } = places;
  await mkdir(dirname(destination), { recursive: true });
  // Made beside the destination rather than in the system's temporary folder, because a rename
  // can't cross from one volume to another.
  const staging = await mkdtemp(join(dirname(destination), 'install-'));
  try {
    Logger.info('Preparing private Git for Windows runtime');
    const [archive, extracted] = [join(staging, 'PortableGit.7z.exe'), join(staging, 'portable')];
    const { url, bytes, sha256 } = portableGitAsset(
      await readLatestRelease(places.apiUrl),
      places.architecture,
      places.webUrl,
    );
    await downloadFileResumable({
      url,
      destination: archive,
      expectedBytes: bytes,
      checksum: { algorithm: 'sha256', encoding: 'hex', digest: sha256 },
      signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
      responseTimeoutMs: RESPONSE_TIMEOUT_MS,
    });
    await extractPortableGit(archive, extracted, env);
    // Checked before the rename, so that an incomplete folder never takes the destination's place.
    if (!(await runtimeAt(extracted))) throw new Error('Portable Git is missing Bash, Git or OpenSSH.');
    await rename(extracted, destination).catch(async (error: unknown) => {
      // Another instance may have got there first.
      if (!(await runtimeAt(destination))) throw error;
    });
    // Looked up anew, since the paths found in staging no longer hold after the move, and the
    // folder here may be another instance's.
    const runtime = await runtimeAt(destination);
    if (!runtime) throw new Error('Portable Git installation could not be verified.');
    Logger.info('Private Git for Windows runtime is ready');
    return runtime;
  } finally {
    // A failed cleanup is just logged: thrown from `finally`, it would replace the result or the
    // real error.
    await rm(staging, { recursive: true, force: true }).catch((error: unknown) =>
      Logger.dev('Portable Git staging cleanup failed', error),
    );
  }
}

async function readLatestRelease(apiUrl: string): Promise<unknown> {
  const { status, body } = await fetchBounded(`${apiUrl}/repos/git-for-windows/git/releases/latest`, {
    headers: { Accept: 'application/vnd.github+json', 'User-Agent': 'Reroruv' },
    maxBytes: MAX_METADATA_BYTES,
    timeoutMs: RESPONSE_TIMEOUT_MS,
  });
  // A redirect that reaches this point counts as a failure as well, not just the statuses from 400
  // on.
  if (status >= 300) throw new Error(`Git for Windows release lookup failed (HTTP ${status}).`);
  return JSON.parse(body.toString());
}

export function portableGitAsset(metadata: unknown, architecture: string, webUrl = GITHUB_WEB_URL): PortableGitAsset {
  const name = ASSET_NAMES.get(architecture);
  if (!name) throw new Error('Portable Git requires 64-bit Windows.');
  if (!isRecord(metadata) || !Array.isArray(metadata['assets']))
    throw new Error('The Git for Windows release metadata is invalid.');
  if (readFlag(metadata, 'prerelease') || readFlag(metadata, 'draft'))
    throw new Error('A stable Git for Windows release is required.');
  // For `x64`, `PortableGit-2.45.1-64-bit.7z.exe` matches. The pattern spans the whole name, so
  // the ordinary installer of the same release doesn't.
  const asset = readList(metadata, 'assets').find((entry) => name.test(readText(entry, 'name')));
  if (!asset) throw new Error('No Portable Git release is available for this Windows architecture.');
  // Parsed first, so that no `..` leads out of the project's releases.
  const url = URL.parse(readText(asset, 'browser_download_url'))?.href;
  if (!url?.startsWith(`${webUrl}/git-for-windows/git/releases/download/`))
    throw new Error('The Portable Git download is not an official release asset.');
  const bytes = readNumber(asset, 'size');
  // The size is checked before the download starts: from 1 byte up to 128 MiB, which is
  // 134,217,728 bytes.
  if (bytes < 1 || bytes > MAX_ARCHIVE_BYTES) throw new Error('The Portable Git download size is invalid.');
  // Takes just the 64 lowercase hex digits after `sha256:`. A digest of another kind, or none,
  // ends the installation, as the archive is a program that will be run.
  const sha256 = /^sha256:([0-9a-f]{64})$/.exec(readText(asset, 'digest'))?.[1];
  if (!sha256) throw new Error('The Portable Git release has no SHA-256 checksum.');
  return { url, bytes, sha256 };
}

/** The archive is a program that unpacks itself. */
async function extractPortableGit(archive: string, destination: string, env: Environment): Promise<void> {
  // Where files have mode bits, a downloaded one can't be started without this.
  await chmod(archive, 0o700);
  const child = spawn(archive, ['-y', '-gm2', `-InstallPath=${destination}`], {
    env,
    stdio: 'ignore',
    windowsHide: true,
    timeout: EXTRACTION_TIMEOUT_MS,
  });
  try {
    // There is no pid when the program could not be started; that error comes out at `once` below.
    if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already, or runs at the usual priority.
  }
  // Rejects if the child emits `error`. Nothing may be awaited between `spawn` and this line, or
  // the event could pass before anyone listens.
  await once(child, 'exit');
  // `killed` is set once the timeout has sent its signal. It has to be asked first: a child ended
  // by a signal has the exit code `null`, which the next check would report as an ordinary
  // failure.
  if (child.killed) throw new Error('Portable Git extraction timed out. Retry the connection.');
  if (child.exitCode !== 0)
    throw new Error(`Portable Git extraction failed (${child.exitCode}). Retry the connection.`);
}
