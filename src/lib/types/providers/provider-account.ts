import type { HarnessAuthStatus } from '../harness.ts';

export const LOGIN_MODES = ['console', 'subscription', 'device'] as const;
export type LoginMode = (typeof LOGIN_MODES)[number];

/** How the user wants to sign in; a harness ignores what it does not know. */
export interface LoginOptions {
  mode?: LoginMode;
  /** Usually an e-mail address. */
  accountHint?: string;
  sso?: boolean;
  providerId?: string;
  accountId?: string;
}

/** What can be offered for a harness's sign-in. */
export interface AuthCapabilities {
  status: boolean;
  /** Signing in runs in a terminal. */
  loginHandoff: boolean;
  logout: boolean;
  multipleAccounts: boolean;
  accountActivation: boolean;
  /** The harness itself asks which provider to connect. */
  pickerLogin: boolean;
  apiKeyEntry: boolean;
  inAppLogin: boolean;
}

/** `capabilities` is null for a harness whose sign-in the app knows nothing of. */
export type ProviderAuthStatus =
  | (HarnessAuthStatus & { capabilities: AuthCapabilities })
  | { capabilities: null; state: 'unsupported'; accounts: []; detail: string };

/** A provider that a harness can be connected to. */
export interface OfferedProvider {
  id: string;
  name: string;
  modelCount: number;
  authenticated: boolean;
  /** The ways in, where the harness tells them. */
  oauth?: boolean;
  apiKey?: boolean;
}

export type LoginNotice =
  | { type: 'auth_url'; url: string; instructions?: string }
  | { type: 'device_code'; userCode: string; verificationUri: string }
  | { type: 'progress' | 'info'; message: string };

export interface LoginPrompt {
  type: string;
  message: string;
  placeholder?: string;
  options?: { id: string; label: string }[];
}

/** News of a sign-in that runs inside the app. */
export type OAuthLoginEvent = { loginId: string } & (
  | { kind: 'event'; event: LoginNotice }
  | { kind: 'prompt'; promptId: string; prompt: LoginPrompt }
  | { kind: 'complete'; providerId: string }
  | { kind: 'failed'; error: string }
);
