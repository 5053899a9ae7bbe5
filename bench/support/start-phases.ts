import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '../../test/running-app.ts';

const REPORT = 'startup phases ';

type Phases = Record<string, number>;

/** What the app noted of each of its starts, the newest last. */
export function readPhases(home: TestHome): Phases[] {
  // The last line may not be written to its end yet.
  const lines = globSync(join(home.configRoot, 'logs/*/main.jsonl')).flatMap((file) =>
    readFileSync(file, 'utf8').split('\n').slice(0, -1),
  );
  return lines
    .map((line) => (JSON.parse(line) as { message: string }).message)
    .filter((message) => message.startsWith(REPORT))
    .map((message) => {
      const { phases } = JSON.parse(message.slice(REPORT.length)) as { phases: { phase: string; atMs: number }[] };
      return Object.fromEntries(phases.map(({ phase, atMs }) => [phase, atMs]));
    });
}
