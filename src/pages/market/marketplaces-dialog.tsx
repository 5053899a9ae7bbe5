/*
 * Lists the known marketplaces, each with a refresh and a removal, and adds one from typed text.
 * Adding and refreshing are the same call, as a refresh merely sends a known marketplace again.
 * The calls run through the `work` that the caller passes in, and the list comes from the caller
 * too, so nothing here updates it.
 */
import { useState } from 'react';
import { PLUGIN_PLATFORMS, type PluginMarketplace, type PluginPlatform } from '../../lib/types/tools/plugin.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { Segments } from '../ui/segments.tsx';
import { TextLine } from '../ui/text-line.tsx';
import type { Work } from './use-work.ts';

/**
 * The `Record` type makes the compiler ask for a name when a platform is added.
 */
export const PLATFORM_NAMES: Record<PluginPlatform, string> = { codex: 'Codex', claude: 'Claude Code' };

/**
 * The form is ready from three characters on, spaces at the ends not counted: `a/b` will do, `a/`
 * will not.
 */
export function MarketplacesDialog({
  marketplaces,
  work,
  onClose,
}: {
  marketplaces: readonly PluginMarketplace[];
  work: Work;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  const [url, setUrl] = useState('');
  const [platform, setPlatform] = useState<PluginPlatform>('claude');
  // The form waits on the returned promise, while a row's button drops it.
  const read = (request: Pick<PluginMarketplace, 'url' | 'platform'>) =>
    work.run(`Reading ${request.url}`, () => api.invoke('plugins:addMarketplace', request));
  // Compared with undefined and not tested for truth, so that work with an empty description
  // counts as busy too.
  const isBusy = work.doing !== undefined;
  return (
    <FormDialog
      title="Marketplaces"
      confirm="Add"
      ready={url.trim().length >= 3}
      onSubmit={() => read({ url, platform })}
      onClose={onClose}
    >
      <div className="market-marketplaces">
        {marketplaces.map((marketplace) => (
          <div key={marketplace.id} className="record" role="group" aria-label={marketplace.name}>
            <span className="cut" title={marketplace.url}>
              {marketplace.name} <span className="fact">{count(marketplace.pluginCount, 'plugin')}</span>
            </span>
            <button type="button" className="quiet" disabled={isBusy} onClick={() => void read(marketplace)}>
              Refresh
            </button>
            <button
              type="button"
              className="quiet"
              disabled={isBusy}
              onClickCapture={dropSecondClick}
              onClick={() => void work.run('', () => api.invoke('plugins:removeMarketplace', marketplace.id))}
            >
              Remove
            </button>
          </div>
        ))}
      </div>
      <TextLine label="On GitHub" placeholder="owner/repo" value={url} onChange={setUrl} />
      <div className="line">
        Made for
        <Segments
          label="Made for"
          choices={PLUGIN_PLATFORMS.map((value) => ({ value, label: PLATFORM_NAMES[value] }))}
          value={platform}
          onChange={setPlatform}
        />
      </div>
    </FormDialog>
  );
}
