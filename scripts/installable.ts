/*
 * Builds one executable file out of a shell script and a compressed archive that follows it.
 * Generated files are staged in a temporary folder, the script is written first, the archive is
 * appended, and the finished file is renamed and hashed for the feed. On the user's machine the
 * script unpacks the archive once and starts the bundled Node from there. The paths are relative,
 * so this runs in the root of the repository, after a build has left `out/built` and
 * `out/packages.json`.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { stringify } from 'yaml';
import { APP_NAME, APP_SLUG, ORG_SLUG } from '../src/lib/brand.ts';
import { INSTALL_MARKER } from '../src/main/base/config-layout.ts';
import { TRUSTS_SYSTEM } from '../src/main/base/proxy-settings.ts';
import { LEAN_START } from '../src/main/bootstrap/allocator.ts';
import { PLAIN_MESSAGE } from '../src/shell/plain-message.ts';

/** Loaded by names that the bundler does not see. */
const REQUIRED = ['x11', '@lydell/node-pty', '@earendil-works/pi-coding-agent', 'sherpa-onnx-node'];
/** The compiled parts of the speech engine, which the app fetches with the first model that needs one. */
const FETCHED = /^sherpa-onnx-(?!node$)/;
/** Bundles the pages' scripts for a source tree only. */
const UNUSED = new Set(['esbuild']);
/** Few systems bring it, and the runtime does not start without. */
const RUNTIME_LIBRARY = 'libatomic.so.1';
/**
 * Used twice: `pack` takes the library from the first folder that has it, and the script looks in
 * the same folders before it falls back on the packed copy.
 */
const LIBRARY_FOLDERS = [
  `/usr/lib/${process.arch === 'arm64' ? 'aarch64' : 'x86_64'}-linux-gnu`,
  '/usr/lib64',
  '/usr/lib',
];

export interface Release {
  /**
   * Replaces the version of the project's own `package.json` in the package, and names the file
   * and the folder that it unpacks into.
   */
  version: string;
  /** Receives the program and its feed. */
  folder: string;
  /** The releases page of the repository that newer versions come from. Without it the build does not update itself. */
  releases?: string;
  /** Where the same files can be had sooner. */
  mirror?: string;
  /** gzip's, from 1 to 9. */
  compression?: number;
}

/** Puts the built app with all it needs, except a browser, into one program file for Linux, and writes the feed that offers it. */
export async function writeInstallable(release: Release): Promise<string> {
  const { version, folder, releases, mirror, compression = 6 } = release;
  const suffix = process.arch === 'arm64' ? '-arm64' : '';
  const name = `${APP_SLUG}-${version}${suffix}.AppImage`;
  mkdirSync(folder, { recursive: true });
  const own = mkdtempSync(join(tmpdir(), 'reroruv-package-'));
  try {
    const manifest = { ...JSON.parse(readFileSync('package.json', 'utf8')), version };
    write(own, 'package.json', JSON.stringify(manifest));
    write(own, `out/main/${INSTALL_MARKER}`, '');
    // A key whose value was not given is left out, since spreading undefined adds nothing.
    write(
      own,
      'resources/app-update.yml',
      stringify({
        updaterCacheDirName: `${APP_SLUG}-updater`,
        ...(releases && { releases }),
        ...(mirror && { mirror }),
      }),
    );
    // `tar` reads this list, with paths from the root of the repository.
    write(own, 'files', [...builtFiles(), 'resources', ...packagesAtRunTime()].join('\n'));
    // Keeps its temporary name until it is complete, so a failed build leaves no program under the
    // final name. Within one folder the renaming happens in one step.
    const part = join(folder, `${name}.part`);
    writeFileSync(part, head(version), { mode: 0o755 });
    await pack(own, part, compression);
    renameSync(part, join(folder, name));
  } finally {
    rmSync(own, { recursive: true, force: true });
  }
  // Measured on the finished file, because the feed must describe exactly the bytes that are
  // downloaded.
  const file = { url: name, sha512: await digest(join(folder, name)), size: statSync(join(folder, name)).size };
  const feed = { version, files: [file], path: name, sha512: file.sha512, releaseDate: new Date().toISOString() };
  writeFileSync(join(folder, `latest-linux${suffix}.yml`), stringify(feed));
  return join(folder, name);
}

