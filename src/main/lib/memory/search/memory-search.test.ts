import { mkdirSync, rmSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runWithTestIdentity } from '#test/identity.ts';
import { getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { ensureMemoryIndexFts, getDbPath, getMemoryDb } from './memory-db.ts';
import { indexFile } from './index-files.ts';
import { MemorySearchService, safeRebuildIndex } from './memory-search-service.ts';

useMemoryHome();

function writeNote(name: string, text: string): void {
  const file = path.join(getLocalMemoryDirectory(), name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

async function search(query: string, options = {}): Promise<string[]> {
  const service = MemorySearchService.getInstance();
  service.markDirty();
  const { results } = await service.search(query, options);
  return results.map((hit) => `${hit.path}:${hit.startLine}`);
}

test('finds parts of words in every language, best first', () =>
  runWithTestIdentity(async () => {
    writeNote('USER.md', '用户每天喝绿茶\n§\nLikes AI tools\n§\nWorks at Contoso_Ltd');
    writeNote('memory/2025-01-02.md', '## Session: Tea\nBought green tea for the team');
    writeNote('memory/2025-01-03.md', '## Session: Budget\nThe team budget grew by 5%');
    writeNote('work.md', 'Knows C++ and C#\n§\nCooks in Vienna\n§\nPlan B: Rome\n§\nPlan A: Oslo');
    writeNote('SOUL.md', 'green persona');
    const daily = 'memory/2025-01-02.md:1';
    expect(await search('绿茶')).toEqual(['USER.md:1']);
    expect(await search('茶')).toEqual(['USER.md:1']);
    expect(await search('ai')).toEqual(['USER.md:2']);
    expect(await search('CONTOSO_')).toEqual(['USER.md:4']);
    expect(await search('5%')).toEqual(['memory/2025-01-03.md:1']);
    expect(await search('"green" tea* or (', { minScore: 0.9 })).toEqual([daily]);
    expect(await search('喜欢喝什么绿茶')).toEqual(['USER.md:1']);
    expect(await search('green team')).toEqual([daily, 'memory/2025-01-03.md:1']);
    expect(await search('green team', { minScore: 0.9 })).toEqual([daily]);
    expect(await search('green team', { maxResults: 1 })).toEqual([daily]);
    expect(await search('persona')).toEqual([]);
    expect(await search('C++')).toEqual(['work.md:1']);
    expect(await search('Plan B')).toEqual(['work.md:4', 'work.md:6']);
    expect(await search('C# code')).toEqual(['work.md:1']);
    expect(await search('vie\0nna')).toEqual(['work.md:2']);
  }, 'words'));

test('the index follows the files, and is created anew if it is lost or damaged', () =>
  runWithTestIdentity(async () => {
    writeNote('MEMORY.md', 'Alpha\n§\nBeta');
    expect(await search('Beta')).toHaveLength(1);
    writeNote('MEMORY.md', 'Alpha is short');
    expect(await search('Beta')).toEqual([]);
    unlinkSync(getDbPath());
    expect(await search('alpha')).toEqual(['MEMORY.md:1']);
    expect(ensureMemoryIndexFts(getMemoryDb())).toBe(false);
    getMemoryDb().exec('DROP TABLE chunks_fts');
    expect(await search('alpha')).toEqual(['MEMORY.md:1']);
    await safeRebuildIndex();
    rmSync(path.join(getLocalMemoryDirectory(), 'MEMORY.md'));
    expect(await search('alpha')).toEqual([]);
  }, 'index'));

test('a file is indexed as a whole or not at all', () =>
  runWithTestIdentity(() => {
    writeNote('MEMORY.md', '');
    const db = getMemoryDb();
    const count = () => db.prepare('SELECT count(*) FROM chunks_fts').pluck().get();
    indexFile(db, 'a.md', '# One\n# Two', 'h', 1, 1);
    expect(() => indexFile(db, 'a.md', '# Three', null as never, 1, 1)).toThrow('NOT NULL');
    expect(count()).toBe(2);
  }, 'whole'));
