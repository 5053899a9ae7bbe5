/** What the app keeps agents from by itself: how its words to the agent begin, and what the user reads in their place. */
export const APP_REFUSALS = {
  temporaryFolder: {
    told: 'Refused: this action works in the OS temp directory',
    why: 'uses the temp folder',
    more: 'Agents keep passing files in the project’s .tdl/tmp. This one was told so.',
  },
  missingFolder: {
    told: 'The folder of this project is not where it was: somebody has moved or renamed',
    why: 'the folder was moved',
    more: 'A file written there would begin another folder beside yours. The agent was told so.',
  },
  lostLetters: {
    told: 'Not executed: the file is not stored as UTF-8',
    why: 'would lose letters',
    more: 'The text is in an old encoding, of which this tool destroys umlauts and the like. The agent was told to use a command.',
  },
  savedSince: {
    told: 'Not executed: somebody else has saved this file since you read it',
    why: 'would undo what was saved meanwhile',
    more: 'You or another program had saved the file since this agent read it. It was told to read it again.',
  },
  ownFolders: {
    told: 'This session reads and researches. It may change files only in',
    why: 'reads only',
    more: 'It may change files in its own folders alone, and was told so.',
  },
  noWayToAsk: {
    told: 'This needs the approval of the user, and Cline has no way to ask for it',
    why: 'Cline can’t ask you',
    more: 'Choose another agent for this, or Full Access, with which it does everything unasked.',
  },
  readOnly: {
    told: 'This prompt is read-only; only read tools are allowed',
    why: 'reads only',
    more: 'What it was asked for changes nothing, and it was told so.',
  },
  noFileSystem: {
    told: 'This inbox chat can use the web and read files explicitly attached by the user',
    why: 'has attached files only',
    more: 'Choose File System beside the agent to let the chat use the files of this computer.',
  },
} as const;

export type AppRefusal = (typeof APP_REFUSALS)[keyof typeof APP_REFUSALS];

/** Some agents put words of their own before the reason that they were given. */
const LONGEST_PREFACE = 200;

/** Agents report a refused call as one that failed for the reason that they were given. */
export const appRefusalIn = (error = ''): AppRefusal | undefined =>
  Object.values(APP_REFUSALS).find(({ told }) => error.slice(0, LONGEST_PREFACE + told.length).includes(told));
