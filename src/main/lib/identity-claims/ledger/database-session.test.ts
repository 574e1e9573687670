import { copyFileSync, linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { closeDatabase } from '#main/lib/data/db/database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  consumePreparedIdentityClaimDatabase as consume,
  prepareExistingIdentityDatabase,
} from './database-session.ts';

const policy = { active: true, stage: 'phase7' };
let location: ReturnType<typeof PathManager.identityDatabase>;

beforeEach(() => {
  const template = openTestDatabase().$client.name;
  closeDatabase();
  location = PathManager.identityDatabase(temporaryDirectory());
  mkdirSync(location.directory);
  copyFileSync(template, location.path);
  writeFileSync(location.markerPath, '{}');
});

const prepare = (overrides: object = {}) => {
  const { userDataPath } = location;
  const options = { assertExclusive() {}, location, policy, userDataPath, ...overrides };
  const session = prepareExistingIdentityDatabase(options);
  onTestFinished(() => void session.database.$client.close());
  return session;
};

it('hands over the prepared database once, and only for its own location', () => {
  const session = prepare();
  const shared = PathManager.selectiveDatabase(location.userDataPath);
  const invalid = 'CLAIM_DATABASE_SESSION_INVALID';
  expect(() => consume(session, shared, policy)).toThrow(invalid);
  expect(() => consume(session, location, { ...policy, active: false })).toThrow(invalid);
  expect(consume(session, location, policy)).toBe(session.database);
  expect(() => consume(session, location, policy)).toThrow(invalid);
  const closed = prepare();
  closed.database.$client.close();
  expect(() => consume(closed, location, policy)).toThrow(invalid);
});

it.each([
  ['another directory', () => prepare({ userDataPath: '/elsewhere' }), 'SESSION_INVALID'],
  ['shared data', () => prepare({ policy: { active: false, stage: 'off' } }), 'SESSION_INVALID'],
  [
    'a second name of the file',
    () => {
      linkSync(location.path, `${location.path}.link`);
      prepare();
    },
    'CLAIM_UNSAFE_FILE',
  ],
  [
    'a missing marker',
    () => {
      rmSync(location.markerPath);
      prepare();
    },
    'ENOENT',
  ],
])('refuses %s', (_case, open, failure) => {
  expect(open).toThrow(failure);
});
