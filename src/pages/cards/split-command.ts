/** Anything that makes a command more than a row of simple steps. */
const COMPOUND = /[`(){}]|<<|\|\||\\\n|(^|[\s;&])(if|for|while|until|case|function|do|then)\s/;

/** The steps of a command line, each as it stands there. What can't be split with certainty stays whole. */
export function splitCommand(command: string): string[] {
  const whole = command.trim();
  const steps: string[] = [];
  let step = '';
  let quote = '';
  for (let at = 0; at < whole.length; at += 1) {
    const character = whole.charAt(at);
    if (quote) {
      if (character === quote) quote = '';
      else if (character === '\\' && quote === '"') step += whole.charAt(at++);
    } else if (character === '\'' || character === '"') quote = character;
    else if (character === '\\') step += whole.charAt(at++);
    else if (character === ';' || character === '\n' || whole.startsWith('&&', at)) {
      steps.push(step);
      step = '';
      if (character === '&') at += 1;
      continue;
    }
    step += whole.charAt(at);
  }
  steps.push(step);
  return quote || COMPOUND.test(withoutQuoted(whole)) ? [whole] : steps.map(each => each.trim()).filter(Boolean);
}

const withoutQuoted = (command: string): string => command.replace(/'[^']*'/g, '\'\'').replace(/"(?:\\.|[^"\\$`])*"/g, '""');
