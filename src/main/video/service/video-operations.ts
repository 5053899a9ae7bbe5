/*
 * Describes the operations that agents may call on films and carries them out. A call enters
 * through execute, which picks the method by its name; changes to a film then go through the
 * service's save with the revision that the agent read, so that a newer edit by the user is never
 * overwritten. Slow work on footage and exports is started as a job, whose record is answered at
 * once and followed with the jobs operation. The page's export uses the same function as the
 * agent's.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  choiceSchema,
  flagSchema,
  type JsonSchema,
  objectSchema,
  textSchema,
} from '../../../lib/gateway/tool-definition.ts';
import type { VideoJobRecord, VideoStudioDocument, VideoStudioState } from '../../../lib/types/video.ts';
import { assertEnum, type UnknownRecord, validateBoundedString } from '../../../lib/validation.ts';
import { videoTrackFor } from '../../../lib/video/arrange-clips.ts';
import { parseVideoSrt } from '../../../lib/video/captions.ts';
import { numberIn, timeIn } from '../../../lib/video/fields.ts';
import { OUTDATED_FILM } from '../../../lib/video/studio-document.ts';
import { workPath } from '../../design/service/input.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { VIDEO_EDIT_OPERATIONS } from '../editor/apply-operations.ts';
import { createContainedDirectory, videoFile, videoTargetFolder } from '../files/video-paths.ts';
import { exportFilm } from '../jobs/export-film.ts';
import { videoWorkerJob } from '../jobs/worker-job.ts';
import { inspectVideo, VIDEO_INSPECTIONS, type VideoJobContext } from '../media/inspect-video.ts';
import { copyVideoStarter, listVideoStarters, startersRootOf } from '../starters/video-starters.ts';
import type { FilmOwner } from './film-folders.ts';
import type { VideoStudioService } from './video-studio-service.ts';

const TRACKING_FOLDER = '.tdl/work/video-tracking';

const directory = textSchema('The composition’s folder, relative to the project.');
const revision = textSchema(
  'The revision that the read operation answered. A newer one means that the user has edited.',
);
const source = textSchema('The footage, relative to the project.');
/**
 * Without bounds of its own, a number may go from 0 to 3600, so a start can lie up to an hour into
 * the footage.
 */
const number = (description: string, minimum = 0, maximum = 3_600): JsonSchema => ({
  type: 'number',
  minimum,
  maximum,
  description,
});

