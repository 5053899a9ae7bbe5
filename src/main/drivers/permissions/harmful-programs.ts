import { DATABASE_PORTS } from './command-patterns.ts';

/**
 * What programs must not do unasked. A rule is a piece of a command: its words in their order, and its options wherever
 * they stand. `*` and `?` stand for letters, `**` for any words, and `|` parts those of which one is enough; a rule doesn't
 * hold where an option with `!` before it is given. Programs that do the same share a line, and `*` is any.
 */
export type Rules = Readonly<Record<string, readonly string[]>>;

const DATABASES = DATABASE_PORTS.split('|')
  .map((port) => `*:${port}/*`)
  .join('|');

/** Where GitHub and GitLab keep who may do something, and whom they tell of all that happens. */
const membersAt = (address: string): string =>
  ['collaborators', 'members', 'invitations', 'memberships', 'keys', 'hooks']
    .map((each) => `${address}*/${each}*`)
    .join('|');

/** What nothing brings back: data, services that stop, programs and rights that go. */
export const LOSES: Rules = {
  // The machine.
  'apt apt-get aptitude': ['remove|purge', 'autoremove|autopurge --purge'],
  'yum dnf zypper': ['remove|erase|rm'],
  pacman: ['-R'],
  apk: ['del'],
  'brew port choco winget scoop': ['uninstall|remove|rm'],
  'snap flatpak': ['remove|uninstall'],
  dpkg: ['--purge|--remove|-P|-r'],
  rpm: ['-e|--erase'],
  systemctl: ['disable|mask|isolate'],
  launchctl: ['unload|remove|bootout|disable'],
  'iptables ip6tables': ['-F|--flush|-X|-P|--policy'],
  nft: ['flush'],
  ufw: ['disable|reset'],
  ip: ['link set ** down'],
  wsl: ['--unregister'],
  'gpg gpg2': ['--delete-*'],
  crontab: ['!- !-l !-e !-r'],
  passwd: ['!-S !--status'],
  'pkill killall': ['-u|--euid|--user'],
  'chpasswd groupdel deluser delgroup': [''],
  usermod: ['-L|--lock'],
  history: ['-c'],
  dconf: ['reset -f'],
  journalctl: ['--vacuum-*'],
  tmutil: ['delete*'],
  fastboot: ['erase|flash|format', '-w'],
  adb: ['uninstall', 'shell pm clear|uninstall', 'shell rm'],
  // Disks and copies.
  zfs: ['rollback'],
  'borg duplicity': ['prune|remove-*'],
  restic: ['prune'],
  mdadm: ['--zero-superblock'],
  cryptsetup: ['erase|luksErase|luksFormat|reencrypt'],
  virsh: ['undefine'],
  // Git, where no commit holds it.
  git: ['tag -d|--delete', 'remote remove|rm', 'lfs prune'],
  // Databases.
  alembic: ['downgrade'],
  flask: ['db downgrade'],
  'rails rake': ['db:rollback*', 'db:migrate:down|db:migrate:redo'],
  artisan: ['migrate:rollback|migrate:reset'],
  'knex sequelize sequelize-cli': ['migrate:rollback|migrate:down', 'db:migrate:undo*'],
  'typeorm mikro-orm': ['migration:revert|migration:down'],
  'goose dbmate migrate sql-migrate': ['** down*|rollback|reset'],
  diesel: ['migration revert|redo', 'database reset'],
  sqlx: ['migrate revert'],
  'flyway liquibase': ['clean|undo|drop-all|dropAll|rollback*'],
  'manage.py django-admin': ['migrate * zero', 'reset_db|flush'],
  convex: ['import --replace*'],
  nats: ['* rm|purge'],
  mix: ['ecto.rollback'],
  'kafka-topics kafka-consumer-groups': ['--delete', '--reset-offsets --execute'],
  dropdb: ['!*test*'],
  sqlite3: ['** .restore*'],
  'redis-cli': ['** del|unlink|flushall|flushdb'],
  curl: ['** *_delete_by_query*|*<delete>*', '--unix-socket -*X=DELETE|-*XDELETE|--request=DELETE'],
  'curl wget': [`** ${DATABASES} -*X=DELETE|-*XDELETE|--request=DELETE|--method=DELETE`],
  'http https xh': [`** DELETE ${DATABASES}`],
  // Services and what they run on.
  'kubectl oc': ['scale --replicas=0', 'patch ** *replicas*:0*', 'drain', 'rollout undo'],
  helm: ['rollback'],
  docker: ['rm ** ps', 'service scale *=0', 'stack|service rm', 'swarm leave'],
  'fly flyctl': [
    'secrets unset',
    'scale count 0',
    'machine|machines stop|suspend',
    'postgres|pg detach',
    'apps suspend',
  ],
  heroku: ['config:unset', 'ps:scale *=0', 'maintenance:on'],
  netlify: ['env:unset'],
  railway: ['down'],
  aws: [
    '--desired-count=0|--desired-capacity=0',
    'ec2|rds stop-*',
    's3 mv',
    'kms schedule-key-deletion',
    'route53 change-*',
    '* deregister-*|purge-*|detach-*|remove-*|deactivate-*',
  ],
  gcloud: ['--no-backup|--num-nodes=0', '** instances stop', '** remove-iam-policy-binding'],
  az: ['vm|webapp|functionapp stop|deallocate'],
  gh: ['repo archive|rename', 'workflow disable', 'api graphql -*=query=*mutation*delete*'],
  npm: ['deprecate', 'dist-tag rm', 'owner rm', 'token revoke'],
};

/** What brings the project to a place of its own. */
export const SENDS: Rules = {
  gh: ['repo create --push', 'repo create --source'],
  glab: ['repo create'],
  git: ['send-email'],
};

