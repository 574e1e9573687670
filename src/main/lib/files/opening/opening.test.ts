import { renameSync, writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { testAppViewer as candidate } from '#shared/files/test-viewers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileOpenBindingService } from './file-open-binding-service.ts';
import type { ChatSource } from './file-open-source.ts';
import { FileViewerPresentationService } from './file-viewer-presentation-service.ts';

const source: ChatSource = { chatId: 'chat', subChatId: 'sub', executionEnv: 'local' };
const caller = { appId: 'app', installationId: 'installation', windowId: 1 };

function setUp() {
  const folder = temporaryDirectory();
  const filePath = path.join(folder, 'a.csv');
  writeFileSync(filePath, '1,2');
  const current = { ...source };
  const bindings = new FileOpenBindingService({
    authorizeChatFile: (_source, file) => realpath(file),
  });
  const presentations = new FileViewerPresentationService({
    bindings,
    enabled: () => true,
    isWindowCurrent: () => true,
    requireCandidate: () => {},
    source: () => current,
    startCandidate: async () => ({ success: false, reason: 'crashed' }),
  });
  return { folder, filePath, current, bindings, presentations };
}

it('binds a file for one caller, until another file takes its place', async () => {
  const { filePath, bindings, presentations } = setUp();
  const presentation = await presentations.createArtifact(1, { candidate, filePath }, { source });
  const binding = await presentations.toolResource(presentation);
  const validate = (windowId = 1) =>
    bindings.validate(binding, { ...caller, windowId }, presentation);
  expect(binding).toMatchObject({ name: 'a.csv', mimeType: 'text/csv', sizeBytes: 3 });
  await expect(validate(2)).rejects.toMatchObject({ code: 'INVALID_BINDING' });
  await expect(validate()).resolves.toMatchObject({ realPath: filePath });
  writeFileSync(`${filePath}.new`, '3,4');
  renameSync(`${filePath}.new`, filePath);
  await expect(validate()).rejects.toMatchObject({ code: 'FILE_CHANGED' });
  await expect(validate()).rejects.toMatchObject({ code: 'INVALID_BINDING' });
});

it('refuses a foreign or altered presentation, and ends a stale one', async () => {
  const { filePath, current, presentations } = setUp();
  const presentation = await presentations.createArtifact(1, { candidate, filePath }, { source });
  expect(() => presentations.assert(presentation, 2)).toThrow('unavailable');
  expect(() => presentations.assert({ ...presentation, appId: 'other' })).toThrow('unavailable');
  current.executionEnv = 'vzx';
  expect(() => presentations.assert(presentation, 1)).toThrow('File viewer source is stale');
  current.executionEnv = 'local';
  expect(() => presentations.assert(presentation, 1)).toThrow('unavailable');
});
