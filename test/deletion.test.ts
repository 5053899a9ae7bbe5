/*
 * These tests run the app on a home folder of its own, fill it with work, delete threads, scopes
 * and projects, and check what goes and what stays. Much of the proof comes from outside the app:
 * traces searches tables and files for an id, and commandsIn reads the command lines of running
 * processes. The first test seeds rows, kills the app in the middle of a deletion and expects the
 * next start to end it. The others delete a folder that an agent keeps filling, and look for words
 * that were said. Much is polled, since clearing may go on after a call returns.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { summaryFile } from '../src/main/search/summaries/summary-files.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork, type AgentName } from './support/agents-at-work.ts';
import { ModelServer } from './support/model-server.ts';
import { choose } from './support/person.ts';

declare const api: PageApi;

/** What was spent, and how well agents design, is told for good. Indexes repeat other tables. */
const OUTLIVES = /^(usage_|harness_usage_sources|design_reviews$|sqlite_)|_fts/;
/** A project's designs outlive the thread they were made in. */
const OUTLIVES_THREAD = /^design_origins$/;
/** What was logged, what the engine of the window keeps by itself, and what instances tell each other while they run. */
const PASSING_FILES = /^(logs|instances|dev-browser-profile\/(?!Partitions|kept-texts))|^reroruv\.db/;

/**
 * Reads or changes the app's database from outside, also while the app runs: the timeout waits up
 * to ten seconds for a lock instead of failing at once. Foreign keys are off so that
 * mentionEverywhere can insert rows whose other references point at nothing.
 */
function open<T>(home: TestHome, query: (database: DatabaseSync) => T, readOnly = true): T {
  const database = new DatabaseSync(join(home.configRoot, 'reroruv.db'), {
    readOnly,
    enableForeignKeyConstraints: false,
    timeout: 10_000,
  });
  try {
    return query(database);
  } finally {
    database.close();
  }
}

/**
 * Takes the columns from SQLite's own schema, so a new table is covered without a change here.
 * Tables matching OUTLIVES are dropped whatever is passed; the second pattern can only leave out
 * more.
 */
function columnsOf(database: DatabaseSync, but = OUTLIVES): { table: string; name: string; type: string }[] {
  return database
    .prepare(
      `SELECT t.name AS "table", c.name, c.type FROM sqlite_master t, pragma_table_info(t.name) c
       WHERE t.type = 'table' AND t.sql NOT LIKE 'CREATE VIRTUAL%'`,
    )
    .all()
    .map(({ table, name, type }) => ({ table: String(table), name: String(name), type: String(type) }))
    .filter(({ table }) => !OUTLIVES.test(table) && !but.test(table));
}

/** Gives every table that can name this thread or project a row that does, as if each feature had been used. */
function mentionEverywhere(home: TestHome, ids: { thread?: string; project: string }): void {
  open(
    home,
    (database) => {
      // The made-up values below could break CHECK rules, such as a fixed list of statuses. This
      // holds for this connection alone.
      database.exec('PRAGMA ignore_check_constraints = ON');
      for (const [table, columns] of Map.groupBy(columnsOf(database), (column) => column.table)) {
        // A column ending in thread_id, such as parent_thread_id, gets the thread; only one named
        // exactly project_id gets the project. A falsy result for the rest decides both whether a
        // table is skipped and which value is put in.
        const idFor = (name: string) =>
          /(^|_)thread_id$/.test(name) ? ids.thread : name === 'project_id' && ids.project;
        if (/^(threads|projects)$/.test(table) || !columns.some(({ name }) => idFor(name))) continue;
        // Text gets a small JSON object, so that a column holding JSON can still be parsed. A
        // table with id TEXT, thread_id TEXT and count INTEGER gets {"test":"id"}, the thread's id
        // and 1.
        const values = columns.map(({ name, type }) => idFor(name) || (type === 'TEXT' ? `{"test":"${name}"}` : 1));
        // OR IGNORE passes over a row that breaks a UNIQUE or NOT NULL rule, so a second call
        // doesn't fail on rows already there.
        database
          .prepare(
            `INSERT OR IGNORE INTO ${table} (${columns.map(({ name }) => `"${name}"`).join()}) VALUES (${values.map(() => '?').join()})`,
          )
          .run(...values);
      }
    },
    false,
  );
  if (ids.thread === undefined) return;
  const summaries = join(home.configRoot, 'search/index/thread-summaries');
  mkdirSync(summaries, { recursive: true });
  writeFileSync(summaryFile(summaries, ids.thread), `What was said in ${ids.thread}`);
}

