// Runs on whatever Node.js the machine has: nothing here may be younger than Node 18.
import { homedir } from 'node:os';
import { basename, delimiter, dirname, join } from 'node:path';

/** npm sets these for every script. */
const ADDED_BY_NPM =
  /^(?:INIT_CWD|NODE|COLOR|npm_(?:command|execpath|node_execpath|lifecycle_.*|package_.*|config_(?:global_prefix|globalconfig|local_prefix|init[._]module|node_gyp|npm_version|user_agent|loglevel)))$/;

/** The environment that the user gave to `npm start`: agents and terminals must find the user's Node.js, not the app's. */
export function userEnvironment(environment) {
  const { npm_lifecycle_event: script, npm_node_execpath: node = '' } = environment;
  if (script === undefined) return { ...environment };
  // These may be the user's own, unless they say what npm would say anyway.
  const defaults = {
    npm_config_prefix: dirname(dirname(node)),
    npm_config_cache: join(homedir(), '.npm'),
    npm_config_userconfig: join(homedir(), '.npmrc'),
    npm_config_noproxy: '',
    npm_config_allow_scripts: '',
    EDITOR: environment.VISUAL || 'vi',
  };
  // `npm --prefix FOLDER start` names the app's folder, where global installs would then go.
  if (environment.npm_config_prefix === environment.npm_config_local_prefix)
    defaults.npm_config_prefix = environment.npm_config_prefix;
  const own = Object.entries(environment).filter(
    ([name, value]) => !ADDED_BY_NPM.test(name) && defaults[name] !== value,
  );
  return Object.fromEntries(own.map(([name, value]) => [name, /^path$/i.test(name) ? userPath(value) : value]));
}

/** In front of the user's search path npm puts the programs of packages, and last its own helper. */
function userPath(path) {
  const folders = path.split(delimiter);
  return folders.slice(folders.map((folder) => basename(folder)).lastIndexOf('node-gyp-bin') + 1).join(delimiter);
}
