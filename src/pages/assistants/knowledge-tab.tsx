/*
 * Shows an assistant's instructions as a document with a history, and lets the reader edit the
 * current text or restore an earlier one. The chosen revision drives everything: without one, the
 * text is the live knowledge and can be edited; with one, its text is fetched and the bar offers
 * to restore it. KnowledgeText settles which text there is and passes it to the document together
 * with a line about loading or failure. The text is then cut into parts by knowledgeParts.
 */
import '../planning/planning.css';
import { useState } from 'react';
import { assistantIsOrvo } from '../../lib/assistants/assistant.ts';
import type { Assistant, AssistantKnowledgeRevision } from '../../lib/types/assistant.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { EditSheet, EditText, useEditing } from '../planning/editing.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Document, type DocumentVersion } from '../ui/patterns/document.tsx';
import { Decide } from '../ui/patterns/frame.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { assistantsOf } from './assistants.ts';
import { MoreMenu } from './more-menu.tsx';
import { knowledgeParts } from './knowledge-parts.ts';

/**
 * Stands in the history for a revision that has no label of its own.
 */
const CAUSES = { setup: 'Set up', edit: 'Changed', restore: 'Restored' } as const;

/** The instructions that the assistant follows, as they are and as they were. */
export function KnowledgeTab({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const assistants = assistantsOf(workspace);
  const { id, name, knowledge, knowledgeUpdatedAt } = assistant;
  const history = useAnswer(id, () => api.invoke('assistant:listKnowledgeRevisions', id), knowledgeUpdatedAt);
  const revisions = history?.value ?? [];
  // Holds a revision's id, while the document speaks of versions by sequence number. onVersion
  // translates between them, and a number that isn't found clears the choice.
  const [chosen, choose] = useState<string | null>(null);
  // The first revision is the one in force, so choosing it counts as no choice: the live text is
  // shown, and editing stays possible.
  const old = revisions.find((revision, index) => index > 0 && revision.id === chosen);
  // The update's own result is replaced by true, so that a saved text is reported by a truthy
  // value whatever the update resolves to.
  const editing = useEditing(`knowledge ${id}`, knowledge, (text) =>
    notices.attempt(() => assistants.update(id, { knowledge: text }).then(() => true)),
  );

  const restore = async ({ id: revisionId }: AssistantKnowledgeRevision) => {
    const restored = await notices.attempt(() => api.invoke('assistant:restoreKnowledgeRevision', id, revisionId));
    // Goes back to the newest only if the restored revision is still the chosen one. If the reader
    // picked another while the call ran, that choice stays.
    if (restored) choose((now) => (now === revisionId ? null : now));
  };
  // An earlier version takes the bar even if an edit has been begun; the editing bar returns once
  // the newest is shown.
  const bar = old ? (
    <Decide question="This is an earlier version." note="Restoring it keeps the newer ones in the history.">
      <button type="button" className="quiet" onClick={() => choose(null)}>
        Show the newest
      </button>
      <button type="button" className="primary" onClick={() => void restore(old)}>
        Restore it
      </button>
    </Decide>
  ) : (
    editing.bar
  );
  // The key mounts a fresh KnowledgeText for each version, so nothing held for one is carried over
  // to the next.
  return (
    <KnowledgeText key={old?.id} assistantId={id} revision={old} knowledge={knowledge}>
      {(text, state) => (
        <Document
          title={`What ${name} knows`}
          lead={state}
          parts={knowledgeParts(text).map((part, index) => ({
            id: String(index),
            title: part.title || 'In short',
            body: part.text ? <Markdown text={part.text} /> : <p className="nothing">Nothing stands here.</p>,
          }))}
          notes={[]}
          versions={revisions.map(versionOf)}
          version={old?.sequence ?? revisions[0]?.sequence ?? 0}
          onVersion={(version) => choose(revisions.find(({ sequence }) => sequence === version)?.id ?? null)}
          pane={history?.failure !== undefined && <FailedAnswer of={history} />}
          actions={
            <>
              {editing.content === null && !old && (
                <>
                  <button type="button" className="quiet" onClick={editing.begin}>
                    Edit
                  </button>
                  {/* Orvo can't write its own instructions. */}
                  {!assistantIsOrvo(assistant) && (
                    <button type="button" className="plain" onClick={() => void assistants.openSetup(assistant)}>
                      Change it by talking
                    </button>
                  )}
                </>
              )}
              <MoreMenu assistant={assistant} />
            </>
          }
          editor={
            editing.content === null ? undefined : (
              <EditSheet>
                <EditText label="Instructions" heading lines={24} value={editing.content} onChange={editing.change} />
              </EditSheet>
            )
          }
          bar={bar}
        />
      )}
    </KnowledgeText>
  );
}

/** An earlier version is read when it is shown. */
function KnowledgeText({
  assistantId,
  revision,
  knowledge,
  children,
}: {
  assistantId: string;
  /**
   * Undefined stands for the live text, which needs no fetch.
   */
  revision: AssistantKnowledgeRevision | undefined;
  knowledge: string;
  /**
   * Receives the text and a line on its state. While the text is loading or couldn't be had it is
   * empty, which gives a document without parts below that line.
   */
  children: (text: string, state: React.ReactNode) => React.ReactNode;
}) {
  const { api } = useWorkspace();
  // The hook has to run on each render, so the case without a revision is settled inside it: it
  // resolves to null and makes no call.
  const answer = useAnswer(revision?.id ?? '', async () =>
    revision ? api.invoke('assistant:getKnowledgeRevision', assistantId, revision.id) : null,
  );
  // Comes before the checks of the answer, so the live text never waits for one.
  if (!revision) return children(knowledge, undefined);
  if (!answer) return children('', <WorkingLine>Reading this version</WorkingLine>);
  if (answer.failure !== undefined) return children('', <FailedAnswer of={answer} />);
  // An answer without a value means that the revision is gone, which is told apart from a call
  // that failed. A revision that has no knowledge in it is shown as empty text.
  return answer.value
    ? children(answer.value.knowledge ?? '', undefined)
    : children('', <StateLine mark="stop">This version is no longer kept.</StateLine>);
}

/**
 * Relies on the revisions standing newest first, since the index alone decides which is marked as
 * in force. A revision without a label, caused by a restore, reads "Restored" followed by its
 * count of lines.
 */
function versionOf(
  { sequence, cause, label, lines, createdAt }: AssistantKnowledgeRevision,
  index: number,
): DocumentVersion {
  return {
    version: sequence,
    mark: 'done',
    markLabel: index ? 'An earlier version' : 'In force',
    time: createdAt,
    under: `${label ?? CAUSES[cause]}, ${count(lines, 'line')}`,
  };
}
