/*
 * Signs users in to and out of command-line harnesses, reads who is signed in, and lists the
 * providers that can be connected. A harness id is joined with its sign-in description into a
 * Definition, and the work then goes either to a function of that description or to the harness's
 * command through #run. ACP agents take a path of their own for status and offers. The environment
 * a caller passes selects the account, and an empty one means the harness's own home. A sign-in
 * inside the app lives in a shared map, where answers and cancellations find it by its id until it
 * ends.
 */
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { stripVTControlCharacters } from 'node:util';
import { type Agent, findAgent } from '../../lib/agents.ts';
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { explainConnection } from '../../lib/connection-failure.ts';
import { errorText } from '../../lib/error-text.ts';
import type { AcpAuthStatus } from '../../lib/types/providers/acp-agent.ts';
import type { AcpAgent, HarnessAuthStatus, TerminalHandoff } from '../../lib/types/harness.ts';
import type {
  AuthCapabilities,
  LoginOptions,
  OAuthLoginEvent,
  OfferedProvider,
} from '../../lib/types/providers/provider-account.ts';
import { harnessSupportsMultipleAccounts } from '../agents/harness-catalog.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import { HarnessCommandError, runHarnessCommand } from '../drivers/harness-runtime.ts';
import { prepareHarnessTerminalHandoff } from '../drivers/harness-terminal.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { AccountEnvironment, LoginDialog, LogoutHints, LogoutTarget, SignIn } from '../drivers/sign-in.ts';
import { STATUS_LIMITS } from '../drivers/sign-in-status.ts';

/**
 * The base that capabilities spreads into a fresh object, so the flags of one harness never alter
 * this shared constant.
 */
const READ_AND_HANDOFF_ONLY: AuthCapabilities = {
  status: true,
  loginHandoff: true,
  logout: false,
  multipleAccounts: false,
  accountActivation: false,
  pickerLogin: false,
  apiKeyEntry: false,
  inAppLogin: false,
};
/**
 * Tells a logout that found nothing to remove from one that went wrong. It is tested against both
 * output streams, without regard to case, so "Credential not found" and "no saved accounts" both
 * match.
 */
const NOTHING_TO_LOG_OUT =
  /(integration|credential|account) not found|unknown (integration|configured provider)|no (saved )?(credentials|accounts)/i;

export interface ProviderAccountOrchestratorOptions {
  agents: { isAcpAgentId(id: string): boolean; findAcpAgent(id: string): Promise<AcpAgent | undefined> };
  acpStatus(agent: AcpAgent, projectPath?: string): Promise<AcpAuthStatus>;
  /** Tells every window how a sign-in inside the app goes on. */
  broadcast(event: OAuthLoginEvent): void;
  /**
   * Replaces the lookup in the agent records when given; without it the sign-in comes from
   * agentRecord.
   */
  signInOf?: (harnessId: string) => SignIn | undefined;
  log?: Log;
}

/**
 * A harness's sign-in description together with the id, name and command of its agent. It is built
 * afresh by #definition and not cached, so hold one no longer than a single operation.
 */
type Definition = SignIn & Pick<Agent, 'id' | 'name' | 'command'>;

/**
 * What a run of a harness command left behind, whether it worked or not. A missing exitCode on a
 * failure means that no exit code was reported, and failureOf then falls back to the error text.
 */
interface CommandOutcome {
  succeeded: boolean;
  stdout: string;
  stderr: string;
  exitCode?: number;
  error?: string;
}

/**
 * The state of one sign-in inside the app. The answer is present only while a prompt is open: ask
 * sets it and respondOAuthPrompt takes it out again.
 */
interface LoginSession {
  abort: AbortController;
  /** Takes the answer to the question that waits. */
  answer?: (text: string) => void;
}

