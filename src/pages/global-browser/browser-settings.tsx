/*
 * Draws the browser's part of the settings: the choice of search engine, the user's own engines,
 * and the buttons that clear history and site data. What is shown comes from the settings store,
 * and each change is written back there, so the lists redraw from the store and not from a local
 * copy. Local state is limited to whether the form for a new engine is open and what is typed in
 * it. The chosen engine and the list of custom ones are kept in step by changing both in one
 * write.
 */
import { useState } from 'react';
import {
  browserSearchEngines,
  DEFAULT_BROWSER_SEARCH_ENGINE_ID,
  findBrowserSearchEngine,
  normalizeBrowserSearchUrlTemplate,
} from '../../lib/browser/search-engines.ts';
import { SettingsAt } from '../settings/setting-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { askToClearHistory } from './library-sheets.tsx';
import { askToClearBrowser } from './tab-menus.ts';
import { isSecondClick } from '../ui/second-click.ts';

export function BrowserSettings() {
  const workspace = useWorkspace();
  const { settings } = workspace;
  const config = useStore(settings.config);
  const [isAdding, setAdding] = useState(false);
  // The config is null until it is there. This return has to stay below the hooks, which React
  // needs to run in the same order at every drawing.
  if (!config) return null;
  const { browserSearchEngine: chosen, browserCustomSearchEngines: custom } = config;
  // Works on the settings as they are at the change, not as last drawn, so two quick removals
  // don't bring each other's engine back. With engines a and b and a chosen, removing a leaves b
  // and falls back to the default; removing b leaves the choice alone, since spreading `false`
  // adds nothing.
  const remove = (id: string): void =>
    void settings.change((now) => ({
      browserCustomSearchEngines: now.browserCustomSearchEngines.filter((engine) => engine.id !== id),
      ...(id === now.browserSearchEngine && { browserSearchEngine: DEFAULT_BROWSER_SEARCH_ENGINE_ID }),
    }));
  // The picker shows the id of the engine that the lookup settles on, not the stored id itself. On
  // the remove buttons the second click of a double click is ignored: once the first has removed a
  // row, the next engine may have moved under the pointer and would go as well.
  return (
    <>
      <h2>Browser</h2>
      <Setting name="Search engine" note="For words in the address field, and for the search in a page's menu.">
        <Pick
          label="Search engine"
          className="pick boxed"
          value={findBrowserSearchEngine(chosen, custom).id}
          choices={browserSearchEngines(custom).map(({ id, name }) => ({ value: id, label: name }))}
          onChange={(browserSearchEngine) => void settings.change({ browserSearchEngine })}
        />
      </Setting>
      {custom.map(({ id, name, searchUrlTemplate }) => (
        <Setting key={id} name={name} note={searchUrlTemplate}>
          <button
            type="button"
            className="quiet"
            aria-label={`Remove ${name}`}
            onClick={(event) => !isSecondClick(event) && remove(id)}
          >
            Remove
          </button>
        </Setting>
      ))}
      <Setting name="Your own search engines">
        <button type="button" className="plain" onClick={() => setAdding(true)}>
          Add a search engine
        </button>
      </Setting>
      <SettingsAt place="general/browser" />
      <Setting name="History">
        <button type="button" className="plain" onClick={() => askToClearHistory(workspace)}>
          Clear the history
        </button>
      </Setting>
      <Setting
        name="Cookies and site data"
        note="Of the global browser and its boxes. A project's are behind the padlock of its tabs."
      >
        <button type="button" className="plain" onClick={() => askToClearBrowser(workspace)}>
          Clear cookies and site data
        </button>
      </Setting>
      {isAdding && <NewSearchEngine onClose={() => setAdding(false)} />}
    </>
  );
}

function NewSearchEngine({ onClose }: { onClose: () => void }) {
  const { settings } = useWorkspace();
  const [name, setName] = useState('');
  const [searchUrlTemplate, setTemplate] = useState('');
  // Returns the promise of the save, so the form can tell when it is done or has failed.
  const add = () => {
    // The random id is what choice and removal go by, so two engines of the same name stay apart.
    const engine = { id: crypto.randomUUID(), name, searchUrlTemplate };
    // The engine is added and chosen in one write, so the chosen id doesn't point to an engine
    // that isn't in the list yet.
    return settings.save(({ browserCustomSearchEngines: others }) => ({
      browserCustomSearchEngines: [...others, engine],
      browserSearchEngine: engine.id,
    }));
  };
  // A name of spaces alone isn't enough, and the address must be one that the normalizer accepts;
  // until both hold, the form isn't ready.
  const ready = name.trim() !== '' && normalizeBrowserSearchUrlTemplate(searchUrlTemplate) !== null;
  return (
    <FormDialog title="Add a search engine" confirm="Add" ready={ready} onSubmit={add} onClose={onClose}>
      <TextLine label="Name" autoFocus maxLength={48} value={name} onChange={setName} />
      <TextLine
        label="Address"
        placeholder="https://example.com/?q=%s"
        value={searchUrlTemplate}
        onChange={setTemplate}
      />
      <p className="why">The words that you look for take the place of %s.</p>
    </FormDialog>
  );
}
