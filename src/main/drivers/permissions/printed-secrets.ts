import { begins, END, GIT, OPTIONS_BEFORE, REST } from './command-patterns.ts';

/** They print what the user is signed in with, wherever that is kept, */
const PRINTED_SECRET = [
  begins(
    `(?:gh\\s+auth\\s+(?:token|git-credential|status\\s${REST}(?:-t|--show-token))|aws\\s+configure\\s+(?:export-credentials|get\\s+\\S*(?:secret|token)\\S*)|gpg\\s${REST}--export-secret-(?:sub)?keys|gcloud\\s+auth\\s${REST}print-\\w+-token|az\\s+account\\s+get-access-token|security\\s+(?:find-\\w+-password|dump-keychain)|secret-tool\\s+lookup)${END}`,
    // or a password out of its store: the user's, a service's, a cluster's,
    `(?:(?:op|bw|rbw|lpass|pass|gopass|keyring|vault)\\s(?!\\s*run\\s)(?:${REST}\\s)?(?:read|get|show)|pass\\s+(?:-c\\s+)?[\\w.@-]+/\\S+|heroku\\s+config(?::get)?)${END}`,
    `(?!rg\\s|\\w*grep\\s)[\\w-]{1,40}${OPTIONS_BEFORE}(?:\\s+[a-z][\\w-]{0,40})?\\s+(?:secrets?(?:manager)?|kv|ssm)(?:\\s+versions)?\\s+(?:get|show|access|read|view|download|reveal)(?:-secret-value|-parameters?\\s(?=${REST}--with-decryption)\\S*)?${END}`,
    // or what is kept encrypted,
    `(?:sops|age|ansible-vault|gpg2?)\\s(?:${REST}\\s)?(?:-d|--decrypt|decrypt|view)${END}`,
    // or send every key that they were started with.
    `(?:env|printenv|set|(?:export|declare|typeset)\\s+-\\w+)\\s*\\|[^;\\n]{0,1000}?\\b(?:curl|wget|nc|ncat|socat)\\s`,
    `(?:curl|wget)\\s${REST}(?:\\$\\(|\`)(?:env|printenv|export\\s+-p)${END}`,
  ),
  `${GIT}credential(?:-\\w+)?\\s+(?:fill|get)${END}`,
  `\\b(?:kubectl|oc)\\s(?=${REST}\\bget\\s)(?=${REST}\\s(?:-o|--output|--template)[= ]?(?!name\\b|wide\\b)\\S)${REST}\\ssecrets?(?=[\\s/,;&|)]|$)`,
  String.raw`\b(?:fetch|urlopen|(?:requests|axios|https?)\.\w+)\([^\n]{0,1000}\b(?:process\.env|os\.environ)(?!\.|\[|\w)`,
].map((pattern) => new RegExp(pattern, 'm'));

export const printsSecret = (command: string): boolean => PRINTED_SECRET.some((pattern) => pattern.test(command));
