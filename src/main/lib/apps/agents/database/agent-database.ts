import Database from '#platform/system/sqlite.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { CREATE_SCHEMA_SQL, QUEUE_PAUSES_SCHEMA_SQL, RESPONSE_FORKS_SCHEMA_SQL } from './schema.ts';
import { isSqliteOpenSchemaCompatible, type SchemaObject } from './schema-objects.ts';

const busyTimeoutMs = 5000;
const maxSizeMb = 1024;

/** Reports that this version of the application cannot use a database. */
export class AppDatabaseSchemaMismatchError extends AgentCapabilityError {
  constructor(message: string) {
    super('STORAGE_UNAVAILABLE', message);
  }
}

/** A change of the schema that databases of earlier versions lack. */
export interface AppAgentDatabaseMigration {
  readonly name: string;
  readonly isNeeded: (connection: Database.Database) => boolean;
  readonly up: (connection: Database.Database) => void;
}

/** Migrations are never changed once they have shipped. New ones are added at the end. */
const APP_AGENT_DATABASE_MIGRATIONS: readonly AppAgentDatabaseMigration[] = [
  {
    name: 'create-response-forks',
    isNeeded: (connection) => !hasTable(connection, 'agent_response_forks'),
    up: (connection) => connection.exec(RESPONSE_FORKS_SCHEMA_SQL),
  },
  {
    name: 'create-queue-pauses',
    isNeeded: (connection) => !hasTable(connection, 'agent_queue_pauses'),
    up: (connection) => connection.exec(QUEUE_PAUSES_SCHEMA_SQL),
  },
];

/** Opens the database of an application's agents, and creates or migrates it first. */
export function openDatabase(file: string, appId: string): Database.Database {
  const connection = new Database(file);
  try {
    connection.pragma('journal_mode = WAL');
    connection.pragma(`busy_timeout = ${busyTimeoutMs}`);
    connection.pragma('foreign_keys = ON');
    initializeSchema(connection, appId);
    const pageSize = Number(connection.pragma('page_size', { simple: true }));
    // SQLite refuses what would not fit. Migrations run before, because an application may have used all of it.
    connection.pragma(`max_page_count = ${(maxSizeMb * 1024 * 1024) / pageSize}`);
    if (connection.pragma('foreign_keys', { simple: true }) !== 1) {
      throw new Error('App Agent database foreign keys are disabled');
    }
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

export function initializeSchema(connection: Database.Database, appId: string): void {
  migrateAppAgentDatabase(connection, {
    migrations: APP_AGENT_DATABASE_MIGRATIONS,
    initialize() {
      if (readSchemaObjects(connection).length === 0) createSchema(connection, appId);
    },
    validate: () => validateOpenSchema(connection, appId),
  });
}

function createSchema(connection: Database.Database, appId: string): void {
  connection.exec(CREATE_SCHEMA_SQL);
  connection.prepare('INSERT INTO app_agent_metadata (app_id) VALUES (?)').run(appId);
}

/** Applies the migrations that a database needs. Changes nothing if one of the steps fails. */
export function migrateAppAgentDatabase(
  connection: Database.Database,
  {
    migrations,
    initialize,
    validate,
  }: {
    readonly migrations: readonly AppAgentDatabaseMigration[];
    readonly initialize: () => void;
    readonly validate: () => void;
  },
): void {
  if (new Set(migrations.map(({ name }) => name)).size < migrations.length) {
    throw new Error('App Agent database migrations contain duplicate names');
  }
  const migrate = connection.transaction(() => {
    initialize();
    let isChanged = false;
    for (const { isNeeded, up } of migrations) {
      if (!isNeeded(connection)) continue;
      up(connection);
      isChanged = true;
    }
    validate();
    // The check reads every row, and SQLite keeps the references intact at all other times.
    if (isChanged && (connection.pragma('foreign_key_check') as unknown[]).length > 0) {
      throw new Error('App Agent database foreign key integrity is invalid');
    }
  });
  // Rebuilding a table would otherwise delete the rows that refer to it. SQLite ignores this inside a transaction.
  connection.pragma('foreign_keys = OFF');
  try {
    migrate.immediate();
  } finally {
    connection.pragma('foreign_keys = ON');
  }
}

let expectedSchema: readonly SchemaObject[] | undefined;

/** Returns the objects that a database of this version has. */
function getExpectedSchema(appId: string): readonly SchemaObject[] {
  if (expectedSchema) return expectedSchema;
  const connection = new Database(':memory:');
  try {
    migrateAppAgentDatabase(connection, {
      migrations: APP_AGENT_DATABASE_MIGRATIONS,
      initialize: () => createSchema(connection, appId),
      validate() {},
    });
    return (expectedSchema = readSchemaObjects(connection));
  } finally {
    connection.close();
  }
}

/** Throws if the database belongs to another application or lacks something that this version needs. */
function validateOpenSchema(connection: Database.Database, appId: string): void {
  const toKey = ({ type, name }: SchemaObject): string => `${type} ${name}`;
  const present = new Map(readSchemaObjects(connection).map((object) => [toKey(object), object]));
  const expected = getExpectedSchema(appId);
  if (!expected.every((object) => present.has(toKey(object)))) {
    const message = 'App Agent database schema is missing required objects';
    throw new AppDatabaseSchemaMismatchError(message);
  }
  assertDatabaseIdentity(connection, appId);
  for (const object of expected) {
    const key = toKey(object);
    if (isSqliteOpenSchemaCompatible(connection, present.get(key)!, object)) continue;
    const message = `App Agent database schema definition is invalid: ${key}`;
    throw new AppDatabaseSchemaMismatchError(message);
  }
}

function assertDatabaseIdentity(connection: Database.Database, appId: string): void {
  if (!hasTable(connection, 'app_agent_metadata')) {
    const message = 'App Agent database schema is missing required table: app_agent_metadata';
    throw new AppDatabaseSchemaMismatchError(message);
  }
  const columns = connection.pragma('table_info(app_agent_metadata)') as { name: string }[];
  if (!columns.some(({ name }) => name === 'app_id')) {
    const message =
      'App Agent database schema is missing required column: app_agent_metadata.app_id';
    throw new AppDatabaseSchemaMismatchError(message);
  }
  const owners = connection.prepare('SELECT app_id FROM app_agent_metadata').pluck().all();
  if (owners.length === 1 && owners[0] === appId) return;
  throw new Error('App Agent database identity does not match its App');
}

function readSchemaObjects(connection: Database.Database): SchemaObject[] {
  return connection
    .prepare<[], SchemaObject>(
      String.raw`SELECT type, name, sql FROM sqlite_schema
       WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite\_%' ESCAPE '\'`,
    )
    .all();
}

function hasTable(connection: Database.Database, name: string): boolean {
  return (
    connection
      .prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?")
      .get(name) !== undefined
  );
}

/** Turns a failure of SQLite into one that application code can handle. Returns any other error as it is. */
export function toStorageError(error: unknown): unknown {
  if (!(error instanceof Database.SqliteError)) return error;
  const code = /^SQLITE_(?:CORRUPT|NOTADB)/.test(error.code)
    ? 'STORAGE_CORRUPTED'
    : /^SQLITE_(?:BUSY|LOCKED)/.test(error.code)
      ? 'STORAGE_BUSY'
      : 'STORAGE_UNAVAILABLE';
  const message =
    error.code === 'SQLITE_FULL'
      ? `The disk is full, or the application has used the ${maxSizeMb} MB that its conversations may take`
      : 'The data of the application cannot be accessed';
  const failure = new AgentCapabilityError(code, message);
  failure.cause = error;
  return failure;
}
