import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { lastText } from '../../../lib/text-bounds.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';

export interface PromptArgument {
  text: string;
  /** Holds the beginning of a prompt that is too long. */
  file?: string;
  /** To be called once the process has ended. */
  remove(): void;
}

/** Linux takes no single argument of 128 KiB, Windows no command line of 32,768 characters. */
export function fitsArgument(text: string): boolean {
  return Buffer.byteLength(text) <= maxBytes();
}

const maxBytes = (): number => (process.platform === 'win32' ? 14_000 : 120_000);

/** The texts as one argument. The beginning of a long prompt goes into a file where even a sandboxed agent may read it. */
export async function promptArgument(
  projectPath: string,
  paragraphs: readonly (string | undefined)[],
): Promise<PromptArgument> {
  const whole = paragraphs.filter(Boolean).join('\n\n').replaceAll('\0', '');
  // It would be read as an option.
  if (fitsArgument(whole)) return { text: whole.startsWith('-') ? `\n${whole}` : whole, remove: () => undefined };
  // A character takes up to three bytes.
  const end = lastText(whole, maxBytes() / 4);
  const folder = join(projectPath, '.tdl', 'tmp');
  const file = join(folder, `prompt-${randomUUID()}.txt`);
  await makeScratchFolder(folder);
  await writeFile(file, whole.slice(0, -end.length), { mode: 0o600 });
  return {
    text: `This message is too long to be passed whole. Its beginning is in the file ${file}: read all of it first. The message ends:\n\n${end}`,
    file,
    remove: () => void rm(file, { force: true }).catch(() => undefined),
  };
}
