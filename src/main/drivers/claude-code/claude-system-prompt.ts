import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Linux takes no single argument of 128 KiB. */
const MAX_ARGUMENT_BYTES = 120_000;

export interface SystemPromptArguments {
  args: string[];
  /** To be called once the process has ended. */
  remove(): void;
}

/** The system prompt as arguments, or as a file when it is too long for one. */
export async function systemPromptArguments(prompt: string | undefined): Promise<SystemPromptArguments> {
  if (!prompt) return { args: [], remove: () => undefined };
  if (Buffer.byteLength(prompt) <= MAX_ARGUMENT_BYTES)
    return { args: ['--append-system-prompt', prompt], remove: () => undefined };
  const folder = await mkdtemp(join(tmpdir(), 'reroruv-prompt-'));
  const path = join(folder, 'system-prompt.txt');
  await writeFile(path, prompt, { mode: 0o600 });
  return {
    args: ['--append-system-prompt-file', path],
    remove: () => void rm(folder, { recursive: true, force: true }).catch(() => undefined),
  };
}
