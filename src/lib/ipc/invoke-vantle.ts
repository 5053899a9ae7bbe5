import type { ThreadResourceGate } from '../types/admission.ts';
import type { Thread } from '../types/thread.ts';
import type {
  VantleAgentPreview,
  VantleAgentRegistered,
  VantleAgentScript,
  VantleClockOutcome,
  VantleGitVerification,
  VantleHarnessInventoryItem,
  VantlePeek,
  VantlePreflight,
  VantleSetupOperation,
  VantleSetupProgress,
} from '../types/vantle-setup.ts';
import type {
  PresentedVantleEntry,
  TransferReview,
  TransferReviewInput,
  VantleAgentRegistration,
  VantleAgentScriptRequest,
  VantleConnectionStatus,
  VantleFolders,
  VantleRegistryState,
  VantleSettingsInput,
  VantleSetupRequest,
} from '../types/vantle.ts';
import type { VantleProbe } from '../vantles/service-protocol.ts';
import { channel } from './channel.ts';

type HarnessCall = (vantleId: string, harnessId: string) => VantleHarnessInventoryItem;

export const invokeVantleContract = {
  'system:threadResourceGate': channel<(projectId: string, threadId: string) => ThreadResourceGate>(),
  'vantle:save': channel<(settings: VantleSettingsInput) => PresentedVantleEntry>(),
  /** The bridge turns the error into the failure of the page's call. */
  'vantle:probe': channel<(vantleId: string, refresh?: boolean) => VantleProbe | { vantleProbeError: string }>(),
  'vantle:reviewTransfer': channel<(transfer: TransferReviewInput) => TransferReview>(),
  /** `path` may begin with `~`. */
  'vantle:listFolders': channel<(vantleId: string, path: string) => VantleFolders>(),
  /** Copies what the review of this id has listed. */
  'vantle:executeTransfer': channel<(reviewId: string) => TransferReview>(),
  /** Where the thread's next turns run. `untold` leaves a machine that cannot say whether the last one still does. */
  'vantle:selectThread':
    channel<
      (projectId: string, threadId: string, vantleId: string, workspacePath?: string, untold?: boolean) => Thread
    >(),
  'vantle:timezone:sync': channel<(vantleId: string) => VantleClockOutcome>(),
  'vantle:harness:inventory': channel<(vantleId: string, refresh?: boolean) => VantleHarnessInventoryItem[]>(),
  /** One of the app's own channels, at the checkout of a thread on a Vantle. */
  'vantle:rootOperation':
    channel<
      (
        projectId: string,
        threadId: string,
        channel: string,
        args: readonly unknown[],
        expectedVantleId?: string,
      ) => unknown
    >(),
  'vantle:hostTrust:respond': channel<(requestId: string, approved: boolean) => void>(),
  'vantle:getState': channel<() => VantleRegistryState>(),
  'vantle:setDefault': channel<(vantleId: string) => VantleRegistryState>(),
  /** The remote ones alone; this computer is always the first. */
  'vantle:reorder': channel<(vantleIds: string[]) => VantleRegistryState>(),
  /**
   * The agents whose sign-ins were copied there, and whether a key for GitHub was. Null stands for accounts that this computer
   * does not have.
   */
  'vantle:copiedAccounts': channel<(vantleId: string) => { harnessIds: (string | null)[]; hasGitKey: boolean }>(),
  'vantle:remove': channel<(vantleId: string, deleteAccounts?: boolean) => VantleRegistryState>(),
  'vantle:peek': channel<(vantleId: string, refresh?: boolean) => VantlePeek>(),
  'vantle:peekAll': channel<(vantleIds: string[], refresh?: boolean) => VantlePeek[]>(),
  'vantle:cached': channel<(vantleId: string) => VantlePeek | null>(),
  /** Of this computer, too. */
  'vantle:inspect': channel<(vantleId: string) => VantleConnectionStatus>(),
  /** A later test with the same id ends this one. */
  'vantle:testConnection': channel<(requestId: string, settings: VantleSettingsInput) => VantleConnectionStatus>(),
  'vantle:cancelTest': channel<(requestId: string) => void>(),
  'vantle:setup:preflight': channel<(vantleId: string) => VantlePreflight>(),
  'vantle:setup:start': channel<(vantleId: string, request: VantleSetupRequest) => VantleSetupOperation>(),
  'vantle:setup:retry': channel<(vantleId: string) => VantleSetupOperation>(),
  'vantle:setup:cancel': channel<(vantleId: string) => VantleSetupOperation>(),
  'vantle:setup:get': channel<(vantleId: string) => VantleSetupOperation | null>(),
  'vantle:setup:progress': channel<(vantleId: string, after?: number) => VantleSetupProgress>(),
  'vantle:harness:install': channel<HarnessCall>(),
  'vantle:harness:update': channel<HarnessCall>(),
  'vantle:harness:uninstall': channel<HarnessCall>(),
  'vantle:verifyGitIdentity': channel<(vantleId: string) => VantleGitVerification>(),
  'vantle:agent:script': channel<(request: VantleAgentScriptRequest) => VantleAgentScript>(),
  'vantle:agent:preview': channel<(code: string) => VantleAgentPreview>(),
  'vantle:agent:test': channel<(requestId: string, registration: VantleAgentRegistration) => VantleConnectionStatus>(),
  'vantle:agent:register': channel<(registration: VantleAgentRegistration) => VantleAgentRegistered>(),
  /** Answers where a development server on the Vantle is reached from here. */
  'vantle:openPort': channel<(vantleId: string, port: number) => string>(),
};
