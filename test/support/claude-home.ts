/*
 * Lays out a temporary home and project, and starts Claude Code drivers in them whose model
 * requests go to the given URL. Drivers of one home share its environment and its storage root, so
 * a later one finds what an earlier one stored. Disposal deletes the whole folder but stops no
 * driver, so those have to be stopped first.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { ClaudeCodeDriver } from '../../src/main/drivers/claude-code/claude-code-driver.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { driverServices } from './driver-services.ts';
import { DriverUnderTest } from './driver-under-test.ts';
import { claudeEnvironment } from './model-server.ts';

const programs = join(import.meta.dirname, '../../node_modules/.bin');

/** A user's home with a project in it, on a machine where Claude Code asks a model of our own. */
export class ClaudeHome {
  /**
   * Initialisers run in order and before the constructor's body, so `project` can build on this
   * folder.
   */
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-claude-'));
  readonly project = join(this.folder, 'project');
  readonly environment: Record<string, string>;

  constructor(modelUrl: string) {
    for (const name of ['project', 'home', 'tmp']) mkdirSync(join(this.folder, name));
    this.environment = {
      HOME: join(this.folder, 'home'),
      PATH: [programs, process.env['PATH']].join(delimiter),
      ...claudeEnvironment(modelUrl),
    };
  }

  startDriver(
    environment: Record<string, string> = {},
    services = driverServices(),
  ): DriverUnderTest<ClaudeCodeDriver> {
    const storage = new StorageEngine({ root: join(this.folder, 'config') });
    // The caller's variables are spread last and win over those of the home.
    const driver = new ClaudeCodeDriver({
      ...services,
      storage,
      environment: { ...this.environment, ...environment },
    });
    return new DriverUnderTest(driver, this.project, {
      harnessId: 'claude-code',
      modelId: 'claude-sonnet-4-5',
      permissionLevel: 'auto_review',
    });
  }

  [Symbol.dispose](): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}
