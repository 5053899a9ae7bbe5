/*
 * Runs ProjectEnvService end to end against a real temporary git repository and a real storage
 * engine, with only the keychain, the git lookup and the log replaced. Each test builds its own
 * fixture through project(), drives the service by its public methods, and then checks three
 * places: the files in the project folder, the answers of the service, and the vault on disk. The
 * steps within a test build on each other, since later assertions rely on the entries, refs and
 * backups that earlier calls left behind.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { parse } from 'dotenv';
import { expect, test, vi } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { ProjectEnvService } from './project-env-service.ts';
import { ProjectEnvStore } from './project-env-store.ts';
import { SecretsService } from './secrets-service.ts';
import { TestSafeStorage } from './test-safe-storage.ts';

/**
 * Rejects when the command exits with a code other than zero, which the check-ignore assertion
 * below relies on.
 */
const run = promisify(execFile);
const ENV = { group: '', fileName: '.env' };
const ORIGINAL = `# Of the staging account
export API_KEY='hunter#2' # rotates in May
PEM="-----BEGIN-----
hunter3
-----END-----"
PATH=/hunter4
EMPTY=
`;

/**
 * The config folder lies beside the project under one root, so that nothing the app stores shows
 * up in the project and one removal clears both.
 */
async function project() {
  const root = await mkdtemp(join(tmpdir(), 'project-env-'));
  const folder = join(root, 'project');
  await mkdir(join(folder, 'apps/web'), { recursive: true });
  await run('git', ['init', '-q', folder]);
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const storage = new StorageEngine({ root: join(root, 'config'), log });
  const safeStorage = new TestSafeStorage();
  const secrets = new SecretsService(storage, { safeStorage, log });
  const service = new ProjectEnvService({
    store: new ProjectEnvStore(storage, log),
    secrets,
    // Only 'p' has a folder here. Another id gets null, as a project without files on this machine
    // does.
    resolveProjectPath: async (id) => (id === 'p' ? folder : null),
    // A fixed answer, so isInGit in a preview says nothing of the repository created above.
    isInGit: async () => false,
    log,
  });
  const path = (name: string) => join(folder, name);
  return {
    folder,
    log,
    safeStorage,
    secrets,
    service,
    read: (name: string) => readFile(path(name), 'utf8'),
    write: (name: string, text: string) => writeFile(path(name), text),
    // Keeps only the permission bits and writes them in octal, so a file that only its owner can
    // read and write gives '600'.
    mode: async (name: string) => ((await stat(path(name))).mode & 0o777).toString(8),
    /** All that the app keeps but the vault, and all that it logged. */
    traces: async () =>
      JSON.stringify([
        await Promise.all(
          (await readdir(join(root, 'config'), { recursive: true, withFileTypes: true }))
            .filter((entry) => entry.isFile())
            .map((entry) => readFile(join(entry.parentPath, entry.name), 'utf8')),
        ),
        ...Object.values(log).map(({ mock }) => mock.calls.map((call) => call.map(String))),
      ]),
    // The vault is keyed by secret ref, so an empty list proves that no value was left behind.
    vaultRefs: async () => Object.keys(JSON.parse(await readFile(join(root, 'config/secrets/vault.json'), 'utf8'))),
    // Called by `await using` when a test ends, also when one of its assertions throws.
    [Symbol.asyncDispose]: () => rm(root, { recursive: true }),
  };
}

