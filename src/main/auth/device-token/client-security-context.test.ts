import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import {
  collectClientSecurityContext,
  growthSecurityHeaders,
  openSecurityGuard,
} from './client-security-context.ts';
import type { SecurityModule } from './security-module.ts';

const module: SecurityModule = {
  isAvailable: () => true,
  initZuvo: () => 0,
  getZuvoToken: () => ({}),
  getFactors: () => ({ 'x-zvt': 'token', 'x-mini-yoxa': '' }),
};

it('loads the module where there is one', () => {
  const open = (platform: string, load: () => SecurityModule) =>
    openSecurityGuard({ platform, load, log: silentLogger }).isAvailable();
  const fail = (): never => {
    throw new Error('not found');
  };
  expect(open('win32', () => module)).toBe(true);
  expect(open('linux', () => module)).toBe(false);
  expect(open('win32', () => ({ ...module, isAvailable: () => false }))).toBe(false);
  expect(open('darwin', fail)).toBe(false);
});

it('collects what can be had and logs none of it', async () => {
  const logged: unknown[] = [];
  const log = { ...silentLogger, debug: (...entry: unknown[]) => void logged.push(entry) };
  const address = { address: '10.1.2.3', family: 'IPv4', internal: false };
  const deps = {
    module,
    networkInterfaces: () => ({ lo: [{ ...address, internal: true }], eth0: [address] }) as never,
    log,
  };
  expect(await collectClientSecurityContext({}, deps)).toEqual({
    zuvoToken: 'token',
    ip: '10.1.2.3',
  });
  expect(JSON.stringify(logged)).not.toMatch(/10\.1|"token/);
  const failing = {
    ...module,
    getFactors: (): never => {
      throw new TypeError('token');
    },
  };
  expect(await collectClientSecurityContext({}, { ...deps, module: failing })).toEqual({
    ip: '10.1.2.3',
  });
  const networkInterfaces = (): never => {
    throw new Error('not permitted');
  };
  const sandboxed = await collectClientSecurityContext({}, { ...deps, networkInterfaces });
  expect(sandboxed).toEqual({ zuvoToken: 'token' });
});

it.each([
  [{ zuvoToken: 'a', miniYoxa: 'b'.repeat(8191) }, ['ozr-zuvotoken', 'X-Growth-Miniyoxa']],
  [{ zuvoToken: 'a', miniYoxa: 'b'.repeat(8192) }, []],
  [{ zuvoToken: 'a\n', miniYoxa: 'b' }, []],
  [{ miniYoxa: 'b' }, ['X-Growth-Miniyoxa']],
])('sends tokens only if all of them are safe (%#)', (tokens, names) => {
  const headers = growthSecurityHeaders({ ...tokens, userAgent: 'browser' });
  expect(Object.keys(headers)).toEqual(['Content-Type', ...names, 'User-Agent']);
});
