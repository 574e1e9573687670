import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { closeDatabase } from '#main/lib/data/db/database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { bundleProgram } from '#test/bundle-program.ts';
import { openTestDatabase } from '#test/database.ts';
import { killRuns } from '#test/kill-runs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createOldSharedData } from '../components/test/old-shared-data.ts';
import { company, divide, me, OldDevice } from './test/device.ts';

/** `CLAIM_KILLS=200` takes a minute. */
const wantedKills = Number(process.env.CLAIM_KILLS ?? 6);
const atOnce = 4;
const program = bundleProgram(path.join(import.meta.dirname, 'test/killed-claim.ts'));
const size = { chats: 12, messages: 12 };
const skillFiles = {
  'SKILL.md': '---\nname: minutes\ndescription: Writes the minutes\n---\nBe brief.\n',
  'example.md': 'Nobody was late.\n',
};
const chatIds = Array.from({ length: size.chats }, (_, index) => `chat-${index}`).toSorted();

type Row = Record<string, string | number>;

/** Describes everything that is in the accounts, and what is where it should not be. */
function readAccounts(directory: string, databasePath: string, { roots }: OldDevice) {
  const { $client } = connectDatabase(databasePath);
  const read = (query: string) => $client.prepare<[], Row>(query).all();
  const chats = read(
    `SELECT id, identity_key AS owner, worktree_path AS folder,
      (SELECT count(*) FROM messages WHERE chat_id = chats.id) AS messages FROM chats ORDER BY id`,
  );
  const schedules = read('SELECT id, identity_key AS owner FROM scheduled_tasks');
  const moves = read('SELECT * FROM identity_claim_moves');
  $client.close();
  const names = readdirSync(directory, { recursive: true }) as string[];
  const count = (suffix: string) => names.filter((name) => name.endsWith(suffix)).length;
  const readOwn = (identityKey: string, resource: string, file: string) => {
    const own = PathManager.sdkResourceDirectory(roots.sdkRoot, identityKey, resource);
    return readFileSync(path.join(own, file), 'utf8');
  };
  return {
    chats: chats.map(({ folder, ...chat }) => ({
      ...chat,
      report: readFileSync(path.join(String(folder), 'report.md'), 'utf8'),
    })),
    reports: count('report.md'),
    leftovers: [...moves, ...names.filter((name) => path.basename(name).startsWith('.claim-'))],
    // The sample component of a migration in place takes over chats only.
    readOthers: () => ({
      schedules,
      memories: [me, company].map((key) => readOwn(key, 'awareness', 'default/MEMORY.md')),
      memoryFiles: count('MEMORY.md'),
      skill: Object.keys(skillFiles).map((name) => readOwn(me, 'skills', `minutes/${name}`)),
      skills: count('SKILL.md'),
    }),
  };
}

const owners = divide(chatIds);
const expectedChats = chatIds.map((id) => ({
  id,
  owner: owners[id],
  report: `# Report ${id.slice('chat-'.length)}\n`,
}));
const expectedOthers = {
  schedules: [{ id: 'task-1', owner: me }],
  memories: ['Likes short reports.\n', 'Likes short reports.\n'],
  memoryFiles: 3,
  skill: Object.values(skillFiles),
  skills: 2,
};

/** Kills migrations until there were enough kills, and lets each finish at last. Returns the devices. */
async function killMigrations(road: string) {
  const template = openTestDatabase().$client.name;
  closeDatabase();
  const devices: { device: OldDevice; directory: string; source: Buffer }[] = [];
  const createPlace = (): readonly [string, string] => {
    const directory = temporaryDirectory();
    copyFileSync(template, path.join(directory, 'main.db'));
    const device = new OldDevice(directory);
    createOldSharedData(device.roots, size);
    const skill = path.join(device.roots.sdkRoot, 'skills/minutes');
    mkdirSync(skill, { recursive: true });
    for (const [name, text] of Object.entries(skillFiles))
      writeFileSync(path.join(skill, name), text);
    devices.push({ device, directory, source: readFileSync(device.database) });
    return [directory, road];
  };
  await killRuns({ program, kills: wantedKills, atOnce, createPlace });
  return devices;
}

test('everything is in its account once, however often the migration is killed', async () => {
  for (const { device, directory, source } of await killMigrations('copy')) {
    const found = readAccounts(directory, path.join(directory, 'main.db'), device);
    const messages = size.messages;
    expect(found).toMatchObject({
      chats: expectedChats.map((chat) => ({ ...chat, messages })),
      // The old ones are still there.
      reports: 2 * chatIds.length,
      leftovers: [],
    });
    expect(found.readOthers()).toEqual(expectedOthers);
    expect(readFileSync(device.database).equals(source)).toBe(true);
  }
}, 600_000);

test('the same is true of a migration in place', async () => {
  for (const { device, directory } of await killMigrations('in place')) {
    expect(readAccounts(directory, device.database, device)).toMatchObject({
      chats: expectedChats,
      reports: 2 * chatIds.length,
      leftovers: [],
    });
  }
}, 600_000);
