import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus, isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { settingsOfTurn } from '../../src/lib/workspace/turn-model.ts';

/** One word of a message, which tells it from all others. */
interface SentWord {
  word: string;
  threadId: string;
  at: number;
  /** How many words the agents had heard before. */
  from: number;
  /** Said to a working agent, it may pass what waits for the turn's end. */
  steered: boolean;
  /** The person took it out of the conversation. */
  gone?: boolean;
  /** Whether the person asked the agent to stop before it had read this, and the agent has stopped. */
  stop?: 'asked' | 'done' | undefined;
  /** The lines that it replies to. */
  answers?: string;
  /** The app whose window it was sent from. */
  by: number;
  /** The window of another app had just sent it as well, of which this one had not heard. */
  isTwice: boolean;
  /** Words that waited in the composer, or had just left it, as an earlier message was sent from the conversation, or in that of another window, which a full disk kept to itself. */
  passes?: string[];
}

/** What the people and the agents of a day know, whatever becomes of the app. */
export class Journal {
  words = 0;
  sent: SentWord[] = [];
  /** With the whole message that held it, as the agent of this app read it. */
  heard: { word: string; message: string; by: number }[] = [];
  /** Pieces of work for which an agent spawned pawns, and whether it was told how each ended, or need not be. */
  pawns: { threadId: string; part: string; isKept?: boolean }[] = [];
  /** By thread, how often its agent was told something, and its helpers as well, the app that did so last, and after how many of them its work was done. */
  readonly turns: Record<string, number> = {};
  readonly allTurns: Record<string, number> = {};
  readonly heardBy: Record<string, number> = {};
  readonly ends: Record<string, { own: number; all: number; at: number }> = {};
  /** What agents left running, the app in which they did, and whether there was time and room to note it for the next one. */
  readonly servers: { pid: number; command: string; threadId: string; app: number; isNoted: boolean }[] = [];
  /** What ended with the app and no question had named, or the other way round. */
  unaskedEnd: string | undefined;
  /** The person has closed a window although a full disk had no room for an answer yet. */
  isAnswerLost = false;
  /** An end of work that was told too early, or again. */
  saidWrongly: string | undefined;
  /** Work that an agent gives to another thread, whether the app has said that it took it, and whether its own thread was told how it ended. */
  promised: { threadId: string; task: string; isGiven?: boolean; isKept?: boolean }[] = [];
  written: { word: string; path: string; folder: string; before: string | undefined; text: string }[] = [];
  /** Messages that are on their way to take the place of others, the app that sends each, and what had been sent before it. */
  replacing: { since: number; by: number; before: SentWord[] }[] = [];
  /** By an undo that has not ended, or was cut off. */
  changing: { path: string; before?: string | undefined; after?: string | undefined }[] = [];
  /** By session, the turns that were paid for since a person wrote to it or one ended well, and the most that there ever were. */
  readonly paid: Record<string, { now: number; most: number }> = {};
  /** How the agents' provider fails, whatever is asked of it, and for how long. */
  outage = { way: 0, until: 0 };
  /** Made by the person, who has not deleted them. */
  threads: string[] = [];
  /** Of these, the app has not said yet that it keeps them. */
  readonly unstored = new Set<string>();
  files: { path: string; text: string }[] = [];
  /** Words of messages that nobody has sent yet, the app in which they stand, and whether there was time and room to save them. */
  begun: { word: string; threadId: string; by: number; isSaved: boolean }[] = [];
  /** By the thread or the sticky note that they stand on. */
  notes: { id: string; body: string }[] = [];
  /** What was said by now, and the app that still records. */
  recordings: { id: string; said: string; by?: number }[] = [];
  /** The pages of designs, and the steps in which they were changed. */
  readonly designs = new Set<string>();
  readonly designSteps = new Set<string>();
  /** Tasks and runs of assistants, with whose they are. */
  readonly runs = new Map<string, string>();
  /** Threads that the person deleted, and the app said so. */
  deleted: string[] = [];
  /** By session, as are the threads that agents know them by. */
  transcripts: Record<string, string> = {};
  readonly threadOf: Record<string, string> = {};
  readonly recaps: Record<string, string> = {};
  sessions = 0;
  /** What was said before in its thread, and an agent did not know. */
  readonly unknown: { sessionId: string; sent: SentWord }[] = [];
  /** Cards to which the person has said yes, and requests of agents that heard a yes. */
  readonly agreed: string[] = [];
  readonly granted: string[] = [];
  openThread: unknown = null;
  /** What windows had on their way as they ended. */
  readonly left: { id: string; draft: { text: string } }[] = [];
  /** What the windows keep, by profile and key. */
  readonly pageStorage: Record<string, string> = {};
  /** By their ids, which are all that a page keeps of them once the app has them. */
  readonly #onWay = new Map<string, { text: string }>();

