import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import { canonicalJson, isPlainRecord, parseJson, readDataEntry } from '#shared/json.ts';
import { type AgentAcceptanceSnapshot, agentAcceptanceSchema } from './response-model.ts';

/** Rows are read strictly, because an application's database lies in a file that others could change. */

function corrupted(message: string, cause?: unknown): AgentCapabilityError {
  const error = new AgentCapabilityError('STORAGE_CORRUPTED', message);
  if (cause !== undefined) error.cause = cause;
  return error;
}

/** Returns a copy of a record that has exactly the given members. */
export function readStoredRecord<Key extends string>(
  value: unknown,
  keys: readonly Key[],
  label: string,
): Record<Key, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw corrupted(`${label} is not a record`);
  }
  if (!isPlainRecord(value)) throw corrupted(`${label} is not a plain record`);
  const own = Reflect.ownKeys(value);
  if (own.length !== keys.length || !keys.every((key) => own.includes(key))) {
    throw corrupted(`${label} does not contain the exact fields`);
  }
  const copy = Object.create(null) as Record<Key, unknown>;
  for (const key of keys) {
    const entry = readDataEntry(value, key);
    if (!entry) throw corrupted(`${label}.${key} is not an enumerable data property`);
    copy[key] = entry.value;
  }
  return copy;
}

/** Reads who answers from the three columns of a row. Without an agent it is the host's own. */
export function readStoredAgentAcceptance(
  { agent_id: id, agent_version: version, agent_spec_digest: digest }: Record<string, unknown>,
  label: string,
): AgentAcceptanceSnapshot {
  if (id === null && version === null && digest === null) return { source: 'host' };
  const { data } = agentAcceptanceSchema.safeParse({ source: 'app', id, version, digest });
  if (data) return data;
  throw corrupted(`${label}.agent is invalid`);
}

const sessionColumns = [
  'id',
  'agent_id',
  'agent_version',
  'agent_spec_digest',
  'project_id',
  'status',
  'state_json',
  'revision',
  'created_at',
  'updated_at',
] as const;

/** The columns that `parseSessionRow` expects, for a query. */
export const sessionColumnList = sessionColumns.join(', ');

export interface StoredAgentSession {
  readonly id: string;
  readonly agent: AgentAcceptanceSnapshot;
  readonly projectId: string | null;
  readonly status: string;
  /** What the application keeps with the session. */
  readonly state: unknown;
  readonly revision: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export function parseSessionRow(value: unknown, label: string): StoredAgentSession {
  const row = readStoredRecord(value, sessionColumns, label);
  const requireText = (key: (typeof sessionColumns)[number]): string => {
    const text = row[key];
    if (typeof text === 'string' && text !== '') return text;
    throw corrupted(`${label}.${key} is invalid`);
  };
  const requireTime = (key: 'created_at' | 'updated_at'): string => {
    const time = requireText(key);
    if (!Number.isNaN(Date.parse(time)) && new Date(time).toISOString() === time) return time;
    throw corrupted(`${label}.${key} is invalid`);
  };
  const { revision, project_id: projectId } = row;
  if (!Number.isSafeInteger(revision) || Number(revision) < 1) {
    throw corrupted(`${label}.revision is invalid`);
  }
  return {
    id: requireText('id'),
    agent: readStoredAgentAcceptance(row, label),
    projectId: projectId === null ? null : requireText('project_id'),
    status: requireText('status'),
    state: readCanonicalJson(row.state_json, `${label}.state_json`),
    revision: Number(revision),
    createdAt: requireTime('created_at'),
    updatedAt: requireTime('updated_at'),
  };
}

function readCanonicalJson(text: unknown, label: string): unknown {
  if (typeof text !== 'string') throw corrupted(`${label} is invalid`);
  const value = parseJson(text);
  if (value === undefined) throw corrupted(`${label} is not valid JSON`);
  if (isGeneratedJsonValue(value) && canonicalJson(value) === text) return value;
  throw corrupted(`${label} is not canonical JSON`);
}
