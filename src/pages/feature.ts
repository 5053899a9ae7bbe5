import type { LucideIcon } from 'lucide-react';
import type { FC } from 'react';
import type { ToolPart } from '../lib/types/agent-message.ts';
import type { UiActionDescriptor } from '../lib/types/tools/app-control.ts';
import type { GitStatus } from '../lib/types/source-control/git.ts';
import type { TerminalHandoff } from '../lib/types/harness.ts';
import type { Project } from '../lib/types/project.ts';
import type { ProjectFileEntry } from '../lib/types/project-file.ts';
import type { Thread } from '../lib/types/thread.ts';
import type { Suggestion } from './composer/suggestions.ts';
import type { Turn } from './conversation/turns.ts';
import type { Hit } from './palette/chooser.tsx';
import type { WaitingCard } from './state/cards.ts';
import type { FilePlace } from './state/file-place.ts';
import type { OpenThread } from './state/open-thread.ts';
import type { DockTabId, ProjectTabId, SettingsPageId } from './state/places.ts';
import type { Workspace } from './state/workspace.ts';
import type { MenuEntry } from './ui/menu.tsx';

/**
 * What a feature adds to the window, named in its `feature.tsx` and listed in `features.ts`. That file is loaded before
 * the first picture: its components come through `later`, its styles with them, its state through `perWorkspace`.
 */
export interface Feature extends Slots {
  /** Runs before the first picture, for what must hear every event. */
  start?: (workspace: Workspace) => void;

  dockTabs?: readonly DockTab[];
  pages?: readonly WholePage[];
  projectTabs?: readonly ProjectTab[];
  settingsPages?: readonly SettingsPage[];
  settingsSections?: readonly SettingsSection[];
  /** Drawn in place of the usual card, in the conversation and on the rail. */
  cards?: readonly { takes: (card: WaitingCard) => boolean; Card: FC<CardProps> }[];
  /** Draws what an agent says, where it says it in a form of its own. */
  answers?: readonly ({ takes: (thread: Thread) => boolean } & AnswerForm)[];
  /** Drawn in place of the usual row of a call. */
  toolRows?: readonly { takes: (part: ToolPart) => boolean; Row: FC<ToolRowProps> }[];

  commands?: readonly Command[];
  /** Commands for things that come and go, made when the palette asks. */
  commandsNow?: (workspace: Workspace) => Command[];
  /** What "New thread" makes where the reader is, in place of a thread of the project at hand. */
  newHere?: (workspace: Workspace) => { title: string; run: () => Promise<void> } | undefined;
  /** What an agent that steers the app may do in the window. Nothing that answers for the user or shows a key. */
  agentActions?: readonly AgentAction[];
  /** What the palette finds beside commands and threads, from two letters on. */
  paletteHits?: (workspace: Workspace, query: string) => Promise<Hit[]>;
  /** What an @ in a message offers beside files and conversations. */
  mentions?: (workspace: Workspace, thread: Thread, query: string) => Promise<Suggestion[]>;
  /** True keeps a message in its composer, because the feature asks something about it first and then sends it. */
  holdMessage?: (workspace: Workspace, thread: Thread, text: string) => false | Promise<boolean>;
  /** Hears of every message that a conversation has taken from its composer. */
  messageSent?: (workspace: Workspace, thread: Thread, text: string) => void;
  threadMenu?: (workspace: Workspace, thread: Thread) => MenuEntry[];
  projectMenu?: (workspace: Workspace, project: Project) => MenuEntry[];
  fileMenu?: (workspace: Workspace, place: FilePlace, entry: ProjectFileEntry) => MenuEntry[];
  /** Below Credentials, in the menu of the dock's and the project's Git. */
  gitMenu?: (workspace: Workspace, place: FilePlace) => MenuEntry[];
  /** Runs the installs, sign-ins and clones that ask their questions in a terminal. */
  terminals?: (workspace: Workspace) => HandoffRunner;
}

/** Places where every feature may draw, in the order of the list, and what each place hands it. */
export interface SlotProps {
  /** Dialogs and floating pictures, whatever page is open. */
  Overlay: object;
  /** In the left column, below Chats. */
  ThreadsSection: object;
  /** Above the left column's footer. */
  FooterLine: object;
  /** Before Settings. With the class `stays` it is still there when the column is folded. */
  FooterIcon: object;
  /** On the rail, below the cards. */
  RailSection: object;
  /** Behind the thread's title: where it works. */
  ThreadHead: { thread: Thread };
  ComposerPick: { thread: Thread };
  /** Before Send. */
  ComposerButton: { thread: Thread };
  /** At the conversation's end, above the waiting cards: lines of the class `offer`, or a card that no agent waits for. */
  Offers: { thread: Thread };
  /** Icons below an answer that has ended. */
  AnswerActions: { turn: Turn };
  /** In the dock's Git, between the changes and the commits. */
  GitSection: { place: FilePlace; status: GitStatus };
  /** A section of the dock's Context. */
  ContextSection: { thread: Thread };
}
export type Slots = { [Name in keyof SlotProps]?: FC<SlotProps[Name]> };

