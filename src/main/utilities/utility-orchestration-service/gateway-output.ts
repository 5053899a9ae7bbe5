import { randomUUID } from 'node:crypto';
import { lstat, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  existingContentParts,
  hoistImageDataUrls,
  hoistImageParts,
} from '../../../lib/conversation/tool-result-images.ts';
import type { ImageContentPart } from '../../../lib/conversation/tool-result-images.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';

const GATEWAY_TEXT_CHARACTER_LIMIT = 12_000;
/** Routes whose answers stay whole. Instructions are of no use in part, and a transport must find the values of secrets where it takes them out. */
export const WHOLE_ANSWERS: ReadonlySet<string> = new Set(['/activate', '/docs-lookup', '/ask-secret']);
const OUTPUT_FOLDER = '.tdl/tmp/utility-output';
const OUTPUT_FILE = /^[\da-f-]{36}\.txt$/;
const KEPT_MS = 14 * 24 * 60 * 60_000;

export interface OutputMeasurement {
  originalTextCharacters: number;
  returnedTextCharacters: number;
  omittedTextCharacters: number;
  savedTextParts: number;
  structuredPayloadRetained: boolean;
}

type ToolResult = UnknownRecord & { content: unknown[] };

const isToolResult = (value: unknown): value is ToolResult => isRecord(value) && Array.isArray(value['content']);

/** What a model can read of a tool's answer. Its pictures travel as pictures, not as long texts. */
export function asToolResult(value: unknown): ToolResult {
  const images: ImageContentPart[] = [];
  if (isToolResult(value)) {
    const texts = existingContentParts(value, images) ?? [];
    return { ...value, content: [...texts, ...images] };
  }
  const plain = hoistImageDataUrls(hoistImageParts(value ?? null, images), images);
  return {
    content: [{ type: 'text', text: typeof plain === 'string' ? plain : JSON.stringify(plain) }, ...images],
    ...(isRecord(plain) && { structuredContent: plain }),
  };
}

/** Bounds the text that a model reads. Nothing is lost: a shortened text lies whole in a file of the project. */
export async function budgetGatewayOutput(
  result: unknown,
  projectPath: string,
  log: Log,
  observe?: (measurement: OutputMeasurement) => void,
): Promise<unknown> {
  if (!isToolResult(result)) return result;
  const measured: OutputMeasurement = {
    originalTextCharacters: 0,
    returnedTextCharacters: 0,
    omittedTextCharacters: 0,
    savedTextParts: 0,
    structuredPayloadRetained: 'structuredContent' in result,
  };
  const bounded = async (text: string): Promise<string> => {
    if (text.length <= GATEWAY_TEXT_CHARACTER_LIMIT) return text;
    const path = await preserve(text, projectPath, log);
    if (path === undefined) return text;
    const retained = measured.structuredPayloadRetained ? ' Code mode retains the full structured result.' : '';
    const marker = `\n[Text shortened from ${text.length} characters. Complete output: ${path}. Read a targeted range.${retained}]\n`;
    const kept = Math.floor((GATEWAY_TEXT_CHARACTER_LIMIT - marker.length) / 2);
    measured.omittedTextCharacters += text.length - 2 * kept;
    measured.savedTextParts += 1;
    // Providers refuse a text with half a character in it.
    return `${text.slice(0, kept)}${marker}${text.slice(-kept)}`.toWellFormed();
  };
  const content: unknown[] = [];
  for (const part of result.content) {
    if (!isRecord(part) || part['type'] !== 'text' || typeof part['text'] !== 'string') {
      content.push(part);
      continue;
    }
    const text = await bounded(part['text']);
    measured.originalTextCharacters += part['text'].length;
    measured.returnedTextCharacters += text.length;
    content.push({ ...part, text });
  }
  observe?.(measured);
  return measured.savedTextParts > 0 ? { ...result, content } : result;
}

/** For a machine where nobody else clears the project's scratch folder. A link there may lead to what is not the app's. */
export async function removeOldOutput(projectPath: string): Promise<void> {
  const folder = join(projectPath, OUTPUT_FOLDER);
  if (!isInside(await canonicalPath(projectPath), await canonicalPath(folder))) return;
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (OUTPUT_FILE.test(name) && (await lstat(path)).mtimeMs < Date.now() - KEPT_MS) await rm(path, { force: true });
  }
}

/** The file's path in the project; undefined when it cannot be written. */
async function preserve(text: string, projectPath: string, log: Log): Promise<string | undefined> {
  const path = `${OUTPUT_FOLDER}/${randomUUID()}.txt`;
  try {
    await makeScratchFolder(join(projectPath, OUTPUT_FOLDER));
    await writeFile(join(projectPath, path), text, { mode: 0o600 });
    return path;
  } catch (error) {
    log.error('Could not preserve oversized utility text:', error);
    return undefined;
  }
}
