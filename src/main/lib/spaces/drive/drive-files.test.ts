import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { RemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import type { Sender } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { DrivePreview } from '#shared/spaces/drive.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openTestSpaces } from '../test/open-spaces.ts';
import { DriveFiles } from './drive-files.ts';
import { DrivePreviews } from './drive-previews.ts';
import { DriveUploads } from './drive-uploads.ts';
import { startSpaceLocalArtifactUpload } from './local-artifacts.ts';
import { resolveSpacePreview, usableDrivePreview } from './preview-kinds.ts';
import { SpaceDrive } from './space-drive.ts';

async function openFiles() {
  const spaces = await openTestSpaces();
  const { spaceApi: api, backend, context, manager } = spaces;
  const drive = new SpaceDrive({ api, log: silentLogger });
  const deps = {
    drive,
    assertDriveContext: () => api.assertSpaceScope(context.scope),
    fetch: backend.fetch,
    log: silentLogger,
  };
  const folder = temporaryDirectory();
  const uploads = new DriveUploads(deps);
  const addFile = async (name: string, content: string) => {
    writeFileSync(path.join(folder, name), content);
    const { id } = await uploads.start(context, '/', path.join(folder, name));
    return (await uploads.wait(context, id)).entryId!;
  };
  const cache = new RemoteFileCache({
    directory: () => path.join(folder, 'cache'),
    fetch: backend.fetch,
  });
  const saved = path.join(folder, 'saved.txt');
  const files = new DriveFiles({ ...deps, cache: () => cache, chooseTarget: async () => saved });
  const { scope } = manager.getLocalIdentityStatus();
  const asUser = <Result>(work: () => Result) => runWithChatIdentityScope(scope!, work);
  const previews = new DrivePreviews(deps);
  return { ...spaces, drive, folder, uploads, addFile, files, saved, asUser, previews };
}

it('brings a file to this computer, for as long as the user belongs to the space', async () => {
  const { addFile, files, saved, context, backend, space } = await openFiles();
  const id = await addFile('plan.txt', 'the plan');
  const { filePath, fileName } = await files.cacheSpaceDriveFile(context, id);
  expect([fileName, readFileSync(filePath, 'utf8')]).toEqual(['plan.txt', 'the plan']);
  expect(await files.saveAs(context, id, undefined)).toEqual({ state: 'saved', filePath: saved });
  expect(readFileSync(saved, 'utf8')).toBe('the plan');
  backend.spaces.delete(space.id);
  await expect(files.cacheSpaceDriveFile(context, id)).rejects.toMatchObject({
    trpcDetails: { driveCode: 'not_found', httpStatus: '404' },
  });
});

it('adds a file of the library to a space, unless it is gone', async () => {
  const { folder, uploads, context, asUser, drive } = await openFiles();
  const file = path.join(folder, 'report.md');
  writeFileSync(file, '# Report');
  const add = (found?: string) =>
    asUser(() =>
      startSpaceLocalArtifactUpload(context, '1', { uploads, resolve: async () => found }),
    );
  await expect(add()).rejects.toThrow('Local artifact unavailable');
  const { entryId = '' } = await uploads.wait(context, (await add(file)).id);
  expect(await drive.statById(context, entryId)).toMatchObject({ path: '/report.md' });
});

/** Returns a document that can be left. */
function openDocument(documentId: string) {
  const unloaded = new Emitter<{ documentId: string }>();
  const sender = { documentId, isCurrent: true, page: { onUnloaded: unloaded.on } };
  return { sender: sender as unknown as Sender, leave: () => unloaded.emit({ documentId }) };
}

it('serves a picture until its last view, its document or its account is gone', async () => {
  const { addFile, previews, context, asUser, signInAs } = await openFiles();
  const id = await addFile('a.png', 'pixels');
  const [first, second] = [openDocument('1'), openDocument('2')];
  const open = ({ sender }: typeof first) => asUser(() => previews.open(context, id, sender));
  const load = async (address = '') => {
    const response = await previews.serve(new Request(address));
    return response.ok ? response.text() : response.status;
  };
  const { address, ...preview } = await open(first);
  expect(preview).toMatchObject({ kind: 'image', isShown: true, name: 'a.png', sizeBytes: 6 });
  expect((await open(first)).address).toBe(address);
  const { address: other } = await open(second);
  const third = (await open(openDocument('3'))).address;
  expect(await load(address)).toBe('pixels');

  const foreign = { ...context, scope: { ...context.scope, orgId: 'other' } };
  previews.revokeSpacePreview(address!, foreign);
  asUser(() => previews.revokeSpacePreview(address!, context));
  expect(await load(address)).toBe('pixels');
  asUser(() => previews.revokeSpacePreview(address!, context));
  expect(await load(address)).toBe(404);

  expect(await load(other)).toBe('pixels');
  second.leave();
  expect(await load(other)).toBe(404);
  await signInAs('robin-harbour');
  expect(await load(third)).toBe(403);
});

it('asks for another address once that of a picture has expired', async () => {
  const { addFile, previews, context, asUser, backend, drive } = await openFiles();
  const id = await addFile('a.png', 'pixels');
  const preview = await drive.preview(context, id);
  const expired = { ...preview, url: 'https://gone.test/', url_expires_in: Number.MIN_VALUE };
  const path = `${spaceDrivePath(context.spaceId)}/entries/${id}/preview`;
  backend.faultInjector.arrange([{ path, status: 200, body: expired, times: 1 }]);
  const { sender } = openDocument('1');
  const { address } = await asUser(() => previews.open(context, id, sender));
  const response = await previews.serve(new Request(address!));
  expect([response.headers.get('content-type'), await response.text()]).toEqual([
    'image/png',
    'pixels',
  ]);
});

const direct = {
  type: 'direct',
  viewer: 'text',
  mime_type: 'text/plain',
  file_name: 'notes.txt',
  size_bytes: 1,
  version: '1',
  url: 'https://files.test/1',
  url_expires_in: 60,
};
const weboffice = { permission: 'readonly', weboffice_url: 'https://office.test/1' };

it.each<[object, string | undefined]>([
  [{}, 'text'],
  [{ file_name: 'README.MD' }, 'markdown'],
  [{ mime_type: 'text/markdown; charset=utf-8' }, 'markdown'],
  [{ viewer: 'html_sandbox' }, 'html'],
  [{ viewer: 'office' }, 'unsupported'],
  [{ type: 'weboffice', viewer: 'office', weboffice }, 'office'],
  [
    {
      type: 'weboffice',
      viewer: 'office',
      weboffice: { ...weboffice, permission: 'edit' },
    },
    undefined,
  ],
  [{ url_expires_in: 0 }, undefined],
  [{ url_expires_in: Infinity }, undefined],
  [{ version: undefined }, undefined],
])('a preview with %o is shown as %s', (change, kind) => {
  const preview = usableDrivePreview({ ...direct, ...change } as DrivePreview);
  expect(preview && resolveSpacePreview(preview).kind).toBe(kind);
});
