import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '../../src/lib/error-text.ts';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { ParkedSession, TurnSendOptions } from '../../src/lib/types/driver.ts';
import type { PermissionAnswer } from '../../src/lib/types/permission.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { ScriptedDriver, type ScriptedTurn } from '../../src/main/chat/chat-engine/scripted-driver.ts';
import { chance, oneByWeight } from '../support/plays.ts';
import { readText, wordsIn } from './journal.ts';
import type { World } from './world.ts';

const habit = (weight: number, play: (work: Work) => unknown = () => {}) => ({ weight, play });

/** What an agent does with a message before it answers. Each is as good or as bad as a real program can be. */
const HABITS = {
  answers: habit(2),
  'asks a question after its end': habit(1),
  'sets another thread to work': habit(1, (work) => work.agent.tools.dispatch(work.turn.sessionId)),
  writes: habit(5, (work) => work.write()),
  'writes two files': habit(2, async (work) => {
    work.write();
    await work.pause(800);
    work.write('second');
  }),
  'runs a long command': habit(3, async (work) => {
    const end = work.turn.tool('bash', { command: 'make' });
    await work.pause(6_000);
    end('made');
  }),
  'asks, then writes': habit(3, async (work) => {
    if (await work.askLeave()) work.write();
  }),
  'asks two things at once': habit(3, (work) => Promise.all([work.askLeave(), work.askLeave(40)])),
  'asks for a secret': habit(1, (work) => work.askSecret()),
  'asks a question': habit(1, (work) => work.askQuestion()),
  fails: habit(1, (work) => work.turn.fail('Invalid tool schema')),
  'has a sub-agent write': habit(2, async (work) => {
    const end = work.startHelper();
    await work.pause(2_000);
    work.write('helper');
    end();
  }),
  'reaches a usage limit': habit(1, (work) => {
    work.write();
    if (isReminder(work.turn.prompt)) return;
    work.turn.complete(work.turn.say('Half of it.'), 'Usage limit reached, resets in 1 hour');
    work.turn.idle();
  }),
  'goes silent': habit(1, (work) => work.pause(24 * 3_600_000)),
  'ends without a last word': habit(1, (work) => work.write()),
  'ends late': habit(1),
  'ends twice': habit(1, (work) => work.write()),
  'asks after its end': habit(1),
};

/** What an agent does when the person says so. */
const ERRANDS = {
  pawn: (work: Work) => work.agent.tools.spawnPawn(work.turn.sessionId),
  pawns: async (work: Work) => {
    await work.agent.tools.spawnPawn(work.turn.sessionId);
    await work.agent.tools.spawnPawn(work.turn.sessionId);
  },
  server: (work: Work) => work.agent.tools.startServer(work.turn.sessionId),
};
export type Errand = keyof typeof ERRANDS;
/** What the app names of what agents have written and said. */
const FILES = /\bword-\d+-\w+\.txt/g;
const ANSWERS = /\b(Answer to|Which one for) word-\d+/g;
/** It also tells whoever reviews a task, or takes it over, what the person has said to its worker, or was said for them. */
const TO_WORKERS = /^(?:The user has told workers|Workers asked for) this[^]*^- On “.*(\n.+|\n\n(?:Do|And) .+)*/gm;
/** A worker is reminded whose task it has, by the title of that thread. */
const LEADS = /^Task from .*/gm;
/** Of a worker that has reported nothing. */
const LAST_WORDS = /Its last words, which nobody has answered: .*/g;
const HOW = new RegExp(` as (0\\.\\d+|${Object.keys(ERRANDS).join('|')})\\b`, 'g');

const LIMIT = 'Usage limit reached, resets in 1 hour';
/** How a provider may fail: at once, which costs nothing, or once its model has worked. A limit that says when it ends is worth its wait. */
export const OUTAGES: readonly { isFree?: true; isLimit?: true; fail(turn: ScriptedTurn): unknown }[] = [
  { isFree: true, fail: (turn) => turn.fail('529 Overloaded') },
  { isFree: true, fail: (turn) => turn.fail(LIMIT) },
  { isFree: true, fail: (turn) => turn.fail("Invalid schema for function 'db__connection_test'") },
  { fail: (turn) => turn.fail('stream disconnected before completion: error sending request') },
  { fail: (turn) => turn.fail('The model is at capacity') },
  { fail: (turn) => turn.fail('The model is at capacity: overloaded') },
  { fail: (turn) => turn.fail('Too many requests') },
  { isLimit: true, fail: (turn) => turn.complete(turn.say('Half of it.'), LIMIT) },
  { fail: (turn) => turn.complete(turn.message()) },
  { isFree: true, fail: (turn) => turn.fail('Unable to connect to API (ECONNREFUSED)') },
];

