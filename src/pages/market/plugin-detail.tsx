/*
 * Draws the page of one plugin, either from its marketplace entry or, once it is no longer listed,
 * from what is known of the installed one. The entry gives the heading and the actions at once,
 * while the contents of the package and its icon are asked for separately and fill in later.
 * Changes go through the `work` that is passed in, which also disables the buttons while something
 * is under way. Both pages share the same removal, which asks first.
 */
import { Bookmark } from 'lucide-react';
import { useState } from 'react';
import type { InstalledPlugin, PluginComponent, PluginEntry } from '../../lib/types/tools/plugin.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { FailedAnswer, FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { PLATFORM_NAMES } from './marketplaces-dialog.tsx';
import type { Work } from './use-work.ts';

/** What a package may hold beside skills and servers; none of it is installed. */
const UNUSED: Partial<Record<PluginComponent, string>> = {
  hooks: 'hooks',
  agents: 'agents',
  commands: 'commands',
  apps: 'apps',
  lspServers: 'language servers',
};

export function PluginDetail({ entry, work }: { entry: PluginEntry; work: Work }) {
  const { api } = useWorkspace();
  const { id, displayName, version, publisher, source, installed, updateAvailable, bookmarked, supported } = entry;
  // Part of the key of the question below, so a retry makes it a new question: `x 0` becomes `x
  // 1`.
  const [tries, setTries] = useState(0);
  // The third argument changes with the version and the ref, so that the contents are read again
  // when the package has moved on.
  const answer = useAnswer(`${id} ${tries}`, () => api.invoke('plugins:getDetail', id), `${version} ${source.ref}`);
  // Only the value is used: an icon that fails to load is left out without a word.
  const icon = useAnswer(id, () => api.invoke('plugins:getIcon', id))?.value;
  // The defaults let the page draw before the answer is there. `unread` comes with an answer that
  // arrived but lacks the contents, which is not the same as `failure`, where the question itself
  // failed.
  const { skills = [], mcpServers = [], readme, unread } = answer?.value ?? {};
  // Skills and servers become one list. The kind stays with the name and is part of the key below,
  // since a skill and a server may share a name.
  const brought = [
    ...skills.map((name) => ({ name, kind: 'Skill' })),
    ...mcpServers.map((name) => ({ name, kind: 'MCP server' })),
  ];
  // A component that `UNUSED` does not name turns into an empty array and vanishes, so the
  // sentence below tells only of parts that are left out.
  const unused = entry.components.flatMap((component) => UNUSED[component] ?? []);
  // Holds back every action of this page. A plugin that is not supported cannot be installed or
  // updated either, but it can still be removed.
  const isBusy = work.doing !== undefined;
  // One button installs or updates, by whether the plugin is installed. An update can be asked for
  // even if none is known; the button then merely looks plain. What the update reports as kept is
  // told inside the same work, so only after the call succeeded.
  const install = () =>
    void (installed
      ? work.run(`Updating ${displayName}`, async () =>
          work.tellKept(displayName, (await api.invoke('plugins:update', id)).kept),
        )
      : work.run(`Installing ${displayName}`, () => api.invoke('plugins:install', id)));
  return (
    <Detail
      title={
        <>
          {icon && <img className="market-icon" src={icon} alt="" />}
          {displayName}
        </>
      }
      lead={entry.description}
      actions={
        <>
          <IconButton
            label="Bookmark"
            icon={Bookmark}
            aria-pressed={bookmarked}
            disabled={isBusy}
            onClick={() => void work.run('', () => api.invoke('plugins:setBookmarked', id, !bookmarked))}
          />
          {installed && <Uninstall id={id} name={displayName} work={work} />}
          <button
            type="button"
            className={installed && !updateAvailable ? 'plain' : 'primary'}
            disabled={isBusy || !supported}
            onClick={install}
          >
            {installed ? 'Update' : 'Install'}
          </button>
        </>
      }
    >
      {entry.unsupportedReason && <StateLine mark="stop">{entry.unsupportedReason}</StateLine>}
      <dl className="facts market-facts">
        <dt>From</dt>
        <dd>
          {publisher && `${publisher}, `}
          <a className="link" href={`https://github.com/${source.repository}`} target="_blank" rel="noreferrer">
            {source.repository}
          </a>
        </dd>
        <dt>Made for</dt>
        <dd>
          {PLATFORM_NAMES[entry.platform]}
          {version && `, version ${version}`}
        </dd>
      </dl>
      {!answer && <WorkingLine>Reading the package</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {unread !== undefined && (
        <FailedLine onRetry={() => setTries(tries + 1)}>{`What it brings could not be read. ${unread}`}</FailedLine>
      )}
      {brought.length > 0 && <DetailHeading title="It brings" fact="for every agent" />}
      {brought.map(({ name, kind }) => (
        <div key={`${kind} ${name}`} className="record">
          <span className="cut">{name}</span>
          <span className="fact">{kind}</span>
        </div>
      ))}
      {unused.length > 0 && (
        <StateLine mark="stop">Its {new Intl.ListFormat('en').format(unused)} are not installed.</StateLine>
      )}
      {readme && (
        <>
          <DetailHeading title="About" />
          <div className="market-document">
            <Markdown text={readme} />
          </div>
        </>
      )}
    </Detail>
  );
}

/**
 * There is no entry to draw from, so no contents are asked for and removal is the one action.
 */
export function WithdrawnPlugin({ plugin: { id, name }, work }: { plugin: InstalledPlugin; work: Work }) {
  return (
    <Detail
      title={name}
      lead="Its marketplace lists it no more. It keeps working until you remove it."
      actions={<Uninstall id={id} name={name} work={work} />}
    />
  );
}

/**
 * Used for listed and withdrawn plugins alike, so it takes just an id and a name.
 */
function Uninstall({ id, name, work }: { id: string; name: string; work: Work }) {
  const { api, asked } = useWorkspace();
  // Pressing the button changes nothing yet; the work starts from the `run` of the question.
  const ask = () =>
    asked.set({
      title: `Remove ${name}?`,
      text: 'Its skills and servers go with it, with any changes that you made to them, and so do their credentials.',
      confirm: 'Remove',
      run: () => void work.run(`Removing ${name}`, () => api.invoke('plugins:uninstall', id)),
    });
  return (
    <button type="button" className="quiet" disabled={work.doing !== undefined} onClick={ask}>
      Remove…
    </button>
  );
}