/** What agents can do with films beside looking at them. */
export const VIDEO_STUDIO_TOOLS: readonly OperationDescriptor[] = [
  {
    name: 'starters',
    description: 'List the films that come with the app, to begin a new composition from.',
    inputSchema: objectSchema({}),
  },
  {
    name: 'start',
    description:
      'Begin a composition: writes the runtime tdl-video.js with its fonts, and with starter a whole film to change. Answers what the runtime offers.',
    inputSchema: objectSchema({ directory, starter: textSchema('A name that the starters operation gave.') }, [
      'directory',
    ]),
  },
  {
    name: 'read',
    description:
      'Read the studio document of a composition: its controls, captions, soundtrack and timeline, with the revision that changes need.',
    inputSchema: objectSchema({ directory }, ['directory']),
  },
  {
    name: 'write',
    description:
      'Change controls, captions, caption looks or soundtrack of a composition. Only the members you name are replaced. srt replaces the captions by a SubRip text.',
    inputSchema: objectSchema(
      {
        directory,
        revision,
        document: {
          type: 'object',
          description:
            'Any of controls, captions, captionStyle, captionAppearance, captionTransition, audioTracks, as the read operation shows them.',
        },
        srt: textSchema('Captions as a SubRip text.'),
      },
      ['directory', 'revision'],
    ),
  },
  {
    name: 'timeline',
    description:
      'Give a composition an editable timeline, made of the footage, cuts and sound it has. The user can then cut it.',
    inputSchema: objectSchema({ directory }, ['directory']),
  },
  {
    name: 'import',
    description: 'Copy media files of the composition’s folder into its timeline’s files, from which clips are added.',
    inputSchema: objectSchema(
      { directory, revision, paths: { type: 'array', items: { type: 'string' }, minItems: 1, maxItems: 16 } },
      ['directory', 'revision', 'paths'],
    ),
  },
  {
    name: 'edit',
    description: `Change the timeline. The user sees what you changed marked until they have looked at it. Operations, in order: ${Object.values(VIDEO_EDIT_OPERATIONS).join('; ')}. Times are seconds.`,
    inputSchema: objectSchema(
      { directory, revision, operations: { type: 'array', items: { type: 'object' }, minItems: 1, maxItems: 200 } },
      ['directory', 'revision', 'operations'],
    ),
  },
  {
    name: 'inspect',
    description:
      'Look at or listen to footage as a job: a strip of frames, a picture of its sound, a copy to listen to, or a transcription into captions.',
    inputSchema: objectSchema(
      {
        look: choiceSchema(VIDEO_INSPECTIONS, 'What to make.'),
        source,
        start: number('Where to begin.'),
        duration: number('How long, 10 seconds by default.', 0.1, 600),
        count: number('Frames of a strip.', 1, 24),
        chunkSeconds: number('Length of a transcribed piece.', 2, 30),
        language: textSchema('Of the speech; absent, it is recognised.', 32),
      },
      ['look', 'source'],
    ),
  },
  {
    name: 'track',
    description:
      'Follow a small part of footage as a job, so that drawings can move with it (TDLVideo.trackingAt). Places are fractions of the frame.',
    inputSchema: objectSchema(
      {
        source,
        start: number('Where to begin.'),
        duration: number('How long.', 0.1, 600),
        x: number('Left edge of the part.', 0, 1),
        y: number('Top edge.', 0, 1),
        width: number('Width.', 0, 1),
        height: number('Height.', 0, 1),
        analyze: flagSchema('Also say which curve the movement follows.'),
      },
      ['source', 'start', 'duration', 'x', 'y', 'width', 'height'],
    ),
  },
  {
    name: 'export',
    description:
      'Render the composition into an MP4 as a job. Only when the user asked for a file. Read its end with the jobs operation.',
    inputSchema: objectSchema({ directory }, ['directory']),
  },
  {
    name: 'jobs',
    description:
      'The jobs of this conversation, with their progress, results and files. With wait, answers once none runs any more.',
    inputSchema: objectSchema({ wait: flagSchema('Wait up to a minute for the running job.') }),
  },
  {
    name: 'cancel',
    description: 'Stop a running job.',
    inputSchema: objectSchema({ jobId: textSchema('Its id.') }, ['jobId']),
  },
];

/**
 * The longest that one call of the jobs operation waits. At one look every 250 milliseconds that
 * is about 240 looks.
 */
const WAIT_MS = 60_000;
const LOOK_MS = 250;

type Operation = (input: UnknownRecord, owner: FilmOwner) => Promise<unknown>;

