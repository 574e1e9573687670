import type Database from 'better-sqlite3';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import { type AgentSpec, normalizeAgentSpec } from './agent-spec.ts';

export interface AgentDefinition {
  readonly appId: string;
  readonly spec: AgentSpec;
  readonly digest: string;
}

/** An installed version of an application. */
export interface AgentOrigin {
  readonly appId: string;
  readonly installationId: string;
  readonly packageOperationId: string;
}

export type MainAgentDefinition = AgentDefinition & AgentOrigin;

type PersistResult = 'created' | 'existing' | 'conflict';

interface AgentRow {
  readonly spec_digest: unknown;
  readonly spec_json: unknown;
}

/** The agents that applications have described. Each version of one is stored once and never changes. */
export class AgentDefinitionRepository {
  readonly #databases: AppAgentDatabases;

  constructor(databases: AppAgentDatabases) {
    this.#databases = databases;
  }

  /** Stores a new agent, or a new version of one. */
  mutate(
    input: MainAgentDefinition,
    mode: 'create' | 'update',
  ): PersistResult | 'already_exists' | 'not_found' {
    const { appId, spec } = input;
    const database = this.#databases.forApp(appId);
    return database
      .transaction(() => {
        const current = this.getCurrent({ ...input, agentId: spec.id });
        if (mode === 'create' && current) return 'already_exists';
        if (mode === 'update' && !current) return 'not_found';
        const isStored = findVersion(database, spec.id, spec.version) !== undefined;
        // A version that was replaced never comes back.
        if (isStored && current && current.spec.version !== spec.version) return 'conflict';
        const result = persistDefinition(database, input);
        if (result === 'conflict') return result;
        if (mode === 'update' && this.resolveMain(input)?.spec.id === spec.id) {
          setMainAgent(database, input);
        }
        return result;
      })
      .immediate();
  }

  /** Returns the version of an agent that new sessions get. */
  getCurrent({
    agentId,
    ...origin
  }: AgentOrigin & { readonly agentId: string }): AgentDefinition | undefined {
    const { appId } = origin;
    const main = this.resolveMain(origin);
    if (main?.spec.id === agentId) return main;
    const row = this.#databases
      .forApp(appId)
      .prepare<[string, string], AgentRow>(
        `SELECT spec_digest, spec_json FROM agents
         WHERE app_id = ? AND agent_id = ? ORDER BY rowid DESC LIMIT 1`,
      )
      .get(appId, agentId);
    return row && readDefinition(appId, row);
  }

  /** Returns the current versions of the agents after the cursor, by their ids. */
  listCurrent(
    origin: AgentOrigin,
    cursor: string | null,
    limit: number,
  ): readonly AgentDefinition[] {
    const { appId } = origin;
    const main = this.resolveMain(origin);
    return this.#databases
      .forApp(appId)
      .prepare<[string, string, number], AgentRow>(
        `SELECT spec_digest, spec_json FROM agents WHERE rowid IN (
           SELECT max(rowid) FROM agents WHERE app_id = ? AND agent_id > ? GROUP BY agent_id
         ) ORDER BY agent_id LIMIT ?`,
      )
      .all(appId, cursor ?? '', limit)
      .map((row) => {
        const definition = readDefinition(appId, row);
        return main?.spec.id === definition.spec.id ? main : definition;
      });
  }

  /** Returns the main agent, unless it was published for another installed version. */
  resolveMain({
    appId,
    installationId,
    packageOperationId,
  }: AgentOrigin): MainAgentDefinition | undefined {
    const row = this.#databases
      .forApp(appId)
      .prepare<[string, string, string], AgentRow>(
        `SELECT role.agent_spec_digest AS spec_digest, agent.spec_json FROM agent_roles AS role
         JOIN agents AS agent ON agent.agent_id = role.agent_id AND agent.version = role.agent_version
         WHERE role.role = 'main' AND role.app_id = ? AND role.installation_id = ?
           AND role.package_operation_id = ?`,
      )
      .get(appId, installationId, packageOperationId);
    if (!row) return undefined;
    const definition = readDefinition(appId, row);
    return Object.freeze({ ...definition, installationId, packageOperationId });
  }

