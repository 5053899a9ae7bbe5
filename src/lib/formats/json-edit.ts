interface Member {
  key: string;
  start: number;
  end: number;
  value: number;
}

/** The document without one member, every other character as it was. The text must be valid JSON. */
export function removeJsonMember(text: string, path: readonly string[]): string {
  const parents = path.slice(0, -1);
  let at = skipSpace(text, 0);
  for (const key of parents) {
    const parent = membersOf(text, at).findLast((member) => member.key === key);
    if (!parent) return text;
    at = parent.value;
  }
  const members = membersOf(text, at);
  const index = members.findLastIndex(({ key }) => key === path.at(-1));
  const [previous, member, next] = [members[index - 1], members[index], members[index + 1]];
  if (!member) return text;
  // One of the commas around it goes with it.
  if (next) return text.slice(0, member.start) + text.slice(next.start);
  return text.slice(0, previous?.end ?? member.start) + text.slice(member.end);
}

/** The members of the object that begins here; none when it is something else. */
function membersOf(text: string, start: number): Member[] {
  const members: Member[] = [];
  if (text[start] !== '{') return members;
  for (let at = skipSpace(text, start + 1); text[at] === '"'; at = skipSpace(text, at + 1)) {
    const keyEnd = valueEnd(text, at);
    const value = skipSpace(text, skipSpace(text, keyEnd) + 1);
    const end = valueEnd(text, value);
    members.push({ key: String(JSON.parse(text.slice(at, keyEnd))), start: at, end, value });
    at = skipSpace(text, end);
    if (text[at] !== ',') break;
  }
  return members;
}

function valueEnd(text: string, start: number): number {
  let depth = 0;
  for (let at = start; at < text.length; at++) {
    const character = text[at] ?? '';
    if (character === '"') {
      for (at++; text[at] !== '"'; at++) if (text[at] === '\\') at++;
      if (depth === 0) return at + 1;
    } else if ('{['.includes(character)) {
      depth++;
    } else if ('}]'.includes(character)) {
      // A number or a word ends before the bracket around it.
      if (depth === 0) return at;
      if (--depth === 0) return at + 1;
    } else if (depth === 0 && /[\s,]/.test(character)) {
      return at;
    }
  }
  return text.length;
}

function skipSpace(text: string, at: number): number {
  let next = at;
  while (/\s/.test(text[next] ?? '')) next++;
  return next;
}
