/** Names of environment variables under which secrets reach processes. */

export const SECRET_ENVIRONMENT_VARIABLE_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/;
/** The app's own variables; a name somebody else chose never begins with it. */
const APP_ENVIRONMENT_PREFIX = 'TDL_';
const MAX_NAME_LENGTH = 64;
const TITLE_SLUG_LIMIT = 24;

/** These change how a process finds its own runtime, so they are never a credential. */
const RESERVED_ENVIRONMENT_NAMES: ReadonlySet<string> = new Set([
  'PATH',
  'PATHEXT',
  'HOME',
  'USER',
  'USERNAME',
  'USERPROFILE',
  'LOGNAME',
  'HOMEDRIVE',
  'HOMEPATH',
  'SHELL',
  'IFS',
  'PWD',
  'OLDPWD',
  'TMPDIR',
  'TMP',
  'TEMP',
  'TERM',
  'TERMINFO',
  'LANG',
  'LANGUAGE',
  'APPDATA',
  'LOCALAPPDATA',
  'PROGRAMDATA',
  'PROGRAMFILES',
  'SYSTEMROOT',
  'SYSTEMDRIVE',
  'WINDIR',
  'COMSPEC',
  'LD_PRELOAD',
  'LD_LIBRARY_PATH',
  'LD_AUDIT',
  'DYLD_INSERT_LIBRARIES',
  'DYLD_LIBRARY_PATH',
  'DYLD_FRAMEWORK_PATH',
  'NODE_OPTIONS',
  'NODE_PATH',
  'NODE_ENV',
  'PYTHONPATH',
  'PYTHONSTARTUP',
  'PYTHONHOME',
  'PERL5LIB',
  'PERL5OPT',
  'RUBYOPT',
  'RUBYLIB',
  'BASH_ENV',
  'ENV',
  'PROMPT_COMMAND',
  'GIT_SSH',
  'GIT_SSH_COMMAND',
  'GIT_EXEC_PATH',
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'SSH_AUTH_SOCK',
  'SSH_ASKPASS',
  'CI',
  // By these the app knows the processes that it started.
  'RERORUV_OWNED',
  'RERORUV_SESSION',
]);
const RESERVED_ENVIRONMENT_PREFIXES = ['LC_', 'XDG_', 'DYLD_', 'GIT_CONFIG'];
/** Where a project declares how it runs and in which language. */
const PROJECT_ENV_ALLOWED_RESERVED: ReadonlySet<string> = new Set(['NODE_ENV', 'LANG', 'LANGUAGE', 'CI']);

// Some systems ignore the case of a name, so `Path` is as dangerous as `PATH`.

export function isAppOwnedEnvironmentVariable(name: string): boolean {
  return name.trim().toUpperCase().startsWith(APP_ENVIRONMENT_PREFIX);
}

export function isReservedEnvironmentName(name: string): boolean {
  const upper = name.trim().toUpperCase();
  return (
    upper === '' ||
    RESERVED_ENVIRONMENT_NAMES.has(upper) ||
    RESERVED_ENVIRONMENT_PREFIXES.some((prefix) => upper.startsWith(prefix))
  );
}

function assertEnvironmentVariableShape(name: string): string {
  const trimmed = name.trim();
  if (trimmed === '') throw new TypeError('Secret environment variable must not be empty');
  if (trimmed.length > MAX_NAME_LENGTH)
    throw new TypeError(`Secret environment variable must be at most ${MAX_NAME_LENGTH} characters`);
  if (!SECRET_ENVIRONMENT_VARIABLE_PATTERN.test(trimmed))
    throw new TypeError(`Secret environment variable is not a valid OS variable name: ${trimmed}`);
  return trimmed;
}

/** A variable that a project's env file gives the processes it starts. */
export function validateProcessEnvironmentVariable(name: string): string {
  const validated = assertEnvironmentVariableShape(name);
  if (isAppOwnedEnvironmentVariable(validated))
    throw new TypeError(`Environment variable is reserved by the app and cannot be set by a project: ${validated}`);
  if (isReservedEnvironmentName(validated) && !PROJECT_ENV_ALLOWED_RESERVED.has(validated.toUpperCase())) {
    throw new TypeError(
      `Environment variable is reserved by the OS or a runtime and cannot be overridden: ${validated}`,
    );
  }
  return validated;
}

/** A variable under which a collected secret, or the credential of a utility, is found. */
export function validateTargetEnvironmentVariable(name: string): string {
  const validated = assertEnvironmentVariableShape(name);
  if (isReservedEnvironmentName(validated))
    throw new TypeError(
      `Environment variable is reserved by the OS or a runtime and cannot hold a secret: ${validated}`,
    );
  return validated;
}

/** A variable that the app invents. */
function validateAppEnvironmentVariable(name: string): string {
  const validated = assertEnvironmentVariableShape(name);
  if (!isAppOwnedEnvironmentVariable(validated))
    throw new TypeError(`An environment variable of the app must begin with ${APP_ENVIRONMENT_PREFIX}: ${validated}`);
  return validated;
}

/** The variable of a secret that came without one; the id keeps equal titles apart. */
export function deriveAppEnvironmentVariable(id: string, title: string): string {
  const words = nameSegment(title).slice(0, TITLE_SLUG_LIMIT).replace(/_+$/, '');
  return validateAppEnvironmentVariable(`${APP_ENVIRONMENT_PREFIX}${nameSegment(id)}_${words || 'SECRET'}`);
}

function nameSegment(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}