/** Carries out the operations above, for agents and for the pages' export. */
export function videoOperations(service: VideoStudioService): {
  execute(operation: string, input: UnknownRecord, owner: FilmOwner): Promise<unknown>;
  exportFilm(owner: FilmOwner, directory: string): Promise<VideoJobRecord>;
} {
  const { video, editor, jobs, runtime } = service;
  const startersRoot = startersRootOf(video.core.shell.app.paths.app);
  const folderOf = (input: UnknownRecord): string => workPath(input['directory'], 'directory');

  /** Footage lies in the checkout in which the conversation works. */
  const footageOf = async (owner: FilmOwner, input: UnknownRecord): Promise<{ root: string; source: string }> => {
    const { root, relative: name } = await video.studio.places.findFile(owner, input['source']);
    // Called only for its check: it rejects when the file can't be used, so that no job is started
    // for it. The path it answers is not needed, as jobs take root and name.
    await videoFile(root.path, name);
    return { root: root.path, source: name };
  };

  // Resolves with the job's record once the job is started, not when the film is rendered. A
  // folder that can't be found fails the call itself and leaves no job behind.
  const startExport = async (owner: FilmOwner, name: string): Promise<VideoJobRecord> => {
    const film = await service.folder(owner, name);
    const { root, display } = film.placement;
    // The film is read inside the job, so the export shows what is saved when this function runs.
    // Reading already counts as part of the export under way.
    const run = (context: VideoJobContext) =>
      video.studio.exportsUnderWay.during(display, async () =>
        exportFilm(video, film, await service.read(owner, name), context),
      );
    return jobs.start(owner.projectId, owner.threadId, 'export', root.path, run, display);
  };

  const run: Readonly<Record<string, Operation>> = {
    starters: async () => ({ starters: await listVideoStarters(startersRoot) }),
    async start(input, owner) {
      const placement = await video.studio.places.find(owner, 'video', folderOf(input));
      const root = placement.root.path;
      const folder = await videoTargetFolder(root, placement.relative);
      const { starter } = input;
      // Without a starter nothing is copied, and spreading undefined into the answer below adds no
      // members.
      const copied =
        starter === undefined
          ? undefined
          : await copyVideoStarter({
              name: validateBoundedString(starter, 'starter', 1, 128),
              startersRoot,
              target: folder,
            });
      // From now on the name stands for this film, and not for one that was renamed.
      video.studio.designs.endRedirect(owner.projectId, placement.display);
      // The runtime is installed last, after a starter's files are in place, and its result tells
      // the agent what the runtime offers.
      return { directory: placement.display, ...copied, runtime: await runtime.installVideoRuntime(root, folder) };
    },
    read: (input, owner) => service.read(owner, folderOf(input)),
    async write(input, owner) {
      const name = folderOf(input);
      // The document is read afresh only to merge into. The save below is given the agent's own
      // revision and not the one just read, which would let a change based on an old reading pass.
      const { document } = await service.read(owner, name);
      // Members that were not given keep their saved values. For example, a document of only
      // captionStyle leaves captions, controls and the timeline as they are.
      const changed = { ...document, ...givenMembers(input['document'], document) };
      // This comes after the merge, so with both given, the SubRip text wins over the captions in
      // the document.
      if (typeof input['srt'] === 'string') changed.captions = parseVideoSrt(input['srt']);
      if (changed.edit && changed.captions.length > 0) videoTrackFor(changed.edit, 'caption');
      return briefly(await service.save(owner, name, changed, input['revision'], 'agent'));
    },
    timeline: (input, owner) => editor.enable(owner, folderOf(input), 'agent'),
    async import(input, owner) {
      const name = folderOf(input);
      const { document, revision: current } = await service.read(owner, name);
      if (!document.edit) throw new Error('Enable the editable timeline first');
      // The save would refuse an outdated revision too, but only after the media had been
      // imported. Checking here refuses it before any file is touched.
      if (input['revision'] !== current) throw new Error(OUTDATED_FILM);
      const assets = await editor.importAssets(owner, name, input['paths']);
      const edit = { ...document.edit, assets: [...document.edit.assets, ...assets] };
      // The revision is compared once more in here, because the user may have saved while the
      // media was being imported. The new assets join the film's files but no clip is made of
      // them; the edit operation does that.
      const saved = await service.save(owner, name, { ...document, edit }, input['revision'], 'agent');
      return { assets, revision: saved.revision };
    },
    edit: async (input, owner) =>
      briefly(await editor.apply(owner, folderOf(input), input['revision'], input['operations'])),
    async inspect(input, owner) {
      const look = assertEnum(input['look'], VIDEO_INSPECTIONS, 'look');
      const footage = await footageOf(owner, input);
      // Only a transcription needs the speech service, so strips and sound pictures work without
      // it.
      const speech = look === 'transcribe' ? await video.speech?.get() : undefined;
      // The model chosen in the sound settings is the one to prefer.
      const { asrModelId } = (await video.core.storage.getConfig()).sound;
      // Keeps the models that are available and can recognise speech. Where a model does not state
      // its capability, its runtime decides: gguf counts as cleanup and is dropped, anything else
      // counts as asr and stays. Without a speech service the list is empty.
      const models = ((await speech?.capabilities())?.installedArtifacts ?? []).filter(
        // What the user's own models can do is not always said.
        ({ available, capability, runtime }) =>
          available && (capability ?? (runtime === 'gguf' ? 'cleanup' : 'asr')) === 'asr',
      );
      // A chosen model that is not installed gives way to the first usable one. With none at all
      // this is undefined, and the inspection is started without a model.
      const model = models.find(({ artifactId }) => artifactId === asrModelId) ?? models[0];
      // The checked source replaces the one in the input, which is why it must come after the
      // spread. The other members are passed on as the agent gave them.
      return jobs.start(owner.projectId, owner.threadId, look, footage.root, (context) =>
        inspectVideo(look, footage.root, { ...input, source: footage.source }, context, speech, model?.artifactId),
      );
    },
    async track(input, owner) {
      const { root, source: name } = await footageOf(owner, input);
      // Places are fractions of the frame, so 0.5 is the middle whatever the footage's size.
      const part = (field: string): number => numberIn(input[field], field, 0, 1);
      // Built before the job starts, so that a wrong number is refused in the answer to this call
      // instead of turning up later as a failed job.
      const request = {
        root,
        source: name,
        x: part('x'),
        y: part('y'),
        width: part('width'),
        height: part('height'),
        start: timeIn(input['start'], 'start'),
        duration: timeIn(input['duration'], 'duration', 0.1),
        analyze: input['analyze'] === true,
      };
      return jobs.start(owner.projectId, owner.threadId, 'track', root, async (context) => {
        // Each run gets a folder with a random name, so two trackings of the same footage can't
        // write over each other. It is made inside the job and under the root that the footage
        // lies in.
        const output = await createContainedDirectory(root, `${TRACKING_FOLDER}/${randomUUID()}`);
        return videoWorkerJob('track', root, { ...request, output }, context);
      });
    },
    export: (input, owner) => startExport(owner, folderOf(input)),
    async jobs({ wait }, { projectId, threadId }) {
      // Without wait the deadline is now, so the loop below ends before its first pause and the
      // list is answered directly.
      const until = Date.now() + (wait === true ? WAIT_MS : 0);
      // Only this conversation's jobs count. One that runs in another conversation does not hold
      // up the answer.
      const isBusy = (): boolean => jobs.list(projectId, threadId).some(({ state }) => state === 'running');
      // Reaching the deadline is no error: the answer then still shows a running job, and the
      // agent can ask again.
      while (isBusy() && Date.now() < until) await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
      return { jobs: jobs.list(projectId, threadId) };
    },
    async cancel(input, { projectId, threadId }) {
      const id = validateBoundedString(input['jobId'], 'jobId', 1, 128);
      const cancelled = jobs.cancel(projectId, threadId, id);
      // When nothing was cancelled, the job's record is added so that the agent can see its state,
      // such as having ended before. For an id that this conversation doesn't have, the record is
      // undefined.
      return { cancelled, ...(!cancelled && { job: jobs.list(projectId, threadId).find((job) => job.id === id) }) };
    },
  };

  return {
    async execute(operation, input, owner) {
      // Looks at own members only, so that a name such as "toString", which objects inherit, is
      // answered as an unknown operation.
      const action = Object.hasOwn(run, operation) ? run[operation] : undefined;
      if (!action) throw new Error(`The video capability has no operation "${operation}".`);
      return action(input, owner);
    },
    exportFilm: startExport,
  };
}