/** The columns and files in which anything still names one of these ids. */
function traces(home: TestHome, ids: readonly string[], outlives?: RegExp): string[] {
  // Hits are reported as table.column, so a failed expectation shows where an id was left.
  // Searching with instr also finds an id inside a longer key or JSON text, which an equality test
  // would miss.
  const rows = open(home, (database) =>
    columnsOf(database, outlives)
      .filter(({ table, name }) =>
        ids.some((id) => database.prepare(`SELECT 1 FROM ${table} WHERE instr("${name}", ?) LIMIT 1`).get(id)),
      )
      .map(({ table, name }) => `${table}.${name}`),
  );
  // Path and content both count, as a folder can be named after a thread while its files never
  // mention it. The database's own files are passed over: its rows are searched above, and its raw
  // pages can still hold deleted text.
  const files = [home.configRoot, join(home.folder, '.cache/hollowmere')].flatMap((folder) =>
    globSync('**/*', { cwd: folder, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
      .filter((path) => !PASSING_FILES.test(path))
      .filter((path) => ids.some((id) => path.includes(id) || textOf(join(folder, path)).includes(id))),
  );
  return [...rows, ...files];
}

/** A file that is being replaced may be gone by now. */
function textOf(path: string): string {
  // Latin-1 turns each byte into one character, so binary files can be searched too. Any failure
  // to read counts as empty, which also covers a process that ends before its command line is
  // read.
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return '';
  }
}

/**
 * The kernel separates arguments in cmdline with zero bytes. As spaces, they let a search for
 * sleep 3601 match the command as written.
 */
function commandsIn(home: TestHome): string {
  return home
    .processes()
    .map((pid) => textOf(`/proc/${pid}/cmdline`).replaceAll('\0', ' '))
    .join('\n');
}

test('a thread, a scope and a project go with all that is theirs and nothing else, while agents work and though the app is killed', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const repo = home.makeFolder('ledger');
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.invalid', ...args], {
      cwd: repo,
      encoding: 'utf8',
    }).trim();
  git('init', '-qb', 'main');
  writeFileSync(join(repo, 'ledger.ts'), 'export {};\n');
  git('add', '.');
  git('commit', '-qm', 'Start');
  const environment = model.claudeEnvironment;
  const folderOf = (projectId: string, threadId = '') =>
    join(home.configRoot, 'projects', projectId, threadId && `threads/${threadId}`);
  const isRunning = (command: string) => commandsIn(home).includes(command);

  let ids: { ledger: string; other: string; scope: string; gone: string; moved: string; kept: string };
  {
    await using app = await RunningApp.start(home, { environment });
    const { page } = app;
    const made = await page.evaluate(
      async ([ledgerPath = '', otherPath = '']) => {
        const ledger = await api.invoke('project:create', { name: 'Ledger', path: ledgerPath });
        const other = await api.invoke('project:create', { name: 'Other', path: otherPath });
        const { bucket } = await api.invoke('scope:create', ledger.id, { name: 'Review' });
        await api.invoke(
          'scope:worktree:create',
          { projectId: ledger.id, scopeBucketId: bucket.id },
          { title: 'Review', runSetup: false, environmentMode: 'copy' },
        );
        return { ledger: ledger.id, other: other.id, scope: bucket.id };
      },
      [repo, home.makeFolder('other')],
    );
    /** A thread whose agent has written a file and now waits for a command that takes an hour. */
    const work = async (projectId: string, name: string, seconds: number, scopeBucketId?: string): Promise<string> => {
      // Scripted before the prompt is sent. Each thread sleeps for its own number of seconds,
      // 3601, 3602 or 3603, so that its process can be told from the others by its command line.
      model.script({ run: `echo x > ${name}.txt` }, { run: `sleep ${seconds}` });
      const id = await page.evaluate(
        async ([project, title, scope]) => {
          const thread = await api.invoke('thread:create', {
            projectId: project,
            providerId: 'anthropic',
            title,
            ...(scope && { scopeBucketId: scope }),
          });
          void api.invoke(
            'agent:sendPrompt',
            project,
            thread.id,
            { harnessId: 'claude-code', permissionLevel: 'full_access' },
            'Work',
            [],
          );
          return thread.id;
        },
        [projectId, name, scopeBucketId] as const,
      );
      await expect.poll(() => isRunning(`sleep ${seconds}`)).toBe(true);
      return id;
    };
    ids = {
      ...made,
      gone: await work(made.ledger, 'gone', 3601),
      moved: await work(made.ledger, 'moved', 3602, made.scope),
      kept: await work(made.other, 'kept', 3603),
    };
    const { ledger, scope, gone, moved } = ids;
    const thread = (id: string) =>
      page.evaluate(([project = '', threadId = '']) => api.invoke('thread:get', project, threadId), [ledger, id]);
    expect((await thread(gone))?.runBase).toMatchObject({
      sha: git('rev-parse', 'HEAD'),
      projectId: ledger,
      scopeBucketId: 'default',
    });
    await expect
      .poll(() =>
        page.evaluate(([project = '', id = '']) => api.invoke('checkpoint:activeSummary', project, id), [ledger, gone]),
      )
      .toMatchObject({ status: 'active', changes: [{ path: 'gone.txt', kind: 'created' }] });

    // Leaves something of the thread or its project in several more places: an attachment, a
    // skill, a memory entry, a browser tab and kept texts. Without them the search for traces
    // would say nothing about those features.
    await page.evaluate(
      async ([projectId = '', threadId = '', url = '']) => {
        await api.invoke('attachment:saveText', { kind: 'project', projectId, threadId }, 'A long text');
        const skill = { kind: 'skill', name: 'Booking', description: '', config: { instructions: 'Book' } } as const;
        const definition = { ...skill, scope: { level: 'project', projectId } } as const;
        await api.invoke('utilities:installBundle', { name: skill.name, utilities: [{ definition }] });
        await api.invoke('memory:addEntry', 'Rounding', 'Half up', { projectId, threadId, scopes: ['thread'] });
        const place = { x: 0, y: 0, width: 300, height: 200 };
        await api.invoke('browser:show', 'browser:tab', projectId, threadId, url, place);
        // Typed in a window that is closed by now.
        await api.invoke('app:keepTexts', {
          [`note ${threadId}`]: 'Mine',
          [`unsaved-text/${projectId} default /a.txt`]: 'Mine',
        });
      },
      [ledger, gone, model.url],
    );
    // No model could judge it yet.
    const waiting = { id: 'x', threadId: gone, userMessage: 'Round up', assistantResponse: '', attempts: 0 };
    // This file lies in the project's memory folder, not in the thread's, so removing the thread's
    // folder can't clear it. The entry itself has to go.
    writeFileSync(
      join(home.configRoot, 'memory/projects', ledger, 'memory-deferred.json'),
      JSON.stringify([{ ...waiting, createdAt: Date.now() }]),
    );
    mentionEverywhere(home, { thread: gone, project: ledger });
    await page.evaluate(([project = '', id = '']) => api.invoke('thread:delete', project, id), [ledger, gone]);
    // The project is still there, so design_origins may go on naming the thread. Once the project
    // is deleted, the search is made without that exception.
    await expect.poll(() => traces(home, [gone], OUTLIVES_THREAD)).toEqual([]);
    await expect.poll(() => [existsSync(folderOf(ledger, gone)), isRunning('sleep 3601')]).toEqual([false, false]);
    // Only the deleted thread's command is stopped. The file its agent wrote stays, as it lies in
    // the person's repository and not in the app's folder.
    expect([isRunning('sleep 3602'), isRunning('sleep 3603'), existsSync(join(repo, 'gone.txt'))]).toEqual([
      true,
      true,
      true,
    ]);

    // The scope's id stands inside these keys, in two different shapes, and not in a field of its
    // own, so clearing them means looking into the keys.
    const typed = {
      [`unsaved-text/${ledger} ${scope} /a.txt`]: 'Mine',
      [`unsaved/commit message ${ledger} ${scope}`]: 'Mine',
    };
    await page.evaluate((texts) => api.invoke('app:keepTexts', texts), typed);
    // By another instance, which has ended since.
    const elsewhere = join(home.configRoot, 'electron-instances/slot-1/kept-texts');
    mkdirSync(elsewhere, { recursive: true });
    writeFileSync(join(elsewhere, 'typed.json'), JSON.stringify({ key: Object.keys(typed)[0], text: 'Mine' }));
    const checkouts = () => readdirSync(join(folderOf(ledger), 'scope'));
    expect(checkouts()).toHaveLength(1);
    await page.evaluate(
      async ([projectId = '', scopeBucketId = '']) => {
        const target = { projectId, scopeBucketId };
        // The preflight comes first, since confirming needs the id it returns. The moved thread's
        // sleep still runs in this scope, so active processes must be reported; throwing inside
        // the page rejects the evaluate call and fails the test.
        const { confirmationId, hasActiveProcesses } = await api.invoke(
          'scope:worktree:preflight',
          'delete-scope',
          target,
        );
        if (!hasActiveProcesses) throw new Error('The user is not told that an agent works there');
        await api.invoke('scope:worktree:confirmDeleteScope', target, confirmationId, true);
      },
      [ledger, scope],
    );
    expect([checkouts(), git('branch', '--format=%(refname:short)')]).toEqual([[], 'main']);
    await expect.poll(async () => (await thread(moved))?.scopeBucketId ?? 'default').toBe('default');
    await expect.poll(() => traces(home, [scope], /^threads$/)).toEqual([]);

    // Sixty more threads give the deletion enough steps to be caught halfway. The listener is set
    // before the deletion starts, or early progress could be missed. The deletion itself isn't
    // awaited: the wait ends once at least one step is done.
    const inTheMiddle = page.evaluate(async (projectId) => {
      for (let count = 0; count < 60; count += 1)
        await api.invoke('thread:create', { projectId, providerId: 'anthropic', title: `Thread ${count}` });
      await api.invoke('tdlCleanup:toggleExclusion', { projectId, scopeBucketId: 'default', path: '.tdl/tmp' });
      const begun = new Promise<void>((resolve) => {
        api.on('project:deletionProgress', (progress) => {
          if (progress.status === 'progress' && (progress.done ?? 0) > 0) resolve();
        });
      });
      void api.invoke('project:delete', projectId);
      await begun;
    }, ledger);
    await inTheMiddle;
    await app.stop('SIGKILL');
  }
  const { ledger, other, gone, moved, kept } = ids;
  // A thread row that still names the project proves that the kill came in the middle. With none
  // left this gives an empty string, and the test fails instead of passing without an
  // interruption.
  const threadLeft = open(home, (database) =>
    String(database.prepare('SELECT id FROM threads WHERE project_id = ?').get(ledger)?.['id'] ?? ''),
  );
  expect(threadLeft).not.toBe('');
  // What a long conversation takes up.
  const database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  // Ten million zero bytes written as hex make twenty million characters, two for each byte, so
  // this one message takes the database past the 20,000,000 bytes expected below.
  database
    .prepare(`INSERT INTO agent_messages (id, thread_id, role, created_at, parts)
    SELECT 'long', id, 'user', 1, json_array(json_object('type', 'text', 'text', hex(zeroblob(10000000)))) FROM threads WHERE project_id = ? LIMIT 1`)
    .run(ledger);
  database.close();
  mentionEverywhere(home, { thread: threadLeft, project: ledger });
  // The size counts free pages too, so deleting rows doesn't lower it by itself. It falls below
  // 10,000,000 at the end only if the space has left the database.
  const pages = () =>
    open(
      home,
      (reader) =>
        Number(reader.prepare('PRAGMA page_count').get()?.['page_count']) *
        Number(reader.prepare('PRAGMA page_size').get()?.['page_size']),
    );
  expect(pages()).toBeGreaterThan(20_000_000);

  await using app = await RunningApp.start(home, { environment });
  // Asked once, without polling: the half-deleted project must not show up again while the rest of
  // it is being cleared.
  expect((await app.page.evaluate(() => api.invoke('project:list'))).map(({ id }) => id)).not.toContain(ledger);
  await expect.poll(() => traces(home, [ledger, gone, moved])).toEqual([]);
  expect([existsSync(folderOf(ledger)), existsSync(join(repo, 'ledger.ts'))]).toEqual([false, true]);
  await expect.poll(() => isRunning('sleep 3602')).toBe(false);
  expect(
    await app.page.evaluate(
      async ([project = '', id = '']) => (await api.invoke('thread:get', project, id))?.id,
      [other, kept],
    ),
  ).toBe(kept);
  expect(existsSync(folderOf(other, kept))).toBe(true);
  await expect.poll(pages).toBeLessThan(10_000_000);
  expect(await app.stop()).toBe(0);
}, 240_000);

