/*
 * Runs the delegation executor on in-memory experts with a runner that contacts no model.
 * `delegate` passes the listed assignments through the real `effectiveExperts`, and its runner
 * echoes the prompt, so an assertion on `output` shows the exact text that was sent. The first
 * test follows answers and takeover between experts; the table checks the wording of refusals and
 * failures, because that message is what the agent acts on.
 */
import { expect, test } from 'vitest';
import { effectiveExperts } from '../../../lib/design/experts.ts';
import type { AgentModelSelection, DesignAssignment } from '../../../lib/types/app-config.ts';
import { createDesignAssignmentExecutor } from './design-delegation.ts';

const model = (modelId: string) => ({ harnessId: 'codex', providerId: 'openai', modelId }) as AgentModelSelection;
/**
 * The padded instructions must come out as `Be brief.` ahead of the prompt, which pins the
 * trimming.
 */
const copy: DesignAssignment = {
  id: 'copy',
  label: 'Sharp Copy',
  instructions: ' Be brief. ',
  selection: model('one'),
};
const names: DesignAssignment = { id: 'names', label: 'Names', selection: model('two') };
/**
 * Carries a `mediaModel` but no `selection`, and is refused for producing an image before the
 * runner is called.
 */
const photo: DesignAssignment = { id: 'photo', label: 'Photos', produces: 'image', mediaModel: 'a/b' };
const place = { projectId: 'p', threadId: 't' };

/** The models named in `broken` don't answer; the others repeat what they were asked. */
function delegate(assignments: DesignAssignment[], broken: string[] = [], choice: 'all' | 'off' = 'all') {
  const execute = createDesignAssignmentExecutor({
    experts: async () => effectiveExperts(assignments, { choice }),
    async run({ selection, prompt }) {
      // The executor puts the label and id in front of this text, as in `Sharp Copy (copy): one is
      // away`.
      if (broken.includes(selection.modelId)) throw new Error(`${selection.modelId} is away`);
      return { text: prompt, harnessId: 'codex', providerId: 'openai', modelId: selection.modelId };
    },
  });
  return (assignment: string) => execute('delegate', { assignment, prompt: 'A headline' }, place);
}

test('an expert answers by id, label or handle, and another of its craft takes over for it', async () => {
  for (const name of ['copy', 'sharp copy', 'sharp-copy'])
    await expect(delegate([copy, names])(name)).resolves.toMatchObject({
      assignment: 'copy',
      model: 'codex/openai/one',
      output: 'Be brief.\n\nA headline',
    });
  // `photo` comes first in the list yet is passed over, since it produces an image while `copy`
  // and `names` both default to text. `names` has no instructions, so its output is the bare
  // prompt.
  await expect(delegate([photo, copy, names], ['one'])('copy')).resolves.toMatchObject({
    assignment: 'names',
    output: 'A headline',
    fell_back_from: ['Sharp Copy (copy): one is away'],
  });
});

// Building a row only creates the closure; the delegation itself starts in the test body.
test.each([
  [
    'a name nobody has',
    delegate([copy]),
    'tone',
    /There is no expert named "tone"\. The user assigned `copy` \(Sharp Copy\)/,
  ],
  ['no expert', delegate([]), 'copy', /^No expert is assigned yet/],
  ['muted experts', delegate([copy], [], 'off'), 'copy', /^The user turned the experts off/],
  ['a generator', delegate([photo]), 'photo', /Call the `generate` operation with kind "image"/],
  [
    'the only model fails',
    delegate([copy], ['one']),
    'copy',
    /^The model assigned to "Sharp Copy" did not answer\. .*one is away$/,
  ],
  [
    'all models fail',
    delegate([copy, names], ['one', 'two']),
    'copy',
    /^Every model .* failed\. .*one is away; .*two is away$/,
  ],
])('%s: the agent is told what to do', async (_case, ask, name, message) => {
  await expect(ask(name)).rejects.toThrow(message);
});
