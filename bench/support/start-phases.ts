import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '../../test/running-app.ts';

const REPORT = 'startup phases ';

type Phases = Record<string, number>;

interface Line {
  timestamp: string;
  message: string;
}

function readLog(home: TestHome): Line[] {
  return globSync(join(home.configRoot, 'logs/*/main.jsonl')).flatMap((file) =>
    // The last line may not be written to its end yet.
    readFileSync(file, 'utf8')
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line) as Line),
  );
}

/** When the app last had the conversation on the screen that was open before. */
export function restoredAt(home: TestHome): number {
  return Date.parse(
    readLog(home).findLast(({ message }) => message.includes('Conversation ready for reveal'))?.timestamp ?? '',
  );
}

/** What the app noted of each of its starts, the newest last. */
export function readPhases(home: TestHome): Phases[] {
  return readLog(home)
    .map(({ message }) => message)
    .filter((message) => message.startsWith(REPORT))
    .map((message) => {
      const { phases } = JSON.parse(message.slice(REPORT.length)) as { phases: { phase: string; atMs: number }[] };
      return Object.fromEntries(phases.map(({ phase, atMs }) => [phase, atMs]));
    });
}