  nextWord(): string {
    return `word-${(this.words += 1)}`;
  }

  noteTurn(threadId: string, lead: string | undefined, app: number): void {
    this.turns[threadId] = (this.turns[threadId] ?? 0) + 1;
    for (const id of lead ? [threadId, lead] : [threadId]) this.allTurns[id] = (this.allTurns[id] ?? 0) + 1;
    this.heardBy[threadId] = app;
  }

  notePaid(session: string): void {
    const { now, most } = (this.paid[session] ??= { now: 0, most: 0 });
    this.paid[session] = { now: now + 1, most: Math.max(most, now + 1) };
  }

  /** The person has ended the turn, so it has not failed. */
  noteCut(session: string): void {
    const paid = this.paid[session];
    if (paid && paid.now > 0) paid.now -= 1;
  }

  noteWorth(session: string): void {
    const paid = this.paid[session];
    if (paid) paid.now = 0;
  }

  /** What came back to the composer is sent anew. */
  noteSent(
    words: readonly string[],
    thread: Thread,
    { passes = [], ...rest }: Pick<SentWord, 'by' | 'answers' | 'passes'>,
  ): void {
    const { id: threadId, status, sessionId = '', settings } = thread;
    this.noteWorth(sessionId);
    const more = { ...rest, passes: [...passes, ...this.#unsavedElsewhere(threadId, rest.by)] };
    const [at, from] = [Date.now(), this.heard.length];
    const isTwice = (word: string) =>
      this.sent.some((each) => each.word === word && each.by !== more.by && at - each.at < 1_000);
    // What is meant for the other agent waits for the turn's end, also of one that asks.
    const isForOther = isUnderWay(status) && settingsOfTurn(thread)?.harnessId !== settings?.harnessId;
    const steered = isThreadBusyStatus(status) || isForOther;
    this.begun = this.begun.filter(({ word }) => !words.includes(word));
    const sent = words.map((word) => ({ word, threadId, at, from, steered, isTwice: isTwice(word), ...more }));
    this.sent = [...this.sent.filter(({ word }) => !words.includes(word)), ...sent];
  }

  /** What stands in the thread's composer in other windows alone. */
  #unsavedElsewhere(threadId: string, app: number): string[] {
    return Object.entries(this.pageStorage).flatMap(([key, kept]) => {
      const isMeant = key.includes('/unsaved-draft/') && key.endsWith(threadId) && !key.startsWith(`session ${app}/`);
      const { text, before }: { text?: string; before?: { text: string } } = isMeant
        ? JSON.parse(JSON.parse(kept).json ?? '{}')
        : {};
      return wordsIn(`${text}\n${before?.text}`);
    });
  }

  noteGone(words: readonly string[]): void {
    this.sent = this.sent.map((each) => (words.includes(each.word) ? { ...each, gone: true } : each));
  }

  /** Each time that an agent has read it since. */
  readingsOf({ word, from }: SentWord): Journal['heard'] {
    return this.heard.slice(from).filter((each) => each.word === word);
  }

  isRead(sent: SentWord): boolean {
    return this.readingsOf(sent).length > 0;
  }

  /** Of an agent that ended with its app, nobody may know what it had read. */
  isKnown(sent: SentWord, hasEnded: (app: number) => boolean): boolean {
    return this.readingsOf(sent).some(({ by }) => !hasEnded(by));
  }

  /** The person takes back what was unread. */
  noteBack(words: readonly string[], hasEnded: (app: number) => boolean): void {
    const from = this.heard.length;
    this.sent = this.sent.map((each) =>
      words.includes(each.word) && !this.isKnown(each, hasEnded) ? { ...each, from } : each,
    );
  }

  /** What the agent reads from now on it reads in spite of the stop. */
  noteStop(stop: SentWord['stop'], isMeant: (sent: SentWord) => boolean): void {
    this.sent = this.sent.map((each) => (isMeant(each) && !this.isRead(each) ? { ...each, stop } : each));
  }

  /** The messages in what a page keeps of those on their way. */
  onWayIn(kept: string): Journal['left'] {
    const messages: { id: string; draft?: { text: string } }[] = JSON.parse(kept);
    return messages.map(({ id, draft = this.#onWay.get(id) ?? { text: '' } }) => ({ id, draft }));
  }

  keepForPage(name: string, text: string): void {
    this.pageStorage[name] = text;
    if (!name.includes('/sent-drafts/')) return;
    for (const { id, draft } of this.onWayIn(text)) this.#onWay.set(id, draft);
  }

  /** Asked as an app ends. The next window of its profile finds it, or another that is alone from then on. */
  noteLeft(profile: number): void {
    for (const [key, sent] of Object.entries(this.pageStorage))
      if (key.startsWith(`local ${profile}/sent-drafts/`)) this.left.push(...this.onWayIn(sent));
  }

  /** The person reads what could not be saved, and agrees to lose it. */
  noteClosing(app: number, unsaved: readonly string[]): void {
    this.begun = this.begun
      .filter(({ threadId }) => !unsaved.includes(threadId))
      .map((each) => ({ ...each, isSaved: each.isSaved || each.by === app }));
  }

  forgetThreads(gone: readonly string[]): void {
    const ids = new Set(gone);
    this.threads = this.threads.filter((id) => !ids.has(id));
    this.notes = this.notes.filter(({ id }) => !ids.has(id));
    this.sent = this.sent.filter(({ threadId }) => !ids.has(threadId));
    this.begun = this.begun.filter(({ threadId }) => !ids.has(threadId));
  }

  /** A message that no agent took before its app ended has left all as it was. */
  settleReplacing(hasEnded: (app: number) => boolean): void {
    const cutOff = this.replacing.filter(({ by }) => hasEnded(by));
    this.replacing = this.replacing.filter((each) => !cutOff.includes(each));
    for (const { before } of cutOff.toReversed()) {
      const added = this.sent.filter(({ word, at }) => !before.some((each) => each.word === word && each.at === at));
      if (added.some((each) => this.isRead(each))) return;
      // What the person sent again after a stop may go on: the app can have taken it before it ended.
      const earlier = before.map((each) =>
        added.some(({ word }) => word === each.word) ? { ...each, stop: undefined } : each,
      );
      this.sent = [...earlier, ...this.sent.filter(({ word }) => before.every((each) => each.word !== word))];
    }
  }
}

/** Of a message, which may quote what it replies to. */
export const ownWordsIn = (text: string): string[] => wordsIn(text.replaceAll(/^> .*/gm, ''));

export const wordsIn = (text: string): string[] => [...new Set(text.match(/\bword-\d+\b/g))];

export function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}

/** What was made for a scope follows its threads into the project. */
export function isAsMade({ path, text }: Journal['files'][number], project: string): boolean {
  const moved = globSync('.tdl/**/*.html', { cwd: project }).map((name) => join(project, name));
  return [path, ...moved].some((each) => readText(each) === text);
}
