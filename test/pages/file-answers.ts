/*
 * Plays a project's folder and its notes in memory. The paths that exist are the fixed ones plus
 * the keys of `world.texts`, less those in `gone`; a text comes from `world.texts` first and
 * otherwise from the `after` side of the fixture diffs. Saving, renaming, pasting and deleting
 * change only these collections, and the next list, search or read works its answer out anew.
 */
import { DEFAULT_IDE_LANGUAGE_SERVERS } from '../../src/lib/language-servers.ts';
import type { IdeInstallation } from '../../src/lib/types/ide.ts';
import type { ProjectFileEntry } from '../../src/lib/types/project-file.ts';
import { diffOf } from './changes-fixtures.ts';
import type { Handlers, StandIn } from './stand-in.ts';

const PATHS = [
  'docs/webhooks.md',
  'openapi/webhooks.yaml',
  'src/http/client.ts',
  'src/webhooks/endpoint-store.ts',
  'src/webhooks/retry-policy.ts',
  'src/webhooks/sender.ts',
  'src/main.ts',
  'test/webhooks/retry-policy.test.ts',
  'test/webhooks/sender.test.ts',
  'package.json',
  'README.md',
];
/** A folder with more files than anybody can look at. */
const HUGE = 'fixtures';
const HUGE_COUNT = 200_000;
/**
 * The first server counts as managed, the second as external and the rest as missing; a missing
 * one gets no `version` key at all.
 */
const LANGUAGE_SERVERS = DEFAULT_IDE_LANGUAGE_SERVERS.map(({ id }, index): IdeInstallation => {
  const source = (['managed', 'external'] as const)[index] ?? 'missing';
  return { serverId: id, source, ...(source !== 'missing' && { version: '4.3.4' }) };
});

