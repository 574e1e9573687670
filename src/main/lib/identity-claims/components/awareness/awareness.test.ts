import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { type AppDatabase, getDatabase } from '#main/lib/data/db/database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { nudgeLogs } from '#main/lib/memory/schema.ts';
import { voiceInputHistory, voiceInputHotwords } from '#main/lib/voice/schema.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { company, me } from '../../runtime/test/device.ts';
import { createDevice, migrate } from '../test/migrate.ts';
import { listAwarenessAgents } from './awareness-sources.ts';

function addRecords(database: AppDatabase): void {
  const log = { type: 'memory_saved', reviewType: 'agent' };
  const logs = { theirs: 'sub-1', lost: 'deleted', nobodys: null };
  for (const [id, subChatId] of Object.entries(logs)) {
    database
      .insert(nudgeLogs)
      .values({ id, title: id, subChatId, ...log })
      .run();
  }
  const identityKey = 'shared';
  const spoken = { rawText: 'a', finalText: 'A', insertMethod: 'paste', insertStatus: 'ok' };
  database
    .insert(voiceInputHistory)
    .values({ identityKey, ...spoken })
    .run();
  for (const text of ['Nuvik', 'Vite']) {
    const word = { text, normalizedText: text.toLowerCase(), source: 'manual' };
    database
      .insert(voiceInputHotwords)
      .values({ identityKey, ...word })
      .run();
  }
}

it('everyone remembers, and the journal and dictations have one owner each', async () => {
  const device = createDevice(addRecords);
  const memoryOf = (identityKey: string, ...names: string[]): string =>
    path.join(
      PathManager.sdkResourceDirectory(device.roots.sdkRoot, identityKey, 'awareness'),
      'default',
      ...names,
    );
  mkdirSync(memoryOf(company), { recursive: true });
  writeFileSync(memoryOf(company, 'MEMORY.md'), 'Own');
  const known = { text: 'VITE', normalizedText: 'vite', source: 'manual', identityKey: me };
  getDatabase().insert(voiceInputHotwords).values(known).run();

  expect(await migrate(device)).toBeUndefined();
  const read = (file: string): string => readFileSync(file, 'utf8');
  expect(read(memoryOf(me, 'MEMORY.md'))).toBe('Likes short reports.\n');
  expect(read(memoryOf(company, 'MEMORY.md'))).toBe('Own');
  expect(read(memoryOf(company, '.claimed-memory', 'MEMORY.md'))).toBe('Likes short reports.\n');
  const logs = getDatabase().select().from(nudgeLogs).all();
  expect(Object.fromEntries(logs.map((log) => [log.id, log.identityKey]))).toEqual({
    'log-1': me,
    theirs: company,
    lost: me,
    nobodys: me,
  });
  const words = getDatabase().select().from(voiceInputHotwords).all();
  expect(words.map(({ identityKey, text }) => [identityKey, text])).toEqual([
    [me, 'VITE'],
    [me, 'Nuvik'],
  ]);
  expect(getDatabase().select().from(voiceInputHistory).all()).toMatchObject([{ identityKey: me }]);
});

it('agents are found by their folders, and nothing else may be among them', async () => {
  const sdkRoot = temporaryDirectory();
  const list = () => listAwarenessAgents(sdkRoot, () => {});
  expect(await list()).toEqual([]);
  const root = path.join(sdkRoot, 'awareness');
  for (const name of ['b', 'a-1']) mkdirSync(path.join(root, name), { recursive: true });
  symlinkSync(temporaryDirectory(), path.join(root, 'linked'));
  writeFileSync(path.join(root, '.DS_Store'), '');
  expect(await list()).toEqual(['a-1', 'b', 'linked']);
  mkdirSync(path.join(root, 'a.b'));
  await expect(list()).rejects.toThrow('CLAIM_MEMORY_AGENT_SOURCE_INVALID');
});
