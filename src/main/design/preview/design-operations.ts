/*
 * Builds the named operations by which an agent works on design folders, and hands out descriptors
 * for some of them. `designOperations` wires the reference, motion, review and media services once
 * from the studio, then puts them behind a map from name to function. `run` looks a name up there
 * and passes input and context on. Previewing is composed here rather than delegated: it finds the
 * folder, opens it in the browser, records what was shown and gathers notes for the answer.
 */
import { choiceSchema, objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { MediaOperations } from '../media/media-operations.ts';
import { MAX_DESIGN_MEDIA_SOURCE_LENGTH } from '../media/remote-media.ts';
import { DesignReviewService } from '../review/design-review-service.ts';
import type { AuthoredWorkPlacement } from '../roots/work-places.ts';
import type { Studio } from '../studio.ts';
import { readDesignContracts, writeDesignContract } from './design-contracts.ts';
import { DesignMotionService, type MotionCheckpoint } from './design-motion-service.ts';
import { missingPageNote, openDesignPreview } from './design-preview.ts';
import { DesignReferences } from './design-reference.ts';
import type { DesignOperationContext } from './operation-context.ts';

/** What the studio's own records and history do for an operation. */
export interface DesignOperationHooks {
  /** Where a folder is, also one that the user has moved since its name was noted. */
  place(context: DesignOperationContext, directory: string): Promise<AuthoredWorkPlacement>;
  /** The thread has shown this folder, which is its work from now on. */
  record(context: DesignOperationContext, shown: { directory: string; entry: string | null }): unknown;
  /**
   * Handed unchanged to the motion service; the operations here don't call it themselves.
   */
  checkpoint(context: DesignOperationContext, checkpoint: MotionCheckpoint): Promise<unknown>;
}

/**
 * One signature lets services with different methods share a map. Input values are unknown, so
 * whoever reads one has to narrow it first, as `show` does with `typeof named === 'string'`.
 */
type Operation = (input: UnknownRecord, context: DesignOperationContext) => Promise<unknown>;

export interface DesignOperations {
  tools: readonly OperationDescriptor[];
  /** Also for the video studio, which brings a subject of its own. */
  review: DesignReviewService;
  media: MediaOperations;
  /**
   * Rejects when no operation has the name; otherwise settles as the operation itself does.
   */
  run(operation: string, input: UnknownRecord, context: DesignOperationContext): Promise<unknown>;
}

/**
 * One schema for both `lint`, which requires it, and `save-media`, where it may be absent. A
 * change of its wording reaches both.
 */
const directory = textSchema('The design’s folder, as the preview answered it.');
const entry = textSchema('The screen’s page in that folder, such as index.html.');

/**
 * Describes six operations, while the map in `designOperations` holds twelve: `critique`, the four
 * `motion-` ones and `generate` run by name but have no descriptor in this list. A new entry also
 * needs one in the map under the same name, or `run` throws for it.
 */
export const DESIGN_OPERATION_TOOLS: readonly OperationDescriptor[] = [
  {
    name: 'preview',
    description:
      'Serve a design folder and show it in this thread’s browser tab, which reloads by itself on every later write. The user sees it at once. Preview again only for another folder, screen or entry file.',
    inputSchema: objectSchema({
      directory: textSchema('The design’s folder, relative to the project. Absent: the folder of all designs.'),
      entry: textSchema('The page to show. Absent: the list of the folder.'),
      attention: choiceSchema(
        ['focus', 'background'],
        'focus brings the tab to the user when it is first opened; background, the default, leaves them where they are.',
      ),
    }),
  },
  {
    name: 'read-contract',
    description: 'Read the project’s design contracts: DESIGN.md in its root, in apps or in src.',
    inputSchema: objectSchema({}),
  },
  {
    name: 'write-contract',
    description:
      'Publish the project’s design contract as DESIGN.md in its root. Former contracts are moved aside and kept. Only when the user asked for one.',
    inputSchema: objectSchema({ markdown: textSchema('The whole contract, at most 128 KiB.') }, ['markdown']),
  },
  {
    name: 'extract-reference',
    description:
      'Measure the palette, typography, components and logos of a public web page, in a hidden page that is signed in nowhere.',
    inputSchema: objectSchema({ url: textSchema('An http or https address.') }, ['url']),
  },
  {
    name: 'lint',
    description:
      'Check one screen’s source for craft faults, which must be mended, and for motion that deserves a look.',
    inputSchema: objectSchema({ directory, entry }, ['directory', 'entry']),
  },
  {
    name: 'save-media',
    description:
      'Save the picture, clip or sound behind a link into the design’s folder, so that pages refer to a file that stays. The links of generators expire.',
    inputSchema: objectSchema(
      {
        source: textSchema('A public https link.', MAX_DESIGN_MEDIA_SOURCE_LENGTH),
        name: textSchema('For the file, without folder and ending.', 48),
        directory,
      },
      ['source'],
    ),
  },
];

/** The operations of the design capability that work on folders and pages. */
export function designOperations(studio: Studio, hooks: DesignOperationHooks): DesignOperations {
  const { core, places, workRoots, registry } = studio;
  const { database, directoryPreviews: previews, storage, threadManager } = core;
  // Shared by `openDesignPreview` and the motion service, so both work with the same servers,
  // browser and remembered targets.
  const preview = { previews, browser: studio.browser, targets: studio.targets };
  const references = new DesignReferences(studio.web);
  const motion = new DesignMotionService({
    ...preview,
    places,
    // A function, since one service instance serves all projects and the root is asked for by
    // project at the time of the call.
    defaultRoot: (projectId) => workRoots.currentWorkRoot('design', projectId),
    checkpoint: hooks.checkpoint,
  });
  const review = new DesignReviewService({
    database,
    places,
    // Takes the model from the thread's settings, not from the context of the call. A thread that
    // isn't found yields three undefined values instead of an error.
    modelOf: async (threadId) => {
      const { harnessId, providerId, modelId } = threadManager.findThread(threadId)?.settings ?? {};
      return { harnessId, providerId, modelId };
    },
  });
  const media = new MediaOperations({
    places,
    service: studio.generation,
    // Read at each call, so that the configuration isn't frozen at the time of wiring.
    config: () => storage.getConfig(),
    sessionKind: async ({ threadId }) => threadManager.findThread(threadId)?.authoredWorkKind ?? null,
  });
  // Both contract operations start from this same root path, so reading and writing agree on the
  // place.
  const contractRoot = async (context: DesignOperationContext): Promise<string> =>
    (await places.authoredWorkRoot(context)).path;

  // The order counts: the folder is found, opened, then recorded, and the notes are made from what
  // was really shown.
  const show: Operation = async (input, context) => {
    const { projectId } = context;
    const named = input['directory'];
    // A string goes through the hook, which follows folders that have moved. Everything else, an
    // absent name included, goes to `places.find` as it came.
    const place = await (typeof named === 'string'
      ? hooks.place(context, named)
      : places.find(context, 'design', named));
    const defaultRoot = workRoots.currentWorkRoot('design', projectId);
    // Any value other than exactly `focus` counts as `background`, so an absent or misspelt one
    // doesn't bring the tab forward.
    const attention = input['attention'] === 'focus' ? 'focus' : 'background';
    // The folder is served by its path relative to its root, but named by `display` in the answer
    // and in the records. With `thread` the page lands in the thread's one work tab and no screen
    // tab is remembered.
    const shown = await openDesignPreview(preview, {
      ...context,
      projectPath: place.root.path,
      directory: place.relative,
      display: place.display,
      defaultRoot,
      entry: input['entry'],
      tab: 'thread',
      attention,
      reveal: false,
    });
    // Stays behind the opening, which throws for a folder that can't be served: a failed preview
    // must not become the thread's work.
    await hooks.record(context, { directory: shown.directory, entry: shown.entry });
    // Empty or null notes fall out at `filter(Boolean)` below. For an `index.html` that isn't
    // written yet, the joined note starts with “There is no index.html in this folder”; once it
    // exists, that part is gone.
    const notes = [
      await missingPageNote(place.absolute, shown.entry),
      await registry.noteOn(projectId, 'design', place.relative),
      shown.tab
        ? 'Activate the in-app browser capability to screenshot this tab, change its viewport, or read its console.'
        : 'No browser tab was opened, so this URL is for the user to open while the app is running.',
    ];
    // `origin` and `tabId` are left out of what the caller gets.
    const { url, directory: folder, entry: page, served, tab } = shown;
    return { url, directory: folder, entry: page, served, attention, tab, note: notes.filter(Boolean).join(' ') };
  };

  // The arrow functions call each method on its service, which keeps `this` bound. A Map also
  // finds nothing for names such as `constructor`, which a plain object would inherit.
  const operations = new Map<string, Operation>([
    ['preview', show],
    ['read-contract', async (_input, context) => readDesignContracts(await contractRoot(context))],
    ['write-contract', async (input, context) => writeDesignContract(await contractRoot(context), input['markdown'])],
    ['extract-reference', (input) => references.extractDesignReference(input['url'])],
    ['lint', (input, context) => review.lint(input, context)],
    ['critique', (input, context) => review.critique(input, context)],
    ['motion-read', (input, context) => motion.read(input, context)],
    ['motion-preview', (input, context) => motion.preview(input, context)],
    ['motion-apply', (input, context) => motion.apply(input, context)],
    ['motion-inspect', (input, context) => motion.inspect(input, context)],
    ['save-media', (input, context) => media.saveMedia(input, context)],
    ['generate', (input, context) => media.generate(input, context)],
  ]);
  return {
    tools: DESIGN_OPERATION_TOOLS,
    review,
    media,
    // Being async, it turns the error for an unknown name into a rejected promise, so callers
    // handle one kind of failure.
    async run(operation, input, context) {
      const run = operations.get(operation);
      if (!run)
        throw new Error(
          `The design preview executor handles preview, checkpoint, history and restore, and no operation named "${operation}".`,
        );
      return run(input, context);
    },
  };
}
