import type { CheckpointFile, NotKeptReason } from '../../lib/types/checkpoint.ts';

const HASH_LENGTH = 64;

/** A file without its path as a text without spaces behind its hash: a sign for its kind, its size, its rights, and why it isn't kept. */
export function fileText({ hash, size, binary, link, mode, unkept }: CheckpointFile): string {
  const sign = link ? '@' : binary ? '*' : ' ';
  return `${hash}${sign}${size}${mode === undefined && !unkept ? '' : `:${mode ?? ''}`}${unkept ? `:${unkept}` : ''}`;
}

export function parseFileText(path: string, text: string): CheckpointFile {
  const [size, mode, unkept] = text.slice(HASH_LENGTH + 1).split(':');
  const sign = text[HASH_LENGTH];
  return {
    path,
    hash: text.slice(0, HASH_LENGTH),
    size: Number(size),
    binary: sign === '*',
    ...(sign === '@' && { link: true }),
    ...(mode && { mode: Number(mode) }),
    ...(unkept && { unkept: unkept as NotKeptReason }),
  };
}
