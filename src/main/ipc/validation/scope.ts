/*
 * Checks what is sent to create, change, collapse or address a scope, and the defaults for its
 * worktrees. Creation requires a name, whereas the patches require no field, so a change can carry
 * just what it touches. The small validators for name, colour, icon and setup commands are shared
 * between these inputs, so one rule holds on creation and on change.
 */
import { ENVIRONMENT_MODES, SCOPE_SLICES } from '../../../lib/types/scope.ts';
import type {
  ScopeAppearancePatch,
  ScopeCollapsePatch,
  ScopeCreateInput,
  ScopeSlice,
  ScopeTarget,
  ScopeWorktreeDefaults,
  SetupCommandSpec,
} from '../../../lib/types/scope.ts';
import { assertEnum, validateBoolean, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import { clearable, optional, recordOf } from './fields.ts';

/**
 * Exactly six digits in either case: `#ef4444` and `#EF4444` match, the short `#f44` and the
 * eight-digit form with alpha do not.
 */
const HEX_COLOR = /^#[0-9a-f]{6}$/i;

export function validateScopeTarget(value: unknown): ScopeTarget {
  const target = recordOf(value, 'Scope target', ['projectId', 'scopeBucketId']);
  return {
    projectId: validateEntityId(target.projectId, 'Project ID'),
    scopeBucketId: validateEntityId(target.scopeBucketId, 'Scope bucket ID'),
  };
}

/** A program and its arguments, never a line for a shell. */
function validateSetupCommandSpec(value: unknown): SetupCommandSpec {
  const command = recordOf(value, 'Setup command', ['executable', 'args']);
  const executable = validateBoundedString(command.executable, 'Setup command executable', 1, 1_024);
  // The array must be present even for a program without arguments, for which it is empty.
  if (!Array.isArray(command.args) || command.args.length > 256)
    throw new TypeError('Setup command args must be an array of at most 256 strings');
  return {
    executable,
    args: command.args.map((argument, index) =>
      validateBoundedString(argument, `Setup command arg ${index}`, 0, 4_096),
    ),
  };
}

export function validateScopeCreateInput(value: unknown): ScopeCreateInput {
  const input = recordOf(value, 'Scope create input', ['name', 'color', 'iconType']);
  return {
    name: scopeName(input.name),
    ...optional(input, 'color', scopeColor),
    ...optional(input, 'iconType', scopeIcon),
  };
}

/**
 * Colour and icon go through `clearable` here, where creation uses `optional`. The name stays with
 * `optional`, and scopeName asks for at least one character, so a patch cannot blank it.
 */
export function validateScopeAppearancePatch(value: unknown): ScopeAppearancePatch {
  const patch = recordOf(value, 'Scope appearance patch', ['name', 'color', 'iconType']);
  return {
    ...optional(patch, 'name', scopeName),
    ...clearable(patch, 'color', scopeColor),
    ...clearable(patch, 'iconType', scopeIcon),
  };
}

export function validateScopeCollapsePatch(value: unknown): ScopeCollapsePatch {
  const patch = recordOf(value, 'Scope collapse patch', ['collapsed', 'collapsedSlices']);
  return {
    ...optional(patch, 'collapsed', (collapsed) => validateBoolean(collapsed, 'Scope collapsed')),
    ...optional(patch, 'collapsedSlices', validateSlices),
  };
}

export function validateWorktreeDefaultsPatch(value: unknown): Partial<ScopeWorktreeDefaults> {
  const patch = recordOf(value, 'Worktree defaults', ['setupCommands', 'runSetupByDefault', 'environmentMode']);
  return {
    ...optional(patch, 'setupCommands', validateSetupCommands),
    ...optional(patch, 'runSetupByDefault', (runs) => validateBoolean(runs, 'Run setup by default')),
    ...optional(patch, 'environmentMode', (mode) => assertEnum(mode, ENVIRONMENT_MODES, 'environment mode')),
  };
}

/**
 * `subject` opens the sentence of the error, so other things with a colour can share the check.
 * The case of the digits is left as written.
 */
export function validateHexColor(value: unknown, subject: string): string {
  if (typeof value !== 'string' || !HEX_COLOR.test(value))
    throw new TypeError(`${subject} color must be a hex colour string (e.g. #ef4444)`);
  return value;
}

/**
 * These constants stand below the functions that use them, which works because the functions run
 * only after the module has loaded. A validator called while it loads would fail on them.
 */
const scopeName = (value: unknown): string => validateBoundedString(value, 'Scope name', 1, 120);
const scopeColor = (value: unknown): string => validateHexColor(value, 'Scope');
const scopeIcon = (value: unknown): string => validateBoundedString(value, 'Scope icon type', 1, 50);

/**
 * Throws at the first bad command, so a list is taken whole or not at all. An empty list is valid.
 */
export function validateSetupCommands(value: unknown): SetupCommandSpec[] {
  if (!Array.isArray(value)) throw new TypeError('Setup commands must be an array');
  return value.map(validateSetupCommandSpec);
}

function validateSlices(value: unknown): ScopeSlice[] {
  if (!Array.isArray(value)) throw new TypeError('Collapsed scope slices must be an array');
  // Stored boards may still name this retired one.
  const slices = value
    .filter((slice) => slice !== 'stale')
    .map((slice) => {
      // Taking the member from SCOPE_SLICES instead of the input gives the result its type without
      // a cast.
      const known = SCOPE_SLICES.find((candidate) => candidate === slice);
      if (known === undefined) throw new TypeError(`Unsupported scope slice: ${String(slice)}`);
      return known;
    });
  // Compared after the retired name is gone, so ['stale', 'stale'] gives an empty list and no
  // error, while any current slice named twice is refused.
  if (new Set(slices).size !== slices.length) throw new TypeError('Collapsed scope slices must be unique');
  return slices;
}
