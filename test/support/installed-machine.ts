/*
 * Copies the app's file into a temporary home and runs it there with a `PATH` of links to chosen
 * programs. The constructor lays out everything the app will find, `start` launches it on the
 * project, and `window` gives the page to drive.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { copyFileSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openWindow, TestHome } from '../running-app.ts';
import { programPath } from './programs.ts';
import { recordingFlags } from './ran-code.ts';

/** A machine on which the app was installed by putting its file somewhere. It has a browser, git and an agent, but no Node.js. */
export class InstalledMachine extends TestHome {
  override readonly profile = join(this.configRoot, 'electron');
  readonly file = join(this.makeFolder('Apps'), 'Reroruv.AppImage');
  readonly project = this.makeFolder('ledger-api');
  readonly #programs = this.makeFolder('programs');
  readonly #browser = join(this.folder, 'browser');

  readonly #environment: Record<string, string>;

  constructor(program: string, environment: Record<string, string> = {}) {
    super();
    this.#environment = environment;
    copyFileSync(program, this.file);
    // This folder is the app's whole `PATH`, so what isn't linked doesn't exist for it: Node.js
    // with its package tools, and the two dialog programs.
    for (const name of readdirSync('/usr/bin'))
      if (!/^(?:node|nodejs|npm|npx|corepack|zenity|kdialog)$/.test(name))
        symlinkSync(`/usr/bin/${name}`, join(this.#programs, name));
    symlinkSync(programPath('claude'), join(this.#programs, 'claude'));
    // An installed build takes no switches for its browser from the environment.
    writeFileSync(this.#browser, '#!/bin/sh\nexec /usr/bin/chromium "$@" --remote-debugging-port=0\n', { mode: 0o755 });
  }

  /** The versions that lie unpacked. */
  get unpacked(): string[] {
    // The part before the first hyphen: `1.2.0-abc` gives `1.2.0`. Throws while nothing has been
    // unpacked, as the folder is missing then.
    return readdirSync(join(this.folder, '.local/share/reroruv/unpacked')).map((name) => name.split('-')[0] ?? '');
  }

  /**
   * The environment is given whole, so nothing of the test's own leaks in. Variables of this call
   * win over the constructor's, and those over the ones set here.
   */
  start(environment: Record<string, string> = {}, file = this.file): ChildProcess {
    return spawn(file, [this.project], {
      cwd: this.folder,
      env: {
        HOME: this.folder,
        TMPDIR: this.makeFolder('tmp'),
        PATH: this.#programs,
        RERORUV_BROWSER: this.#browser,
        RERORUV_DEV_LOG: '1',
        NODE_OPTIONS: recordingFlags.join(' '),
        TDL_FORCE_ADMISSION: 'proceed',
        ...this.#environment,
        ...environment,
      },
      stdio: ['ignore', 'inherit', 'inherit'],
    });
  }

  async window(): Promise<Page> {
    return (await openWindow(this)).page;
  }
}