export function fileAnswers({ world }: StandIn): Handlers {
  // The world's own object and not a copy, so a save here is seen by whoever else reads the world.
  const texts = world.texts;
  const gone = new Set<string>();
  const trash = new Map<string, string>();
  const pathsNow = () => [...new Set([...PATHS, ...Object.keys(texts)])].filter((path) => !gone.has(path));
  // `??` and not `||`, so that a file the user has emptied stays empty instead of showing the
  // fixture again.
  const textOf = (path: string): string => texts[path] ?? diffOf(path).after ?? '';
  const read = (path: string) => ({
    path,
    content: textOf(path),
    size: textOf(path).length,
    modifiedAt: 0,
    revision: texts[path] === undefined ? `hash of ${path}` : `text of ${texts[path]}`,
  });
  const list = (folder: string): ProjectFileEntry[] => {
    // Answered before any path is looked at: these files are made up for this one answer, and
    // search and citations, which go by `pathsNow`, do not know them.
    if (folder === HUGE)
      return Array.from({ length: HUGE_COUNT }, (_, index) => ({
        name: `invoice-${index}.json`,
        path: `${HUGE}/invoice-${index}.json`,
        kind: 'file',
      }));
    // For `src` the prefix is `src/`, so `src/http/client.ts` leaves `http/client.ts`: the name is
    // `http`, and what follows it makes it a directory. At the root the prefix stays empty and
    // lets each path through.
    const prefix = folder && `${folder}/`;
    // A map by name, so that many files below one directory give a single entry.
    const names = new Map(
      pathsNow()
        .filter((path) => path.startsWith(prefix))
        .map((path) => {
          const [name = '', ...rest] = path.slice(prefix.length).split('/');
          return [name, rest.length ? ('directory' as const) : ('file' as const)];
        }),
    );
    if (!folder) names.set(HUGE, 'directory');
    // `directory` sorts before `file`, so folders come first, and names decide within each kind.
    return [...names]
      .map(([name, kind]) => ({ name, path: prefix + name, kind }))
      .sort((a, b) => a.kind.localeCompare(b.kind) || a.name.localeCompare(b.name));
  };
  return {
    'attachment:saveText': () => '/home/maria/attachments/pasted-1.txt',
    'attachment:retainRemote': (_scope, link) => `/home/maria/attachments/${link.split('/').at(-1)}`,
    'projectFiles:ide': (_projectId, { action, query = '' }) => {
      if (action === 'inventory') return { installations: LANGUAGE_SERVERS };
      // Only `grep` finds anything, and only in `world.texts`; the fixture diffs are not searched.
      const found = Object.entries(texts).filter(([, text]) => action === 'grep' && text?.includes(query));
      return { locations: found.map(([path]) => ({ path, line: 1, character: 0 })) };
    },
    'projectFiles:list': (_projectId, folder) => list(folder),
    'projectFiles:resolveCitations': (_projectId, names) =>
      Object.fromEntries(
        names.map((name) => [name, pathsNow().find((path) => path === name || path.endsWith(`/${name}`)) ?? null]),
      ),
    'directoryPreview:open': (_projectId, path) => ({
      url: 'http://127.0.0.1:4173/',
      directory: path,
      entryFile: null,
    }),
    'projectFiles:search': (_projectId, query) =>
      pathsNow()
        .filter((path) => path.includes(query))
        .map((path) => ({ name: path.split('/').at(-1) ?? path, path, kind: 'file' })),
    'projectFiles:getInfo': (_projectId, path) => {
      if (path.endsWith('backoff.ts')) throw new Error('No such file');
      return {
        name: path,
        path,
        absolutePath: `/home/maria/code/${path}`,
        kind: 'file',
        size: path.endsWith('client.ts') ? 90 : 100,
        createdAt: 0,
        modifiedAt: 0,
        mode: 0o644,
      };
    },
    'projectFiles:read': (_projectId, path) => (path.endsWith('.docx') ? null : read(path)),
    'file:readDocumentPreview': (path) => texts[path.replace('/home/maria/code/', '')] ?? null,
    'file:whyNotShown': () => 'This file holds no text.',
    'projectFiles:save': (_projectId, path, content, revision) => {
      // Once a file has its own text, the revision is made of that text. Saving `a` over an
      // untouched `src/main.ts` turns `hash of src/main.ts` into `text of a`, so a second save
      // that still brings the first revision throws.
      if (read(path).revision !== revision)
        throw new Error('This file changed on disk. Reload it before saving your draft.');
      texts[path] = content;
      return read(path);
    },
    'projectFiles:createFile': (_projectId, folder, name) => {
      const path = folder ? `${folder}/${name}` : name;
      texts[path] = '';
      return { name, path, kind: 'file' };
    },
    'projectFiles:rename': (_projectId, from, name) => {
      const path = [...from.split('/').slice(0, -1), name].join('/');
      texts[path] = textOf(from);
      gone.add(from);
      return { name, path, kind: 'file' };
    },
    'projectFiles:delete': (_projectId, path) => {
      // Has to come before the text is deleted, or the trash would keep the fixture's text instead
      // of the user's.
      trash.set(path, textOf(path));
      delete texts[path];
      gone.add(path);
      return true;
    },
    'projectFiles:bringBack': (_projectId, path) => {
      texts[path] = trash.get(path) ?? '';
      gone.delete(path);
    },
    'projectFiles:copyToClipboard': () => undefined,
    'projectFiles:importPaths': () => [],
    'projectFiles:dropPaths': () => [],
    'dialog:saveCopy': () => null,
    'projectFiles:paste': (_projectId, from, _target, folder, mode) => {
      const name = from.split('/').at(-1) ?? from;
      const path = folder ? `${folder}/${name}` : name;
      texts[path] = textOf(from);
      if (mode === 'move') gone.add(from);
      // Comes last because a move into the folder where the file already is has just marked this
      // same path as gone.
      gone.delete(path);
      return { name, path, kind: 'file' };
    },
    'note:get': (_projectId, subject) =>
      world.notes[subject] ? { threadId: subject, body: world.notes[subject], createdAt: 0, updatedAt: 0 } : null,
    'note:listPresence': () => ({ threadIds: Object.keys(world.notes), tabIds: [] }),
    'note:save': (projectId, subject, body) => {
      standIn.emit('note:changed', projectId, subject, true);
      // Stores the trimmed body and answers with that same text.
      return { threadId: subject, body: (world.notes[subject] = body.trim()), createdAt: 0, updatedAt: 0 };
    },
    'note:delete': (projectId, subject) => {
      delete world.notes[subject];
      standIn.emit('note:changed', projectId, subject, false);
    },
    'projectFiles:openInEditor': () => undefined,
  };
}
