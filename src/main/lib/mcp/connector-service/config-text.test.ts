import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import { convertForeignEntry, parseMcpConfigText, parsePastedServerConfig } from './config-text.ts';
import { isMcpImportCredentialKey, sanitizeMcpImportArgs } from './import-credentials.ts';

const program = { command: 'npx', args: ['-y', 'files'], env: { ROOT: '/tmp' } };
const remote = { type: 'http', url: 'https://crm.example/mcp', headers: { 'X-Team': 'sales' } };

it.each([
  ['a desktop client', `{"mcpServers": {"s": ${JSON.stringify(program)}}}`, program],
  [
    'an editor, with comments and trailing commas',
    `{ // mine\n "servers": {"s": {"type": "stdio", "command": "npx", "args": ["-y", "files"], "env": {"ROOT": "/tmp"},},}, "inputs": [] }`,
    { ...program, type: 'stdio' },
  ],
  [
    'the settings of an editor',
    `{"mcp": {"servers": {"s": {"transport": "streamable-http", "url": "https://crm.example/mcp", "headers": {"X-Team": "sales"}}}}}`,
    remote,
  ],
  [
    'a command as an object',
    `{"context_servers": {"s": {"command": {"path": "npx", "args": ["-y", "files"], "env": {"ROOT": "/tmp"}}}}}`,
    program,
  ],
  [
    'a command as a list',
    `{"mcp": {"s": {"type": "local", "command": ["npx", "-y", "files"], "environment": {"ROOT": "/tmp"}}}}`,
    { ...program, type: 'stdio' },
  ],
  [
    'other names of the address',
    `{"mcpServers": {"s": {"httpUrl": "https://crm.example/mcp", "headers": {"X-Team": "sales"}}}}`,
    remote,
  ],
  [
    'a server that is off, and a time in seconds',
    `{"mcpServers": {"s": {"command": "files", "timeout": 60, "disabled": true, "env": {"PORT": 80}}}}`,
    { command: 'files', timeout: 60_000, enabled: false, env: { PORT: '80' } },
  ],
  [
    'a client that writes the fields which it does not use',
    `{"mcpServers": {"s": {"type": null, "command": "npx", "args": ["-y", "files"], "env": {"ROOT": "/tmp"}, "url": "", "headers": null}}}`,
    program,
  ],
  [
    'an install link, with the arguments in the command',
    `{"mcpServers": {"s": {"command": "npx -y  'files'", "env": {"ROOT": "/tmp"}}}}`,
    program,
  ],
])('reads the configuration of %s', (_client, text, expected) => {
  const config = convertForeignEntry(parseMcpConfigText(text).s);
  expect(mcpServerConfigSchema.parse(config)).toEqual(expected);
});

it.each([
  ['{"servers', 'Invalid JSON: UnexpectedEndOfString in line 1'],
  ['{}', 'Invalid JSON structure: missing mcpServers object'],
  ['{"mcpServers": []}', 'Invalid JSON structure: missing mcpServers object'],
  ['{"mcpServers": {}}', 'No server config found in mcpServers'],
  ['{"mcpServers": {"a": {"args": []}}}', "Pasted config must contain 'command' or 'url'"],
])('refuses the pasted text %s', (text, message) => {
  expect(() => parsePastedServerConfig(text)).toThrow(message);
});

it('uses the first pasted server', () => {
  const text = JSON.stringify({ mcpServers: { first: program, second: { command: 'other' } } });
  expect(parsePastedServerConfig(text)).toEqual(program);
});

it('keeps a program whose path has spaces', () => {
  const command = path.join(temporaryDirectory(), 'My server');
  writeFileSync(command, '');
  expect(convertForeignEntry({ command })).toEqual({ command });
  const listed = { command: '/My files/server', args: [] };
  expect(convertForeignEntry(listed)).toEqual(listed);
});

it('removes secrets from arguments and leaves the others as they are', () => {
  const args = [
    '--api-key',
    'k1',
    '--url=https://u:p@crm.example/a?token=t&q=a=b#x',
    '--header=Authorization: x',
    'https://crm.example/?access_token=t',
    '--verbose',
    7,
  ];
  expect(sanitizeMcpImportArgs(args)).toEqual([
    '--url=https://crm.example/a?q=a%3Db',
    'https://crm.example/',
    '--verbose',
    7,
  ]);
  expect(sanitizeMcpImportArgs('--token=x')).toBe('--token=x');
  expect(['GITHUB_TOKEN', 'apiKey', 'dbpassword'].every(isMcpImportCredentialKey)).toBe(true);
  expect(['author', 'keyboard', 'PORT'].some(isMcpImportCredentialKey)).toBe(false);
});
