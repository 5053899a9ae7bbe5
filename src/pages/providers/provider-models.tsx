/*
 * Lists a provider's models, finds them by name or id, and opens one at a time for its settings.
 * Models have no store of their own: adding, editing and removing each write the provider's whole
 * list back through providers.change. The function passed there works from the list as it is at
 * that moment, not from the one last drawn. Only the fetch goes another way, through
 * addListedModels, and tells its outcome in a line above the list.
 */
import { ChevronDown, ChevronRight, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { THINKING_LEVEL_ORDER, parseThinkingLevel, thinkingPresets } from '../../lib/providers/thinking-levels.ts';
import { plainDigits } from '../../lib/formats/typed-number.ts';
import type {
  BaseUrlProvider,
  BaseUrlProviderModel,
  BaseUrlProviderModelInput,
} from '../../lib/types/providers/base-url-provider.ts';
import { Setting } from '../settings/setting.tsx';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { tokens } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import type { MarkName } from '../ui/mark.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { providerKey, providersOf } from './providers.ts';
import { SavedField } from '../settings/saved-field.tsx';

/** Gateways list hundreds; the rest is found by name. */
const MOST_SHOWN = 30;
/**
 * The levels a person can tick, in the order of THINKING_LEVEL_ORDER.
 */
const ALL_LEVELS = thinkingPresets(THINKING_LEVEL_ORDER);
/**
 * Stands in for a model that has no levels noted. It is shown through levelsOf, and written down
 * once thinking or a level is toggled.
 */
const USUAL_LEVELS = ['low', 'medium', 'high'];

export function ProviderModels({ provider }: { provider: BaseUrlProvider }) {
  const providers = providersOf(useWorkspace());
  // Undefined until the first fetch. The run mark also disables the button, so a second fetch
  // cannot start beside the first.
  const [fetched, setFetched] = useState<{ mark: MarkName; text: string }>();
  const [query, setQuery] = useState('');
  // Holds an id and not the model itself, so the open row shows fresh values after each save.
  const [openId, setOpenId] = useState<string>();
  const { models } = provider;
  // Id and name are searched as one text, without regard to case. A blank query matches
  // everything.
  const found = models.filter(({ id, name }) => `${id} ${name}`.toLowerCase().includes(query.trim().toLowerCase()));
  const fetchModels = () => {
    setFetched({ mark: 'run', text: 'Asking the provider' });
    // Both outcomes are handled in one call, so the run mark is always replaced once the promise
    // settles. An answer of 0 is told apart, as nothing new was listed.
    providers.addListedModels(provider).then(
      (added) =>
        setFetched({ mark: 'done', text: added ? `Added ${count(added, 'model')}.` : 'It lists no other model.' }),
      (error: unknown) => setFetched({ mark: 'fail', text: sentenceOf(error) }),
    );
  };
  const addModel = async (name: string) => {
    // Put first, so that it shows among the first thirty even at a gateway with hundreds.
    await providers.change(provider, (current) => ({ models: [{ name }, ...current.models] }));
    // Comes after the save, as the row does not exist before. It opens only if the id is the typed
    // name without its outer spaces.
    setOpenId(name.trim());
  };
  return (
    <section aria-label="Models">
      <DetailHeading title="Models" fact={models.length}>
        {(models.length > MOST_SHOWN || query) && (
          <input
            className="field find-model"
            aria-label="Find a model"
            placeholder="Find a model"
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
        )}
        <button type="button" className="quiet" disabled={fetched?.mark === 'run'} onClick={fetchModels}>
          <RefreshCw className="i" />
          Fetch models
        </button>
      </DetailHeading>
      {fetched && <StateLine mark={fetched.mark}>{fetched.text}</StateLine>}
      {found.slice(0, MOST_SHOWN).map((model) => {
        // Only one id is held, so opening a row closes the one before it.
        const isOpen = model.id === openId;
        const Chevron = isOpen ? ChevronDown : ChevronRight;
        return (
          <div key={model.id}>
            <button
              type="button"
              className="record model"
              aria-expanded={isOpen}
              onClick={() => setOpenId(isOpen ? undefined : model.id)}
            >
              <Chevron className="i" />
              <span className="cut">
                <b>{model.name}</b> {model.name !== model.id && <code>{model.id}</code>}
              </span>
              <span className="fact">{factsOf(model)}</span>
            </button>
            {isOpen && <ModelSettings provider={provider} model={model} />}
          </div>
        );
      })}
      {found.length > MOST_SHOWN && <p className="record fact">and {found.length - MOST_SHOWN} more</p>}
      <SavedField
        name="Add a model"
        of={providerKey(provider)}
        note="By the id that the provider knows it under."
        value=""
        onSave={addModel}
      />
    </section>
  );
}

/**
 * Unknown facts are left out: vision says something only when it is exactly false, since undefined
 * counts as seeing. A thinking model with no window and no vision gives “thinks, text only”.
 */
function factsOf({ contextWindow, reasoning, vision }: BaseUrlProviderModel): string {
  return [contextWindow && `${tokens(contextWindow)} context`, reasoning && 'thinks', vision === false && 'text only']
    .filter(Boolean)
    .join(', ');
}

function ModelSettings({ provider, model }: { provider: BaseUrlProvider; model: BaseUrlProviderModel }) {
  const workspace = useWorkspace();
  const providers = providersOf(workspace);
  // Gets the current model and returns just the fields to replace.
  type Change = (current: BaseUrlProviderModel) => Partial<BaseUrlProviderModelInput>;
  // Every other model is passed through untouched. The match is by id, which is why the shown name
  // can change freely.
  const save = (change: Change) =>
    providers.change(provider, ({ models }) => ({
      models: models.map((each) => (each.id === model.id ? { ...each, ...change(each) } : each)),
    }));
  // The counterpart for ticks and picks, which cannot show an error themselves.
  const set = (change: Change) => void workspace.notices.attempt(() => save(change));
  // Levels and default are saved in one patch, so that the default does not point to a level just
  // taken away.
  const toggleLevel = (level: string) =>
    set((current) => {
      // Read from the current model, not from the levels drawn, so two quick ticks build on each
      // other.
      const before = levelsOf(current);
      const levels = before.includes(level) ? before.filter((each) => each !== level) : [...before, level];
      // With low, medium and high and medium as the default, unticking medium leaves low and high,
      // and low becomes the default. Unticking high instead leaves medium in place.
      const kept = levels.find((each) => each === current.defaultThinkingLevel) ?? levels[0];
      return { thinkingPresets: thinkingPresets(levels), defaultThinkingLevel: parseThinkingLevel(kept) };
    });
  // Filters the current list by id, so models added meanwhile stay.
  const remove = () =>
    void workspace.notices.attempt(() =>
      providers.change(provider, ({ models }) => ({ models: models.filter(({ id }) => id !== model.id) })),
    );
  // For drawing only; toggleLevel works out its own.
  const levels = levelsOf(model);
  return (
    <div className="model-settings" role="group" aria-label={model.name}>
      <SavedField
        name="Shown as"
        of={`${providerKey(provider)} ${model.id}`}
        value={model.name}
        onSave={(name) => save(() => ({ name }))}
      />
      <SavedField
        name="Context window"
        of={`${providerKey(provider)} ${model.id}`}
        placeholder="Tokens"
        value={String(model.contextWindow ?? '')}
        onSave={(text) => save(() => ({ contextWindow: tokensOf(text) }))}
      />
      <SavedField
        name="Longest answer"
        of={`${providerKey(provider)} ${model.id}`}
        placeholder="Tokens"
        value={String(model.maxOutputTokens ?? '')}
        onSave={(text) => save(() => ({ maxOutputTokens: tokensOf(text) }))}
      />
      <div className="setting">
        <Tick checked={model.vision !== false} onChange={(vision) => set(() => ({ vision }))}>
          Sees pictures
        </Tick>
        <Tick
          checked={model.reasoning}
          onChange={(reasoning) =>
            set((current) => ({ reasoning, thinkingPresets: current.thinkingPresets ?? thinkingPresets(USUAL_LEVELS) }))
          }
        >
          Thinks
        </Tick>
        <span className="push" />
        <button type="button" className="quiet" onClick={remove}>
          Remove this model
        </button>
      </div>
      {model.reasoning && (
        <>
          <div className="setting levels" role="group" aria-label="Thinking levels">
            {ALL_LEVELS.map(({ id, label }) => (
              <Tick key={id} checked={levels.includes(id)} onChange={() => toggleLevel(id)}>
                {label}
              </Tick>
            ))}
          </div>
          <Setting name="Begins with">
            <Pick
              label="Begins with"
              className="pick boxed"
              choices={thinkingPresets(levels).map(({ id, label }) => ({ value: id, label }))}
              value={model.defaultThinkingLevel ?? ''}
              onChange={(level) => set(() => ({ defaultThinkingLevel: parseThinkingLevel(level) }))}
            />
          </Setting>
        </>
      )}
    </div>
  );
}

/**
 * An empty list stays empty here; only a missing one falls back to the usual levels.
 */
const levelsOf = ({ thinkingPresets: presets }: BaseUrlProviderModel): string[] =>
  presets?.map(({ id }) => id) ?? USUAL_LEVELS;

/**
 * Turns “128,000” or “128 000” into 128000. Zero, a leading zero, a sign or a fraction is refused
 * with a sentence for the field.
 */
function tokensOf(text: string): number | undefined {
  const digits = plainDigits(text).replace(/[\s,_]/g, '');
  // Tested before the pattern, which would refuse it. An emptied field means no limit is noted,
  // and undefined then overwrites the old number in save.
  if (digits === '') return undefined;
  if (!/^[1-9]\d*$/.test(digits)) throw new Error('Write a whole number of tokens, such as 128000.');
  return Number(digits);
}
