import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { describe, expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type AppAgentDatabaseMigration,
  migrateAppAgentDatabase,
  openDatabase,
} from './agent-database.ts';
import { AppAgentDatabaseManager } from './database-manager.ts';
import { hasConstantDefault } from './schema-objects.ts';

const appId = 'com.example.follow-ups';

function createFile(change = ''): string {
  const file = path.join(temporaryDirectory(), 'agent.db');
  const database = openDatabase(file, appId);
  database.pragma('foreign_keys = OFF');
  database.exec(change);
  database.close();
  return file;
}

function open(file: string, owner = appId): Database.Database {
  const database = openDatabase(file, owner);
  onTestFinished(() => void database.close());
  return database;
}

describe('The schema of an application’s database', () => {
  const projects = (columns: string): string =>
    `DROP TABLE app_projects; CREATE TABLE app_projects (${columns})`;
  const id = 'id TEXT PRIMARY KEY NOT NULL';
  const appColumn = 'app_id TEXT NOT NULL';
  const others =
    'root_path TEXT, additional_directories_json TEXT NOT NULL, created_at TEXT NOT NULL';

  it.each([
    [
      'white space, quotes and case',
      projects(`"ID" text primary key NOT NULL, -- key\n${appColumn},${others}`),
    ],
    ['a new table', 'CREATE TABLE later (id TEXT)'],
    ['a new column without a value', 'ALTER TABLE agents ADD COLUMN later TEXT'],
    [
      'a new column with a default',
      "ALTER TABLE desk_turns ADD COLUMN later TEXT NOT NULL DEFAULT ('x')",
    ],
  ])('may differ by %s', (_what, change) => {
    expect(open(createFile(change)).pragma('foreign_keys', { simple: true })).toBe(1);
  });

  it.each([
    ['DROP TABLE agent_response_events', 'missing required objects'],
    ['DROP INDEX agent_sessions_order_idx', 'missing required objects'],
    [projects(`${appColumn}, ${id}, ${others}`), 'definition is invalid: table app_projects'],
    [projects(`${id}, app_id TEXT, ${others}`), 'definition is invalid: table app_projects'],
    [
      projects(`${id}, ${appColumn}, ${others}, later TEXT NOT NULL`),
      'definition is invalid: table app_projects',
    ],
    [
      projects(`${id}, ${appColumn}, ${others}, later TEXT NOT NULL DEFAULT 'x' UNIQUE`),
      'definition is invalid: table app_projects',
    ],
    ["UPDATE app_agent_metadata SET app_id = 'com.example.other'", 'does not match its App'],
    ['DELETE FROM app_agent_metadata', 'does not match its App'],
  ])('is refused after: %s', (change, reason) => {
    const file = createFile(change);
    expect(() => openDatabase(file, appId)).toThrow(reason);
  });

  it('knows which defaults are the same for each row', () => {
    const constants = [null, 'NULL', "('it''s')", '((-1.5e3))', "x'0aFF'", '0x1F', '1_000', '"a"'];
    expect(constants.filter((text) => !hasConstantDefault(text))).toEqual([]);
    const computed = ['CURRENT_TIMESTAMP', "(datetime('now'))", "('a') || ('b')", "x'0'"];
    expect(computed.filter(hasConstantDefault)).toEqual([]);
  });
});

it('applies all migrations or none', () => {
  const database = new Database(':memory:');
  const run = (...migrations: AppAgentDatabaseMigration[]): void =>
    migrateAppAgentDatabase(database, { migrations, initialize() {}, validate() {} });
  const create = (
    name: string,
    sql = `CREATE TABLE ${name} (id UNIQUE)`,
  ): AppAgentDatabaseMigration => ({
    name,
    isNeeded: () => true,
    up: (connection) => connection.exec(sql),
  });
  const listTables = () =>
    database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
  expect(() => run(create('a'), create('a', ''))).toThrow('duplicate names');
  expect(() => run(create('a'), create('b', 'broken'))).toThrow('syntax error');
  const orphans = 'CREATE TABLE b (a REFERENCES a (id)); INSERT INTO b VALUES (1)';
  expect(() => run(create('a'), create('b', orphans))).toThrow('integrity is invalid');
  expect(listTables()).toEqual([]);
  expect(database.pragma('foreign_keys', { simple: true })).toBe(1);
  run(create('a'), { ...create('b'), isNeeded: () => false });
  expect(listTables()).toEqual(['a']);
});

it('keeps the applications of an identity apart', () => {
  const dataDirectory = path.join(temporaryDirectory(), 'app-data');
  let isSignedIn = true;
  let isInstalled = true;
  const createManager = (): AppAgentDatabaseManager => {
    const manager = new AppAgentDatabaseManager({
      dataDirectory,
      assertCurrent() {
        if (!isSignedIn) throw new Error('signed out');
      },
      mayCreate: () => isInstalled,
      log: silentLogger,
    });
    onTestFinished(() => manager.close());
    return manager;
  };
  const manager = createManager();
  expect(manager.openExisting().size).toBe(0);
  const database = manager.forApp(appId);
  expect(manager.forApp(appId)).toBe(database);
  expect(() => manager.forApp('../other')).toThrow('Invalid application id');

  const damaged = path.join(dataDirectory, 'com.example.damaged', 'host');
  mkdirSync(damaged, { recursive: true });
  writeFileSync(
    path.join(damaged, 'agent.db'),
    'This is no database, but it is long enough.'.repeat(99),
  );
  const failures: string[] = [];
  const opened = createManager().openExisting((id) => failures.push(id));
  expect([[...opened.keys()], failures]).toEqual([[appId], ['com.example.damaged']]);
  expect(() => manager.forApp('com.example.damaged')).toThrow(
    expect.objectContaining({ code: 'STORAGE_CORRUPTED' }),
  );

  const listAll = (): string[] => [...manager.all().keys()];
  expect(listAll()).toEqual([appId]);
  // An update closes the database.
  isInstalled = false;
  manager.release(appId);
  expect(listAll()).toEqual([]);
  isInstalled = true;
  expect(listAll()).toEqual([appId]);
  manager.release(appId);
  expect(manager.find(appId)).toBeDefined();
  manager.release(appId);
  renameSync(path.join(dataDirectory, appId), path.join(dataDirectory, 'uninstalled'));
  expect(manager.find(appId)).toBeUndefined();
  expect(manager.forApp(appId).prepare('SELECT count(*) FROM agents').pluck().get()).toBe(0);
  expect(existsSync(path.join(dataDirectory, appId, 'host', 'agent.db'))).toBe(true);
  isSignedIn = false;
  expect(() => manager.forApp(appId)).toThrow('signed out');
});
