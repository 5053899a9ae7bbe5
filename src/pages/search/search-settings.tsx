/*
 * Sets up and manages the search by meaning: turning it on, its index, the reading size, and the
 * models to download, import, use or delete. The page reads the state once and lays the news from
 * "search:progress" over it; the parts below get that state as a prop. Their buttons only send a
 * request, and what came of it shows when the next news arrives. Failures mostly become notices,
 * while a failed download is told by its own state. Which parts are shown depends on whether a
 * model is installed and whether something here can run it.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { size } from '../../lib/sizes.ts';
import type {
  InstalledSearchModel,
  SearchModelArtifact,
  SearchModelDownloadState,
  SearchState,
  SearchStatus,
} from '../../lib/types/search-model.ts';
import { LlamaEngine } from '../local-ai/engines.tsx';
import { localServersOf } from '../local-ai/local-servers.ts';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { DownloadScale } from '../ui/download-scale.tsx';
import { Folded } from '../ui/folded.tsx';
import { Pick } from '../ui/pick.tsx';
import { Scale } from '../ui/scale.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';

const NAME = 'Find threads by what they are about';
/**
 * In tokens. ReadingSize adds the size in use if it is none of these.
 */
const READING_SIZES = [512, 1024, 2048, 4096, 8192];

/** The model that finds threads by what they are about: get one, and the rest goes on behind. */
export function SearchSettings() {
  const { api } = useWorkspace();
  const first = useAnswer('search', () => api.invoke('search:getState'));
  const latest = useNews();
  // A failed first reading ends here even if news has come in since; the check has to stand before
  // first.value is used.
  if (first?.failure !== undefined) return <FailedAnswer of={first} />;
  if (!first) return <WorkingLine>Looking for models</WorkingLine>;
  // News of the kind "state" is a whole state and replaces the first answer. Until one comes, the
  // first answer holds.
  const state = latest.state ?? first.value;
  // Single downloads report between two states, so they are laid over by id. If the state has
  // model A at 10 MB and the news has it at 30 MB, 30 MB is shown, and a model B without news
  // keeps what the state says.
  const downloads = { ...state.downloads, ...latest.downloads };
  const { models, catalog, settings, status } = state;
  const hasModels = models.length > 0;
  // The model that the one button is about. A download under way goes before the default, so that
  // someone who chose another model sees its progress there. With a model installed, or without a
  // default in the catalog, there is none.
  const wanted = hasModels
    ? undefined
    : (catalog.find(({ id }) => isUnderWay(downloads[id])) ?? catalog.find(({ isDefault }) => isDefault));
  // Who has switched it on can switch it off, also while nothing can run its model.
  const isSwitch = hasModels && (canRun(status) || settings.enabled);
  // False when nothing is lacking. An engine that is there but cannot be used is passed on as too
  // old. It stands below the switch, or among the other models as long as there is no switch.
  const engine = !canRun(status) && <LlamaEngine isTooOld={status.runtimeAvailable} />;
  // A downloaded model keeps its catalog id, so this splits the catalog in two: what is here is
  // listed under "Models", the rest under "Other models".
  const isHere = (id: string) => models.some((model) => model.id === id);
  const artifact = (each: SearchModelArtifact) => (
    <Artifact key={each.id} artifact={each} download={downloads[each.id]} state={state} />
  );
  return (
    <div className="sheet-of-settings">
      <h2>Search by meaning</h2>
      {isSwitch ? (
        <>
          <Switch state={state} />
          {engine}
        </>
      ) : (
        <TurnOn state={state} model={wanted} download={wanted && downloads[wanted.id]} />
      )}
      {hasModels && (
        <>
          <Index status={status} />
          <ReadingSize state={state} />
          <h2>Models</h2>
          {models
            .filter(({ source }) => source === 'imported')
            .map((model) => (
              <Setting
                key={model.id}
                name={model.label}
                note={`${model.id === settings.activeModelId ? 'In use. ' : ''}${size(model.byteSize)}, imported`}
              >
                <InstalledActs model={model} active={settings.activeModelId} />
              </Setting>
            ))}
          {catalog.filter(({ id }) => isHere(id)).map(artifact)}
        </>
      )}
      <Folded title="Other models">
        {!isSwitch && engine}
        {catalog.filter((each) => !isHere(each.id) && each !== wanted).map(artifact)}
        <Import />
      </Folded>
    </div>
  );
}

