/*
 * Turns the outcome of a secret request into the answer that the asking tool returns. The status
 * selects a message, and each secret is reduced to its label, variable name and optional
 * references. Values leave by one field alone, `environment`, and only when the caller asks for
 * it.
 */
import type { ResolvedSecret, SecretResolution } from '../../../lib/types/pending-question.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';

const NOTE =
  'Each value is stored in the encrypted device vault. Reference it only at its target: as $ENVIRONMENT_VARIABLE in a command, or as "$(cat secret_path)" for a value you interpolate. Never print, echo, log, or read a secret, and never paste one into chat.';
const UNRESOLVED_NOTE =
  'Nothing was exposed for these names. Continue with the user instruction. If one of them is already defined in your own environment, use it directly and never print, echo, or log it; otherwise take a different route or say plainly what is missing.';
const UNANSWERED =
  'Nobody answered the secret request in time. Continue without a value, and ask again only if the secret is essential.';
/**
 * Keyed by the status type, so a new status does not compile until it has a message.
 */
const MESSAGES: Readonly<Record<SecretResolution['status'], string>> = {
  dismissed:
    'The user dismissed the secret request without providing a value. Continue without it, and ask again only if the secret is essential.',
  alternative:
    'The user answered with an instruction instead of a value. This is an answer, not a dismissal: do not ask for the same secret again in this turn. Follow the instruction and continue.',
  set: 'Secret set, you may proceed.',
};

/** What `tdl_ask_secret` answers: names and paths. The values come only for a transport that applies them to itself. */
export function secretAnswer(resolution: SecretResolution, applyEnvironment: boolean): UnknownRecord {
  const { status, isUnanswered, secrets, alternative, unresolved = [] } = resolution;
  // The timeout text takes precedence over the status: a dismissed request that nobody answered
  // says so, and does not claim that the user dismissed it.
  const message = isUnanswered ? UNANSWERED : MESSAGES[status];
  // A dismissal ends here, without secrets or notes on their use.
  if (status === 'dismissed') return { status, message };
  const values = secrets.map(({ environmentVariable, value }) => [environmentVariable, value]);
  // Spreading `false` adds nothing, so a field that does not apply is absent rather than null.
  // With `applyEnvironment` false, for example, there is no `environment` key.
  return {
    status,
    message,
    ...(status === 'alternative' && { user_instruction: alternative }),
    secrets: secrets.map(entryOf),
    ...(unresolved.length > 0 && { unresolved_environment_variables: unresolved, unresolved_note: UNRESOLVED_NOTE }),
    note: NOTE,
    ...(applyEnvironment && values.length > 0 && { environment: Object.fromEntries(values) }),
  };
}

/**
 * Copies named fields instead of spreading the secret, because `value` must not reach the entries
 * that the model reads.
 */
function entryOf({ label, environmentVariable, secretPath, boundUtilityId, reusedFrom }: ResolvedSecret) {
  return {
    label,
    environment_variable: environmentVariable,
    ...(secretPath && { secret_path: secretPath }),
    ...(boundUtilityId && { bound_to_utility: boundUtilityId }),
    ...(reusedFrom && { reused_from: reusedFrom }),
  };
}
