import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getDeveloperCli } from '#main/lib/extensions/enterprise/developer-cli/developer-cli.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerHostCliTools } from './host-cli-tools.ts';
import type { CliTransport } from './transports.ts';

test('a tool of the organisation is offered once the user or the application has installed it', async () => {
  const home = temporaryDirectory();
  vi.stubEnv('HOME', home);
  vi.stubEnv('NUVIKWORK_JORL_KIT_PATH', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const transports: CliTransport[] = [];
  registerHostCliTools((transport) => {
    transports.push(transport);
    return () => {};
  });
  const list = async () =>
    (await Promise.all(transports.map(async ({ commands }) => commands()))).flat();
  expect(await list()).toEqual([]);
  const file = path.join(home, '.local/bin/jorl-kit');
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, '#!/bin/sh\nprintf "%s|" "$@" "$NAME"');
  expect(await list()).toEqual([]);
  chmodSync(file, 0o755);
  expect(await list()).toEqual(['jorl-kit']);
  vi.stubEnv('NUVIKWORK_JORL_KIT_PATH', path.join(home, 'elsewhere'));
  expect(await list()).toEqual([]);
  vi.stubEnv('NUVIKWORK_JORL_KIT_PATH', file);
  const tool = transports.find(({ toolName }) => toolName === 'jorl_kit_bash')!;
  const { stdout } = await tool.run({
    command: 'jorl-kit',
    args: ['a b', '$(id)'],
    cwd: home,
    env: { NAME: 'x' },
    signal: new AbortController().signal,
    call: {} as HostToolCall,
  });
  expect(stdout.toString()).toBe('a b|$(id)|x|');

  const installed = getDeveloperCli().xepo.binary;
  mkdirSync(path.dirname(installed), { recursive: true });
  writeFileSync(installed, '#!/bin/sh\n', { mode: 0o755 });
  onTestFinished(() => rmSync(installed));
  expect(await list()).toEqual(['xepo', 'jorl-kit']);
});