test('a file that is imported twice keeps its values, its other lines and its original', async () => {
  await using fixture = await project();
  const { service, read } = fixture;
  await fixture.write('.env', ORIGINAL);

  const looked = await service.importProjectEnv('p', '.env', ENV, false);
  expect(looked.files).toEqual([]);
  expect(parse(looked.preview.rewritten)).toMatchObject({ API_KEY: 'tdl://<api-key>', PEM: 'tdl://<pem>' });
  expect(looked.preview).toMatchObject({
    created: ['API_KEY', 'PEM'],
    replaced: [],
    skipped: [
      { line: 6, reason: expect.stringContaining('cannot be overridden: PATH') },
      { line: 7, reason: 'Line carries no value' },
    ],
  });
  // Looking must leave the file as it was, byte for byte.
  expect(await read('.env')).toBe(ORIGINAL);

  // The path is spelled differently on purpose of the check: './.env' has to end up as the same
  // file and backup as '.env', which importedFrom confirms further down.
  const { files, backupPath } = await service.importProjectEnv('p', './.env', ENV, true);
  expect(backupPath).toBe('.tdl/secrets/.env');
  // Entries are answered in the order of their names, so index 0 is API_KEY and index 1 is PEM.
  const [first] = files;
  const managed = await read('.env');
  expect(parse(managed)).toEqual({
    API_KEY: `tdl://${first?.entries[0]?.secretRef}`,
    PEM: `tdl://${first?.entries[1]?.secretRef}`,
    PATH: '/hunter4',
    EMPTY: '',
  });
  expect(managed).toContain('# Of the staging account');

  // Both values are references by now, so nothing is planned and the service returns before it
  // saves, rewrites or backs up.
  const again = await service.importProjectEnv('p', '.env', ENV, true);
  expect(again).toMatchObject({ preview: { names: [] }, files: [{ importedFrom: '.env' }] });
  expect(again.backupPath).toBeUndefined();
  // The same text typed into the editor changes nothing either.
  expect(await service.applyEnvText('p', ENV, managed)).toMatchObject({ kept: ['API_KEY', 'PEM'], stored: [] });
  // The written file holds nothing but the two reference lines. It therefore differs from the
  // imported text, which still had its comment, PATH and EMPTY.
  expect(await service.writeEnvFileToProject('p', ENV)).toMatchObject({ changed: true, backupPath });

  // The values as a parser reads them: the quotes and the trailing remark are gone, while the #
  // inside the quotes and the line breaks of PEM stay.
  const values = { API_KEY: 'hunter#2', PEM: '-----BEGIN-----\nhunter3\n-----END-----' };
  expect((await service.environmentForLaunch({ projectId: 'p' })).environment).toEqual(values);
  // The file has been replaced twice by now, and the backup must still hold the first content, not
  // the references that came after it.
  expect(parse(await read('.tdl/secrets/.env'))).toEqual(parse(ORIGINAL));
  expect([
    await fixture.mode('.env'),
    await fixture.mode('.tdl/secrets/.env'),
    await fixture.mode('.tdl/secrets'),
  ]).toEqual(['600', '600', '700']);
  // Git exits with an error for a path that is not ignored, so resolving at all is the proof.
  await expect(run('git', ['-C', fixture.folder, 'check-ignore', '.tdl/secrets/.env'])).resolves.toBeTruthy();
  expect(await fixture.traces()).not.toMatch(/hunter/);
});

test('whoever imports a file hears who loses it, and without the vault that took its values where they still lie', async () => {
  await using fixture = await project();
  const { service } = fixture;
  await fixture.write('.env', 'DB=local');
  const look = async () => (await service.importProjectEnv('p', '.env', ENV, false)).preview;
  expect(await look()).toMatchObject({ isShared: false });
  // As in a folder that a group shares.
  const ownGroup = vi.spyOn(process, 'getgid').mockReturnValue(-1);
  expect(await look()).toMatchObject({ isShared: true });
  // The spy sits on the global process object, so it has to go before the real group matters
  // again.
  ownGroup.mockRestore();

  await service.importProjectEnv('p', '.env', ENV, true);
  expect((await look()).skipped).toEqual([{ line: 1, reason: 'Line carries a reference, not a value' }]);
  // Drops the entries and their vault values but leaves the project folder alone. The file then
  // has a reference to nothing, and the reason changes to one that names the backup.
  await service.forgetProject('p');
  expect((await look()).skipped).toEqual([{ line: 1, reason: expect.stringContaining('.tdl/secrets/.env holds') }]);
});

test('whoever imports a file hears whose values programs get where several have a name', async () => {
  await using fixture = await project();
  const { service } = fixture;
  await service.applyEnvText('p', ENV, 'DB=local\nONLY=1');
  // The same name in another folder. It must not appear as contested below, since only files of
  // one folder compete that way.
  await service.applyEnvText('p', { group: 'apps/web', fileName: '.env' }, 'DB=web');
  const contested = async (fileName: string) => {
    await fixture.write(fileName, 'DB=live\nNEW=1');
    const { preview } = await service.importProjectEnv('p', fileName, { group: '', fileName }, false);
    return preview.contested;
  };
  // NEW is held by no other file. DB is also in .env, but .env.production sorts after it and so
  // gives the value.
  expect(await contested('.env.production')).toEqual([{ name: 'DB', from: '.env.production' }]);
  expect(await contested('.env')).toEqual([]);
  await service.importProjectEnv('p', '.env.production', { group: '', fileName: '.env.production' }, true);
  // .env.production now holds both names and still sorts last, so importing into .env would change
  // neither value that programs get.
  expect(await contested('.env')).toEqual(['DB', 'NEW'].map((name) => ({ name, from: '.env.production' })));
});