/** Signs users in to their harnesses and out again, each in the way of its own. It never types a credential into one. */
export class ProviderAccountOrchestrator {
  readonly #options: ProviderAccountOrchestratorOptions;
  readonly #signInOf: (harnessId: string) => SignIn | undefined;
  readonly #log: Log;
  /**
   * Status reads share the single key 'status', so reads for different harnesses also wait for
   * each other.
   */
  readonly #statusReads = new KeyedQueue();
  /**
   * Holds sign-ins by login id. An entry goes in before the id is handed out and leaves on
   * cancellation or when #login ends, whichever is first.
   */
  readonly #logins = new Map<string, LoginSession>();

  constructor(options: ProviderAccountOrchestratorOptions) {
    this.#options = options;
    this.#log = options.log ?? Logger;
    this.#signInOf = options.signInOf ?? ((harnessId) => agentRecord(harnessId)?.signIn);
  }

  /** Null for a harness whose sign-in is unknown. */
  capabilities(harnessId: string): AuthCapabilities | null {
    // Sign-in through a terminal is switched off here because beginLogin throws for ACP agents;
    // the two must agree.
    if (this.isAcpAgent(harnessId)) return { ...READ_AND_HANDOFF_ONLY, loginHandoff: false };
    const definition = this.#definition(harnessId);
    if (!definition) return null;
    const multipleAccounts = harnessSupportsMultipleAccounts(harnessId);
    // The flags follow from which functions the definition has, so adding one to a sign-in
    // description turns its feature on. Logout counts with either a command or a direct removal,
    // while activation needs both support for multiple accounts and activateArgs.
    return {
      ...READ_AND_HANDOFF_ONLY,
      logout: Boolean(definition.logoutArgs ?? definition.removeStoredCredential),
      multipleAccounts,
      accountActivation: multipleAccounts && definition.activateArgs !== undefined,
      pickerLogin: definition.pickerLogin ?? false,
      apiKeyEntry: definition.setCredential !== undefined,
      inAppLogin: definition.login !== undefined,
    };
  }

  isAcpAgent(harnessId: string): boolean {
    return this.#options.agents.isAcpAgentId(harnessId);
  }

  // Who is signed in

