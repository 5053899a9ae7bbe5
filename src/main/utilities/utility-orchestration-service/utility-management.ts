/*
 * Installs bundles of utilities, either directly for a turn that may manage them or after the user
 * accepted a suggestion. Both ways normalise the bundle, let the registry validate it, install it
 * with consolidation and end in `#adopt`, which makes the result usable in the same turn. The
 * review or the user's answer comes before `installMany`, so a refusal leaves the registry as it
 * was. The managed path throws its errors, while a suggestion turns a failed validation or install
 * into a status with a message that tells the model how to go on.
 */
import { randomUUID } from 'node:crypto';
import { errorText } from '../../../lib/error-text.ts';
import { startingCommand, utilityInstallSource } from '../../../lib/gateway/utility-suggestion.ts';
import type { UtilitySuggestionEntry } from '../../../lib/types/agent-message.ts';
import type { Utility, UtilityDefinition } from '../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import { requiredString } from '../gateway-input.ts';
import { sameUtilityIdentity } from '../registry/utility-matching.ts';
import type { UtilityInstallOutcome, UtilityRegistryService } from '../registry/utility-registry-service.ts';
import type { EligibleUtilities } from './eligible-utilities.ts';
import type { Audit } from './gateway-audit.ts';
import type { GatewayExecutors } from './gateway-executors.ts';
import { turnContextOf, type UtilityTurnState } from './turn-state.ts';
import { summaryOf } from './utility-activation.ts';
import { normalizeBundleDefinitions } from './utility-bundle.ts';

const MAX_REASON_LENGTH = 1_000;
const REPLACES = 'It replaces the one that you have, with all that you set or wrote there.';
/**
 * The texts under `invalid` and `failed` end in a colon and a space because `failure` appends the
 * error to them. `declined` and `unanswered` are looked up by the decision itself, so these keys
 * must match the decision values.
 */
const MESSAGES = {
  invalid: 'This bundle cannot be installed, so the user was not asked. Fix the definition and call this tool again: ',
  alternative:
    'The user answered with their own instruction instead of installing or declining. Nothing was installed. Follow what they wrote, and only call this tool again if the capability is still the right answer.',
  declined:
    'The user declined the proposed capability. Do not install it, and never claim it is available. Continue without it, or say plainly what is missing.',
  unanswered:
    'Nobody answered in time, so nothing was installed. Never claim that the capability is available. Continue without it, or say plainly what is missing.',
  failed:
    'The user accepted, but the install failed, so nothing was added. Tell them plainly that the install did not happen and why, then fix the definition and call this tool again: ',
  accepted:
    'Installed and available for the rest of this turn. If it needs a credential, collect it with tdl_ask_secret using the installed id and the variable the connection reads.',
};

export interface ManagementServices {
  registry: Pick<UtilityRegistryService, 'list' | 'validateMany' | 'installMany'>;
  /** What follows every install: the folders of scoped utilities, the vault and the pages. */
  afterInstall: (outcomes: readonly UtilityInstallOutcome[]) => Promise<void>;
  log: Log;
}

/** Installing is never automatic: it takes a turn that may manage utilities, or the user's yes on a card. */
export class UtilityManagement {
  readonly #services: ManagementServices;
  readonly #eligibility: EligibleUtilities;
  readonly #audit: Audit;

  constructor(services: ManagementServices, eligibility: EligibleUtilities, audit: Audit) {
    this.#services = services;
    this.#eligibility = eligibility;
    this.#audit = audit;
  }

