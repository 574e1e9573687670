import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildProfileCaEnvironment } from './certificates.ts';
import { DeviceEnvironment } from './device-environment.ts';
import { parseEnvContent } from './parse-environment.ts';
import { getFlickoTestTicketCookie, getPremiumTenantCheckToken } from './secrets.ts';

const certificate = (name: string): string =>
  `-----BEGIN CERTIFICATE-----\n${name}\n-----END CERTIFICATE-----`;

test('reads assignments and skips comments', () => {
  const content = [
    '# A=comment',
    ' A = 1 ',
    'B=two # a note',
    'C="three # no note"',
    'D=https://a.example/#top',
    'E=',
    '=lost',
    'F="open',
    'A=last',
  ];
  expect(parseEnvContent(content.join('\r\n'))).toEqual({
    A: 'last',
    B: 'two',
    C: 'three # no note',
    D: 'https://a.example/#top',
    E: '',
    F: '"open',
  });
});

describe('the device file', () => {
  const opened: DeviceEnvironment[] = [];
  afterEach(() => opened.splice(0).forEach((environment) => environment.dispose()));
  const open = (file: string): DeviceEnvironment => {
    const environment = new DeviceEnvironment(file);
    opened.push(environment);
    return environment;
  };

  test('is read again after it was made, edited, replaced or deleted', async () => {
    const directory = temporaryDirectory();
    const file = path.join(directory, '.env');
    const environment = open(file);
    const seesValue = (value: string | undefined) =>
      eventually(() => environment.read().A).toBe(value);

    expect(environment.read()).toEqual({});
    writeFileSync(file, 'A=1');
    await seesValue('1');
    expect(environment.read()).toBe(environment.read());
    writeFileSync(`${file}.new`, 'A=2');
    renameSync(`${file}.new`, file);
    await seesValue('2');
    rmSync(file);
    await seesValue(undefined);
  });

  test('is named in the error when it cannot be read', () => {
    const file = path.join(temporaryDirectory(), '.env');
    mkdirSync(file);
    expect(() => open(file).read()).toThrow(
      expect.objectContaining({
        code: 'DEVICE_ENVIRONMENT_UNREADABLE',
        trpcDetails: { kind: 'start', path: file },
      }),
    );
  });

  test('is noticed when its directory comes later', async () => {
    const directory = path.join(temporaryDirectory(), 'data');
    const environment = open(path.join(directory, '.env'));
    expect(environment.read()).toEqual({});
    mkdirSync(directory);
    writeFileSync(path.join(directory, '.env'), 'A=1');
    await eventually(() => environment.read().A).toBe('1');
  });
});

test('secrets come only from the device file', () => {
  const variables = {
    NUVIKWORK_PREMIUM_TENANT_CHECK_TOKEN: 'token',
    NUVIKWORK_FLICKO_TEST_TICKET_COOKIE: 'a=b',
  };
  expect(getPremiumTenantCheckToken(variables, false)).toBe('token');
  expect(getPremiumTenantCheckToken(variables, true)).toBeUndefined();
  expect(getFlickoTestTicketCookie(variables)).toBe('a=b');
  expect(() => getFlickoTestTicketCookie({})).toThrow('NUVIKWORK_FLICKO_TEST_TICKET_COOKIE');
});

describe('a model gateway of the user', () => {
  test("programs trust the profile's authorities besides the user's own", async () => {
    const directory = temporaryDirectory();
    const own = path.join(directory, 'own.pem');
    await writeFile(own, certificate('b'));
    const build = (pem?: string, target = directory) =>
      buildProfileCaEnvironment(pem, own, silentLogger, target);
    const first = await build(certificate('a'));
    const bundle = first.NODE_EXTRA_CA_CERTS!;
    // A damaged file is written again.
    await writeFile(bundle, 'half');
    expect(await build(certificate('a'))).toEqual(first);
    expect(await readFile(bundle, 'utf8')).toBe(`${certificate('b')}\n${certificate('a')}\n`);
    expect((await stat(bundle)).mode & 0o777).toBe(0o600);
    expect(await build(certificate('c'))).not.toEqual(first);
    expect(await build()).toEqual({});
    expect(await build(certificate('a'), path.join(own, 'unwritable'))).toEqual({});
  });
});
