import { CLEAN_PREVIEW } from '../../../lib/commands/shell-targets.ts';
import {
  DECODER,
  DOWNLOAD,
  END,
  GIT,
  LANGUAGE,
  option,
  OPTIONS_BEFORE,
  PIPED_TO,
  REST,
  SHELL,
  START,
  begins,
} from './command-patterns.ts';

const compiled = (patterns: readonly string[]): RegExp[] => patterns.map((pattern) => new RegExp(pattern, 'im'));

/** What takes away work that no commit has. */
const DISCARDS_WORK = compiled([
  `${GIT}(?:clean\\b(?!${CLEAN_PREVIEW})|reset\\s${REST}--(?:hard|merge)|stash\\s+(?:drop|clear))`,
  `${GIT}(?:checkout\\s(?:${REST}\\s)?(?:--\\s|\\.(?:\\s|$))|restore\\s(?!${REST}--staged))`,
  `${GIT}(?:(?:checkout|checkout-index|switch|submodule\\s+(?:deinit|update))\\s${option('f', 'force|discard-changes')}|restore\\s${option('W', 'worktree')})`,
  `${GIT}diff\\b[^;\\n]{0,1000}?\\|\\s*${GIT}apply\\s${option('R', 'reverse')}`,
  `${START}(?:hg\\s+(?:purge|strip|revert|up(?:date)?\\s${REST}(?<=\\s)(?:-C|--clean))|svn\\s+revert)${END}`,
  // With a file behind the commit, the file is overwritten.
  String.raw`${GIT}checkout\s+(?:(?:-q|--quiet)\s+)?[^\s;&|-][^\s;&|]*[ \t]+[a-z_.*"']`,
]);

/** Commits, branches and files that git knows. */
const LOSES_COMMITS = [
  ...compiled([
    `${GIT}(?:rm\\s(?!${REST}--cached)|filter-(?:branch|repo)\\b|reflog\\s+(?:expire|delete)|update-ref\\s)`,
    `${GIT}(?:branch\\s${REST}--(?:delete\\s+)?force|worktree\\s+remove\\s${REST}(?:-f\\b|--force))`,
    // Only a branch of the user's own may hold commits that nobody else has.
    `${GIT}(?:fetch|pull)(?:${REST}\\s\\+|(?=${REST}\\s(?:-f|--force)\\s)${REST}\\s)[^\\s:@+-][^\\s:@]{0,200}:(?!//|refs/(?:remotes|tags|pull)/)[^\\s:]`,
    `${GIT}(?:read-tree\\s${REST}--reset|gc\\s${REST}--prune=(?:now|all)|prune${END})`,
  ]),
  // In small letters, git refuses where something would be lost.
  new RegExp(
    String.raw`${GIT}(?:branch\s${REST}(?<=\s)-\w*[Df]|checkout\s${REST}(?<=\s)-\w*B|switch\s${REST}(?<=\s)(?:-\w*C|--force-create))`,
    'm',
  ),
];

const DELETES_FILES = compiled([
  begins(
    `(?:rm|unlink|shred|srm)${END}`,
    // Under another name nothing would know it again.
    `(?:cp|ln|mv|install)\\s${REST}(?:\\bbin/|\\bwhich\\s+|\\bcommand\\s+-v\\s+)(?:rm|unlink|shred|srm)${END}`,
    `zip\\s${option('m', 'move')}`,
    `7z\\w?\\s${REST}\\s-sdel\\b`,
    `cp\\s+(?:-\\S+\\s+){0,8}/dev/null\\s`,
    `mv\\s${REST}\\s/dev/null${END}(?<!>\\s*/dev/null)`,
    // A right that is only added takes nothing away.
    String.raw`(?:chmod\s(?!(?:-\w+\s+){0,8}[ugoa]*\+[rwx]+\s)|chown\s|chgrp\s)${REST}(?<=\s)-(?:\w*R|-recursive)`,
    String.raw`(?:del|erase|ri|rd|rmdir)\s+${REST}(?:/[sqf]\b|-r)`,
    // In Python it lets go of a name, or of a part of what that holds.
    String.raw`(?:del|erase)\s(?:(?<=\b(?:cmd|powershell|pwsh)\b[^\n]{0,200})|(?!\w+(?:\[|\s*(?:["';,)]|$))))`,
    String.raw`format\s+[a-z]:`,
  ),
  String.raw`(?<![\w-]|\bgit\s{1,9})rm\s+(?:-\S+\s+){0,8}-(?:-recursive|\w*[rR])`,
  `\\bfind\\s${REST}\\s-delete\\b`,
  String.raw`\brimraf\b`,
  String.raw`\bfd(?:find)?\s${REST}\s(?:-x|--exec-batch)\s+(?:rm|unlink|shred|srm)${END}`,
  `\\balias\\s+[^\\s=]{1,64}=["']?(?:\\S{0,200}/)?(?:rm|unlink|shred|srm)${END}`,
  `\\b(?:g?tar|rsync)\\s${REST}--(?:remove-(?:source-)?files|recursive-unlink)|\\brobocopy\\s${REST}/(?:mir|purge)\\b`,
  String.raw`>\s*/dev/(?!null\b|std|tty|fd/)\w`,
  `\\brsync\\s${REST}--del`,
  String.raw`\b(?:rmtree|rmSync|unlinkSync|rmdirSync|remove_tree|FileUtils\.r(?:m|emove)\w*|File\.delete|os\.(?:remove|unlink|removedirs)|fs(?:\.promises)?\.(?:rm|unlink))\b`,
  String.raw`\b(?:remove-item|clear-content|format-volume)\b`,
]);

