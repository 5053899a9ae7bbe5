// What it costs to keep the changes of a turn in a large project: node bench/checkpoints.ts [files]
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';

/**
 * The first argument sets the number of files in each of the two projects.
 */
const files = Number(process.argv[2] ?? 100_000);
const root = mkdtempSync(join(tmpdir(), 'bench-checkpoints-'));
// Set before the two imports below, which are dynamic for that reason: static ones would be loaded
// before this line runs, and a module that reads the variable while loading would miss it.
process.env['RERORUV_CONFIG_ROOT'] = join(root, 'config');
const { Database } = await import('../src/main/database/database.ts');
const { CheckpointManager } = await import('../src/main/checkpoints/checkpoint-manager.ts');

const log = { dev: () => {}, info: () => {}, error: console.error };
const database = new Database(join(root, 'config/reroruv.db'), { logger: log });
await database.init();
const manager = new CheckpointManager(database, log);
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();

async function measure<T>(name: string, work: () => Promise<T>): Promise<T> {
  // The histogram is emptied so that its maximum belongs to this piece of work and not to an
  // earlier one.
  delay.reset();
  const began = performance.now();
  const result = await work();
  const took = performance.now() - began;
  // The delay is recorded when the monitor's timer fires. If the work held the thread until its
  // very end, the timer needs this moment to run and note it.
  await new Promise((resolve) => setTimeout(resolve, 5));
  console.log(
    `${name.padEnd(48)} ${took.toFixed(0).padStart(6)} ms   main thread held ${(delay.max / 1e6).toFixed(0).padStart(4)} ms`,
  );
  return result;
}

try {
  for (const inRepository of [true, false]) {
    const project = join(root, inRepository ? 'repository' : 'folder');
    for (let index = 0; index < files; index += 1) {
      // 50 divides 1,000, so there are 1,000 different folders: file 1234 goes to
      // area-34/part-234. With 100,000 files a folder holds 100.
      const folder = join(project, `area-${index % 50}`, `part-${index % 1000}`);
      // The first 1,000 files meet all the folders, so later ones find theirs already made.
      if (index < 1000) mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, `file-${index}.ts`), `export const value${index} = ${index};\n`);
    }
    if (inRepository) {
      execFileSync('git', ['init', '-q'], { cwd: project });
      execFileSync('git', ['add', '-A'], { cwd: project });
      // Name and address are given here, so the commit does not depend on the git settings of the
      // machine. After it the files are tracked and unchanged when the first turn begins.
      execFileSync(
        'git',
        ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.invalid', 'commit', '-q', '-m', 'All'],
        { cwd: project },
      );
    }
    console.log(`\n${files} files in a ${inRepository ? 'repository' : 'plain folder'}`);
    const id = inRepository ? 'r' : 'f';
    const place = { projectId: id, threadId: 't', projectPath: project };
    // Between begin and end a turn rewrites one file and adds another, such as first-turn.ts, so
    // its cost comes from the size of the project and not from the amount of change. It returns
    // what completeTurn answers, whose id the undo needs.
    const turn = async (name: string) => {
      const running = await measure(`${name}: begin`, () =>
        manager.beginTurn({ ...place, label: 'Bench', includeGitMetadata: true }),
      );
      writeFileSync(join(project, 'area-0/part-0/file-0.ts'), `${name}\n`);
      writeFileSync(join(project, `${name.replaceAll(' ', '-')}.ts`), 'new\n');
      return measure(`${name}: end`, () =>
        manager.completeTurn({ ...place, turnId: running.id, status: 'completed', options: {} }),
      );
    };
    await turn('first turn');
    await turn('next turn');
    const last = await turn('third turn');
    const before = await measure('first scan around a command', () => manager.fingerprint(id, project));
    // One changed file between the two scans gives the comparison a difference to find among all
    // the others.
    writeFileSync(join(project, 'area-0/part-0/file-0.ts'), 'changed\n');
    const after = await measure('next scan around a command', () => manager.fingerprint(id, project));
    const changed = await measure('comparison of the scans', async () => manager.diffFingerprints(id, before, after));
    console.log(`changed: ${changed.join(', ')}`);
    // The file gets back the text that the third turn left in it, so the undo starts from the
    // state at the end of that turn.
    writeFileSync(join(project, 'area-0/part-0/file-0.ts'), 'third turn\n');
    await measure('undo', () => manager.undoTurn(id, 't', last.id, 'before'));
    await measure('list of the changes', () => manager.listSummaries(id, 't'));
    // With the rows gone no turn refers to the stored contents, so the clean-up has them all to go
    // through.
    database.run('DELETE FROM turn_checkpoints');
    console.log(`deleted contents: ${await measure('clean-up of the contents', () => manager.pruneUnusedBlobs(id))}`);
  }
} finally {
  // The manager uses the database, and the database lies in the folder, so they end in this order.
  // It also runs when a step has failed, so that the many files do not stay behind.
  await manager.dispose();
  await database.close();
  rmSync(root, { recursive: true, force: true });
}
