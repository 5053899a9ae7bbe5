import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '../../src/lib/error-text.ts';
import type { TurnSendOptions } from '../../src/lib/types/driver.ts';
import type { PermissionReply } from '../../src/lib/types/permission.ts';
import { ScriptedDriver, type ScriptedTurn } from '../../src/main/chat/chat-engine/scripted-driver.ts';
import { chance, wordsIn, type Journal } from './journal.ts';

/** What an agent does with a message. Each is as good or as bad as a real program can be. */
const HABITS: Record<string, { weight: number; play: (work: Work) => unknown }> = {
  answers: { weight: 3, play: () => undefined },
  'sets another thread to work': { weight: 1, play: (work) => work.dispatch() },
  writes: { weight: 5, play: (work) => work.write() },
  'writes two files': {
    weight: 2,
    play: async (work) => {
      work.write();
      await work.pause(800);
      work.write('second');
    },
  },
  'runs a long command': {
    weight: 3,
    play: async (work) => {
      const end = work.turn.tool('bash', { command: 'make' });
      await work.pause(6_000);
      end('made');
    },
  },
  'asks, then writes': {
    weight: 3,
    play: async (work) => {
      if (await work.askLeave()) work.write();
    },
  },
  'asks two things at once': { weight: 3, play: (work) => Promise.all([work.askLeave(), work.askLeave(40)]) },
  'asks a question': { weight: 2, play: (work) => work.askQuestion() },
  fails: { weight: 1, play: (work) => work.turn.fail('Invalid tool schema') },
  'has a sub-agent write': {
    weight: 2,
    play: async (work) => {
      const end = work.startHelper();
      await work.pause(2_000);
      work.write('helper');
      end();
    },
  },
  'reaches a usage limit': {
    weight: 1,
    play: (work) => {
      work.write();
      work.turn.complete(work.turn.say('Half of it.'), 'Usage limit reached, resets in 2 hours');
      work.turn.idle();
    },
  },
  'goes silent': { weight: 1, play: (work) => work.pause(24 * 3_600_000) },
  'ends without a last word': { weight: 1, play: (work) => work.write() },
  'ends late': { weight: 1, play: () => undefined },
  'ends twice': { weight: 1, play: (work) => work.write() },
  'asks after its end': { weight: 1, play: () => undefined },
};

/** The agent of the played days: it remembers its conversations as a program on the disk does, and what it was told. */
export class PlayedAgent extends ScriptedDriver {
  readonly journal: Journal;
  /** Gives work to a thread of its own, as the agent's tool for it does. */
  dispatch: (sessionId: string) => Promise<void> = async () => {};
  readonly #waiting = new Map<string, (answer: unknown) => void>();

  constructor(journal: Journal) {
    super({ id: 'pi' });
    this.journal = journal;
    this.recall();
  }

  /** What agents of another app were told. */
  recall(): void {
    for (const [session, transcript] of Object.entries(this.journal.read().transcripts))
      if (!this.busySessions.has(session)) this.transcripts.set(session, transcript);
  }

  override async createSession(): Promise<string> {
    const sessionId = `session-${this.transcripts.size + 1}`;
    this.transcripts.set(sessionId, []);
    this.remember();
    return sessionId;
  }

  override async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    this.#hear(options);
    this.play((turn) => new Work(this, turn, projectPath).play());
    await super.sendPrompt(projectPath, options);
  }

  override async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    await super.steerPrompt(projectPath, options);
    this.#hear(options);
  }

  /** A turn that is stopped waits for nothing any more. */
  override async abort(projectPath: string, sessionId: string): Promise<void> {
    this.journal.noteStop('done', ({ stop }) => stop === 'asked');
    for (const id of this.#waiting.keys()) if (sessionOf(id) === sessionId) this.#waiting.delete(id);
    await super.abort(projectPath, sessionId);
  }

  override async replyPermission(path: string, requestId: string, reply: PermissionReply): Promise<void> {
    await super.replyPermission(path, requestId, reply);
    this.#waiting.get(requestId)?.(reply !== 'reject');
  }

  override async replyToQuestion(path: string, session: string, id: string, answers: string[][]): Promise<void> {
    await super.replyToQuestion(path, session, id, answers);
    this.#waiting.get(id)?.(true);
  }

  override async rejectQuestion(path: string, session: string, id: string): Promise<void> {
    await super.rejectQuestion(path, session, id);
    this.#waiting.get(id)?.(false);
  }

  /** Settles with the person's answer. */
  waitFor(requestId: string): Promise<unknown> {
    return new Promise((resolve) => {
      this.#waiting.set(requestId, (answer) => {
        this.#waiting.delete(requestId);
        resolve(answer);
      });
    });
  }

  /** Requests that the agent still waits on. */
  get unanswered(): string[] {
    return [...this.#waiting.keys()];
  }

  remember(): void {
    this.journal.change((journal) => {
      journal.transcripts = Object.fromEntries(this.transcripts);
    });
  }

  #hear({ text }: TurnSendOptions): void {
    console.log(`the agent reads ${JSON.stringify(text)}`);
    // The app may remind an agent of what it was at, and a reply quotes what it answers.
    const isReminder = text.startsWith('Continue');
    const said = text.replaceAll(/^> .*$/gm, '');
    this.journal.change(({ heard, promised }) => {
      for (const each of promised) each.isKept ||= text.includes(`"${each.task}"`);
      for (const word of wordsIn(said))
        if (!isReminder || !heard.some((each) => each.word === word)) heard.push({ word, message: text });
    });
  }
}

