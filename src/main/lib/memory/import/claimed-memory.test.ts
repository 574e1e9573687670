import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { initAwarenessDir } from '../store/seeds.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { readDailyNote, updateDailyNote } from '../tools/daily-notes.ts';
import { adoptClaimedMemory, CLAIMED_MEMORY_DIRECTORY } from './claimed-memory.ts';

useMemoryHome();
beforeAll(() => AppProfile.bootstrap(profileDefinition));

test('earlier memory is added to what the agent remembers, without doubles', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const store = MemoryStore.getInstance();
    await store.add('memory', 'Likes tables');
    await initAwarenessDir();
    await updateDailyNote('2025-12-31', () => '- Met Wu');
    const own = getAwarenessDir();
    const folder = path.join(own, CLAIMED_MEMORY_DIRECTORY);
    const leave = (files: Record<string, string>, root = folder): void => {
      for (const [name, text] of Object.entries(files)) {
        mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
        writeFileSync(path.join(root, name), text);
      }
    };
    const earlier = {
      'MEMORY.md': 'Short reports\n§\nlikes tables.',
      'SOUL.md': 'You are Ada.',
      'AGENTS.md': 'Answer in Chinese.',
      'memory/2025-12-30.md': '- Met Li',
      'memory/2025-12-31.md': '- Met Ma',
    };
    leave(earlier);
    await adoptClaimedMemory();
    leave(earlier);
    await adoptClaimedMemory();
    await store.loadFromDisk();
    expect(store.memoryEntries).toEqual(['Likes tables', 'Short reports']);
    expect(await readDailyNote('2025-12-30')).toBe('- Met Li');
    expect(await readDailyNote('2025-12-31')).toBe('- Met Ma\n\n- Met Wu');
    const read = (name: string) => readFileSync(path.join(own, name), 'utf8').trim();
    expect(['SOUL.md', 'AGENTS.md'].map(read)).toEqual(['You are Ada.', 'Answer in Chinese.']);
    expect(existsSync(folder)).toBe(false);

    // One file that does not fit keeps no other from coming.
    leave({ 'MEMORY.md': 'x'.repeat(20_000), 'memory/2025-12-29.md': '- Met Xu' });
    leave({ 'SOUL.md': 'You are Bob.', 'memory/2025-12-28.md': '- Met He' }, `${own} (2)`);
    await adoptClaimedMemory();
    expect(readdirSync(folder).toSorted()).toEqual(['MEMORY.md', 'memory']);
    expect(await readDailyNote('2025-12-29')).toBe('- Met Xu');
    expect(await readDailyNote('2025-12-28')).toBe('- Met He');
    // The user has a persona by now.
    expect(read('SOUL.md')).toBe('You are Ada.');
    expect(existsSync(`${own} (2)`)).toBe(false);
  }));

test('notes under other names come along too', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    await initAwarenessDir();
    const own = getAwarenessDir();
    const earlier = path.join(own, CLAIMED_MEMORY_DIRECTORY);
    const notes = ['HEARTBEAT.md', 'memory/2025-12-30-review.md'];
    mkdirSync(path.join(earlier, 'memory'), { recursive: true });
    for (const name of notes) writeFileSync(path.join(earlier, name), name);
    await adoptClaimedMemory();
    expect(notes.map((name) => readFileSync(path.join(own, name), 'utf8'))).toEqual(notes);
    expect(existsSync(earlier)).toBe(false);
  }, 'notes'));
