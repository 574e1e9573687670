import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getLogger } from '#main/lib/logging/logger.ts';
import { startProxy, startSecureServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { enforceTlsVerification, resolveTlsRuntimeEnvironment } from './tls-environment.ts';
import {
  applyTlsStrictVerification,
  getContextTrustingAlso,
  getTrustedContext,
  initializeTlsTrust,
} from './tls-trust.ts';
import { ConnectionFactory } from './transport/connections.ts';

it('trusts the authorities of the user beside the built-in ones, and no others', async () => {
  const write = vi.spyOn(getLogger(), 'writeLog').mockReturnValue();
  const { port, authority } = await startSecureServer(['localhost'], (_incoming, outgoing) =>
    outgoing.end('hello'),
  );
  const ask = async (): Promise<string> => {
    const dispatcher = new ConnectionFactory({
      getTrustedContext,
      readAddressMap: () => undefined,
      getNoProxy: () => undefined,
    }).direct();
    const response = await fetch(`https://localhost:${port}`, { dispatcher } as RequestInit);
    return response.text();
  };

  initializeTlsTrust();
  await expect(ask()).rejects.toMatchObject({ cause: { code: 'SELF_SIGNED_CERT_IN_CHAIN' } });

  const file = path.join(temporaryDirectory(), 'extra.pem');
  writeFileSync(file, `Our own\n${authority}\nand again\n${authority}\n`);
  initializeTlsTrust(file, true);
  expect(await ask()).toBe('hello');
  expect(write.mock.lastCall?.[2]).toMatch(/Trust initialized: default=\d+ system=\d+ extra=2/);
});

it('trusts an organisation’s authority only for the host that it is given for', async () => {
  vi.spyOn(getLogger(), 'writeLog').mockReturnValue();
  initializeTlsTrust();
  const server = await startSecureServer(['gateway.test', 'other.test'], (_incoming, outgoing) =>
    outgoing.end('hello'),
  );
  const proxy = await startProxy({ 'gateway.test': server.port, 'other.test': server.port });
  const connections = new ConnectionFactory({
    getTrustedContext: (hostname) =>
      hostname === 'gateway.test' ? getContextTrustingAlso(server.authority) : getTrustedContext(),
    readAddressMap: () => undefined,
    getNoProxy: () => undefined,
  }).throughProxy(new URL(proxy.url));
  onTestFinished(() => connections.close());
  const ask = (host: string) =>
    fetch(`https://${host}`, { dispatcher: connections } as RequestInit);
  expect(await (await ask('gateway.test')).text()).toBe('hello');
  await expect(ask('other.test')).rejects.toMatchObject({
    cause: { code: 'SELF_SIGNED_CERT_IN_CHAIN' },
  });
});

it('starts without an extra file that is no good, unless it is required', () => {
  const write = vi.spyOn(getLogger(), 'writeLog').mockReturnValue();
  const file = path.join(temporaryDirectory(), 'extra.pem');
  const invalid = '-----BEGIN CERTIFICATE-----\nnot one\n-----END CERTIFICATE-----';
  for (const content of ['no certificate', invalid]) {
    writeFileSync(file, content);
    initializeTlsTrust(file);
    expect(write.mock.lastCall?.[2]).toContain('extra=0');
    expect(() => initializeTlsTrust(file, true)).toThrow('unreadable or invalid');
  }
  expect(() => initializeTlsTrust(undefined, true)).toThrow('required extra CA path is missing');
});

it('has every program verify certificates, whatever the environment says', () => {
  const environment = { node_tls_reject_unauthorized: '0', PATH: '/bin' };
  const resolved = resolveTlsRuntimeEnvironment(environment);
  expect(resolved).toEqual({
    PATH: '/bin',
    NODE_TLS_REJECT_UNAUTHORIZED: '1',
    NODE_USE_SYSTEM_CA: '1',
  });
  expect(environment.node_tls_reject_unauthorized).toBe('0');
  enforceTlsVerification(environment);
  expect(environment).toEqual(resolved);
});

it('keeps the record of the launch-time switch from child processes', () => {
  const environment: NodeJS.ProcessEnv = { NODE_TLS_REJECT_UNAUTHORIZED: '0' };
  applyTlsStrictVerification(environment, 'linux');
  expect(environment.NUVIKWORK_TLS_LAUNCH_BASELINE).toContain('"0"');
  expect(resolveTlsRuntimeEnvironment(environment)).toEqual({
    NODE_TLS_REJECT_UNAUTHORIZED: '1',
    NODE_USE_SYSTEM_CA: '1',
  });

  const later = { NUVIKWORK_TLS_EXTRA_CA_REQUIRED: '1' };
  expect(() => applyTlsStrictVerification(later, 'openharmony')).not.toThrow();
  expect(() => applyTlsStrictVerification(later, 'linux')).toThrow('extra CA path is missing');
});
