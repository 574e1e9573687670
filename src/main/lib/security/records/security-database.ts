import { existsSync, mkdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';

const log = createCategoryLogger('SecurityCenter');
const fileName = 's-center.db';

const tables = `
CREATE TABLE IF NOT EXISTS security_events (
  id TEXT PRIMARY KEY, sub_chat_id TEXT NOT NULL, turn_id TEXT, operation_fingerprint TEXT NOT NULL,
  risk_level TEXT NOT NULL, risk_source TEXT NOT NULL, assessment_state TEXT NOT NULL,
  rule_version TEXT NOT NULL, reason_codes TEXT NOT NULL, model_risk_level TEXT, model_review_id TEXT);
CREATE TABLE IF NOT EXISTS security_approval_records (
  id INTEGER PRIMARY KEY, tool_use_id TEXT NOT NULL UNIQUE, identity_key TEXT NOT NULL,
  sub_chat_id TEXT NOT NULL, tool_name TEXT NOT NULL, category TEXT NOT NULL, summary TEXT NOT NULL,
  decision TEXT NOT NULL, approval_method TEXT NOT NULL, decision_surface TEXT NOT NULL,
  created_at INTEGER NOT NULL, security_event_id TEXT NOT NULL REFERENCES security_events (id));
CREATE TABLE IF NOT EXISTS security_protection_records (
  id INTEGER PRIMARY KEY, event_key TEXT NOT NULL UNIQUE, identity_key TEXT NOT NULL,
  sub_chat_id TEXT NOT NULL, category TEXT NOT NULL, source TEXT NOT NULL, outcome TEXT NOT NULL,
  event_details TEXT NOT NULL, created_at INTEGER NOT NULL,
  security_event_id TEXT NOT NULL REFERENCES security_events (id));
CREATE INDEX IF NOT EXISTS approvals_by_time ON security_approval_records (identity_key, created_at);
CREATE INDEX IF NOT EXISTS protections_by_time ON security_protection_records (identity_key, created_at);`;

let current: Database.Database | undefined;

/** Returns the records database of the current identity. */
export function getSecurityCenterDatabase(): Database.Database {
  const file = path.toNamespacedPath(chooseDatabasePath());
  if (current?.name !== file) {
    closeSecurityCenterDatabase();
    current = openSecurityDatabase(file);
  }
  return current;
}

export function closeSecurityCenterDatabase(): void {
  current?.close();
  current = undefined;
}

function chooseDatabasePath(): string {
  const scope = getChatIdentityScope();
  const roots = readIdentityStartupRoots();
  const isPerIdentity = roots?.sdkLayout === 'identities' && roots.databaseKind !== 'shared';
  if (scope && isPerIdentity) return securityIdentityDatabasePath(scope.identityKey);
  return sharedSecurityDatabasePath(getDeviceUserDataDir());
}

/** Returns the records database of an installation whose accounts share it. */
export function sharedSecurityDatabasePath(userData: string): string {
  return path.join(userData, 'data', fileName);
}

export function securityIdentityDatabasePath(identityKey: string): string {
  return path.join(getDeviceUserDataDir(), 'data', 'security', sha256Hex(identityKey), fileName);
}

export function openSecurityDatabase(file: string): Database.Database {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  let database = new Database(file);
  try {
    if (hasEarlierLayout(database)) {
      database.close();
      moveAside(file);
      log.warn('Reset unreleased legacy security records database');
      database = new Database(file);
    }
    database.pragma('busy_timeout = 5000');
    database.pragma('journal_mode = WAL');
    database.pragma('foreign_keys = ON');
    database.exec(tables);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

function hasEarlierLayout(database: Database.Database): boolean {
  const readColumns = database.prepare('SELECT name FROM pragma_table_info(?)').pluck();
  return ['security_approval_records', 'security_protection_records'].some((table) => {
    const columns = readColumns.all(table);
    return columns.includes('risk_level') && !columns.includes('security_event_id');
  });
}

function moveAside(file: string): void {
  const target = `${file}.legacy-${Date.now()}`;
  for (const suffix of ['', '-wal', '-shm']) {
    if (existsSync(file + suffix)) renameSync(file + suffix, target + suffix);
  }
}