test('a project goes with its folder while its agent fills that without a pause', async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, folder, app } = work;
  await choose(page, 'Permissions', 'Full Access');
  // Each round makes the folder anew if it is missing, so a deletion that didn't stop the agent
  // first would find the folder filling up again or see it come back.
  await work.ask('Install it', { run: 'git init -q; while :; do mkdir -p deps; echo x > deps/$RANDOM; done' });
  await expect.poll(() => existsSync(join(folder, 'deps'))).toBe(true);
  await page.evaluate(async () => {
    const id = (await api.invoke('project:list')).find(({ name }) => name === 'ledger-api')?.id ?? '';
    const file = { group: '', fileName: '.env' };
    await api.invoke('project:createEnvFile', id, file);
    await api.invoke('project:setEnvValue', id, file, 'API_KEY', 'hunter');
    const skill = { kind: 'skill', name: 'Booking', description: '', config: { instructions: 'Book' } } as const;
    const definition = { ...skill, scope: { level: 'project', projectId: id } } as const;
    await api.invoke('utilities:installBundle', { name: skill.name, utilities: [{ definition }] });
    await api.invoke('memory:addEntry', 'Whole cents', 'Amounts are whole cents', {
      scopes: ['project'],
      projectId: id,
    });
    const { assistant } = await api.invoke('assistant:create', { name: 'Kim', knowledge: 'Count' });
    // This thread lies in the assistant project and is only bound to the one being deleted, so the
    // dialog has to name it separately.
    await api.invoke('thread:create', {
      projectId: 'assistant',
      providerId: 'anthropic',
      title: 'Count it',
      assistantId: assistant.id,
      boundScope: { projectId: id, scopeBucketId: 'default' },
    });
  });
  await page.getByRole('heading', { name: 'ledger-api' }).hover();
  await page.getByRole('button', { name: 'More for ledger-api' }).click();
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('An agent is at work there: that is stopped.').waitFor();
  for (const loss of [
    'leave the vault: API_KEY.',
    'what they remember of it: Whole cents.',
    'go with their keys: Booking.',
    'another place: Count it.',
  ])
    await dialog.getByText(loss).waitFor();
  await dialog.getByRole('checkbox', { name: 'Delete the folder from the disk too' }).click();
  // The number is left open, as the agent adds files while the dialog is shown. Nothing was
  // committed after git init, so no commit holds them.
  await dialog
    .getByText(
      /^It holds what is nowhere else: [\d,]+ files? with changes in no commit and what git ignores \(\.tdl\/\)\.$/,
    )
    .waitFor();
  await app.screenshot('delete-project-at-work');
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await dialog.waitFor({ state: 'detached' });
  const projects = await page.evaluate(() => api.invoke('project:list'));
  expect(projects.filter(({ hidden }) => !hidden)).toEqual([]);
  // Looked at once, without polling: when the dialog has closed, the folder is gone and the loop
  // has ended.
  expect([existsSync(folder), commandsIn(work.home).includes('mkdir -p deps')]).toEqual([false, false]);
});

