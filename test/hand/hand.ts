import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { RunningApp } from '../running-app.ts';
import { another, chance, one } from '../support/plays.ts';
import { look, type Sight, type Thing } from './sight.ts';

/** What a person has made, and what it is called. */
const MADE = {
  // The window's browser has one of its own, which comes with the first conversation about a tab.
  thread: "SELECT id, title FROM threads WHERE id <> 'browser-global-thread'",
  // Orvo's own first words go, and come again later, where its agent can't start.
  message: "SELECT id, thread_id FROM agent_messages WHERE id <> 'orvo-first-run'",
  project: 'SELECT id, name FROM projects',
  'note of a thread': 'SELECT thread_id, body FROM thread_notes',
  'sticky note': 'SELECT id, title FROM sticky_notes',
  assistant: 'SELECT id, name FROM assistants',
  'version of an Assignment': "SELECT assignment_id || '.' || version, project_id FROM assignment_versions",
};
/** These open other programs, ask the network or end the app. */
const LEAVES =
  /\bquit|sign (in|out)|install|update|download|clone|editor|open with|file manager|reveal|connect|pair|restart|look again|https?:|shut ?down|report a|github|new instance/i;

/** A hand on the window of an app, and what it has seen there. */
export class Hand {
  readonly app: RunningApp;
  readonly page: Page;
  /** What went wrong out of sight: thrown, logged by the page, or found by the hand as it pressed. */
  readonly faults: { broken: string; what: string }[] = [];
  /** In words, for whoever reads of a fault. */
  readonly did: string[] = [];
  /** When each spinner was first seen. */
  readonly spinning = new Map<string, number>();
  sight!: Sight;
  /** What was made by the last look at it. */
  kept: ReadonlyMap<string, string>;
  readonly #database: string;

  constructor(app: RunningApp, configRoot: string) {
    this.app = app;
    this.page = app.page;
    this.#database = join(configRoot, 'reroruv.db');
    this.kept = this.made();
    const note = (what: string) => this.faults.push({ broken: 'nothing throws', what });
    this.page.on('pageerror', ({ stack, message }) => note(stack ?? message));
    this.page.on('console', (message) => {
      if (message.type() === 'error') note(message.text());
    });
    this.page.on('crash', () => note('the page crashed'));
  }

  /** A page that is being loaded comes back within seconds. */
  async look(): Promise<Sight> {
    for (let tries = 0; ; tries += 1) {
      try {
        return (this.sight = await look(this.page));
      } catch (error) {
        if (tries > 50) throw error;
        await pause(100);
      }
    }
  }

  /** The same number chooses the same thing, wherever that stands among others. */
  choose(pick: number, isMeant: (thing: Thing) => boolean): Thing | undefined {
    const meant = this.sight.things.filter((thing) => isMeant(thing) && !LEAVES.test(thing.name));
    const chances = new Map(meant.map(({ name }) => [chance(`${pick} ${name}`), name]));
    const name = chances.get(Math.max(...chances.keys()));
    return one(
      meant.filter((thing) => thing.name === name),
      another(another(pick)),
    );
  }

  /** A system counts presses that follow each other within half a second. */
  async press({ x, y }: Thing, button: 'left' | 'right' = 'left', clickCount = 1): Promise<void> {
    const { mouse } = this.page;
    await mouse.move(x, y);
    await mouse.down({ button, clickCount });
    await mouse.up({ button, clickCount });
  }

  /** In how many messages and drafts the words are. */
  timesKept(words: string): number {
    using database = new DatabaseSync(this.#database, { readOnly: true });
    const query = `SELECT (SELECT count(*) FROM agent_messages WHERE role = 'user' AND instr(parts, ?1))
      + (SELECT count(*) FROM threads WHERE instr(draft_json, ?1)) AS times`;
    return Number(database.prepare(query).get(words)?.['times']);
  }

  /** All that people have made, by kind and id. */
  made(): Map<string, string> {
    using database = new DatabaseSync(this.#database, { readOnly: true });
    return new Map(
      Object.entries(MADE).flatMap(([kind, query]) =>
        database
          .prepare(query)
          .all()
          .map((row) => {
            const [id, name] = Object.values(row);
            return [`${kind} ${String(id)}`, String(name)] as const;
          }),
      ),
    );
  }
}
