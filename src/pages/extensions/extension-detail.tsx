/*
 * Shows one extension and lets its settings be changed, its update be accepted and its removal be
 * asked for. Nothing is kept here but whether an update is under way: the values come in with the
 * extension, and each change goes out as a patch. Ticks send theirs through changeExtension, while
 * the site fields call the api themselves so that a failure reaches the field. Where it runs is
 * worked out per jar, with the browser outside the boxes and each project's own browser treated
 * alike.
 */
import { useState } from 'react';
import { extensionRunsInJar, projectExtensionJar } from '../../lib/extensions/jars.ts';
import { permissionLines } from '../../lib/extensions/permission-words.ts';
import { normalizedSiteHost } from '../../lib/extensions/site-rules.ts';
import type { BrowserExtensionView, ExtensionUpdatePatch } from '../../lib/types/extension.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { useBoxes } from '../browser/kept-list.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { askToRemove, changeExtension, isPinningFull } from './extension-actions.ts';
import { ExtensionIcon } from './extension-icon.tsx';
import { extensionNewsOf } from './extension-news.ts';

/** One extension: whether, where and on which sites it runs, and what it may do. */
export function ExtensionDetail({ extension }: { extension: BrowserExtensionView }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const list = useStore(extensionNewsOf(workspace).list) ?? [];
  const [isUpdating, setUpdating] = useState(false);
  const {
    id,
    name,
    version,
    description,
    enabled,
    pinned,
    warnings,
    updateAvailableVersion: newer,
    updateAsks,
  } = extension;
  const change = (patch: ExtensionUpdatePatch): void => void changeExtension(workspace, id, patch);
  // Lets a failure through instead of turning it into a notice. Since onSave is async, an error
  // from sitesIn and one from this call both reach SavedField as a rejected promise.
  const save = async (patch: ExtensionUpdatePatch): Promise<void> => {
    await api.invoke('browser:updateExtension', GLOBAL_BROWSER_PROJECT_ID, id, patch);
  };
  const update = async (): Promise<void> => {
    setUpdating(true);
    // Sends the same lines that are listed under “may also”, so the call says which additions were
    // on view when the button was pressed.
    await notices.attempt(() => api.invoke('browser:updateExtensionFromStore', id, updateAsks));
    // Reached after a failure too, because attempt reports it as a notice and does not throw.
    // Otherwise the button would stay disabled.
    setUpdating(false);
  };
  // The note blocks only pinning, as the tick is disabled just while it is unpinned. A pinned
  // extension without a button shows the note and can still be taken out. A full toolbar gives no
  // note to one that is already in it.
  const pinNote = !extension.hasButton
    ? 'It has no button to show there.'
    : isPinningFull(list) && !pinned
      ? 'The toolbar is full. Take another one out first.'
      : undefined;
  const permissions = permissionLines(extension.declaredPermissions);
  // The update button depends on two values: without a newer version it is missing, and with lines
  // in updateAsks its label asks for consent. With newer at 2.1 and one such line it reads “Allow
  // it and update to 2.1”. Warnings and permission lines serve as React keys, so each must be
  // unique in its list.
  return (
    <Detail
      title={
        <>
          <ExtensionIcon address={extension.iconDataUrl} name={name} /> {name} <span className="fact">{version}</span>
        </>
      }
      lead={description}
      actions={
        <>
          {newer && (
            <button type="button" className="primary" disabled={isUpdating} onClick={() => void update()}>
              {isUpdating
                ? 'Updating'
                : updateAsks.length > 0
                  ? `Allow it and update to ${newer}`
                  : `Update to ${newer}`}
            </button>
          )}
          <button type="button" className="quiet" onClick={() => askToRemove(workspace, extension)}>
            Remove…
          </button>
        </>
      }
    >
      {updateAsks.length > 0 && (
        <>
          <DetailHeading title={`Version ${newer} may also`} />
          <ul className="extension-facts">
            {updateAsks.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </>
      )}
      {warnings.map((warning) => (
        <StateLine key={warning} mark="fail">
          {warning}
        </StateLine>
      ))}
      <Tick checked={enabled} onChange={(on) => change({ enabled: on })}>
        Enabled
      </Tick>
      <Tick
        checked={pinned}
        disabled={pinNote !== undefined && !pinned}
        note={pinNote}
        onChange={(on) => change({ pinned: on })}
      >
        In the browser’s toolbar
      </Tick>
      <Places extension={extension} />
      <DetailHeading title="Sites" />
      <SavedField
        name="Never on"
        of={id}
        placeholder="bank.example, mail.example"
        value={extension.blockedHosts.join(', ')}
        onSave={async (text) => save({ blockedHosts: sitesIn(text) })}
      />
      <SavedField
        name="Only on"
        of={id}
        placeholder="Every site"
        value={extension.allowedHosts.join(', ')}
        onSave={async (text) => save({ allowedHosts: sitesIn(text) })}
      />
      <DetailHeading title="What it may do" />
      <ul className="extension-facts">
        {permissions.map((line) => (
          <li key={line}>{line}</li>
        ))}
        {permissions.length === 0 && <li>Nothing that needs a permission</li>}
      </ul>
      {extension.missingCapabilities.length > 0 && (
        <>
          <DetailHeading title="What it lacks here" />
          <p className="extension-facts">This browser does not offer: {extension.missingCapabilities.join(', ')}.</p>
        </>
      )}
    </Detail>
  );
}

/** The global browser, its boxes, and the own browser of each project. */
function Places({ extension }: { extension: BrowserExtensionView }) {
  const workspace = useWorkspace();
  const boxes = useBoxes();
  const projects = useStore(workspace.projects.list) ?? [];
  // Works as filter and map in one, since an empty array adds nothing. If it runs in boxes a and c
  // out of a, b and c, this is [a, c].
  const chosenBoxes = boxes.flatMap((box) => (extensionRunsInJar(extension, box.id) ? box.id : []));
  /** A project can be named only as the one whose browser is at hand. */
  const changeOwn = (projectId: string, on: boolean): void =>
    void changeExtension(workspace, extension.id, { boxes: [...chosenBoxes, ...(on ? [''] : [])] }, projectId);
  // Makes the tick for a browser outside the boxes, be it the global one or a project's. It reads
  // its state by jar, but changeOwn sends the chosen boxes along with its own entry, so that they
  // are not lost from the patch.
  const own = (projectId: string, name: string) => (
    <Tick
      key={projectId}
      checked={extensionRunsInJar(extension, projectExtensionJar(projectId))}
      onChange={(on) => changeOwn(projectId, on)}
    >
      {name}
    </Tick>
  );
  // Needed by the box ticks below: their patch carries the full list, so the entry for the global
  // browser must be added again. With a and c chosen and the global browser on, ticking b sends a,
  // c, b and that entry. Taking the id out first avoids a duplicate.
  const runsInGlobal = extensionRunsInJar(extension, projectExtensionJar(GLOBAL_BROWSER_PROJECT_ID));
  return (
    <>
      <DetailHeading title="Where it runs" />
      {own(GLOBAL_BROWSER_PROJECT_ID, 'Global browser, outside its boxes')}
      {boxes.map(({ id, name }) => (
        <Tick
          key={id}
          checked={chosenBoxes.includes(id)}
          onChange={(on) =>
            void changeExtension(workspace, extension.id, {
              boxes: [...chosenBoxes.filter((each) => each !== id), ...(on ? [id] : []), ...(runsInGlobal ? [''] : [])],
            })
          }
        >
          {`Box ${name}`}
        </Tick>
      ))}
      {projects.map(({ id, name }) => own(id, name))}
    </>
  );
}

/** Sites as they were typed, between commas. Fails for what is none. */
const sitesIn = (text: string): string[] =>
  text
    .split(/[\s,]+/)
    .filter(Boolean)
    .map((each) => {
      const host = normalizedSiteHost(URL.parse(each)?.hostname || each);
      // One bad entry stops the whole save, since this throws before the patch is sent. An empty
      // field never gets here and saves an empty list.
      if (host === null) throw new Error(`“${each}” is no site. Enter names such as mail.example.`);
      return host;
    });
