import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { closeDatabase } from '#main/lib/data/db/database.ts';
import { bindSourceRoots } from '#main/lib/system/identity-startup/bind-source-roots.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { resolveIdentityIsolationStartup } from '#main/lib/system/identity-startup/isolation-flag.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SelectiveEnvironmentStore } from './environment-store.ts';
import {
  consumeLegacySharedDatabasePermit as consume,
  createSelectiveDatabaseOwner,
  openSelectiveMigrationDatabase,
  prepareLegacySharedDatabasePermit,
} from './legacy-database.ts';

function createDevice() {
  const home = temporaryDirectory();
  const source = { userData: path.join(home, 'data'), sdkRoot: path.join(home, '.agent') };
  bindSourceRoots(source);
  const startup = resolveIdentityIsolationStartup(source);
  const durability = createSelectiveDurability(() => {});
  const store = new SelectiveEnvironmentStore(source, durability, undefined, startup);
  const { userData } = source;
  const file = path.join(userData, 'data/agents.db');
  mkdirSync(path.dirname(file));
  return { userData, file, issue: () => prepareLegacySharedDatabasePermit(userData, store) };
}

it('permits opening the shared database once', () => {
  const { userData, file, issue } = createDevice();
  expect(consume(undefined, '/anywhere')).toBe(false);
  const permit = issue();
  expect(() => consume(permit, '/elsewhere')).toThrow('SELECTIVE_SHARED_PERMIT_INVALID');
  expect(() => consume(permit, userData)).toThrow('SELECTIVE_SHARED_PERMIT_INVALID');
  expect(consume(issue(), userData)).toBe(true);
  writeFileSync(file, '');
  expect(() => consume(issue(), userData)).toThrow('SELECTIVE_SOURCE_DATABASE_INVALID');
});

it('opens the shared database for a migration in place, and never creates it', () => {
  const { userData, file } = createDevice();
  const policy = { active: true, stage: 'phase7' };
  const open = (inspect?: () => void) => openSelectiveMigrationDatabase(userData, policy, inspect);
  const refuse = () => {
    throw new Error('Inspected too early');
  };
  expect(() =>
    openSelectiveMigrationDatabase(userData, { ...policy, active: false }, refuse),
  ).toThrow('CLAIM_PHASE_REQUIRED');
  expect(() => open()).toThrow('ENOENT');
  writeFileSync(file, 'x'.repeat(200));
  expect(() => open()).toThrow('SELECTIVE_SOURCE_DATABASE_INVALID');
  copyFileSync(openTestDatabase().$client.name, file);
  closeDatabase();
  const { $client } = createSelectiveDatabaseOwner(userData, policy)();
  expect($client.pragma('foreign_keys', { simple: true })).toBe(1);
  $client.close();
});
