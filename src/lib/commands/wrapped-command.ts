/** Programs that start the command behind them, each with the letters of its options that have a value in the next word. */
const WRAPPERS: Readonly<Record<string, string>> = {
  sudo: 'CDghpRrTtUu',
  doas: 'Cu',
  pkexec: '',
  runuser: 'gGu',
  env: 'Cu',
  xargs: 'adEILnPs',
  parallel: 'aIjNn',
  nohup: '',
  setsid: '',
  timeout: 'ks',
  nice: 'n',
  ionice: 'cn',
  chrt: 'DPT',
  taskset: '',
  stdbuf: 'eio',
  strace: 'eoPsu',
  ltrace: 'elnosu',
  valgrind: '',
  setpriv: '',
  watch: 'n',
  entr: '',
  hyperfine: 'mMrw',
  flock: 'Ew',
  chroot: '',
  unshare: 'GSw',
  caffeinate: 'tw',
  chronic: '',
  unbuffer: '',
  'dbus-run-session': '',
  watchexec: 'Edefiosw',
  screen: 'cehpSTtX',
  'systemd-run': 'HMpu',
  busybox: '',
  toybox: '',
  time: 'fo',
  command: '',
  builtin: '',
  exec: 'a',
};
/** The same, for a program out of a package. */
const PACKAGE_RUNNERS: Readonly<Record<string, string>> = {
  npx: 'p',
  bunx: 'p',
  pnpx: 'p',
  corepack: '',
  'cross-env': '',
  'xvfb-run': 'efnpsw',
  'env-cmd': 'efr',
  c8: 'norx',
  nyc: 'enrx',
  'pm2 start': 'in',
  'forever start': 'celo',
  'perf record': 'eFop',
  'perf stat': 'eopr',
  'tmux new': 'cFnstxy',
  'tmux new-session': 'cFnstxy',
  'tmux new-window': 'ceFnt',
  'tmux split-window': 'ceFlpt',
  'uv run': 'p',
  'poetry run': '',
  'pipenv run': '',
  'pdm run': '',
  'rye run': '',
  'hatch run': '',
  'pixi run': 'e',
  'bundle exec': '',
  'mise exec': '',
  'mise x': '',
  'nvm exec': '',
  'fnm exec': '',
  'volta run': '',
  'pyenv exec': '',
  'rbenv exec': '',
  'coverage run': '',
  'asdf exec': '',
  'conda run': 'np',
  'mamba run': 'np',
  'micromamba run': 'np',
};
const LETTERS = new Map(Object.entries({ ...WRAPPERS, ...PACKAGE_RUNNERS }));
export const WRAPPER_NAMES = Object.keys(WRAPPERS);
export const PACKAGE_RUNNER_NAMES = Object.keys(PACKAGE_RUNNERS);
/** How long, where or with which lock comes first. */
const NAMES_MORE = /^(?:timeout|chrt|taskset|flock|chroot)$/;
/** Which version of a language runs it, as in `nvm exec 20 …`, `mise x node@20 -- …` and `volta run --node 20 …`. */
const VERSION = /^(?:v?\d+(?:\.\d+)*|[\w-]+@[\w.-]+)$/;
const VARIABLE = /^\w+=/;
const isTimer = (word: string): boolean => /^--(?:on|timer)-/.test(word);

/** Where in these words the command begins that a program at their start runs; at 0 when it runs none. */
export function behindWrapper(words: readonly string[]): number {
  const [first = '', second = ''] = words;
  const name = first.slice(first.lastIndexOf('/') + 1);
  const isNamedByTwo = LETTERS.has(`${name} ${second}`);
  const letters = LETTERS.get(isNamedByTwo ? `${name} ${second}` : name);
  // It only tells where the command lies, or has it run later.
  const runsNothing = name === 'command' ? /^-[vV]/.test(second) : name === 'systemd-run' && words.some(isTimer);
  if (letters === undefined || runsNothing) return 0;
  const hasValue = (word = ''): boolean => /^-\w+$/.test(word) && letters.includes(word.slice(-1));
  let at = isNamedByTwo ? 2 : 1;
  const isAhead = (word = ''): boolean =>
    /^-./.test(word) || VARIABLE.test(word) || (isNamedByTwo && VERSION.test(word));
  while (isAhead(words[at])) at += hasValue(words[at]) ? 2 : 1;
  return NAMES_MORE.test(name) ? at + 1 : at;
}
