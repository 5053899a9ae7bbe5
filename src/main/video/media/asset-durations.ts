import { SOURCE_SLACK } from '../../../lib/video/validate-edit.ts';
import { isRecord } from '../../../lib/validation.ts';
import { probeVideo } from './probe-video.ts';

const MAX_PROBES = 4;

/**
 * Looks again at files that clips read past, in a document that is yet to be checked: an agent may have replaced a file by
 * a longer one. No file is ever taken to be shorter.
 */
export async function refreshVideoEditAssetDurations(folder: string, raw: unknown, signal: AbortSignal): Promise<void> {
  const edit = isRecord(raw) ? raw['edit'] : undefined;
  if (!isRecord(edit)) return;
  const finite = (value: unknown, otherwise: number): number => (Number.isFinite(value) ? Number(value) : otherwise);
  const needs = new Map<string, number>();
  for (const clip of listOf(edit['clips'])) {
    if (!isRecord(clip) || typeof clip['assetId'] !== 'string' || !Number.isFinite(clip['duration'])) continue;
    const speed = Math.max(0, finite(clip['speed'], 1));
    const need = finite(clip['sourceStart'], 0) + Number(clip['duration']) * speed;
    needs.set(clip['assetId'], Math.max(need, needs.get(clip['assetId']) ?? 0));
  }
  let probes = 0;
  for (const asset of listOf(edit['assets'])) {
    if (probes === MAX_PROBES) return;
    if (!isRecord(asset) || typeof asset['id'] !== 'string' || typeof asset['source'] !== 'string') continue;
    const known = finite(asset['duration'], 0);
    if ((needs.get(asset['id']) ?? 0) <= known + SOURCE_SLACK || asset['kind'] === 'image') continue;
    probes++;
    const probe = await probeVideo(folder, asset['source'], signal).catch(() => undefined);
    if (probe?.duration && probe.duration > known + SOURCE_SLACK) asset['duration'] = probe.duration;
  }
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
