import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { sentenceOf, type Notices } from './notices.ts';
import { isElementComment, type ElementComment } from './element-comments.ts';
import { isPictureMark, type PictureMark } from './picture-marks.ts';
import { saysTheSame } from './says-the-same.ts';
import { keepSent, readSent } from './sent-drafts.ts';
import { Store } from './store.ts';
import { forgetUnsaved, keepUnsaved, readUnsaved, restoreUnsaved, unsavedDraftsFile } from './unsaved-drafts.ts';

export interface DraftFile {
  path: string;
  name: string;
  mime: string;
  size?: number;
  /** What is drawn on this picture, which the message takes along as one with it. Only pictures that can be drawn on have any. */
  marks?: readonly PictureMark[];
}

/** A file, a folder, another conversation or a task of the thread's Assignment that the text names behind an @. */
export type DraftReference =
  | { kind: 'file' | 'directory'; word: string; path: string }
  | { kind: 'thread'; word: string; threadId: string; projectId: string; title: string }
  | { kind: 'task'; word: string; assignmentId: string; taskId: string };

/** The message that is replied to. */
export interface Answered {
  messageId: string;
  speakerName: string;
  excerpt: string;
  /** The conversation that it was said from, if not this one: the reply goes there. */
  projectId?: string;
  threadId?: string;
  title?: string;
}

/** What stands in a thread's composer and has not been sent. */
export interface Draft {
  text: string;
  files: readonly DraftFile[];
  references?: readonly DraftReference[];
  /** On elements of pages; their pins carry the places in this list. */
  comments?: readonly ElementComment[];
  /** One that is not added yet. Should the app die, it stands among the others. */
  comment?: ElementComment;
  /** An earlier message that goes, with everything after it, when this one is sent. */
  replaces?: string;
  /** What stood here before an earlier message was taken up again. It comes back. */
  before?: Draft;
  /** The answer that this one is about. */
  answers?: Answered;
  /** Of a message on its way: since when somebody was writing it. */
  begunAt?: number;
}

export const EMPTY_DRAFT: Draft = { text: '', files: [] };

/** An unsaved draft waits at most this long. */
const SAVE_MS = 1_000;
const RETRY_MS = 5_000;
/** What an agent looked up for a prompt to come is good for a little longer. */
const ANNOUNCE_MS = 20_000;
/** Who has not written for so long reads something else. */
const WRITES_ON_MS = 5 * 60_000;

/** A message on its way. It is saved with the draft until the conversation has it, under this id. */
interface SentDraft {
  id: string;
  draft: Draft;
}

interface DraftNews {
  json: string | null;
  drafting: boolean;
}

interface Entry {
  projectId: string;
  draft: Store<Draft>;
  sent: readonly SentDraft[];
  /** Messages that are on their way no more, which the main process has not been told. */
  settled: readonly string[];
  /** What the main process has or is being sent; absent while that is not known. */
  saved?: string | null;
  /** The words of it. */
  savedDraft?: Draft | undefined;
  /** The words that it has for sure while saves are on their way. */
  earlierDraft?: Draft | undefined;
  /** The newest that the main process has told. */
  news?: DraftNews;
  /** The page before this one wrote it, and may have saved it. */
  isFound?: boolean;
  /** How many saves are on their way. */
  saving: number;
  /** Settles with the last of them. */
  saves: Promise<void>;
  /** The last save failed, and the writer was told. */
  failing?: boolean;
  drafting: boolean;
  timer?: ReturnType<typeof setTimeout>;
  announcedAt?: number;
  /** Of what stood there before this page did, nobody knows it. */
  begunAt: number;
}

