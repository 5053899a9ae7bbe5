/*
 * Edits the order in which an assistant's models are tried. The primary model and its fallbacks
 * are laid into one array of local state, where the position is the rank. Choosing, moving up,
 * removing and adding put a new array in its place, and nothing reaches the assistant until Save
 * splits the array again.
 */
import { ArrowUp, Plus, X } from 'lucide-react';
import { useState } from 'react';
import type { Assistant, AssistantModelSelection } from '../../lib/types/assistant.ts';
import { ModelChoice } from '../settings/model-choice.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { assistantsOf, modelOf } from './assistants.ts';

/**
 * Limits adding alone: a stored list that is already longer is still shown whole.
 */
const MOST_MODELS = 6;

/** The model that runs the assistant, and those that take over when one fails. */
export function ModelsDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  const { primary, fallbacks = [] } = assistant.agents ?? {};
  // An undefined entry is a row without a choice yet. An assistant without agents starts as
  // [undefined], so there is a first row to fill, and that row offers no Remove.
  const [models, setModels] = useState<readonly (AssistantModelSelection | undefined)[]>([primary, ...fallbacks]);
  const save = () => {
    // Rows left empty are dropped: [A, undefined, B] is saved as primary A with fallbacks [B]. An
    // empty first row, which moving an empty one up can bring about, keeps Save from being ready.
    const [first, ...others] = models;
    return assistants.update(assistant.id, {
      agents: { ...(first && { primary: first }), fallbacks: others.filter((model) => model !== undefined) },
    });
  };
  return (
    <FormDialog
      title={`Models of ${assistant.name}`}
      confirm="Save"
      ready={models[0] !== undefined}
      onSubmit={save}
      onClose={onClose}
    >
      {models.map((model, index) => (
        <div key={index} className="line">
          <span>{index ? 'Then' : 'First'}</span>
          <span className="do" onClickCapture={dropSecondClick}>
            <ModelChoice
              label={index ? `Model ${index + 1}` : 'First model'}
              none="Choose a model"
              value={model}
              onChange={(chosen) => setModels(models.with(index, modelOf(chosen)))}
            />
            {index > 0 && (
              <>
                <IconButton
                  label={`Try model ${index + 1} earlier`}
                  icon={ArrowUp}
                  title="Try it earlier"
                  onClick={() => setModels(models.with(index - 1, model).with(index, models[index - 1]))}
                />
                <IconButton
                  label={`Remove model ${index + 1}`}
                  icon={X}
                  title="Remove"
                  onClick={() => setModels(models.toSpliced(index, 1))}
                />
              </>
            )}
          </span>
        </div>
      ))}
      {models.length < MOST_MODELS && (
        <button type="button" className="quiet" onClick={() => setModels([...models, undefined])}>
          <Plus className="i" />
          Add one that takes over
        </button>
      )}
      <p className="fact">When a model can’t answer, its run goes on with the next one.</p>
    </FormDialog>
  );
}
