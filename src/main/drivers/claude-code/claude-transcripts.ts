import { cp, glob, open, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { atomicWriteDurable } from '../../base/stored-files.ts';

const SAFE_ID = /^[\w-]+$/;
const MESSAGE = '"type":"user"';
/** Its first message mostly stands in the first of them; what was asked with a long text stands before it as well. */
const PIECE_BYTES = 256 * 1024;

/** The program's own conversations: each under its id, in a folder named after the place it ran in. */
export class ClaudeTranscripts {
  readonly #environment: Readonly<Record<string, string>>;

  constructor(environment: Readonly<Record<string, string>>) {
    this.#environment = environment;
  }

  /** False for one without a message yet, because its program was killed, or that the program has cleaned up. */
  async has(id: string): Promise<boolean> {
    // Behind a Linux distribution on Windows the files can't be seen.
    if (process.platform === 'win32' || !SAFE_ID.test(id)) return true;
    const folders = await this.#folders();
    const found = await Promise.all(folders.map((folder) => holdsMessage(join(folder, `${id}.jsonl`))));
    return found.includes(true);
  }

  async read(id: string): Promise<string | undefined> {
    const path = await this.#pathOf(id);
    return path && readFile(path, 'utf8');
  }

  /** Each part of an answer is written once it is whole. */
  async holdsAnswer(id: string, { id: answerId, parts }: Pick<AgentMessage, 'id' | 'parts'>): Promise<boolean> {
    const last = parts.findLast((part) => part.type === 'text');
    const written = last?.text && JSON.stringify(last.text);
    const lines = written ? ((await this.read(id))?.split('\n') ?? []) : [];
    return lines.some((line) => line.includes(answerId) && line.includes(`"text":${written}`));
  }

  /** Beside the one that the lines come from. Of what lies in a folder of its own, long results as an example, they name what they need. */
  async write(former: string, id: string, lines: readonly string[]): Promise<void> {
    const path = await this.#pathOf(former);
    if (!path) throw new Error('The conversation is gone');
    const [own, text] = [join(dirname(path), id), lines.join('\n')];
    const folder = join(dirname(path), former);
    for (const file of await readdir(folder, { recursive: true }).catch(() => []))
      if (file.includes('.') && text.includes(basename(file).replace(/^agent-|\..*/g, '')))
        await cp(join(folder, file), join(own, file), { recursive: true });
    // The agent is told where each picture lies that it was sent.
    for (const [, picture = ''] of text.matchAll(
      new RegExp(`\\[Image: source: ([^\\]"]*/${former}/images/[^\\]"/]+)\\]`, 'g'),
    ))
      await cp(picture, picture.replace(former, id)).catch(() => undefined);
    const tasks = this.#tasksOf(former);
    for (const file of await readdir(tasks).catch(() => []))
      if (text.includes(`"task":{"id":"${basename(file, '.json')}"`))
        await cp(join(tasks, file), join(this.#tasksOf(id), file));
    await atomicWriteDurable(`${own}.jsonl`, `${text.replaceAll(former, id)}\n`);
  }

  async #pathOf(id: string): Promise<string | undefined> {
    // Behind a Linux distribution on Windows the files can't be seen.
    if (process.platform === 'win32' || !SAFE_ID.test(id)) return undefined;
    const paths = (await this.#folders()).map((folder) => join(folder, `${id}.jsonl`));
    const found = await Promise.all(paths.map(holdsMessage));
    return paths.find((_, index) => found[index]);
  }

  /** With its task list, and the pictures that it was sent, which the program has among its temporary files. */
  async remove(id: string, temporary: string): Promise<void> {
    if (!SAFE_ID.test(id)) return;
    const folders = await this.#folders();
    const pictures = await Array.fromAsync(glob(`claude-*/*/${id}/images`, { cwd: temporary }));
    const own = [
      ...folders.flatMap((folder) => [join(folder, `${id}.jsonl`), join(folder, id)]),
      this.#tasksOf(id),
      ...pictures.map((path) => join(temporary, path)),
    ];
    await Promise.all(own.map((path) => rm(path, { recursive: true, force: true }).catch(() => undefined)));
  }

  /** Where the program keeps all that belongs to the account. */
  get configFolder(): string {
    return (
      this.#environment['CLAUDE_CONFIG_DIR'] ??
      process.env['CLAUDE_CONFIG_DIR'] ??
      join(this.#environment['HOME'] ?? homedir(), '.claude')
    );
  }

  /** The program notes there that it runs, and takes that back only when it ends by itself. */
  async forgetProcess(pid: number | undefined): Promise<void> {
    const notes = join(this.configFolder, 'sessions');
    const own = (await readdir(notes).catch(() => [])).filter((name) => name.startsWith(`${pid}.`));
    await Promise.all(own.map((name) => rm(join(notes, name), { force: true }).catch(() => undefined)));
  }

  #tasksOf(id: string): string {
    return join(this.configFolder, 'tasks', id);
  }

  async #folders(): Promise<string[]> {
    const projects = join(this.configFolder, 'projects');
    return (await readdir(projects).catch(() => [])).map((folder) => join(projects, folder));
  }
}

async function holdsMessage(path: string): Promise<boolean> {
  const file = await open(path).catch(() => undefined);
  if (!file) return false;
  try {
    const buffer = Buffer.alloc(PIECE_BYTES);
    for (let at = 0; ; at += PIECE_BYTES - MESSAGE.length) {
      const { bytesRead } = await file.read(buffer, 0, PIECE_BYTES, at);
      if (buffer.subarray(0, bytesRead).includes(MESSAGE)) return true;
      if (bytesRead < PIECE_BYTES) return false;
    }
  } finally {
    await file.close();
  }
}
