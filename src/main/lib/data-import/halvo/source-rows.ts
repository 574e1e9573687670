import type Database from 'better-sqlite3';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type ForeignRow,
  readDirectory,
  readId,
  readProjectedRows,
  readText,
  readTime,
} from '../foreign-data/read-rows.ts';
import {
  AUTOMATION_IMPORT_COLUMNS,
  AUTOMATION_RUN_IMPORT_COLUMNS,
  SESSION_IMPORT_COLUMNS,
} from './halvo-format.ts';
import { decodeHalvoInlineBadges } from './inline-badges.ts';

export interface HalvoSessionRow {
  id: string;
  cwd: string | null;
  name: string | null;
  createdAt: number | null;
  updatedAt: number | null;
}

export interface HalvoAutomationRow {
  id: string;
  name: string | null;
  prompt: string;
  status: string | null;
  scheduleType: string | null;
  rrule: string | null;
  scheduledAt: string | null;
  validFrom: string | null;
  validUntil: string | null;
  cwd: string | null;
  createdAt: number | null;
  updatedAt: number | null;
}

export interface HalvoRunRow {
  /** The id of the run. */
  threadId: string;
  automationId: string;
  metadataJson: string | null;
  status: string | null;
  resultSuccess: unknown;
  runAt: number;
  createdAt: number;
}

export interface HalvoSourceRows {
  sessions: readonly HalvoSessionRow[];
  automations: readonly HalvoAutomationRow[];
  runs: readonly HalvoRunRow[];
}

/** Reads all sessions, automations and runs. Rows without an id are left out. */
export function readSourceRows(database: Database.Database): HalvoSourceRows {
  const read = <Row>(
    table: string,
    columns: readonly string[],
    convert: (row: ForeignRow) => Row | undefined,
  ): Row[] => readProjectedRows(database, table, columns).flatMap((row) => convert(row) ?? []);
  return {
    sessions: read('sessions', SESSION_IMPORT_COLUMNS, toSessionRow),
    automations: read('automations', AUTOMATION_IMPORT_COLUMNS, toAutomationRow),
    runs: read('automation_runs', AUTOMATION_RUN_IMPORT_COLUMNS, toRunRow),
  };
}

function toSessionRow(row: ForeignRow): HalvoSessionRow | undefined {
  const id = readId(row.id);
  if (id === null) return undefined;
  const title = readText(row.custom_title) ?? readText(row.title);
  return {
    id,
    cwd: readDirectory(row.cwd),
    name: title === null ? null : decodeHalvoInlineBadges(title),
    createdAt: readTime(row.created_at),
    updatedAt:
      readTime(row.updated_at) ?? readTime(row.last_activity_at) ?? readTime(row.created_at),
  };
}

function toAutomationRow(row: ForeignRow): HalvoAutomationRow | undefined {
  const id = readId(row.id);
  if (id === null || (row.deleted_at ?? null) !== null) return undefined;
  return {
    id,
    name: readText(row.name),
    prompt: readText(row.prompt) ?? '',
    status: readText(row.status),
    scheduleType: readText(row.schedule_type),
    rrule: readText(row.rrule),
    scheduledAt: readText(row.scheduled_at),
    validFrom: readText(row.valid_from),
    validUntil: readText(row.valid_until),
    cwd: firstDirectory(row.cwds),
    createdAt: readTime(row.created_at),
    updatedAt: readTime(row.updated_at),
  };
}

function toRunRow(row: ForeignRow): HalvoRunRow | undefined {
  const threadId = readId(row.thread_id);
  const automationId = readId(row.automation_id);
  const runAt = readTime(row.run_at) ?? readTime(row.created_at);
  if (threadId === null || automationId === null || runAt === null) return undefined;
  return {
    threadId,
    automationId,
    metadataJson: readText(row.metadata),
    status: readText(row.status),
    resultSuccess: row.result_success,
    runAt,
    createdAt: readTime(row.created_at) ?? runAt,
  };
}

function firstDirectory(list: unknown): string | null {
  const directories = parseJson(readText(list) ?? '');
  return Array.isArray(directories) ? readDirectory(directories[0]) : readDirectory(list);
}

/** Returns the object in a run's metadata, which may be damaged. */
export function readRunMetadata({ metadataJson }: HalvoRunRow): Record<string, unknown> {
  const metadata = parseJson(metadataJson ?? '');
  return isRecord(metadata) ? metadata : {};
}
