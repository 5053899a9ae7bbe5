import { useState } from 'react';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { List } from '../ui/patterns/list.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { rememberedOf } from './remembered.ts';

const SHARED = 'shared';
const MarkdownEditor = later(async () => (await import('./markdown-editor.tsx')).MarkdownEditor);

/** The files themselves, for whoever would rather write than click. */
export function FilesTab() {
  const workspace = useWorkspace();
  const projects = useStore(workspace.projects.list) ?? [];
  const [place, choose] = useState(SHARED);
  const projectId = place === SHARED ? undefined : place;
  const remembered = rememberedOf(workspace);
  const version = useStore(remembered.version);
  const answer = useAnswer(place, () => workspace.api.invoke('memory:getRaw', projectId), version);
  const groups = [
    {
      items: [
        { id: SHARED, name: 'Everywhere' },
        { id: INBOX_PROJECT_ID, name: 'Chats' },
        { id: ASSISTANT_SPACE_ID, name: 'Assistants' },
      ],
    },
    { name: 'Projects', items: projects.map(({ id, name }) => ({ id, name })) },
  ];
  return (
    <List label="Memory files" search groups={groups} chosen={place} onChoose={choose}>
      {!answer && <WorkingLine>Reading the file</WorkingLine>}
      {answer?.failure !== undefined && <StateLine mark="fail">{answer.failure}</StateLine>}
      {answer?.value !== undefined && (
        <MarkdownEditor
          key={place}
          id={place}
          saved={answer.value}
          onSave={(markdown) => remembered.saveText(markdown, projectId)}
        />
      )}
    </List>
  );
}
