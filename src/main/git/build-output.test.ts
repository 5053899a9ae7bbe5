/*
 * Checks BuildOutput against a made-up project held in one table of paths and texts, without
 * touching a disk. Three small functions answer from that table what a folder lists, what a file
 * says and how it begins, and each row of the test asks of one path whether a program made it.
 */
import { expect, test } from 'vitest';
import { BuildOutput } from './build-output.ts';

/** What lies in a project, by path. */
const FILES: Readonly<Record<string, string>> = {
  '.gitignore': '# built\ndist/\n/out\nbuild\ntarget\n*.log\npackages/*/tmp\nplans/\n',
  'package.json': '{}',
  'node_modules/left-pad/index.js': '',
  'dist/app.js': '',
  'src/out/writer.ts': '',
  'docs/.gitignore': '!build\n',
  'docs/build/guide.md': '',
  'packages/web/tmp/a': '',
  'plans/q3.md': '',
  'dev.log': '',
  'thesis/node_modules/own.tex': '',
  'engine/CMakeLists.txt': '',
  'engine/CMakeCache.txt': '',
  'engine/main.cpp': '',
  'engine/release/CMakeCache.txt': '',
  'engine/release/engine': '\x7fELF',
  'tool/main.c': '',
  'tool/main.o': '',
  'tool/tool': '\x7fELF',
  'tool/README': 'How to use it',
  'vendor/libcodec.a': '!<arch>',
  'py/env/pyvenv.cfg': '',
  'py/env/lib/site.py': '',
  'app/pyvenv.cfg': '',
  'app/bin/python': '\x7fELF',
  'app/server.py': '',
  'py/__pycache__/a.pyc': '',
  'model/cache/CACHEDIR.TAG': '',
};

const output = new BuildOutput('/p', {
  list: (folder) => {
    // The root arrives as '/p/' and a folder below it without a closing slash, so '/p/engine'
    // turns into 'engine/'. For the path of a file nothing matches, and the list is empty.
    const below = folder === '/p/' ? '' : `${folder.slice('/p/'.length)}/`;
    const paths = Object.keys(FILES).filter((path) => path.startsWith(below));
    // Two files lie below engine/release, yet engine lists 'release' once.
    return [...new Set(paths.map((path) => path.slice(below.length).split('/')[0] ?? ''))];
  },
  read: (path) => FILES[path.slice('/p/'.length)],
  // Eight signs are enough for the longest beginning that is looked for, the seven of '!<arch>'.
  start: (path) => FILES[path.slice('/p/'.length)]?.slice(0, 8) ?? '',
});

test.each([
  ['node_modules', true],
  ['node_modules/left-pad/index.js', true],
  ['dist', true],
  ['dist/not/there/yet.js', true],
  ['dev.log', true],
  ['packages/web/tmp/a', true],
  ['engine/release/engine', true],
  ['tool/main.o', true],
  ['tool/tool', true],
  ['py/env/lib/site.py', true],
  ['py/__pycache__', true],
  ['model/cache', true],

  ['package.json', false],
  // Ignored, or named like output, but not both
  ['src/out/writer.ts', false],
  ['plans/q3.md', false],
  ['docs/build/guide.md', false],
  // No packages belong there.
  ['thesis/node_modules/own.tex', false],
  // Sources lie beside what was made.
  ['engine/main.cpp', false],
  ['app/server.py', false],
  ['tool/README', false],
  ['vendor/libcodec.a', false],
])('%s was made by a program: %s', (path, isMade) => {
  expect(output.isMade(path)).toBe(isMade);
});
