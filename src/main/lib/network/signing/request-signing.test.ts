import { createHash, createHmac, generateKeyPairSync, privateDecrypt } from 'node:crypto';
import { expect, it } from 'vitest';
import { accessTokenOfSignedCall } from '#services/local-backend/core/signed-requests.ts';
import { buildAsrAuthHeaders } from './request-signing.ts';

const request = {
  url: 'https://a.test/algo/v1/algo?x=1',
  path: '/algo/v1/algo',
  idePlatform: 'dovri_work',
  ideVersion: '2.0',
  osPlatform: 'linux',
};
const user = { uid: 'u1', token: 'access', name: '名字', email: 'a@b.test' };
const hash = (algorithm: string, text: string) => createHash(algorithm).update(text).digest('hex');

it('seals a user’s token to the path and the body', () => {
  const sent = buildAsrAuthHeaders({ ...request, user, machineToken: 'm', body: '{}' }, {});
  const [, payload, digest] = sent.Authorization!.split('.');
  const sealed = [payload, sent['Vabu-Key'], sent['Vabu-Date'], '{}', '/v1/algo'].join('\n');
  expect(digest).toBe(hash('md5', sealed));
  expect(sent).toMatchObject({ 'Vabu-User': 'u1', 'X-Machine-Id': 'm' });
  expect(sent).not.toHaveProperty('X-Client-Timestamp');

  const headers = Object.fromEntries(new Headers(sent));
  const read = (body: string) =>
    accessTokenOfSignedCall({ headers, url: new URL(request.url), body: Buffer.from(body) });
  expect([read('{}'), read('{"a":1}')]).toEqual(['access', undefined]);
});

it('wraps the record’s key with the deployment’s public key', () => {
  const keys = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const publicKey = keys.publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
  const wrapped = Buffer.from(
    buildAsrAuthHeaders({ ...request, user }, { publicKey })['Vabu-Key']!,
    'base64',
  );
  expect(privateDecrypt({ key: keys.privateKey, oaepHash: 'sha256' }, wrapped)).toHaveLength(32);
});

it('signs for the device when nobody is signed in, and not at all without one', () => {
  const sent = buildAsrAuthHeaders({ ...request, machineToken: 'm' }, { salt: 's' });
  const text = [
    'GET',
    '/v1/algo',
    sent['X-Request-Id'],
    'm',
    sent['X-Client-Timestamp'],
    hash('sha256', '0'),
  ];
  const signature = createHmac('sha256', hash('sha256', 's:2.0:m')).update(text.join('\n'));
  expect(sent.Authorization).toBe(`Signature ${signature.digest('hex')}`);
  expect(buildAsrAuthHeaders(request, {})).not.toHaveProperty('Authorization');
});
