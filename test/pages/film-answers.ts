/*
 * Plays a video studio that holds one film. `billingFilm` lines up assets, clips, tracks and
 * changes and passes them through `validateVideoStudio`; `filmAnswers` keeps the resulting state,
 * and a save replaces the document in it, so that the next `video:studio` answers what was saved.
 */
import type { VideoEditAsset, VideoEditTrack, VideoStudioState } from '../../src/lib/types/video.ts';
import { newVideoEditClip } from '../../src/lib/video/edit-model.ts';
import { validateVideoStudio } from '../../src/lib/video/studio-document.ts';
import type { Handlers } from './stand-in.ts';

/**
 * Encoded because a bare `#` from the colours would start the fragment of the URL and cut the
 * picture off.
 */
const frame = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 90"><rect width="160" height="90" fill="#cfe7da"/><rect x="30" y="10" width="100" height="70" fill="#14342c"/></svg>')}`;

/**
 * The name doubles as the id, and only sound files count as having audio, so the three videos are
 * silent.
 */
const asset = (name: string, kind: VideoEditAsset['kind'], duration: number): VideoEditAsset => ({
  id: name,
  name,
  source: `assets/${name}`,
  kind,
  duration,
  width: 1_920,
  height: 1_080,
  hasAudio: kind === 'audio',
});
/**
 * Here too the name is the id. Clips and regions refer to a track by it, as with `Voice` or
 * `Overlay`, so a renamed track needs them changed as well.
 */
const track = (name: string, kind: VideoEditTrack['kind'], locked = false): VideoEditTrack => ({
  id: name,
  name,
  kind,
  locked,
  muted: false,
  hidden: false,
  volume: 1,
});

/** A film of 42 seconds, in which an agent has cut since the user last looked. */
function billingFilm(): VideoStudioState {
  const assets = [
    asset('title.png', 'image', 5),
    asset('overview.mp4', 'video', 12),
    asset('invoices.mp4', 'video', 14),
    asset('pay-by-card.mp4', 'video', 18),
    asset('voice.wav', 'audio', 37),
  ];
  // Both lists go by the position in `assets`. The pictures follow each other without a gap, 0 to
  // 4, 4 to 12, 12 to 21 and 21 to 32, while the voice runs from 4 to 34.
  const starts = [0, 4, 12, 21, 4];
  const lengths = [4, 8, 9, 11, 30];
  const clips = assets.map((each, index) => ({
    ...newVideoEditClip(each, each.kind === 'audio' ? 'Voice' : 'Video', starts[index] ?? 0, lengths[index]),
    id: each.id,
  }));
  // The agent's stretch, which is that of the last picture clip. `one` spreads it too and then
  // sets its own 12 to 21, so the spread has to stand before them.
  const change = { at: 1, start: 21, end: 32 };
  const document = validateVideoStudio({
    controls: [{ key: 'title', label: 'Title', kind: 'text', value: 'Billing portal' }],
    captions: [
      { text: 'See where you stand at a glance', start: 4.5, end: 11 },
      { text: 'Every invoice, and what is still open', start: 12.5, end: 20 },
    ],
    edit: {
      version: 1,
      background: 'black',
      duration: 42,
      assets,
      tracks: [
        track('Captions', 'caption'),
        track('Overlay', 'overlay'),
        track('Video', 'video'),
        track('Voice', 'audio'),
        track('Music', 'audio', true),
      ],
      clips,
      regions: [
        { id: 'r', kind: 'cover', start: 23, duration: 7, x: 0.4, y: 0.4, width: 0.2, height: 0.1, trackId: 'Overlay' },
      ],
      changes: [
        { id: 'one', author: 'user', label: 'Your edit', reviewed: true, ...change, start: 12, end: 21 },
        { id: 'two', author: 'agent', label: 'Agent edit', reviewed: false, ...change },
      ],
    },
  });
  const manifest = { width: 1_920, height: 1_080, fps: 30, duration: 42, background: '#000000' };
  return { document, revision: 'r1', manifest: { version: 1, ...manifest, audio: [], audioPolicy: 'required' } };
}

export function filmAnswers(): Handlers {
  const film = billingFilm();
  return {
    'design:open': (_project, _thread, directory) => ({
      directory,
      entry: 'index.html',
      url: 'http://127.0.0.1:4000/index.html',
      tabId: 'film',
    }),
    'browser:show': () => null,
    'browser:hide': () => undefined,
    'browser:transportState': () => ({ time: 15.4, duration: 42, playing: false, loop: false, rate: 1, error: null }),
    'browser:captureFrame': () => null,
    'video:studio': () => film,
    'video:save': (_project, _thread, _directory, document) => Object.assign(film, { document }),
    'video:frameStrip': (_project, _thread, _directory, times) => times.map(() => frame),
    'video:preview': () => undefined,
    'video:stopEditing': () => undefined,
    'video:jobs': () => [],
    'video:latestExport': () => Date.UTC(2024, 4, 6, 12),
    'video:waveform': () => null,
  };
}
