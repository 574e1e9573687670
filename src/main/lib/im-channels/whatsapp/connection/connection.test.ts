import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { clientError } from '../test/whatsapp-stand-in.ts';
import {
  logWhatsAppLoginEvent,
  logWhatsAppSessionEvent,
  summarizeClientLogArgs,
} from './client-log.ts';
import { chooseProxyUrl, resolveProxyAgent } from './proxy-agent.ts';

const manual = 'http://ann:secret@proxy.example:8080';

it.each([
  [{}, 'PROXY proxy.example:3128; DIRECT', 'http://proxy.example:3128'],
  [{}, 'HTTPS proxy.example:443', 'http://proxy.example:443'],
  [{ mode: 'system' }, 'socks4 10.0.0.1:1080', 'socks5h://10.0.0.1:1080'],
  [{}, 'SOCKS 10.0.0.1:1080', undefined],
  [{}, 'DIRECT', undefined],
  [{}, '', undefined],
  [{}, new Error('busy'), undefined],
  [{ mode: 'direct' }, 'PROXY proxy.example:3128', undefined],
  [{ mode: 'manual' }, 'PROXY proxy.example:3128', undefined],
  [{ mode: 'manual', url: manual }, '', manual],
] as const)('with the setting %j and the system\'s answer "%s", uses %s', async (...row) => {
  const [setting, answer, url] = row;
  const chosen = await chooseProxyUrl({
    readProxySetting: () => setting,
    async resolveSystemProxy() {
      if (answer instanceof Error) throw answer;
      return answer;
    },
    log: silentLogger,
  });
  expect(chosen).toBe(url);
});

it('keeps the password of the proxy out of the log', async () => {
  const entries: unknown[] = [];
  const log = { ...silentLogger, info: (...entry: unknown[]) => void entries.push(entry) };
  const readProxySetting = () => ({ mode: 'manual', url: manual }) as const;
  const agent = await resolveProxyAgent({
    readProxySetting,
    resolveSystemProxy: async () => '',
    log,
  });
  expect(agent).toMatchObject({ proxy: new URL(manual) });
  expect(JSON.stringify(entries)).toContain('***@proxy.example:8080');
});

it('logs expected events of the client only for debugging', () => {
  const levels: string[] = [];
  const record = (level: string) => () => void levels.push(level);
  const log = { ...silentLogger, debug: record('debug'), error: record('error') };
  const deps = { log, timelocks: { recordReachoutTimelockFromClientArgs: async () => {} } };
  const login = { authDir: '', socketClosed: false, isActive: true };
  const other = { err: clientError(500) };
  logWhatsAppLoginEvent(deps, login, 'error', 'stream', [{ error: clientError(515) }]);
  logWhatsAppLoginEvent(deps, { ...login, socketClosed: true }, 'error', 'stream', [other]);
  logWhatsAppLoginEvent(deps, { ...login, isActive: false }, 'error', 'stream', [other]);
  logWhatsAppLoginEvent(deps, login, 'error', 'stream', [other]);

  const account = { authDir: '', ownJids: ['49:3@s.whatsapp.net'] };
  const failure = (participant: string) => [{ key: { participant }, err: new Error('Bad MAC') }];
  const text = 'failed to decrypt message';
  logWhatsAppSessionEvent(deps, account, 'error', text, failure('49:1@s.whatsapp.net'));
  logWhatsAppSessionEvent(deps, account, 'error', text, failure('50:1@s.whatsapp.net'));
  logWhatsAppSessionEvent(deps, account, 'error', 'query', [{ err: clientError(408) }]);
  expect(levels).toEqual(['debug', 'debug', 'debug', 'error', 'debug', 'error', 'debug']);
});

it('logs neither the content of messages nor whole addresses', () => {
  const key = { id: 'M1', remoteJid: '4915112345@s.whatsapp.net', fromMe: false };
  const node = { tag: 'message', attrs: { from: '4915112345@s.whatsapp.net' }, content: 'secret' };
  const summary = summarizeClientLogArgs([
    { key, node, err: clientError(500), message: 'secret' },
    5,
  ]);
  expect(summary).toEqual([
    {
      key: { id: 'M1', remoteJid: '…345@s.whatsapp.net', fromMe: false },
      node: { tag: 'message', attrs: { from: '…345@s.whatsapp.net' } },
      errName: 'Error',
      errStatusCode: 500,
    },
    '5',
  ]);
});
