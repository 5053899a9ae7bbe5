/*
 * Feeds literal command lines and tool inputs to the shell readers and compares the paths they
 * report, with `/p` as the usual working folder. Splitting into segments is checked first, since
 * the creation and deletion readers build on it. The expected values differ by purpose: an
 * unreadable creation drops out of a list, while one unreadable piece turns a whole deletion into
 * `undefined`.
 */
import { describe, expect, it } from 'vitest';
import { segmentReferences, shellSegments } from './shell-segments.ts';
import {
  agentCreationTargets,
  deletionTargets,
  destructiveSegmentRemovals,
  resolveTarget,
  scratchListingPaths,
  shellCreationTargets,
  shellDeletionTargets,
} from './shell-targets.ts';

const tokensOf = (command: string) => shellSegments(command)?.map(({ tokens }) => tokens);

describe('reading command lines', () => {
  it('finds the simple commands and what their redirections name', () => {
    expect(tokensOf('echo "a && b" | tee out.txt')).toEqual([
      ['echo', 'a && b'],
      ['tee', 'out.txt'],
    ]);
    expect(tokensOf('a && b || c; d | e')).toHaveLength(5);
    expect(tokensOf('a &&')).toEqual([['a']]);
    // An open quote gives `undefined`, not an empty list: creation falls back to no segments,
    // deletion refuses the line.
    expect(tokensOf('a "b')).toBeUndefined();
    expect(tokensOf('cmd 2>&1 > log.txt')).toEqual([['cmd', '>', 'log.txt']]);
    expect(segmentReferences(['cmd', '>', 'log.txt', '2>err'])).toEqual({
      tokens: ['cmd'],
      redirectTargets: ['log.txt', 'err'],
    });
    // A redirection that can't be separated cleanly makes `shellDeletionTargets` give up on the
    // whole line.
    for (const tokens of [['cat', '<<EOF'], ['a>b'], ['a', '>']]) expect(segmentReferences(tokens)).toBeUndefined();
  });

  // In the `cd sub` row, `&&` proves the folder for `a`; after `;` the `cd` may have failed, so
  // relative `b` is dropped and absolute `/p/c` stays. `cp a` has one operand, hence no
  // destination.
  it.each<[string, string[]]>([
    ['echo "a && b" | tee out.txt', ['out.txt']],
    ['echo hi >out.txt 2>&1', ['out.txt']],
    ['echo hi > ~/x', []],
    ['cp a b dest; cp a', ['dest']],
    [
      'curl -sLo a.zip https://a.test/b; wget -q https://a.test/c.gz?d=e; curl -O https://a.test/d',
      ['a.zip', 'c.gz', 'd'],
    ],
    ['tar czf a.tgz src; unzip -o b.zip; zip -qr c.zip src; cc a.c -o a; grep -o b a.c', ['a']],
    ['mkdir -p x y\ntouch x/"z 1"', ['x', 'y', 'x/z 1']],
    ["cat > a.ts <<'END'\nif (it's > b) mkdir c\nEND\ntouch d # and e", ['a.ts', 'd']],
    ['cd sub && touch a; touch b /p/c', ['sub/a', 'c']],
    ['mkdir my\\ folder', ['my folder']],
  ])('%j makes %j', (command, made) => {
    expect(shellCreationTargets(command, '/p')).toEqual(made.map((name) => `/p/${name}`));
  });

  // The repeated `a` is reported once. `foo` appears because `findRemovals` keeps each word
  // without a dash before `-delete`. In `rm a && ls`, the segment that removes nothing voids the
  // answer for `a` too.
  it.each<[string, string[] | undefined]>([
    ['rm a && rm -f b a', ['/p/a', '/p/b']],
    ['find build -name foo -delete', ['/p/build', '/p/foo']],
    ['rm a 2>/dev/null', ['/p/a']],
    ...[
      'rm a && ls',
      'rm *.log',
      'rm "a',
      'rm',
      'rm a > b',
      'rm a\\ b',
      'rm a -- -b',
      './rm a',
      'rm a\nmake',
      'rm a/../b',
      'sudo rm a',
    ].map((command): [string, undefined] => [command, undefined]),
  ])('%j removes %j', (command, removed) => {
    expect(shellDeletionTargets(command, '/p')).toEqual(removed);
  });

  it('tells what a single command removes', () => {
    // `/s` and `/q` are dropped as switches of `rd`, yet `/x` stays a folder for `rm`. `undefined`
    // means no removal was recognised; `unknown` means one may happen at places that can't be
    // told.
    expect(
      [
        'rd /s /q build',
        'rm -rf /x',
        'rm -- -x',
        'git clean -fdx',
        'git -C x clean',
        'git clean -f :/',
        'git commit -m clean',
        'find x -exec rm y',
        'find x -name y',
        'ls',
      ].map((command) => destructiveSegmentRemovals(command.split(' '))),
    ).toEqual([
      ['build'],
      ['/x'],
      ['-x'],
      'working-directory',
      'unknown',
      'unknown',
      undefined,
      'unknown',
      undefined,
      undefined,
    ]);
  });

  it('recognises only a plain list of folders', () => {
    expect(['ls -la', 'ls "my dir" /x', 'ls -- -x'].map((command) => scratchListingPaths(command, '/p'))).toEqual([
      ['/p'],
      ['/p/my dir', '/x'],
      ['/p/-x'],
    ]);
    // Quotes that touch other text, as in `a"b"`, are refused rather than joined.
    for (const command of ['ls -R', 'ls --all', 'ls a"b"', 'ls ../x', 'ls ~', 'ls *', 'ls; id', 'ls "a', 'la', ''])
      expect(scratchListingPaths(command, '/p')).toBeUndefined();
  });

  it('reads tool calls and requests', () => {
    expect(agentCreationTargets('Write', { content: 'x', file_path: 'a' }, '/p')).toEqual(['/p/a']);
    expect(agentCreationTargets('Bash', { command: 'touch a' }, '/p')).toEqual(['/p/a']);
    const input = '*** Begin Patch\n*** Add File: b.ts\n+x\n*** Delete File: c.ts\n*** End Patch';
    expect(agentCreationTargets('apply_patch', { input }, '/p')).toEqual(['/p/b.ts']);
    expect(agentCreationTargets('file_change', { changes: [{ path: '/p/d' }] }, '/p')).toEqual(['/p/d']);
    expect(agentCreationTargets('mcp__notes__write', { path: 'a' }, '/p')).toEqual([]);
    expect(deletionTargets('delete-file', ['a', '/b'], [], '/p')).toEqual(['/p/a', '/b']);
    // One unreadable path spoils the request: `a` alone would resolve, but `$b` beside it leaves
    // no answer.
    for (const paths of [[], ['~/a'], ['a', '$b']]) expect(deletionTargets('delete', paths, [], '/p')).toBeUndefined();
    expect(deletionTargets('edit', ['a'], [], '/p')).toBeUndefined();
  });

  it('reads paths in the form of their system', () => {
    // A leading `..` is accepted because no named folder, possibly a link, comes before it.
    expect([
      resolveTarget('C:\\p', '..\\a'),
      resolveTarget('C:\\p', 'D:/b'),
      resolveTarget('C:\\p', '\\c'),
      resolveTarget('/p', 'a\\b'),
    ]).toEqual(['C:/a', 'D:/b', 'C:/c', undefined]);
    expect(scratchListingPaths('ls a/b', 'C:\\p')).toEqual(['C:\\p\\a\\b']);
  });
});
