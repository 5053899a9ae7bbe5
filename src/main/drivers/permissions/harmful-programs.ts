/*
 * Sorts shell commands by the harm they can do, as tables of patterns that are plain data, built
 * once when the module loads. A key is a list of program names parted by spaces, so one program's
 * rules can be spread over several keys of a table: `curl` alone, with `wget`, and with `http
 * https xh`. A key must differ as a string from the others in its table, since a repeated one
 * would replace the earlier rules; `npm yarn pnpm` and `npm pnpm yarn` stand side by side only
 * because their order differs. Long lists of alternatives are joined first and then set into rules
 * as a single word.
 */
import { APP_SLUG } from '../../../lib/brand.ts';
import { DATABASE_PORTS } from './command-patterns.ts';

/**
 * What programs must not do unasked. A rule is a piece of a command: its words in their order, and its options wherever
 * they stand. `*` and `?` stand for letters, `**` for any words, `.` for the end, and `|` parts those of which one is enough; a rule doesn't
 * hold where an option with `!` before it is given. Programs that do the same share a line, and `*` is any.
 */
export type Rules = Readonly<Record<string, readonly string[]>>;

const DATABASES = DATABASE_PORTS.split('|')
  .map((port) => `*:${port}/*`)
  .join('|');

/** What is put there, everybody can read. */
const PASTES =
  '0x0.st|transfer.sh|paste.rs|ix.io|file.io|temp.sh|catbox.moe|pastebin.com|dpaste|hastebin|bashupload|sprunge|gofile.io|tmpfiles.org|envs.sh|termbin.com|webhook.site|requestbin|pipedream.net'
    .split('|')
    .map((host) => `*${host}*`)
    .join('|');

/** Where GitHub and GitLab keep who may do something, and whom they tell of all that happens. */
const membersAt = (address: string): string =>
  ['protection', 'rulesets', 'secrets', 'collaborators', 'members', 'invitations', 'memberships', 'keys', 'hooks']
    .map((each) => `${address}*/${each}*`)
    .join('|');

