import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import {
  AUTOMATION_IMPORT_COLUMNS,
  AUTOMATION_RUN_IMPORT_COLUMNS,
  type HalvoArtifactIndex,
  type HalvoTranscriptLine,
  SESSION_IMPORT_COLUMNS,
  TOP_LEVEL_MEMORY_FILE_NAMES,
  TRANSCRIPT_SUFFIX,
} from '../halvo/halvo-format.ts';
import { type FixtureOptions, seeded, topics } from './fixture-texts.ts';

type Column =
  | (typeof SESSION_IMPORT_COLUMNS)[number]
  | (typeof AUTOMATION_IMPORT_COLUMNS)[number]
  | (typeof AUTOMATION_RUN_IMPORT_COLUMNS)[number];
type Row = Partial<Record<Column, string | number | null>>;

const tables = {
  sessions: SESSION_IMPORT_COLUMNS,
  automations: AUTOMATION_IMPORT_COLUMNS,
  automation_runs: AUTOMATION_RUN_IMPORT_COLUMNS,
};
const startedAt = Date.UTC(2026, 0, 5, 9);

/** Writes data of Halvo below a home folder. */
export class HalvoData {
  readonly root: string;
  readonly databaseFile: string;
  readonly #home: string;
  readonly #database: Database.Database;

  constructor(home: string, dataDirectory = '.halvo') {
    this.#home = home;
    this.root = path.join(home, dataDirectory);
    this.databaseFile = path.join(this.root, 'halvo.db');
    mkdirSync(this.root, { recursive: true });
    this.#database = new Database(this.databaseFile);
    this.#database.pragma('journal_mode = WAL');
    for (const [table, columns] of Object.entries(tables)) {
      this.#database.exec(`CREATE TABLE ${table} (${columns.join(', ')})`);
    }
  }

  /** Writes a file below the home folder. */
  write(file: string, text: string): string {
    const target = path.join(this.#home, file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text);
    return target;
  }

  add(table: keyof typeof tables, row: Row): void {
    const columns = Object.keys(row);
    const marks = columns.map(() => '?').join(', ');
    this.#database
      .prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${marks})`)
      .run(...Object.values(row));
  }

  /** Adds a session whose transcript has these lines. Texts stand for messages, in turn of the user and the agent. */
  addSession(row: Row & { id: string }, lines?: readonly (string | object)[]): void {
    const at = Number(row.created_at ?? startedAt);
    this.add('sessions', { title: row.id, created_at: at, updated_at: at, ...row });
    if (!lines) return;
    const text = lines.map((line, index) =>
      typeof line === 'string'
        ? JSON.stringify(
            halvoLine(index % 2 ? 'assistant' : 'user', line, at + index * 1000, row.cwd),
          )
        : JSON.stringify(line),
    );
    this.writeTranscript(row.id, text.map((line) => `${line}\n`).join(''));
  }

  writeTranscript(sessionId: string, text: string, project = 'p'): void {
    const file = path.join(this.root, 'projects', project, sessionId + TRANSCRIPT_SUFFIX);
    this.write(path.relative(this.#home, file), text);
  }

  addArtifacts(sessionId: string, artifacts: HalvoArtifactIndex['artifacts']): void {
    const file = path.join(this.root, 'artifact-index', `${sessionId}.json`);
    this.write(path.relative(this.#home, file), JSON.stringify({ artifacts }));
  }

  transaction(work: () => void): void {
    this.#database.transaction(work)();
  }

  /** Closes the database, as Halvo does when the user quits it. */
  close(): void {
    this.#database.close();
  }
}

export function halvoLine(
  role: 'user' | 'assistant',
  text: string,
  timestamp = startedAt,
  cwd?: unknown,
): HalvoTranscriptLine {
  const type = role === 'user' ? 'input_text' : 'output_text';
  const folder = typeof cwd === 'string' ? cwd : null;
  return { type: 'message', timestamp, cwd: folder, message: { role, content: [{ type, text }] } };
}

/**
 * Writes sessions in all kinds of folders, schedules, memory and a skill. The data root is ".halvo" in the home folder, and
 * Halvo's workspaces are in "Halvo". With `damage`, there is one damaged conversation of each kind.
 */
export function createHalvoData(
  home: string,
  { sessions = 12, messages = 6, messageBytes = 0, damage = true, seed = 1 }: FixtureOptions = {},
): HalvoData {
  const data = new HalvoData(home);
  const random = seeded(seed);
  const padding = 'x'.repeat(messageBytes);
  const documents = path.join(home, 'Documents');
  mkdirSync(documents, { recursive: true });
  data.transaction(() => {
    for (let index = 0; index < sessions; index += 1) {
      const id = `session-${seed}-${index}`;
      const [title, question, answer] = topics[Math.floor(random() * topics.length)]!;
      const workspace = path.join(home, 'Halvo', id);
      const cwd = [workspace, documents, path.join(home, 'gone'), null][index % 4]!;
      if (cwd === workspace) {
        const report = data.write(`Halvo/${id}/report.md`, `# ${title}\n`);
        data.addArtifacts(id, [{ name: 'report.md', uri: `file://${report}` }]);
      }
      const texts = Array.from(
        { length: messages },
        (_, turn) => (turn % 2 ? answer : question) + padding,
      );
      const at = startedAt + index * 3_600_000;
      const badge = index % 3 === 0 && { custom_title: `@[file:report.docx] ${title}` };
      data.addSession({ id, cwd, title, ...badge, created_at: at }, texts);
    }
    addAutomations(data, documents);
    if (damage) addDamage(data);
  });
  for (const name of TOP_LEVEL_MEMORY_FILE_NAMES) {
    data.write(`.halvo/${name}`, `# ${name}\n\n喜欢绿茶。See ~/.halvo/memory/2026-01-05.md\n`);
  }
  data.write('.halvo/memory/2026-01-05.md', '- 周报用表格\n');
  data.write(
    '.halvo/skills/weekly-report/SKILL.md',
    '---\nname: weekly-report\ndescription: Writes reports: one a week\n---\nRead ~/.halvo/skills.\n',
  );
  data.close();
  return data;
}

