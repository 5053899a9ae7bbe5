/*
 * Adds routing to the Pi driver, so that a session created in a project that already has a route
 * is bound to the same Vantle. The routes live in the shared VantlePiSessions: creating a session
 * may add one, and deleting it drops it.
 */
import { PiDriver, type PiDriverOptions } from '../../../drivers/pi/pi-driver.ts';
import type { PiElsewhere } from '../../../drivers/pi/pi-elsewhere.ts';
import type { VantlePiSessions } from './vantle-pi-sessions.ts';

interface Options extends PiDriverOptions {
  elsewhere: PiElsewhere;
  sessions: VantlePiSessions;
}

/** Pi as the app drives it while it works on the user's Vantles. */
export class VantlePiDriver extends PiDriver {
  readonly #sessions: VantlePiSessions;

  constructor({ sessions, ...options }: Options) {
    super(options);
    this.#sessions = sessions;
  }

  /** A small job of the thread runs beside it. */
  override async createSession(projectPath: string, title: string): Promise<string> {
    const sessionId = await super.createSession(projectPath, title);
    const beside = this.#sessions.routeFor(projectPath);
    // The new session copies the route but gets a root of its own: with data root /srv/data and
    // session s it is /srv/data/pi/s. Without a route the session stays unbound.
    if (beside) await this.#sessions.bind(sessionId, { ...beside, root: handOffRoot(beside.dataRoot, sessionId) });
    return sessionId;
  }

  override async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    // The route goes last, so it is still there while the base driver deletes, and stays if that
    // fails.
    await super.deleteSession(projectPath, sessionId);
    await this.#sessions.forget(sessionId);
  }
}

export function handOffRoot(dataRoot: string, sessionId: string): string {
  return `${dataRoot}/pi/${sessionId}`;
}
