import { expect, it } from 'vitest';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import { startTamblo } from '../test/start-stand-in.ts';
import { TambloChannelSettings } from './channel-settings.ts';
import { openRegistration, TambloRegistrationClient } from './registration-client.ts';

async function openSettings() {
  const tamblo = await startTamblo();
  const configs = new Map<string, ChannelConfig>();
  const settings = new TambloChannelSettings({
    channelManager: {
      getConfig: (channelId) => configs.get(channelId),
      saveConfig: async (channelId, config) => void configs.set(channelId, config),
    },
    registrations: new ChannelRegistrations({
      configs: { getRevision: () => 1 },
      now: Date.now,
    }),
    clientFor: () => new TambloRegistrationClient(() => tamblo.origin),
  });
  return { tamblo, settings, configs };
}

it('registers a robot by QR code without showing its secret to the page', async () => {
  const { tamblo, settings, configs } = await openSettings();
  const poll = () => settings.pollRegistration('tamblo', 'device-1');
  await runWithTestIdentity(async () => {
    expect(await settings.startRegistration('tamblo')).toEqual({
      verificationUrl: `${tamblo.origin}/scan`,
      deviceCode: 'device-1',
      pollInterval: 3,
      expireIn: 600,
    });
    expect(await poll()).toEqual({ status: 'waiting' });
    tamblo.registration.answer = { errcode: 1, error: 'access_denied' };
    expect(await poll()).toEqual({ status: 'denied' });
    tamblo.registration.answer = { errcode: 0, client_id: 'app-1', client_secret: 'real' };
    const confirmed = { clientId: 'app-1', clientSecret: '••••' };
    expect(await poll()).toEqual({ status: 'confirmed', ...confirmed });

    const input = { enabled: true, accessPolicy: 'pairing', ...confirmed } as const;
    await expect(runWithTestIdentity(() => settings.save('tamblo', input), 'bob')).rejects.toThrow(
      'TAMBLO_SECRET_MISSING',
    );
    await settings.save('tamblo', input);
    expect(configs.get('tamblo')).toEqual({ ...input, clientSecret: 'real' });
    expect(settings.read('tamblo')).toEqual(input);
  });
});

it('keeps the stored secret, but not for another application', async () => {
  const { settings, configs } = await openSettings();
  const stored = { clientId: 'app-1', clientSecret: 'real', robotCode: 'robot-1' };
  configs.set('tamblo', stored);
  const input = { enabled: true, clientSecret: '••••', accessPolicy: 'open' } as const;
  await runWithTestIdentity(async () => {
    await settings.save('tamblo', { ...input, clientId: 'app-1' });
    expect(configs.get('tamblo')).toMatchObject(stored);
    const other = settings.save('tamblo', { ...input, clientId: 'app-2' });
    await expect(other).rejects.toThrow('TAMBLO_SECRET_MISSING');
    await settings.save('tamblo', { ...input, clientId: 'app-2', clientSecret: 'new' });
    expect(configs.get('tamblo')).not.toHaveProperty('robotCode');
  });
});

it('does not ask a placeholder for a robot', async () => {
  await expect(openRegistration.init('test')).rejects.toThrow('TAMBLO_SERVERS_UNKNOWN');
});
