import type { ThinkingLevel } from '../../providers/thinking-levels.ts';
import type { AccountCredits, RateLimitWindow } from './account-usage.ts';
import type { ThinkingPreset } from '../provider-catalog.ts';

export const USAGE_FORMATS = ['auto', 'command-code', 'new-api', 'zai', 'kimi'] as const;
export type BaseUrlProviderUsageFormat = (typeof USAGE_FORMATS)[number];

/** The package that stands for each API style; any other package means chat completions. */
export const API_PACKAGES = {
  chat: '@ai-sdk/openai-compatible',
  responses: '@ai-sdk/openai',
  anthropic: '@ai-sdk/anthropic',
} as const;
export type ApiStyle = keyof typeof API_PACKAGES;

/** An endpoint that the user added to a harness, with the models it serves. */
export interface BaseUrlProvider {
  /** Unique within its harness. */
  id: string;
  harnessId: string;
  /** One of `API_PACKAGES`, or whatever a harness's own file names. */
  npm: string;
  name: string;
  baseURL: string;
  enabled: boolean;
  /** 0 for a provider of a harness's own file. */
  createdAt: number;
  updatedAt: number;
  /** Names the key in the vault. */
  apiKeyRef?: string;
  /** Carries the key into the harness's process. */
  apiKeyEnvVar?: string;
  /** Only for a provider of a harness's own file, which holds the key. */
  apiKeyConfigured?: boolean;
  /** Never empty. */
  headers?: Record<string, string>;
  /** Where the endpoint tells what is left of the account, and in which format. */
  usagePath?: string;
  usageFormat?: BaseUrlProviderUsageFormat;
  /** Where it lists its models, when that is not `/models` below the base URL. */
  modelsPath?: string;
  models: BaseUrlProviderModel[];
  /** Ids of models that were taken off the list. Looking for new models leaves them off. */
  removedModels?: string[];
}

export interface BaseUrlProviderModel {
  id: string;
  providerId: string;
  name: string;
  reasoning: boolean;
  /** In tokens. */
  contextWindow?: number;
  maxOutputTokens?: number;
  thinkingPresets?: ThinkingPreset[];
  /** Applied when the model is first selected. */
  defaultThinkingLevel?: ThinkingLevel;
  /** Only an explicit false marks a text-only model. */
  vision?: boolean;
}

/** Without an id, the name is the id. */
export type BaseUrlProviderModelInput = Partial<Omit<BaseUrlProviderModel, 'providerId'>> & { name: string };

/** An absent field stays as it is; an empty route or format clears it. */
export interface BaseUrlProviderPatch {
  npm?: string;
  name?: string;
  baseURL?: string;
  apiKey?: string;
  removeApiKey?: boolean;
  headers?: Record<string, string>;
  models?: BaseUrlProviderModelInput[];
  usagePath?: string;
  usageFormat?: BaseUrlProviderUsageFormat | '';
  modelsPath?: string;
  enabled?: boolean;
}

export interface BaseUrlProviderInput extends Omit<BaseUrlProviderPatch, 'removeApiKey'> {
  /** Derived from the name when absent. */
  id?: string;
  harnessId: string;
  npm: string;
  name: string;
  baseURL: string;
}

/** An endpoint as the editor holds it. The saved provider that the ids name supplies the key when none is sent. */
export interface EndpointRequest {
  harnessId?: string;
  id?: string;
  baseURL: string;
  apiKey?: string;
  headers?: Record<string, string>;
}

export interface FetchModelsRequest extends EndpointRequest {
  modelsPath?: string;
  force?: boolean;
}

export interface UsagePreviewRequest extends EndpointRequest {
  usagePath: string;
  usageFormat?: BaseUrlProviderUsageFormat | '';
}

/** The editor's form as it was typed. */
export interface ProviderClipboardRequest extends Omit<BaseUrlProviderInput, 'headers' | 'models'> {
  /** One header a line. */
  headers?: string;
  models: ProviderClipboardModel[];
}

export interface ProviderClipboardModel {
  id: string;
  name: string;
  contextWindow: string;
  maxOutputTokens: string;
  reasoning: boolean;
  defaultThinkingLevel: ThinkingLevel | '';
  vision: boolean;
}

export interface DiscoveredModel {
  id: string;
  name: string;
  contextWindow?: number;
}

/** All that it takes to read a provider's quota. */
export interface UsageRoute {
  providerId: string;
  harnessId: string;
  baseURL: string;
  usagePath: string;
  usageFormat?: string;
  apiKey?: string | null;
  headers?: Record<string, string>;
}

export interface CustomProviderUsage {
  providerId: string;
  harnessId: string;
  rateLimits: RateLimitWindow[];
  credits?: AccountCredits;
  /** The address that answered. */
  source: string;
}

export type CustomProviderUsageOutcome = { usage: CustomProviderUsage } | { usage: null; message: string };
