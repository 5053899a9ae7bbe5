/*
 * Runs command lines through `commandSteps` and compares the complete list, so an effect too many
 * fails like one that is missing. The last four rows must come back as a single step with no
 * effect told.
 */
import { expect, test } from 'vitest';
import { commandSteps } from './command-steps.ts';

/**
 * Serves only as a path to measure against: `~/` counts as outside whatever stands here, while
 * `build` has to resolve within it.
 */
const project = '/home/maria/ledger';

test.each<[string, unknown]>([
  [
    'cd infra && rm -rf ~/.cache/fixtures; ls',
    [
      { text: 'cd infra' },
      {
        text: 'rm -rf ~/.cache/fixtures',
        effect: 'Deletes something outside this project',
        harm: ['~/.cache/fixtures'],
      },
      { text: 'ls', effect: 'Only reads' },
    ],
  ],
  ['rm -r build', [{ text: 'rm -r build', effect: 'Deletes files', harm: ['build'] }]],
  ['cat log | grep error || echo none', [{ text: 'cat log | grep error || echo none', effect: 'Only reads' }]],
  ['npm test && echo "a; b" > out', [{ text: 'npm test' }, { text: 'echo "a; b" > out', effect: 'Writes files' }]],
  // Nothing is hidden and nothing is claimed where the words could mean more.
  ['cat <<END | sh\nrm -rf /\nEND', [{ text: 'cat <<END | sh\nrm -rf /\nEND' }]],
  ['for f in *; do rm "$f"; done', [{ text: 'for f in *; do rm "$f"; done' }]],
  ['echo $(rm x) && ls', [{ text: 'echo $(rm x) && ls' }]],
  ['echo "open', [{ text: 'echo "open' }]],
])('%s', (command, steps) => {
  expect(commandSteps(command, project)).toEqual(steps);
});