/** The agent of the played days: it remembers its conversations as a program on the disk does, and what it was told. */
export class PlayedAgent extends ScriptedDriver {
  /** What the app's own tools do for it. */
  readonly tools: Pick<
    World,
    'askSecret' | 'dispatch' | 'lead' | 'services' | 'spawnPawn' | 'startServer' | 'noteTurn'
  >;
  readonly #waiting = new Map<string, (answer: unknown) => void>();
  readonly #remembered = new Map<string, string>();

  constructor(tools: PlayedAgent['tools'], id: string) {
    super({ id });
    this.tools = tools;
    this.recall();
  }

  /** What agents of another app were told. */
  recall(): void {
    for (const [session, transcript] of Object.entries(computer.journal.transcripts)) {
      if (!session.startsWith(this.id)) continue;
      if (this.busySessions.has(session) || this.#remembered.get(session) === transcript) continue;
      this.#remembered.set(session, transcript);
      this.transcripts.set(session, JSON.parse(transcript));
    }
  }

  /** On the same disk as the app's. */
  remember(session: string): void {
    if (computer.disk.isFull) return;
    const transcript = JSON.stringify(this.transcripts.get(session));
    this.#remembered.set(session, transcript);
    computer.journal.transcripts[session] = transcript;
  }

  override async createSession(): Promise<string> {
    this.recall();
    const sessionId = `${this.id}-session-${(computer.journal.sessions += 1)}`;
    this.transcripts.set(sessionId, []);
    this.remember(sessionId);
    return sessionId;
  }

  async tagSessionThread(_projectPath: string, sessionId: string, threadId: string): Promise<void> {
    computer.journal.threadOf[sessionId] = threadId;
  }

  /** It goes on with what it knows of a thread that comes back to it. */
  override async findThreadSession(_projectPath: string, threadId: string): Promise<ParkedSession | null> {
    this.recall();
    const sessionId = [...this.transcripts.keys()].findLast((id) => computer.journal.threadOf[id] === threadId);
    const last = this.transcripts.get(sessionId ?? '')?.at(-1);
    return sessionId && last ? { sessionId, lastMessageId: last.id, native: true } : null;
  }

  async deleteSession(_projectPath: string, sessionId: string): Promise<void> {
    this.transcripts.delete(sessionId);
    delete computer.journal.transcripts[sessionId];
    this.#stopWaiting(sessionId);
  }

  override loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    this.recall();
    return super.loadMessages(projectPath, sessionId);
  }