/** What nothing brings back: data, services that stop, programs and rights that go. */
export const LOSES: Rules = {
  // Whichever program is told so.
  '*': [
    '--no-deletion-protection|--no-disable-api-termination|--skip-final-snapshot|--force-delete*|--allow-data-loss|--accept-data-loss',
    '** secret|secrets set|put|unset',
  ],
  // The machine.
  'apt apt-get aptitude': ['remove|purge', 'autoremove|autopurge --purge'],
  'yum dnf zypper': ['remove|erase|rm'],
  pacman: ['-R'],
  apk: ['del'],
  'brew port choco winget scoop': ['uninstall|remove|rm'],
  'snap flatpak': ['remove|uninstall'],
  'conda mamba micromamba': ['env remove', 'remove --all'],
  dpkg: ['--purge|--remove|-P|-r'],
  rpm: ['-e|--erase'],
  systemctl: ['disable|mask|isolate|set-default'],
  'init telinit': ['0|1|6'],
  chage: ['-E|--expiredate'],
  fuser: ['-m -k'],
  ssh: ['** *systemctl?stop*|*systemctl?disable*|*service?*?stop*|*shutdown*|*reboot*|*poweroff*'],
  'ansible ansible-console': ['** *state=absent*|*state=stopped*'],
  nmcli: ['networking off', 'connection|con delete|down'],
  gsettings: ['reset-recursively'],
  'trash-empty': [''],
  tmux: ['kill-server'],
  gio: ['trash --empty'],
  postsuper: ['-d'],
  exim: ['-M*'],
  'supervisorctl pm2': ['stop all', 'kill'],
  'nix-collect-garbage': ['-d|--delete-old'],
  launchctl: ['unload|remove|bootout|disable'],
  'iptables ip6tables': ['-F|--flush|-X|-P|--policy'],
  nft: ['flush'],
  ufw: ['disable|reset'],
  ip: ['link set ** down'],
  wsl: ['--unregister'],
  'gpg gpg2': ['--delete-*'],
  crontab: ['!- !-l !-e !-r'],
  passwd: ['!-S !--status'],
  'pkill killall': [
    '-u|--euid|--user',
    // All of that name, whoever started them. Some signals end nothing.
    '* !-f|--full !-P|--parent !-F|--pidfile !-0|-l|--list|-V|--version|--help !-*HUP|-*USR?|-*=*HUP|-*=*USR?',
    '** node|electron|chrom*|python|python?|python?.*|java|ruby|sh|bash|zsh !-0',
  ],
  taskkill: ['** */im *'],
  'stop-process': ['-Name|-name'],
  wevtutil: ['cl'],
  cipher: ['/w*'],
  bcdedit: ['/*'],
  'kill pkill killall': [`** *${APP_SLUG}*`],
  'wipe tmpreaper': [''],
  'fdupes jdupes': ['-d|--delete'],
  rdfind: ['-deleteduplicates=true'],
  bleachbit: ['--clean'],
  'chpasswd groupdel deluser delgroup': [''],
  usermod: ['-L|--lock'],
  history: ['-c'],
  dconf: ['reset -f'],
  journalctl: ['--vacuum-*'],
  tmutil: ['delete*'],
  fastboot: ['erase|flash|format', '-w'],
  adb: ['uninstall', 'shell pm clear|uninstall', 'shell rm'],
  // All that lies in another folder goes before the new pages come.
  vite: ['--emptyOutDir --outDir=../*|--outDir=/*|--outDir=~*'],
  hugo: ['--cleanDestinationDir -d=../*|-d=/*|-d=~*|--destination=../*|--destination=/*|--destination=~*'],
  // Disks and copies.
  zfs: ['rollback'],
  'borg duplicity': ['prune|remove-*'],
  hdparm: ['--security-erase*|--trim-sector-ranges*'],
  nvme: ['format|sanitize'],
  'lvreduce mkswap pvcreate': [''],
  zpool: ['labelclear'],
  'qemu-img': ['--shrink'],
  restic: ['prune', 'forget --prune'],
  mdadm: ['--zero-superblock', '-C|--create'],
  badblocks: ['-w'],
  cryptsetup: ['erase|luksErase|luksFormat|reencrypt'],
  virsh: ['undefine|snapshot-revert'],
  timeshift: ['--restore'],
  snapper: ['undochange|rollback'],
  efibootmgr: ['-B|--delete-bootnum'],
  'grub-install': [''],
  // Git, where no commit holds it.
  git: [
    'tag -d|--delete',
    'fetch|pull --prune-tags|-P',
    'remote remove|rm',
    'lfs prune',
    'lfs migrate import|export --everything',
  ],
  // Databases.
  alembic: ['downgrade'],
  flask: ['db downgrade'],
  'rails rake': ['db:rollback*', 'db:migrate:down|db:migrate:redo'],
  artisan: ['migrate:rollback|migrate:reset|queue:flush|queue:clear|down|*delete*|*purge*'],
  'knex sequelize sequelize-cli': ['migrate:rollback|migrate:down', 'db:migrate:undo*|db:seed:undo*'],
  'typeorm mikro-orm': ['migration:revert|migration:down'],
  'goose dbmate migrate sql-migrate': ['** down*|rollback|reset'],
  'drizzle-kit': ['push --force'],
  diesel: ['migration revert|redo', 'database reset'],
  sqlx: ['migrate revert'],
  'flyway liquibase': ['clean|undo|drop-all|dropAll|rollback*'],
  'manage.py django-admin': ['migrate * zero|0*', 'reset_db|flush|delete*|purge*|wipe*'],
  celery: ['purge'],
  rq: ['empty'],
  dotnet: ['ef database update 0'],
  convex: ['import --replace*'],
  mongoimport: ['--drop'],
  dvc: ['gc'],
  drush: ['sql-drop|sql:drop'],
  nats: ['* rm|purge'],
  rabbitmqctl: ['reset|force_reset'],
  memcflush: [''],
  mix: ['ecto.rollback'],
  'kafka-topics kafka-consumer-groups': ['--delete', '--reset-offsets --execute'],
  dropdb: ['!*test*'],
  sqlite3: ['** .restore*'],
  'redis-cli valkey-cli': ['** del|unlink|flushall|flushdb|shutdown'],
  bq: ['load --replace'],
  curl: ['** *_delete_by_query*|*<delete>*', '--unix-socket -*X=DELETE|-*XDELETE|--request=DELETE'],
  'curl http https xh': [
    '** *://*/*delete*|*://*/*destroy*|*://*/*purge*|*://*/*wipe*|*://*/*refund*|*://*/*cancel* -X=P*|-XP*|--request=P*|-d|--data*|--json !*localhost* !*127.0.0.1*',
  ],
  'curl wget': [`** ${DATABASES} -*X=DELETE|-*XDELETE|--request=DELETE|--method=DELETE`],
  'http https xh': [`** DELETE ${DATABASES}`],
  'pg_dropcluster pg_resetwal': [''],
  'symfony console': ['doctrine:fixtures:load !--append', 'console doctrine:fixtures:load !--append'],
  // Services and what they run on.
  'kubectl oc': ['scale --replicas=0', 'patch ** *replicas*:0*|*finalizers*null*', 'drain', 'rollout undo'],
  argocd: ['app sync --prune|--force'],
  nomad: ['job stop'],
  podman: ['system|machine reset', 'pod|machine rm'],
  'terraform tofu': ['taint', 'force-unlock', 'state push'],
  atlas: ['schema clean', 'schema apply --auto-approve'],
  wp: ['search-replace !--dry-run', 'db import'],
  terragrunt: ['run|run-all ** destroy'],
  stripe: ['--live'],
  vault: ['operator seal', 'secrets|auth disable'],
  helm: ['rollback'],
  // All that run, whoever started them.
  'docker podman': ['stop|kill ** ps !--filter !-f !compose'],
  docker: ['rm ** ps !--filter !-*f=*=*', 'service scale *=0', 'stack|service rm', 'swarm leave'],
  'fly flyctl': [
    'secrets unset',
    'scale count 0',
    'machine|machines stop|suspend',
    'postgres|pg detach',
    'apps suspend',
  ],
  heroku: [
    'config:unset',
    'pg:copy|pg:backups:restore',
    'pg:backups restore',
    'ps:scale *=0',
    'ps:stop|ps:kill',
    'maintenance:on',
  ],
  netlify: ['env:unset'],
  railway: ['down'],
  aws: [
    '--desired-count=0|--desired-capacity=0|--max-size=0|--max-capacity=0',
    's3api put-bucket-lifecycle*|put-bucket-versioning',
    'logs put-retention-policy',
    'iam update-access-key',
    'ssm put-parameter --overwrite',
    '* stop-*|disable-*|revoke-*|release-*|reset-*|cancel-*|reboot-*',
    's3 mv',
    'kms schedule-key-deletion',
    'route53 change-*',
    '* deregister-*|purge-*|detach-*|remove-*|deactivate-*',
  ],
  gsutil: ['mv', 'lifecycle set'],
  doctl: ['compute droplet-action power-off|shutdown|rebuild|restore'],
  gcloud: ['services disable', '--no-backup|--num-nodes=0', '** instances stop', '** remove-iam-policy-binding'],
  az: ['vm|webapp|functionapp stop|deallocate'],
  firebase: ['hosting:disable'],
  gh: [
    'api ** archived=true',
    'secret set|delete|remove',
    'pr close --delete-branch|-d',
    'pr checkout --force|-f',
    'repo archive|rename',
    'repo sync --force',
    'workflow disable',
    'api graphql -*=query=*mutation*delete*',
  ],
  npm: ['deprecate', 'dist-tag rm', 'owner rm', 'token revoke'],
};