/** Logs, backups until they are replaced, and freed pages of an agent's own database. */
const KEPT_WORDS = /\/reroruv\/(logs|backups)\/|^\.codex\/[^/]*\.sqlite/;

test.each<AgentName>(['Claude Code', 'Codex CLI', 'TDL Pi'])(
  'no file and no request holds what was said to %s once its thread and project are deleted',
  async (agent) => {
    await using work = await AgentAtWork.start(agent);
    const { page, home, model, app } = work;
    // Worth a title and a question for the memory, which begins as the turn ends.
    await work.ask('Always call it QUOKKA-ASKED, in each file of this project', { text: 'It is QUOKKA-ANSWERED.' });
    await work.answered('QUOKKA-ANSWERED');
    // The optional zero byte after each letter lets one pattern find the marker both as plain
    // bytes and in UTF-16, where Q is stored as Q and a zero byte. The search must find something
    // before the deletion, or finding nothing afterwards would prove nothing.
    const holders = () =>
      readdirSync(home.folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => relative(home.folder, join(entry.parentPath, entry.name)))
        // The browser writes two bytes for each letter.
        .filter((path) => !KEPT_WORDS.test(path) && /Q\0?U\0?O\0?K\0?K\0?A\0?-/.test(textOf(join(home.folder, path))));
    // What the app has in hand can be gone as it is looked at.
    await expect.poll(holders).not.toEqual([]);

    const project = await page.evaluate(async () => {
      const id = (await api.invoke('project:list')).find(({ hidden }) => !hidden)?.id ?? '';
      for (const thread of await api.invoke('thread:list', id)) await api.invoke('thread:delete', id, thread.id);
      return id;
    });
    // Taken after the threads are deleted: requests up to here may carry the words, those from
    // here on may not.
    const asked = model.requests.length;
    await page.evaluate((id) => api.invoke('project:delete', id), project);
    expect(await app.stop()).toBe(0);
    expect(holders()).toEqual([]);
    expect(model.requests.slice(asked).filter(({ text }) => text.includes('QUOKKA-'))).toEqual([]);
  },
);
