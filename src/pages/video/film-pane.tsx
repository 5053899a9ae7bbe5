/*
 * Shows the files, captions and controls of a film in three tabs and turns clicks, drops and
 * dialogs into changes of it. The document comes in as a prop and is only read for drawing. To
 * change it, a handler gives FilmEdit a function that writes into the next document, and the
 * result arrives as a new prop. Dropped and picked files go through the same import, which needs a
 * timeline to put them in. Placing a file and adding a caption are left to FilmActions.
 */
import { Plus } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import {
  VIDEO_CAPTION_STYLES,
  type VideoEditAsset,
  type VideoStudioControl,
  type VideoStudioDocument,
} from '../../lib/types/video.ts';
import { videoTrackFor } from '../../lib/video/arrange-clips.ts';
import { DEFAULT_CAPTION_APPEARANCE, parseVideoSrt, videoCaptionsSrt } from '../../lib/video/captions.ts';
import { FONT_STACKS } from '../../lib/video/fonts.ts';
import { useWorkspace } from '../state/workspace.ts';
import { keyOfWork, type WorkPlace } from '../studio/work-history.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { clock } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { Row, Slider } from './fields.tsx';
import type { FilmActions } from './film-actions.ts';
import type { FilmEdit } from './film-edit.ts';
import { filmTime } from './film-time.ts';

/** Under this type, a dragged file of the film names itself. */
export const DRAGGED_ASSET = 'application/x-film-asset';

interface Props {
  place: WorkPlace;
  film: FilmEdit;
  document: VideoStudioDocument;
  actions: FilmActions;
}

/** What the film is made of: its files, its captions and its own controls. */
export function FilmPane({ place, film, document, actions }: Props) {
  const { api, notices } = useWorkspace();
  // The document decides only on the first render. A timeline made later leaves the user on the
  // tab that is open.
  const [tab, setTab] = useState<'media' | 'captions' | 'controls'>(document.edit ? 'media' : 'controls');
  const { projectId, threadId, directory } = place;
  const importFiles = async (paths: string[]): Promise<void> => {
    if (paths.length === 0) return;
    // Without a timeline, that tab tells how to get one.
    setTab('media');
    if (!document.edit) return;
    // One after the other, so that one that cannot be read keeps none of the others out.
    for (const path of paths) {
      // Each path has its own call and its own change, so files read before a failing one are
      // already in the film.
      const assets = await notices.attempt(() =>
        api.invoke('video:importAssets', projectId, threadId, directory, [path]),
      );
      // An attempt that fails gives no assets, and the loop goes on with the next path. The
      // function writes into the edit it is given; void drops the length that push returns.
      if (assets) film.changeEdit((edit) => void edit.assets.push(...assets), 'import');
    }
  };
  // Anywhere on the page: who drops a file means the film.
  const onDrop = useEffectEvent((event: DragEvent): void => {
    // Both lists are copied at once, because the browser empties the transfer when the event is
    // over, and the work below goes on after that.
    const items = [...(event.dataTransfer?.items ?? [])];
    const files = [...(event.dataTransfer?.files ?? [])];
    // One folder turns down the whole drop, even with files beside it. The entry of an item can be
    // asked for only during the event.
    const isFolder = items.some((item) => item.webkitGetAsEntry()?.isDirectory);
    // A drop that another handler has taken is left alone. So is an asset dragged from the list
    // below, as it carries an id and no files.
    if (event.defaultPrevented || isFolder || files.length === 0) return;
    event.preventDefault();
    void notices.attempt(async () => {
      // The import works with paths, so each file is registered first. An empty answer is dropped,
      // and the others keep their order. If one registration fails, none of this drop is imported.
      const paths = await Promise.all(files.map((file) => api.registerFileSelection(file)));
      await importFiles(paths.filter(Boolean));
    });
  });
  // Added once for as long as the pane is shown. The prop named document hides the global one
  // here, hence globalThis.
  useEffect(() => {
    const listen = (event: DragEvent): void => onDrop(event);
    globalThis.document.addEventListener('drop', listen);
    return () => globalThis.document.removeEventListener('drop', listen);
  }, []);
  // A count of 0 captions becomes undefined, so that the tab shows no number. The import button is
  // there only with a timeline, while a drop without one just opens the media tab.
  return (
    <div className="film-pane">
      <div className="toolbar">
        <Tabs
          label="Parts of the film"
          tabs={[
            { id: 'media', name: 'Media' },
            { id: 'captions', name: 'Captions', fact: document.captions.length || undefined },
            { id: 'controls', name: 'Controls' },
          ]}
          value={tab}
          onChange={setTab}
        />
        <span className="push" />
        {document.edit && (
          <IconButton
            label="Import files"
            icon={Plus}
            onClick={() => void notices.attempt(async () => importFiles(await api.invoke('dialog:pickFiles')))}
          />
        )}
      </div>
      <div className="scroll">
        {tab === 'media' && <MediaList place={place} document={document} actions={actions} />}
        {tab === 'captions' && <CaptionList film={film} document={document} actions={actions} />}
        {tab === 'controls' && <Controls film={film} document={document} />}
      </div>
    </div>
  );
}

