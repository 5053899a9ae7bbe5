// From the start of an installed build to its first picture, against the same build in a source tree: node bench/installed.ts [starts]
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { writeInstallable } from '../scripts/installable.ts';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { InstalledMachine } from '../test/support/installed-machine.ts';
import { printFigures } from './figures.ts';

const starts = Number(process.argv[2] ?? 5);

/** When the page first showed something, in milliseconds since the epoch. */
const paintedAt = (page: Page): Promise<number> =>
  waitFor(() =>
    page.evaluate(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint && performance.timeOrigin + paint.startTime;
    }),
  );

const folder = mkdtempSync(join(tmpdir(), 'reroruv-bench-'));
try {
  using machine = new InstalledMachine(await writeInstallable({ version: '0.1.0', folder, compression: 1 }));
  using home = new TestHome();
  const installed: number[] = [];
  const built: number[] = [];
  // The first start of each makes the database, and the installed one unpacks itself.
  for (let start = 0; start <= starts; start += 1) {
    const began = Date.now();
    const app = machine.start();
    installed.push((await paintedAt(await machine.window())) - began);
    app.kill();
    await once(app, 'exit');

    const beganBuilt = Date.now();
    await using tree = await RunningApp.start(home, { paths: [home.makeFolder('ledger-api')] });
    built.push((await paintedAt(tree.page)) - beganBuilt);
    await tree.stop();
  }
  printFigures('first start of the installed build', installed.slice(0, 1));
  printFigures('first start of the source tree', built.slice(0, 1));
  printFigures('installed build, start to first picture', installed.slice(1));
  printFigures('source tree, start to first picture', built.slice(1));
} finally {
  rmSync(folder, { recursive: true, force: true });
}