export class Drafts {
  /** What the window was left with when its browser ended is not known earlier. */
  readonly loaded: Promise<void>;
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #entries = new Map<string, Entry>();
  /** Of threads whose composer this page has not shown: what was written there since it read them. */
  readonly #unread = new Map<string, DraftNews>();
  readonly #unsavedFile = unsavedDraftsFile();
  #writtenAt = 0;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    this.#takeUnsaved();
    this.loaded = restoreUnsaved(this.#unsavedFile).then(() => this.#takeUnsaved());
    api.on('thread:draftUpdated', (_projectId, threadId, drafting, draftJson, isAlone = false) => {
      const entry = this.#entries.get(threadId);
      const json = draftJson ?? null;
      if (!entry) return void this.#unread.set(threadId, { json, drafting });
      entry.news = { json, drafting };
      this.#takeNews(entry);
      // The next save takes the place of what tells of them.
      if (isAlone) this.#takeLeft(threadId, entry, sentIn(json));
    });
    api.on('thread:deleted', ({ projectId, id }) => this.#forget(projectId, id));
    // When a page that is loaded again hides, nobody listens to it any more.
    addEventListener('beforeunload', () => void this.flush());
  }

  #takeUnsaved(): void {
    for (const { projectId, threadId, json, known, settled } of readUnsaved()) {
      if (this.#entries.has(threadId)) continue;
      const entry = this.#enter(projectId, threadId, json, settled);
      entry.savedDraft = readDraft(known);
      entry.isFound = true;
      this.#takeLeft(threadId, entry, sentIn(json));
      // What comes back to the composer is put into what the main process has by then.
      void this.#save(threadId, entry);
    }
  }

  /** Each save comes back as news. One that is on its way is newer than what they tell. */
  #takeNews(entry: Entry): void {
    const { news } = entry;
    if (!news || entry.timer || entry.saving > 0) return;
    delete entry.news;
    const { json, drafting } = news;
    // Other windows have messages of their own on the way.
    if (entry.saved !== undefined && saysTheSame(parseDraft(json), parseDraft(entry.saved))) return;
    entry.saved = json;
    entry.drafting = drafting;
    entry.savedDraft = parseDraft(json);
    entry.draft.set(entry.savedDraft);
  }

  /** Before words go out that nobody has just looked at: news that another window has written on, or sent them, may still be on its way. */
  async catchUp({ projectId, id }: Thread): Promise<void> {
    await this.flush(id);
    const entry = this.#entries.get(id);
    const before = entry?.draft.get();
    const now = await this.#api.invoke('thread:get', projectId, id).catch(() => null);
    // What was written here, or heard of, meanwhile is newer.
    if (!entry || !now || entry.draft.get() !== before) return;
    entry.news = { json: now.draftJson ?? null, drafting: now.drafting === true };
    this.#takeNews(entry);
  }

