import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { errorCode } from '#shared/errors.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { prepareIdentityDatabase } from './main-database.ts';

const ready = '{"version":1,"stage":"phase7"}';

it.each([
  ['a new device', {}, undefined],
  ['a first start that was interrupted', { database: '' }, undefined],
  ['a later start', { database: 'rows', marker: ready }, undefined],
  ['a lost marker', { database: 'rows' }, 'MAIN_DATABASE_INCOMPLETE'],
  ['a lost database', { marker: ready }, 'MAIN_DATABASE_INCOMPLETE'],
  ['a lost database with its latest changes', { wal: 'rows' }, 'MAIN_DATABASE_INCOMPLETE'],
  ['a damaged marker', { database: 'rows', marker: '{"vers' }, 'MAIN_DATABASE_INCOMPLETE'],
  [
    'data of a later release',
    { database: 'rows', marker: '{"version":1,"stage":"phase8"}' },
    'SELECTIVE_COMPATIBLE_READER_REQUIRED',
  ],
] as const)('makes a database only where there was none: %s', (_what, before, failure) => {
  const location = PathManager.identityDatabase(temporaryDirectory());
  const files = {
    database: location.path,
    marker: location.markerPath,
    wal: `${location.path}-wal`,
  };
  mkdirSync(location.directory);
  for (const [name, content] of Object.entries(before)) {
    writeFileSync(files[name as keyof typeof files], content);
  }
  let outcome: string | undefined;
  try {
    prepareIdentityDatabase(location, () => {});
  } catch (error) {
    outcome = errorCode(error);
  }
  expect(outcome).toBe(failure);
  const read = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : undefined);
  const after = {
    database: read(files.database),
    marker: read(files.marker),
    wal: read(files.wal),
  };
  expect(after).toEqual(failure ? before : { database: '', marker: ready, ...before });
});
