/*
 * Runs one turn beside another in a temporary folder and checks which files its live summary lists
 * and which it leaves out. The earlier state and the claims of both sessions are set by hand, so
 * each path stands for one case of ownership or of disk state. The summary is asked three times,
 * as it must stay null until the session has both a running turn and changed paths.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { registerSession } from '../sessions/session-registry.ts';

const fileOf = (path: string, text: string) => ({
  path,
  size: text.length,
  binary: false,
  hash: createHash('sha256').update(text).digest('hex'),
});

test("a running turn shows what it has changed so far, and nobody else's work", async () => {
  const root = mkdtempSync(join(tmpdir(), 'live-changes-'));
  await using fixture = await testEngine([new ScriptedDriver()]);
  const { engine, checkpoints } = fixture;
  const summary = () => engine.units['threads-title'].activeTurnChangeSummary(TEST_PROJECT, 't');
  expect(await summary()).toBeNull();
  const begin = (threadId: string, label: string) =>
    checkpoints.beginTurn({ projectId: TEST_PROJECT, threadId, projectPath: root, label, includeGitMetadata: false });
  const turn = await begin('t', 'Tidy up');
  const other = await begin('u', 'Other');
  const same = ['edited.ts', 'gone.ts', 'same.ts', 'user.ts', 'foreign.ts', 'both.ts', 'link'];
  // The folder was empty when the turn began, so the earlier state is put in here: three bytes for
  // each path. 'new.bin' and 'made-and-removed.ts' stay out of it and count as unknown before the
  // turn.
  turn.before.files = Object.fromEntries(same.map((path) => [path, fileOf(path, 'old')]));
  for (const [path, text] of [
    ['edited.ts', 'longer'],
    ['new.bin', '\0'],
    ['same.ts', 'old'],
    ['user.ts', 'x'],
    ['foreign.ts', 'x'],
    ['both.ts', 'x'],
  ] as const)
    writeFileSync(join(root, path), text);
  // Opening a link fails with an error other than ENOENT, so 'link' is neither modified nor
  // deleted.
  symlinkSync('/etc/hostname', join(root, 'link'));
  const register = (session: string, thread: string, id: string) => {
    registerSession(engine, {
      sessionId: session,
      projectId: TEST_PROJECT,
      threadId: thread,
      projectPath: root,
      permissionLevel: 'auto_review',
      driverId: 'codex',
      activeTurnId: id,
    });
    return engine.sessionRegistry.get(session)!;
  };
  const record = register('s', 't', turn.id);
  // A running turn without changed paths or sources still gives null.
  expect(await summary()).toBeNull();
  record.changedPaths = new Set([...same, 'new.bin', 'made-and-removed.ts']);
  // Both turns claim 'both.ts' precisely, and the turn's own precise claim keeps it in the list;
  // 'foreign.ts' has only the other's.
  record.preciseChangedPaths = new Map([['both.ts', 1]]);
  Object.assign(record, { watch: { others: new Set(['user.ts']) } });
  register('s2', 'u', other.id).preciseChangedPaths = new Map([
    ['foreign.ts', 1],
    ['both.ts', 1],
  ]);
  checkpoints.activeTurnThreadIds = async () => new Set(['t', 'u']);

  // 'same.ts' drops out by its equal hash, 'user.ts' by the watch, and 'made-and-removed.ts'
  // because it exists neither before nor now.
  expect(await summary()).toEqual({
    id: turn.id,
    projectId: TEST_PROJECT,
    threadId: 't',
    label: 'Tidy up',
    status: 'active',
    createdAt: turn.createdAt,
    changes: [
      { path: 'both.ts', kind: 'modified', binary: false, beforeSize: 3, afterSize: 1 },
      { path: 'edited.ts', kind: 'modified', binary: false, beforeSize: 3, afterSize: 6 },
      { path: 'gone.ts', kind: 'deleted', binary: false, beforeSize: 3 },
      { path: 'new.bin', kind: 'created', binary: true, afterSize: 1 },
    ],
  });
  rmSync(root, { recursive: true });
});
