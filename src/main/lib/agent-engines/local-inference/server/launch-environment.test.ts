import { existsSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  buildLlamaRuntimeEnvironment,
  createLlamaConfigIsolation,
  normalizeRuntimePathEntries,
} from './launch-environment.ts';

test('the server gets no settings of other llama.cpp programs, and its own search path', () => {
  const isolation = {
    environment: { APPDATA: '/own/a', PROGRAMDATA: '/own/p' },
    cleanup: async () => {},
  };
  const inherited = {
    Path: '/usr/bin',
    appdata: '/home',
    LLAMA_ARG_CTX_SIZE: '1',
    ggml_vk_intel_mmv_opt: '0',
    HOME: '/home',
  };
  const options = { isolation, inherited };
  expect(buildLlamaRuntimeEnvironment(options)).toEqual({
    ...isolation.environment,
    Path: '/usr/bin',
    HOME: '/home',
  });
  expect(
    buildLlamaRuntimeEnvironment({
      ...options,
      environment: { path: '/opt', llama_log: '1' },
      pathEntries: ['/libraries'],
      intelMmvOptimization: true,
    }),
  ).toEqual({
    ...isolation.environment,
    HOME: '/home',
    PATH: ['/libraries', '/opt'].join(path.delimiter),
    GGML_VK_INTEL_MMV_OPT: '1',
  });
});

test('only local directories get into the search path, each once', () => {
  const entries = [String.raw`C:\Tools`, String.raw`c:\tools`, String.raw`D:\Other`];
  expect(normalizeRuntimePathEntries(entries)).toEqual([entries[0], entries[2]]);
  const refused = [String.raw`\\server\share`, 'tools', String.raw`C:\a;C:\b`, 'C:\\a\n', 'C:a', 5];
  for (const entry of refused) {
    expect(() => normalizeRuntimePathEntries([entry])).toThrow(
      'must be an absolute local directory',
    );
  }
});

test('removes its own configuration directory, but nothing that has taken its place', async () => {
  const own = await createLlamaConfigIsolation();
  expect(existsSync(own.environment.APPDATA)).toBe(true);
  await own.cleanup();
  await own.cleanup();
  expect(existsSync(path.dirname(own.environment.APPDATA))).toBe(false);

  const replaced = await createLlamaConfigIsolation();
  const root = path.dirname(replaced.environment.APPDATA);
  const other = temporaryDirectory();
  renameSync(root, path.join(other, 'moved'));
  symlinkSync(other, root);
  onTestFinished(() => rmSync(root));
  await replaced.cleanup();
  expect(existsSync(path.join(root, 'moved'))).toBe(true);
});