  /** Nobody else sends them any more. */
  #takeLeft(threadId: string, entry: Entry, sent: readonly SentDraft[]): void {
    const left = sent.filter(({ id }) => !entry.sent.some((own) => own.id === id));
    if (left.length === 0) return;
    entry.sent = [...entry.sent, ...left];
    // The draft that was saved last may be the beginning of such a message, which must not be sent with the next one.
    const begun = entry.draft.get();
    if (begun.text !== '' && left.some(({ draft }) => draft.text.startsWith(begun.text)))
      entry.draft.set(leftBehind(begun));
    void this.#recover(threadId, entry, left);
  }

  async #takeLeftOfOthers(threadId: string, entry: Entry, sent: readonly SentDraft[]): Promise<void> {
    if (await this.#api.invoke('app:isAlone').catch(() => false)) this.#takeLeft(threadId, entry, sent);
  }

  #forget(projectId: string, threadId: string): void {
    clearTimeout(this.#entries.get(threadId)?.timer);
    this.#entries.delete(threadId);
    this.#unread.delete(threadId);
    forgetUnsaved(projectId, threadId);
    this.#unsavedFile.update();
    keepSent(threadId, []);
  }

  of(thread: Thread): Store<Draft> {
    const known = this.#entries.get(thread.id);
    if (known) return known.draft;
    const { json, drafting } = this.#unread.get(thread.id) ?? {
      json: thread.draftJson ?? null,
      drafting: thread.drafting ?? false,
    };
    this.#unread.delete(thread.id);
    const entry = this.#enter(thread.projectId, thread.id, json);
    entry.saved = json;
    entry.drafting = drafting;
    const others = sentIn(json).filter(({ id }) => !entry.sent.some((own) => own.id === id));
    if (others.length > 0) void this.#takeLeftOfOthers(thread.id, entry, others);
    return entry.draft;
  }

  /** Whether something stands in the thread's composer, or is on its way from there. */
  holds({ id }: Thread): boolean {
    const entry = this.#entries.get(id);
    return entry !== undefined && (!isEmpty(entry.draft.get()) || entry.sent.length > 0);
  }

  /** Since when somebody writes what stands in the thread's composer, or has just left it. */
  begunAt({ id }: Thread): number {
    return this.#entries.get(id)?.begunAt ?? Date.now();
  }

  #enter(projectId: string, threadId: string, json: string | null, settled: readonly string[] = []): Entry {
    const draft = parseDraft(json);
    const entry: Entry = {
      projectId,
      draft: new Store(draft),
      sent: [],
      settled,
      savedDraft: draft,
      saving: 0,
      saves: Promise.resolve(),
      drafting: !isEmpty(draft),
      begunAt: 0,
    };
    this.#entries.set(threadId, entry);
    const left = readSentDrafts(readSent(threadId, sentIn(json))).filter(({ id }) => !settled.includes(id));
    this.#takeLeft(threadId, entry, left);
    return entry;
  }

  /** What was on its way when the app ended comes back, unless the conversation has it. */
  async #recover(threadId: string, entry: Entry, left: readonly SentDraft[]): Promise<void> {
    for (const { id, draft } of left.toReversed()) {
      const { projectId = entry.projectId, threadId: addressee = threadId } = draft.answers ?? {};
      const isThere = await this.#api.invoke('agent:hasMessage', projectId, addressee, id).catch(() => undefined);
      if (this.#entries.get(threadId) !== entry) return;
      if (isThere === undefined) {
        // Back in the composer it would be sent a second time, should the conversation have it.
        const rest = left.filter((each) => entry.sent.includes(each));
        setTimeout(() => void this.#recover(threadId, entry, rest), RETRY_MS);
        return;
      }
      const rest = entry.draft.get();
      const before = isEmpty(rest) ? rest.before : rest;
      // What a message had left behind may have been found as well.
      const isHere = [rest, rest.before].some((each) => saysTheSame(each, draft));
      if (!isThere && !isHere)
        entry.draft.set(
          draft.replaces ? { ...draft, ...(before && { before }) } : { ...rest, ...draft, ...joined(draft, rest) },
        );
      this.settle(threadId, id);
    }
  }

  /** Empties the composer for a message that leaves it, and answers it; until it is settled, a crash brings it back. */
  letGo(thread: Thread, id: string): Draft {
    const store = this.of(thread);
    const whole = store.get();
    const { before: _before, comment: _comment, ...draft } = whole;
    store.set(leftBehind(whole));
    delete this.#entries.get(thread.id)?.announcedAt;
    this.keepOnWay(thread, id, draft);
    return whole;
  }

  /** Until the message is settled, a crash brings it to the composer. */
  keepOnWay(thread: Thread, id: string, draft: Draft): void {
    this.of(thread);
    const entry = this.#entries.get(thread.id);
    if (!entry) return;
    entry.sent = [...entry.sent, { id, draft }];
    // What a full disk has refused before may stand there yet, or what it is about to refuse.
    const left = entry.draft.get();
    const known = surelySaved(entry);
    const isLeft = !isEmpty(left) && ![known, known?.before].some((each) => saysTheSame(each, left));
    keepSent(thread.id, isLeft ? [...entry.sent, { id: `${id}-left`, draft: left }] : entry.sent);
    this.#saveNow(thread.id, entry);
  }

  /** The message is in the conversation, or back in the composer. */
  settle(threadId: string, id: string): void {
    const entry = this.#entries.get(threadId);
    if (!entry) return;
    entry.sent = entry.sent.filter((each) => each.id !== id);
    entry.settled = [...entry.settled, id];
    this.#saveNow(threadId, entry);
  }

  /** What was sent comes back, in front of what stands here now; a crash on the way loses neither. False when it is too late. */
  async takeBack(thread: Thread, id: string, draft: Draft, release: () => Promise<boolean>): Promise<boolean> {
    const store = this.of(thread);
    this.keepOnWay(thread, id, draft);
    try {
      const isBack = await release();
      const now = store.get();
      if (isBack) store.set({ ...draft, ...now, ...joined(draft, now) });
      return isBack;
    } finally {
      this.settle(thread.id, id);
    }
  }

  #saveNow(threadId: string, entry: Entry): void {
    this.#keep(threadId, entry);
    void this.#save(threadId, entry);
  }

  /** For the page after this one, with what the main process is known to have. */
  #keep(threadId: string, entry: Entry): void {
    if (this.#entries.get(threadId) !== entry) return;
    const { projectId, settled } = entry;
    keepUnsaved({ projectId, threadId, json: jsonOf(entry), known: surelySaved(entry), settled });
  }

  /** Adds the files that the message doesn't have yet. To those who hear the window, it would be as empty as before. */
  attach(thread: Thread, files: readonly DraftFile[]): void {
    const now = this.of(thread).get();
    const fresh = files.filter(({ path }) => path && !now.files.some((each) => each.path === path));
    if (fresh.length === 0) return;
    this.change(thread, { ...now, files: [...now.files, ...fresh] });
    this.#notices.say(`Attached: ${fresh.map(({ name }) => name).join(', ')}.`);
  }

  /** Puts words below those that stand in the composer. Answers where they end. */
  add(thread: Thread, text: string): number {
    const now = this.of(thread).get();
    const next = { ...now, ...joined(now, { text, files: [] }) };
    this.change(thread, next);
    return next.text.length;
  }

  /** Words may come that were begun earlier. */
  change(thread: Thread, draft: Draft, begunAt = Date.now()): void {
    const store = this.of(thread);
    const before = store.get();
    const isTyped = draft.text !== before.text || draft.comment !== before.comment;
    store.set(draft);
    const entry = this.#entries.get(thread.id);
    if (!entry) return;
    this.#writtenAt = Date.now();
    // Whoever writes over the old words begins anew.
    const goesOn =
      before.text.trim() !== '' &&
      (draft.text.startsWith(before.text.slice(0, 2)) || draft.text.endsWith(before.text.slice(-2)));
    entry.begunAt = goesOn ? Math.min(entry.begunAt, begunAt) : begunAt;
    this.#keep(thread.id, entry);
    // Typing goes on. A comment or a file is added once.
    if (!isTyped || isEmpty(draft) === entry.drafting) void this.#save(thread.id, entry);
    else this.#saveIn(SAVE_MS, thread.id, entry);
    if (!isEmpty(draft)) this.#announce(thread, entry);
  }

  /** Whoever writes will send soon: the agent can get ready meanwhile. */
  #announce(thread: Thread, entry: Entry): void {
    const now = Date.now();
    if (
      !thread.settings?.harnessId ||
      isThreadBusyStatus(thread.status) ||
      now - (entry.announcedAt ?? 0) < ANNOUNCE_MS
    )
      return;
    entry.announcedAt = now;
    this.#api.invoke('agent:warmThreadSession', thread.projectId, thread.id).catch(() => undefined);
  }

  /** A turn has ended before somebody who was just writing: what comes next may be pasted, and sent at once. */
  expectNext({ projectId, id }: Thread): void {
    if (document.hasFocus() && Date.now() - this.#writtenAt < WRITES_ON_MS)
      this.#api.invoke('agent:warmThreadSession', projectId, id, true).catch(() => undefined);
  }

  /** Saves what is not saved yet, of one thread or of all. What is on its way may still fail, and is waited for. */
  async flush(threadId?: string): Promise<void> {
    const entries = [...this.#entries].filter(([id]) => threadId === undefined || id === threadId);
    await Promise.all(entries.map(([id, entry]) => (entry.timer ? this.#save(id, entry) : entry.saves)));
  }

  /** The threads whose drafts could not be saved. */
  unsaved(): string[] {
    return [...this.#entries].filter(([, { failing, draft }]) => failing && !isEmpty(draft.get())).map(([id]) => id);
  }

  #saveIn(ms: number, threadId: string, entry: Entry): void {
    entry.timer ??= setTimeout(() => void this.#save(threadId, entry), ms);
  }

  #save(threadId: string, entry: Entry): Promise<void> {
    entry.saves = Promise.all([entry.saves, this.#send(threadId, entry)]).then(() => undefined);
    return entry.saves;
  }

  async #send(threadId: string, entry: Entry): Promise<void> {
    clearTimeout(entry.timer);
    delete entry.timer;
    const json = jsonOf(entry);
    const draft = json === null ? EMPTY_DRAFT : entry.draft.get();
    const { sent, settled } = entry;
    entry.drafting = !isEmpty(draft);
    if (json === entry.saved && settled.length === 0) {
      // One that is on its way may still fail.
      if (entry.saving === 0) this.#forgetKept(threadId, entry);
      return;
    }
    const known = entry.savedDraft && JSON.stringify(entry.savedDraft);
    if (entry.saving === 0) entry.earlierDraft = entry.savedDraft;
    entry.saved = json;
    entry.savedDraft = draft;
    entry.saving++;
    try {
      const answer = this.#api.invoke('thread:setDraftState', entry.projectId, threadId, entry.drafting, json ?? '', {
        ...(known !== undefined && { known }),
        ...(entry.isFound && { isFound: true }),
        settled,
      });
      await this.#unsavedFile.during(answer);
    } catch (error) {
      return this.#retry(threadId, entry, error);
    } finally {
      entry.saving--;
    }
    entry.earlierDraft = draft;
    entry.savedDraft ??= draft;
    delete entry.isFound;
    entry.settled = entry.settled.filter((id) => !settled.includes(id));
    // The words may have been in the save before this one, which failed.
    const isWhole = entry.saved === json;
    if (isWhole && jsonOf(entry) === json) this.#forgetKept(threadId, entry);
    else {
      this.#keep(threadId, entry);
      // Only its writer has gone on.
      if (isWhole && entry.sent === sent) keepSent(threadId, sent, true);
    }
    if (entry.failing) this.#notices.dismiss(`draft-${threadId}`);
    entry.failing = false;
    this.#takeNews(entry);
  }

  /** The main process has it all. Until then, a message that came back to the composer is also kept where it was on its way. */
  #forgetKept(threadId: string, entry: Entry): void {
    forgetUnsaved(entry.projectId, threadId);
    this.#unsavedFile.update();
    keepSent(threadId, entry.sent, true);
  }

  #retry(threadId: string, entry: Entry, error: unknown): void {
    if (this.#entries.get(threadId) !== entry) return;
    delete entry.saved;
    delete entry.savedDraft;
    // With what was there before them all, the next save leaves alone what another window writes meanwhile.
    if (entry.saving === 1 && entry.earlierDraft) entry.savedDraft = entry.earlierDraft;
    this.#keep(threadId, entry);
    this.#saveIn(RETRY_MS, threadId, entry);
    if (entry.failing || isEmpty(entry.draft.get())) return;
    entry.failing = true;
    this.#notices.add({
      id: `draft-${threadId}`,
      kind: 'error',
      message: 'Your draft could not be saved. It is kept while this window is open, and saved as soon as that works.',
      details: sentenceOf(error),
    });
  }
}

