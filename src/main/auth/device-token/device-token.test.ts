import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSecurityModule } from './security-module.ts';
import { ZuvoService } from './zuvo-service.ts';

it('keeps one token for the device, on the platforms that have the module', () => {
  const file = path.join(temporaryDirectory(), 'token');
  const events: string[] = [];
  const start = (platform: string) =>
    new ZuvoService({
      module: createSecurityModule(platform, file),
      track: ({ event_type }) => events.push(event_type),
      log: silentLogger,
    });
  start('linux').init();
  expect(start('darwin').getToken()).toBeNull();
  start('darwin').init();
  expect(events).toEqual(['security_zuvo_token_missing', 'security_zuvo_init']);
  const token = start('darwin').getToken();
  start('darwin').init();
  expect(token).toBeTruthy();
  expect([start('darwin').getToken(), start('linux').getToken()]).toEqual([token, null]);
});
