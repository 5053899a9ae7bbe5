/*
 * Answers the design channels for a project with two designs, six screens and five revisions.
 * Boards, pictures and histories are derived from two short lists and from one reading of the
 * clock, taken when the handlers are built, so their ages fit together. The handlers mostly add
 * the project, directory or path of the request to this data. Restoring returns the same history
 * as before; the chosen view of the screens is what a later answer remembers.
 */
import type {
  DesignScreenPicture,
  PageHistory,
  ScreenBoard,
  ScreenFrameState,
  WorkFolderEntry,
  WorkGroupBoard,
  WorkHistory,
  WorkRevision,
} from '../../src/lib/types/design.ts';
import { designScreenName } from '../../src/lib/design/screen-entries.ts';
import type { Handlers, StandIn } from './stand-in.ts';

const MINUTE = 60_000;
const SCREENS = ['overview', 'all-invoices', 'one-invoice', 'pay-by-card', 'card-declined', 'paid'].map(
  (name) => `${name}.html`,
);
/**
 * Oldest first. The step without a label becomes the one revision whose cause is the user instead
 * of the agent.
 */
const STEPS = ['First draft', 'Invoice beside the form', undefined, 'Offer bank transfer', 'Amount on the button'];

/**
 * The markup must be encoded, because a bare # in its colours would end the data and start a
 * fragment of the URL.
 */
const pictureOf = (entry: string): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 400"><rect width="640" height="400" fill="#f5f4ee"/><rect width="160" height="400" fill="#14382d"/><text x="200" y="80" font-size="32">${designScreenName(entry)}</text></svg>`)}`;

/** A project with two designs, one of which has lost its folder. */
export function designAnswers(standIn: StandIn): Handlers {
  const now = Date.now();
  // Undefined if the world has no thread when the handlers are built; the designs then have no
  // creator and the project has no current design.
  const [thread] = standIn.world.threads;
  // Only the second design, at index 1, gets the missing key. It was also updated 30 minutes
  // before the first.
  const designs: WorkFolderEntry[] = ['billing-portal', 'report-filters'].map((name, index) => ({
    directory: `.tdl/designs/${name}`,
    name: designScreenName(name),
    hasEntry: true,
    createdAt: now - 400 * MINUTE,
    updatedAt: now - index * 30 * MINUTE,
    creatorThreadId: thread?.id ?? null,
    ...(index > 0 && { missing: true }),
  }));
  // Only the first design is a member of the group, so the second belongs to none.
  const board = (projectId: string): WorkGroupBoard => ({
    projectId,
    kind: 'design',
    groups: [
      { id: 'g', kind: 'design', name: 'Release 8.3', position: 0, collapsed: false, createdAt: 1, updatedAt: 1 },
    ],
    members: [{ directory: '.tdl/designs/billing-portal', groupId: 'g', position: 0 }],
    view: 'cards',
    updatedAt: 1,
  });
  // The project is left blank here and filled in with each request. The first three screens go to
  // the first group and the rest to the second, with positions starting again at 0: index 4,
  // card-declined.html, is at position 1 of Paying.
  const screens: ScreenBoard = {
    projectId: '',
    directory: '.tdl/designs/billing-portal',
    groups: ['Invoices', 'Paying'].map((name, position) => ({ id: name, name, position, collapsed: false })),
    placements: SCREENS.map((entry, index) => ({
      entry,
      groupId: index < 3 ? 'Invoices' : 'Paying',
      position: index % 3,
    })),
    order: 'custom',
    view: 'cards',
    updatedAt: 1,
  };
  // Ids count from 0 and sequences from 1. The ages fall by 20 minutes a step, from 100 minutes
  // for r0 to 20 for r4.
  const revisions = STEPS.map((label, index): WorkRevision => ({
    id: `r${index}`,
    sequence: index + 1,
    cause: label ? 'agent' : 'user',
    ...(label && { label }),
    changedFiles: 1,
    changedPaths: ['pay-by-card.html'],
    fileCount: 6,
    totalBytes: 9_000,
    createdAt: now - (STEPS.length - index) * 20 * MINUTE,
  }));
  // The cursor stands on the newest revision, which is why there is something to undo and nothing
  // to redo.
  const at = { cursorIndex: revisions.length - 1, modified: false, gitBacked: false, canUndo: true, canRedo: false };
  // The cursor's id is written out and must name the revision at cursorIndex. Another entry in
  // STEPS would move the index to 5 and need r5 here.
  const history = (directory: string): WorkHistory => ({ directory, revisions, cursorId: 'r4', files: [], ...at });
  // A page's revisions carry their id under another key, so it is renamed while the rest is
  // copied. The path doesn't filter anything: each page gets all five.
  const ofPage = (directory: string, path: string): PageHistory => ({
    directory,
    path,
    revisions: revisions.map(({ id: revisionId, ...revision }) => ({ ...revision, revisionId, present: true })),
    ...at,
  });
  // Lists the screens without image data or size; the thumbnail handler is the one that returns a
  // drawn picture.
  const pictures = SCREENS.map((entry, index): DesignScreenPicture => ({
    entry,
    name: designScreenName(entry),
    updatedAt: now - index * 7 * MINUTE,
    dataUrl: null,
    width: 0,
    height: 0,
  }));
  // Belongs to a second frame of pay-by-card.html. The canvas thus has seven frames for six
  // screens, and an entry alone doesn't identify a frame.
  const menu: ScreenFrameState = { click: '#more', focus: null, scroll: null, hash: null, search: null, wait: 500 };
  const frame = (entry: string, title: string, state: ScreenFrameState | null = null) => ({
    entry,
    title,
    caption: null,
    width: null,
    height: null,
    state,
  });
  return {
    'design:getState': (projectId, threadId) => ({
      projectId,
      threadId,
      kind: 'design',
      active: true,
      current: null,
      items: designs,
      defaultDirectory: '.tdl/designs',
      root: '.tdl/designs',
    }),
    'design:projectWork': (projectId) => ({
      projectId,
      design: designs,
      video: designs
        .slice(0, 1)
        .map((design) => ({ ...design, directory: '.tdl/videos/billing-film', name: 'Billing Film' })),
      roots: { design: '.tdl/designs', video: '.tdl/videos' },
      current: thread ? { [thread.id]: '.tdl/designs/billing-portal' } : {},
    }),
    'design:rankings': () => [
      { harness: 'claude-code', provider: 'anthropic', model: 'claude-sonnet-5', samples: 6, score: 8.35 },
    ],
    'design:workGroups': board,
    'design:screenBoard': (projectId) => ({ ...screens, projectId }),
    'design:setScreenView': (view) => (screens.view = view),
    'design:screens': () => pictures,
    'design:thumbnail': (_project, _thread, directory, entry) => ({
      directory,
      dataUrl: pictureOf(entry ?? ''),
      width: 640,
      height: 400,
      tabId: null,
    }),
    'design:screenCanvas': (_project, _thread, directory) => ({
      directory,
      metadataError: null,
      columns: 2,
      sketches: [],
      orphanFrames: [],
      frames: [...SCREENS.map((entry) => frame(entry, entry)), frame('pay-by-card.html', 'Saved cards', menu)],
    }),
    'design:history': (_project, _thread, directory) => history(directory),
    'design:pageHistory': (_project, _thread, directory, path) => ofPage(directory, path),
    'design:historyRestore': (_project, _thread, directory) => history(directory),
    'design:historyRestoreFile': (_project, _thread, directory, path) => ({
      history: history(directory),
      page: ofPage(directory, path),
    }),
  };
}