/** What has changed since the page was opened. */
function useNews() {
  const { api } = useWorkspace();
  // Downloads are held apart from the state, since progress of one can arrive before any whole
  // state has.
  const [news, setNews] = useState<{ state?: SearchState; downloads: Record<string, SearchModelDownloadState> }>({
    downloads: {},
  });
  // api.on returns the function that ends the listening, and the effect hands it on as its
  // clean-up. The update builds on the previous news rather than on a rendered value, so two
  // events in quick succession both count.
  useEffect(
    () =>
      api.on('search:progress', (progress) =>
        setNews(({ state, downloads }) =>
          progress.kind === 'state'
            ? { state: progress.state, downloads: progress.state.downloads }
            : { ...(state && { state }), downloads: { ...downloads, [progress.artifactId]: progress.download } },
        ),
      ),
    [api],
  );
  return news;
}

const ABOUT = 'The model runs on this machine. Long threads are summed up for it by their own provider.';

/**
 * Keeps no copy of the setting: the tick follows settings.enabled, so a failed call leaves it
 * where it was.
 */
function Switch({ state: { settings } }: { state: SearchState }) {
  const { api, notices } = useWorkspace();
  return (
    <Tick
      checked={settings.enabled}
      onChange={(enabled) => void notices.attempt(() => api.invoke('search:setEnabled', enabled))}
      note={ABOUT}
    >
      {NAME}
    </Tick>
  );
}

/**
 * Both are needed: an engine can be installed and still not be one that is supported.
 */
const canRun = ({ runtimeAvailable, runtimeSupported }: SearchStatus): boolean => runtimeAvailable && runtimeSupported;

/**
 * Verifying counts as well, as the model is not ready for use until that is over. No download at
 * all gives false.
 */
const isUnderWay = (download: SearchModelDownloadState | undefined) =>
  download?.state === 'downloading' || download?.state === 'verifying';

/** One button for all that is missing: the model, what runs it, or both. */
function TurnOn({
  state: { status, models },
  model,
  download,
}: {
  state: SearchState;
  /** Nothing where there is one already. */
  model: SearchModelArtifact | undefined;
  /**
   * Undefined if there is no model to get, or if nothing is known of a download of it.
   */
  download: SearchModelDownloadState | undefined;
}) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const servers = localServersOf(workspace);
  const installing = useStore(servers.installing);
  const runtime = useAnswer('runtime', () => api.invoke('localAi:getRuntime'));
  if (!runtime) return <WorkingLine>Looking for llama.cpp</WorkingLine>;
  // Nothing to fetch if the engine runs already. Otherwise its size comes from the runtime's
  // answer, and stays undefined if that failed or names none; 0 and undefined therefore must not
  // be mixed up below.
  const engineBytes = canRun(status) ? 0 : runtime.value?.downloadByteSize;
  // Without a known engine size, or with no model either installed or on offer, one button could
  // not supply all that is missing, so a note stands in its place.
  if (engineBytes === undefined || (!model && models.length === 0))
    return (
      <Setting name={NAME} note="The app has not all of it for this machine. “Other models” tells what it needs." />
    );

  // With an engine of 40 MB and a model of 600 MB the button says 640 MB. If the engine is there,
  // or the model is, its part is 0.
  const total = engineBytes + (model?.byteSize ?? 0);
  const isLoading = isUnderWay(download);
  // Engine and model are fetched side by side; neither waits for the other. Where a model is
  // installed already, no download will switch the search on, so that is asked for here.
  const turnOn = () => {
    if (engineBytes > 0) void notices.attempt(() => servers.install());
    // How it ends is told by the download's own state. The first model switches the search on.
    if (model) void api.invoke('search:downloadArtifact', model.id).catch(() => undefined);
    else void notices.attempt(() => api.invoke('search:setEnabled', true));
  };
  // Either part may be finished or never have been needed, so only what is still running is
  // cancelled.
  const stop = async () => {
    if (installing) await api.invoke('localAi:cancelInstall');
    if (model && isLoading) await api.invoke('search:cancelDownload', model.id);
  };
  // One scale for both: 10 MB of the engine and 100 MB of the model make 110 MB received. Not
  // every state of a download has bytes, hence the test for the field before it is read.
  const received =
    (installing?.bytesReceived ?? 0) + (download && 'bytesReceived' in download ? download.bytesReceived : 0);
  return (
    <Setting name={NAME} note={download?.state === 'failed' ? <span role="alert">{download.message}</span> : ABOUT}>
      {installing || isLoading ? (
        <DownloadScale of={NAME} received={received} total={total} onStop={() => void notices.attempt(stop)} />
      ) : (
        <button type="button" className="primary" onClick={turnOn}>
          Turn on ({size(total)})
        </button>
      )}
    </Setting>
  );
}

