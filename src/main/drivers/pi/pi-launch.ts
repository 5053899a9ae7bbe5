import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { OWNED_SESSION_MARKER } from '../../base/process-ownership.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';
import { resolveHarnessRuntime } from '../harness-runtime.ts';
import { secretInstructions } from '../project-program-search.ts';
import { stampOfStartFiles } from '../start-files.ts';
import { PiHostClient } from './hosts/pi-host-client.ts';
import { piHostSupervisor } from './hosts/pi-hosts.ts';
import { AGENT_DIR_VARIABLE, piAgentDirectory } from './pi-agent-files.ts';
import type { PiClient, PiClientCallbacks } from './pi-client.ts';
import type { ProviderOverlay } from './pi-model-catalog.ts';
import { startPiProcess, WITHOUT_SHARED_CODE } from './pi-process.ts';
import { localRpcTransport, PiRpcClient } from './pi-rpc-client.ts';
import { PI_ID, type PiUnitHost } from './pi-units.ts';
import { nativePiSessionDir } from './transcripts/transcript-source.ts';

/** Pi's program brings this provider along, and its library does not. */
const PROGRAM_PROVIDER = 'llama.cpp';
/** They belong to one session or account, never to a process that many share. */
const RESERVED_VARIABLES = new Set(['TMPDIR', 'TEMP', 'TMP', OWNED_SESSION_MARKER, AGENT_DIR_VARIABLE]);

const WITHOUT_INSTRUCTIONS = '--no-context-files';

const OF_HOME = /^(?:(?:AGENTS|CLAUDE|SYSTEM|APPEND_SYSTEM)\.md|mcp\.json|skills|prompts|extensions)$/i;
const OF_PROJECT = [
  'AGENTS.override.md',
  'AGENTS.md',
  'CLAUDE.md',
  '.agents/skills',
  ...['SYSTEM.md', 'APPEND_SYSTEM.md', 'settings.json', 'mcp.json', 'skills', 'prompts', 'extensions'].map(
    (name) => `.pi/${name}`,
  ),
];

/** What a session's Pi reads when it starts, and never again. */
export interface LaunchPlan {
  isTrusted: boolean;
  isHosted: boolean;
  /** One of the project's instructions is a secret file, which the user has not allowed. */
  withholdsInstructions: boolean;
  overlay: ProviderOverlay;
  /** A process that was started with another is out of date. */
  signature: string;
  /** Changes with the files among it. */
  hasRead: string;
}

/** Without a turn, for a session that is only warmed or compacted. */
export async function planLaunch(host: PiUnitHost, projectPath: string, turn?: TurnSendOptions): Promise<LaunchPlan> {
  const { catalog } = host.units;
  if (host.elsewhere) {
    const overlay = await catalog.resolveOverlayProviders();
    // Nobody there was asked about the project's own programs.
    return {
      isTrusted: false,
      isHosted: false,
      withholdsInstructions: false,
      overlay,
      signature: await catalog.providerSignature(overlay),
      hasRead: '',
    };
  }
  const [isTrusted, overlay, runtime, hasRead] = await Promise.all([
    host.projectPrograms.mayLoad(PI_ID, projectPath, turn),
    catalog.resolveOverlayProviders(),
    resolveHarnessRuntime('pi', projectPath),
    stampOfStartFiles(projectPath, { home: host.agentDirectory, ofHome: OF_HOME, ofProject: OF_PROJECT }),
  ]);
  // A host's variables reach all its sessions, and it knows the tool servers of the user's own account alone.
  const hasOwnVariables = Object.keys({ ...overlay.env, ...host.accountEnvironment }).some(
    (name) => name !== AGENT_DIR_VARIABLE,
  );
  const hasOwnServers =
    host.agentDirectory !== piAgentDirectory({}) &&
    [join(host.agentDirectory, 'mcp.json'), join(projectPath, '.pi/mcp.json')].some((file) => existsSync(file));
  const withholdsInstructions = !isTrusted && (await secretInstructions(PI_ID, projectPath)).length > 0;
  const isHosted =
    !withholdsInstructions &&
    runtime?.target.kind === 'bundled' &&
    !hasOwnVariables &&
    !hasOwnServers &&
    turn?.settings.providerId !== PROGRAM_PROVIDER;
  const signature = [isTrusted, isHosted, withholdsInstructions, await catalog.providerSignature(overlay)].join();
  return { isTrusted, isHosted, withholdsInstructions, overlay, signature, hasRead };
}

