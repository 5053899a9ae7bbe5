/**
 * Refusals for shell commands that would go around what the app itself runs for agents. Each function stands alone, so
 * that its text can be carried into a harness's own process.
 */

type ToolInput = Readonly<Record<string, unknown>>;

/** The app manages the cursor session of the computer-use driver. */
export function unmanagedCuaShellReason(toolName: string, input: ToolInput): string | undefined {
  // `undefined` lets the call go ahead, and a string is the reason for refusing it. The other two
  // guards answer in the same way.
  if (!['bash', 'powershell', 'cmd'].includes(toolName)) return undefined;
  const command = typeof input['command'] === 'string' ? input['command'] : '';
  // The name may be followed by closing quotes and then by a space or a comma, so both
  // `"cua-driver.exe" call` and the argument list `"cua-driver", "mcp"` match. `cua-driver
  // --version` does not.
  const isDirect = /\bcua-driver(?:\.exe)?["'`]*(?:\s+|\s*,\s*["'`]*)(?:call|mcp|serve|cursor)\b/i.test(command);
  // A script may keep the name in a variable, far from the call that starts it. So three signs are
  // needed together, wherever they stand: the name, a call that launches a process, and a quoted
  // subcommand, as in `p = 'cua-driver'; subprocess.run([p, 'call'])`.
  const isScripted =
    /\bcua-driver(?:\.exe)?\b/i.test(command) &&
    /\b(?:subprocess\.(?:run|Popen|call|check_call|check_output)|spawn|execFile|execSync)\s*\(/.test(command) &&
    /(["'])(?:call|mcp|serve|cursor)\1/.test(command);
  if (!isDirect && !isScripted) return undefined;
  return 'Not executed: direct cua-driver automation bypasses the app-owned cursor session and cleanup. Use the app-managed computer-use utility or native computer-use tools. Reuse its session; do not create helper scripts or random session names. If unavailable, report the blocker.';
}

/** The app knows which process belongs to which agent; a shell does not. */
export function unmanagedProcessKillReason(
  toolName: string,
  input: ToolInput,
  cwd = process.cwd(),
): string | undefined {
  const REFUSAL =
    'Not executed: stopping processes from the shell can end what belongs to the user, the app or another agent. List your processes with tdl_process_list and stop them with tdl_process_stop.';
  const STOPS = new Set(['kill', 'pkill', 'killall', 'taskkill', 'stop-process']);
  // These run the program named in their arguments, so `stopsInWords` steps over them to find the
  // one that counts.
  const WRAPPERS = new Set([
    'env',
    'timeout',
    'sudo',
    'doas',
    'nohup',
    'nice',
    'ionice',
    'setsid',
    'stdbuf',
    'time',
    'command',
    'builtin',
    'exec',
    'xargs',
    'busybox',
    'chrt',
    'taskset',
  ]);
  // Options whose value is the next word, in one list for all wrappers. Without it, the `5` of
  // `nice -n 5 kill 12` would be taken for the program.
  const VALUE_OPTIONS = new Set([
    '-u',
    '-n',
    '-c',
    '-k',
    '-s',
    '-g',
    '-I',
    '-P',
    '-L',
    '-d',
    '-p',
    '-o',
    '-e',
    '-i',
    '-C',
    '-S',
  ]);
  const BEFORE_COMMAND = /^(?:if|elif|then|else|while|until|do|coproc|!|\{|\w+=.*)$/s;
  const RUNNERS = /^(?:(?:ba|z|da|k|fi)?sh|node|deno|bun|tsx|python[\d.]*|ruby|perl|php|pwsh|powershell|cmd|eval)$/;
  const KILL_CALL =
    /\b(?:process\.kill|os\.kill(?:pg)?|Process\.kill|posix_kill|psutil\.Process\([^)]*\)\.(?:kill|terminate))\s*\(/;
  // A cheap test before a text is parsed; a match alone refuses nothing.
  const NAMED_STOP = /\b(?:kill|pkill|killall|taskkill|stop-process)\b/i;
  const SCRATCH_SCRIPT = /(?:^|[\\/])\.tdl[\\/].*\.(?:[cm]?[jt]sx?|sh|bash|zsh|py|rb|pl|php|ps1)$/i;
  const MOST_READ = 200_000;
  // Bounds the recursion between `stopsInWords` and `stopsInScript`. What is nested deeper counts
  // as a stop, not as harmless.
  const DEEPEST = 4;

  // `/usr/bin/Kill.EXE` becomes `kill`.
  const programOf = (word: string): string => (word.split(/[\\/]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '');

  // Splits a script into commands and their words. The text of substitutions goes into `nested`
  // unparsed, and `stopsInScript` calls this again for each of them.
  const tokenise = (script: string): { commands: string[][]; nested: string[] } => {
    const commands: string[][] = [];
    const nested: string[] = [];
    let words: string[] = [];
    // `undefined` means that no word has begun, while an empty string is a word, such as the
    // argument `""`. Were they the same, empty arguments would vanish and later words would move
    // up.
    let word: string | undefined;
    let quote = '';
    const endWord = () => {
      if (word !== undefined) words.push(word);
      word = undefined;
    };
    const endCommand = () => {
      endWord();
      if (words.length > 0) commands.push(words);
      words = [];
    };
    for (let at = 0; at < script.length; at += 1) {
      const sign = script.charAt(at);
      // Single quotes come first because nothing inside them is special. Double quotes are handled
      // only after the backslash and the substitutions, which keep their meaning there.
      if (quote === "'") {
        if (sign === quote) quote = '';
        else word = (word ?? '') + sign;
      } else if (sign === '\\') {
        // Moves on to the escaped sign and takes it literally, so `\kill` is read as `kill`.
        word = (word ?? '') + script.charAt((at += 1));
      } else if (sign === '`') {
        const end = script.indexOf('`', at + 1);
        if (end > 0) {
          nested.push(script.slice(at + 1, end));
          at = end;
        }
        word ??= '';
      } else if (sign === '$' && script[at + 1] === '(') {
        // Counts parentheses to find the matching one: `$(echo $(pidof x))` yields `echo $(pidof
        // x)`, and the inner one is found when that text is parsed. Without a match, the text runs
        // to the end of the script.
        let end = at + 2;
        for (let open = 1; end < script.length; end += 1) {
          if (script[end] === '(') open += 1;
          else if (script[end] === ')' && (open -= 1) === 0) break;
        }
        nested.push(script.slice(at + 2, end));
        at = end;
        word ??= '';
      } else if (quote) {
        if (sign === quote) quote = '';
        else word = (word ?? '') + sign;
      } else if (sign === '"' || sign === "'") {
        quote = sign;
        word ??= '';
      } else if (sign === '#' && word === undefined) {
        const end = script.indexOf('\n', at);
        if (end < 0) break;
        // Stops one short, so that the loop still sees the line break and ends the command there.
        at = end - 1;
      } else if (/[\n;&|()]/.test(sign)) endCommand();
      else if (/[ \t\r]/.test(sign)) endWord();
      else word = (word ?? '') + sign;
    }
    endCommand();
    return { commands, nested };
  };

  // The module is fetched here because an import at the top would not travel with the function's
  // text.
  const readScratch = (path: string): string => {
    const files = process.getBuiltinModule('node:fs');
    for (const candidate of [path, `${cwd}/${path}`]) {
      try {
        return files.readFileSync(candidate, 'utf8').slice(0, MOST_READ);
      } catch {
        // It may lie in the other place.
      }
    }
    return '';
  };

  const stopsInWords = (words: readonly string[], depth: number): boolean => {
    if (depth > DEEPEST) return true;
    let at = 0;
    while (BEFORE_COMMAND.test(words[at] ?? '')) at += 1;
    // `sudo -n kill 12` makes the loop below skip `kill` as the value of `-n`. The skipped words
    // are therefore looked at again from here.
    const start = at;
    // Wrappers may be stacked: in `sudo -u root nice -n 5 kill 12` two rounds skip six words, and
    // `kill` is the head.
    while (WRAPPERS.has(programOf(words[at] ?? ''))) {
      const wrapper = programOf(words[at] ?? '');
      at += 1;
      // It only tells where a program lies.
      if (wrapper === 'command' && /^-[vV]/.test(words[at] ?? '')) return false;
      while (words[at]?.startsWith('-') || (wrapper === 'env' && /^\w+=/.test(words[at] ?? ''))) {
        const option = words[at] ?? '';
        at += VALUE_OPTIONS.has(option.slice(0, 2)) && option.length === 2 ? 2 : 1;
      }
      // Its first operand is the duration, as in `timeout 5 kill 12`.
      if (wrapper === 'timeout') at += 1;
    }
    const head = programOf(words[at] ?? '');
    const rest = words.slice(at + 1);
    // `kill -l` only lists signals and `kill -0` only asks whether a process exists, so neither is
    // a stop.
    if (STOPS.has(head))
      return !(head === 'kill' && rest.some((word) => ['-l', '-L', '-0', '--list', '--signal=0'].includes(word)));
    if (head === 'fuser' && rest.some((word) => /^-[a-z]*k[a-z]*$/i.test(word))) return true;
    // What looks like the value of a wrapper's option may be its program, and not the name of a signal.
    if (words.slice(start, at).some((word) => word !== word.toUpperCase() && STOPS.has(programOf(word)))) return true;
    // `find` runs what follows these, so the rest is judged as a command of its own.
    const action = words.findIndex((word) => ['-exec', '-execdir', '-ok', '-okdir'].includes(word));
    if (action >= 0 && stopsInWords(words.slice(action + 1), depth + 1)) return true;
    return (
      RUNNERS.test(head) &&
      rest.some((word) => {
        if (SCRATCH_SCRIPT.test(word)) {
          const text = readScratch(word);
          if (KILL_CALL.test(text) || (NAMED_STOP.test(text) && stopsInScript(text, depth + 1))) return true;
        }
        // Code given inline, as in `bash -c "kill 12"`. A word without a space or separator, like
        // the argument in `node kill`, is not taken for a script.
        return KILL_CALL.test(word) || (NAMED_STOP.test(word) && /[ ;&|]/.test(word) && stopsInScript(word, depth + 1));
      })
    );
  };

  // Takes the bodies of here-documents out first, since their lines are input and not commands,
  // and then judges the commands and substitutions that remain.
  const stopsInScript = (script: string, depth: number): boolean => {
    if (depth > DEEPEST) return true;
    const lines = script.split('\n');
    const kept: string[] = [];
    for (let at = 0; at < lines.length; at += 1) {
      const line = lines[at] ?? '';
      kept.push(line);
      // Matches `<<EOF` and `<<-'EOF'`, but not the here-string `<<<`.
      const delimiter = /(?:^|[^<])<<-?\s*(["']?)([A-Za-z_][\w.-]*)\1/.exec(line)?.[2];
      const end =
        delimiter === undefined ? -1 : lines.findIndex((each, index) => index > at && each.trim() === delimiter);
      if (end < 0) continue;
      // The body matters only when a runner receives it: `bash <<EOF` executes its lines, while
      // `cat <<EOF` merely prints them.
      const body = lines.slice(at + 1, end).join('\n');
      if (
        RUNNERS.test(programOf(tokenise(line).commands[0]?.[0] ?? '')) &&
        (KILL_CALL.test(body) || stopsInScript(body, depth + 1))
      )
        return true;
      // Goes on after the closing delimiter, so that no line of the body is kept as a command.
      at = end;
    }
    const { commands, nested } = tokenise(kept.join('\n'));
    return (
      nested.some((text) => stopsInScript(text, depth + 1)) || commands.some((words) => stopsInWords(words, depth))
    );
  };

  if (!/^(?:bash|shell|powershell|cmd)$/i.test(toolName) || typeof input['command'] !== 'string') return undefined;
  return stopsInScript(input['command'], 0) ? REFUSAL : undefined;
}

/** Agents share the app's browser with the user, who sees what they do there. */
export function unmanagedBrowserShellReason(
  toolName: string,
  input: ToolInput,
  cwd = process.cwd(),
): string | undefined {
  const REFUSAL =
    'Not executed: this starts or drives a browser of its own. Use the in-app browser, where the user can see and help.';
  const BROWSERS =
    /^(?:chromium(?:-browser)?|google-chrome(?:-stable)?|chrome|chrome-headless-shell|headless_shell|playwright|puppeteer)(?:\.exe)?$/i;
  const WRAPPERS = /^(?:sudo|env|timeout|nohup|nice|setsid|exec|command|time|xvfb-run)$/;
  // For these the program is an argument: `npx -y playwright test` runs `playwright`.
  const PACKAGE_RUNNERS = /^(?:npx|bunx|pnpx|npm|pnpm|yarn|bun)$/i;
  const DRIVES =
    /(?:require\(|from\s+|import\s*\(?\s*)["'](?:playwright|puppeteer)[\w/-]*["']|from\s+playwright|import\s+playwright|--remote-debugging-p(?:ort|ipe)|connectOverCDP|chrome-headless-shell/;
  const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb|pl|php|ps1)$/i;

  const readScript = (word: string): string => {
    const files = process.getBuiltinModule('node:fs');
    for (const path of [word, `${cwd}/${word}`, `${cwd}\\${word}`]) {
      try {
        return files.readFileSync(path, 'utf8');
      } catch {
        // It may lie in another place.
      }
    }
    return '';
  };

  // Splits like `tokenise` above, but remembers which words had quotes, since inline code is
  // recognised by them below.
  const commandsOf = (script: string): { text: string; quoted: boolean }[][] => {
    const commands: { text: string; quoted: boolean }[][] = [[]];
    let word: { text: string; quoted: boolean } | undefined;
    let quote = '';
    // Once any part of a word was quoted, the whole word is: `a"b"c` becomes `abc`, quoted.
    const add = (text: string, quoted = false) => {
      word = { text: (word?.text ?? '') + text, quoted: quoted || word?.quoted === true };
    };
    const endWord = () => {
      if (word) commands.at(-1)?.push(word);
      word = undefined;
    };
    for (let at = 0; at < script.length; at += 1) {
      const sign = script.charAt(at);
      if (sign === '\\' && quote !== "'") add(script.charAt((at += 1)));
      else if (quote) {
        if (sign === quote) quote = '';
        else add(sign);
      } else if (/["'`]/.test(sign)) {
        quote = sign;
        add('', true);
      } else if (/[\n;&|()]/.test(sign)) {
        endWord();
        commands.push([]);
      } else if (/[ \t\r]/.test(sign)) endWord();
      else add(sign);
    }
    endWord();
    return commands;
  };

  if (!/^(?:bash|shell|powershell|cmd)$/i.test(toolName) || typeof input['command'] !== 'string') return undefined;
  const drives = commandsOf(input['command']).some((words) => {
    const names = words.filter(({ text }) => !/^\w+=/.test(text)).map(({ text }) => text.split(/[\\/]/).at(-1) ?? '');
    // `command -v` only tells whether there is one.
    while (WRAPPERS.test(names[0] ?? '') && !/^command -[vV]$/.test(names.slice(0, 2).join(' '))) {
      names.shift();
      // Drops the options and durations of a wrapper: `30` in `timeout 30 chromium`, and both
      // words of `-u bob` after `sudo`.
      while (/^(?:-|[\d.]+[smhd]?$)/.test(names[0] ?? '')) names.splice(0, /^-[ukns]$/.test(names[0] ?? '') ? 2 : 1);
    }
    const [head = '', ...rest] = names;
    const program = PACKAGE_RUNNERS.test(head)
      ? rest.find((name) => !name.startsWith('-') && !/^(?:exec|x|dlx)$/.test(name))
      : head;
    // Installing one, or reading about it, starts no browser.
    if (BROWSERS.test(program ?? ''))
      return !rest.some((name) => /^(?:--version|--help|install(?:-deps)?)$/.test(name));
    if (!/^(?:node|deno|bun|tsx|python[\d.]*|ruby|perl|php|pwsh|powershell)(?:\.exe)?$/i.test(head)) return false;
    // Reads `words` and not `names`, which have lost the quotes and the folders of paths. `node -e
    // "require('playwright')"` is caught by its quoted text, `node a.js` by what the file holds.
    return words.some(
      ({ text, quoted }) => (quoted && DRIVES.test(text)) || (SCRIPT.test(text) && DRIVES.test(readScript(text))),
    );
  });
  return drives ? REFUSAL : undefined;
}
