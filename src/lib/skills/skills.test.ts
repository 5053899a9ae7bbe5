/*
 * Runs the skill helpers on small literal inputs and compares their exact output: the rewritten
 * front matter, the fields read back from it, the search keywords, the market ID pieces and the
 * install names. The cases share no state and touch no disk, so each can run alone.
 */
import { expect, test } from 'vitest';
import { skillFrontmatter, skillInstallDocument } from './skill-frontmatter.ts';
import { skillSearchKeywords } from './skill-keywords.ts';
import { marketSkillName, skillMarketIdentity } from './skill-market-identity.ts';

// Only the block's own lines are joined with plain line feeds; the body after it keeps its
// carriage returns, as the fourth case shows.
test.each([
  ['Body\n\n', '---\nname: a\ndescription: "Use: now"\n---\n\nBody'],
  ['\n---\nname: b\n---', '---\nname: a\ndescription: "Use: now"\n---\n\n\n---\nname: b\n---'],
  ['---\nName: "a"\ndescription: >\n  Long\n---\nBody', '---\nName: "a"\ndescription: >\n  Long\n---\nBody'],
  [
    "--- \r\nNAME: b\r\ndescription: ''\r\nx:\r\n  name: c\r\n---\r\n1\r\n2",
    '---\nname: a\ndescription: "Use: now"\nx:\n  name: c\n---\n1\r\n2',
  ],
  ['---\nlicense: MIT\n---', '---\nname: a\nlicense: MIT\ndescription: "Use: now"\n---\n'],
])('the copy of %j names its folder and keeps the rest', (markdown, copy) => {
  // The line break in the description collapses to one space, and its colon forces the JSON quotes
  // that the expected copies show.
  expect(skillInstallDocument({ markdown, name: 'a', description: 'Use:\n now' })).toBe(copy);
});

test('the declared name is the first, and no block of lines', () => {
  const names = ["---\nname: 'a'\nname: b\n---", '---\nname: |\n  a\n---', '---\n---\nname: a'].map((markdown) =>
    skillFrontmatter(markdown, 'name'),
  );
  // In the third document the closing dashes follow at once, and the block pattern needs a line
  // break before them, so no block is found.
  expect(names).toEqual(['a', null, null]);
});

test('a description may go on in the lines below, as agents read it', () => {
  const read = (field: string) => skillFrontmatter(`---\n${field}\nlicense: MIT\n---`, 'description');
  for (const field of [
    'description: >-\n  Reads\n\n  tables',
    'description: "Reads\n  tables"',
    "Description: 'Reads tables'",
  ])
    expect(read(field), field).toBe('Reads tables');
  expect(read('description:')).toBeNull();
});

test('keywords are the vendors of addresses and variables', () => {
  const text = 'Set ORBIT_WEATHER_API_KEY, then ask (https://api.Meteo-Hub.com:8443/orbit?x) with ORBIT_TOKEN.';
  // Hosts come before variables, hence meteo first; api and hub are too short, 8443 is all digits
  // and token is generic.
  expect(skillSearchKeywords(text)).toBe('meteo orbit weather');
});

test('a market id can be neither a way out of a folder nor an option', () => {
  expect(skillMarketIdentity(' a//b/c ')).toMatchObject({ source: 'a/b', skillId: 'c' });
  for (const id of ['alone', 'a/b c', 'a/b/..', 'a/./c', 'a/b/--global', 'a/b/c&calc'])
    expect(() => skillMarketIdentity(id), id).toThrow('Skill market ID is invalid');
});

test('install names keep publishers apart and stay short', () => {
  expect(marketSkillName('Owner/my_repo', 'my-skill')).toBe('owner-x2f-my-x5f-repo--my-skill');
  const [one, other] = ['a', 'b'].map((end) =>
    marketSkillName('some-long-owner/some-long-repository', `the-skill-${end}`),
  );
  expect(one).toMatch(/^some-x2d-long-x2d-owner-x2f-some-x2d-long-x2d-[0-9a-f]{16}$/);
  // The names differ only in their last letter, beyond the 45 characters kept, so the hash alone
  // tells them apart.
  expect(other).not.toBe(one);
});
