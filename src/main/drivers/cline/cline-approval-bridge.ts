import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { Log } from '../../base/logger.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import type { ClineToolReview } from './cline-tool-review.ts';

const SWEEP_MS = 250;
const REQUEST_FILE = /\.request\.[^.]+\.json$/;
/** Cline gives a plugin three seconds. */
const PLUGIN_PATIENCE_MS = 2_500;

/** Answers the requests that appear in a folder, each with a file beside it. */
export class ClineApprovalBridge {
  readonly #directory: string;
  readonly #decide: ClineToolReview['decide'];
  readonly #log: Log;
  /** Answered, or being answered. */
  readonly #taken = new Set<string>();
  readonly #timer = setInterval(() => void this.sweep(), SWEEP_MS).unref();

  constructor(directory: string, decide: ClineToolReview['decide'], log: Log) {
    this.#directory = directory;
    this.#decide = decide;
    this.#log = log;
  }

  async sweep(): Promise<void> {
    const names = await readdir(this.#directory).catch(() => []);
    await Promise.all(
      names.filter((name) => REQUEST_FILE.test(name) && !this.#taken.has(name)).map((name) => this.#answer(name)),
    );
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  async #answer(name: string): Promise<void> {
    const path = join(this.#directory, name);
    this.#taken.add(name);
    try {
      const value: unknown = JSON.parse(await readFile(path, 'utf8'));
      const request = isRecord(value) ? value : {};
      const decision = this.#decide(textOf(request, 'toolName') ?? 'tool', recordOf(request, 'input') ?? {});
      await atomicWrite(
        join(this.#directory, name.replace('.request.', '.decision.')),
        `${JSON.stringify(decision)}\n`,
      );
      await rm(path).catch(() => undefined);
    } catch (error) {
      // Cline may still be writing it.
      this.#taken.delete(name);
      this.#log.dev('Cline approval request could not be evaluated yet:', path, error);
    }
  }
}

/**
 * Cline 3 is meant to write its requests into the folder, but refuses every tool instead; and a hook that fails lets the tool
 * run, while one that refuses ends the whole run. This plugin writes them for it. Cline runs without leave for anything, so
 * whatever goes wrong here, the tool does not run.
 */
export function approvalPlugin(directory: string, offered: RegExp): string {
  return `import { randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

async function ask(toolName, input) {
  const token = randomUUID();
  const file = (kind) => join(${JSON.stringify(directory)}, \`tool.\${kind}.\${token}.json\`);
  await writeFile(file('request'), JSON.stringify({ toolName, input }));
  for (const end = Date.now() + ${PLUGIN_PATIENCE_MS}; Date.now() < end; ) {
    await new Promise((resolve) => setTimeout(resolve, 20));
    const decision = await readFile(file('decision'), 'utf8').catch(() => undefined);
    if (decision) return JSON.parse(decision);
  }
  return { reason: 'The call was not reviewed in time and did not run. Try it again.' };
}

export default {
  name: 'reroruv-approvals',
  manifest: { capabilities: ['hooks'] },
  hooks: {
    beforeModel: ({ request }) => ({ tools: request.tools.filter(({ name }) => ${String(offered)}.test(name)) }),
    async beforeTool({ toolCall, input }) {
      const { approved, reason } = await ask(toolCall.toolName, input).catch((error) => ({ reason: String(error) }));
      return approved === true ? { policy: { autoApprove: true } } : { skip: true, reason };
    },
  },
};
`;
}
