import { count } from '../count.ts';
import type { Work } from '../types/work.ts';

const NAMED = 2;
const LONGEST = 60;
const FILES_NAMED = 3;

/** A turn owns the thread, whether it works or waits. */
export const isTurn = ({ kind }: Work): boolean => kind === 'agent' || kind === 'waiting';

/** The app stays without a window for as long as this goes on. */
export const outlastsWindow = ({ kind, endsWith }: Work): boolean => endsWith !== 'window' && kind !== 'waiting';

/** What would be lost with the app. */
export const endsWithApp = ({ endsWith }: Work): boolean => endsWith !== 'nothing';

/** The commands as the beginning of a sentence: they run. */
export const theyRun = (commands: readonly string[]): string =>
  `${quoted(commands)} still ${commands.length === 1 ? 'runs' : 'run'}`;

/** The projects where agents are at work, that with the most first. */
export const agentsByProject = (work: readonly Work[]): [project: string, agents: Work[]][] =>
  [
    ...Map.groupBy(
      work.filter(({ kind }) => kind === 'agent'),
      ({ projectName = '' }) => projectName,
    ),
  ].toSorted(([, one], [, other]) => other.length - one.length);

/** What goes on beside the agents. */
export function otherWork(work: readonly Work[], terminals = 'a terminal'): string[] {
  const phrase = (kind: Work['kind'], say: (names: string[]) => string): string[] => {
    const names = namesOf(work, kind);
    return names.length > 0 ? [say(names)] : [];
  };
  return [
    ...phrase('download', ({ length }) => `${count(length, 'download is', 'downloads are')} not finished`),
    ...phrase('film', ({ length }) => `${count(length, 'film is', 'films are')} being worked on`),
    ...phrase('dictation', ({ length }) => `${count(length, 'dictation is', 'dictations are')} not finished`),
    ...phrase('command', (commands) => `${theyRun(commands)} in ${terminals}`),
    ...phrase('server', (servers) => `${theyRun(servers)} in the background`),
  ];
}

/** The question before the app quits; empty where nothing would be lost or stand still. Some threads may wait for the user. */
export function quitWords(work: readonly Work[], waiting: readonly string[] = []): string {
  const ending = work.filter(endsWithApp);
  const [asking = [], working = []] = [true, false].map((waits) =>
    agentsByProject(ending.filter(({ threadId = '' }) => waiting.includes(threadId) === waits)),
  );
  const agentsIn = (projects: typeof asking, say: (agents: number) => string): string[] =>
    projects.length > 0
      ? [`${say(projects.flatMap(([, agents]) => agents).length)} in ${projects.map(([name]) => name).join(', ')}`]
      : [];
  const stopped = [
    ...agentsIn(working, (agents) => `${count(agents, 'agent is', 'agents are')} at work`),
    ...agentsIn(asking, (agents) => `${count(agents, 'agent waits', 'agents wait')} for your answer`),
    ...otherWork(ending),
  ].join(', and ');
  const answers = namesOf(ending, 'answer').length;
  const files = unsavedFiles(ending);
  const asksHere = work.filter((each) => each.asksHere && !waiting.includes(each.threadId ?? '')).length;
  return sentences(
    answers > 0 &&
      `${count(answers, 'answer is', 'answers are')} not saved yet, and quitting loses ${answers === 1 ? 'it' : 'them'}.`,
    stopped && `${stopped}. Quitting stops that.`,
    files && `${files}. Quitting loses what you changed there.`,
    asksHere > 0 &&
      `${count(asksHere, 'agent works on another machine and stands', 'agents work on other machines and stand')} still there as soon as this computer has to say what ${asksHere === 1 ? 'it' : 'they'} may do.`,
    keptWords(work),
  );
}

/** The question before the window closes, where the app goes on without it. Some threads may wait for the user. */
export function closeWords(work: readonly Work[], waiting: readonly string[] = []): string {
  const ending = work.filter(({ endsWith }) => endsWith === 'window');
  const files = unsavedFiles(ending);
  return sentences(
    waiting.length > 0 && `${waiting.length === 1 ? 'One agent waits' : `${waiting.length} agents wait`} for you.`,
    goingOnWords(work, waiting),
    'The browser, previews and terminals of this window end.',
    ...otherWork(ending).map((phrase) => `${phrase}: that is stopped.`),
    files && `${files}: that is lost.`,
    keptWords(work),
  );
}

