import { readFile, rm, writeFile } from 'node:fs/promises';
import { isRecord } from '../../../lib/validation.ts';
import { processExists } from '../../base/process-exists.ts';
import { isRecycledPid } from '../../base/process-ownership.ts';
import { readProcessTable } from '../../base/process-table.ts';

/** Stands beside a recording in progress and names the instance that makes it. */
export const CAPTURE_OWNER_SUFFIX = '.owner.json';

const UUID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}';
/** Recorders that had to start anew go on in `….part.2` and so on. */
const STAGING_FILE = new RegExp(`^(${UUID})\\.${UUID}\\.part$`);
const SEGMENT_FILE = new RegExp(`^((${UUID})\\.${UUID}\\.part)\\.(\\d{1,4})$`);

export interface CaptureOwnerRecord {
  pid: number;
  startedAt: number;
}

export function isCaptureStagingFile(name: string): boolean {
  return STAGING_FILE.test(name);
}

export function captureStagingAttemptId(name: string): string | undefined {
  return STAGING_FILE.exec(name)?.[1];
}

/** The staging file that a later piece of a recording belongs to, and its number. */
export function captureSegmentOf(name: string): { staging: string; number: number } | undefined {
  const match = SEGMENT_FILE.exec(name);
  return match ? { staging: match[1] ?? '', number: Number(match[3]) } : undefined;
}

export async function claimCaptureOwner(stagingPath: string): Promise<void> {
  const owner: CaptureOwnerRecord = { pid: process.pid, startedAt: Date.now() };
  await writeFile(stagingPath + CAPTURE_OWNER_SUFFIX, JSON.stringify(owner), { mode: 0o600 });
}

export async function releaseCaptureOwner(stagingPath: string): Promise<void> {
  await rm(stagingPath + CAPTURE_OWNER_SUFFIX, { force: true });
}

/** Undefined for a record that is missing or damaged. */
export async function readCaptureOwner(stagingPath: string): Promise<CaptureOwnerRecord | undefined> {
  try {
    const value: unknown = JSON.parse(await readFile(stagingPath + CAPTURE_OWNER_SUFFIX, 'utf8'));
    if (!isRecord(value)) return undefined;
    const { pid, startedAt } = value;
    return typeof pid === 'number' && typeof startedAt === 'number' ? { pid, startedAt } : undefined;
  } catch {
    return undefined;
  }
}

/** Whether another instance still records. A process that began after the recording has only been given its id. */
export async function isCaptureOwnerAlive({ pid, startedAt }: CaptureOwnerRecord): Promise<boolean> {
  if (pid === process.pid || !processExists(pid)) return false;
  const table = await readProcessTable().catch(() => undefined);
  return !isRecycledPid(table?.get(pid)?.startedAt, startedAt);
}
