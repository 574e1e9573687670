import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { DriveEntry, DriveUpload } from '#shared/spaces/drive.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openTeamSpace } from '../spaces/test-spaces.ts';
import { SpaceFiles } from './space-files.ts';

test('an assistant also sees files whose names are too long for the disk', async () => {
  const folder = temporaryDirectory();
  const { backend, alex, space } = await openTeamSpace({ folder });
  const drive = spaceDrivePath(space.id);
  const add = async (target: string): Promise<DriveEntry> => {
    const body = { path: target, size_bytes: 0 };
    const { data } = await alex<DriveUpload>('POST', `${drive}/materials/uploads`, body);
    return (await alex<DriveUpload>('POST', `${drive}/uploads/${data.upload_id}/complete`)).data
      .entry!;
  };
  const name = '季度报告'.repeat(50);
  const entries = [await add(`/${name}/${name}.txt`), await add(`/${name}/${name}2.txt`)];
  const files = new SpaceFiles({ folder, drive: backend.spaceDrive });
  const shared = path.join(temporaryDirectory(), 'space');
  // Another member can see the name that the first file has there, and give it to a file of theirs.
  const taken = files.listPaths(space.id).get(entries[0]!.id)!;
  entries.push(await add(`/${name}/${path.basename(taken)}`));
  files.share(space.id, shared);
  const paths = files.listPaths(space.id);
  const seen = entries.map(({ id }) => paths.get(id)!);
  expect(new Set(seen).size).toBe(3);
  for (const file of seen) {
    expect(file).toMatch(/^materials\/季度.*\/季度.*\.txt$/);
    expect(readFileSync(path.join(shared, file), 'utf8')).toBe('');
  }
  expect(readdirSync(path.join(shared, 'materials'))).toHaveLength(1);
});
