import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { type HarnessProcess, startHarnessProcess } from '../harness-process.ts';
import { prepareHarnessInvocation, resolveHarnessRuntime } from '../harness-runtime.ts';
import { PI_NAME, type PiUnitHost } from './pi-units.ts';

export interface PiProcessOptions {
  args: readonly string[];
  extensionPaths: readonly string[];
  /** Pi may load the project's own extensions and settings. */
  isTrusted: boolean;
  variables: Readonly<Record<string, string>>;
}

/**
 * Compiled code is usually kept in the system's temporary folder, where other users can read extensions, or put code that
 * runs here.
 */
export const WITHOUT_SHARED_CODE = { JITI_FS_CACHE: 'false', NODE_DISABLE_COMPILE_CACHE: '1' };

export function piEnvironment({ accountEnvironment }: PiUnitHost): Promise<Record<string, string>> {
  return buildProcessEnvironmentAsync({ base: { ...process.env, ...accountEnvironment } });
}

/** Starts a Pi of its own in RPC mode. The one that ships with the app runs on the app's own Node.js. */
export async function startPiProcess(
  host: PiUnitHost,
  projectPath: string,
  { args, extensionPaths, isTrusted, variables }: PiProcessOptions,
): Promise<HarnessProcess> {
  const isBundled = (await resolveHarnessRuntime('pi', projectPath))?.target.kind === 'bundled';
  const invocation = await prepareHarnessInvocation(
    'pi',
    [
      ...(isBundled ? [] : ['--mode', 'rpc']),
      isTrusted ? '--approve' : '--no-approve',
      ...extensionPaths.flatMap((path) => ['--extension', path]),
      ...args,
    ],
    { cwd: projectPath, env: { ...(await piEnvironment(host)), ...WITHOUT_SHARED_CODE, ...variables } },
  );
  return startHarnessProcess(invocation, PI_NAME);
}
