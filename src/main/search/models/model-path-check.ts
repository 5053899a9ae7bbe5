/*
 * Judges whether a pasted path leads to a GGUF model, without loading or copying anything. The
 * path is normalized, then judged by its text, and only then looked up on the disk; the first
 * check that fails decides the answer. Refusals and errors of the file system come back as a code
 * with a reason to show. A name, quantization and size are read from the last part of the path
 * whether or not the check succeeds.
 */
import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import { normalizePastedPath } from '../../../lib/search/pasted-path.ts';
import type { SearchModelIdentity, SearchModelPathCheck } from '../../../lib/types/search-model.ts';
import { isFile } from '../../base/stored-files.ts';
import { hasGgufMagic, isGgufName } from './model-files.ts';

const MAX_PATH_LENGTH = 4096;
const SEARCH_MODEL_PATH_HELP = 'Paste the path of a .gguf file, or of a folder that holds one.';
/**
 * The mark has to stand between separators or at either end: Tiny-Q4_K_M gives Q4_K_M, whereas
 * TinyQ4 gives nothing.
 */
const QUANTIZATION = /(?:^|[-_.])((?:I?Q\d(?:_[A-Z0-9]+)*|BF16|F16|F32))(?=$|[-_.])/i;
/**
 * A number with M or B between separators, so model-1.5B-Q4_0 gives 1.5B.
 */
const SIZE = /(?:^|[-_.])(\d+(?:\.\d+)?[MB])(?=$|[-_.])/i;

type Outcome = Pick<SearchModelPathCheck, 'ok' | 'code' | 'reason' | 'detectedExtension'>;

/** Whether a model can be taken over from there. Never fails and changes nothing. */
export async function validateSearchModelPath(rawPath: string): Promise<SearchModelPathCheck> {
  const { normalized, wasNormalized } = normalizePastedPath(rawPath);
  return {
    normalizedPath: normalized,
    wasNormalized,
    runtime: 'gguf',
    parsedIdentity: identityOf(normalized),
    ...(await check(normalized)),
  };
}

async function check(path: string): Promise<Outcome> {
  if (path === '') return refused('empty', SEARCH_MODEL_PATH_HELP);
  if (path.length > MAX_PATH_LENGTH)
    return refused('unsupported-format', 'Path is too long. Paste a local file or folder path.');
  // The ending is compared in lower case, so Tiny.GGUF passes. A path without one goes on, since
  // it may be a folder.
  const extension = /\.[a-z0-9]+$/.exec(path.toLowerCase())?.[0];
  if (extension !== undefined && extension !== '.gguf')
    return {
      ...refused('unsupported-format', 'Embedding models must be a .gguf file or a folder containing one.'),
      detectedExtension: extension,
    };
  try {
    const found = await stat(path);
    // Without the await, a rejection would get past the catch below.
    if (found.isDirectory()) return await checkFolder(path);
    if (!found.isFile()) return refused('unsupported-format', 'The path is neither a file nor a folder.');
    if (!isGgufName(path)) return refused('unsupported-format', 'A single model file must end in .gguf.');
    if (found.size === 0) return refused('unsupported-format', 'The file is empty.');
    // This opens the file, so a missing right to read it shows up here and becomes
    // permission-denied below.
    const isModel = await hasGgufMagic(path);
    return {
      ...(isModel
        ? valid('GGUF embedding model found and readable.')
        : refused('unsupported-format', 'The selected file is not a GGUF model.')),
      detectedExtension: '.gguf',
    };
  } catch (error) {
    // Any other code counts as not-found, whatever went wrong.
    const code = errorCode(error);
    return code === 'EACCES' || code === 'EPERM'
      ? refused('permission-denied', 'Permission denied at that path. Check access and try again.')
      : refused('not-found', 'No file or folder exists at that path. Check the path and try again.');
  }
}

/**
 * The name and the kind of entry decide here; the first bytes are read when the model is imported.
 * A folder that can't be listed is treated as empty.
 */
async function checkFolder(folder: string): Promise<Outcome> {
  for (const name of await readdir(folder).catch(() => [])) {
    // The folders of model hubs hold links.
    if (isGgufName(name) && (await isFile(join(folder, name))))
      return valid('Folder found and it contains a GGUF embedding model.');
  }
  return refused('unsupported-format', 'The folder does not contain a .gguf embedding model.');
}

const valid = (reason: string): Outcome => ({ ok: true, code: 'valid', reason });
const refused = (code: Outcome['code'], reason: string): Outcome => ({ ok: false, code, reason });

/**
 * For embeddinggemma-300M-Q8_0.gguf the name is embeddinggemma-300M-Q8_0, the quantization Q8_0
 * and the size 300M. Null means that no name is left, as with an empty path.
 */
function identityOf(path: string): SearchModelIdentity | null {
  const displayName = basename(path).replace(/\.gguf$/i, '');
  if (displayName === '') return null;
  const quantization = QUANTIZATION.exec(displayName)?.[1]?.toUpperCase();
  const size = SIZE.exec(displayName)?.[1]?.toUpperCase();
  // Spreading undefined adds nothing, so a part that wasn't found is left out of the result.
  return { displayName, ...(quantization && { quantization }), ...(size && { size }) };
}
