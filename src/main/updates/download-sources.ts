import { isRecord } from '../../lib/validation.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { Logger } from '../base/logger.ts';
import { digestMatches } from './digests.ts';
import type { UpdateArtifact } from './update-files.ts';

export type UpdateChannel = 'stable' | 'nightly';

export interface DownloadSource {
  /** For the log. */
  label: string;
  url: string;
}

/** A file that the mirror serves, under a name without a version. */
interface MirrorArtifact {
  name: string;
  /** The release's file that it holds. */
  source: string;
  sha512: string;
  sizeBytes: number;
}

const MANIFEST_TIMEOUT_MS = 8_000;
const MAX_MANIFEST_BYTES = 1024 * 1024;

/** Null for what is no manifest; entries that can't vouch for anything are left out. */
export function parseMirrorManifestArtifacts(value: unknown): MirrorArtifact[] | null {
  if (!isRecord(value) || !Array.isArray(value.artifacts)) return null;
  return value.artifacts.flatMap((entry: unknown): MirrorArtifact[] => {
    if (!isRecord(entry)) return [];
    const { name, source, sha512, sizeBytes } = entry;
    const isWhole =
      typeof name === 'string' &&
      name !== '' &&
      typeof sha512 === 'string' &&
      sha512 !== '' &&
      typeof sizeBytes === 'number' &&
      Number.isFinite(sizeBytes) &&
      sizeBytes >= 0;
    return isWhole
      ? [{ name, source: typeof source === 'string' && source !== '' ? source : name, sha512, sizeBytes }]
      : [];
  });
}

export async function fetchMirrorManifestArtifacts({
  channel,
  base,
  timeoutMs = MANIFEST_TIMEOUT_MS,
}: {
  channel: UpdateChannel;
  base: string;
  timeoutMs?: number;
}): Promise<MirrorArtifact[] | null> {
  try {
    const { status, body } = await fetchBounded(`${base}/${channel}/RELEASE.json`, {
      headers: { accept: 'application/json' },
      maxBytes: MAX_MANIFEST_BYTES,
      timeoutMs,
    });
    return status >= 200 && status < 300 ? parseMirrorManifestArtifacts(JSON.parse(body.toString())) : null;
  } catch {
    return null;
  }
}

/** Where to load the release's file from, the first choice first. The mirror counts only while it holds the same bytes. */
export async function updateDownloadSources({
  version,
  channel,
  githubBase,
  artifact,
  mirrorBase,
}: {
  version: string;
  channel: UpdateChannel;
  githubBase: string;
  artifact: UpdateArtifact;
  /** Absent where the build names no mirror. */
  mirrorBase?: string | undefined;
}): Promise<DownloadSource[]> {
  const github = {
    label: 'GitHub Releases',
    url: `${githubBase}/v${encodeURIComponent(version)}/${encodeURIComponent(artifact.fileName)}`,
  };
  if (mirrorBase === undefined) return [github];
  const published = await fetchMirrorManifestArtifacts({ channel, base: mirrorBase });
  if (!published) {
    Logger.dev('Updater: could not read the download mirror manifest; downloading from GitHub');
    return [github];
  }
  const same = published.find(
    ({ source, sha512, sizeBytes }) =>
      source === artifact.fileName && sizeBytes === artifact.size && digestMatches(sha512, artifact.sha512),
  );
  if (!same) {
    Logger.dev(
      `Updater: the download mirror does not publish ${artifact.fileName} with the feed's hash; downloading from GitHub`,
    );
    return [github];
  }
  const url = new URL(`${mirrorBase}/${channel}/${encodeURIComponent(same.name)}`);
  url.searchParams.set('sha512', artifact.sha512);
  return [{ label: 'download mirror', url: url.href }, github];
}
