import { expect, it } from 'vitest';
import type { GateRegistration } from '#main/lib/config/gates/gate-registry.ts';
import { silentLogger } from '#shared/logger.ts';
import { collectOriginalLocalFilePaths, resolveOriginalLocalFilePaths } from './original-paths.ts';
import { SessionInputsRule } from './session-inputs-rule.ts';

it('finds the originals that a message points at, and none of our copies', () => {
  const resourcePath = `.dovri-input-files/${'a'.repeat(64)}.pdf`;
  const parts = [
    {
      type: 'text',
      text: '@[file:local:a.txt] @[file:external:b.txt] @[file:local:../c] @[file:local:.env]',
    },
    { type: 'data-file', data: { filePath: '/uploads/copy.pdf', resourcePath } },
    { type: 'data-file', data: { filePath: '/own/d.pdf', resourcePath } },
    { type: 'data-file', data: { filePath: '/own/remote.pdf', sourceUri: 'https://example.org' } },
    { type: 'input_file', source: { type: 'path', path: '/own/e.pdf' } },
  ];
  const workspaces = { getChatUploadsDirectoryById: () => '/uploads' };
  const paths = collectOriginalLocalFilePaths(parts);
  expect([...resolveOriginalLocalFilePaths(paths, '/task', parts, 'chat', workspaces)]).toEqual([
    '/task/a.txt',
    '/own/d.pdf',
    '/own/e.pdf',
  ]);
});

it('keeps the first reading of the inputs rule until the next sign-in', () => {
  let gate: Omit<GateRegistration, 'namespace'>;
  const rule = new SessionInputsRule({
    registerGate: (given) => void (gate = given),
    log: silentLogger,
  });
  const isCurrent = () => true;
  const scope = {
    userId: 'u',
    clientVersion: '1',
    sourceKey: 's',
    getAuthToken: async () => '',
    isCurrent,
  };
  const readAfter = (reason: 'client-restart' | 'auth-transition'): boolean => {
    gate.onReset?.(reason);
    rule.register(scope);
    gate.onChange('{"enabled":true}', { isCurrent, localOverride: false });
    return rule.isEnabled();
  };
  rule.register(scope);
  expect([rule.isEnabled(), readAfter('client-restart'), readAfter('auth-transition')]).toEqual([
    false,
    false,
    true,
  ]);
});
