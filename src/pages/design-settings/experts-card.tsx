/*
 * Puts a thread's open experts question on a card and passes the reader's choice back.
 * ExpertsOffer watches the workspace's open questions and renders ExpertsCard while one stands for
 * its thread. The card names each expert with the model that modelOf finds for it, and gives the
 * choice and the tick to questions.answer in one call.
 */
import { Fragment, useState } from 'react';
import type { ExpertState, ExpertSummary } from '../../lib/types/expert.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { CardFrame } from '../cards/card-frame.tsx';
import { useCatalogs } from '../settings/model-choice.tsx';
import { findModel, type Catalogs } from '../state/catalogs.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Tick } from '../ui/tick.tsx';
import { expertQuestionsOf } from './expert-questions.ts';

/** Stands at the end of a conversation while its first message waits for the answer. */
export function ExpertsOffer({ thread }: { thread: Thread }) {
  // Undefined while this thread has no open question, and then nothing is drawn. The signature
  // serves as the card's key, so a state with another signature starts a fresh card with its tick
  // cleared.
  const state = useSelected(expertQuestionsOf(useWorkspace()).open, (open) => open.get(thread.id));
  return state && <ExpertsCard key={state.signature} thread={thread} state={state} />;
}

function ExpertsCard({ thread, state }: { thread: Thread; state: ExpertState }) {
  const questions = expertQuestionsOf(useWorkspace());
  const catalogs = useCatalogs();
  const [silent, setSilent] = useState(false);
  const [busy, setBusy] = useState(false);
  const answer = (choice: 'all' | 'off') => {
    // Both buttons stay disabled until the answer settles, so a second click can't send another
    // choice meanwhile. They are freed after a failure, too.
    setBusy(true);
    void questions.answer(thread, { choice, silent }).finally(() => setBusy(false));
  };
  return (
    <CardFrame
      mark="question"
      label="Experts"
      title="May your experts help in this thread?"
      focus
      asked={
        <>
          <dl className="facts">
            {state.experts.map((expert) => (
              <Fragment key={expert.id}>
                <dt>{expert.craftLabel}</dt>
                <dd>{[expert.label, modelOf(expert, catalogs)].join(', ')}</dd>
              </Fragment>
            ))}
          </dl>
          <p className="fact">Your message is sent when you have chosen.</p>
        </>
      }
    >
      <Tick checked={silent} onChange={setSilent}>
        Don’t ask again in this thread
      </Tick>
      <div className="answers">
        <button type="button" className="primary" disabled={busy} onClick={() => answer('all')}>
          Use them
        </button>
        <button type="button" className="quiet" disabled={busy} onClick={() => answer('off')}>
          Not in this thread
        </button>
      </div>
    </CardFrame>
  );
}

/** What does the work, as people call it. */
export function modelOf(
  { selection, mediaModel }: Pick<ExpertSummary, 'selection' | 'mediaModel'>,
  catalogs: Catalogs,
): string {
  // A selection wins over the media model. If the catalogs don't know the selected model, its
  // plain id stands in for the name.
  return selection ? (findModel(catalogs, selection)?.name ?? selection.modelId) : (mediaModel ?? '');
}
