import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import { VIDEO_EDIT_RECT } from '../../../lib/video/edit-model.ts';

/** Shows one clip alone, over the whole frame. Clips of one file share its decoder by the file's id. */
export function videoClipThumbnailDocument(document: VideoStudioDocument, clipId: string): VideoStudioDocument {
  const { edit } = document;
  const clip = edit?.clips.find(({ id }) => id === clipId);
  if (!edit || !clip) throw new Error('Thumbnail clip no longer exists');
  return {
    ...document,
    captions: [],
    captionStyle: 'none',
    audioTracks: [],
    edit: {
      ...edit,
      background: 'black',
      regions: [],
      tracks: edit.tracks.map((track) => ({ ...track, kind: 'video', hidden: false, muted: true })),
      clips: [
        {
          ...clip,
          id: clip.assetId,
          rect: { ...VIDEO_EDIT_RECT },
          opacity: 1,
          volume: 0,
          transition: { kind: 'none', duration: 0 },
        },
      ],
    },
  };
}
