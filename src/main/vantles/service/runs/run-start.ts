/*
 * Turns the untyped values of a request into the typed parts of a run, or throws. A start is read
 * in two steps, `readRunCommand` and then `readRunInputs`, each of which picks its own fields from
 * the same value and drops the rest. Input and answers that come later pass through
 * `readHarnessInput` and `readRunAnswer`. Nothing here keeps state or touches the disk.
 */
import { isAbsolute } from 'node:path';
import { assertRecord, isEntityId, isRecord } from '../../../../lib/validation.ts';
import { isVantleHarnessCommand } from '../../../../lib/vantles/harness-commands.ts';
import {
  MAX_VANTLE_REQUEST_BYTES,
  type VantleRunAnswer,
  type VantleRunStart,
} from '../../../../lib/vantles/service-protocol.ts';

const MAX_ARGUMENTS = 256;
/**
 * Counted in UTF-16 units for each argument, unlike the input, which is measured in bytes.
 */
const MAX_ARGUMENT_LENGTH = 256_000;
const MAX_VARIABLE_LENGTH = 32_768;
/** They decide which code runs in the harness, or where it finds its files. */
const OWN_VARIABLES = new Set(['PATH', 'HOME', 'LD_PRELOAD', 'NODE_OPTIONS', 'ELECTRON_RUN_AS_NODE']);

/** The id names two files. */
export function readRunId(value: unknown): string {
  if (!isEntityId(value)) throw new Error('Invalid remote run id.');
  return value;
}

/** What is to run; whether the machine has it is asked before `readRunInputs`. */
export function readRunCommand(value: unknown): Pick<VantleRunStart, 'command' | 'args' | 'cwd'> {
  const { command, args, cwd } = assertRecord(value, 'The run');
  if (!isVantleHarnessCommand(command)) throw new Error('Unknown harness command.');
  if (!isArgumentList(args)) throw new Error('Invalid harness arguments.');
  // What counts as absolute depends on the platform the service runs on. A NUL can't be part of a
  // path.
  if (typeof cwd !== 'string' || !isAbsolute(cwd) || cwd.includes('\0'))
    throw new Error('Choose an absolute remote workspace path.');
  return { command, args, cwd };
}

export function readRunInputs(
  value: unknown,
): Required<Pick<VantleRunStart, 'environment' | 'input' | 'closeInput'>> & Pick<VantleRunStart, 'clientId'> {
  // Defaults stand in for missing fields only; a `null` environment or input is refused.
  const { environment = {}, input = '', closeInput, clientId } = assertRecord(value, 'The run');
  if (!isEnvironment(environment)) throw new Error('Invalid remote environment override.');
  // Only a literal `true` closes the input; 1 or `"true"` leaves it open. A `clientId` of the
  // wrong form is left out without an error.
  return {
    environment,
    input: readHarnessInput(input),
    closeInput: closeInput === true,
    ...(typeof clientId === 'string' && /^[A-Za-z0-9._@/-]{1,80}$/.test(clientId) && { clientId }),
  };
}

export function readHarnessInput(value: unknown): string {
  // Bytes, not characters: an `é` counts as 2.
  if (typeof value !== 'string' || Buffer.byteLength(value) > MAX_VANTLE_REQUEST_BYTES)
    throw new Error('Invalid harness input.');
  return value;
}

export function readRunAnswer(value: unknown): VantleRunAnswer | undefined {
  if (value === undefined) return undefined;
  // No answer at all is fine, but `null` or a text becomes an empty object here and fails the next
  // check.
  const { requestId, holdsUntil } = isRecord(value) ? value : {};
  if (typeof requestId !== 'string' || typeof holdsUntil !== 'number') throw new Error('Invalid harness answer.');
  return { requestId, holdsUntil };
}

function isArgumentList(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_ARGUMENTS &&
    value.every((each) => typeof each === 'string' && each.length <= MAX_ARGUMENT_LENGTH && !each.includes('\0'))
  );
}

function isEnvironment(value: unknown): value is Record<string, string> {
  // Capitals alone are allowed, so `Path` fails the pattern before the list of own names is asked;
  // this matters on Windows, where case makes no difference in names. One bad entry refuses the
  // whole set, while an empty set passes.
  return (
    isRecord(value) &&
    Object.entries(value).every(
      ([name, text]) =>
        /^[A-Z_][A-Z0-9_]*$/.test(name) &&
        !OWN_VARIABLES.has(name) &&
        typeof text === 'string' &&
        text.length <= MAX_VARIABLE_LENGTH &&
        !text.includes('\0'),
    )
  );
}
