import { existsSync, readFileSync, rmSync } from 'node:fs';

/**
 * Loaded before the app, in plain JavaScript like all that is: lets so many minutes pass in its process as stand in a file,
 * which is gone once they have. Timers of less than a minute keep to the real time, as do programs.
 */
const STEP_MS = 10_000;
const LONG_MS = 60_000;
const RealDate = Date;
const { setTimeout: wait, clearTimeout: stop } = globalThis;
const file = new URL(import.meta.url).searchParams.get('by') ?? '';
const waiting = new Set();
let ahead = 0;
const now = () => RealDate.now() + ahead;

globalThis.Date = class extends RealDate {
  constructor(...given) {
    super(...(given.length > 0 ? given : [now()]));
  }
  static now = now;
};
globalThis.setTimeout = Object.defineProperties((run, ms, ...given) => {
  const entry = { due: now() + ms, run: () => run(...given) };
  const timer = wait(() => {
    waiting.delete(entry);
    entry.run();
  }, ms);
  if (ms >= LONG_MS) waiting.add(Object.assign(entry, { timer }));
  return timer;
}, Object.getOwnPropertyDescriptors(wait));
globalThis.clearTimeout = (timer) => {
  for (const entry of waiting) if (entry.timer === timer) waiting.delete(entry);
  stop(timer);
};

function look() {
  const minutes = existsSync(file) ? Number(readFileSync(file, 'utf8')) : 0;
  pass(minutes * 60_000);
}

function pass(ms) {
  if (ms <= 0) {
    rmSync(file, { force: true });
    return wait(look, 50).unref();
  }
  ahead += STEP_MS;
  for (const entry of waiting) {
    if (entry.due > now()) continue;
    clearTimeout(entry.timer);
    entry.run();
  }
  return wait(() => pass(ms - STEP_MS), 10).unref();
}

if (process.argv[1]?.endsWith('entry.js')) look();
