/*
 * Shows a card for pictures that could not be described and turns each of its buttons into an
 * action for waiting.settlePicture. The model chosen here stays in local state and travels with
 * whichever action is taken, while busy is set until that call settles. Choosing another picture
 * first asks the app for a path and then takes the same route as the other actions.
 */
import { useState } from 'react';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { ImageDescriptorAction, ImageDescriptorCard } from '../../lib/types/tools/image-descriptor.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { ModelChoice } from '../settings/model-choice.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { CardFrame } from './card-frame.tsx';
import { Deadline } from './deadline.tsx';

/** The thread's model reads pictures in the words of another, and that one failed. */
export function PictureCard({ card, thread, focus }: { card: ImageDescriptorCard; thread: Thread; focus: boolean }) {
  const { api, notices, waiting } = useWorkspace();
  const [busy, setBusy] = useState(false);
  const [chosen, setChosen] = useState<AgentModelSelection>();
  // A retry needs a model: the one chosen here, or else the card's own selection. With neither,
  // both the button and Enter do nothing.
  const cannotRetry = busy || !(chosen ?? card.selection);
  const settle = (action: ImageDescriptorAction, path?: string) => {
    setBusy(true);
    // The finally clears busy on success and on failure alike, so a card that stays on the page
    // can be used again.
    void waiting.settlePicture(thread, card, action, { path, model: chosen }).finally(() => setBusy(false));
  };
  const pick = async () => {
    const path = await notices.attempt(() => api.invoke('dialog:pickImage'));
    // Without a path nothing is settled, and the card stays as it was.
    if (path) settle('pick_image', path);
  };
  const onKey = (key: string): boolean => {
    if (key === 'enter' && !cannotRetry) settle('retry');
    // Enter counts as handled even when no retry is possible, and other keys are handed back as
    // not handled.
    return key === 'enter';
  };
  return (
    <CardFrame
      mark="question"
      label="Picture"
      title={card.imageCount > 1 ? 'The pictures could not be described' : 'The picture could not be described'}
      focus={focus}
      onKey={onKey}
      asked={
        <>
          <p className="why">{card.error}</p>
          <p className="why">
            {card.requestingModel?.modelId ?? 'This model'} sees no pictures itself. Another model can describe them.
          </p>
        </>
      }
    >
      <div className="answers">
        <ModelChoice
          label="Describes the picture"
          none={card.selection?.modelId ?? 'Choose a model that can see'}
          suits={(model) => model.attachment !== false}
          value={chosen}
          onChange={setChosen}
        />
      </div>
      <div className="answers">
        <button type="button" className="primary" disabled={cannotRetry} onClick={() => settle('retry')}>
          Try again<kbd>Enter</kbd>
        </button>
        <button type="button" className="plain" disabled={busy} onClick={() => settle('ignore')}>
          Go on without it
        </button>
        {card.imageId !== undefined && (
          <button type="button" className="quiet" disabled={busy} onClick={() => void pick()}>
            Choose another picture
          </button>
        )}
        <button type="button" className="quiet" disabled={busy} onClick={() => settle('false_positive')}>
          It does see pictures
        </button>
        <span className="push" />
        <Deadline expiresAt={card.expiresAt} end="Goes on without it" />
      </div>
    </CardFrame>
  );
}
