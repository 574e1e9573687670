import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { windowsProgram } from '../test/runtime-files.ts';
import { readModelSource } from './model-source.ts';
import { modelFileName, offerModel, runtimeFileName } from './test/offered-model.ts';

const read = (address: string) => readModelSource(address, { fetch });

test('describes a folder once, and again when its files change', async () => {
  const { folder, source } = await offerModel();
  expect(source.configuration).toMatchObject({ id: 'Small-Model', displayName: 'Small-Model' });
  expect(source.runtimes).toMatchObject([
    {
      architecture: 'x64',
      backend: 'cpu',
      runtime: {
        fileName: runtimeFileName,
        executableRelativePath: 'llama-server.exe',
        executableFormat: { kind: 'pe', machine: 'x64' },
        requiredFiles: [{ relativePath: 'lib/ggml.dll', sizeBytes: 7 }],
      },
    },
  ]);
  const document = path.join(folder, 'local-model.json');
  const edited = JSON.parse(readFileSync(document, 'utf8'));
  edited.configuration.displayName = 'My model';
  edited.configuration.inference = { contextSize: 4096 };
  writeFileSync(document, JSON.stringify(edited));
  const settings = { displayName: 'My model', inference: { contextSize: 4096 } };
  expect((await read(folder)).configuration).toMatchObject(settings);

  writeFileSync(path.join(folder, modelFileName), 'other weights');
  const newer = 'llama-b7001-bin-win-cpu-x64.zip';
  writeFileSync(
    path.join(folder, newer),
    await buildZip({ 'llama-server.exe': windowsProgram('') }),
  );
  const changed = await read(folder);
  expect(changed.configuration).toMatchObject({ ...settings, model: { sizeBytes: 13 } });
  expect(changed.configuration.version).not.toBe(source.configuration.version);
  expect(changed.runtimes.map(({ runtime }) => runtime.fileName)).toEqual([newer]);
});

test('reads the description of a folder from a web server', async () => {
  const { folder, source } = await offerModel();
  let document = readFileSync(path.join(folder, 'local-model.json'), 'utf8');
  const port = await startServer(({ url }, response) => {
    if (url === '/models/local-model.json') response.end(document);
    else response.writeHead(404).end();
  });
  const origin = `http://127.0.0.1:${port}`;
  const remote = await read(`${origin}/models/`);
  expect(remote.configuration.model).toEqual({
    ...source.configuration.model,
    sourceUrl: `${origin}/models/${modelFileName}`,
  });
  document = document.replaceAll(modelFileName, 'file:///etc/passwd');
  await expect(read(`${origin}/models`)).rejects.toThrow('names an address without https');
  await expect(read(`${origin}/other`)).rejects.toThrow('answered HTTP 404');
  await expect(read('http://models.example/')).rejects.toThrow('Name a folder or an address');
  const redirected = async () =>
    Object.defineProperty(new Response(document), 'url', { value: 'http://models.example/' });
  await expect(readModelSource('https://models.example/', { fetch: redirected })).rejects.toThrow(
    'redirects to an address without https',
  );
});

test('refuses a folder that changes while it is described', async () => {
  const { folder } = await offerModel();
  const model = path.join(folder, modelFileName);
  writeFileSync(model, 'the first');
  const copying = setInterval(() => appendFileSync(model, 'and more'), 1);
  try {
    await expect(read(folder)).rejects.toThrow('are still changing');
  } finally {
    clearInterval(copying);
  }
});

test('takes the name and the length of conversations from the model', async () => {
  const text = (value: string): Buffer => {
    const length = Buffer.alloc(8);
    length.writeUInt32LE(Buffer.byteLength(value));
    return Buffer.concat([length, Buffer.from(value)]);
  };
  const numbers = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer);
  const header = Buffer.concat([
    Buffer.from('GGUF'),
    numbers(3, 0, 0, 5, 0),
    text('general.architecture'),
    numbers(8),
    text('llama'),
    text('general.name'),
    numbers(8),
    text('Small Model 1B'),
    text('general.tags'),
    numbers(9, 8, 2, 0),
    text('chat'),
    text('small'),
    text('llama.context_length'),
    numbers(4, 4096),
    text('tokenizer.ggml.tokens'),
    numbers(9, 8, 100_000, 0),
    text('word'),
  ]);
  const { source } = await offerModel({ model: header });
  expect(source.configuration).toMatchObject({
    displayName: 'Small Model 1B',
    inference: { contextSize: 4096 },
  });
});

test('takes all parts of a model, and says what a folder lacks', async () => {
  const folder = temporaryDirectory();
  const put = (name: string, content: string | Buffer = 'text'): void =>
    writeFileSync(path.join(folder, name), content);
  const expectRefusal = (message: string) =>
    expect(read(folder)).rejects.toMatchObject({
      code: 'LOCAL_MODEL_SOURCE_INVALID',
      message: expect.stringContaining(message),
    });
  await expectRefusal('There is no model (.gguf)');
  put('通义-00001-of-00002.gguf');
  put('通义-00002-of-00002.gguf');
  put('mmproj-model.gguf');
  await expectRefusal('There is no model server');
  put(runtimeFileName, await buildZip({ 'readme.txt': '' }));
  await expectRefusal('There is no llama-server.exe');
  put(runtimeFileName, await buildZip({ 'build/bin/llama-server.exe': windowsProgram('') }));
  mkdirSync(path.join(folder, 'more'));
  const { configuration, runtimes } = await read(folder);
  expect(configuration).toMatchObject({
    displayName: '通义',
    model: { additionalFiles: [{ fileName: '通义-00002-of-00002.gguf' }] },
  });
  expect(runtimes[0]?.runtime.executableRelativePath).toBe('build/bin/llama-server.exe');
  put('another.gguf');
  await expectRefusal('There are several models');
});