const sessionOf = (requestId: string): string => /^session-\d+/.exec(requestId)?.[0] ?? '';

/** One turn of the agent's. */
class Work {
  readonly turn: ScriptedTurn;
  readonly #agent: PlayedAgent;
  readonly #folder: string;
  readonly #word: string;
  readonly #habit: string;
  #asked = 0;

  constructor(agent: PlayedAgent, turn: ScriptedTurn, folder: string) {
    this.turn = turn;
    this.#agent = agent;
    this.#folder = folder;
    this.#word = wordsIn(turn.prompt.text).at(-1) ?? 'none';
    const habits = Object.entries(HABITS).flatMap(([name, { weight }]) => Array<string>(weight).fill(name));
    const [, number = 0] = /.* as (0\.\d+)/s.exec(turn.prompt.text) ?? [];
    this.#habit = habits[Math.floor(Number(number) * habits.length)] ?? 'answers';
  }

  async play(): Promise<void> {
    const { turn } = this;
    turn.accept();
    this.#agent.remember();
    await this.pause(300 + chance(`${this.#word} thinks`) * 3_000);
    await HABITS[this.#habit]?.play(this);
    if (turn.stopped) return;
    if (this.#habit !== 'ends without a last word') turn.complete(turn.say(`Answer to ${this.#word}.`));
    this.#agent.remember();
    if (this.#habit === 'ends late') await this.pause(20_000);
    turn.idle();
    if (this.#habit === 'ends twice') turn.idle();
    if (this.#habit === 'asks after its end') void this.askLeave();
  }

  /** A turn that was stopped goes no further. */
  async pause(ms: number): Promise<void> {
    await this.turn.wait(ms);
    if (this.turn.stopped) await new Promise(() => {});
  }

  write(name = 'first'): void {
    const path = `${this.#word}-${name}.txt`;
    const file = join(this.#folder, path);
    const before = readText(file);
    const text = `${before ?? ''}${this.#word}\n`;
    const end = this.turn.tool('write', { file_path: file, content: text });
    let failure = '';
    try {
      writeFileSync(file, text);
    } catch (error) {
      failure = errorText(error);
    }
    const after = readText(file) ?? '';
    this.#agent.journal.change(({ written }) => {
      // A turn that was interrupted and goes on is still the same one.
      const begun =
        this.turn.prompt.text.startsWith('Continue') &&
        written.findLast((each) => each.path === path && each.text === before);
      if (begun) begun.text = after;
      else written.push({ word: this.#word, path, folder: this.#folder, before, text: after });
    });
    end(failure || 'ok', failure ? 'error' : 'completed');
  }

  /** Answers how the sub-agent ends. */
  startHelper(): () => void {
    const message = this.turn.message();
    const start = Date.now();
    const show = (status: 'running' | 'completed', more: object = {}) =>
      this.turn.show(message, {
        type: 'subagent',
        id: `${message.id}-helper`,
        messageID: message.id,
        activity: { status, agent: 'helper', description: 'Helps', time: { start }, ...more },
      });
    show('running');
    return () => show('completed', { output: 'Helped.', time: { start, end: Date.now() } });
  }

  async askLeave(after = 0): Promise<unknown> {
    if (after > 0) await this.pause(after);
    const id = this.#nextRequest();
    const command = `rm -rf /home/${this.#word}-${this.#asked}`;
    const { sessionId } = this.turn;
    const answer = this.#agent.waitFor(id);
    const permission = { id, sessionId, permission: 'bash', patterns: [command], metadata: { command } };
    this.turn.emit({ type: 'permission.asked', sessionId, permission });
    return answer;
  }

  askQuestion(): Promise<unknown> {
    const requestId = this.#nextRequest();
    const answer = this.#agent.waitFor(requestId);
    const questions = [{ prompt: `Which one for ${this.#word}?`, options: ['One', 'Two'] }];
    this.turn.emit({ type: 'question.asked', sessionId: this.turn.sessionId, requestId, questions });
    return answer;
  }

  dispatch(): Promise<void> {
    return this.#agent.dispatch(this.turn.sessionId);
  }

  #nextRequest = (): string => `${this.turn.sessionId}-${this.#word}-${(this.#asked += 1)}`;
}

export function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}
