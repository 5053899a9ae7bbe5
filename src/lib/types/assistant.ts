import type { AssistantSchedule } from './assistant-schedule.ts';
import type { Thread, ThreadModelSelection } from './thread.ts';

export type { AssistantSchedule } from './assistant-schedule.ts';

/** A utility that an assistant needs. */
export interface AssistantConnection {
  utilityId: string;
  /** The service as a person writes it. */
  label: string;
  kind?: string;
  /** The connection is needed and not yet linked to an installed utility. */
  required?: true;
  /** What is still to be done to provide it, as a prompt for the agent that sets utilities up. */
  setup?: string;
}

/** `in-app` is the run's own answer; every other channel is reached through a connection. */
export const DELIVERY_CHANNELS = [
  'in-app',
  'email',
  'slack',
  'teams',
  'discord',
  'telegram',
  'whatsapp',
  'sms',
  'webhook',
] as const;
export type DeliveryChannel = (typeof DELIVERY_CHANNELS)[number];

/** Where an assistant's output goes. */
export interface AssistantDelivery {
  channel: DeliveryChannel;
  /** Never kept for `in-app`. */
  target?: string;
  note?: string;
}

/** How soon something matters, the most pressing first. */
export const TIMELINESS_BRACKETS = ['immediate', 'today', 'this-week', 'whenever'] as const;
export type TimelinessBracket = (typeof TIMELINESS_BRACKETS)[number];

/** How far something reaches, the widest first. */
export const IMPACT_BRACKETS = ['organization', 'team', 'project', 'personal'] as const;
export type ImpactBracket = (typeof IMPACT_BRACKETS)[number];

/** The agreed urgency of what an assistant reports. */
export interface AssistantPriority {
  timeliness: TimelinessBracket;
  impact: ImpactBracket;
}

export type AssistantModelSelection = ThreadModelSelection;

/** The models that run an assistant; a run whose model fails goes on with the next fallback. */
export interface AssistantAgents {
  primary?: AssistantModelSelection;
  fallbacks: AssistantModelSelection[];
}

/** The remote Vantle an assistant runs on. */
export interface AssistantExecution {
  vantleId: string;
  /** Absent means the Vantle's default checkout. */
  vantlePath?: string;
}

/** A named agent that the user sets up once and that then works for them. */
export interface Assistant {
  id: string;
  name: string;
  description?: string;
  /** Whether it runs on its own clock. */
  scheduled: boolean;
  scheduleName?: string;
  color?: string;
  /** The file name of its own icon image. */
  icon?: string;
  iconType?: string;
  /** Sanitised. */
  customSvg?: string;
  schedule: AssistantSchedule | null;
  /** When the current clock took effect: no earlier slot is due or missed. */
  scheduleUpdatedAt?: number;
  /** The instructions it follows, in Markdown; empty until authored. */
  knowledge: string;
  knowledgeUpdatedAt?: number;
  connections: AssistantConnection[];
  delivery?: AssistantDelivery;
  priority?: AssistantPriority;
  agents?: AssistantAgents;
  /** Absent means this computer. */
  execution?: AssistantExecution;
  paused: boolean;
  pinned: boolean;
  pinnedAt?: number;
  /** Smaller is higher. */
  sortOrder?: number;
  builtin?: true;
  createdAt: number;
  updatedAt: number;
}

/** What a new assistant is made from. */
export interface CreateAssistantInput extends Partial<
  Pick<
    Assistant,
    | 'description'
    | 'scheduled'
    | 'scheduleName'
    | 'color'
    | 'iconType'
    | 'schedule'
    | 'knowledge'
    | 'connections'
    | 'delivery'
    | 'priority'
    | 'agents'
    | 'execution'
    | 'paused'
  >
> {
  name: string;
}

export interface CreatedAssistant {
  assistant: Assistant;
  /** In which its knowledge is written. */
  knowledgeThread: Thread;
}

type Clearable<Keys extends keyof Assistant> = { [Key in Keys]?: Assistant[Key] | null };

/** An absent field stays as it is; null clears one. */
export interface AssistantPatch
  extends
    Partial<Pick<Assistant, 'name' | 'scheduled' | 'schedule' | 'knowledge' | 'connections' | 'agents' | 'paused'>>,
    Clearable<
      | 'description'
      | 'scheduleName'
      | 'color'
      | 'icon'
      | 'iconType'
      | 'customSvg'
      | 'delivery'
      | 'priority'
      | 'execution'
    > {}

export type KnowledgeRevisionCause = 'setup' | 'edit' | 'restore';

/** One kept version of an assistant's knowledge. */
export interface AssistantKnowledgeRevision {
  id: string;
  assistantId: string;
  sequence: number;
  cause: KnowledgeRevisionCause;
  label?: string;
  characters: number;
  /** Blank ones are not counted. */
  lines: number;
  excerpt: string;
  createdAt: number;
  /** Only when one version is read by its id. */
  knowledge?: string;
}

export interface AssistantDeletionSummary {
  removedThreadIds: string[];
  taskCount: number;
  runCount: number;
  /** Whether every folder of the assistant is gone. */
  artifactsRemoved: boolean;
}

/** One execution of a task. */
export interface AssistantRun {
  thread: Thread;
  /** The first words of what it found; empty until it has said something. */
  answer: string;
}

export interface AssistantRuns {
  /** The newest first. */
  runs: AssistantRun[];
  /** So many older ones were deleted to make room. */
  deleted: number;
}

/** A slot that the app did not run on time. */
export interface MissedRun {
  id: string;
  /** The task's thread. */
  threadId: string;
  assistantId?: string;
  dueAt: number;
  detectedAt: number;
  title: string;
  /** `at-work`: the run before was not done yet. */
  reason?: 'app-closed' | 'delayed' | 'at-work' | 'not-started';
  status: 'pending' | 'dismissed' | 'run';
}

/** A slot that the user chose to skip. */
export interface SkippedAssistantRun {
  id: string;
  taskId: string;
  assistantId: string;
  dueAt: number;
}

/** A run that nobody watched. */
export interface BackgroundRun {
  taskId: string;
  assistantId?: string;
  runThreadId: string;
  reason: 'scheduled' | 'caught-up';
  startedAt: number;
  settledAt?: number;
  outcome?: 'completed' | 'failed' | 'parked';
  errorSummary?: string;
  acknowledgedAt?: number;
  /** How many cards the app answered in the user's place. */
  autoAnswered: number;
}

/** What was said last in an assistant's conversations. */
export interface AssistantPreview {
  assistantId: string;
  role: 'user' | 'assistant';
  text: string;
  at: number;
}