/** Of files that somebody asked to save, and whose disk or machine has not taken them. */
function keptWords(work: readonly Work[]): string {
  const files = unsavedFiles(work.filter((each) => !endsWithApp(each)));
  return files && `${files} yet. What you changed there is kept for next time.`;
}

function goingOnWords(work: readonly Work[], waiting: readonly string[]): string | false {
  const hasAgents = work.some(({ kind, threadId = '' }) => kind === 'agent' && !waiting.includes(threadId));
  const others = work.filter(({ kind, endsWith }) => endsWith === 'app' && kind !== 'agent' && kind !== 'answer');
  const commands = [...namesOf(others, 'command'), ...namesOf(others, 'server')];
  const [downloads, films] = [namesOf(others, 'download').length, namesOf(others, 'film').length];
  const named = [
    commands.length > 0 && quoted(commands),
    downloads > 0 && count(downloads, 'download'),
    films > 0 && `the work on ${count(films, 'film')}`,
  ]
    .filter((each) => each !== false)
    .join(' and ');
  const isOne = others.length === 1;
  if (hasAgents)
    return `${waiting.length > 0 ? 'The others' : 'Agents'} go on with their work${named && `, and so ${isOne ? 'does' : 'do'} ${named}`}.`;
  if (named) return `${named[0]?.toUpperCase()}${named.slice(1)} ${isOne ? 'goes' : 'go'} on.`;
  return waiting.length === 0 && 'No agent is at work.';
}

/** What an update waits for, as the end of a sentence. */
export function updateWords(work: readonly Work[]): string {
  const say = (kind: Work['kind'], words: (number: number) => string): string | false => {
    const { length } = namesOf(work.filter(endsWithApp), kind);
    return length > 0 && words(length);
  };
  const parts = [
    say('agent', (number) => count(number, 'agent')),
    say('dictation', () => 'your dictation'),
    say('download', (number) => count(number, 'download')),
    say('film', () => 'work on a film'),
    say('command', (number) => `${count(number, 'command')} in a terminal`),
    say('server', (number) => `${count(number, 'command')} in the background`),
    say('answer', (number) => count(number, 'unsaved answer')),
    say('file', (number) => count(number, 'unsaved file')),
  ];
  return parts.filter((each) => each !== false).join(' and ') || 'running work';
}

/** What ends with the threads that are deleted, a sentence each. */
export function deletionWords(work: readonly Work[]): string[] {
  const agents = new Set(work.filter(isTurn).map(({ threadId }) => threadId)).size;
  return [
    ...(agents > 0 ? [`${agents === 1 ? 'An agent is' : `${agents} agents are`} at work there`] : []),
    ...otherWork(work, 'its terminals'),
  ].map((phrase) => `${phrase}: that is stopped.`);
}

/** Why what they belong to can't be archived now. */
export const archiveRefusal = (work: readonly Work[]): string | undefined =>
  work.some(isTurn) ? 'Stop active work before archiving this item' : undefined;

/** Why the place where it is done must stay as it is. */
export function placeRefusal(work: readonly Work[], place: string): string | undefined {
  const turn = work.find(isTurn);
  return turn && `“${turn.name}” is at work in ${place}, so nothing was changed. Stop it first`;
}

const namesOf = (work: readonly Work[], kind: Work['kind']): string[] =>
  work.filter((each) => each.kind === kind).map(({ name }) => name);

const sentences = (...all: (string | false)[]): string => all.filter(Boolean).join(' ');

function quoted(commands: readonly string[]): string {
  const named = commands
    .slice(0, NAMED)
    .map((command) => `“${command.length > LONGEST ? `${command.slice(0, LONGEST - 1)}…` : command}”`);
  const more = commands.length - named.length;
  return more > 0 ? `${named.join(', ')} and ${more} more` : named.join(' and ');
}

function unsavedFiles(work: readonly Work[]): string {
  const files = namesOf(work, 'file');
  if (files.length === 0) return '';
  const named = `${files.slice(0, FILES_NAMED).join(', ')}${files.length > FILES_NAMED ? ' and more' : ''}`;
  return `${named} ${files.length === 1 ? 'is' : 'are'} not saved`;
}
