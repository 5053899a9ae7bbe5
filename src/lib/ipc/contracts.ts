/*
 * Gathers the request contracts into one tuple and derives from it the types for calling by
 * channel name. Data flows through the types alone: the tuple's members become a union, `Joined`
 * turns that into one contract with the channels of all, and `CallOf` reads the call behind a
 * name. A new contract therefore needs only its place in the tuple for its channels to be known to
 * the types below. The tuple itself also exists at run time, where the keys of its records are the
 * channel names.
 */
import type { CallOf } from './channel.ts';
import { invokeAccountContract } from './invoke-account.ts';
import { invokeAgentContract } from './invoke-agent.ts';
import { invokeAppContract } from './invoke-app.ts';
import { invokeAppControlContract } from './invoke-app-control.ts';
import { invokeAssistantContract } from './invoke-assistant.ts';
import { invokeBrowserContract } from './invoke-browser.ts';
import { invokeDesignContract } from './invoke-design.ts';
import { invokeDisplayContract } from './invoke-display.ts';
import { invokeEngineeringContract } from './invoke-engineering.ts';
import { invokeExpertContract } from './invoke-expert.ts';
import { invokeGitContract } from './invoke-git.ts';
import { invokeGithubContract } from './invoke-github.ts';
import { invokeHarnessContract } from './invoke-harness.ts';
import { invokeLocalAiContract } from './invoke-local-ai.ts';
import { invokeNotificationContract } from './invoke-notification.ts';
import { invokeProjectContract } from './invoke-project.ts';
import { invokePullRequestContract } from './invoke-pull-request.ts';
import { invokeRecordsContract } from './invoke-records.ts';
import { invokeSearchContract } from './invoke-search.ts';
import { invokeSpeechContract } from './invoke-speech.ts';
import { invokeSystemContract } from './invoke-system.ts';
import { invokeThreadContract } from './invoke-thread.ts';
import { invokeUpdaterContract } from './invoke-updater.ts';
import { invokeUtilitiesContract } from './invoke-utilities.ts';
import { invokeVantleContract } from './invoke-vantle.ts';
import { invokeVerdaneContract } from './invoke-verdane.ts';
import { invokeVideoContract } from './invoke-video.ts';

/** Every request a page may make; a channel stands in exactly one contract. */
export const invokeContracts = [
  invokeAccountContract,
  invokeAgentContract,
  invokeAppContract,
  invokeAppControlContract,
  invokeAssistantContract,
  invokeBrowserContract,
  invokeDesignContract,
  invokeDisplayContract,
  invokeEngineeringContract,
  invokeExpertContract,
  invokeGitContract,
  invokeGithubContract,
  invokePullRequestContract,
  invokeHarnessContract,
  invokeLocalAiContract,
  invokeNotificationContract,
  invokeProjectContract,
  invokeRecordsContract,
  invokeSearchContract,
  invokeSpeechContract,
  invokeSystemContract,
  invokeThreadContract,
  invokeUpdaterContract,
  invokeUtilitiesContract,
  invokeVantleContract,
  invokeVerdaneContract,
  invokeVideoContract,
] as const;

/**
 * Turns a union into an intersection. The first condition runs once for each member and makes a
 * function that takes it; inferring one parameter type that suits all these functions gives the
 * intersection. So `{ a: X } | { b: Y }` becomes `{ a: X } & { b: Y }`. Without this step `keyof`
 * would see only the names that the contracts have in common.
 */
type Joined<Contract> = (Contract extends unknown ? (contract: Contract) => void : never) extends (
  contract: infer All,
) => void
  ? All
  : never;

export type InvokeContracts = Joined<(typeof invokeContracts)[number]>;
export type InvokeChannel = keyof InvokeContracts;
/**
 * For 'memory:removeEntry' this is `[entryId: string, projectId?: string, threadId?: string]`:
 * names and optional places survive, so the tuple can be spread into a typed call.
 */
export type InvokeArguments<Name extends InvokeChannel> = Parameters<CallOf<InvokeContracts, Name>>;
/**
 * The answer as the contract writes it, without a promise: for 'agent:discardSteer' plain
 * `boolean`. Whoever calls across processes has to add the waiting to the type.
 */
export type InvokeAnswer<Name extends InvokeChannel> = ReturnType<CallOf<InvokeContracts, Name>>;