/** The main process may yet fail to save what is on its way there. */
const surelySaved = ({ saving, earlierDraft, savedDraft }: Entry): Draft | undefined =>
  saving > 0 ? earlierDraft : savedDraft;

/** What stands in the composer once a message has left it. */
export const leftBehind = ({ before = EMPTY_DRAFT, comment }: Draft): Draft =>
  comment ? { ...before, comment } : before;

function jsonOf({ draft, sent }: Entry): string | null {
  if (sent.length > 0) return JSON.stringify({ ...draft.get(), sent });
  const { comment, replaces, answers, before } = draft.get();
  return isEmpty(draft.get()) && !comment && !replaces && !answers && !before ? null : JSON.stringify(draft.get());
}

/** Two drafts as one, which is about what the first was about. What else the last one replied to stands above its words. */
export function joined(first: Draft, last: Draft): Omit<Draft, 'before'> {
  const references = [...(first.references ?? []), ...(last.references ?? [])];
  const comments = [...(first.comments ?? []), ...(last.comments ?? [])];
  const { replaces, answers = last.answers } = first;
  const other = saysTheSame(last.answers, answers) ? undefined : last.answers?.excerpt.trim();
  return {
    text: [first.text, other && other.replace(/^/gm, '> '), last.text].filter(Boolean).join('\n\n'),
    files: [...first.files, ...last.files],
    ...(references.length > 0 && { references }),
    ...(comments.length > 0 && { comments }),
    ...(replaces && { replaces }),
    ...(answers && { answers }),
  };
}

