/*
 * Finds what a project's own files would have a harness or git run, puts what is not yet allowed
 * on one permission card, and turns the reply into the options of the turn. A reply is kept per
 * session next to a fingerprint of what was found, so the same findings raise no second card; a
 * lasting rejection is kept per thread. Git is told separately what it may run, and is held back
 * while the card is open and while another session at work in the folder goes without its
 * programs.
 */
import { randomUUID } from 'node:crypto';
import { findAgent } from '../../../../lib/agents.ts';
import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { AgentDriver, TurnSendOptions } from '../../../../lib/types/driver.ts';
import {
  PROJECT_PROGRAMS_PERMISSION,
  type PermissionReply,
  type ProjectProgram,
} from '../../../../lib/types/permission.ts';
import type { FoundPrograms } from '../../../drivers/project-program-search.ts';
import { ProjectPrograms } from '../../../drivers/project-programs.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { isStopped } from '../turns/stops.ts';
import { sideChatOf } from './card-thread.ts';

/**
 * Before a turn, asks whether its harness, and the git that it starts, may run what the project's own files name. Answers
 * what the turn is to be sent with; after a refusal that is nothing, and the turn runs without them.
 */
export async function askForProjectPrograms(
  host: ChatEngine,
  driver: AgentDriver,
  sessionId: string,
  { settings }: Pick<TurnSendOptions, 'settings'>,
): Promise<Pick<TurnSendOptions, 'allowedPrograms'>> {
  const { projectPath, threadId } = host.sessionRegistry.get(sessionId) ?? {};
  if (!projectPath || !threadId) return {};
  const projectPrograms = new ProjectPrograms(host.storage);
  // A missing level counts as 'auto_review'. An unrestricted level skips the three searches, so
  // everything below is empty and the early return is taken.
  const isUnrestricted = isUnrestrictedLevel(settings.permissionLevel ?? 'auto_review');
  const harnessId = driver.runs ?? driver.id;
  const [found, ofGit, withdrawn] = isUnrestricted
    ? [undefined, [], []]
    : await Promise.all([
        projectPrograms.unallowed(harnessId, projectPath),
        projectPrograms.unallowedOfGit(projectPath),
        projectPrograms.withdrawn(harnessId, projectPath),
      ]);
  const { programReplies, rejectedPrograms, workingWithoutPrograms } = host.state;
  // The mark of the last turn goes first. If it stayed, a session that now allows the programs
  // would still count as refused in isRefusedAtWork and keep git from them.
  workingWithoutPrograms.delete(sessionId);
  if (!found && ofGit.length === 0 && withdrawn.length === 0) {
    // Even with nothing to ask, git has to be told, because another session in this folder may be
    // at work after a refusal.
    await projectPrograms.letGitRun(projectPath, [], !isRefusedAtWork(host, projectPath));
    return {};
  }
  // Withdrawn entries are not part of the fingerprint. They are compared one by one below, so a
  // known rejection still holds when fewer of them are left.
  const fingerprint = JSON.stringify([found?.fingerprint, ofGit]);
  const earlier = host.state.programReplies.get(sessionId);
  // What was rejected stays forbidden, and is asked about once.
  const isKnown =
    earlier?.fingerprint === fingerprint && withdrawn.every(({ forbade = '' }) => earlier.forbidden.includes(forbade));
  const asked = JSON.stringify([harnessId, fingerprint, withdrawn]);
  // The session's own reply comes first. The thread's entry can yield nothing but 'reject', and
  // just for the same harness, findings and withdrawn entries.
  const known = isKnown ? earlier.reply : rejectedPrograms.get(threadId) === asked ? 'reject' : undefined;
  // Git goes without these programs for as long as the card waits for its answer. A known reply
  // needs no such pause, as the last call below settles it.
  if (!known) await projectPrograms.letGitRun(projectPath, ofGit, false);
  const { reply, isLasting } = known
    ? { reply: known }
    : await ask(host, driver, { sessionId, projectPath }, found, ofGit, withdrawn);
  // Whoever stops the turn has said nothing to it, and nothing ends the request of a side chat.
  if (!isStopped(host, sessionId) && !sideChatOf(host, sessionId)) {
    programReplies.set(sessionId, {
      fingerprint,
      reply,
      forbidden: reply === 'reject' ? withdrawn.flatMap(({ forbade }) => forbade ?? []) : [],
    });
    // A known reply has no isLasting, so it leaves the thread's entry as it is.
    if (isLasting) rejectedPrograms.set(threadId, asked);
  }
  if (reply !== 'reject') await projectPrograms.letGo(harnessId, projectPath, withdrawn, reply === 'always');
  if (reply === 'always' && found) await projectPrograms.allowAlways(harnessId, projectPath, found.fingerprint);
  if (reply === 'always' && ofGit.length > 0) await projectPrograms.allowAlways('project', projectPath, 'all');
  if (reply === 'reject') workingWithoutPrograms.add(sessionId);
  // One session's yes is not enough: if a second session in the folder was refused and is at work,
  // git is still told no.
  await projectPrograms.letGitRun(projectPath, ofGit, reply !== 'reject' && !isRefusedAtWork(host, projectPath));
  // A card about git or withdrawn entries alone has no harness fingerprint to hand on, so even a
  // yes gives empty options.
  return reply === 'reject' || !found ? {} : { allowedPrograms: found.fingerprint };
}