test('the text of a file is what the file becomes', async () => {
  await using fixture = await project();
  const { service, secrets } = fixture;
  await expect(service.applyEnvText('p', ENV, '# nothing\n')).rejects.toThrow('Nothing to save: the file is empty');
  const first = await service.applyEnvText('p', ENV, 'A=1\nB=2\nA=3\nC=\n1X=4');
  expect(first).toMatchObject({
    stored: ['A', 'B'],
    skipped: [{ line: 5 }, { line: 4, reason: 'C has no value yet, so nothing was stored for it' }],
  });
  const refs = first.files[0]!.entries.map(({ secretRef }) => secretRef);
  // A has no value and is kept. The open quotation mark makes the line of B unusable, which counts
  // as no line at all, so B is removed along with its vault record.
  expect(await service.applyEnvText('p', ENV, 'A=\nB="5\nD=6', ['A'])).toMatchObject({
    kept: ['A'],
    stored: ['D'],
    removed: ['B'],
    skipped: [{ line: 2, reason: 'A quotation mark is not closed' }],
  });
  expect(await secrets.exists(refs[1]!)).toBe(false);
  await service.setProjectEnvValue('p', ENV, 'A', '7');
  const opened = (await service.readEnvValues('p', ENV)).entries;
  expect(opened).toMatchObject([
    { name: 'A', value: '7' },
    { name: 'D', value: '6' },
  ]);
  // A was kept once and set once since, and both left it on the ref it got first.
  expect((await service.listProjectEnv('p'))[0]?.entries[0]?.secretRef).toBe(refs[0]);

  // A text that is saved late leaves alone what was set and removed elsewhere since it was opened.
  const from = Object.fromEntries(opened.map(({ name, updatedAt }) => [name, updatedAt]));
  await service.setProjectEnvValue('p', ENV, 'NEW', '1');
  await service.removeProjectEnvEntry('p', ENV, 'D');
  // A is unchanged since then and takes the new value. D was removed elsewhere and is only kept
  // here, so it does not come back. NEW was never seen by this text, so its absence is no removal.
  expect(await service.applyEnvText('p', ENV, 'A=mine\nD=6', ['D'], from)).toMatchObject({ removed: [], outrun: {} });
  const valuesNow = async () => (await service.readEnvValues('p', ENV)).entries.map(({ name, value }) => [name, value]);
  expect(await valuesNow()).toEqual([
    ['A', 'mine'],
    ['NEW', '1'],
  ]);
  // Both texts clash with the newer A: the first sets it, the second leaves it out and would
  // remove it. Nothing of such a text is saved, so B does not appear either.
  for (const text of ['A=again', 'B=1']) {
    const { outrun } = await service.applyEnvText('p', ENV, text, [], from);
    expect(Object.keys(outrun)).toEqual(['A']);
  }
  expect(await valuesNow()).toHaveLength(2);

  // Two changes at the same moment both count.
  await Promise.all([service.setProjectEnvValue('p', ENV, 'E', '8'), service.setProjectEnvValue('p', ENV, 'F', '9')]);
  // A, NEW, E and F. Had both changes started from the same manifest, one of the last two would be
  // lost.
  expect((await service.listProjectEnv('p'))[0]?.entries).toHaveLength(4);
  await service.deleteProjectEnvFile('p', ENV);
  expect(await fixture.vaultRefs()).toEqual([]);
});

