/*
 * Builds the menu entries for one assistant from its present state. Most entries call the
 * assistants store directly; renaming and styling set its edited value, which the dialogs react
 * to, and deletion first asks for confirmation through the workspace. The entries are a snapshot:
 * labels, disabled states and positions hold for the assistant and order they were built from.
 */
import { assistantIsBuiltin, assistantIsOrvo, assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { showKeys } from '../state/shortcuts.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { endingWork } from '../threads/ending-work.ts';
import { assistantsOf } from './assistants.ts';

export const UP = 'Mod Shift ArrowUp';
export const DOWN = 'Mod Shift ArrowDown';

/** What can be done with an assistant, in its menus and in the palette. */
export function assistantEntries(workspace: Workspace, assistant: Assistant): MenuEntry[] {
  const assistants = assistantsOf(workspace);
  const { id, pinned, paused } = assistant;
  // Until its knowledge is complete, an assistant can't be given a task, run, paused or resumed.
  // Changing it by talking stays open, as do naming, moving and archiving.
  const isReady = assistantKnowledgeComplete(assistant);
  // Returns the handler and doesn't run it, so that building the menu opens no dialog.
  const edit = (kind: 'rename' | 'look') => () => assistants.edited.set({ id, kind });
  const look = { label: 'Colour and icon…', run: edit('look') };
  // Leaves early with a short list: this one can't be renamed, paused, pinned, moved, archived or
  // deleted from here.
  if (assistantIsOrvo(assistant))
    return [
      { label: 'New conversation', run: () => void assistants.newOrvoConversation() },
      { label: 'How Orvo works', run: () => workspace.navigation.openPage('assistant', id) },
      { ...look, apart: true },
    ];
  return [
    { label: 'New task', disabled: !isReady, run: () => void assistants.talk(assistant) },
    { label: 'Run now', disabled: !isReady, run: () => void assistants.runNow(assistant) },
    {
      label: paused ? 'Resume' : 'Pause',
      disabled: !isReady,
      // Flips the value the label was chosen from, so the action matches what the user read.
      run: () => void assistants.change(id, { paused: !paused }),
    },
    { label: 'Change it by talking', run: () => void assistants.openSetup(assistant) },
    { label: 'Name and purpose…', keys: 'F2', apart: true, run: edit('rename') },
    look,
    { label: pinned ? 'Unpin' : 'Pin', run: () => void assistants.setPinned(assistant, !pinned) },
    ...places(workspace, assistant),
    { label: 'Archive', apart: true, run: () => void assistants.archive(assistant) },
    ...(assistantIsBuiltin(assistant)
      ? []
      : [
          {
            label: 'Delete…',
            // Left out for builtin assistants, which can be archived but not deleted here.
            run: () => void askDeletion(workspace, assistant),
          },
        ]),
  ];
}

/**
 * Gathers the assistant's threads, because the question should also say what work would end with
 * them. That text is awaited, so the question appears a moment after the click.
 */
async function askDeletion(workspace: Workspace, assistant: Assistant): Promise<void> {
  const its = [...workspace.threads.all.get().values()].filter(({ assistantId }) => assistantId === assistant.id);
  workspace.asked.set({
    title: `Delete ${assistant.name}?`,
    text: [
      ...(await endingWork(workspace, its)),
      'Its instructions, tasks, runs and reports go for good, and so do all files in its own folder.',
    ].join(' '),
    confirm: 'Delete',
    // Nothing is deleted before this runs on confirmation.
    run: () => void assistantsOf(workspace).delete(assistant),
  });
}

function places(workspace: Workspace, assistant: Assistant): MenuEntry[] {
  const assistants = assistantsOf(workspace);
  const { platform } = workspace.api.windowInfo;
  // The neighbours include the assistant itself, so its own index tells whether it is first or
  // last.
  const around = assistants.around(assistant);
  const at = around.findIndex(({ id }) => id === assistant.id);
  // Positions are counted without the assistant itself. With A, B, C, D and B being moved, at is 1
  // and the others are A, C, D. Below A has index 0, which equals at - 1, and is disabled because
  // B is there already. Below C has index 1 and moves B to position 2, giving A, C, B, D.
  const others = around.filter(({ id }) => id !== assistant.id);
  // Alone among its neighbours it has nowhere to go, so the whole submenu is left out.
  if (!others.length) return [];
  return [
    {
      label: 'Move to',
      entries: [
        {
          label: 'One up',
          keys: showKeys(UP, platform),
          disabled: at === 0,
          run: () => void assistants.step(assistant, -1),
        },
        {
          label: 'One down',
          keys: showKeys(DOWN, platform),
          disabled: at === around.length - 1,
          run: () => void assistants.step(assistant, 1),
        },
        { label: 'The top', apart: true, disabled: at === 0, run: () => void assistants.moveTo(assistant, 0) },
        ...others.map(({ name }, index) => ({
          label: `Below ${name}`,
          key: index,
          disabled: index === at - 1,
          run: () => void assistants.moveTo(assistant, index + 1),
        })),
      ],
    },
  ];
}
