import { assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import type { Command, Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { assistantEntries } from './assistant-entries.ts';
import { assistantsOf } from './assistants.ts';

/** Helpers that the user sets up once, and Orvo, who hands work on to them. */
export const assistants: Feature = {
  ThreadsSection: later(async () => (await import('./assistants-section.tsx')).AssistantsSection, { ahead: true }),
  Overlay: later(async () => (await import('./assistant-dialogs.tsx')).AssistantDialogs),
  pages: [
    {
      id: 'assistant',
      keepsThreads: true,
      Page: later(async () => (await import('./assistant-page.tsx')).AssistantPage, { ahead: true }),
    },
  ],
  commands: [
    {
      title: 'New assistant',
      also: 'set up schedule agent helper',
      run: (workspace) => assistantsOf(workspace).begun.set(true),
    },
  ],
  commandsNow: (workspace) =>
    (assistantsOf(workspace).list.get()?.value ?? []).flatMap((assistant) => [
      {
        title: assistant.name,
        where: 'Assistant',
        also: `open ${assistant.description ?? ''}`,
        run: () => assistantsOf(workspace).open(assistant),
      },
      ...(assistantKnowledgeComplete(assistant)
        ? [
            {
              title: `${assistant.name}: Knowledge`,
              where: 'Assistant',
              also: 'instructions history versions',
              run: () => workspace.navigation.openPage('assistant', `${assistant.id} knowledge`),
            },
          ]
        : []),
      ...ofMenu(assistant.name, assistantEntries(workspace, assistant)),
    ]),
};

function ofMenu(name: string, entries: readonly MenuEntry[]): Command[] {
  return entries.flatMap(({ label, disabled, entries: further, run }) => {
    if (further)
      return ofMenu(name, further).map((command) => ({
        ...command,
        title: command.title.replace(': ', `: ${label} `),
      }));
    return run && !disabled ? [{ title: `${name}: ${label}`, where: 'Assistant', run: () => run() }] : [];
  });
}
