const MARK = '[REDACTED]';

/** Words that may stand between `Authorization:` and the credential itself. */
const SCHEME = '(?:basic|bearer|digest|dpop|negotiate|ntlm|oauth|token|apikey|privatetoken|aws4-hmac-sha256)[ \\t]+';
const SECRET_NAME =
  'authorization|token|password|passwd|passphrase|secret(?:[_-]access[_-]key)?|(?:api|private)[_-]?key|(?:access|refresh)[_-]?token';

const BEARER = /\b(bearer)\s+[\w.~+/=-]+/gi;

/**
 * A secret's name, its separator and its value. The value of a JSON pair ends at its own closing quote, also where the
 * JSON stands escaped inside other JSON; a bare value ends at white space, a comma or a semicolon and leaves the
 * brackets and quotes around it alone.
 */
const NAMED_SECRET = new RegExp(
  `(?<![a-z0-9])((?:${SECRET_NAME})\\\\*["']?\\s*[:=]\\s*)(?:` +
    `(")(?:[^"\\\\]|\\\\.)*` +
    `|(')(?:[^'\\\\]|\\\\.)*` +
    `|(\\\\+["'])[\\s\\S]*?(?=\\4|$)` +
    `|(?:${SCHEME})?[^\\s,;]*[^\\s,;"'}\\])\\\\])`,
  'gi',
);

const QUERY_SECRET = /([?&](?:token|password|secret|api[_-]?key|(?:access|refresh)[_-]?token)=)[^&#\s]*/gi;

const URL_PASSWORD = /(:\/\/[^\s/?#@:]*:)[^\s/?#]+(?=@)/g;

/** The parser says what it could not read: a piece of an answer, or of a file with credentials. */
const UNREAD_JSON = /(Unexpected token '[^]{1,2}', )[^]{1,100}?(?= is not valid JSON)/g;

/** Keys that are known by their form, whatever stands before them. */
const KNOWN_KEYS = new RegExp(
  [
    '-----BEGIN [A-Z ]*PRIVATE KEY-----[\\s\\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)',
    `(?<![\\w-])(?:${[
      '[spr]k[-_][\\w-]{16,}',
      '(?:gh[opsru]_|github_pat_|glpat-|xox[abprs]-)[\\w-]{10,}',
      '(?:AKIA|ASIA)[A-Z0-9]{16}\\b',
      'AIza[\\w-]{30,}',
      'eyJ[\\w-]{10,}\\.[\\w-]{10,}\\.[\\w-]*',
    ].join('|')})`,
  ].join('|'),
  'g',
);

/** Also for an address with a password in it, which is known by its form, too. */
export function holdsKnownKey(text: string): boolean {
  return text.search(KNOWN_KEYS) !== -1 || text.search(URL_PASSWORD) !== -1;
}

/** The text without the credentials in it: for log lines and for reports that leave the app. */
export function redact(text: string): string {
  return text
    .replace(
      NAMED_SECRET,
      (_, name: string, double = '', single = '', escaped = '') => `${name}${double}${single}${escaped}${MARK}`,
    )
    .replace(QUERY_SECRET, `$1${MARK}`)
    .replace(BEARER, `$1 ${MARK}`)
    .replace(URL_PASSWORD, `$1${MARK}`)
    .replace(UNREAD_JSON, `$1${MARK}`)
    .replace(KNOWN_KEYS, MARK);
}