function Index({ status }: { status: SearchStatus }) {
  const { api, notices } = useWorkspace();
  const { indexing, indexedThreads, totalThreads, pendingThreads, progress, error, modelReady } = status;
  // With 200 threads of which 50 are pending this is 0.75. No threads at all count as done, since
  // 0 / 0 would give NaN.
  const done = totalThreads === 0 ? 1 : (totalThreads - pendingThreads) / totalThreads;
  // Empty while no thread is being worked on. The note prefers an error to this, and this to the
  // number of threads found by meaning.
  const now = progress && `${progress.stage === 'summarizing' ? 'Sums up' : 'Reads'} “${progress.threadTitle}”`;
  return (
    <Setting name="Index" note={error ?? now ?? `${count(indexedThreads, 'thread')} can be found by meaning.`}>
      {indexing ? (
        <span className="limit">
          <Scale value={done} ticks={20} label={`${percent(done)} indexed`} />
          <b>{percent(done)}</b>
        </span>
      ) : (
        <button
          type="button"
          className="plain"
          disabled={!modelReady}
          onClick={() => void notices.attempt(() => api.invoke('search:rebuildIndex'))}
        >
          Rebuild
        </button>
      )}
    </Setting>
  );
}

function ReadingSize({ state: { settings } }: { state: SearchState }) {
  const { api, notices } = useWorkspace();
  // The size in use must be among the choices, or the picker could not show it: 3000 would go
  // between 2048 and 4096. The Set drops it where it is listed already. Sorting needs the
  // comparison, as the default one goes by text and would put 1024 before 512.
  const sizes = [...new Set([...READING_SIZES, settings.contextTokens])].toSorted((a, b) => a - b);
  return (
    <Setting name="Reads at once" note="More takes more memory. A change indexes every thread again.">
      <Pick
        label="Reads at once"
        className="pick boxed"
        value={settings.contextTokens}
        onChange={(tokens) => void notices.attempt(() => api.invoke('search:setContextTokens', tokens))}
        choices={sizes.map((value) => ({ value, label: `${value} tokens` }))}
      />
    </Setting>
  );
}

/**
 * A model of the catalog in one of three forms, tried in this order: being downloaded, installed,
 * or to be had. Since the download is looked at first, its progress and the way to stop it show
 * even if the model is installed.
 */
