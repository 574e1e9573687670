import { randomBytes } from 'node:crypto';
import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { requestUrl } from '#main/lib/network/request-options.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type MediaModel, MediaReadService } from './media-read-service.ts';
import { prepareLocalMedia } from './prepare-media.ts';

test('images and audio go to their models, and nothing outside the workspace does', async () => {
  const root = temporaryDirectory();
  const outside = path.join(temporaryDirectory(), 'a.png');
  for (const name of [outside, 'a.png', 'a.mp3', 'a.gif'])
    writeFileSync(path.resolve(root, name), 'abc');
  const echo = (apiProtocol: 'anthropic' | 'openai'): MediaModel => ({
    route: { apiProtocol, modelId: 'm' },
    ask: async ({ body }) => ({ text: JSON.stringify(body), truncated: false }),
  });
  const asked: string[] = [];
  const service = new MediaReadService({
    getWorkspaceRoots: () => [root],
    resolveImageModel: async () => echo('anthropic'),
    resolveAudioVideoModel: () => Promise.reject(new Error('No route')),
    getDefaultOmniModel: ({ subChatId }) => (subChatId === 'own-key' ? undefined : echo('openai')),
    fetch: async (input) => {
      const { href } = requestUrl(input);
      asked.push(href);
      if (href.endsWith('/moved')) return Response.redirect('https://other.example/a.png');
      return new Response('abc', { headers: { 'content-type': 'image/png' } });
    },
    log: silentLogger,
  });
  const call = {
    chatId: 'c',
    subChatId: 's',
    turnId: 't',
    signal: new AbortController().signal,
    admitAddress: async (url: string) => {
      if (url.includes('evil')) throw new Error('The user said no');
    },
  };
  const read = (file: string, subChatId = 's') =>
    service.read({ files: [file], prompt: 'What?', maxTokens: 9 }, { ...call, subChatId });
  expect(await read(`${root}/a.png`)).toContain('"media_type":"image/png","data":"YWJj"');
  expect(await read(`${root}/a.mp3`)).toContain('"input_audio":{"data":"YWJj","format":"mp3"}');
  await expect(read(`${root}/a.mp3`, 'own-key')).rejects.toThrow('No route');
  await expect(read(outside)).rejects.toThrow('outside');
  await expect(read(`${root}/a.gif`)).rejects.toThrow('no picture');
  await expect(read('https://ann:pw@host/a.png')).rejects.toThrow('without embedded credentials');
  await expect(read('https://evil.example/a.png?d=4200')).rejects.toThrow('said no');
  expect(asked).toEqual([]);
  // The model's server gets the picture, and no address.
  expect(await read('https://host.example/a')).toContain('"media_type":"image/png","data":"YWJj"');
  await expect(read('https://host.example/moved')).rejects.toThrow('https://other.example/a.png');

  const raw = { width: 1300, height: 1300, channels: 3 } as const;
  await sharp(randomBytes(1300 ** 2 * 3), { raw }).toFile(`${root}/photo.png`);
  expect((await read(`${root}/photo.png`)).length).toBeLessThan(5 * 1024 ** 2);

  const swapAfterCheck = async (file: string): Promise<string> => {
    rmSync(file);
    symlinkSync(outside, file);
    return file;
  };
  await expect(prepareLocalMedia(`${root}/a.png`, [root], swapAfterCheck)).rejects.toThrow(
    'somewhere else',
  );
});
