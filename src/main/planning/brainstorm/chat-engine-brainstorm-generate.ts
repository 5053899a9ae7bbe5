/*
 * Produces the content of one Brainstorm version by running an agent in a separate session and
 * returning the parsed title, summary, sections and prototypes. `generateBrainstormContent`
 * announces the work unless told not to, `#research` brackets it between `begin` and `complete` or
 * `fail`, and `#generate` opens the session and drives the attempts. Each answer passes through
 * `readWritten`, which refuses it while planned files are missing; `#finish` then settles the
 * prototypes. One `AbortController` per thread carries a stop into the session. Whether the driver
 * may write in scoped folders decides the tools, the prompt and the prototype checks alike.
 */
import { join } from 'node:path';
import {
  BRAINSTORM_DECISION_INTEGRITY_SYSTEM_PROMPT,
  BRAINSTORM_DOCUMENT_WRITE_TOOLS,
  BRAINSTORM_GENERATION_SYSTEM_PROMPT,
  BRAINSTORM_JSON_FALLBACK_SYSTEM_PROMPT,
  BRAINSTORM_RESEARCH_ALLOWED_TOOLS,
  brainstormDocumentWriteEnabled,
} from '../../../lib/agent-behavior.ts';
import { errorText } from '../../../lib/error-text.ts';
import { BRAINSTORM_DOCUMENT_JSON_SCHEMA } from '../../../lib/planning/brainstorm-schema.ts';
import {
  GeneratedBrainstormOutputError,
  parseBrainstormGeneratedOutput,
} from '../../../lib/planning/generated-brainstorm.ts';
import type { GeneratedBrainstorm } from '../../../lib/planning/generated-brainstorm.ts';
import { parseGeneratedJson } from '../../../lib/planning/generated-json.ts';
import { prototypeCdnInstruction, prototypeCdnPolicyFromConfig } from '../../../lib/planning/prototype-origins.ts';
import { planPrototypeGeneration } from '../../../lib/planning/prototype-plan.ts';
import type { PlannedPrototype } from '../../../lib/planning/prototype-plan.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { BrainstormContent } from '../../../lib/types/planning/brainstorm.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { agentRecord } from '../../drivers/agent-records.ts';
import { brainstormRepairInstruction } from '../../chat/chat-engine/pure/document-repair.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type { FeatureFiles, FeaturePlace } from '../documents/feature-files.ts';
import type { withUsersChanges } from '../documents/revisions.ts';
import { generateDocument } from '../generation/generate-document.ts';
import { GenerationSession } from '../generation/generation-session.ts';
import type { GeneratedOutput, GenerationPrompt } from '../generation/generation-session.ts';
import { finalizePrototypes, unwrittenPrototypes } from './brainstorm-prototypes.ts';
import type { PrototypePreviews, PrototypeRequest } from './brainstorm-prototypes.ts';
import type { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { brainstormSourceWithConversationContext, prepareRejectedBrainstormRepair } from './generation-source.ts';
import type { ResearchConversations } from './research-conversation.ts';

/**
 * Passed to `generateDocument` as the limit, and compared in `#generate` with the number of the
 * running attempt: reaching it switches off the check for user changes in `readWritten`.
 */
const ATTEMPTS = 3;
const NO_SCOPED_WRITES = 'This harness cannot create scoped prototype artifacts';

export interface BrainstormGenerationOptions {
  /** Tells the windows that a version is on its way. Off where the caller does so itself. */
  announceProgress?: boolean;
  prototypes?: PrototypeRequest | undefined;
  /** Lets a version be written without prototypes that nobody can make or record. Told why, and that it has "no prototypes". */
  onPrototypesSkipped?: (reason: string, missing: string) => void;
  /** Fails once its user has changed the version before, which the agent is told of. */
  revise?: ReturnType<typeof withUsersChanges>;
}

export interface BrainstormGenerateServices {
  files: FeatureFiles;
  research: ResearchConversations;
  review: ChatEngineBrainstormReview;
  previews: PrototypePreviews;
}

/** One generation on its way. */
interface Generation {
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
  place: FeaturePlace;
  /**
   * Empty when the caller asked for no prototypes. The nesting matters only to the planner and
   * `finalizePrototypes`; the prompt flattens it.
   */
  plan: PlannedPrototype[][];
  /** By the user. */
  stopped: AbortSignal;
  /**
   * Fixed only after the session is open, since it depends on that session's driver. It must agree
   * with the folders, tools and prompt text the session gets, so all of them read this one value.
   */
  mayWrite: boolean;
  options: BrainstormGenerationOptions;
}

/** Writes the content of a Brainstorm version, in a session of its own that the thread shows as one turn. */
export class ChatEngineBrainstormGenerate extends EngineUnit {
  readonly #services: BrainstormGenerateServices;
  /** By `projectId:threadId`, also while the session of a generation is yet to open. */
  readonly #stops = new Map<string, AbortController>();

  constructor(host: ChatEngine, services: BrainstormGenerateServices) {
    super(host);
    this.#services = services;
    // A stopped thread without a running generation has no entry here, and the call does nothing.
    // The error given to `abort` becomes the signal's reason, and so the error that
    // `throwIfAborted` raises in `#generate`.
    host.threadStopped.add((projectId, threadId) =>
      this.#stops.get(`${projectId}:${threadId}`)?.abort(new Error('Brainstorm research was stopped.')),
    );
  }

  async generateBrainstormContent(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    instructions: string,
    options: BrainstormGenerationOptions = {},
  ): Promise<BrainstormContent> {
    // Kept as a closure so that `announced` can decide when it runs; nothing starts before the
    // announcement is set up.
    const { research, review } = this.#services;
    const write = () => this.#research(projectId, threadId, settings, instructions, options);
    if (options.announceProgress === false) return write();
    // The round's version is the active one plus 1, so with v2 active the announcement speaks of
    // v3. The phase is `revise` for a first version too.
    const { version } = await review.brainstormAlignmentRound(projectId, threadId);
    const about = { phase: 'revise', version, harnessId: settings.harnessId } as const;
    return research.announced(projectId, threadId, about, write);
  }

  async #research(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    instructions: string,
    options: BrainstormGenerationOptions,
  ): Promise<BrainstormContent> {
    const { research, files, review } = this.#services;
    const stop = new AbortController();
    // Registered before the first `await`, so that a stop during the preparation of the source is
    // not lost: the signal stays aborted until `#generate` looks at it.
    this.#stops.set(`${projectId}:${threadId}`, stop);
    const source = await brainstormSourceWithConversationContext(this.host, review, projectId, threadId, instructions);
    // Stands before the `try`, so `fail` is called only for research that has begun. From here on,
    // an error reaches `fail` first and then the caller.
    await research.begin(projectId, threadId, source);
    try {
      const { prototypes } = options;
      const plan = prototypes ? planPrototypeGeneration(prototypes.fidelity, prototypes.count) : [];
      const place = files.place(projectId, threadId);
      const request = { projectId, threadId, settings, place, plan, stopped: stop.signal, options };
      const content = await this.#generate(request, source);
      // Still inside the `try`: if recording the result fails, the research is marked as failed
      // and the caller gets the error instead of the content.
      await research.complete(projectId, threadId, content, settings);
      return content;
    } catch (error) {
      await research.fail(projectId, threadId, error, settings);
      throw error;
    }
  }

  /**
   * Takes the request without `mayWrite` because the driver is known only once the session exists;
   * the full `Generation` is put together below.
   */
  async #generate(request: Omit<Generation, 'mayWrite'>, source: string): Promise<BrainstormContent> {
    const { research, files } = this.#services;
    const { projectId, threadId, settings, place, stopped } = request;
    const session = await GenerationSession.open(this.host, {
      projectId,
      threadId,
      settings,
      title: 'Brainstorm research',
    });
    // Reaches only stops that come from now on, because a listener added to an already aborted
    // signal never fires. The `throwIfAborted` below covers a stop that came while the session was
    // opening, and it sits in the `try` so that the session is still disposed of.
    stopped.addEventListener('abort', () => void session.abort());
    research.follow(projectId, threadId, session.sessionId);
    try {
      stopped.throwIfAborted();
      const driver = this.host.units.turns.sessionDriver(session.sessionId);
      const generation = { ...request, mayWrite: mayWriteScoped(driver) };
      const folders = ownFolders(place);
      const record = this.host.sessionRegistry.get(session.sessionId);
      // Limits writing to the feature's own folders. It has to be set before `generateDocument`
      // sends the first prompt; a session that may not write gets no such folders.
      if (record && generation.mayWrite) record.writableFolders = folders;
      const assets = prototypeCdnInstruction(prototypeCdnPolicyFromConfig(await this.host.storage.getConfig()));
      let attempts = 0;
      const generated = await generateDocument(session, {
        prompt: {
          ...promptOf(driver, generation),
          text: [source, prototypeRequest(generation, assets)].filter(Boolean).join('\n\n'),
        },
        attempts: ATTEMPTS,
        // Runs outside `read`, which gets only the output, so the number is kept in `attempts`.
        // With a limit of 3, `isLast` is false while it holds 1 or 2 and true at 3.
        onAttempt: (attempt) => void (attempts = attempt),
        read: (output) => readWritten(generation, output, attempts === ATTEMPTS),
        repair: async (error, rejected) =>
          brainstormRepairInstruction(
            await prepareRejectedBrainstormRepair(this.host, files, {
              ...rejected,
              projectId,
              threadId,
              settings,
              error,
            }),
          ),
      });
      return await this.#finish(generation, generated);
    } finally {
      // Bookkeeping goes first and `dispose` last, so an error while disposing leaves neither a
      // followed session nor a stale stop entry behind.
      research.unfollow(projectId, threadId);
      this.#stops.delete(`${projectId}:${threadId}`);
      await session.dispose();
    }
  }

  /** The prototypes are those that lie in the feature's folder, whatever the model says of them. */
  async #finish(generation: Generation, { content, declared }: GeneratedBrainstorm): Promise<BrainstormContent> {
    const { projectId, threadId, place, plan, mayWrite, options } = generation;
    const { title, summary, sections } = content;
    // Without the `onPrototypesSkipped` callback, a missing prototype makes the whole generation
    // fail. With it, the reason is logged and passed on, and the version is written without that
    // prototype.
    const skip = (reason: string, missing: string): void => {
      if (!options.onPrototypesSkipped) throw new Error(reason);
      this.host.log.error('Skipping brainstorm prototype generation', { projectId, threadId, reason });
      options.onPrototypesSkipped(reason, missing);
    };
    // `declared` is what the report says about its prototypes and `plan` is what was asked for. An
    // empty plan asks for nothing new.
    const prototypes = await finalizePrototypes({
      projectRoot: place.project.path,
      featureSlug: place.slug,
      // Whoever may write nothing keeps those of earlier versions.
      plan: mayWrite ? plan : [],
      declared,
      previews: this.#services.previews,
      onFailure: (id, error) => skip(errorText(error), `no prototype ${id}`),
    });
    // Prototypes were requested but the driver could not be allowed to write them. If one from an
    // earlier version was kept, the message is "no new prototypes", otherwise "no prototypes".
    if (!mayWrite && plan.length > 0)
      skip(NO_SCOPED_WRITES, prototypes.length > 0 ? 'no new prototypes' : 'no prototypes');
    return { title, summary, sections, ...(prototypes.length > 0 && { prototypes }) };
  }
}

