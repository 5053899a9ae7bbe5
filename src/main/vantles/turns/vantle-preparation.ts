/*
 * Readies a remote Vantle for a turn. `prepareForTurn` first fills the gaps in programs and
 * checkout, then resolves the thread's root, binds it to the thread and gathers the environment
 * for the run; a failure in the first stage ends it before anything is stored. Attachments take
 * their own path: `assertTakes` checks them ahead of sending, and `attachments` uploads them below
 * a given root. Planning and running the steps are plain functions outside the class: the runner
 * collects failures, and the class turns them into one error.
 */
import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { DEFAULT_AGENT_ID, PI_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { SessionStatus, VantlePrepareStep } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { PreflightReport } from '../../../lib/types/vantle-setup.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId, runsOnVantle } from '../../../lib/vantles/vantle.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import { findHarness } from '../../agents/harness-catalog.ts';
import { Logger } from '../../base/logger.ts';
import type { PreparedVantle } from '../../chat/chat-engine/engine-services.ts';
import { attachmentBytes, attachmentLabel, attachmentTarget } from '../../drivers/attachment-reference.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { VantleAccounts } from '../client/vantle-accounts.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { hasCheckout, hasFolder, planVantleThreadRoot, resolveVantleThreadRoot } from '../client/vantle-thread-root.ts';

/**
 * Both limits are inclusive: 20 files and 8,388,608 bytes (8 × 1024 × 1024) still pass. The error
 * texts in `assertFew` and `assertSmall` spell the numbers out, so they have to change together
 * with these constants.
 */
const MAX_ATTACHMENTS = 20;
const MAX_ATTACHMENT_BYTES = 8_388_608;
/** Where Pi is told to keep its notes. */
const SCRATCH_FOLDER = '.tdl';
/**
 * Lies inside the scratch folder, so the ignore file written there covers the uploads too.
 */
const ATTACHMENT_FOLDER = `${SCRATCH_FOLDER}/tmp/attachments`;
/**
 * The single pattern `*` matches everything in the folder, the `.gitignore` itself included, so
 * the project's own ignore file needs no change.
 */
const IGNORED_BY_GIT = { path: `${SCRATCH_FOLDER}/.gitignore`, data: Buffer.from('*\n').toString('base64') };
/**
 * The captured part is the session id: `.tdl-pi-abc.jsonl` yields `abc` and is moved to
 * `sessions/abc.jsonl`.
 */
const LEGACY_PI_TRANSCRIPT = /^\.tdl-pi-(.+)\.jsonl$/;

/** Brings programs that a turn needs. */
export interface VantleInstaller {
  /**
   * A rejection reports the failure; its text becomes the detail of the step and part of the
   * turn's error.
   */
  installHarness(vantleId: string, harnessId: string): Promise<unknown>;
  /** Looks at the Vantle and changes nothing. */
  collectPreflight(vantleId: string): Promise<PreflightReport>;
  installGit(vantleId: string, report: PreflightReport): Promise<void>;
}

export interface VantlePreparationParts {
  service: Pick<VantleService, 'probe' | 'workspace' | 'clone' | 'putFile'>;
  accounts: Pick<VantleAccounts, 'sync'>;
  installer: VantleInstaller;
  threads: Pick<ThreadManager, 'getThread' | 'setBranch' | 'bindVantleCheckout'>;
  projects: Pick<ProjectManager, 'getProject'>;
  publish(sessionId: string, status: SessionStatus): void;
}

/** What the caller knows already; without a session the work goes unseen. */
export interface PreparationTurn {
  sessionId?: string;
  startedAt: number;
  account: HarnessAccount | undefined;
  vantleLabel: string;
  /** Nobody waits any longer. What is under way on the Vantle goes on, for the next turn. */
  signal?: AbortSignal;
}

export interface PrepareFacts {
  harnessInstalled: boolean;
  gitInstalled: boolean;
  checkoutPresent: boolean;
  cloneExpected: boolean;
  vantleName: string;
  harnessName: string;
  projectName: string;
}

/**
 * Being a `Record` over the step ids, it makes the compiler demand an action for each new kind of
 * step.
 */
type Actions = Record<VantlePrepareStep['id'], () => Promise<unknown>>;

/** Puts in place what a turn needs on its Vantle, whoever drives it. */
export class VantlePreparation {
  readonly #parts: VantlePreparationParts;

  constructor(parts: VantlePreparationParts) {
    this.#parts = parts;
  }

  async prepareForTurn(thread: Thread, settings: ThreadSettings, turn: PreparationTurn): Promise<PreparedVantle> {
    const { vantleId, harnessId = DEFAULT_AGENT_ID } = settings;
    if (!isRemoteVantleId(vantleId)) throw new Error('This thread is not pinned to a Vantle.');
    const { service, accounts, threads, projects } = this.#parts;
    // The helpers read settings from the thread, so it carries those of this turn instead of the
    // ones it was loaded with.
    const placed = { ...thread, settings };
    await this.#bringWhatIsMissing(placed, vantleId, turn);
    const { root, dataRoot, sessionsRoot, branch } = await resolveVantleThreadRoot(
      service,
      placed,
      projects,
      (step) => {
        if (step === 'clone') this.#publish(turn, { note: `Cloning the repository onto ${turn.vantleLabel}…` });
      },
    );
    // An undefined branch leaves the stored one alone, and an unchanged one costs no write.
    if (branch !== undefined && branch !== thread.branch) await threads.setBranch(thread.projectId, thread.id, branch);
    // The user may have chosen other settings for the next turn meanwhile.
    const latest = (await threads.getThread(thread.projectId, thread.id))?.settings;
    // The path bound below means something only on this Vantle. The latest settings are therefore
    // used only while they still name it; otherwise the path is stored with the settings this turn
    // began with.
    const kept = latest?.vantleId === vantleId ? latest : settings;
    await threads.bindVantleCheckout(thread.projectId, thread.id, { ...kept, vantlePath: root });
    if (harnessId === PI_AGENT_ID) {
      await service.workspace(vantleId, { operation: 'ensure', root: sessionsRoot });
      // A folder that can only be read takes no notes either.
      await this.#makeScratchFolder(vantleId, root, SCRATCH_FOLDER).catch(() => undefined);
      await this.#adoptLegacyPiSessions(vantleId, dataRoot, root);
    }
    const environment = turn.account ? await accounts.sync(vantleId, turn.account) : {};
    // On a shared name, the variables from `elsewhereOf` replace those of the account, because
    // they are spread last. Without an account the `account` key is left out rather than set to
    // undefined.
    return {
      root,
      dataRoot,
      sessionsRoot,
      environment: { ...environment, ...elsewhereOf(harnessId)?.environment },
      ...(turn.account && { account: turn.account }),
    };
  }

  /** Refuses what a turn there would fail on, while it still stands with its writer. */
  async assertTakes(settings: ThreadSettings, attachments: readonly PromptAttachment[]): Promise<void> {
    if (runsOnVantle(settings)) assertFew(attachments);
    for (const attachment of attachments) {
      const target = await attachmentTarget(attachment);
      // Only an absolute path can be measured on disk here. Other targets, such as data URLs, pass
      // this check and are measured in `attachments` once their bytes are read.
      if (isAbsolute(target)) assertSmall((await stat(target)).size);
    }
  }

  /** Answers where the files lie on the Vantle, in their order. */
  async attachments(vantleId: string, root: string, attachments: readonly PromptAttachment[]): Promise<string[]> {
    assertFew(attachments);
    // Leaves before the scratch folder is made, so a turn without files does not touch the
    // checkout.
    if (attachments.length === 0) return [];
    const { service } = this.#parts;
    await this.#makeScratchFolder(vantleId, root, ATTACHMENT_FOLDER);
    const paths: string[] = [];
    for (const attachment of attachments) {
      const data = await attachmentBytes(attachment);
      assertSmall(data.length);
      // Slashes and spaces become underscores, so the label cannot name another folder:
      // `plans/roof a.txt` turns into `plans_roof_a.txt`. Cutting from the front keeps the last
      // 120 characters, and with them the file extension.
      const name = attachmentLabel(attachment)
        .replace(/[^A-Za-z0-9._-]/g, '_')
        .slice(-120);
      // The random prefix keeps two files with the same label apart, also across turns.
      const path = `${ATTACHMENT_FOLDER}/${randomUUID()}-${name}`;
      await service.putFile(vantleId, root, path, data);
      paths.push(`${root}/${path}`);
    }
    return paths;
  }

  /** The next commit of all changes would take along what lies there. Whoever has such a list already keeps it. */
  async #makeScratchFolder(vantleId: string, root: string, path: string): Promise<void> {
    const { service } = this.#parts;
    // Has to come first, since the ignore file is written into the folder made here. A failure of
    // this call rejects, while a failed write of the ignore file is passed over.
    await service.workspace(vantleId, { operation: 'mkdir', root, path });
    await service
      .workspace(vantleId, { operation: 'write', root, ...IGNORED_BY_GIT, offset: 0, exclusive: true })
      .catch(() => undefined);
  }

  /**
   * Compares the Vantle with what the thread needs and runs steps for the gaps only. It returns
   * quietly when nothing is missing, and throws a single error naming every failed step otherwise.
   */
  async #bringWhatIsMissing(thread: Thread, vantleId: string, turn: PreparationTurn): Promise<void> {
    const { service, installer, projects } = this.#parts;
    const { harnessId = DEFAULT_AGENT_ID } = thread.settings ?? {};
    const harness = findHarness(harnessId);
    // A harness that the catalog does not know counts as installed, as there is no command to look
    // for.
    const isInstalled = (probe: VantleProbe): boolean =>
      !harness || hasHarness(probe, [harness.command, ...(harness.commandAliases ?? [])]);
    // This answer also feeds the root plan below. The refreshed probe is requested only if the
    // harness does not show up in this one.
    const probe = await service.probe(vantleId);
    // The Vantle looks around only now and then, and somebody may have installed it there since.
    const harnessInstalled = isInstalled(probe) || isInstalled(await service.probe(vantleId, { refresh: true }));
    const [plan, project] = await Promise.all([
      planVantleThreadRoot(service, thread, projects, probe),
      projects.getProject(thread.projectId),
    ]);
    const { root, origin, localRepository } = plan;
    const checkoutPresent = await hasCheckout(service, vantleId, root);
    // A folder that somebody chose is never made: a wrong name would pass for an empty project.
    if (!checkoutPresent && thread.settings?.vantlePath && !(await hasFolder(service, vantleId, root)))
      throw new Error(`${turn.vantleLabel} has no folder ${root}. Choose another one in the thread's head.`);
    // Without an origin there is nothing to clone, so a missing checkout does not count as a gap.
    // The preflight runs only when there is one. A missing harness alone is enough for that, so
    // git may be installed even where the checkout already stands.
    const isComplete = harnessInstalled && (checkoutPresent || origin === undefined);
    const report = isComplete ? undefined : await installer.collectPreflight(vantleId);
    const harnessName = harness?.name ?? harnessId;
    const projectName = project?.name ?? 'the project';
    // Without a preflight report git is taken as present, so no git step is planned.
    const steps = planVantlePrepare({
      harnessInstalled,
      gitInstalled: report?.git.installed ?? true,
      checkoutPresent,
      cloneExpected: origin !== undefined,
      vantleName: turn.vantleLabel,
      harnessName,
      projectName,
    });
    if (steps.length === 0) return;
    // Reads "Preparing the project on Attic…" when the project is found, and "Preparing Attic…"
    // when it is not.
    const note = `Preparing ${project ? 'the project on ' : ''}${turn.vantleLabel}…`;
    const { failures } = await runVantlePrepare({
      steps,
      publish: (shown) => this.#publish(turn, { note, steps: shown }),
      actions: {
        harness: () => installer.installHarness(vantleId, harnessId),
        // A git step is planned only from a report that lacks git, so `report` is set whenever
        // this runs; the check narrows the type.
        git: async () => report && installer.installGit(vantleId, report),
        checkout: async () => origin !== undefined && service.clone(vantleId, root, origin, localRepository),
      },
    });
    if (failures.length === 0) return;
    const work: Record<VantlePrepareStep['id'], string> = {
      harness: `Installing ${harnessName} on ${turn.vantleLabel}`,
      git: `Installing git on ${turn.vantleLabel}`,
      checkout: `Cloning ${projectName} onto ${turn.vantleLabel}`,
    };
    // If harness and git both fail, the message holds one sentence for each, in step order and
    // joined by a space.
    throw new Error(failures.map(({ id, message }) => `${work[id]} failed: ${message}`).join(' '));
  }

  #publish(
    { sessionId, startedAt, signal }: PreparationTurn,
    told: { note: string; steps?: VantlePrepareStep[] },
  ): void {
    // An aborted signal silences the status alone; the running steps are not told of it.
    if (sessionId === undefined || signal?.aborted) return;
    this.#parts.publish(sessionId, { state: 'working', startedAt, ...told });
  }

  /** Earlier versions kept them in the checkout. */
  async #adoptLegacyPiSessions(vantleId: string, dataRoot: string, root: string): Promise<void> {
    // The moves below use `dataRoot` as their root, so the checkout must be that folder or lie
    // inside it. Comparing with the slash keeps `/srv/data-old` from passing as a child of
    // `/srv/data`.
    if (root !== dataRoot && !root.startsWith(`${dataRoot}/`)) return;
    const { service } = this.#parts;
    // Skips the slash as well: `/srv/data/roof` under `/srv/data` gives `roof`. When both are the
    // same folder the result is empty, and the bare file name is used as the source path.
    const below = root.slice(dataRoot.length + 1);
    // A listing that fails counts as an empty folder, so old transcripts cannot hold up the turn.
    const { files } = await service
      .workspace(vantleId, { operation: 'list', root, path: '.' })
      .catch(() => ({ files: [] }));
    for (const { path, kind } of files) {
      const id = kind === 'file' ? LEGACY_PI_TRANSCRIPT.exec(path)?.[1] : undefined;
      if (id === undefined) continue;
      const from = below ? `${below}/${path}` : path;
      // Each move handles its own failure: the file stays where it is, a log entry is made, and
      // the loop goes on to the next one.
      await service
        .workspace(vantleId, { operation: 'move', root: dataRoot, path: from, to: `sessions/${id}.jsonl` })
        .catch((error: unknown) =>
          Logger.dev('A legacy Vantle pi session was left in the checkout', {
            vantleId,
            path,
            error: errorText(error),
          }),
        );
    }
  }
}

