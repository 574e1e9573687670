import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { RuntimeMediaAssetStore } from './runtime-media-asset-store.ts';

test.each([
  ['image', 'image/jpeg', '.jpg'],
  ['image', 'image/svg+xml', '.svg'],
  ['audio', 'audio/x-wav', '.wav'],
  ['audio', 'audio/mpeg', '.mp3'],
  ['image', '../../x', '.png'],
] as const)('an %s of type %s is stored as a file that opens as one', async (...given) => {
  const [mediaType, mimeType, extension] = given;
  const store = new RuntimeMediaAssetStore({ getUploadsDirectory: temporaryDirectory });
  const asset = { chatId: 'chat', assetId: '../a', mediaType, mimeType, base64Data: 'QQ==' };
  const file = await store.persist(asset);
  expect(path.extname(file.fileName)).toBe(extension);
  expect(readFileSync(file.path, 'utf8')).toBe('A');
});