function addAutomations(data: HalvoData, folder: string): void {
  const schedules: Record<string, Row> = {
    daily: { rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' },
    weekly: { rrule: 'FREQ=WEEKLY;BYDAY=MO,FR;BYHOUR=17', valid_until: '2026-06-30' },
    fortnightly: { rrule: 'FREQ=WEEKLY;INTERVAL=2;BYDAY=MO' },
    once: { schedule_type: 'once', scheduled_at: '2099-01-15T08:30:00Z' },
    broken: { schedule_type: 'once', scheduled_at: 'tomorrow', prompt: ' ' },
  };
  for (const [id, schedule] of Object.entries(schedules)) {
    data.add('automations', {
      id,
      name: `${id} 汇总`,
      prompt: '汇总昨天的邮件',
      status: 'ACTIVE',
      schedule_type: 'recurring',
      cwds: JSON.stringify([folder]),
      created_at: startedAt,
      updated_at: startedAt,
      ...schedule,
    });
    data.add('automation_runs', {
      thread_id: `run-${id}`,
      automation_id: id,
      metadata: JSON.stringify({ trigger: 'schedule' }),
      status: 'completed',
      result_success: id === 'once' ? 0 : 1,
      run_at: startedAt,
      created_at: startedAt,
    });
  }
}

function addDamage(data: HalvoData): void {
  const line = (role: 'user' | 'assistant', text: string) =>
    `${JSON.stringify(halvoLine(role, text))}\n`;
  for (const id of ['no-transcript', 'torn', 'answers-only', 'twice']) data.addSession({ id });
  data.writeTranscript(
    'torn',
    `${line('user', '你好')}not json\n${line('assistant', 'cut').slice(0, 20)}`,
  );
  data.writeTranscript('answers-only', line('assistant', 'Hello'));
  data.writeTranscript('twice', line('user', 'short'), 'x');
  data.writeTranscript('twice', line('user', 'the longer one wins'), 'y');
}
