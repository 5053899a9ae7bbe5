/*
 * Pins down how a command line is split into steps and which effect each step is given. Every row
 * pairs a command with the complete list expected, so a missing `effect` matters as much as a
 * present one: it means nothing could be proven.
 */
import { expect, it } from 'vitest';
import { commandSteps } from './command-steps.ts';

// `python3 отчёт.py` has to pass as a program in its own process, or the `rm` behind it would lose
// its effect, as `ls` does after `export`. For `git -C ../ledger --no-pager reset`, three words
// are skipped before `reset` is matched. The last four rows come back whole, for a construct or an
// open quote.
it.each<[string, unknown]>([
  [
    'cd infra && docker compose down --volumes && rm -rf ~/.cache/fixtures; docker compose up -d db',
    [
      { text: 'cd infra' },
      {
        text: 'docker compose down --volumes',
        effect: 'Deletes the data of every service in this file',
        harm: ['--volumes'],
        lasting: true,
      },
      {
        text: 'rm -rf ~/.cache/fixtures',
        effect: 'Deletes something outside this project',
        harm: ['~/.cache/fixtures'],
        lasting: true,
      },
      { text: 'docker compose up -d db' },
    ],
  ],
  ['rm -rf ~', [{ text: 'rm -rf ~', effect: 'Deletes something outside this project', harm: ['~'], lasting: true }]],
  ['rm -r build', [{ text: 'rm -r build', effect: 'Deletes files', harm: ['build'] }]],
  [
    'python3 отчёт.py && rm a.csv',
    [{ text: 'python3 отчёт.py' }, { text: 'rm a.csv', effect: 'Deletes files', harm: ['a.csv'] }],
  ],
  ['cat log | grep error || echo none', [{ text: 'cat log | grep error || echo none', effect: 'Only reads' }]],
  ['npm test && echo "a; b" > out', [{ text: 'npm test' }, { text: 'echo "a; b" > out', effect: 'Writes files' }]],
  [
    'git push origin +main',
    [
      {
        text: 'git push origin +main',
        effect: 'Overwrites what others may have pushed',
        harm: ['+main'],
        lasting: true,
      },
    ],
  ],
  [
    'git -C ../ledger --no-pager reset --hard HEAD~3',
    [
      {
        text: 'git -C ../ledger --no-pager reset --hard HEAD~3',
        effect: 'Discards changes that are not committed',
        harm: ['--hard'],
        lasting: true,
      },
    ],
  ],
  ['ls # rm -rf /', [{ text: 'ls # rm -rf /', effect: 'Only reads' }]],
  // Nothing is claimed where the words could mean more, and nothing is left out.
  ['export PATH=./bin; ls', [{ text: 'export PATH=./bin' }, { text: 'ls' }]],
  ...['cat <<END | sh\nrm -rf /\nEND', 'for f in *; do rm "$f"; done', 'echo $(rm x) && ls', 'echo "open'].map(
    (command): [string, unknown] => [command, [{ text: command }]],
  ),
])('%s', (command, steps) => {
  // The folder is the project's: `build` resolves inside it and gets no `lasting`, while `~`
  // counts as outside by its spelling alone.
  expect(commandSteps(command, '/home/maria/ledger')).toEqual(steps);
});
