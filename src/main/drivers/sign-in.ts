import type { HarnessAuthStatus } from '../../lib/types/harness.ts';
import type {
  LoginNotice,
  LoginOptions,
  LoginPrompt,
  OfferedProvider,
} from '../../lib/types/providers/provider-account.ts';
import type { Log } from '../base/logger.ts';

/** Variables that point a harness at an account's credentials; none for its own home. */
export type AccountEnvironment = Readonly<Record<string, string>>;

/** What the app knows of an account beside its provider's id. */
export interface LogoutHints {
  /** The provider's name, or the account's label. */
  provider?: string | undefined;
  /** Its id in the harness's own store. */
  credential?: string | undefined;
}

/** An account as a harness's logout command wants it named. */
export interface LogoutTarget {
  target: string;
  credential?: string | undefined;
}

/** How one harness signs its user in and out. */
export interface SignIn {
  /** The program that is asked, where it is not the agent's usual command. */
  command?: string;
  /** To be awaited before a command is run: the rest follows what is installed. */
  detect?(): Promise<unknown>;
  /** To be awaited before its program is started. */
  beforeStart?(environment: Readonly<Record<string, string>>, log: Log): Promise<void>;
  /** It tells who is signed in only after a while. */
  isSlow?: true;
  /** The only one that it serves. */
  provider?: { id: string; name: string };
  /** Arguments of the command whose output `parseStatus` reads. */
  statusArgs?: readonly string[];
  parseStatus?(output: string, succeeded: boolean): HarnessAuthStatus;
  /** For a harness without a status command. */
  readStatus?(projectPath: string | undefined, environment: AccountEnvironment): Promise<HarnessAuthStatus>;
  loginArgs(options: LoginOptions): string[];
  logoutArgs?(target?: string, credential?: string): string[];
  /** For a status that leaves out what the harness's store knows. */
  completeStatus?(status: HarnessAuthStatus, environment: AccountEnvironment): Promise<HarnessAuthStatus>;
  /** The id under which the harness's own store knows a provider. */
  resolveStoredIntegration?(providerId: string, environment: AccountEnvironment): Promise<string>;
  resolveLogoutTarget?(providerId: string, hints: LogoutHints, environment: AccountEnvironment): Promise<LogoutTarget>;
  /** Removes what the logout command left behind, or `refused` because it does not know the provider. */
  sweepCredentials?(
    providerId: string,
    target: LogoutTarget,
    environment: AccountEnvironment,
    refused: boolean,
  ): Promise<void>;
  /** Edits the harness's own store, for one without a command for it. */
  removeStoredCredential?(providerId: string, environment: AccountEnvironment): Promise<void>;
  setCredential?(providerId: string, apiKey: string, environment: AccountEnvironment): Promise<void>;
  /** A logout command may succeed and leave the user signed in. */
  verifyLogout?(status: HarnessAuthStatus): void;
  /** Makes one of several credentials the harness keeps the one in use. */
  activateArgs?(providerId: string, credentialId: string): string[];
  /** The harness itself asks which provider to connect. */
  pickerLogin?: boolean;
  /** Runs inside the app, and settles once the credential is stored. */
  login?(providerId: string, environment: AccountEnvironment, dialog: LoginDialog): Promise<void>;
  /** All that can be connected; otherwise only what is. */
  listProviders?(): Promise<Omit<OfferedProvider, 'authenticated'>[]>;
  /** Where it keeps its credentials. */
  credentialsFile?(environment: AccountEnvironment): string;
  /** The providers that it offers no models of. */
  hiddenProviders?: { read(): Promise<string[]>; set(providerId: string, hidden: boolean): Promise<string[]> };
}

/** The user's side of a sign-in that runs inside the app. */
export interface LoginDialog {
  signal: AbortSignal;
  notify(notice: LoginNotice): void;
  ask(prompt: LoginPrompt): Promise<string>;
}
