import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';

/** Fenced blocks, the last of which the window may have cut. */
const FENCED_BLOCK = /^[ \t]*(`{3,}|~{3,})[^\n]*\n(?:[\s\S]*?^[ \t]*\1[`~]*[ \t]*$|[\s\S]*)/gm;
const MIN_PAUSE_MS = 50;
const MAX_PAUSE_MS = 5_000;

/** What a conversation is about stands in its words; code and diagrams only dilute that. */
export function stripCodeAndDiagrams(text: string): string {
  const words = text.replace(FENCED_BLOCK, '').trim();
  return words === '' ? text : words;
}

/** What the model embeds. */
export function composeDocument(prefix: string, title: string, text: string): string {
  return prefix + (title === '' ? text : `${title}\n${text}`);
}

export function contentHashOf(modelSignature: string, document: string): string {
  return createHash('sha256').update(modelSignature).update('\0').update(document).digest('hex');
}

/** Leaves the machine to others for as long as the work since `startedAt` took, up to a few seconds. */
export async function paceIndexing(startedAt: number, signal: AbortSignal): Promise<void> {
  await sleep(Math.min(MAX_PAUSE_MS, Math.max(MIN_PAUSE_MS, Date.now() - startedAt)), undefined, {
    signal,
    ref: false,
  });
}