  override async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    this.recall();
    this.#hear(options);
    this.play((turn) => new Work(this, turn, projectPath).play());
    await super.sendPrompt(projectPath, options);
  }

  override async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    await super.steerPrompt(projectPath, options);
    this.#hear(options);
    this.remember(options.sessionId);
  }

  /** A turn that is stopped waits for nothing any more. */
  override async abort(projectPath: string, sessionId: string): Promise<void> {
    computer.journal.noteStop('done', ({ stop }) => stop === 'asked');
    this.#stopWaiting(sessionId);
    await super.abort(projectPath, sessionId);
  }

  #stopWaiting(sessionId: string): void {
    for (const id of this.#waiting.keys()) if (sessionOf(id) === sessionId) this.#waiting.delete(id);
  }

  override async replyPermission(path: string, requestId: string, reply: PermissionAnswer): Promise<void> {
    if (reply !== 'reject') computer.journal.granted.push(requestId);
    await super.replyPermission(path, requestId, reply);
    this.#waiting.get(requestId)?.(reply !== 'reject');
  }

  override async replyToQuestion(path: string, session: string, id: string, answers: string[][]): Promise<void> {
    if (answers.flat().includes('One')) computer.journal.granted.push(id);
    await super.replyToQuestion(path, session, id, answers);
    this.#waiting.get(id)?.(true);
  }

  override async rejectQuestion(path: string, session: string, id: string): Promise<void> {
    await super.rejectQuestion(path, session, id);
    this.#waiting.get(id)?.(false);
  }

  /** Settles with the person's answer, which a call of a tool may bring. */
  waitFor(requestId: string, call?: Promise<unknown>): Promise<unknown> {
    const answered = (answer: unknown) => this.#waiting.get(requestId)?.(answer);
    // That it failed is an answer, too.
    void call?.then(answered, answered);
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

  #hear(prompt: TurnSendOptions): void {
    const { text, sessionId, historyRecap = '' } = prompt;
    this.tools.noteTurn(sessionId);
    console.log(`${sessionId} reads ${JSON.stringify(text)}`);
    // The app quotes what the agent has said, above a reply to it and when it was cut off, and names files of its that were undone.
    const said = askedIn(text).replaceAll(ANSWERS, '');
    // It says again what an agent may have missed as the app ended, or was kept from by its provider.
    const again = wordsIn(
      /^(The app ended right after|You were asked this before).*(User message:|\n\nGo on with)/s.exec(said)?.[0] ?? '',
    );
    const { journal } = computer;
    const { heard, pawns, promised, sent } = journal;
    const told = `${journal.recaps[sessionId] ?? ''}${historyRecap}`;
    journal.recaps[sessionId] = told;
    const known = new Set(wordsIn(`${JSON.stringify(this.transcripts.get(sessionId))}${told}${text}`));
    const threadId = journal.threadOf[sessionId] ?? '';
    for (const each of sent)
      if (each.threadId === threadId && !each.gone && journal.isRead(each) && !known.has(each.word))
        journal.unknown.push({ sessionId, sent: each });
    for (const each of promised) each.isKept ||= text.includes(`"${each.task}"`);
    for (const each of pawns) each.isKept ||= isReport(text) && new RegExp(`: ${each.part}\\b`).test(text);
    // One that was sent again is heard anew.
    const isHeard = (word: string) =>
      heard.slice(sent.find((each) => each.word === word)?.from).some((each) => each.word === word);
    // So it does with the task of a worker that had done nothing yet.
    const isMissed = (word: string) =>
      again.includes(word) ||
      (said.startsWith('# Assignment task') && heard.every((each) => each.word !== word || !processExists(each.by)));
    for (const word of wordsIn(said))
      if (!(isReminder(prompt) || isMissed(word)) || !isHeard(word))
        heard.push({ word, message: text, by: computer.pid });
  }
}

const askedIn = (text: string): string =>
  [TO_WORKERS, LEADS, LAST_WORDS, FILES].reduce((rest, quoted) => rest.replaceAll(quoted, ''), text);

/** The app may remind an agent of what it was at, below the answer that was cut off. */
const isReminder = ({ text }: TurnSendOptions): boolean => /(^|user message\W+)Continue/i.test(text);

/** Of a pawn, as it comes or as the app tells of it again. */
const isReport = (text: string): boolean => /\bPawn (agent|finished|failed|stopped)\b/.test(text);

const sessionOf = (requestId: string): string => /^\w+-session-\d+/.exec(requestId)?.[0] ?? '';

/** One turn of the agent's. */
class Work {
  readonly turn: ScriptedTurn;
  readonly agent: PlayedAgent;
  readonly #folder: string;
  readonly #word: string;
  readonly #habit: keyof typeof HABITS | Errand;
  #asked = 0;

  constructor(agent: PlayedAgent, turn: ScriptedTurn, folder: string) {
    this.turn = turn;
    this.agent = agent;
    this.#folder = folder;
    // Neither the report of a pawn nor the name of a file that was undone asks for anything.
    const told = askedIn(turn.prompt.text);
    const text = isReport(told) ? told.replaceAll(ANSWERS, '') : told;
    // What was said before the end of the app may be quoted above what it goes on with.
    this.#word = text.match(/\bword-\d+\b/g)?.at(-1) ?? 'none';
    const [, how = '0'] = [...text.matchAll(HOW)].at(-1) ?? [];
    this.#habit = how in ERRANDS ? (how as Errand) : oneByWeight(HABITS, Number(how));
  }