/**
 * Three conditions must hold: a driver is known, its record does not say that it writes unasked,
 * and document writing is enabled for its id and capabilities. A session without a driver is
 * therefore read-only.
 */
function mayWriteScoped(driver: AgentDriver | undefined): boolean {
  return (
    driver !== undefined &&
    !agentRecord(driver.id)?.writesUnasked &&
    brainstormDocumentWriteEnabled(driver.id, driver.capabilities)
  );
}

function ownFolders({ project, slug }: FeaturePlace): string[] {
  // Gives two paths under the project root, the feature's `versions` and `prototypes` folders; its
  // other artifacts stay outside the writable area.
  return ['versions', 'prototypes'].map((folder) => join(project.path, featureArtifactDirectory(slug), folder));
}

function promptOf(driver: AgentDriver | undefined, { mayWrite }: Generation): Omit<GenerationPrompt, 'text'> {
  // A driver without structured output, or no driver at all, gets the contract that asks for JSON
  // in plain text. `readBrainstorm` has the matching branch for reading it.
  const contract = driver?.capabilities.structuredOutput
    ? BRAINSTORM_GENERATION_SYSTEM_PROMPT
    : BRAINSTORM_JSON_FALLBACK_SYSTEM_PROMPT;
  const agent = agentRecord(driver?.id ?? '')?.brainstormAgent;
  // `readOnly` and `allowedTools` must change together, as both express `mayWrite`. The tool list
  // is copied into a new array, so the shared constants are not handed out.
  return {
    schema: BRAINSTORM_DOCUMENT_JSON_SCHEMA,
    systemPrompt: `${contract}\n\n${BRAINSTORM_DECISION_INTEGRITY_SYSTEM_PROMPT}`,
    readOnly: !mayWrite,
    allowedTools: [...(mayWrite ? [...BRAINSTORM_DOCUMENT_WRITE_TOOLS, 'write'] : BRAINSTORM_RESEARCH_ALLOWED_TOOLS)],
    ...(agent && { agent }),
  };
}