/** A session inside a host where that is safe, else a process of its own. */
export async function launchClient(
  host: PiUnitHost,
  projectPath: string,
  sessionId: string,
  { isTrusted, isHosted, withholdsInstructions, overlay, transcript }: LaunchPlan & { transcript: string | undefined },
  callbacks: PiClientCallbacks,
): Promise<PiClient> {
  const { agentDirectory: agentDir, units, elsewhere } = host;
  const resumed = transcript ? ['--session', transcript] : [];
  if (elsewhere) {
    const extensionPaths = [
      await units.tdlFiles.materializeCoreToolsExtension(sessionId, {}),
      ...(await units.catalog.materializeProvidersExtension(sessionId, overlay)),
    ];
    const transport = await elsewhere.launch({
      sessionId,
      args: [
        '--mode',
        'rpc',
        isTrusted ? '--approve' : '--no-approve',
        ...extensionPaths.flatMap((path) => ['--extension', path]),
        '--session-dir',
        elsewhere.transcriptFolder(sessionId, projectPath),
        ...resumed,
      ],
      environment: { ...WITHOUT_SHARED_CODE, ...overlay.env },
    });
    return new PiRpcClient(transport, callbacks);
  }
  const own = { [OWNED_SESSION_MARKER]: sessionId, [AGENT_DIR_VARIABLE]: agentDir };
  const shell = { ...own, ...(await workspaceTemporaryEnvironment(projectPath)) };
  const extensionPaths = [
    await units.tdlFiles.materializeCoreToolsExtension(sessionId, shell),
    ...(await units.catalog.materializeProvidersExtension(sessionId, overlay)),
  ];
  if (isHosted) {
    const client = new PiHostClient(piHostSupervisor(host.readPressure), sessionId, callbacks);
    const sessionEnv = hostedSessionEnvironment(await buildProcessEnvironmentAsync());
    await client.start({
      cwd: projectPath,
      agentDir,
      sessionPath: transcript,
      extensionPaths,
      sessionEnv,
      projectTrusted: isTrusted || undefined,
    });
    host.observeProcess(undefined, client.pid, projectPath);
    return client;
  }
  const child = await startPiProcess(host, projectPath, {
    // A setting of the user or the project could put the transcript where nobody looks for it.
    args: [
      '--session-dir',
      nativePiSessionDir(agentDir, projectPath),
      ...resumed,
      ...(withholdsInstructions ? [WITHOUT_INSTRUCTIONS] : []),
    ],
    extensionPaths,
    isTrusted,
    variables: { ...overlay.env, ...own },
  });
  host.observeProcess(sessionId, child.pid, projectPath);
  return new PiRpcClient(localRpcTransport(child), callbacks);
}

function hostedSessionEnvironment(composed: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(composed).filter(([name, value]) => value && !RESERVED_VARIABLES.has(name)));
}

/** What a command leaves behind stays in the project, where the next turn finds it. */
async function workspaceTemporaryEnvironment(projectPath: string): Promise<Record<string, string>> {
  if (!existsSync(projectPath)) throw new Error(`TDL Pi cannot work in ${projectPath}: the folder does not exist.`);
  const folder = join(projectPath, '.tdl', 'tmp');
  return makeScratchFolder(folder).then(
    () => ({ TMPDIR: folder, TEMP: folder, TMP: folder }),
    () => ({}),
  );
}
