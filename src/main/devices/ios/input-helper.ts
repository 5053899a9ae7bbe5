/*
 * Compiles the Objective-C source into a command-line program when it is first needed, keeps it
 * below the user data folder, and starts it once for each command. A call to run gets the path
 * from #path, which joins or starts the build held in #built; #build returns the program already
 * on disk or calls the compiler. On a platform other than macOS the chain ends in undefined and
 * nothing is started.
 */
import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isExecutableFile } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';
import { INPUT_HELPER_SOURCE } from './input-helper-source.ts';

const CLANG = '/usr/bin/clang';
const FRAMEWORKS = ['Foundation', 'AppKit', 'ApplicationServices', 'CoreAudio'];
const BUILD_LIMIT_MS = 120_000;
/** Longer than any press or swipe. */
const RUN_LIMIT_MS = 30_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

interface InputHelperOptions {
  userData: string;
  platform?: NodeJS.Platform;
  compiler?: string;
}

/** The program through which this app posts input into windows on a Mac. */
export class InputHelper {
  readonly #folder: string;
  readonly #platform: NodeJS.Platform;
  readonly #compiler: string;
  #built: Promise<string | undefined> | undefined;

  constructor({ userData, platform = process.platform, compiler = CLANG }: InputHelperOptions) {
    this.#folder = join(userData, 'display-input');
    this.#platform = platform;
    this.#compiler = compiler;
  }

  /** Undefined where it cannot be had; a failed build is tried again with the next use. */
  async #path(): Promise<string | undefined> {
    if (this.#platform !== 'darwin') return undefined;
    // The promise is stored before it is awaited, so calls that arrive during a build share it
    // instead of compiling side by side.
    this.#built ??= this.#build();
    const path = await this.#built;
    if (path === undefined) this.#built = undefined;
    return path;
  }

  /** What it wrote; undefined without the helper. */
  async run(...args: string[]): Promise<string | undefined> {
    const path = await this.#path();
    if (path === undefined) return undefined;
    const { end, code, stdout, stderr, error } = await runProgram(path, args, {
      timeoutMs: RUN_LIMIT_MS,
      maxBytes: MAX_OUTPUT_BYTES,
    });
    if (error) throw error;
    // The helper writes its complaint to stderr and exits with 1, so an unknown command rejects
    // with "This command is not known"; the exit code is named only when stderr is blank.
    if (end !== 'exit' || code !== 0) throw new Error(stderr.toString('utf8').trim() || `helper exited ${code}`);
    return stdout.toString('utf8');
  }

  async #build(): Promise<string | undefined> {
    // Changed source gives another file name and so a new build, while unchanged source finds its
    // program again after a restart.
    const fingerprint = createHash('sha256').update(INPUT_HELPER_SOURCE).digest('hex').slice(0, 12);
    const program = join(this.#folder, `tdl-display-input-${fingerprint}`);
    if (await isExecutableFile(program)) return program;
    try {
      await mkdir(this.#folder, { recursive: true });
      const source = `${program}.m`;
      await writeFile(source, INPUT_HELPER_SOURCE);
      const frameworks = FRAMEWORKS.flatMap((name) => ['-framework', name]);
      // The source calls autorelease itself, which does not compile under ARC, hence
      // -fno-objc-arc.
      const { code } = await runProgram(
        this.#compiler,
        ['-O2', '-fno-objc-arc', ...frameworks, '-o', program, source],
        { timeoutMs: BUILD_LIMIT_MS, maxBytes: MAX_OUTPUT_BYTES },
      );
      return code === 0 ? program : undefined;
    } catch {
      return undefined;
    }
  }
}