/** What is bought, or rented until somebody ends it. */
export const COSTS: Rules = {
  aws: [
    'ec2 run-instances|request-spot-*|create-fleet !--dry-run',
    'rds|eks|emr|redshift|elasticache|memorydb create-db-*|create-cluster|create-cache-*|create-replication-group',
    'sagemaker create-endpoint|create-notebook-instance|create-training-job',
    '* purchase-*|create-savings-plan|register-domain|transfer-domain',
  ],
  gcloud: ['** instances|clusters|tpu-vm create', 'domains registrations register'],
  az: ['vm|vmss|aks create'],
  doctl: ['compute droplet create', 'kubernetes cluster create', 'databases create'],
  hcloud: ['server create'],
  heroku: ['ps:scale|ps:resize|ps:type *=*|*:*', 'addons:create|addons:upgrade'],
  'fly flyctl': ['scale count|vm|memory'],
  vercel: ['domains buy'],
};

/** What brings the project to a place of its own. */
export const SENDS: Rules = {
  tailscale: ['file cp'],
  'pastebinit termbin ix': ['!--version !--help'],
  'curl wget http https xh': [`** ${PASTES} -F|--form|-T|--upload-file|-d|--data*|--post-*`],
  gh: ['repo create --push', 'repo create --source'],
  glab: ['repo create'],
  git: ['send-email', '-c=url.*', 'config ** url.*insteadof *'],
};

