// What 500 remembered entries add to the start of a turn: the system prompt with them, and without any.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MemoryEntry, MemoryScope } from '../src/lib/types/memory.ts';
import { PromptAssembler } from '../src/main/chat/prompt-assembler/prompt-assembler.ts';
import { MemoryService } from '../src/main/memory/memory-service.ts';
import { StorageEngine } from '../src/main/storage/storage-engine.ts';
import { printFigures } from './figures.ts';

/**
 * Assembles the same system prompt 200 times with a memory service and 200 times without, and
 * prints both sets of times. It uses the storage and memory classes directly, without starting the
 * app. The entries are saved beforehand in three places, with no ids, for a project and for a
 * thread, so a prompt for that thread draws on all of them. The temporary folder is removed even
 * when a step fails.
 */
const ENTRIES = 500;
const TURNS = 200;
const PLACES: { scopes: MemoryScope[]; projectId?: string; threadId?: string }[] = [
  { scopes: [] },
  { scopes: ['project'], projectId: 'shop' },
  { scopes: ['thread'], projectId: 'shop', threadId: 'thread' },
];

const root = mkdtempSync(join(tmpdir(), 'bench-memory-'));
try {
  const storage = new StorageEngine({ root });
  await storage.initialize();
  const memory = new MemoryService(storage);
  for (const [at, place] of PLACES.entries()) {
    // All 500 are made for each place, and the filter keeps every third: memory-0 and memory-3 go
    // to the first place, memory-1 to the second. That gives 167, 167 and 166 entries, with no id
    // used twice.
    const entries = Array.from({ length: ENTRIES }, (_, index): MemoryEntry => ({
      id: `memory-${index}`,
      label: `Rule ${index}`,
      content: `Amounts of kind ${index} are integer cents, and every delivery that was accepted once is never sent again.`,
      enabled: true,
      createdAt: 1,
      updatedAt: 1,
      category: 'preference',
      priority: (['critical', 'high', 'medium', 'low'] as const)[index % 4] ?? 'medium',
      source: 'manual',
      frequency: 1,
      lastReinforced: 1,
      ...place,
    })).filter(({ id }) => Number(id.slice('memory-'.length)) % PLACES.length === at);
    await memory.saveEntries(entries, place.projectId, place.threadId);
  }

  const start = async (assembler: PromptAssembler): Promise<number> => {
    const began = performance.now();
    const driver = { id: 'claude-code', name: 'Claude Code' };
    const { prompt } = await assembler.getAssembledPromptWithLayers({
      projectId: 'shop',
      threadId: 'thread',
      projectPath: root,
      driver,
    });
    const took = performance.now() - began;
    // Checked after the time is taken, so the search through the prompt is not measured. Rule 499
    // belongs to the project and has low priority. The constant remembering is declared further
    // down, which works because start is first called after it is set.
    if (assembler === remembering && !prompt.includes(`Rule ${ENTRIES - 1}:`)) throw new Error('An entry is missing');
    return took;
  };
  const remembering = new PromptAssembler(memory);
  const forgetting = new PromptAssembler();
  const figures = { 'without memory': [], 'with 500 entries': [] } as Record<string, number[]>;
  // The two take turns, so that a slow spell of the machine falls on both.
  for (let turn = 0; turn < TURNS; turn += 1) {
    figures['without memory']?.push(await start(forgetting));
    figures['with 500 entries']?.push(await start(remembering));
  }
  for (const [name, times] of Object.entries(figures)) printFigures(`the prompt of a turn ${name}`, times);
} finally {
  rmSync(root, { recursive: true, force: true });
}
