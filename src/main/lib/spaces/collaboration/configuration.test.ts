import { expect, test } from 'vitest';
import {
  readEffectiveCollaborationConfiguration,
  requireSyncContract,
  validateCollaborationSyncDiscovery,
} from './configuration.ts';
import { syncPackage } from './sync-package.ts';

const key = Buffer.alloc(32, 251).toString('base64');
const discovery = { url: 'https://gateway.test/lookup', publicKeyB64: key, keyId: 1 };

test('a gateway needs a secure address and a key of its own', () => {
  for (const publicKeyB64 of [key, key.slice(0, -1)])
    expect(validateCollaborationSyncDiscovery({ ...discovery, publicKeyB64 })).toBeDefined();
  expect(validateCollaborationSyncDiscovery({ ...discovery, keyId: undefined })).toBeDefined();
  for (const wrong of [
    null,
    { ...discovery, url: 'http://gateway.test/lookup' },
    { ...discovery, url: 'https://ann@gateway.test/lookup' },
    { ...discovery, publicKeyB64: Buffer.alloc(31).toString('base64') },
    { ...discovery, publicKeyB64: `${key}=` },
    { ...discovery, publicKeyB64: key.replaceAll('+', '-').replaceAll('/', '_') },
    // The last character has bits that belong to no byte.
    { ...discovery, publicKeyB64: `${'A'.repeat(42)}B` },
    { ...discovery, keyId: 0 },
    { ...discovery, keyId: 2 ** 31 },
  ])
    expect(() => validateCollaborationSyncDiscovery(wrong)).toThrow('CONFIGURATION');
});

test('a sync package must offer each function in the known version', () => {
  requireSyncContract(syncPackage);
  const fail = (): never => {
    throw new Error('no');
  };
  const { getNodeReliabilityContractVersion: _missing, ...older } = syncPackage;
  for (const wrong of [
    undefined,
    older,
    { ...syncPackage, getNodeSyncContractVersion: () => 2 },
    { ...syncPackage, getNodeSyncContractVersion: fail },
  ])
    expect(() => requireSyncContract(wrong)).toThrow('CONFIGURATION');
});

test('a development session has a gateway and stored events of its own', () => {
  const configuration = {
    enabled: true,
    appKey: 'app',
    gatewayNamespace: 'spaces',
    syncDiscovery: discovery,
    operationRetryWindowMs: 1,
  };
  const session = { user: { id: 'u', orgId: '' }, token: 't', base: 'https://dev.test' };
  const read = (enabled: boolean, dev?: typeof session) =>
    readEffectiveCollaborationConfiguration({ ...configuration, enabled }, dev);
  expect(read(true)).toEqual(configuration);
  expect(read(false, session).gatewayNamespace).toBe('spaces');
  expect(read(true, session)).toMatchObject({
    appKey: 'app',
    gatewayNamespace: expect.stringMatching(/^local-[\da-f]{64}$/),
    syncDiscovery: { url: 'https://dev.test/discovery/v1/lookup', publicKeyB64: key },
  });
});