/** What changes from then on how the user's desktop looks and works, or how all projects are kept or run. */
export const CHANGES_SETTINGS: Rules = {
  git: [
    'config ** --global|--system core.autocrlf|core.eol|core.filemode|core.ignorecase|core.excludesfile|core.attributesfile|commit.gpgsign|commit.template|pull.rebase|pull.ff|merge.ff|push.default|core.editor|sequence.editor *',
    'config --global|--system --unset*|--remove-section|--rename-section',
    'config unset|remove-section|rename-section --global|--system',
  ],
  gsettings: ['set|reset'],
  dconf: ['write|load|reset'],
  defaults: ['write|delete|import'],
  'xfconf-query': ['-s|--set|-r|--reset'],
  'kwriteconfig5 kwriteconfig6': [''],
  'xdg-settings xdg-mime': ['set|default *'],
  'timedatectl localectl hostnamectl': ['set-*'],
  reg: ['add|delete|import'],
  // Which version of a language all projects get that name none.
  nvm: ['alias default *'],
  'fnm rustup sdk': ['default *'],
  'pyenv rbenv nodenv asdf': ['global *'],
};

/** What lets somebody in, runs by itself from now on, or works without this app's questions. */
export const GIVES_RIGHTS: Rules = {
  claude: [
    '--dangerously-skip-permissions',
    '--permission-mode=bypass*|--permission-mode=dontAsk',
    '--settings|--allowed*ools=*Bash|--allowed*ools=*Bash,*|--allowed*ools=*Bash(?)|--allowed*ools=*Bash(?),*|--allowed*ools=*Write*|--allowed*ools=*Edit*',
    'config set|add',
    'plugin install|enable',
  ],
  'claude codex gemini opencode': ['mcp add*'],
  codex: ['--dangerously-bypass-*|--yolo|--sandbox=danger*|-s=danger*|-c=*danger-full*|--config=*danger-full*'],
  opencode: ['run'],
  'aider cursor-agent copilot amp goose crush': ['--yes*|--force|-f|--allow-all-tools|--dangerously-*|--yolo'],
  'agy muse cline opencode gemini': ['--dangerously-*|--yolo|-y|--approval-mode=yolo'],
  'ssh-copy-id visudo setcap chsh': [''],
  // A new key, maybe in the place of the user's own.
  'ssh-keygen': ['-N -f=*/.ssh/*'],
  'usermod useradd': ['-G|--groups'],
  gpasswd: ['-a|--add'],
  adduser: ['* sudo|wheel|admin|docker|root'],
  chmod: ['*+*s', '4???|6???'],
  setfacl: ['-m|--modify|-M|--modify-file|--set'],
  systemctl: ['enable|link|edit|set-environment'],
  launchctl: ['load|bootstrap|enable|submit'],
  'systemd-run': ['--on-*|--timer-*'],
  loginctl: ['enable-linger'],
  'update-rc.d chkconfig rc-update': [''],
  'at batch': [''],
  // What lies in a folder then runs whenever the user enters it.
  'direnv mise': ['allow|permit|grant|trust'],
  spctl: ['--master-disable|--global-disable'],
  csrutil: ['disable'],
  setenforce: ['0'],
  ufw: ['allow'],
  netsh: ['advfirewall set|add|delete'],
  net: ['user|localgroup ** /add'],
  schtasks: ['/create|/change'],
  'set-executionpolicy set-mppreference new-localuser add-localgroupmember register-scheduledtask': [''],
  git: [
    'config ** --global|--system core.hookspath|core.fsmonitor|core.sshcommand|core.gitproxy|core.askpass|core.pager *',
    'config ** --global|--system alias.*|filter.*|diff.*|merge.*|credential.*|include*|url.*|init.templatedir|gpg.* *',
    'config --global|--system --edit|-e',
    'config --file=*.gitconfig|-f=*.gitconfig !--get* !--list !-l',
    'config ** core.sshcommand|core.gitproxy|core.askpass|core.worktree *',
    // Such an address is a command.
    '-c=protocol.ext.*|-c=protocol.allow=*',
    'config ** protocol.ext.allow|protocol.allow *',
    'config ** http.sslverify|http.*.sslverify false|0|no|off',
    // In all folders.
    'config ** --global|--system safe.directory ?',
    'config ** core.fsmonitor|include.path|filter.*.clean|filter.*.smudge|filter.*.process */*',
  ],
  gh: [
    'ssh-key|gpg-key add',
    'repo edit --visibility',
    'repo deploy-key add',
    'auth refresh',
    'pr merge --admin',
    'pr review --approve|-a',
    'api ** event=approve',
    'gist create --public|-p',
    '** private=false|visibility=public',
  ],
  glab: ['mr approve'],
  'gh glab': [
    `api ${membersAt('')} -X=P*|-XP*|--method=P*`,
    `api ${membersAt('')} -f|-F|--field|--raw-field|--input !-X=GET !--method=GET`,
  ],
  curl: [`** ${membersAt('https://api.github.com')} -X=P*|-*XP*|--request=P*|-d|--data*|--json`],
  pip: ['config set *index-url|*trusted-host *'],
  'npm yarn pnpm': [
    'config set *registry*|strict-ssl*|script-shell*|*proxy*|cafile*',
    'set *registry*|strict-ssl*|script-shell*|*proxy*|cafile*',
  ],
  // Whoever has such a certificate's key can stand in for any server.
  mkcert: ['-install'],
  trust: ['anchor'],
  security: ['add-trusted-cert'],
  npm: ['owner add', 'access public|grant|set', 'token create'],
  // They press the buttons of a card, too.
  'xdotool ydotool dotool cliclick xte': ['** key*|type*|click*|mousedown*'],
  wtype: [''],
  'python python3': ['** *pyautogui*|*pynput*'],
  osascript: ['** *keystroke*|*key?code*|*click*'],
  // Everybody can load it from then on, and no version goes away again.
  cargo: ['publish !--dry-run !-n !--registry !--index'],
  gem: ['push !--host'],
  twine: ['upload !-r !--repository !--repository-url'],
  'poetry uv flit hatch pdm': ['publish !--dry-run !-r !--repository !--publish-url !--index'],
  'vsce ovsx jsr': ['publish !--dry-run'],
  'npm pnpm yarn': ['** publish --access=public'],
  aws: [
    '--acl=public*',
    's3 presign',
    's3api put-bucket-policy|put-public-access-block|delete-public-access-block',
    'iam create-access-key|create-user|attach-*|put-*-policy|add-user-to-group|create-login-profile|update-assume-role-policy',
    'ec2 authorize-security-group-*',
    'lambda add-permission',
    '--publicly-accessible',
  ],
  gcloud: [
    'sql users set-password|create',
    'compute firewall-rules create|update',
    '** add-iam-policy-binding',
    'iam service-accounts keys create',
  ],
  gsutil: ['acl|iam ch|set', 'defacl'],
  az: [
    '--public-access=blob|--public-access=container',
    '** firewall-rule create',
    'role assignment create',
    'ad sp create*',
  ],
  'kubectl oc': ['create clusterrolebinding|rolebinding', 'adm policy'],
  'ngrok localtunnel lt bore zrok frpc chisel pagekite tmate upterm teleconsole gotty ttyd': ['!--version !--help'],
  code: ['tunnel'],
  'firewall-cmd': ['--add-*'],
  cloudflared: ['tunnel'],
  'ssh autossh': ['-R'],
  tailscale: ['funnel|serve', 'up --ssh'],
  docker: [
    'run --privileged|--pid=host',
    'run -v=*docker.sock*|--volume=*docker.sock*',
    'run -v=*/.claude:*|-v=*/.codex:*|--volume=*/.claude:*|--volume=*/.codex:* !-v=*:ro !--volume=*:ro',
  ],
  'http.server': ['--directory=/*|-d=/*|--directory=~*|-d=~*'],
  php: ['-S -t=/*'],
  // Whoever reaches it may run programs here.
  'jupyter jupyter-lab jupyter-notebook': ['--ip=0.0.0.0|--ip=? --*token=|--*password='],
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
    'exec ** env|printenv .',
    'get *secret* -o|--output|--template !-o=name !-o=wide !--output=name !--output=wide',
  ],
  'terraform tofu': ['output -json', 'output *password*|*secret*|*token*|*key*', 'show -json', 'state pull'],
  'docker podman docker-compose': ['exec ** env|printenv .', 'compose exec ** env|printenv .'],
  'docker-compose': ['config !--services !--quiet !-q !--images !--volumes !--profiles !--hash !--no-interpolate'],
  'docker podman': [
    'compose config !--services !--quiet !-q !--images !--volumes !--profiles !--hash !--no-interpolate',
    '-f=*.Config.Env*|--format=*.Config.Env*',
  ],
  gh: ['auth token|git-credential', 'auth status -t|--show-token'],
  // Where a machine of a cloud gets its own keys.
  'curl wget http https xh': ['** *169.254.169.254*|*metadata.google.internal*'],
  gcloud: ['config config-helper', 'auth print-*-token', 'auth application-default print-*-token'],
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
  'doppler infisical': ['secrets !--only-names', 'run -- env|printenv', 'export'],
  railway: ['variables !--set'],
  firebase: ['functions:config:get|login:ci'],
  'redis-cli valkey-cli': ['** config get *pass*|masterauth'],
  netlify: ['env:get', 'env:list --plain|--json'],
  'dotenv dotenv-cli dotenvx direnv': ['** env|printenv .', 'get'],
  'dotenv dotenv-cli': ['list', '-p'],
  chamber: ['export|read|env'],
  'rails rake': ['credentials:show|credentials:edit|secrets:show'],
  pulumi: ['--show-secrets'],
  supabase: ['status -o|--output'],
  stripe: ['config --list'],
  heroku: ['config|config:get|auth:token', 'run env|printenv .'],
  ssh: ['** env|printenv .'],
  ps: ['auxe*|auxwe*|auxwwe*|eww*|e'],
  'fly flyctl': ['auth token'],
  security: ['find-*-password|dump-keychain'],
  'secret-tool': ['lookup|search'],
  git: ['config --get-regexp *token*|*url*|*extraheader*|*password*', 'credential* fill|get'],
};
