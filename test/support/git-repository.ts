import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { devNull, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

const WITHOUT_USER_CONFIGURATION = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' };

/** Keeps the configuration of whoever runs the tests from the git commands of the code under test. */
export function isolateGit(): void {
  Object.assign(process.env, WITHOUT_USER_CONFIGURATION);
}

/** Null deletes a file. */
type Files = Readonly<Record<string, string | Uint8Array | null>>;

/** A real repository, worked on with git itself. */
export class TestRepository {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Without a commit, on the branch main. */
  static create(path: string): TestRepository {
    mkdirSync(path, { recursive: true });
    const repository = new TestRepository(path);
    repository.git('init', '-qb', 'main');
    return repository.#identified();
  }

  git(...args: string[]): string {
    const env = { ...process.env, ...WITHOUT_USER_CONFIGURATION, GIT_EDITOR: ':' };
    return execFileSync('git', ['-c', 'core.quotePath=false', ...args], {
      cwd: this.path,
      env,
      encoding: 'utf8',
      stdio: 'pipe',
    }).trimEnd();
  }

  write(files: Files): void {
    for (const [name, content] of Object.entries(files)) {
      const file = join(this.path, name);
      mkdirSync(dirname(file), { recursive: true });
      if (content === null) rmSync(file);
      else writeFileSync(file, content);
    }
  }

  read(name: string): string {
    return readFileSync(join(this.path, name), 'utf8');
  }

  /** Commits everything, and answers the hash. */
  commit(message: string, files: Files = {}): string {
    this.write(files);
    this.git('add', '-A');
    this.git('commit', '-qm', message);
    return this.git('rev-parse', 'HEAD');
  }

  status(): string[] {
    return this.git('status', '--porcelain', '-uall').split('\n').filter(Boolean);
  }

  subjects(ref = 'HEAD'): string[] {
    return this.git('log', '--topo-order', '--format=%s', ref).split('\n');
  }

  hook(name: string, script: string): void {
    this.write({ [`.git/hooks/${name}`]: `#!/bin/sh\n${script}\n` });
    chmodSync(join(this.path, '.git/hooks', name), 0o755);
  }

  /** Makes a bare repository its origin, and pushes main there. */
  publish(path: string): TestRepository {
    this.git('init', '-q', '--bare', '-b', 'main', path);
    this.git('remote', 'add', 'origin', path);
    this.git('push', '-qu', 'origin', 'main');
    return new TestRepository(path);
  }

  clone(path: string): TestRepository {
    this.git('clone', '-q', this.path, path);
    return new TestRepository(path).#identified();
  }

  worktree(path: string, branch: string): TestRepository {
    this.git('worktree', 'add', '-qb', branch, path);
    return new TestRepository(path);
  }

  #identified(): this {
    this.git('config', 'user.name', 'Ada Lindqvist');
    this.git('config', 'user.email', 'ada@example.invalid');
    return this;
  }
}

/** A folder for repositories that goes with its block; `repo` is the first. */
export function repositories(): { repo: TestRepository; at: (name: string) => string } & Disposable {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'git-test-')));
  return {
    repo: TestRepository.create(join(folder, 'repo')),
    at: (name) => join(folder, name),
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }),
  };
}