function MediaList({ place, document, actions }: Pick<Props, 'place' | 'document' | 'actions'>) {
  const { edit } = document;
  if (!edit) return <StateLine mark="todo">Edit the film to bring in files and to cut.</StateLine>;
  if (edit.assets.length === 0)
    return <StateLine mark="todo">Drop videos, pictures or sounds here, or import them with the plus above.</StateLine>;
  // Videos and images share the first list and sounds get their own. Within each, the order is
  // that of the assets in the edit.
  const pictures = edit.assets.filter(({ kind }) => kind !== 'audio');
  const sounds = edit.assets.filter(({ kind }) => kind === 'audio');
  // The duration is in seconds and clock is given milliseconds, so 12.5 is passed as 12500. An
  // image shows no duration. Dragging hands over only the id, so whoever takes the drop must look
  // the asset up in the edit.
  const line = (asset: VideoEditAsset) => (
    <button
      key={asset.id}
      type="button"
      className="item film-asset"
      title="Put it at the playhead, or as near as there is room"
      draggable
      onDragStart={({ dataTransfer }) => dataTransfer.setData(DRAGGED_ASSET, asset.id)}
      onClick={() => actions.place(asset)}
    >
      {asset.kind !== 'audio' && <AssetPicture place={place} document={document} asset={asset} />}
      <span className="name cut">{asset.name}</span>
      {asset.kind !== 'image' && <span className="fact">{clock(asset.duration * 1_000)}</span>}
    </button>
  );
  return (
    <>
      {pictures.map(line)}
      {sounds.length > 0 && <h2>Sound</h2>}
      {sounds.map(line)}
    </>
  );
}

/** Of its first clip: without one there is nothing that draws it. */
function AssetPicture({
  place,
  document,
  asset,
}: {
  place: WorkPlace;
  document: VideoStudioDocument;
  asset: VideoEditAsset;
}) {
  const { api } = useWorkspace();
  // First in the order of the list, which need not be the earliest in the film.
  const clip = document.edit?.clips.find(({ assetId }) => assetId === asset.id);
  // The clip id is part of the key, so an asset that gets its first clip asks anew and no longer
  // keeps the empty answer. The start of the clip is not part of it, so moving the clip leaves the
  // key as it was.
  const picture = useAnswer(`${keyOfWork(place)} ${asset.id} ${clip?.id}`, async () =>
    clip
      ? api.invoke('video:frameStrip', place.projectId, place.threadId, place.directory, [clip.start], document, [
          clip.id,
        ])
      : [],
  );
  // Undefined while there is no answer and also when the list is empty. The frame of the thumbnail
  // is then drawn without a picture.
  const [source] = picture?.value ?? [];
  return <span className="film-thumb">{source && <img src={source} alt="" />}</span>;
}