export interface Command {
  /** Needed with `keys`: the keys that the reader chose are kept under it. */
  id?: string;
  title: string;
  /** What the command is about, when its title doesn't say it. */
  where?: string;
  /** Other words that people look for. */
  also?: string;
  /** Leads to a setting; what can be done comes before it. */
  isSetting?: boolean;
  /** It takes something away or elsewhere at once: Enter runs it only once the reader has gone to it. */
  byHand?: boolean;
  /** Such as `Mod Shift D`, where `Mod` is Ctrl, or Command on a Mac. */
  keys?: string;
  /** Its keys also work while a dialog waits for an answer: what lies behind the dialog stays as it is. */
  overDialogs?: boolean;
  /** It goes on while its keys are held. All others run once: what they opened would close again. */
  repeats?: boolean;
  when?: (workspace: Workspace) => boolean;
  run: (workspace: Workspace) => void;
}

export interface AgentAction extends UiActionDescriptor {
  /** What it answers or throws goes to the agent. */
  run: (workspace: Workspace, params: Record<string, unknown>) => unknown;
}

export interface DockProps {
  thread: Thread;
  open: OpenThread;
}

/** Opened by `navigation.openDock`; `navigation.seatInDock` gives it the fifth seat and leaves the reader where they are. */
export interface DockTab {
  id: DockTabId;
  name: string;
  /** What it shows, for the menu of those that share a seat. */
  about?: string;
  Panel: FC<DockProps>;
  /** A figure behind the name, of the class `fact`. */
  Fact?: FC<DockProps>;
  /** The command whose keys are shown beside it. */
  command?: string;
  when?: (thread: Thread, workspace: Workspace) => boolean;
  /** Opens its page, from "Wide view". */
  grow?: (workspace: Workspace, thread: Thread) => void;
  /** Where some threads have no such page. */
  canGrow?: (thread: Thread) => boolean;
  /** What is open in it beside a thread, such as terminals: the switcher leads to each. */
  parts?: (workspace: Workspace, thread: Thread) => readonly DockPart[] | Promise<readonly DockPart[]>;
}

export interface DockPart {
  id: string;
  name: string;
  where?: string;
  isShown: boolean;
  show: () => void;
}

export interface SubjectProps {
  /** What the page was opened at, in the feature's own terms. */
  subject: string | undefined;
}

/** Takes the conversation's place, by `navigation.openPage`. It draws a `Page` with a pattern in it. */
export interface WholePage {
  id: string;
  Page: FC<SubjectProps>;
  /** The left column keeps its names. */
  keepsThreads?: boolean;
  /** It makes room for the rail, as a conversation does. */
  besideRail?: boolean;
  when?: (workspace: Workspace) => boolean;
}

/** Opened by `navigation.openProject`. It draws a pattern, whose `actions` join the project's head. */
export interface ProjectTab {
  id: ProjectTabId;
  name: string;
  Page: FC<{ project: Project } & SubjectProps>;
  Fact?: FC<{ project: Project }>;
  /** A tab that cannot apply to a project is absent. */
  when?: (workspace: Workspace, project: Project) => boolean | Promise<boolean>;
}

/** A setting that the menu's search and the palette find. */
export interface NamedSetting {
  /** As it stands on its page. */
  name: string;
  /** Other words that people look for. */
  also?: string;
}

/** Opened by `navigation.openSettings`. */
export type SettingsPage = {
  id: SettingsPageId;
  name: string;
  /** Stands behind the name, unless the page has tabs. */
  about?: string;
  /** Stands for the name where there is no room for it. */
  icon: LucideIcon;
  settings?: readonly NamedSetting[];
  /** What it is, behind a name in the menu that nobody knows at first. */
  plainly?: string;
  /** Behind its name in the menu, of the class `fact`. */
  Fact?: FC;
} & (
  | /** A column of settings, which other features' sections follow. */ { Body: FC; Actions?: FC }
  | /** A pattern; it places `SettingsSections` itself. */ { Page: FC<SubjectProps> }
);

/** A heading and its settings on another feature's page. */
export interface SettingsSection {
  page: SettingsPageId;
  Section: FC;
  settings?: readonly NamedSetting[];
}

export interface CardProps {
  card: WaitingCard;
  thread: Thread;
  focus: boolean;
}

export interface AnswerForm {
  Words: FC<WordsProps>;
  /** The same in Markdown, for those who copy or hear it. */
  said: (text: string) => string;
}

export interface WordsProps {
  text: string;
  /** They are still being written. */
  streaming?: boolean;
}

export interface ToolRowProps {
  part: ToolPart;
  folder: string;
  running: boolean;
}

export interface HandoffRunner {
  /** Answers the exit code; -1 when the person closed the terminal before the command had ended. */
  run(handoff: TerminalHandoff): Promise<number>;
  runUnseen(handoff: TerminalHandoff): UnseenRun;
  endHandoff(): void;
}

export interface UnseenRun {
  /** Answers the exit code. */
  ended: Promise<number>;
  /** Brings its terminal up while it runs, should it have a question. */
  show: () => void;
}