/** The steps that have something to do. */
export function planVantlePrepare(facts: PrepareFacts): VantlePrepareStep[] {
  const { vantleName, harnessName, projectName } = facts;
  const steps: VantlePrepareStep[] = [];
  if (!facts.harnessInstalled)
    steps.push({ id: 'harness', label: `Install ${harnessName} on ${vantleName}`, status: 'waiting' });
  if (!facts.gitInstalled) steps.push({ id: 'git', label: `Install git on ${vantleName}`, status: 'waiting' });
  // Needs both facts: a known origin to clone from, and no checkout in place yet.
  if (facts.cloneExpected && !facts.checkoutPresent)
    steps.push({ id: 'checkout', label: `Clone ${projectName} onto ${vantleName}`, status: 'waiting' });
  return steps;
}

/** All steps side by side: what one of them lacks, another may bring for the next turn. Never rejects. */
export async function runVantlePrepare({
  steps,
  publish,
  actions,
  now = Date.now,
}: {
  steps: readonly VantlePrepareStep[];
  publish: (steps: VantlePrepareStep[]) => void;
  actions: Actions;
  now?: () => number;
}): Promise<{ steps: VantlePrepareStep[]; failures: { id: VantlePrepareStep['id']; message: string }[] }> {
  // Works on copies, so the caller's steps keep the status they came with.
  const current = steps.map((step) => ({ ...step }));
  // Every change publishes the whole list as fresh copies. Snapshots handed out earlier therefore
  // keep their state when a step moves on from `running` to `done` or `failed`.
  const change = (step: VantlePrepareStep, fields: Partial<VantlePrepareStep>): void => {
    Object.assign(step, fields);
    publish(current.map((each) => ({ ...each })));
  };
  // The failure of an action is caught within its own callback, so one failed step does not cut
  // short the wait for the others.
  await Promise.all(
    current.map(async (step) => {
      change(step, { status: 'running', startedAt: now() });
      try {
        await actions[step.id]();
        change(step, { status: 'done', endedAt: now() });
      } catch (error) {
        change(step, { status: 'failed', detail: errorText(error), endedAt: now() });
      }
    }),
  );
  // Follows the order of the steps, not the order in which they failed.
  const failures = current.flatMap(({ id, status, detail = '' }) =>
    status === 'failed' ? [{ id, message: detail }] : [],
  );
  return { steps: current, failures };
}

/**
 * A probe can list a command with a null path, as it does for one it did not find, so being listed
 * is not enough. Any one of the given names, main command or alias, will do.
 */
function hasHarness({ harnesses }: Pick<VantleProbe, 'harnesses'>, commands: readonly string[]): boolean {
  return harnesses.some(({ command, path }) => path !== null && commands.includes(command));
}

function assertFew(attachments: readonly PromptAttachment[]): void {
  if (attachments.length > MAX_ATTACHMENTS) throw new Error('Attach at most 20 files per Vantle turn.');
}

/**
 * Takes a plain number so that it serves both the size on disk and the length of bytes already
 * read.
 */
function assertSmall(bytes: number): void {
  if (bytes > MAX_ATTACHMENT_BYTES) throw new Error('Vantle attachments must be no larger than 8 MiB.');
}
