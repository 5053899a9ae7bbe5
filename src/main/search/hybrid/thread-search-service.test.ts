/*
 * Runs ThreadSearchService on the database of the test conversations and checks both what is found
 * and in which order. Each test gets its own conversations from fixture, adds threads and mostly
 * compares hits as short strings of kind and thread id. The ranking by meaning is played by a
 * provider set on the service: without one, or when it fails or takes too long, the answer holds
 * keyword hits only and semantic is false.
 */
import { expect, test, vi } from 'vitest';
import type { ThreadSearchHit } from '../../../lib/types/thread-search.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { testConversations } from '../test-conversations.ts';
import { ThreadSearchService } from './thread-search-service.ts';

async function fixture() {
  const conversations = await testConversations();
  const { database } = conversations;
  const search = new ThreadSearchService({
    database,
    repo: new ThreadRepo(database),
    log: { dev: () => {}, info: () => {}, error: () => {} },
  });
  return { ...conversations, search };
}

const found = (hits: readonly ThreadSearchHit[]) => hits.map(({ kind, thread }) => `${kind} ${thread.id}`);

test('titles lead, then what was typed, then what is about it, then scattered words', async () => {
  using it = await fixture();
  it.addThread('compost heap', 'How long does it take?');
  it.addThread('typed', 'About the compost heap behind the shed');
  it.addThread('scattered', 'The heap of invoices, and some compost bags');
  it.addThread('meant', 'Rotting leaves');
  it.addThread('archived', 'Leaves');
  it.database.run("UPDATE threads SET archived = 1 WHERE id = 'archived'");

  // No provider is set yet, so only the words count: 'meant' and 'archived' share none with the
  // query. The order is not looked at here, hence the sorting.
  const words = await it.search.searchWithIntent('compost heap');
  expect(words.semantic).toBe(false);
  expect(words.results.map(({ thread }) => thread.id).toSorted()).toEqual(['compost heap', 'scattered', 'typed']);

  // The provider also names an archived thread, which must not come up, and one that its title has
  // already found, which must not come twice.
  const matches = ['archived', 'scattered', 'meant', 'compost heap'].map((threadId) => ({ threadId, score: 0.9 }));
  it.search.setIntentProvider(() => Promise.resolve(matches));
  // 'typed' holds the query as a phrase and goes before what the provider names. 'scattered' has
  // both words apart, so it is listed by its intent hit, which comes before the rest of the
  // keyword hits.
  const merged = ['title compost heap', 'message typed', 'intent scattered', 'intent meant'];
  const answer = await it.search.searchWithIntent(' compost heap ');
  expect([found(answer.results), answer.semantic]).toEqual([merged, true]);
  const later = vi.fn<(hits: ThreadSearchHit[]) => void>();
  // Gives the keyword hits at once; the merged ones follow through the callback.
  expect(await it.search.searchWithDeferredIntent('compost heap', {}, later)).toEqual(words.results);
  await vi.waitFor(() => expect(later).toHaveBeenCalledOnce());
  expect(found(later.mock.calls[0]?.[0] ?? [])).toEqual(merged);

  const outOfScope = await it.search.searchWithIntent('compost heap', { family: 'chats' });
  expect(outOfScope).toEqual({ results: [], semantic: false });
  // The limit cuts the merged order, so the title is what is left.
  expect(found((await it.search.searchWithIntent('compost heap', { limit: 1 })).results)).toEqual([merged[0]]);
});

test('a message that carries most of a question is found, and one that carries little is not', async () => {
  using it = await fixture();
  it.addThread('answer', 'We moved the database migration behind the login screen');
  it.addThread('noise', 'The database is fine');
  // Apart from 'the', 'answer' shares database, migration and login with the question, 'noise'
  // only database.
  const { results } = await it.search.searchWithIntent('why did the database migration break the login page?');
  expect(found(results)).toEqual(['message answer']);
});