/** Unpacks what follows it once, and starts that. A start cut short leaves nothing that looks whole. */
function head(version: string): string {
  // `\${` is left for the shell, while a plain `${` is filled in now. The time in `home` keeps two
  // builds of one version apart. Starts at the same time queue for a lock on the store, and each
  // looks for `$home` again once it has the lock, since the one before may have unpacked it. If
  // unpacking fails, `remove_idle` deletes versions whose `bin/node` no process here runs and no
  // fresh note names, and it is tried once more. The mark `+@` is replaced below.
  const lines = `#!/bin/sh
# ${APP_NAME} ${version} in one file.
file=$(readlink -f "$0")
# People empty their cache while programs run.
store="\${XDG_DATA_HOME:-$HOME/.local/share}/${APP_SLUG}/unpacked"
home="$store/${version}-${Date.now().toString(36)}"
instances="$HOME/.config/${ORG_SLUG}/${APP_SLUG}/instances/live"
# Started by its icon, it has no terminal, and no window until it is unpacked.
tell() {
  echo "$1" >&2
  [ -n "$DISPLAY$WAYLAND_DISPLAY" ] && (notify-send -a ${APP_NAME} ${APP_NAME} "$1" ||
    gdbus call --session -d org.freedesktop.Notifications -o /org/freedesktop/Notifications \
      -m org.freedesktop.Notifications.Notify ${APP_NAME} 'uint32 0' '' ${APP_NAME} "$1" '@as []' '@a{sv} {}' 'int32 10000' || \${2:-:} "$1") >/dev/null 2>&1 &
}
# Bare window managers show no notices.
show() {
  for program in zenity kdialog xmessage; do command -v $program && break; done
  case $program in
    zenity) zenity --error --no-markup --width=420 --title=${APP_NAME} --text="$1" ;;
    kdialog) kdialog --title ${APP_NAME} --error "$1" ;;
    *) ${PLAIN_MESSAGE} ;;
  esac
}
fail() {
  tell "$1" show
  exit 1
}
unpack() {
  part=$(mktemp -d "$store/.part-XXXXXX") || return
  # Where there is no more room, tar would try each of the files that are left. Without their times it has nothing to warn of.
  trouble=$({ tail -n +@ "$file" | tar -xzm -C "$part" && echo whole; } 2>&1 | head -n 20)
  [ "\${trouble%whole}" != "$trouble" ] || { rm -rf "$part"; return 1; }
  # After a loss of power a folder of empty files would look whole, too.
  sync -f "$part" 2>/dev/null
  mv -T "$part" "$home"
}
# An app on another machine with the same home folder is no process here, but keeps its note fresh.
runs_elsewhere() {
  find "$instances" -name '*.json' -mmin -3 -exec grep -lF "\${1#"$store"}" {} + 2>/dev/null | grep -q .
}
# An update on a small disk has no room beside the version that it replaced.
remove_idle() {
  part="$store/.part-idle"
  removed=false
  for node in "$store"/*/bin/node; do
    for running in /proc/[0-9]*/exe; do [ "$running" -ef "$node" ] && continue 2; done
    runs_elsewhere "$node" && continue
    mv -T "\${node%/bin/node}" "$part" 2>/dev/null && rm -rf "$part" && removed=true
  done
  $removed
}
if [ ! -d "$home" ]; then
  tell "${APP_NAME} ${version} is being unpacked, which it needs once. That takes a few seconds, or minutes on a slow disk."
  part=
  trap 'rm -rf "$part"' EXIT
  trap 'exit 1' HUP INT TERM
  mkdir -p "$store" && {
    # Who sees no window yet starts it again. Whatever is half unpacked now was left by a start that was killed, unless one
    # hangs: that one is not waited for.
    flock -w 120 9 && rm -rf "$store"/.part-*
    [ -d "$home" ] || unpack || [ -d "$home" ] || { remove_idle && unpack; }
  } 9<"$store"
  if [ ! -d "$home" ]; then
    echo "$trouble" | tail -n 2 >&2
    fail "${APP_NAME} could not be unpacked into $store. Make sure that you may write there and that the disk has room, or download it again."
  fi
  rm -rf "$part"
  trap - EXIT HUP INT TERM
  is_new=true
fi
[ -x "$home" ] || fail "${APP_NAME} can't run: \${store%/*} belongs to another user, as after a start with sudo. Make it yours again with: sudo chown -R $(id -un) '\${store%/*}'"
[ -x "$home/bin/node" ] || fail "${APP_NAME} can't run: no program may be started from the disk that $store lies on. Let XDG_DATA_HOME name a folder on another disk, and start it again."
for library in ${LIBRARY_FOLDERS.map((each) => `${each}/${RUNTIME_LIBRARY}`).join(' ')} none; do
  [ -e "$library" ] && break
done
[ "$library" = none ] && export LD_LIBRARY_PATH="$home/lib\${LD_LIBRARY_PATH:+:$LD_LIBRARY_PATH}"
# Also after an update, which may need a newer system. Unpacked again, it tells that again.
if [ -n "$is_new" ] && ! trouble=$("$home/bin/node" -v 2>&1 >/dev/null); then
  rm -rf "$home"
  fail "${APP_NAME} ${version} can't run on this system. It needs a Linux with a recent GNU C library (glibc). $(echo "$trouble" | tail -n 1)"
fi
# Started with "sh", it needs no right to run, but the menu, the sign-in and an update start it without.
[ -x "$file" ] || chmod +x "$file" 2>/dev/null
export APPIMAGE="$file"
${LEAN_START}
exec "$home/bin/node" ${TRUSTS_SYSTEM} "$home/out/main/entry.js" "$@"
`;
  // The text ends with a line break, so splitting it gives one piece more than it has lines. That
  // is the number of the line where the archive begins: after a script of three lines, `tail -n
  // +4` prints the archive. Filling in the number adds no line, so the count stays right.
  return lines.replace('+@', `+${lines.split('\n').length}`);
}