/**
 * The satisfies clause makes the compiler refuse a name that the document doesn't have. The
 * timeline is left out because it has an operation of its own.
 */
const WRITABLE = [
  'controls',
  'captions',
  'captionStyle',
  'captionAppearance',
  'captionTransition',
  'audioTracks',
] as const satisfies readonly (keyof VideoStudioDocument)[];

/** What is wrong in them is found when the whole document is checked. Others may only come along as they are. */
function givenMembers(value: unknown, document: VideoStudioDocument): Partial<VideoStudioDocument> {
  // An agent may send back the whole document that it read. Its unchanged timeline is then equal
  // to the saved one and passes, while a timeline with another duration is refused by name.
  const now: Partial<Record<string, unknown>> = { ...document };
  const isWritable = (name: string): boolean => WRITABLE.some((member) => member === name);
  // Anything but an object gives no entries, so a write with only a SubRip text changes just the
  // captions.
  const given = Object.entries(typeof value === 'object' && value !== null ? value : {});
  const refused = given.find(([name, member]) => !isWritable(name) && !isDeepStrictEqual(member, now[name]));
  // Left out in silence, it would be taken for done.
  if (refused)
    throw new Error(
      `This changes no "${refused[0]}", only ${WRITABLE.join(', ')}. The timeline is changed with the edit operation.`,
    );
  // Members that passed only because they were unchanged are dropped here, so the result holds
  // writable ones alone.
  return Object.fromEntries(given.filter(([name]) => isWritable(name)));
}

/** The agent knows what it has written. */
function briefly({ revision: next, document: { edit }, manifest }: VideoStudioState): UnknownRecord {
  // The new revision is what the agent needs for its next change. Clips and tracks are given only
  // for a film with a timeline; otherwise the duration comes from the manifest, if there is one.
  return {
    revision: next,
    duration: edit?.duration ?? manifest?.duration,
    ...(edit && { clips: edit.clips, tracks: edit.tracks }),
  };
}