function prototypeRequest({ plan, place, mayWrite }: Generation, assets: string): string | undefined {
  // The caller drops this `undefined` with `filter(Boolean)`, so a read-only agent gets the source
  // alone and no word about prototypes.
  if (!mayWrite) return undefined;
  const folder = `${featureArtifactDirectory(place.slug)}/prototypes`;
  // An entry with id `L1` and fidelity `lofi` becomes `<folder>/L1/index.html (a LoFi sketch)`.
  // Any other fidelity is described as HiFi.
  const wanted = plan
    .flat()
    .map(
      ({ id, fidelity }) =>
        `${folder}/${id}/index.html (${fidelity === 'lofi' ? 'a LoFi sketch' : 'a HiFi prototype'})`,
    );
  // Nothing was planned, yet the source may show that the user agreed on prototypes. The agent
  // then picks the ids itself, following the L and H scheme, and leaves existing folders alone.
  if (wanted.length === 0)
    return `Write no file, unless the user agreed on prototypes: then each goes into ${folder}/<id>/ with index.html as its entry, L1, L2 … for a LoFi sketch and H1, H2 … for a HiFi prototype. Keep those that lie there already. Only when the user agreed on them, this holds too: ${assets}`;
  return `Write these prototypes, each complete in its own folder, and name them under "prototypes" of the report:\n${wanted.map((path) => `- ${path}`).join('\n')}\n${assets}`;
}

