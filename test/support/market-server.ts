/*
 * Serves a skill market, a small part of GitHub's API and raw files from one local HTTP server,
 * all read from git repositories in a folder. `environment` leads a program to the three services
 * and turns its GitHub clones to the same folder, so pages, API and clones agree. A repository has
 * to be made with `repository` before a request can find it. Requests are recorded first, then
 * pass the two outage switches and reach `#answer`.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import { TestRepository } from './git-repository.ts';
import { searchPath } from './programs.ts';

export const skillText = (name: string, body: string): string =>
  `---\nname: ${name}\ndescription: Writes ${name} for a release\n---\n\n${body}\n`;

/** The skill market and GitHub, over real repositories that the real `skills` program clones too. */
export class MarketServer {
  readonly requests: string[] = [];
  isDown = false;
  /** GitHub's hourly limit is used up for the next twelve minutes. */
  isLimited = false;
  readonly #server: Server;
  readonly #folder: string;
  readonly #repositories = new Map<string, TestRepository>();

  private constructor(server: Server, folder: string) {
    this.#server = server;
    this.#folder = folder;
    server.on('request', ({ url = '' }, response) => {
      this.requests.push(url);
      try {
        if (this.isDown) throw new Error('down');
        if (this.isLimited && url.startsWith('/api/')) {
          // Only the API is limited; the market and raw files go on answering. The reset time is
          // in whole Unix seconds, 720 from now.
          const reset = Math.floor(Date.now() / 1000) + 12 * 60;
          response
            .writeHead(403, { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': reset })
            .end('{"message":"API rate limit exceeded"}');
          return;
        }
        const answer = this.#answer(new URL(url, 'http://market'));
        response.setHeader('content-type', url.endsWith('.svg') ? 'image/svg+xml' : 'text/plain');
        response.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
      } catch {
        // An unknown skill or repository throws in `#answer` and ends here as a 404.
        response.writeHead(this.isDown ? 503 : 404).end();
      }
    });
  }

  static async start(folder: string): Promise<MarketServer> {
    // The folder must exist before `npx` is written into it. That script drops its first argument
    // and runs the rest, so `npx -y skills add` runs `skills add`.
    mkdirSync(join(folder, 'bin'), { recursive: true });
    // The package runner would ask the registry for what is installed here already.
    writeFileSync(join(folder, 'bin/npx'), '#!/bin/sh\nshift\nexec "$@"\n', { mode: 0o755 });
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new MarketServer(server, folder);
  }

  get environment(): Record<string, string> {
    const url = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    return {
      RERORUV_SKILL_MARKET_URL: `${url}/market`,
      RERORUV_GITHUB_API_URL: `${url}/api`,
      RERORUV_GITHUB_RAW_URL: `${url}/raw`,
      PATH: [join(this.#folder, 'bin'), searchPath(join(this.#folder, 'programs'), ['codex'])].join(delimiter),
      GIT_CONFIG_COUNT: '1',
      GIT_CONFIG_KEY_0: `url.file://${this.#folder}/.insteadOf`,
      GIT_CONFIG_VALUE_0: 'https://github.com/',
    };
  }

  /**
   * Made at the first call and the same one afterwards. The name has the form `owner/name`, as
   * `#git` looks it up.
   */
  repository(name: string): TestRepository {
    return this.#repositories.getOrInsertComputed(name, () => TestRepository.create(join(this.#folder, `${name}.git`)));
  }

  [Symbol.dispose](): void {
    // Connections kept alive would otherwise hold the server open after `close`.
    this.#server.closeAllConnections();
    this.#server.close();
  }

  #answer({ pathname, searchParams }: URL): unknown {
    // Decoding comes after the split, so an escaped slash stays inside its segment.
    const [service, ...path] = pathname.split('/').filter(Boolean).map(decodeURIComponent);
    // `/raw/acme/tools/main/skills/notes/SKILL.md` becomes `git show main:skills/notes/SKILL.md`
    // in `acme/tools`.
    if (service === 'raw') return this.#git(path, 'show', `${path[2]}:${path.slice(3).join('/')}`);
    if (service === 'api') return this.#github(path.slice(1));
    if (path[0] === 'api')
      return { skills: this.#skills().filter(({ id }) => id.includes(searchParams.get('q') ?? '')) };
    if (path.length < 2) return pageWith({ initialSkills: this.#skills(), totalSkills: 1 });
    if (!this.#skills().some(({ id }) => id === path.join('/'))) throw new Error('No such skill');
    const facts = {
      '@type': 'SoftwareApplication',
      description: `Writes ${path[2]} for a release`,
      interactionStatistic: { userInteractionCount: 48_210 },
    };
    // Order carries the meaning: a label comes before its value, and an audit before its verdict.
    const labels = ['First Seen', 'Jan 4, 2026', 'Security Audits', 'Socket', 'Pass', 'Snyk', 'Warn'];
    return `<script type="application/ld+json">{"@type":"WebSite"}</script>
      <script type="application/ld+json">${JSON.stringify(facts)}</script>
      ${pageWith(labels.map((children) => ({ children })))}`;
  }

  #github(path: string[]): unknown {
    // `/api/repos/acme/tools/git/trees/main` arrives without `repos`, so `main` is at index 4.
    // With nothing there, the question is about the repository itself.
    const tree = path.slice(4).join('/');
    if (!tree) return { default_branch: this.#git(path, 'branch', '--show-current'), stargazers_count: 312 };
    // `-t` lists the folders too. Lines are split at whitespace, so paths must have no spaces.
    const lines = this.#git(path, 'ls-tree', '-rt', tree).split('\n');
    return {
      sha: this.#git(path, 'rev-parse', tree),
      tree: lines.map((line) => line.split(/\s/)).map(([mode, type, sha, name]) => ({ mode, type, sha, path: name })),
    };
  }

  /**
   * Read from git at each call: a tracked `skills/notes/SKILL.md` in `acme/tools` gives the id
   * `acme/tools/notes`.
   */
  #skills() {
    return [...this.#repositories].flatMap(([source, repository]) =>
      [...repository.git('ls-files').matchAll(/^skills\/([^/]+)\/SKILL\.md$/gm)].map(([, skillId]) => ({
        id: `${source}/${skillId}`,
        source,
        skillId,
        name: skillId,
        installs: 48_210,
      })),
    );
  }

  #git([owner, name]: string[], ...args: string[]): string {
    const repository = this.#repositories.get(`${owner}/${name}`);
    if (!repository) throw new Error('No such repository');
    return repository.git(...args);
  }
}

/** Data as the market's pages carry it: JSON inside a script's string. */
function pageWith(data: unknown): string {
  // The inner call makes the JSON, the outer one quotes it as a script string: `{"a":1}` becomes
  // `"{\"a\":1}"`.
  return `<script>self.data.push([1,${JSON.stringify(JSON.stringify(data))}])</script>`;
}