  async manage(
    turn: UtilityTurnState,
    input: UnknownRecord,
    review: (command: string) => Promise<void>,
  ): Promise<UnknownRecord> {
    // The comparison is strict, so a request that leaves the flag undefined is refused.
    if (turn.request.allowManagement !== true) throw new Error('Utility management is not enabled for this turn');
    if (input['action'] !== 'install_bundle') throw new TypeError('Utility management action is invalid');
    const { definitions } = normalizeBundleDefinitions(input['bundle']);
    // Commands are reviewed one after another, and a rejection leaves the loop before anything is
    // installed, even if earlier commands passed. Skills and servers with another transport start
    // no command, so they skip the review.
    for (const { kind, config } of this.#services.registry.validateMany(definitions))
      if (kind === 'mcp' && config.transport === 'stdio') await review(startingCommand(config));
    // Reviews may take longer than the turn lasts, and a turn that has ended must not install.
    turn.ended.throwIfAborted();
    const outcomes = await this.#services.registry.installMany(definitions, { consolidate: true });
    const { installed, updated } = await this.#adopt(turn, outcomes, 'Scoped utility install folder was not written:');
    // An outcome holds a list of removals, so outcomes with none, two and one give a single list
    // of three.
    const removed = outcomes.flatMap((outcome) => outcome.removed.map(summaryOf));
    await this.#audit(turn, 'utility.managed', {
      action: 'install_bundle',
      utilityIds: outcomes.map(({ utility }) => utility.id),
      updatedUtilityIds: updated.map(({ id }) => id),
      removedUtilityIds: removed.map(({ id }) => id),
    });
    return { installed, updated, removed };
  }

  async suggestUtility(
    turn: UtilityTurnState,
    input: UnknownRecord,
    ask: GatewayExecutors['utilitySuggestion'],
  ): Promise<UnknownRecord> {
    const { registry, log } = this.#services;
    // A bad reason or a bundle that cannot be normalised throws out of the method; what the
    // registry rejects below comes back as the status `invalid` instead.
    const reason = requiredString(input['reason'], 'reason', MAX_REASON_LENGTH);
    const { name, definitions } = normalizeBundleDefinitions(input['bundle']);
    let entry: UtilitySuggestionEntry;
    try {
      // Validation and the registry read come before the question, so the user sees no card for a
      // bundle that the registry rejects.
      entry = suggestionEntry(name, reason, registry.validateMany(definitions), await registry.list());
    } catch (error) {
      return failure('invalid', error);
    }
    const { decision, answer = '' } = await ask(entry, turnContextOf(turn));
    // Written before the branches, so a declined or unanswered suggestion is on record as well as
    // an accepted one.
    await this.#audit(turn, 'utility.suggested', { name, kinds: entry.kinds, decision });
    if (decision === 'alternative') return { status: decision, userAnswer: answer, message: MESSAGES.alternative };
    // Whatever is not a yes has left after this line, so the install below needs no further check.
    if (decision !== 'accepted') return { status: decision, message: MESSAGES[decision] };
    let outcomes: UtilityInstallOutcome[];
    try {
      // Installs the same definitions that the card was built from; the input is not read a second
      // time after the answer.
      outcomes = await registry.installMany(definitions, { consolidate: true });
    } catch (error) {
      log.error('Accepted capability suggestion failed to install:', error);
      return failure('failed', error);
    }
    // Stands outside the try: the utilities are in the registry by now, so an error from here on
    // must not be reported as an install that added nothing.
    const adopted = await this.#adopt(turn, outcomes, 'Suggested utility install folder was not written:');
    return { status: decision, ...adopted, message: MESSAGES.accepted };
  }

  /** Makes what was installed reachable for the rest of the turn. */
  async #adopt(turn: UtilityTurnState, outcomes: readonly UtilityInstallOutcome[], complaint: string) {
    // A failure here is logged and not thrown, since the install has already happened and the turn
    // must still learn of its new utilities.
    await this.#services.afterInstall(outcomes).catch((error: unknown) => this.#services.log.dev(complaint, error));
    turn.managedUtilities.push(...outcomes.map(({ utility }) => utility));
    // Runs after the push above, so the new utilities are on the turn when eligibility is worked
    // out anew.
    await this.#eligibility.refreshEligible(turn, { force: true });
    // What an earlier activation said of an updated utility no longer holds.
    for (const { utility } of outcomes) turn.activated.delete(utility.id);
    const those = (action: UtilityInstallOutcome['action']) =>
      outcomes.filter((outcome) => outcome.action === action).map(({ utility }) => summaryOf(utility));
    return { installed: those('installed'), updated: those('updated') };
  }
}

/**
 * The error text goes out twice: alone under `error`, and at the end of the message for the model.
 */
function failure(status: 'invalid' | 'failed', error: unknown): UnknownRecord {
  return { status, error: errorText(error), message: MESSAGES[status] + errorText(error) };
}

/**
 * Builds what the card shows. `kinds` names a kind once however many definitions share it: skill,
 * mcp, skill gives skill, mcp.
 */
function suggestionEntry(
  name: string,
  reason: string,
  definitions: UtilityDefinition[],
  installed: readonly Utility[],
): UtilitySuggestionEntry {
  return {
    id: randomUUID().slice(0, 8).toUpperCase(),
    name,
    kinds: [...new Set(definitions.map(({ kind }) => kind))],
    reason,
    utilities: definitions.map((definition) => {
      // Utilities that the app owns are left out of the match, so a definition that resembles one
      // is not announced as its replacement.
      const isReplacing = installed.some((known) => !known.appOwned && sameUtilityIdentity(known, definition));
      // The warning stands before the definition's own text. `filter` drops whichever of the two
      // is absent, and with neither the entry below gets no `description` key at all.
      const description = [isReplacing && REPLACES, definition.description].filter(Boolean).join(' ');
      return {
        name: definition.name,
        kind: definition.kind,
        source: utilityInstallSource(definition),
        ...(description && { description }),
      };
    }),
  };
}