export function isEmpty(draft: Draft): boolean {
  return draft.text === '' && draft.files.length === 0 && !draft.comments?.length;
}

export function parseDraft(json: string | null): Draft {
  if (!json) return EMPTY_DRAFT;
  try {
    return readDraft(JSON.parse(json)) ?? EMPTY_DRAFT;
  } catch {
    return EMPTY_DRAFT;
  }
}

function sentIn(json: string | null): SentDraft[] {
  const saved = parseJson(json ?? '{}');
  return readSentDrafts(isRecord(saved) && saved.sent);
}

function readSentDrafts(value: unknown): SentDraft[] {
  return (Array.isArray(value) ? value.filter(isRecord) : []).flatMap((each) => {
    const draft = readDraft(each.draft);
    return draft && typeof each.id === 'string' ? [{ id: each.id, draft }] : [];
  });
}

function readDraft(value: unknown): Draft | undefined {
  if (!isRecord(value) || typeof value.text !== 'string') return undefined;
  const before = readDraft(value.before);
  const comments = Array.isArray(value.comments) ? value.comments.filter(isElementComment) : [];
  const { comment } = value;
  const all = isElementComment(comment) ? [...comments.filter(({ id }) => id !== comment.id), comment] : comments;
  return {
    text: value.text,
    files: Array.isArray(value.files) ? value.files.filter(isDraftFile) : [],
    ...(Array.isArray(value.references) && { references: value.references.filter(isReference) }),
    ...(all.length > 0 && { comments: all }),
    ...(typeof value.replaces === 'string' && { replaces: value.replaces }),
    ...(isAnswered(value.answers) && { answers: value.answers }),
    ...(before && { before }),
  };
}

function isAnswered(value: unknown): value is Answered {
  return (
    isRecord(value) && [value.messageId, value.speakerName, value.excerpt].every((each) => typeof each === 'string')
  );
}

function isDraftFile(value: unknown): value is DraftFile {
  return (
    isRecord(value) &&
    typeof value.path === 'string' &&
    typeof value.name === 'string' &&
    typeof value.mime === 'string' &&
    (value.marks === undefined || (Array.isArray(value.marks) && value.marks.every(isPictureMark)))
  );
}

function isReference(value: unknown): value is DraftReference {
  if (!isRecord(value) || typeof value.word !== 'string') return false;
  const named = { thread: ['threadId', 'projectId', 'title'], task: ['assignmentId', 'taskId'] };
  const fields = value.kind === 'thread' || value.kind === 'task' ? named[value.kind] : ['path'];
  return fields.every((field) => typeof value[field] === 'string');
}