function CaptionList({ film, document, actions }: Pick<Props, 'film' | 'document' | 'actions'>) {
  const { api, notices } = useWorkspace();
  const [isReading, setReading] = useState(false);
  // Kept outside the dialog, so the text is still there when the dialog is closed and opened again
  // on this tab. A chosen file is read into it too and can be changed before it is used.
  const [text, setText] = useState('');
  // What the document sets wins over the defaults. Each field below sends only its own change,
  // along with this whole look.
  const look = { ...DEFAULT_CAPTION_APPEARANCE, ...document.captionAppearance };
  const saveSrt = (): void =>
    void notices.attempt(() =>
      api.invoke('dialog:saveFile', {
        suggestedName: 'captions.srt',
        contents: videoCaptionsSrt(document.captions),
        filters: [{ name: 'SubRip', extensions: ['srt'] }],
      }),
    );
  // A caption is selected by its index, so the list must keep the order of the document. The index
  // in the key also tells apart two captions that start at the same time. Sizes are shares shown
  // as percent: 0.05 reads "5.0%".
  return (
    <>
      <div className="film-captions-head">
        <button type="button" className="quiet" onClick={() => actions.addCaption()}>
          Add a caption
        </button>
        <Menu
          entries={[
            { label: 'Read SRT…', run: () => setReading(true) },
            { label: 'Save as SRT…', disabled: document.captions.length === 0, run: saveSrt },
          ]}
          trigger={
            <button type="button" className="quiet">
              SRT
            </button>
          }
        />
      </div>
      {document.captions.map(({ text: words, start }, index) => (
        <button
          key={`${start} ${index}`}
          type="button"
          className="item"
          onClick={() => film.select({ kind: 'caption', index })}
        >
          <span className="fact">{filmTime(start)}</span>
          <span className="name cut">{words}</span>
        </button>
      ))}
      <h2>How captions look</h2>
      <Row name="Style">
        <Pick
          label="Caption style"
          choices={VIDEO_CAPTION_STYLES.map((value) => ({
            value,
            label: { plain: 'Plain', highlight: 'Highlight words', karaoke: 'Karaoke', none: 'Hidden' }[value],
          }))}
          value={document.captionStyle}
          onChange={(style) =>
            film.change((next) => {
              next.captionStyle = style;
            })
          }
        />
      </Row>
      <Row name="Font">
        <Pick
          label="Caption font"
          choices={Object.keys(FONT_STACKS).map((value) => ({
            value,
            label: (value[0]?.toUpperCase() ?? '') + value.slice(1),
          }))}
          value={look.font}
          onChange={(font) => film.setCaptionAppearance({ font }, look)}
        />
      </Row>
      <Slider
        name="Size"
        min={0.01}
        max={0.15}
        step={0.005}
        value={look.size}
        show={(value) => `${(value * 100).toFixed(1)}%`}
        onChange={(size) => film.setCaptionAppearance({ size }, look)}
      />
      <Slider
        name="Height"
        value={look.y}
        show={(value) => `${Math.round(value * 100)}%`}
        onChange={(y) => film.setCaptionAppearance({ y }, look)}
      />
      <Row name="Text, ground">
        {(['color', 'background'] as const).map((name) => (
          <input
            key={name}
            type="color"
            aria-label={name === 'color' ? 'Colour of the text' : 'Colour behind the text'}
            value={look[name]}
            onChange={({ target }) => film.setCaptionAppearance({ [name]: target.value }, look)}
          />
        ))}
      </Row>
      {isReading && (
        <FormDialog
          title="Read captions"
          confirm="Replace the captions"
          ready={text.trim() !== ''}
          onClose={() => setReading(false)}
          onSubmit={async () => {
            // Parsed before the change begins, so text that makes the parser throw leaves the old
            // captions in place.
            const captions = parseVideoSrt(text);
            film.change((next) => {
              // The track is asked for in the document that is being changed, so the id belongs to
              // the same edit as the new captions. Without an edit there is no id.
              const trackId = next.edit && videoTrackFor(next.edit, 'caption').id;
              // The old captions are replaced, not added to. Spreading false adds nothing, so
              // without a track the captions have no trackId key, instead of one that holds
              // undefined.
              next.captions = captions.map((caption) => ({ ...caption, ...(trackId !== undefined && { trackId }) }));
            });
          }}
        >
          <p className="why">Paste the text of an SRT file, or choose one.</p>
          <input
            type="file"
            accept=".srt"
            aria-label="SRT file"
            onChange={({ target }) => void target.files?.[0]?.text().then(setText)}
          />
          <textarea
            className="field film-caption"
            aria-label="SRT text"
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
        </FormDialog>
      )}
    </>
  );
}

/** What the agent has made adjustable. */
function Controls({ film, document: { controls } }: Pick<Props, 'film' | 'document'>) {
  if (controls.length === 0)
    return <StateLine mark="todo">This film has no controls. Ask the agent for what you want to adjust.</StateLine>;
  // The key of the control is in the label as well, so changes of two controls can be told apart.
  const set = (key: string, value: VideoStudioControl['value']): void =>
    film.change((next) => {
      // Found by its key in the document that is being changed, not taken from the one on screen.
      // If it is no longer there, nothing is set.
      const control = next.controls.find((each) => each.key === key);
      if (control) control.value = value;
    }, `control ${key}`);
  return controls.map((control) => (
    <Control key={control.key} control={control} onChange={(value) => set(control.key, value)} />
  ));
}

function Control({
  control,
  onChange,
}: {
  control: VideoStudioControl;
  onChange: (value: VideoStudioControl['value']) => void;
}) {
  const { label, kind, value } = control;
  // A slider has 200 steps over its range, so 0 to 50 moves by 0.25, and the number shown is
  // rounded to two places. From a range of 100000 on, those steps would be 500 or more, so such a
  // number is typed in below.
  if (kind === 'number' && control.max - control.min < 100_000)
    return (
      <Slider
        name={label}
        min={control.min}
        max={control.max}
        step={(control.max - control.min) / 200}
        value={control.value}
        show={(shown) => String(Math.round(shown * 100) / 100)}
        onChange={onChange}
      />
    );
  // Its value is the checked state and not a text, so it cannot share the input below.
  if (kind === 'switch')
    return (
      <label className="film-row">
        <span>{label}</span>
        <input type="checkbox" checked={control.value} onChange={({ target }) => onChange(target.checked)} />
      </label>
    );
  // The kind is used as the type of the input as it stands, so a new kind needs to be a valid
  // input type or a branch of its own above.
  return (
    <label className="film-row">
      <span>{label}</span>
      <input
        className={kind === 'color' ? undefined : 'field'}
        maxLength={4_096}
        type={kind}
        value={value}
        onChange={({ target }) => {
          // An emptied number field reads as NaN. That is not passed on, so the control keeps its
          // last number while the user types a new one.
          if (kind !== 'number') onChange(target.value);
          else if (Number.isFinite(target.valueAsNumber)) onChange(target.valueAsNumber);
        }}
      />
    </label>
  );
}
