import { Braces } from 'lucide-react';
import type { Command, Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { placeOfThread } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { typeAhead } from '../ui/type-ahead.ts';
import { ideOf, type ConnectedEditor } from './ide.ts';

const hasEditor = (workspace: Workspace): boolean => ideOf(workspace).editor.get() !== null;

const editorCommand = (
  id: string,
  title: string,
  keys: string,
  also: string,
  run: (editor: ConnectedEditor) => void,
): Command => ({
  id,
  title,
  keys,
  also,
  when: hasEditor,
  run: (workspace) => {
    const editor = ideOf(workspace).editor.get();
    if (editor) run(editor);
  },
});

export const ide: Feature = {
  settingsPages: [
    {
      id: 'ide',
      name: 'IDE Mode',
      about: 'What completes and checks code in Files',
      icon: Braces,
      Page: later(async () => (await import('./servers-page.tsx')).ServersPage),
      settings: [
        { name: 'Add a language server', also: 'lsp typescript svelte python go php rust css html json tailwind' },
      ],
    },
  ],
  commands: [
    {
      title: 'Switch IDE Mode on or off for this project',
      also: 'language servers completion editor',
      when: (workspace) => workspace.currentThread() !== undefined,
      run: (workspace) => {
        const thread = workspace.currentThread();
        if (thread) ideOf(workspace).toggle(placeOfThread(thread));
      },
    },
    editorCommand('ide-definition', 'Go to the definition', 'F12', 'jump declaration', (it) => it.goToDefinition()),
    editorCommand('ide-references', 'Find all references', 'Shift F12', 'usages', (it) => it.findReferences()),
    editorCommand('ide-explain', 'Explain the word at the cursor', 'Shift F1', 'hover documentation type', (it) =>
      it.explain(),
    ),
    editorCommand('ide-fixes', 'Fixes at the cursor', 'Alt Enter', 'quick fix import refactor', (it) => it.showFixes()),
    {
      id: 'ide-search',
      title: 'Search the text of the project',
      keys: 'Mod Shift F',
      also: 'grep find in files',
      when: hasThread,
      run: (workspace) => {
        typeAhead();
        if (!document.querySelector('.files-pane')) workspace.navigation.openDock('files');
        ideOf(workspace).openSearch();
      },
    },
  ],
};
