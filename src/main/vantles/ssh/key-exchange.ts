import { runProgram } from '../../base/run-program.ts';

/** Best first. */
const POST_QUANTUM = ['mlkem768x25519-sha256', 'sntrup761x25519-sha512', 'sntrup761x25519-sha512@openssh.com'] as const;

const QUERY_TIMEOUT_MS = 5_000;
const MAX_QUERY_BYTES = 32_768;

/** By client program. It is asked once, so an upgraded client counts from the app's next start. */
const supported = new Map<string, Promise<string[]>>();

/** The options that keep a connection from being recorded today and read by a quantum computer later. */
export async function postQuantumKeyExchangeOptions(
  executable: string,
  env: Record<string, string>,
  allowClassicalKeyExchange: boolean,
): Promise<string[]> {
  if (allowClassicalKeyExchange) return [];
  const algorithms = supported.get(executable) ?? querySupported(executable, env);
  supported.set(executable, algorithms);
  const names = await algorithms.catch((error: unknown) => {
    supported.delete(executable);
    throw error;
  });
  if (names.length === 0)
    throw new Error(
      'This computer’s SSH client cannot use post-quantum key exchange. Upgrade OpenSSH and restart Reroruv, or explicitly allow classical key exchange in this Vantle’s connection settings.',
    );
  return ['-o', `KexAlgorithms=${names.join(',')}`];
}

export function isPostQuantum(algorithm: string): boolean {
  return POST_QUANTUM.some((name) => name === algorithm);
}

async function querySupported(executable: string, env: Record<string, string>): Promise<string[]> {
  const { end, code, stdout } = await runProgram(executable, ['-Q', 'kex'], {
    env,
    timeoutMs: QUERY_TIMEOUT_MS,
    maxBytes: MAX_QUERY_BYTES,
  });
  if (end !== 'exit' || code !== 0)
    throw new Error('Could not check this computer’s SSH algorithms. Update its OpenSSH client and retry.');
  const names = stdout.toString().split(/\s+/);
  return POST_QUANTUM.filter((name) => names.includes(name));
}
