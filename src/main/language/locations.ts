/*
 * Turns a server's answer about places into paths relative to the project, with lines counted from
 * one. Whatever is malformed, not a file, unresolvable or outside the root is dropped without an
 * error.
 */
import { realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import type { IdeLocation } from '../../lib/types/ide.ts';
import { isRecord } from '../../lib/validation.ts';
import { isInside } from '../base/contained-path.ts';

const LOOKS = 32;

/** The places in the project that a server names. Others, such as a language's own library, are left out. */
export async function locations(root: string, result: unknown): Promise<IdeLocation[]> {
  const values: unknown[] = Array.isArray(result) ? result : [result];
  const found = await mapConcurrent(values, LOOKS, (value) => locationOf(root, value));
  return found.filter((location) => location !== undefined);
}

async function locationOf(root: string, value: unknown): Promise<IdeLocation | undefined> {
  if (!isRecord(value)) return undefined;
  // A server may answer with plain locations or with links, which name their target differently.
  const uri = value['uri'] ?? value['targetUri'];
  const range = value['range'] ?? value['targetSelectionRange'];
  const start = isRecord(range) ? range['start'] : undefined;
  if (typeof uri !== 'string' || !uri.startsWith('file:') || !isRecord(start)) return undefined;
  const { line, character } = start;
  if (typeof line !== 'number' || typeof character !== 'number') return undefined;
  try {
    // Links are resolved first, so one in the project that leads out of it is left out. The root
    // has to be a resolved path as well.
    const path = await realpath(fileURLToPath(uri));
    return isInside(root, path) ? { path: toPosixPath(relative(root, path)), line: line + 1, character } : undefined;
  } catch {
    return undefined;
  }
}