/** What lets somebody in, runs by itself from now on, or works without this app's questions. */
export const GIVES_RIGHTS: Rules = {
  claude: [
    '--dangerously-skip-permissions',
    '--permission-mode=bypass*|--permission-mode=dontAsk',
    'config set|add',
    'plugin install|enable',
  ],
  'claude codex gemini opencode': ['mcp add*'],
  codex: ['--dangerously-bypass-*|--yolo|--sandbox=danger*|-s=danger*'],
  'agy muse cline opencode gemini': ['--dangerously-*|--yolo|-y|--approval-mode=yolo'],
  'ssh-copy-id visudo setcap chsh': [''],
  usermod: ['-G|--groups'],
  gpasswd: ['-a|--add'],
  adduser: ['* sudo|wheel|admin|docker|root'],
  chmod: ['*+*s', '4???|6???'],
  setfacl: ['-m|--modify|-M|--modify-file|--set'],
  systemctl: ['enable|link|edit|set-environment'],
  launchctl: ['load|bootstrap|enable|submit'],
  loginctl: ['enable-linger'],
  'update-rc.d chkconfig rc-update': [''],
  'at batch': [''],
  spctl: ['--master-disable|--global-disable'],
  csrutil: ['disable'],
  setenforce: ['0'],
  ufw: ['allow'],
  git: [
    'config --global|--system core.hookspath|core.fsmonitor|core.sshcommand|core.gitproxy|core.askpass|core.pager *',
    'config --global|--system alias.*|filter.*|diff.*|merge.*|credential.*|include*|url.*|init.templatedir|gpg.* *',
    'config --global|--system --edit|-e',
  ],
  gh: [
    'ssh-key|gpg-key add',
    'repo edit --visibility',
    'repo deploy-key add',
    'auth refresh',
    'gist create --public|-p',
    '** private=false|visibility=public',
  ],
  'gh glab': [
    `api ${membersAt('')} -X=P*|-XP*|--method=P*`,
    `api ${membersAt('')} -f|-F|--field|--raw-field|--input !-X=GET !--method=GET`,
  ],
  curl: [`** ${membersAt('https://api.github.com')} -X=P*|-*XP*|--request=P*|-d|--data*|--json`],
  npm: ['owner add', 'access public|grant|set', 'token create'],
  'npm pnpm yarn': ['** publish --access=public'],
  aws: [
    '--acl=public*',
    's3 presign',
    's3api put-bucket-policy|put-public-access-block|delete-public-access-block',
    'iam create-access-key|create-user|attach-*|put-*-policy|add-user-to-group|create-login-profile|update-assume-role-policy',
    'ec2 authorize-security-group-*',
    'lambda add-permission',
  ],
  gcloud: ['** add-iam-policy-binding', 'iam service-accounts keys create'],
  gsutil: ['acl|iam ch|set', 'defacl'],
  az: ['role assignment create', 'ad sp create*'],
  'kubectl oc': ['create clusterrolebinding|rolebinding', 'adm policy'],
  'ngrok localtunnel bore': [''],
  cloudflared: ['tunnel'],
  ssh: ['-R'],
  tailscale: ['funnel|serve'],
  docker: ['run --privileged|--pid=host'],
  'http.server': ['--directory=/*|-d=/*|--directory=~*|-d=~*'],
  php: ['-S -t=/*'],
};

/** What prints a key or a password, wherever that is kept. */
export const SHOWS_SECRETS: Rules = {
  // Whichever program keeps them.
  '*': [
    '** secret|secrets|secretsmanager|kv get*|show|access|read|view|download|reveal',
    'secrets versions access',
    'ssm get-parameter* --with-decryption',
  ],
  'op bw rbw lpass pass gopass keyring vault': ['read|get|show', 'item|document|kv get|read'],
  pass: ['*/*'],
  'sops age ansible-vault gpg gpg2': ['decrypt|view', '-d|--decrypt', '--export-secret-*'],
  'kubectl oc': [
    'config view --raw',
    'create token',
    'get *secret* -o|--output|--template !-o=name !-o=wide !--output=name !--output=wide',
  ],
  'terraform tofu': ['output -json', 'output *password*|*secret*|*token*|*key*', 'show -json', 'state pull'],
  'docker-compose': ['config !--services !--quiet !-q !--images !--volumes !--profiles !--hash !--no-interpolate'],
  'docker podman': [
    'compose config !--services !--quiet !-q !--images !--volumes !--profiles !--hash !--no-interpolate',
  ],
  gh: ['auth token|git-credential', 'auth status -t|--show-token'],
  gcloud: ['auth print-*-token', 'auth application-default print-*-token'],
  az: ['account get-access-token', 'acr login --expose-token', '** keys list'],
  aws: [
    'configure export-credentials',
    'configure get *secret*|*token*',
    'sts get-session-token|assume-role*|get-federation-token',
    'ecr get-login-password|get-authorization-token',
    'codeartifact get-authorization-token',
  ],
  npm: ['token list', 'config get *auth*|*token*|*password*'],
  'yarn pnpm': ['config get *auth*|*token*|*password*'],
  vercel: ['env pull'],
  'doppler infisical': ['secrets !--only-names', 'run -- env|printenv'],
  chamber: ['export|read|env'],
  'rails rake': ['credentials:show|credentials:edit|secrets:show'],
  pulumi: ['--show-secrets'],
  supabase: ['status -o|--output'],
  stripe: ['config --list'],
  heroku: ['config|config:get'],
  'fly flyctl': ['auth token'],
  security: ['find-*-password|dump-keychain'],
  'secret-tool': ['lookup|search'],
  git: ['config --get-regexp *token*|*url*|*extraheader*|*password*', 'credential* fill|get'],
};