/** The git of all agents in a folder reads the same settings: one that works there without its programs must not meet them. */
function isRefusedAtWork({ state, units }: ChatEngine, projectPath: string): boolean {
  // A refusal counts during a turn, not between turns. isStarting covers a turn whose status does
  // not say 'working' yet.
  return [...state.workingWithoutPrograms].some((sessionId) => {
    const session = state.sessionRegistry.get(sessionId);
    const status = state.sessionStatuses.get(sessionId)?.state;
    return (
      session?.projectPath === projectPath &&
      (status === 'working' || status === 'waiting' || units['turns-send-prompt'].isStarting(session.threadId))
    );
  });
}

/** A rejection lasts when the user gave it, and the agent works without what was rejected. */
async function ask(
  host: ChatEngine,
  driver: AgentDriver,
  { sessionId, projectPath }: { sessionId: string; projectPath: string },
  found: FoundPrograms | undefined,
  ofGit: readonly ProjectProgram[],
  withdrawn: readonly ProjectProgram[],
): Promise<{ reply: PermissionReply; isLasting?: boolean }> {
  // Without harness programs there is nothing to miss. Otherwise the agent must be listed as 'when
  // allowed' and its driver must raise no objection; a driver that lacks refusalWithout raises
  // none.
  const worksWithoutThem =
    !found ||
    (findAgent(driver.id)?.projectPrograms === 'when allowed' && !driver.refusalWithout?.(projectPath, found.programs));
  const answer = Promise.withResolvers<{ reply: PermissionReply; isLasting?: boolean }>();
  const request = programsRequest(sessionId, { programs: [...(found?.programs ?? []), ...ofGit, ...withdrawn] });
  const permission =
    found || ofGit.length === 0 ? request : { ...request, metadata: { ...request.metadata, areOfGit: true } };
  // The callback settles the promise. A rejection lasts if `always` was passed, even as false, no
  // alternative came with it, and the agent can work without the programs; otherwise the thread is
  // asked again.
  await host.units.permissions.handlePermissionAsked(
    driver.id,
    { type: 'permission.asked', sessionId, permission },
    driver,
    (approved, alternative, always) =>
      answer.resolve(
        approved
          ? { reply: always ? 'always' : 'once' }
          : // Only the user's own answer says whether it is to hold always.
            { reply: 'reject', isLasting: worksWithoutThem && always !== undefined && alternative === undefined },
      ),
    {
      approved: false,
      risk: 'high',
      reason:
        found || ofGit.length > 0
          ? programsReason(found ? driver.name : 'git', worksWithoutThem)
          : withdrawnReason(driver.name),
    },
  );
  return answer.promise;
}

/**
 * Two programs named by the same file give one pattern, while the metadata keeps both.
 */
export function programsRequest(sessionId: string, { programs }: Pick<FoundPrograms, 'programs'>): PermissionRequest {
  return {
    id: `project-programs-${randomUUID()}`,
    sessionId,
    permission: PROJECT_PROGRAMS_PERMISSION,
    patterns: [...new Set(programs.map(({ file }) => file))],
    metadata: { programs },
  };
}

export function programsReason(harnessName: string, worksWithoutThem: boolean): string {
  const afterRefusal = worksWithoutThem ? 'it works without them in this conversation' : 'it is not started';
  return `This project's own files tell ${harnessName} to do these things. If you reject them, ${afterRefusal}.`;
}

export function withdrawnReason(harnessName: string): string {
  return `This project's own files forbade ${harnessName} these things, and do so no more. If you reject that, they stay forbidden.`;
}