/** The report, once the prototypes that it goes with are there, and its agent knows all that the user has written. */
async function readWritten(
  { place, plan, mayWrite, options }: Generation,
  output: GeneratedOutput,
  isLast: boolean,
): Promise<GeneratedBrainstorm> {
  // Attaches what the agent answered, so that a repair can refer to it. When the text is empty,
  // the structured value is printed as JSON instead.
  const refusal = (reason: string) =>
    new GeneratedBrainstormOutputError(reason, output.text || JSON.stringify(output.value, null, 2));
  // Parsing comes first: a malformed report is rejected before the disk is looked at or the user's
  // changes are checked.
  const report = readBrainstorm(output);
  const files = { projectRoot: place.project.path, featureSlug: place.slug, plan };
  // Files are demanded only from an agent that could write them; otherwise a read-only one would
  // be refused on each attempt.
  const unwritten = mayWrite ? await unwrittenPrototypes(files) : [];
  if (unwritten.length > 0) throw refusal(`Not written yet: ${unwritten.join(', ')}`);
  // What comes in at the last attempt stays in the version before, which its user is told.
  if (!isLast)
    await options
      .revise?.(async () => undefined)
      .catch((error: unknown) => {
        throw refusal(errorText(error));
      });
  return report;
}

function readBrainstorm({ format, value, text }: GeneratedOutput): GeneratedBrainstorm {
  // A structured value needs no JSON parsing. The flag tells the parser which of the two routes
  // the value came by.
  if (format === 'structured') return parseBrainstormGeneratedOutput(value, true);
  let parsed: unknown;
  try {
    parsed = parseGeneratedJson(text, 'The Brainstorm agent returned invalid JSON');
  } catch (error) {
    // Rewraps the parse error so that it carries the raw text, as the other refusals do.
    throw new GeneratedBrainstormOutputError(errorText(error), text);
  }
  return parseBrainstormGeneratedOutput(parsed, false);
}