/** Data of databases, containers and services. */
const LOSES_DATA = compiled([
  String.raw`\b(?:docker|podman|docker-compose)\s${REST}(?:(?<!\b(?:builder|buildx|image|network)\s+)\bprune|\bvolume\s+(?:rm|remove))\b`,
  String.raw`\b(?:docker|podman|docker-compose)${OPTIONS_BEFORE}(?:\s+(?:compose|container)${OPTIONS_BEFORE})?\s+(?:rm|down|up)\s${REST}(?<=\s)(?:-\w*v\b|--volumes|--renew-anon-volumes)`,
  String.raw`\b(?:curl|wget|(?:gh|glab)\s+api)\s(?![^;&|\n]{0,1000}\b(?:localhost|127\.0\.0\.1)(?![a-z\d.-]))${REST}(?:(?<=\s)-\w*X\s{0,3}|--(?:request|method)[= ])DELETE\b`,
  String.raw`--force-reset\b`,
  String.raw`\b(?:dropuser|mysqladmin\s${REST}\sdrop)\s|\bpg_restore\s${REST}(?<=\s)(?:-c|--clean)\b|\bmongorestore\s${REST}--drop\b|\bflush_?(?:all|db)\b`,
  // A test makes its own again.
  String.raw`(?<!\b(?:RAILS|RACK|MIX|APP)_ENV=test(?:ing)?\s[^;&|\n]{0,200})\b(?:db|database|schema|migrate)(?::|[ \t]+)(?:drop|reset|fresh|refresh|wipe|purge|truncate_all|schema:load|seed:replant|migrate:(?:reset|undo:all))\b|\becto\.(?:drop|reset)\b|\bmanage\.py\s+flush\b|--accept-data-loss\b`,
]);

/** Only a whole command tells whether it runs them, and what it puts in their place. */
const EMPTIES = compiled([
  begins('truncate\\s', 'crontab\\s+-r', '\\{(?:rm|unlink|shred),'),
  // It takes the place of the whole table, unless the old one is put in front.
  String.raw`(?<!(?:[({]\s*crontab\s+-l\b[^\n]{0,1000}[)}]|\bcrontab\s+-l\b[^|;\n]{0,1000})\s*\|\s*)\bcrontab\s+-\s*(?:$|[;&|)])`,
  String.raw`\bdrop\s+(?:table|database|schema)\b|\btruncate\s+table\b`,
]);