function Artifact({
  artifact: { id, label, description, byteSize },
  download,
  state: { models, settings },
}: {
  artifact: SearchModelArtifact;
  download: SearchModelDownloadState | undefined;
  state: SearchState;
}) {
  const { api, notices } = useWorkspace();
  const model = models.find((each) => each.id === id);
  // The same request serves a first download, another try and going on after a stop; just the
  // wording differs. The label is part of the accessible name, as several such buttons can stand
  // on the page.
  const start = (text: string): ReactNode => (
    <button
      type="button"
      className="plain"
      aria-label={`${text}: ${label}`}
      // How it ends is told by the download's own state.
      onClick={() => void api.invoke('search:downloadArtifact', id).catch(() => undefined)}
    >
      {text}
    </button>
  );
  if (download?.state === 'downloading' || download?.state === 'verifying') {
    return (
      <Setting name={label} note={`${size(download.bytesReceived)} of ${size(download.totalBytes)}`}>
        <DownloadScale
          of={label}
          received={download.bytesReceived}
          total={download.totalBytes}
          onStop={() => void notices.attempt(() => api.invoke('search:cancelDownload', id))}
        />
      </Setting>
    );
  }
  if (model)
    return (
      <Setting
        name={label}
        note={`${settings.activeModelId === id ? 'In use. ' : ''}${size(byteSize)}. ${description}`}
      >
        <InstalledActs model={model} active={settings.activeModelId} />
      </Setting>
    );
  // Stopped with something received, say 20 MB, the button says "Go on"; stopped at 0 bytes it
  // says "Download", like a model never asked for.
  const isCut = download?.state === 'cancelled' && download.bytesReceived > 0;
  const note = download?.state === 'failed' ? download.message : `${size(byteSize)}. ${description}`;
  return (
    <Setting name={label} note={note}>
      {start(isCut ? 'Go on' : download?.state === 'failed' ? 'Try again' : 'Download')}
    </Setting>
  );
}

function InstalledActs({ model: { id, label }, active }: { model: InstalledSearchModel; active: string | null }) {
  const { api, asked, notices } = useWorkspace();
  // With no active model the id is null, which equals none, so "Use" is offered for all that are
  // installed.
  const isActive = active === id;
  return (
    <span className="do">
      <button
        type="button"
        className="quiet"
        aria-label={`Delete ${label}`}
        onClick={() =>
          asked.set({
            title: `Delete ${label}?`,
            text: isActive
              ? 'What it knows of your threads is gone then, and they are found by their words only.'
              : 'You can get it again.',
            confirm: 'Delete',
            // Handed over with the question, so the click on "Delete" itself removes nothing.
            run: () => void notices.attempt(() => api.invoke('search:deleteModel', id)),
          })
        }
      >
        Delete
      </button>
      {!isActive && (
        <button
          type="button"
          className="plain"
          aria-label={`Use ${label}`}
          onClick={() => void notices.attempt(() => api.invoke('search:setActiveModel', id))}
        >
          Use
        </button>
      )}
    </span>
  );
}

function Import() {
  const { api, notices } = useWorkspace();
  const [isBusy, setBusy] = useState(false);
  // Runs inside notices.attempt, so whatever is thrown here, the reason of a failed check
  // included, ends up as a notice.
  const choose = async () => {
    const path = await api.invoke('search:pickModelFile');
    // Null means that no file was picked, which is no failure and ends quietly.
    if (path === null) return;
    const check = await api.invoke('search:validateModelPath', path);
    if (!check.ok) throw new Error(check.reason);
    // Set after the choice and the check, so the note about copying appears once that begins. The
    // finally below frees the button after a failed import, too, and lets the error pass on.
    setBusy(true);
    try {
      // Takes the path as the check returned it, not as it was picked, so that what is imported is
      // what was checked.
      await api.invoke('search:importModel', check.normalizedPath);
    } finally {
      setBusy(false);
    }
  };
  return (
    <Setting name="Import a model" note={isBusy ? 'Copies and tries it' : 'An embedding model in a .gguf file.'}>
      <button type="button" className="plain" disabled={isBusy} onClick={() => void notices.attempt(choose)}>
        Choose a file…
      </button>
    </Setting>
  );
}
