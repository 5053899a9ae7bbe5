import type { HarnessAuthStatus } from '../../lib/types/harness.ts';
import type {
  LoginNotice,
  LoginOptions,
  LoginPrompt,
  OfferedProvider,
} from '../../lib/types/providers/provider-account.ts';
import {
  parseClaudeStatus,
  parseCodexStatus,
  readAntigravityStatus,
  readClineStatus,
  readMuseStatus,
  readPiStatus,
  removeClineCredential,
} from './auth-status.ts';
import { openCodeAuth } from './opencode/opencode-auth.ts';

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
export interface AuthDefinition {
  id: string;
  name: string;
  command: string;
  /** Arguments of the command whose output `parseStatus` reads. */
  statusArgs?: readonly string[];
  parseStatus?(output: string, succeeded: boolean): HarnessAuthStatus;
  /** For a harness without a status command. */
  readStatus?(projectPath: string | undefined, environment: AccountEnvironment): Promise<HarnessAuthStatus>;
  loginArgs(options: LoginOptions): string[];
  logoutArgs?(target?: string, credential?: string): string[];
  /** For a status that does not say which of several credentials is in use. */
  markActiveAccounts?(status: HarnessAuthStatus, environment: AccountEnvironment): Promise<HarnessAuthStatus>;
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
}

/** Pi's own credentials and sign-in flows, which run inside the app. */
export interface PiAccounts {
  listProviders(): Promise<Omit<OfferedProvider, 'authenticated'>[]>;
  setApiKey(providerId: string, apiKey: string, environment: AccountEnvironment): Promise<void>;
  removeCredential(providerId: string, environment: AccountEnvironment): Promise<void>;
  /** Settles once the credential is stored. */
  login(providerId: string, environment: AccountEnvironment, dialog: LoginDialog): Promise<void>;
}

/** The user's side of a sign-in that runs inside the app. */
export interface LoginDialog {
  signal: AbortSignal;
  notify(notice: LoginNotice): void;
  ask(prompt: LoginPrompt): Promise<string>;
}

/** The harnesses whose sign-in the app knows, in the order people see them. */
export function authDefinitions(pi: PiAccounts): readonly AuthDefinition[] {
  return [
    {
      id: 'claude-code',
      name: 'Claude Code',
      command: 'claude',
      statusArgs: ['auth', 'status', '--json'],
      parseStatus: parseClaudeStatus,
      loginArgs: ({ mode, accountHint, sso }) => [
        'auth',
        'login',
        ...(mode === 'console' ? ['--console'] : mode === 'subscription' ? ['--claudeai'] : []),
        ...(accountHint ? ['--email', accountHint] : []),
        ...(sso ? ['--sso'] : []),
      ],
      logoutArgs: () => ['auth', 'logout'],
    },
    {
      id: 'cline',
      name: 'Cline',
      command: 'cline',
      readStatus: (projectPath) => readClineStatus(projectPath),
      loginArgs: ({ providerId }) => ['auth', ...(providerId ? [providerId] : [])],
      removeStoredCredential: (providerId) => removeClineCredential(providerId),
    },
    {
      id: 'codex',
      name: 'Codex CLI',
      command: 'codex',
      statusArgs: ['login', 'status'],
      parseStatus: parseCodexStatus,
      loginArgs: ({ mode }) => ['login', ...(mode === 'device' ? ['--device-auth'] : [])],
      logoutArgs: () => ['logout'],
    },
    {
      id: 'pi',
      name: 'TDL Pi',
      command: 'pi',
      readStatus: async (projectPath, environment) => withPiNames(await readPiStatus(projectPath, environment), pi),
      loginArgs: () => [],
      async removeStoredCredential(providerId, environment) {
        await pi.removeCredential(providerId, environment);
        if ((await readPiStatus(undefined, environment)).accounts.some((entry) => entry.providerId === providerId))
          throw new Error(`The key for ${providerId} stands in Pi's models.json. Remove it there or under Providers.`);
      },
      setCredential: (...credential) => pi.setApiKey(...credential),
    },
    {
      id: 'antigravity',
      name: 'Antigravity',
      command: 'agy',
      readStatus: (_projectPath, environment) => readAntigravityStatus(environment),
      loginArgs: () => [],
      logoutArgs: () => ['--print', '/logout'],
      verifyLogout: assertAntigravityLoggedOut,
      pickerLogin: true,
    },
    {
      id: 'muse',
      name: 'Zado Code',
      command: 'muse',
      readStatus: readMuseStatus,
      loginArgs: () => ['login'],
      logoutArgs: () => ['logout'],
      pickerLogin: true,
    },
    openCodeAuth(),
  ];
}

async function withPiNames(status: HarnessAuthStatus, pi: PiAccounts): Promise<HarnessAuthStatus> {
  if (status.accounts.length === 0) return status;
  const catalog = await pi.listProviders().catch(() => []);
  const names = new Map(catalog.map(({ id, name }) => [id, name]));
  const accounts = status.accounts.map((entry) => ({ ...entry, label: names.get(entry.providerId) ?? entry.label }));
  return { ...status, accounts };
}

function assertAntigravityLoggedOut({ state }: HarnessAuthStatus): void {
  if (state === 'unauthenticated') return;
  throw new Error(
    state === 'authenticated'
      ? 'Antigravity is still authenticated after logout. Environment API keys cannot be disconnected by logout.'
      : 'Antigravity logout could not be verified. Refresh the account status and retry.',
  );
}
