/*
 * Shows what reaches a thread: the memory that applies to it, the offers that still wait for the
 * reader's word, and the layers of its system prompt. Entries are read for the whole project and
 * then narrowed here to the thread's owners and model, while offers and layers are asked for by
 * thread. All three reads take the version of the remembered store, so a change there refreshes
 * them together. Both kinds of memory open in the settings by their id.
 */
import './memory.css';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { DEFAULT_AGENT_ID } from '../../lib/agents.ts';
import { entryAppliesToContext, memoryContextOf, memoryOwnersOf } from '../../lib/memory/memory-scopes.ts';
import { modelKey } from '../../lib/providers/model-key.ts';
import { isPromptPlaceholder, type PromptLayer } from '../../lib/types/prompt-layer.ts';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Mark } from '../ui/mark.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { AddMemoryDialog } from './add-memory-dialog.tsx';
import { MemoryOffLine } from './memory-off-line.tsx';
import { placeName } from './memory-words.ts';
import { rememberedOf } from './remembered.ts';

/** What the thread's next turn is told: the memory that reaches it, and all of its system prompt. */
export function ContextMemory({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { api, navigation, settings } = workspace;
  const remembered = rememberedOf(workspace);
  const version = useStore(remembered.version);
  const config = useStore(settings.config)?.memory;
  const [isAdding, setAdding] = useState(false);
  // A thread may have no settings at all, hence the empty object; the harness then falls back to
  // the default agent, while provider and model stay undefined.
  const { id, projectId, settings: { harnessId = DEFAULT_AGENT_ID, providerId, modelId } = {} } = thread;
  const kept = useAnswer(projectId, () => api.invoke('memory:getMergedEntries', projectId), version);
  // A failed read looks the same as no offers, as only the value is taken. The two other reads
  // show their failure.
  const offers = useAnswer(id, () => remembered.offersOf(thread), version)?.value ?? [];
  // The thread's id stays the same when its agent, model or the memory switches change, so these
  // are put in the version to have the layers read again.
  const layers = useAnswer(
    id,
    () => api.invoke('memory:getLayers', projectId, id),
    `${version} ${harnessId} ${providerId} ${modelId} ${config?.enabled} ${config?.chatEnabled}`,
  );
  const context = memoryContextOf(memoryOwnersOf(thread));
  // Needs both provider and model; with one of them missing, entries are matched without a model.
  const model = providerId && modelId ? modelKey(harnessId, providerId, modelId) : undefined;
  // Chats outside a project are kept under the inbox project and have a switch of their own.
  // Before the config is read, memory counts as on, so the line that it is off does not flash up.
  const isOn = !config || (projectId === INBOX_PROJECT_ID ? config.chatEnabled : config.enabled);
  // Switching memory off empties the entries but not the offers, which are still listed and
  // counted: 2 offers and 5 entries show 7 when on and 2 when off.
  const entries = isOn ? (kept?.value ?? []).filter((entry) => entryAppliesToContext(entry, context, model)) : [];
  return (
    <>
      <section className="context-memory" aria-label="Memory">
        <div className="label">
          <h2>Memory</h2>
          {kept?.value && <span className="fact">{entries.length + offers.length}</span>}
          <span className="push" />
          <button type="button" className="quiet small" onClick={() => setAdding(true)}>
            <Plus className="i" />
            Add
          </button>
        </div>
        {!isOn && <MemoryOffLine>Agents are told nothing of it here.</MemoryOffLine>}
        {kept?.failure !== undefined && <FailedAnswer of={kept} />}
        {isOn && kept?.value && entries.length + offers.length === 0 && (
          <p className="dim">Nothing yet. What you want every time is offered here once you have said it.</p>
        )}
        {[...offers, ...entries].map((each) => {
          // Offers and entries are mixed in one list and told apart by this field alone. An entry
          // that gained a `status` would be shown as waiting.
          const isOffer = 'status' in each;
          return (
            <button
              key={each.id}
              type="button"
              className="item two"
              title={each.content}
              onClick={() => navigation.openSettings('memory', each.id)}
            >
              <Mark name={isOffer ? 'review' : 'done'} label={isOffer ? 'Waits for your word' : 'Remembered'} />
              <span className="name">{each.label}</span>
              <span className="fact">{placeName(workspace, each)}</span>
              <span className="under">{each.content}</span>
            </button>
          );
        })}
      </section>
      <section className="context-memory" aria-label="Prompt">
        <div className="label">
          <h2>What the agent is told</h2>
          {layers?.value && (
            <span className="fact">{tokens(layers.value.filter(({ content }) => !isPromptPlaceholder(content)))}</span>
          )}
        </div>
        {layers?.failure !== undefined && <FailedAnswer of={layers} />}
        {layers?.value?.map((layer) => (
          <Layer key={layer.title} layer={layer} />
        ))}
      </section>
      {isAdding && <AddMemoryDialog projectId={projectId} onClose={() => setAdding(false)} />}
    </>
  );
}

function Layer({ layer }: { layer: PromptLayer }) {
  // `defaultOpen` counts only when the layer is first drawn. The parent keys layers by title, so
  // one that is read again under the same title stays as the reader left it.
  const [isOpen, setOpen] = useState(layer.defaultOpen);
  // A layer is left out for either of two reasons: it is flagged to be skipped, or its content is
  // a mere placeholder. It can still be opened and read.
  const isSent = !layer.skipInPrompt && !isPromptPlaceholder(layer.content);
  return (
    <>
      <button type="button" className="item" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <Mark name={isSent ? 'done' : 'todo'} label={isSent ? 'Part of the prompt' : 'Not sent'} />
        <span className="name">{layer.title}</span>
        <span className="fact">{isSent ? tokens([layer]) : 'Nothing'}</span>
      </button>
      {isOpen && <div className="prompt-layer">{layer.content}</div>}
    </>
  );
}

/**
 * Adds up the estimates that come with the layers, without counting anything itself: layers of 120
 * and 30 make 150, and no layers make 0. Being a `const`, it may stand below the components
 * because they call it only when they draw.
 */
const tokens = (layers: readonly PromptLayer[]): string =>
  count(
    layers.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0),
    'token',
  );
