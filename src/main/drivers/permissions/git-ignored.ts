import { isWithinDirectory, parentPath, resolvePath } from '../../../lib/path-text.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { globMatcher } from '../../../lib/glob-matcher.ts';

interface Rule {
  /** Git keeps the file after all. */
  keeps: boolean;
  names(path: string): boolean;
}

/** Nobody writes longer ones. */
const MAX_RULE = 200;

/** Tells whether git keeps no version of what lies there, or of a folder around it, by the rules that lie in the project. */
export function gitIgnoreMatcher(root: string, files: Pick<PolicyFiles, 'read'>): (path: string) => boolean {
  const known = new Map<string, Rule[]>();
  const rulesIn = (file: string): Rule[] => {
    const rules = known.get(file) ?? readRules(files.read(file));
    known.set(file, rules);
    return rules;
  };
  /** The last one that names a path counts, and rules beside it count more than those above. */
  const ruleFor = (path: string): Rule | undefined => {
    for (let folder = parentPath(path); ; folder = parentPath(folder)) {
      const isRoot = folder === root;
      const rules = [
        ...(isRoot ? rulesIn(resolvePath(root, '.git/info/exclude')) : []),
        ...rulesIn(resolvePath(folder, '.gitignore')),
      ];
      const found = rules.findLast((rule) => rule.names(path.slice(folder.length + 1)));
      if (found !== undefined || isRoot) return found;
    }
  };
  const isIgnored = (path: string): boolean =>
    path !== root && isWithinDirectory(root, path) && (isIgnored(parentPath(path)) || ruleFor(path)?.keeps === false);
  return isIgnored;
}

function readRules(text = ''): Rule[] {
  return text.split('\n').flatMap((line) => {
    const rule = line.trim();
    if (rule === '' || rule.startsWith('#') || rule.length > MAX_RULE) return [];
    const plain = rule.replace(/^!/, '').replace(/\/\*{0,2}$/, '');
    // With a slash before its end, a rule holds for that place alone.
    const names = globMatcher(plain.includes('/') ? plain.replace(/^\//, '') : `**/${plain}`);
    return { keeps: rule.startsWith('!'), names };
  });
}