  async play(): Promise<void> {
    const { turn } = this;
    turn.accept();
    this.agent.remember(turn.sessionId);
    await this.pause(300 + chance(`${this.#word} thinks`) * 3_000);
    const { journal } = computer;
    const outage = Date.now() < journal.outage.until ? OUTAGES[journal.outage.way] : undefined;
    // A report of a worker or a pawn is news, as a person's words are, and those of a lead that sends its worker back to the task.
    const { prompt, sessionId } = turn;
    if (/^Continue the task “| reported the task “/.test(prompt.text) || (isReport(prompt.text) && !isReminder(prompt)))
      journal.noteWorth(sessionId);
    const isLimit = outage ? outage.isLimit : this.#habit === 'reaches a usage limit' && !isReminder(turn.prompt);
    if (!outage?.isFree && !isLimit) journal.notePaid(turn.sessionId);
    if (outage) {
      if (!outage.isFree) {
        const end = turn.tool('read', { path: 'a.ts' });
        await this.pause(60_000);
        end('text');
      }
      outage.fail(turn);
      this.agent.remember(turn.sessionId);
      return turn.idle();
    }
    await this.agent.tools.lead(turn.sessionId);
    await (this.#habit in ERRANDS
      ? ERRANDS[this.#habit as Errand](this)
      : HABITS[this.#habit as keyof typeof HABITS].play(this));
    this.agent.remember(turn.sessionId);
    // It ends with an app that closes, before its last words.
    const isEnding = this.agent.tools.services.chatEngine.state.isClosing;
    if (turn.stopped || isEnding || !this.agent.busySessions.has(turn.sessionId)) return;
    if (this.#habit !== 'ends without a last word') turn.complete(turn.say(`Answer to ${this.#word}.`));
    this.agent.remember(turn.sessionId);
    if (this.#habit !== 'fails') journal.noteWorth(turn.sessionId);
    if (this.#habit === 'ends late') await this.pause(20_000);
    turn.idle();
    if (this.#habit === 'ends twice') turn.idle();
    if (this.#habit === 'asks after its end') void this.askLeave();
    if (this.#habit === 'asks a question after its end') void this.askQuestion();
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
    const { journal } = computer;
    const { written } = journal;
    // Whatever an undo that was cut off has left of it.
    journal.changing = journal.changing.filter((each) => each.path !== file);
    // A turn that was interrupted, also half through a write, goes on as the same one or as one of its own.
    const goesOn = isReminder(this.turn.prompt) && before !== undefined;
    const begun = goesOn ? written.filter((each) => each.path === path && each.text.startsWith(before)) : [];
    // Noted first: the app may end half through the write.
    const notes = [...begun, { word: this.#word, path, folder: this.#folder, before }].map((each) => ({
      ...each,
      text,
    }));
    written.push(...notes);
    let failure = '';
    // What was written before a failure must not seem older than the call.
    if (computer.disk.isFull) computer.awaitDisk();
    try {
      writeFileSync(file, text);
    } catch (error) {
      computer.mustLive();
      failure = errorText(error);
      for (const note of notes) note.text = readText(file) ?? '';
    }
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
    const answer = this.agent.waitFor(id);
    const permission = { id, sessionId, permission: 'bash', patterns: [command], metadata: { command } };
    this.turn.emit({ type: 'permission.asked', sessionId, permission });
    return answer;
  }

  askQuestion(): Promise<unknown> {
    const requestId = this.#nextRequest();
    const answer = this.agent.waitFor(requestId);
    const questions = [{ prompt: `Which one for ${this.#word}?`, options: ['One', 'Two'] }];
    this.turn.emit({ type: 'question.asked', sessionId: this.turn.sessionId, requestId, questions });
    return answer;
  }

  askSecret(): Promise<unknown> {
    const id = this.#nextRequest();
    return this.agent.waitFor(id, this.agent.tools.askSecret(this.turn.sessionId, id));
  }

  #nextRequest = (): string => `${this.turn.sessionId}-${this.#word}-${(this.#asked += 1)}`;
}
