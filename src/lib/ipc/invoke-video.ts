import type {
  VideoEditAsset,
  VideoEditorSelection,
  VideoJobRecord,
  VideoStudioDocument,
  VideoStudioState,
} from '../types/video.ts';
import { channel } from './channel.ts';

/** On the composition in a folder. */
type OnFilm<Rest extends unknown[], Answer> = (
  projectId: string,
  threadId: string,
  directory: string,
  ...rest: Rest
) => Answer;

export const invokeVideoContract = {
  'video:studio': channel<OnFilm<[], VideoStudioState>>(),
  /** Refused when the document is no longer at the revision. */
  'video:save': channel<OnFilm<[document: VideoStudioDocument, revision: string], VideoStudioState>>(),
  /** Pictures as data URLs: one for each time, or none when the film cannot be drawn. With `clipIds`, of these clips alone. */
  'video:frameStrip':
    channel<OnFilm<[times: number[], document?: VideoStudioDocument | null, clipIds?: string[] | null], string[]>>(),
  'video:editorEnable': channel<OnFilm<[], VideoStudioState>>(),
  /** Copies the files into the film's folder. The document that names them is for the caller to save. */
  'video:importAssets': channel<OnFilm<[paths: string[]], VideoEditAsset[]>>(),
  /** Shows an unsaved document wherever the film is open. */
  'video:preview': channel<OnFilm<[document: VideoStudioDocument, selection: VideoEditorSelection | null], void>>(),
  'video:stopEditing': channel<OnFilm<[], void>>(),
  'video:jobs': channel<(projectId: string, threadId: string) => VideoJobRecord[]>(),
  'video:cancel': channel<(projectId: string, threadId: string, jobId: string) => void>(),
  'video:export': channel<OnFilm<[], VideoJobRecord>>(),
  /** When it was made. */
  'video:latestExport': channel<OnFilm<[], number | null>>(),
  /** A picture as a data URL; null without sound. */
  'video:waveform': channel<OnFilm<[source: string, offset: number, duration: number], string | null>>(),
};
