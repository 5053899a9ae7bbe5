/*
 * Offers agents the video operations of a turn and carries them out. Preview and capture are
 * handled here, one after another within a thread; other names go to the shared session operations
 * first and to the studio service's execute after that. Starting it also tells the sessions how a
 * film review is checked and which source it belongs to.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { choiceSchema, objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import { isOrLiesBelow } from '../../../lib/design/work-roots.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { VIDEO_REVIEW_RUBRIC, validateVideoReviewEvidence } from '../../../lib/video/review-evidence.ts';
import { missingPageNote } from '../../design/preview/design-preview.ts';
import { loadCompositionManifest } from '../../design/roots/work-folders.ts';
import type { AuthoredWorkPlacement } from '../../design/roots/work-places.ts';
import type {
  OperationDescriptor,
  UtilityCapability,
} from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { snapshotVideoSource } from '../evidence/video-evidence.ts';
import { captureVideoFrame } from '../preview/capture-frame.ts';
import { openVideoPreview } from '../preview/video-preview.ts';
import type { StudioService } from '../service/start-service.ts';
import type { Video } from '../video.ts';

/** What agents are told of films and may do with them. */
export interface VideoCapability {
  describe(turn: UtilityTurnState): Promise<UtilityCapability>;
  run(turn: UtilityTurnState, operation: string, input: UnknownRecord): Promise<unknown>;
}

const directory = textSchema('The composition’s folder, relative to the project.');
const entry = textSchema('Its page. Absent: index.html.');

/**
 * The names must match those that run compares with. A tool added here alone would be passed on to
 * the shared operations and to execute.
 */
const TOOLS: readonly OperationDescriptor[] = [
  {
    name: 'preview',
    description:
      'Serve a composition and show it in this thread’s browser tab, where the user plays it. The tab reloads by itself on every later write. Preview again only for another folder or page.',
    inputSchema: objectSchema(
      {
        directory,
        entry,
        attention: choiceSchema(
          ['focus', 'background'],
          'focus brings the tab to the user when it is first opened; background, the default, leaves them where they are.',
        ),
      },
      ['directory'],
    ),
  },
  {
    name: 'capture',
    description: 'Stop the composition at one exact second, draw it and get its picture. The preview then plays on.',
    inputSchema: objectSchema(
      { directory, entry, time: { type: 'number', minimum: 0, description: 'The second to look at.' } },
      ['directory', 'time'],
    ),
  },
];

export function startCapability({ core, studio }: Video, { operations, execute }: StudioService): VideoCapability {
  const { places, workRoots, registry, designs, work, sessions, targets } = studio;
  const deps = { previews: core.directoryPreviews, targets, browser: studio.browser };

  // Registered once at the start, as a side effect, and apart from the operations returned below.
  sessions.reviewFilmsAs({
    rubric: VIDEO_REVIEW_RUBRIC,
    async sourceHash({ place }, input) {
      const { duration, fps } = await loadCompositionManifest(place.absolute, place.display);
      // Measured against the duration and frame rate in the film's own manifest. It comes before
      // the snapshot, so evidence that makes it throw gets no hash.
      validateVideoReviewEvidence(input['reviewEvidence'], duration, fps);
      // The snapshot takes a signal, but nobody holds this controller, so the work runs to its
      // end.
      return (await snapshotVideoSource(place.absolute, new AbortController().signal)).sha256;
    },
  });

  type Owner = Pick<UtilityTurnState['request'], 'projectId' | 'threadId'>;
  // A folder given as text is placed by the work sessions. With anything else, such as an absent
  // directory, the lookup is left to places.
  const find = (owner: Owner, named: unknown): Promise<AuthoredWorkPlacement> =>
    typeof named === 'string' ? work.sessions.place(owner, 'video', named) : places.find(owner, 'video', named);

  const preview = async ({ projectId, threadId }: Owner, input: UnknownRecord): Promise<unknown> => {
    const place = await find({ projectId, threadId }, input['directory']);
    const defaultRoot = workRoots.currentWorkRoot('video', projectId);
    // Only the exact word 'focus' brings the tab forward; an absent or unknown value counts as
    // background, and the result tells the agent which one was used.
    const attention = input['attention'] === 'focus' ? 'focus' : 'background';
    const shown = await openVideoPreview(deps, {
      projectId,
      threadId,
      projectPath: place.root.path,
      directory: place.relative,
      display: place.display,
      defaultRoot,
      entry: input['entry'],
      attention,
      reveal: false,
      mode: 'thread',
    });
    // Decides how the preview is remembered. With a work root 'films', the folders 'films' and
    // 'films/intro' are recorded with the work session, while 'clips/intro' goes to the designs
    // alone.
    const roots = workRoots.projectWorkRootPaths(projectId, 'video');
    // Takes the folder and page from what was opened, since the input may name no page at all.
    const record = { projectId, threadId, directory: shown.directory, entry: shown.entry, kind: 'video' } as const;
    // A clip that is watched once makes no video session of its thread.
    if (roots.some((root) => isOrLiesBelow(root, place.relative))) await work.sessions.recordPreview(record);
    else designs.upsert(record);
    // The first two may come back empty. They are filtered out before joining, so the note has no
    // stray spaces.
    const notes = [
      await missingPageNote(place.absolute, shown.entry),
      await registry.noteOn(projectId, 'video', place.relative),
      shown.tab
        ? 'The tab keeps itself current: it refreshes shortly after a file changes, so you do not re-preview after every edit. Use the `capture` operation to freeze an exact frame and look at it.'
        : 'No browser tab was opened, so this URL is for the user to open while the app is running.',
    ];
    const { url, directory: folder, entry: page, served, tab } = shown;
    return { url, directory: folder, entry: page, served, attention, tab, note: notes.filter(Boolean).join(' ') };
  };

  // Finds the folder and the default root just as preview does, but records nothing, so looking at
  // a frame leaves no trace in the sessions or designs from here.
  const capture = async ({ projectId, threadId }: Owner, input: UnknownRecord): Promise<unknown> =>
    captureVideoFrame(deps, {
      projectId,
      threadId,
      place: await find({ projectId, threadId }, input['directory']),
      defaultRoot: workRoots.currentWorkRoot('video', projectId),
      entry: input['entry'],
      seconds: Number(input['time']),
    });

  /** By thread. All of these use its one tab, and agents ask for several pictures at once. */
  const tabs = new KeyedQueue();

  return {
    async describe(turn) {
      const { instructions, tools } = await sessions.describeVideo(turn);
      // The instructions come from the sessions; the tools are joined from three sources, with the
      // two of this module first.
      return { instructions, tools: [...TOOLS, ...operations, ...tools] };
    },
    async run(turn, operation, input) {
      // The comparison also narrows the name to the two keys, which lets it index the object
      // below. The work is passed as a function, so it starts when the queue reaches it and not at
      // once.
      if (operation === 'preview' || operation === 'capture')
        return tabs.run(turn.request.threadId, () => ({ preview, capture })[operation](turn.request, input));
      // Shared operations win over execute if both know a name. They get the whole turn, while
      // execute gets its request alone, and neither waits in the tab's queue here.
      const shared = sessions.videoOperation(operation);
      return shared ? shared(turn, input) : execute(operation, input, turn.request);
    },
  };
}
