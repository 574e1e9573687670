import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { marloUserFiles, marloUserPrefix, marloUsersFolder } from '../marlo/marlo-format.ts';
import { type FixtureOptions, seeded, topics } from './fixture-texts.ts';

export interface MarloMessage {
  role: string;
  text: string;
  /** Files that a tool hands over with this message. */
  delivered?: readonly string[];
}

interface MarloTask {
  /** The id of its session. */
  id: string;
  name?: string;
  project?: string | null;
  metadata?: string;
  workspace?: string;
  at?: number;
}

const startedAt = Date.UTC(2026, 0, 5, 9);

/** Writes the data of one account of Marlo below a home folder. */
export class MarloData {
  /** The folder of the account. */
  readonly root: string;
  readonly workspaceRoot: string;
  readonly databaseFile: string;
  readonly skillDatabaseFile: string;
  readonly #database: Database.Database;

  constructor(home: string, account = '1') {
    this.root = path.join(home, ...marloUsersFolder, marloUserPrefix + account);
    this.workspaceRoot = path.join(this.root, marloUserFiles.workspaces);
    this.databaseFile = path.join(this.root, marloUserFiles.agentDatabase);
    this.skillDatabaseFile = path.join(this.root, marloUserFiles.skillDatabase);
    mkdirSync(this.workspaceRoot, { recursive: true });
    this.#database = new Database(this.databaseFile);
    this.#database.pragma('journal_mode = WAL');
    this.#database.exec(`CREATE TABLE spark_session (session_id TEXT PRIMARY KEY);
      CREATE TABLE spark_session_message (session_id TEXT, seq INTEGER, role TEXT, created_at INTEGER, contents TEXT,
        tool_uses TEXT, tool_results TEXT);
      CREATE TABLE spark_agui_message (id TEXT, conversation_id TEXT, role TEXT, content TEXT, timestamp INTEGER,
        invisible INTEGER);
      CREATE TABLE managed_projects (local_project_id TEXT, name TEXT, project_root TEXT, is_default INTEGER,
        status TEXT, updated_at INTEGER);
      CREATE TABLE tasks (id TEXT, session_id TEXT, local_project_id TEXT, name TEXT, metadata_json TEXT,
        workspace_path TEXT, created_at INTEGER, last_active_at INTEGER);
      CREATE TABLE project_artifacts (local_path TEXT)`);
  }

  /** Writes a file below the folder of the workspaces. */
  write(file: string, text: string): string {
    const target = path.join(this.workspaceRoot, file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text);
    return target;
  }

  /** Adds a row with the values of all columns. */
  insert(table: string, values: readonly unknown[]): void {
    const marks = values.map(() => '?').join(', ');
    this.#database.prepare(`INSERT INTO ${table} VALUES (${marks})`).run(...values);
  }

  addProject(
    id: string,
    name: string,
    { root = '', status = 'active', isDefault = false } = {},
  ): void {
    this.insert('managed_projects', [id, name, root, Number(isDefault), status, startedAt]);
  }

  addTask(task: MarloTask, messages: readonly MarloMessage[]): void {
    const { id, name = id, project = null, metadata = '{}', workspace = '', at = startedAt } = task;
    const updatedAt = at + messages.length;
    this.insert('spark_session', [id]);
    this.insert('tasks', [`task-${id}`, id, project, name, metadata, workspace, at, updatedAt]);
    for (const [seq, { role, text, delivered = [] }] of messages.entries()) {
      const results = delivered.map((file) => ({ content: `Delivered file: <${file}>` }));
      const contents = JSON.stringify([{ text }]);
      const values = [id, seq, role, at + seq, contents, '[]', JSON.stringify(results)];
      this.insert('spark_session_message', values);
    }
  }

  transaction(work: () => void): void {
    this.#database.transaction(work)();
  }

  /** Writes the list of skills, each with a folder of its name. */
  writeSkills(
    skills: readonly { name: string; source?: string; enabled?: boolean; document?: string }[],
    columns = 'id, name, source_type, remote_source, enabled, central_path, directory_identity',
  ): void {
    const folder = path.dirname(this.skillDatabaseFile);
    mkdirSync(folder, { recursive: true });
    const database = new Database(this.skillDatabaseFile);
    database.exec(`CREATE TABLE skills (${columns})`);
    for (const [index, { name, source = 'HUB', enabled = true, document }] of skills.entries()) {
      const values = [String(index), name, 'remote_hub', source, Number(enabled), name, name];
      database.prepare('INSERT INTO skills VALUES (?, ?, ?, ?, ?, ?, ?)').run(...values);
      if (document === undefined) continue;
      mkdirSync(path.join(folder, name), { recursive: true });
      writeFileSync(path.join(folder, name, 'SKILL.md'), document);
    }
    database.close();
  }

  /** Closes the database, as Marlo does when the user quits it. */
  close(): void {
    this.#database.close();
  }
}

/** Writes sessions in two projects and outside, a skill and memory. With `damage`, there are private and odd sessions. */
export function createMarloData(
  home: string,
  { sessions = 12, messages = 6, messageBytes = 0, damage = true, seed = 1 }: FixtureOptions = {},
): MarloData {
  const data = new MarloData(home);
  const random = seeded(seed);
  const padding = 'x'.repeat(messageBytes);
  const summary = data.write('summary.md', '# Summary\n');
  data.write('projects/marketing/MEMORY.md', '## 周报\n用表格\n\n## Tone\nShort sentences.\n');
  data.write('projects/marketing/memory/2026-01-05.md', '- 会议改到周二\n');
  data.transaction(() => {
    data.addProject('p1', '市场部', { root: 'marketing' });
    data.addProject('p2', 'Old', { status: 'archived' });
    data.insert('project_artifacts', [summary]);
    for (let index = 0; index < sessions; index += 1) {
      const [name, question, answer] = topics[Math.floor(random() * topics.length)]!;
      const task = {
        id: `s${seed}-${index}`,
        name,
        project: ['p1', 'p2', null][index % 3]!,
        workspace: index % 2 ? 'marketing' : '',
        at: startedAt + index * 3_600_000,
      };
      const texts = Array.from({ length: messages }, (_, turn) =>
        turn % 2
          ? { role: 'assistant', text: answer + padding, delivered: [summary] }
          : { role: 'user', text: question + padding },
      );
      data.addTask(task, texts);
    }
    if (damage) addDamage(data);
  });
  data.writeSkills([
    { name: 'report', document: '---\nname: report\ndescription: 写周报\n---\nUse a table.\n' },
    { name: 'off', enabled: false },
    { name: 'built-in', source: 'BUILT_IN' },
  ]);
  data.close();
  return data;
}

function addDamage(data: MarloData): void {
  const hello = [{ role: 'user', text: 'hi' }];
  data.addTask({ id: 'private', metadata: '{"isIncognito":true,"cronJobId":"1"}' }, hello);
  data.addTask({ id: 'cron-run:7' }, hello);
  data.addTask({ id: 'odd', metadata: '{not json', workspace: '../outside' }, hello);
  const damaged = ['odd', 1, 'assistant', startedAt, 'not json', '[]', 'not json'];
  data.insert('spark_session_message', damaged);
  data.addTask({ id: 'visible-only' }, []);
  for (const [index, isHidden] of [0, 0, 1].entries()) {
    const role = index ? 'assistant' : 'user';
    const shown = ['visible-only', role, '你好', startedAt + index, isHidden];
    data.insert('spark_agui_message', [`m${index}`, ...shown]);
  }
}
