import { expect, test } from 'vitest';
import type { z } from 'zod';
import {
  browserSessionBindingsSchema,
  gatewayEnvironmentManifestSchema,
  hostRuntimeReleasesSchema,
  kpwReleaseSchema,
  npmToolReleaseSchema,
} from './static-records.ts';

const artifact = {
  version: '3.12.1',
  url: 'https://downloads.example/python.tar.gz?a=b',
  format: 'tar.gz',
  archiveRoot: 'python',
  sha256: 'a'.repeat(64),
};
const gateway = { id: 'a', mcpOrigin: 'https://mcp.example', oauthOrigin: 'https://auth.example' };
const override = { envVar: 'TOKEN', identityEndpoint: 'https://auth.example/user/info' };
const binding = { authOrigin: 'https://auth.example', webOrigin: 'https://work.site.example' };
const unchecked = { ...artifact, sha256: undefined };
const kpwRelease = (file: string) => {
  const skills = { file, sha256: artifact.sha256 };
  const manifest = { schemaVersion: 1, version: '1.0.71.1', artifacts: {}, skills };
  return { releasesPath: 'release/kpw', manifest };
};

test.each<[string, z.ZodType, unknown, boolean]>([
  ['runtimes', hostRuntimeReleasesSchema, { python: artifact, node: artifact }, true],
  [
    'a runtime without digest',
    hostRuntimeReleasesSchema,
    { python: unchecked, node: artifact },
    false,
  ],
  [
    'a runtime over http',
    hostRuntimeReleasesSchema,
    { python: { ...artifact, url: 'http://a.example' }, node: artifact },
    false,
  ],
  ['a tool', npmToolReleaseSchema, { ...artifact, registry: 'https://packages.example/' }, true],
  [
    'a registry with a password',
    npmToolReleaseSchema,
    { ...artifact, registry: 'https://a:b@packages.example/' },
    false,
  ],
  ['a release of kpw', kpwReleaseSchema, kpwRelease('all/kpw-skills.zip'), true],
  ['a file outside its release', kpwReleaseSchema, kpwRelease('../kpw-skills.zip'), false],
  ['a gateway', gatewayEnvironmentManifestSchema, [{ ...gateway, tokenOverride: override }], true],
  [
    'a token for another server',
    gatewayEnvironmentManifestSchema,
    [
      {
        ...gateway,
        tokenOverride: { ...override, identityEndpoint: 'https://x.example/user/info' },
      },
    ],
    false,
  ],
  [
    'two names for one gateway',
    gatewayEnvironmentManifestSchema,
    [gateway, { ...gateway, id: 'b' }],
    false,
  ],
  [
    'a sign-in for the parent domain',
    browserSessionBindingsSchema,
    [{ ...binding, cookieDomain: 'site.example' }],
    true,
  ],
  [
    'a sign-in for a domain that only ends alike',
    browserSessionBindingsSchema,
    [{ ...binding, cookieDomain: 'ite.example' }],
    false,
  ],
  ['one sign-in bound twice', browserSessionBindingsSchema, [binding, binding], false],
])('%s', (_name, schema, value, isValid) => {
  expect(schema.safeParse(value).success).toBe(isValid);
});

test('reports a malformed web origin as an issue instead of throwing', () => {
  const binding = { authOrigin: 'https://a.example', webOrigin: 'web', cookieDomain: 'a.example' };
  const { error } = browserSessionBindingsSchema.safeParse([binding]);
  expect(error?.issues[0]?.path).toEqual([0, 'webOrigin']);
});
