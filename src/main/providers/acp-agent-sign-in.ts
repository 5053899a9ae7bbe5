import { errorText } from '../../lib/error-text.ts';
import type { AcpAuthMethod, AcpAuthStatus } from '../../lib/types/providers/acp-agent.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import {
  ACP_AUTH_REQUIRED,
  ACP_METHOD_NOT_FOUND,
  AcpError,
  acpRecord,
  acpString,
} from '../drivers/acp/acp-protocol.ts';
import { AcpTransport } from '../drivers/acp/acp-transport.ts';

/** Agents take seconds to start, and some look for news of themselves first. */
const STATUS_TIMEOUT_MS = 60_000;
/** The user may have to find a password. */
const SIGN_IN_TIMEOUT_MS = 10 * 60_000;
const SIGN_IN_WORDS = /\b(?:auth(?:enticat\w*|ori[sz]\w*)?|sign(?:ed)?[ -]?in|log(?:ged)?[ -]?in|api key|credential)/i;

/** Signs the user in to agents they added. Only the agent itself knows how, so each question goes to a process of its own. */
export class AcpSignIn {
  readonly #clientVersion: string;

  constructor(clientVersion: string) {
    this.#clientVersion = clientVersion;
  }

  /** An agent that grants a session is signed in. */
  acpAgentAuthStatus(agent: AcpAgent, projectPath: string): Promise<AcpAuthStatus> {
    return this.#ask(agent, projectPath, readStatus);
  }

  /** Carries out the way to sign in that the user chose. */
  authenticateAcpAgent(agent: AcpAgent, methodId: string, projectPath: string): Promise<AcpAuthStatus> {
    return this.#ask(agent, projectPath, async (transport) => {
      await transport.initialize();
      await withTimeout(
        transport.authenticate(methodId),
        SIGN_IN_TIMEOUT_MS,
        'The sign-in took too long. Try it again.',
      );
      return readStatus(transport);
    });
  }

  async #ask<T>(agent: AcpAgent, projectPath: string, question: (transport: AcpTransport) => Promise<T>): Promise<T> {
    const transport = new AcpTransport(projectPath, {
      resolveConfig: async () => agent,
      notification: () => undefined,
      request: async (method) => {
        throw new AcpError(method, ACP_METHOD_NOT_FOUND, `The app does not serve ${method}`);
      },
      exit: () => undefined,
      clientVersion: this.#clientVersion,
    });
    try {
      return await question(transport);
    } finally {
      transport.stop();
    }
  }
}

async function readStatus(transport: AcpTransport): Promise<AcpAuthStatus> {
  let methods: AcpAuthMethod[] = [];
  const opened = async (): Promise<void> => {
    methods = (await transport.initialize()).authMethods.flatMap((value) => authMethod(value) ?? []);
    await transport.newSession();
  };
  try {
    await withTimeout(opened(), STATUS_TIMEOUT_MS, 'The agent did not answer in time.');
    return { state: 'authenticated', accounts: [], methods };
  } catch (error) {
    const detail = errorText(error);
    const needsSignIn = error instanceof AcpError && (error.code === ACP_AUTH_REQUIRED || SIGN_IN_WORDS.test(detail));
    return { state: needsSignIn ? 'unauthenticated' : 'error', accounts: [], detail, methods };
  }
}

function authMethod(value: unknown): AcpAuthMethod | undefined {
  const method = acpRecord(value);
  const id = acpString(method?.['id']);
  const description = acpString(method?.['description']);
  return id ? { id, name: acpString(method?.['name']) || id, ...(description && { description }) } : undefined;
}