async function pack(own: string, target: string, compression: number): Promise<void> {
  const library = LIBRARY_FOLDERS.find((folder) => existsSync(join(folder, RUNTIME_LIBRARY)));
  if (!library) throw new Error(`${RUNTIME_LIBRARY} is not installed`);
  // Each `-C` holds for the names after it. The list is read from the root of the repository, the
  // next three names from the staging folder, then `node` and the library from where they are
  // installed. The transforms match these two bare names only and move them to `bin` and `lib`.
  // `--dereference` stores the library's content where its name is just a link. The Node that runs
  // this script is the one that is packed.
  const tar = spawn(
    'tar',
    [
      '-c',
      '--dereference',
      '--owner=0',
      '--group=0',
      ...['*.map', '*.d.ts', '*.d.mts', '*.d.cts', '.bin'].map((pattern) => `--exclude=${pattern}`),
      `--transform=s,^node$,bin/node,;s,^${RUNTIME_LIBRARY}$,lib/${RUNTIME_LIBRARY},`,
      `--files-from=${own}/files`,
      '-C',
      own,
      'package.json',
      `out/main/${INSTALL_MARKER}`,
      'resources/app-update.yml',
      '-C',
      dirname(process.execPath),
      'node',
      '-C',
      library,
      RUNTIME_LIBRARY,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  const gzip = spawn('gzip', [`-${compression}`], { stdio: ['pipe', 'pipe', 'inherit'] });
  // Listens before anything flows. A child that closed earlier would never be noticed, and the
  // wait would not end.
  const ended = Promise.all([tar, gzip].map((child) => once(child, 'close')));
  // Both pipes must run at once: if nobody read from `gzip`, it would stall, and `tar` behind it.
  // The flag `a` keeps the script at the start of the file.
  await Promise.all([
    pipeline(tar.stdout, gzip.stdin),
    pipeline(gzip.stdout, createWriteStream(target, { flags: 'a' })),
  ]);
  // A `tar` that fails still ends its output in the normal way, so the pipes alone don't show it.
  // A child ended by a signal has the code null and counts as failed, too.
  if ((await ended).some(([code]) => code !== 0)) throw new Error('The files could not be packed');
}

/** Without those of earlier builds, which a running app may still load. */
function builtFiles(): string[] {
  // The time of this file stands for the beginning of the build: what is older is left out, what
  // is as old or newer is taken.
  const began = statSync('out/built').mtimeMs;
  return readdirSync('out', { recursive: true, encoding: 'utf8' })
    .map((name) => join('out', name))
    .filter((file) => {
      // Folders are left out because `tar` would pack them whole, with the older files in them.
      const found = statSync(file);
      return found.isFile() && found.mtimeMs >= began;
    });
}

/** Every package that the built app loads, with all that these need in turn. */
function packagesAtRunTime(): string[] {
  const imported: string[] = JSON.parse(readFileSync('out/packages.json', 'utf8'));
  const packages = new Set<string>();
  // The keys are folders, as in `node_modules/a/node_modules/b`.
  const locked: Record<string, Record<string, Record<string, string> | undefined>> = JSON.parse(
    readFileSync('package-lock.json', 'utf8'),
  ).packages;
  const add = (name: string, from: string): void => {
    // Searches as Node does, from the nearest folder outward. What `node_modules/a` needs as `b`
    // is looked for in `node_modules/a/node_modules/b` first and then in `node_modules/b`, so the
    // version that is found is the one that would be loaded.
    const folder = foldersAbove(from)
      .map((above) => join(above, 'node_modules', name))
      .find((each) => locked[each] && existsSync(each));
    // What is made for other systems is not installed.
    if (folder === undefined || packages.has(folder) || FETCHED.test(name)) return;
    // Noted before its dependencies are followed, so that packages which need each other don't
    // recurse forever.
    packages.add(folder);
    // Optional and peer dependencies count as well. Those that are not installed find no folder
    // and are passed over.
    const { dependencies, optionalDependencies, peerDependencies } = locked[folder] ?? {};
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies, ...peerDependencies }))
      add(needed, folder);
  };
  for (const name of [...REQUIRED, ...imported]) if (!UNUSED.has(name)) add(name, '');
  // A package comes with those inside it.
  return [...packages].filter((folder) => folder.lastIndexOf('node_modules/') === 0);
}

/** The package itself, the one that it lies in, and so on to the root. */
function foldersAbove(folder: string): string[] {
  // For `node_modules/a/node_modules/b` the result is that folder, `node_modules/a` and the empty
  // string, which is the root. The slash left by the cut is removed, so that the folders match the
  // keys of the lock file.
  const end = folder.lastIndexOf('node_modules/');
  return end === -1 ? [''] : [folder, ...foldersAbove(folder.slice(0, end).replace(/\/$/, ''))];
}

/**
 * The name may contain folders, which are created first.
 */
function write(folder: string, name: string, text: string): void {
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), text);
}

/**
 * Reads the file piece by piece, so its size doesn't matter for memory.
 */
async function digest(file: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const piece of createReadStream(file)) hash.update(piece);
  return hash.digest('base64');
}
