import { existsSync } from 'node:fs';
import { beforeEach, expect, it } from 'vitest';
import { parseJson } from '#shared/json.ts';
import { signInKpwUser, standInKpw, useOrganizationAccount } from '../test/kpw-identity.ts';
import {
  callKpwDirectly,
  createKpwCallWorkspace,
  getKpwDirectChannelReadiness,
  parseKpwArgvV1,
} from './direct-channel.ts';
import { clearKpwAuth } from './managed-auth.ts';

beforeEach(() => signInKpwUser());

const { signal } = new AbortController();
const runtime = {
  isSupported: () => true,
  isEnabled: () => true,
  readRevision: async (): Promise<string | undefined> => '1.2',
};

it('runs the tool with the organisation’s credential only', async () => {
  const call = () =>
    callKpwDirectly({ argv: ['doc', 'list'] }, signal, { ...runtime, program: standInKpw });
  await expect(call()).rejects.toMatchObject({
    trpcDetails: { reason: 'MANAGED_CREDENTIAL_UNAVAILABLE' },
  });
  useOrganizationAccount('secret');
  const { exitCode, stdout } = await call();
  expect(exitCode).toBe(0);
  expect(parseJson(stdout.toString())).toMatchObject({
    args: ['doc', 'list'],
    token: '[REDACTED]',
  });
});

it('gives each call its own directories', async () => {
  const { directory, env, dispose } = await createKpwCallWorkspace({ tmp: '/a', PATH: '/b' });
  expect(env).toEqual({
    PATH: '/b',
    KPW_CONFIG_DIR: `${directory}/config`,
    TMPDIR: `${directory}/temp`,
    TEMP: `${directory}/temp`,
    TMP: `${directory}/temp`,
  });
  expect(existsSync(env.TMPDIR!)).toBe(true);
  await dispose();
  expect(existsSync(directory)).toBe(false);
});

it.each([
  ['UNSUPPORTED', { isSupported: () => false }],
  ['CONNECTOR_DISABLED', { isEnabled: () => false }],
  ['RUNTIME_NOT_READY', { readRevision: async () => undefined }],
  [
    'IDENTITY_CHANGING',
    {
      async readRevision() {
        clearKpwAuth('identity-left');
        return '1.2';
      },
    },
  ],
])('is not ready: %s', async (reason, change) => {
  useOrganizationAccount('secret');
  expect(await getKpwDirectChannelReadiness(signal, { ...runtime, ...change })).toEqual({
    state: 'unavailable',
    reason,
  });
});

it('accepts only a bounded list of arguments', () => {
  const longest = 'a'.repeat(64 * 1024);
  expect(parseKpwArgvV1({ argv: [longest] })).toEqual([longest]);
  for (const input of [
    { argv: [`${longest}a`] },
    { argv: ['a\0'] },
    { argv: [] },
    { argv: Array(257).fill('a') },
    { argv: ['a'], env: {} },
    ['a'],
  ]) {
    expect(() => parseKpwArgvV1(input)).toThrow('bounded argv string array');
  }
});
