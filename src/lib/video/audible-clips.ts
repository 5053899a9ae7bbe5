/*
 * Picks the clips that add sound, by checking clip, track and asset together.
 */
import type { VideoEdit, VideoEditClip } from '../types/video.ts';

/** The clips of an edit that are heard. */
export function audibleVideoEditClips({ clips, tracks, assets }: VideoEdit): VideoEditClip[] {
  return clips.filter(({ volume, trackId, assetId }) => {
    const track = tracks.find(({ id }) => id === trackId);
    const hasAudio = assets.some((asset) => asset.id === assetId && asset.hasAudio);
    // A clip whose track is not found counts as unmuted, at volume 1.
    return volume > 0 && track?.muted !== true && (track?.volume ?? 1) > 0 && hasAudio;
  });
}