  /** One harness after the other, whoever asks. */
  async getStatus(
    harnessId: string,
    projectPath?: string,
    environment: AccountEnvironment = {},
  ): Promise<HarnessAuthStatus> {
    // ACP agents are asked directly and do not wait in the queue of status reads.
    if (this.isAcpAgent(harnessId)) return this.acpStatus(harnessId, projectPath);
    // Detection runs inside the queued job, right before the read, so the definition used is the
    // one current when the turn comes, not the one at the time of the call.
    return this.#statusReads.run('status', async () =>
      this.#readStatus(await this.#resolve(harnessId), environment, projectPath),
    );
  }

  /** The providers stay inside the agent, so the agent is the account. */
  async acpStatus(agentId: string, projectPath?: string): Promise<HarnessAuthStatus> {
    const agent = await this.#options.agents.findAcpAgent(agentId);
    if (!agent)
      return {
        state: 'error',
        accounts: [],
        detail: 'This ACP agent is no longer configured. Add it again in Harnesses.',
      };
    const { state, detail } = await this.#options.acpStatus(agent, projectPath);
    // An agent that is not signed in yields no accounts; its detail is passed on only if there is
    // some text.
    if (state !== 'authenticated') return { state, accounts: [], ...(detail && { detail }) };
    return {
      state,
      accounts: [{ id: agent.id, providerId: agent.id, label: agent.name, method: 'agent', active: true }],
    };
  }

  async #readStatus(
    definition: Definition,
    environment: AccountEnvironment,
    projectPath?: string,
  ): Promise<HarnessAuthStatus> {
    // A description that can read its own status goes first and no command is started through
    // #run. Otherwise parseStatus must exist, since the output of the command means nothing
    // without it.
    if (definition.readStatus) return definition.readStatus(projectPath, environment);
    if (!definition.parseStatus)
      return {
        state: 'error',
        accounts: [],
        detail: `Status parsing is not implemented for harness: ${definition.id}`,
      };
    const { succeeded, stdout, stderr, error } = await this.#run(
      definition,
      definition.statusArgs ?? [],
      environment,
      projectPath,
    );
    // Standard error is parsed only when standard output is blank. The parser also learns whether
    // the command succeeded, because a failing command may still have printed a usable status.
    const status = definition.parseStatus(stdout.trim() || stderr.trim(), succeeded);
    // The message of the failed run replaces the parser's own detail, and completeStatus is then
    // skipped. If the parser made sense of the output despite the failure, the error is dropped.
    if (status.state === 'error' && error) return { ...status, detail: error };
    return definition.completeStatus?.(status, environment) ?? status;
  }

  // Signing in

  /** The command by which the user signs in, for the app's terminal. */
  async beginLogin(
    harnessId: string,
    options: LoginOptions = {},
    environment: AccountEnvironment = {},
    accountId?: string,
  ): Promise<TerminalHandoff> {
    if (this.isAcpAgent(harnessId)) {
      throw new Error(
        'This ACP agent signs in through its own protocol. Use the sign-in methods it offers instead of a terminal command.',
      );
    }
    // Goes through #resolve, not #require, so that detection has run before the command and its
    // arguments are chosen.
    const definition = await this.#resolve(harnessId);
    // The command will run in the terminal and not through #run, which would otherwise call
    // beforeStart, so the preparation has to happen here.
    await definition.beforeStart?.(await this.#environment(environment), this.#log);
    // Takes providerId out of the options so that it can be left out of the login arguments for
    // the app's own providers. For other providers it returns as the id that the harness stores.
    const { providerId, ...rest } = options;
    // The keys of the app's own providers stand with their records.
    const wanted =
      providerId && !isReroruvCustomProviderId(providerId)
        ? { ...rest, providerId: await storedId(definition, providerId, environment) }
        : rest;
    const { command, args } = await prepareHarnessTerminalHandoff(definition.command, definition.loginArgs(wanted));
    // An empty environment means the sign-in lands in the harness's own home, so the handoff is
    // marked as changing global credentials. Any entry at all makes it an account of its own, and
    // a copy of the environment goes along.
    const isOwnHome = Object.keys(environment).length === 0;
    return {
      kind: 'terminal',
      command,
      args,
      title: `Sign in to ${definition.name}`,
      mutatesGlobalCredentials: isOwnHome,
      ...(accountId && { accountId }),
      ...(!isOwnHome && { environment: { ...environment } }),
    };
  }

  /** Answers at once; the sign-in goes on and reports through its events. */
  async beginOAuthLogin(harnessId: string, providerId: string, environment: AccountEnvironment = {}): Promise<string> {
    if (this.isAcpAgent(harnessId))
      throw new Error('An ACP agent signs in through its own protocol. Use the methods it declares in Harnesses.');
    const definition = this.#require(harnessId);
    if (!definition.login) throw new Error(`${harnessId} does not support in-app sign-in.`);
    const loginId = `${harnessId}-oauth-${randomUUID()}`;
    const session: LoginSession = { abort: new AbortController() };
    // Stored before the id is returned, so a cancellation that arrives before #login has started
    // still finds the session.
    this.#logins.set(loginId, session);
    // The page learns the id first.
    setImmediate(() => void this.#login(definition, loginId, session, providerId, environment));
    return loginId;
  }

  /**
   * Takes one answer for each open prompt. The answer function is removed as it is used, so a
   * second reply throws until the sign-in asks again; an unknown or finished login id throws as
   * well.
   */
  respondOAuthPrompt(loginId: string, answer: string): void {
    const session = this.#logins.get(loginId);
    if (!session?.answer) throw new Error('No sign-in prompt is waiting for an answer.');
    const { answer: resolve } = session;
    delete session.answer;
    resolve(answer);
  }

  /**
   * Harmless for an id that is unknown or already finished. For a running sign-in the abort
   * rejects an open prompt, and once the driver's login rejects, #login reports the cancellation
   * as a 'failed' event.
   */
  cancelOAuthLogin(loginId: string): void {
    const session = this.#logins.get(loginId);
    this.#logins.delete(loginId);
    session?.abort.abort(new Error('Sign-in was cancelled.'));
  }

  async setCredential(
    harnessId: string,
    providerId: string,
    apiKey: string,
    environment: AccountEnvironment = {},
  ): Promise<void> {
    // Works without detection and starts no command here: the key goes straight to the function of
    // the sign-in description.
    const { setCredential } = this.#require(harnessId);
    if (!setCredential)
      throw new Error(`${harnessId} does not support headless credential storage. Use the harness's own sign-in flow.`);
    await setCredential(providerId, apiKey, environment);
  }

  /**
   * Runs the driver's login and turns its outcome into events. Nobody awaits it, so an error from
   * the driver must end as a 'failed' event here and not as a rejected promise.
   */
  async #login(
    definition: Definition,
    loginId: string,
    session: LoginSession,
    providerId: string,
    environment: AccountEnvironment,
  ): Promise<void> {
    const { signal } = session.abort;
    const ask: LoginDialog['ask'] = (prompt) =>
      new Promise((resolve, reject) => {
        // An abort listener added to a signal that has already fired is never called, so without
        // this check the prompt would wait forever.
        if (signal.aborted) return reject(signal.reason);
        signal.addEventListener('abort', () => reject(signal.reason), { once: true });
        // Set before the prompt is broadcast, so that even an immediate reply finds something to
        // take it.
        session.answer = resolve;
        this.#options.broadcast({ loginId, kind: 'prompt', promptId: `${loginId}-p-${randomUUID()}`, prompt });
      });
    try {
      // Catches a cancellation made between the return of the login id and this deferred start;
      // the driver is then not called and 'failed' is broadcast.
      signal.throwIfAborted();
      await definition.login?.(providerId, environment, {
        signal,
        ask,
        notify: (event) => this.#options.broadcast({ loginId, kind: 'event', event }),
      });
      this.#options.broadcast({ loginId, kind: 'complete', providerId });
    } catch (error) {
      // A recognised connection failure is shown with its explanation, any other error with its
      // own text.
      const text = errorText(error);
      this.#options.broadcast({ loginId, kind: 'failed', error: explainConnection(text) ?? text });
    } finally {
      this.#logins.delete(loginId);
    }
  }

  // Signing out

  async logout(
    harnessId: string,
    providerId?: string,
    environment: AccountEnvironment = {},
    hints: LogoutHints = {},
  ): Promise<void> {
    const definition = await this.#resolve(harnessId);
    // Direct removal takes precedence over a logout command and needs a provider. This path ends
    // here: neither verifyLogout nor the sweep below runs after it.
    if (definition.removeStoredCredential) {
      if (!providerId) throw new Error(`${harnessId} requires a provider to disconnect.`);
      return definition.removeStoredCredential(providerId, environment);
    }
    if (!definition.logoutArgs)
      throw new Error(`${harnessId} does not expose a logout command. Remove the credential in the harness itself.`);
    // Stays undefined without a provider or a resolver. The command then gets the plain provider
    // id, if there is one, and neither cleanup step below applies.
    const named = providerId ? await definition.resolveLogoutTarget?.(providerId, hints, environment) : undefined;
    const args = definition.logoutArgs(named?.target ?? providerId, named?.credential);
    const outcome = await this.#run(definition, args, environment, homedir());
    if (!outcome.succeeded) {
      // A failed command can still count as a logout. If it printed "credential not found" for a
      // named target, the credential is swept directly, and the logout succeeds only if a new
      // status read no longer lists the account.
      const isUnknown = NOTHING_TO_LOG_OUT.test(outcome.stderr + outcome.stdout);
      if (isUnknown && providerId && named && (await this.#removeDirectly(definition, providerId, named, environment)))
        return;
      throw new Error(failureOf('Logout', definition.command, outcome));
    }
    // The return value is not used, so verifyLogout can object to the new status only by throwing.
    if (definition.verifyLogout) definition.verifyLogout(await this.#readStatus(definition, environment));
    // The logout has already succeeded at this point, so a failed sweep is logged and not thrown.
    // In #removeDirectly the same kind of failure does reach the caller.
    if (providerId && named)
      await definition
        .sweepCredentials?.(providerId, named, environment, false)
        .catch((error: unknown) => this.#log.dev('OpenCode stale alias sweep failed:', error));
  }

  /** True only when the harness itself no longer lists the account. */
  async #removeDirectly(
    definition: Definition,
    providerId: string,
    named: LogoutTarget,
    environment: AccountEnvironment,
  ): Promise<boolean> {
    await definition.sweepCredentials?.(providerId, named, environment, true);
    const { state, accounts } = await this.#readStatus(definition, environment);
    // With a known credential only that entry counts, so another account of the same provider does
    // not block the logout. Without one, any entry of the provider does.
    const remains = accounts.some((entry) =>
      named.credential ? entry.id === named.credential : entry.providerId === providerId,
    );
    // An empty list proves nothing if the status could not be read: state 'error' with no accounts
    // gives false, and logout goes on to throw.
    return !remains && (state === 'authenticated' || state === 'unauthenticated');
  }

  async activateAccount(
    harnessId: string,
    providerId: string,
    credentialId: string,
    environment: AccountEnvironment = {},
  ): Promise<void> {
    const definition = await this.#resolve(harnessId);
    if (!definition.activateArgs) throw new Error(`${harnessId} does not support switching its active account.`);
    // The provider id is first translated to the one the harness stores, while credentialId is
    // handed over unchanged.
    const outcome = await this.#run(
      definition,
      definition.activateArgs(await storedId(definition, providerId, environment), credentialId),
      environment,
      homedir(),
    );
    if (!outcome.succeeded) throw new Error(failureOf('Account switch', definition.command, outcome));
  }

  // What can be connected

  async listOffered(harnessId: string): Promise<OfferedProvider[]> {
    if (this.isAcpAgent(harnessId)) {
      const agent = await this.#options.agents.findAcpAgent(harnessId);
      return agent
        ? [
            {
              id: agent.id,
              name: agent.name,
              modelCount: 0,
              authenticated: (await this.acpStatus(harnessId)).state === 'authenticated',
            },
          ]
        : [];
    }
    const definition = this.#require(harnessId);
    // A harness with one fixed provider is answered from its definition, with no status read.
    if (definition.provider) return [{ ...definition.provider, modelCount: 0, authenticated: false }];
    const { state, accounts } = await this.getStatus(harnessId);
    // Comes before the check for 'error' on purpose: a catalog can be offered even when nobody
    // knows who is signed in.
    if (definition.listProviders) return this.#allOffered(definition, accounts);
    if (state === 'error') return [];
    // Leaves one offer per provider. Two accounts of provider "a" labelled "Work" and "Home" give
    // a single entry named "Home", since the later label overwrites the earlier one.
    const oneEach = new Map(accounts.map(({ providerId, label }) => [providerId, label]));
    return [...oneEach].map(([providerId, label]) => ({
      id: providerId,
      name: label,
      modelCount: 0,
      authenticated: state === 'authenticated',
    }));
  }

  /** All that it knows, connected or not. */
  async #allOffered(
    { name, listProviders }: Definition,
    accounts: HarnessAuthStatus['accounts'],
  ): Promise<OfferedProvider[]> {
    // A missing active flag counts as active; only an explicit false leaves the provider
    // unconnected.
    const connected = new Set(accounts.filter(({ active }) => active !== false).map(({ providerId }) => providerId));
    // A catalog that fails to load is logged and treated as empty, so the providers of existing
    // accounts are still offered.
    const catalog =
      (await listProviders?.().catch((error: unknown) =>
        this.#log.info(`[provider-accounts] ${name} catalog unavailable`, error),
      )) ?? [];
    // Adds providers that have an account but no place in the catalog. With a catalog of "a" and
    // accounts for "a" and "b", the result is "a" followed by "b" with a model count of 0.
    const beside = accounts
      .filter(({ providerId }) => !catalog.some(({ id }) => id === providerId))
      .map(({ providerId, label }) => ({ id: providerId, name: label, modelCount: 0, oauth: false }));
    return [...catalog, ...beside].map((provider) => ({ ...provider, authenticated: connected.has(provider.id) }));
  }

  async getHiddenProviders(harnessId: string): Promise<string[]> {
    // Needs the sign-in description alone. Detection runs before the config is read, as it does
    // before the write in setProviderHidden.
    const { detect, hiddenProviders } = this.#signInOf(harnessId) ?? {};
    if (!hiddenProviders) return [];
    await detect?.();
    return hiddenProviders.read();
  }

  /** Answers all that are hidden now. */
  async setProviderHidden(harnessId: string, providerId: string, hidden: boolean): Promise<string[]> {
    const { detect, hiddenProviders } = this.#signInOf(harnessId) ?? {};
    // Reading answers an empty list for such a harness, but a change that cannot be stored has to
    // fail loudly.
    if (!hiddenProviders) throw new Error(`${harnessId} does not support hiding providers from its config file.`);
    await detect?.();
    return hiddenProviders.set(providerId, hidden);
  }

  /** Asked for anew each time: it may follow what was last found to be installed. */
  #definition(harnessId: string): Definition | undefined {
    const agent = findAgent(harnessId);
    const signIn = this.#signInOf(harnessId);
    return agent && signIn && { id: agent.id, name: agent.name, command: agent.command, ...signIn };
  }

  async #resolve(harnessId: string): Promise<Definition> {
    // The definition is looked up again after detection, because detect may change what the lookup
    // returns. An unknown harness skips detection and makes #require throw.
    await this.#definition(harnessId)?.detect?.();
    return this.#require(harnessId);
  }

  #require(harnessId: string): Definition {
    const definition = this.#definition(harnessId);
    if (!definition) throw new Error(`Authentication is not supported for harness: ${harnessId}`);
    return definition;
  }

  #environment(environment: AccountEnvironment): Promise<Record<string, string>> {
    // Entries of the account override variables of the same name from the app's own process.
    return buildProcessEnvironmentAsync({ base: { ...process.env, ...environment } });
  }

  /** Never fails: what a program prints counts even when it ends with an error. */
  async #run(
    { command, beforeStart }: Definition,
    args: readonly string[],
    environment: AccountEnvironment,
    cwd?: string,
  ): Promise<CommandOutcome> {
    // Building the environment and beforeStart stand inside the try as well, so their failures
    // also become an outcome.
    try {
      const env = await this.#environment(environment);
      await beforeStart?.(env, this.#log);
      const output = await runHarnessCommand(command, args, { env, ...STATUS_LIMITS, ...(cwd && { cwd }) });
      return { succeeded: true, ...output };
    } catch (error) {
      const message = errorText(error);
      // The error did not come from the harness command itself, so there is no output or exit code
      // to keep, only the message.
      if (!(error instanceof HarnessCommandError)) return { succeeded: false, stdout: '', stderr: '', error: message };
      const { stdout, stderr, exitCode } = error;
      return { succeeded: false, stdout, stderr, error: message, ...(exitCode !== undefined && { exitCode }) };
    }
  }
}

/**
 * Translates a provider id to the one the harness stores it under; a sign-in without
 * resolveStoredIntegration uses the id as it is.
 */
async function storedId(definition: Definition, providerId: string, environment: AccountEnvironment): Promise<string> {
  return definition.resolveStoredIntegration?.(providerId, environment) ?? providerId;
}

/**
 * Words a failed outcome for the user. Exit code 1 with " denied " on standard error gives "Logout
 * failed (tool exited with code 1): denied". Control sequences are stripped because the text is
 * shown outside a terminal.
 */
function failureOf(action: string, command: string, { exitCode, stdout, stderr, error }: CommandOutcome): string {
  if (exitCode === undefined) return `${action} failed: ${error || 'unknown error'}`;
  const detail = stripVTControlCharacters(stderr.trim() || stdout.trim());
  return `${action} failed (${command} exited with code ${exitCode}): ${detail || 'no error output'}`;
}