test('a process gets the nearest value, and what it cannot have is told', async () => {
  await using fixture = await project();
  const { service, secrets } = fixture;
  const web = { group: 'apps/web', fileName: '.env' };
  // ONLY_ROOT refers to KEY, which tells whether references are filled in with the winning value
  // ('web') or with that of its own file ('root').
  await service.applyEnvText('p', ENV, 'KEY=root\nONLY_ROOT=$HOME at-$KEY\nGONE=1');
  await service.applyEnvText('p', web, 'KEY=web\nGONE=2');
  const [, { entries } = { entries: [] }] = await service.listProjectEnv('p');
  // Takes only the vault record of the nearer GONE. The entry still wins, so the process goes
  // without GONE rather than getting the 1 of the root file.
  await secrets.remove(entries.find(({ name }) => name === 'GONE')!.secretRef);
  const inWeb = { projectId: 'p', cwd: join(fixture.folder, 'apps/web/src') };

  const { environment, preview } = await service.environmentForLaunch(inWeb);
  expect(environment).toEqual({ KEY: 'web', ONLY_ROOT: `${process.env['HOME']} at-web` });
  expect(preview).toEqual({
    entries: [
      { name: 'KEY', ...web, scope: 'project' },
      { name: 'ONLY_ROOT', ...ENV, scope: 'project' },
    ],
    skipped: [{ name: 'GONE', reason: 'Its value is no longer stored. Set it again.' }],
  });
  await service.setThreadEnvValue('t', 'KEY', 'thread');
  expect((await service.previewLaunch({ ...inWeb, threadId: 't' })).entries[0]).toEqual({
    name: 'KEY',
    group: '',
    fileName: 'this thread',
    scope: 'thread',
  });
  // In turn: a working folder outside the project falls back to the root, a given directory counts
  // before the working folder, and a leading cd counts when the directory is the root.
  for (const [where, value] of [
    [{ cwd: tmpdir() }, 'root'],
    [{ cwd: tmpdir(), directory: 'apps/web' }, 'web'],
    [{ directory: '', script: 'cd ./apps/web && npm run dev' }, 'web'],
  ] as const)
    expect((await service.environmentForLaunch({ projectId: 'p', ...where })).environment['KEY']).toBe(value);
  await expect(service.previewLaunch({ projectId: 'remote' })).rejects.toThrow('Project files are unavailable');
  await Promise.all([service.forgetThread('t'), service.forgetProject('p')]);
  expect(await fixture.vaultRefs()).toEqual([]);
});

test('a keychain that stays locked costs nothing', async () => {
  await using fixture = await project();
  const { service, safeStorage } = fixture;
  await fixture.write('.env', ORIGINAL);
  const locked = 'its keychain is missing or locked';
  safeStorage.locked = true;
  await expect(service.importProjectEnv('p', '.env', ENV, true)).rejects.toThrow(locked);
  // Values are saved before the file is declared, so a failed first import leaves no empty file
  // behind.
  expect(await service.listProjectEnv('p')).toEqual([]);
  safeStorage.locked = false;
  await service.applyEnvText('p', ENV, 'API_KEY=before');
  safeStorage.locked = true;
  await expect(service.importProjectEnv('p', '.env', ENV, true)).rejects.toThrow(locked);
  // Reading for the editor fails as a whole, while the launch below goes on without the name.
  await expect(service.readEnvValues('p', ENV)).rejects.toThrow(locked);
  expect(await service.environmentForLaunch({ projectId: 'p' })).toMatchObject({
    environment: {},
    preview: { skipped: [{ name: 'API_KEY', reason: expect.stringContaining(locked) }] },
  });
  expect(await fixture.read('.env')).toBe(ORIGINAL);
  safeStorage.locked = false;
  // The failed import had a new API_KEY at hand, and the stored one must have survived it.
  expect((await service.readEnvValues('p', ENV)).entries).toMatchObject([{ name: 'API_KEY', value: 'before' }]);
  // As after a move to another desktop, from which the way back is open.
  safeStorage.key = 2;
  expect((await service.previewLaunch({ projectId: 'p' })).skipped).toEqual([
    { name: 'API_KEY', reason: expect.stringContaining('the keychain holds another key') },
  ]);
});

test('only an env file of the project itself is read or written', async () => {
  await using fixture = await project();
  const { service, folder } = fixture;
  // Only the app's own storage changes here, so the name .env is still free in the folder for the
  // link below.
  await service.applyEnvText('p', ENV, 'A=1');
  await writeFile(join(folder, '../outside'), 'A=2');
  await symlink('../outside', join(folder, '.env'));
  for (const [path, message] of [
    ['.tdl/secrets/.env', 'not from .tdl'],
    ['../outside', 'outside the project'],
    ['.env', 'outside the project'],
    [join(folder, '.env'), 'Import a project-relative env file'],
    ['.tdl-backup-1', 'Import the env file itself'],
  ] as const)
    await expect(service.importProjectEnv('p', path, ENV, true)).rejects.toThrow(message);
  await expect(service.writeEnvFileToProject('p', ENV)).rejects.toThrow('outside the project');
  // Makes the folder for backups lead outside. The import must then fail before it rewrites the
  // file, as the check of its content shows.
  await symlink('..', join(folder, '.tdl'));
  await fixture.write('.env.local', 'B=3');
  await expect(service.importProjectEnv('p', '.env.local', ENV, true)).rejects.toThrow('leads out of the project');
  expect(await fixture.read('.env.local')).toBe('B=3');
  // Who forgets the file must not read that it only names the value.
  expect((await service.listProjectEnv('p'))[0]?.importedFrom).toBeUndefined();
});