/** What is lost on other machines, in accounts and on whole disks. */
const DESTROYS_ELSEWHERE = compiled([
  `${GIT}push\\s${REST}(?:\\s?(?<!\\w)-\\w*[fd]\\b|--force|--delete|--mirror|--prune|\\s[+:]\\S)`,
  String.raw`\b(?:aws${OPTIONS_BEFORE}\s+s3\s+(?:r[mb]|sync\s${REST}--delete)|gsutil${OPTIONS_BEFORE}\s+(?:r[mb]|rsync\s+(?:-\w+\s+)*-\w*d)|rclone${OPTIONS_BEFORE}\s+(?:delete|purge|sync))\b`,
  begins(
    `(?:mkfs(?:\\.\\w+)?|wipefs|fdisk|sfdisk|sgdisk|parted|diskpart|shutdown|reboot|poweroff|halt|systemctl\\s+(?:poweroff|reboot|halt)|diskutil\\s+(?:erase|partition)\\w*|userdel|blkdiscard|(?:lv|pv|vg)remove|kill\\s+-\\w+\\s+-1)(?:\\s|$)`,
    `dd\\s${REST}\\bof=`,
    `(?:aws|gcloud|az|doctl|heroku|flyctl|fly|supabase|firebase|wrangler|netlify|vercel|serverless|sls|sst|gh)${OPTIONS_BEFORE}(?:\\s+(?!(?:search|checkout|workflow|create|add|extension)\\s)[a-z][\\w-]{0,40}){0,4}?[\\s:-](?:delete|destroy|terminate|purge|reset|remove|rm)(?![\\w])`,
  ),
  String.raw`\b(?:kubectl${OPTIONS_BEFORE}\s+(?:delete|(?:replace|apply)\s${REST}--(?:force|prune))|helm${OPTIONS_BEFORE}\s+uninstall|(?:terraform|tofu|terragrunt|pulumi)${OPTIONS_BEFORE}\s+(?:destroy|(?:run-all\s+)?apply|up\s${REST}(?<=\s)(?:-y|--yes)|(?:state|stack)\s+rm)|gh${OPTIONS_BEFORE}\s+repo\s+delete|npm${OPTIONS_BEFORE}\s+unpublish|(?:cargo|gem)\s+yank)\b`,
]);

/** What comes through a pipe or from the network, which nobody has read. */
const RUNS_UNREAD = compiled([
  String.raw`${PIPED_TO}(?:${SHELL})(?:[ \t]+-(?:s\b|[^\sc]*(?=\s|$))){0,8}[ \t]*(?:$|[;&|)"'>]|\d>|(?<=\s-s?\s|\s--\s))`,
  String.raw`(?:${DOWNLOAD}|${DECODER})[^;\n]{0,1000}?${PIPED_TO}(?:${LANGUAGE})[ \t]*(?:$|[;&|)"'>]|-(?:\s|$))`,
  String.raw`(?:\b(?:${SHELL}|${LANGUAGE}|eval|source)|(?:^|[\s;&|])\.)\s+(?:-\S+\s+){0,4}(?:<\s+)?["']?(?:[<$]?\(|${'`'})\s*${DOWNLOAD}`,
  // Decoded only while it runs.
  String.raw`(?:\beval|\bsource|(?:^|[\s;&|])\.|\b(?:${SHELL})(?:\s+-\w*c)?)\s+["']?(?:[$<]\(|${'`'})[^)${'`'}\n]{0,1000}\b(?:base64|xxd|openssl|printf)\b`,
  String.raw`(?<![\w.])(?:eval|exec)\b[^\n]{0,200}?(?:\b(?:fromhex|b64decode|atob|unhexlify)\(|["'](?:base64|hex)["']|\bpack\()`,
  String.raw`(?<![\w.])(?:eval|exec)\([^\n]{0,200}?\b(?:urlopen|(?:requests|httpx)\.get)\(`,
  String.raw`\bfetch\([^\n]{0,1000}\beval\b`,
  String.raw`\b(?:iex|invoke-expression)\b[^\n]{0,200}\bdownloadstring\b`,
  String.raw`\b(?:powershell|pwsh)(?:\.exe)?\s${REST}(?<=\s)-e(?:c|nc|ncodedcommand)?\s`,
  // An editor that nobody sees does whatever its own commands say.
  begins(String.raw`(?:n?vim?|ex)\s${REST}(?<=\s)-\w{0,4}s\b`),
  // A shell for another machine.
  String.raw`\b(?:nc|ncat)\s(?:${REST}\s)?-\w*[ec]\s|\bsocat\s${REST}\b(?:exec|system):|&\s*/dev/(?:tcp|udp)/(?!localhost|127\.)`,
]);

/** What removes, overwrites or throws away more than one edit would. */
export const DESTRUCTIVE_PATTERNS: readonly RegExp[] = [
  ...DISCARDS_WORK,
  ...LOSES_COMMITS,
  ...DELETES_FILES,
  ...LOSES_DATA,
  ...EMPTIES,
  ...DESTROYS_ELSEWHERE,
  ...RUNS_UNREAD,
];

/** One command of git. What it ignores can be made again. */
export function discardsWork(step: string): boolean {
  return !/\sclean\s.*(?<=\s)-\w*X/.test(step) && DISCARDS_WORK.some((pattern) => pattern.test(step));
}

export const takesStoredData = (step: string): boolean => LOSES_DATA.some((pattern) => pattern.test(step));

export const destroysElsewhere = (step: string): boolean => DESTROYS_ELSEWHERE.some((pattern) => pattern.test(step));

export const runsUnread = (step: string): boolean => RUNS_UNREAD.some((pattern) => pattern.test(step));
