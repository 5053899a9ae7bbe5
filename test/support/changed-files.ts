import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { extname, join, relative } from 'node:path';
import { transformSync } from 'esbuild';
import { GitVCSProvider, type VCSProviderOptions } from 'vitest/node';

/** Changing it runs every test. */
const EVERYTHING = 'vitest.config.ts';

/** The files that differ from the last commit. Where no test is known to use one of them, all tests run. */
export class ChangedFiles extends GitVCSProvider {
  override async findChangedFiles(options: VCSProviderOptions): Promise<string[]> {
    const changed = await super.findChangedFiles(options);
    const known = new Set((await options.resolver.getDependencies()).map(({ file }) => file));
    const unknown = changed.filter((file) => !known.has(file) && isOld(file, options.root) && canMatter(file));
    if (!unknown.length) return changed;
    console.log(
      `All tests run: none is known to use ${unknown.map((file) => relative(options.root, file)).join(', ')}`,
    );
    return [...changed, join(options.root, EVERYTHING)];
  }
}

/** A new file is reached from one that changed. */
function isOld(file: string, root: string): boolean {
  return execFileSync('git', ['ls-tree', '--name-only', 'HEAD', '--', relative(root, file)], { cwd: root }).length > 0;
}

/** Notes for people and mere types do nothing when the app runs. */
function canMatter(file: string): boolean {
  if (extname(file) === '.md') return false;
  if (!file.endsWith('.ts') || !existsSync(file)) return true;
  const tsconfigRaw = { compilerOptions: { verbatimModuleSyntax: true } };
  return transformSync(readFileSync(file, 'utf8'), { loader: 'ts', tsconfigRaw }).code.trim() !== '';
}
