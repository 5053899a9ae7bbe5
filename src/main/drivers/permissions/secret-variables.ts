/** The names of variables that hold a key or a password. */
const SECRET =
  /(?:^|_|API|ACCESS|AUTH|PRIVATE)(?:KEY|TOKEN|SECRETS?|PASSWORD|PASSWD|PASSPHRASE|PASS|CREDENTIALS?|JWT|DSN|(?:DATABASE|DB|REDIS|MONGO\w*|POSTGRES\w*|CONNECTION)_(?:URL|URI|STRING))(?:_(?:ID|B64|BASE64|VALUE|\d+))?$/i;
/** Everybody may read these. */
const PUBLIC = /PUBLIC|PUBLISHABLE|KEY_ID$/i;
/** They say what a variable is for, and not whose it is. */
const GENERIC = new Set(
  'access admin api app auth basic bearer ci client db dev id jwt key login my new old pass passwd password private prod production refresh secret secrets service session staging test the token url user value web x'.split(
    ' ',
  ),
);
const OTHER_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    aws: 'amazonaws',
    cf: 'cloudflare',
    claude: 'anthropic',
    dd: 'datadoghq',
    do: 'digitalocean',
    gemini: 'googleapis',
    gh: 'github',
    ghcr: 'ghcr',
    google: 'googleapis',
    hf: 'huggingface',
    npm: 'npmjs',
  }),
);

/** `${KEY:+set}` and `${#KEY}` don't give the value. */
const USE = /\$(?:\{!?(\w+)(?!:?\+)[^{}]*\}|(\w+))/g;
const IN_PROGRAM =
  /\bprocess\.env(?:\.|\[\s*["'`])(\w+)|\b(?:environ(?:\.get\(|\[)|getenv\(|ENV(?:\[|\.fetch\())\s*["'](\w+)|\$_ENV\[["'](\w+)/g;
const ASSIGNED = /(?:^|[\s;&|(])(\w+)=("(?:\\.|[^"\\])*"|'[^']*'|\$\([^()]*\)|[^\s;&|()]*)/g;
const MAX_ROUNDS = 3;

/** What a shell puts something into: not a text in single quotes. */
const READ_BY_SHELL = /\\[^]|'[^']*'|"((?:\\[^]|[^"\\])*)"/g;

const isSecret = (name: string): boolean => SECRET.test(name) && !PUBLIC.test(name);

/** The address of a company's proxy may hold the password with which its people sign in everywhere. */
export const hasProxyLogin = (): boolean =>
  Object.entries(process.env).some(([name, value]) => /_proxy$/i.test(name) && value?.includes('@'));

/** Also what may go to whom it is for, but not be shown. */
export const holdsPassword = (name: string): boolean =>
  isSecret(name) || (/^(?:https?|all)_proxy$/i.test(name) && hasProxyLogin());

/** The secret variables whose values a step is given, also under another name that the command gives them. */
export function secretVariablesIn(step: string, command: string, isMeant = isSecret): string[] {
  const own = new Map(Array.from(command.matchAll(ASSIGNED), ([, name = '', value = '']) => [name, value] as const));
  const found = new Set<string>();
  const look = (text: string, round: number): void => {
    const plain = text.replace(READ_BY_SHELL, (_, inner = '') => inner.replace(/\\[^]/g, ''));
    for (const [, braced, bare] of plain.matchAll(USE)) {
      const name = braced ?? bare ?? '';
      const value = own.get(name);
      if (value !== undefined && round < MAX_ROUNDS) look(value, round + 1);
      else if (isMeant(name)) found.add(name);
    }
  };
  look(step, 0);
  for (const [, ...names] of step.matchAll(IN_PROGRAM)) {
    const name = names.find(Boolean) ?? '';
    if (isMeant(name)) found.add(name);
  }
  return [...found];
}

/** Whether a key goes to whom it is for, as `$GITHUB_TOKEN` to `api.github.com`. */
export function belongsTo(variable: string, host: string): boolean {
  const names = variable
    .toLowerCase()
    .split('_')
    .filter((word) => !GENERIC.has(word));
  const owner = host.toLowerCase().split('.').at(-2) ?? '';
  return [...names, names.join('')].some((name) => name !== '' && (OTHER_NAMES.get(name) ?? name) === owner);
}

/** It says nothing of whose key it is. */
export const isForAnybody = (variable: string): boolean =>
  variable
    .toLowerCase()
    .split('_')
    .every((word) => GENERIC.has(word));
