import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';

/** What the people and the agents of a day know, whatever becomes of the app. */
export interface Facts {
  /** In the order in which they were sent. */
  sent: { word: string; threadId: string; steered: boolean; replaced?: boolean }[];
  /** The words of messages, as the agent read them. */
  heard: string[];
  written: { word: string; path: string; folder: string }[];
  /** Made by the person, who has not deleted them. */
  threads: string[];
  files: { path: string; text: string }[];
  transcripts: Record<string, AgentMessage[]>;
  /** What the window keeps. */
  pageStorage: Record<string, string>;
  openThread: unknown;
  /** Where the day's time stands. */
  now: number;
}

const NOTHING: Facts = {
  sent: [],
  heard: [],
  written: [],
  threads: [],
  files: [],
  transcripts: {},
  pageStorage: {},
  openThread: null,
  now: 0,
};

/** Written at once with every change: the app may be killed behind the next line. */
export class Journal {
  readonly #path: string;
  readonly #facts: Facts;

  constructor(path: string) {
    this.#path = path;
    this.#facts = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : structuredClone(NOTHING);
  }

  read(): Readonly<Facts> {
    return this.#facts;
  }

  change(change: (facts: Facts) => unknown): void {
    change(this.#facts);
    writeFileSync(this.#path, JSON.stringify(this.#facts));
  }
}

/** The same number between 0 and 1 for the same words. */
export function chance(words: string): number {
  return createHash('md5').update(words).digest().readUInt32LE() / 2 ** 32;
}