  /** Returns the definition to which a session or a request has committed. */
  resolve({
    appId,
    agentId,
    agentVersion,
    agentDigest,
  }: {
    readonly appId: string;
    readonly agentId: string;
    readonly agentVersion: string;
    readonly agentDigest: string;
  }): AgentDefinition | undefined {
    const row = findVersion(this.#databases.forApp(appId), agentId, agentVersion);
    const definition = row && readDefinition(appId, row);
    return definition?.digest === agentDigest ? definition : undefined;
  }

  /** Returns every version of the agents after the cursor, the newest version of each first. */
  list(appId: string, cursor: string | null, limit: number): readonly AgentDefinition[] {
    return this.#databases
      .forApp(appId)
      .prepare<[string, string, number], AgentRow>(
        `SELECT spec_digest, spec_json FROM agents WHERE agent_id IN (
           SELECT DISTINCT agent_id FROM agents WHERE app_id = ? AND agent_id > ?
           ORDER BY agent_id LIMIT ?
         ) ORDER BY agent_id, created_at DESC, version DESC`,
      )
      .all(appId, cursor ?? '', limit)
      .map((row) => readDefinition(appId, row));
  }

  /** Makes an agent the main agent of an installed version. */
  publishMain(input: MainAgentDefinition): MainAgentDefinition {
    const database = this.#databases.forApp(input.appId);
    database
      .transaction(() => {
        requirePersisted(database, input);
        setMainAgent(database, input);
      })
      .immediate();
    return this.resolveMain(input)!;
  }

  clearMain(appId: string): void {
    this.#databases.forApp(appId).prepare("DELETE FROM agent_roles WHERE role = 'main'").run();
  }
}

/** Stores a version of an agent within the transaction of the caller. Returns "conflict" if it has other content. */
export function persistDefinition(
  database: Database.Database,
  { appId, spec, digest }: AgentDefinition,
): PersistResult {
  const text = canonicalJson(spec);
  if (sha256Hex(text) !== digest) throw new Error('Agent definition digest is invalid');
  const row = findVersion(database, spec.id, spec.version);
  if (row) {
    if (row.app_id !== appId) throw new Error('Stored Agent definition belongs to another App');
    if (typeof row.spec_digest !== 'string' || typeof row.spec_json !== 'string') {
      throw new Error('Stored Agent definition is invalid');
    }
    return canonicalJson(readDefinition(appId, row).spec) === text ? 'existing' : 'conflict';
  }
  database
    .prepare(
      `INSERT INTO agents (app_id, agent_id, version, spec_digest, spec_json, created_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(appId, spec.id, spec.version, digest, text, Date.now());
  return 'created';
}

/** Does the same for callers to whom a conflict is a failure. */
export function requirePersisted(database: Database.Database, definition: AgentDefinition): void {
  if (persistDefinition(database, definition) !== 'conflict') return;
  const message = 'Agent definition version has different content';
  throw new AgentCapabilityError('AGENT_REGISTRATION_CONFLICT', message);
}

function setMainAgent(
  database: Database.Database,
  { appId, installationId, packageOperationId, spec, digest }: MainAgentDefinition,
): void {
  database
    .prepare(
      `INSERT OR REPLACE INTO agent_roles (
         role, app_id, installation_id, package_operation_id,
         agent_id, agent_version, agent_spec_digest, updated_at
       ) VALUES ('main', ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(appId, installationId, packageOperationId, spec.id, spec.version, digest, Date.now());
}

function findVersion(
  database: Database.Database,
  agentId: string,
  version: string,
): (AgentRow & { readonly app_id: unknown }) | undefined {
  return database
    .prepare<[string, string], AgentRow & { app_id: unknown }>(
      'SELECT app_id, spec_digest, spec_json FROM agents WHERE agent_id = ? AND version = ?',
    )
    .get(agentId, version);
}

/** Reads a definition whose JSON and digest are stored. Throws if they do not belong together. */
function readDefinition(
  appId: string,
  { spec_json: text, spec_digest }: AgentRow,
): AgentDefinition {
  let value: unknown;
  try {
    value = JSON.parse(String(text));
  } catch (cause) {
    throw new Error('Stored Agent definition JSON is invalid', { cause });
  }
  const spec = normalizeAgentSpec(value);
  if (canonicalJson(spec) === text && sha256Hex(text) === spec_digest) {
    return Object.freeze({ appId, spec, digest: spec_digest });
  }
  throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Stored Agent definition is corrupted');
}
