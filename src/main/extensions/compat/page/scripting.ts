/*
 * Applies the user's site rules to `chrome.scripting`. Registered and updated content scripts get
 * their patterns rewritten before the engine sees them, while direct injections are checked
 * against the host that the tab shows at that moment. Without rules in the manifest, or without
 * the interface, nothing is replaced.
 */
import { SITE_RULES_KEY } from '../../../../lib/extensions/compatibility.ts';
import { extensionRunsOnHost, type SiteRules, sitesUnderRules } from '../../../../lib/extensions/site-rules.ts';
import { asynchronous, type Callable, type Namespace, supply } from './interfaces.ts';

interface Script {
  readonly matches?: readonly string[];
  readonly excludeMatches?: readonly string[];
}

interface Injection {
  readonly target: { readonly tabId: number };
}

/** A script must match something, and nobody has this site. */
const NOWHERE = ['*://nowhere.invalid/*'];

/** The engine knows the user's rules for sites only for the scripts of the manifest. */
export function supplyScripting(): void {
  const scripting = chrome['scripting'] as Namespace | undefined;
  const rules = chrome.runtime.getManifest()[SITE_RULES_KEY] as SiteRules | undefined;
  if (!scripting || !rules) return;
  const replace = (name: string, make: (native: Callable) => Callable): void =>
    supply(scripting, name, make((scripting[name] as Callable).bind(scripting)));

  const underRules = (script: Script): Script => {
    const sites = { matches: script.matches ?? [], excluded: script.excludeMatches ?? [] };
    const { matches, excluded } = sitesUnderRules(sites, rules);
    // Just the lists that the script brought are written back. An empty `matches` after the rules
    // becomes NOWHERE, as the engine would refuse an empty one.
    return {
      ...script,
      ...(script.matches && { matches: matches.length > 0 ? matches : NOWHERE }),
      ...(script.excludeMatches && { excludeMatches: excluded }),
    };
  };
  // The empty `excludeMatches` makes `underRules` fill in the excluded sites even for a script
  // that names none; a list of its own takes its place.
  replace(
    'registerContentScripts',
    (native) =>
      (scripts, ...rest) =>
        native(
          (scripts as Script[]).map((script) => underRules({ excludeMatches: [], ...script })),
          ...rest,
        ),
  );
  // What a change leaves out stays as it was registered.
  replace(
    'updateContentScripts',
    (native) =>
      (scripts, ...rest) =>
        native((scripts as Script[]).map(underRules), ...rest),
  );
  for (const name of ['executeScript', 'insertCSS'])
    replace(name, (native) =>
      asynchronous(async (injection: Injection) => {
        // A tab without a visible address gives an empty string, which does not parse, so the
        // rules are asked about a null host.
        const { url = '' } = await chrome.tabs.get(injection.target.tabId);
        if (extensionRunsOnHost(rules, URL.parse(url)?.hostname ?? null)) return native(injection);
        throw new Error('The user does not want this extension on that page');
      }),
    );
}