// Each row gives a language, a text, queries that must find it and queries that must not. The
// start of a word is enough, as 'ofis' for 'ofisinin', but its tail is not, as 'tanbul' for
// 'İstanbul'. Character width makes no difference either: '250円' finds '２５０円', while '50円' is
// again only a tail.
test.each([
  [
    'Japanese',
    'サイドバーの設定画面を開いてください',
    ['設定', '画面を開', 'サイドバー 設定', 'なぜ設定画面が開かない'],
    ['面設', '設画'],
  ],
  ['Chinese', '调整窗口大小以后，侧边栏会闪烁', ['大小', '侧边栏', '侧边栏为什么闪烁'], ['栏闪']],
  ['Thai', 'ช่วยเปิดหน้าตั้งค่าแล้วกินข้าว', ['ตั้งค่า', 'กิน'], ['กัน']],
  ['Hindi', 'कृपया सेटिंग खोलें', ['सेटिंग', 'कृप'], ['सेट कृपा']],
  [
    'Arabic',
    'افتح الإعدادات وابحث عن الكتاب في المدرسة ألف مرة: ١٠٠، شكرًا',
    ['كتاب', 'الكتاب', 'إعدادات', 'اعدادات', 'المدرسه', 'الف', '100', 'شكرا'],
    ['تاب'],
  ],
  ['Turkish', 'İstanbul ofisinin IŞIK takvimi, ılık', ['istanbul', 'İSTANBUL', 'ofis', 'ışık', 'ILIK'], ['tanbul']],
  ['Russian', 'Ещё один отчёт', ['еще', 'ещё', 'отчет', 'ОТЧЁТ'], ['чет']],
  ['French', 'Le cœur de l’œuvre', ['coeur', 'œuvre', 'oeuvre'], ['uvre']],
  [
    'Ukrainian',
    "Новий комп'ютер, п’ятий, здоровʼя",
    ['компʼютер', "п'ятий", 'пʼятий', "здоров'я", 'здоров’я'],
    ['доров'],
  ],
  ['Vietnamese', 'Đã sửa lỗi hệ thống', ['he thong', 'hệ', 'loi', 'da sua', 'đã'], ['ong']],
  ['Polish and Danish', 'Łódź, Søen og køer', ['lodz', 'łódź', 'soen', 'koer', 'køer'], ['odz']],
  ['full-width Japanese', '料金は２５０円、ＡＰＩです', ['250円', '２５０円', 'api'], ['50円']],
  ['half-width Japanese', 'ﾊﾟｰﾄの報告、ガイド', ['パート', 'ﾊﾟｰﾄ', 'ｶﾞｲﾄﾞ', '報告'], ['バート', 'ハート']],
  ['German', 'Die U\u0308bersicht fehlt', ['ubersicht', 'Übersicht', 'ÜBER'], ['bersicht']],
])('%s is found by its words, in conversations and in titles', async (_language, text, finds, findsNot) => {
  using it = await fixture();
  it.addThread('said', text);
  it.addThread(text);
  it.addThread('other', 'Something else');
  const search = async (query: string) => (await it.search.searchWithIntent(query)).results;
  for (const query of finds) expect(found(await search(query)), query).toContain('message said');
  for (const query of findsNot) expect(found(await search(query)), query).not.toContain('message said');
  const [query = ''] = finds;
  const [title, message] = await search(query);
  expect(title).toMatchObject({ kind: 'title', thread: { title: text } });
  // An excerpt is as it was written, but for vowel signs.
  expect(message).toMatchObject({ snippet: text.normalize('NFC').replace('\u064B', '') });
});

test('a ranking that fails or takes long leaves what the words have found', async () => {
  using it = await fixture();
  it.addThread('beds', 'Raised beds');
  const provider = vi.fn<() => Promise<never>>().mockRejectedValueOnce(new Error('no model'));
  // The first call rejects at once, each later one never settles. So the round with 5000 ms tests
  // the failure and the one with 1 ms the time limit.
  it.search.setIntentProvider(provider.mockReturnValue(new Promise(() => {})));
  for (const timeoutMs of [5000, 1]) {
    const { results, semantic } = await it.search.searchWithIntent('beds', {}, timeoutMs);
    expect([found(results), semantic]).toEqual([['title beds'], false]);
  }
  expect(await it.search.searchWithIntent('  ')).toEqual({ results: [], semantic: false });
  // The two searches for 'beds' asked the provider; the blank query did not.
  expect(provider).toHaveBeenCalledTimes(2);
});
