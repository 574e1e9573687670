import { lstat, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { parseConfig, readSnapshot, writePrivateFile } from './http-cli-config-file.ts';
import { repairHttpCliConfig } from './http-cli-config-repair.ts';

test.each([
  '{"timeout": 1500.50e-1, "big": 1E21, "text": "-0 1e400 \\" 9007199254740993"}',
  '{"mcpServers": {"a": {"timeout": 0}}, "cliConnectors": {}}',
])('%s is accepted', (text) => {
  expect(parseConfig(Buffer.from(text))).toEqual(JSON.parse(text));
});

test.each([
  '{"n": 1e400}',
  '{"n": -0}',
  '{"n": -0.0e5}',
  '{"n": 1e-400}',
  '{"n": 9007199254740993}',
  '{"n": 0.1000000000000000000001}',
  '[]',
  '{',
  '{"mcpServers": []}',
  '{"cliConnectors": {"a": "b"}}',
])('%s is refused', (text) => {
  expect(() => parseConfig(Buffer.from(text))).toThrow('invalid_config');
});

test('bytes that are not UTF-8 are refused', () => {
  expect(() => parseConfig(Buffer.from([0x7b, 0x22, 0xff, 0x22, 0x3a, 0x31, 0x7d]))).toThrow(
    'invalid_config',
  );
});

test('only regular files are read, and a written file is private and new', async () => {
  const folder = temporaryDirectory();
  const [file, link] = [path.join(folder, 'mcp.json'), path.join(folder, 'link.json')];
  await writePrivateFile(file, Buffer.from('{}'), silentLogger);
  expect((await lstat(file)).mode & 0o777).toBe(0o600);
  await expect(writePrivateFile(file, Buffer.from('[]'), silentLogger)).rejects.toThrow('EEXIST');
  expect(await readFile(file, 'utf8')).toBe('{}');
  expect((await readSnapshot(file))?.bytes.toString()).toBe('{}');
  await symlink(file, link);
  expect(await readSnapshot(link)).toBeUndefined();
  expect(await readSnapshot(path.join(folder, 'missing'))).toBeUndefined();
});

test('command-line tools among the MCP servers are moved, and everything else stays', async () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 'mcp.json');
  const cli = { executionContract: { executionMode: 'managed_http_proxy' } };
  const tool = { gatewayProtocol: 'http', cli };
  const server = { url: 'https://tools.example/' };
  const mcpServers = { tool, known: tool, server };
  const text = JSON.stringify({ mcpServers, cliConnectors: { known: { cli } }, theme: 1 });
  await writeFile(file, text);
  expect(await repairHttpCliConfig(file, silentLogger)).toBe(true);
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({
    mcpServers: { known: tool, server },
    cliConnectors: { known: { cli }, tool },
    theme: 1,
  });
  expect(await repairHttpCliConfig(file, silentLogger)).toBe(false);
  await writeFile(file, text.replace('"theme":1', '"theme":1e400'));
  await expect(repairHttpCliConfig(file, silentLogger)).rejects.toThrow('invalid_config');
  expect(await readdir(folder)).toEqual(['mcp.json']);
});
