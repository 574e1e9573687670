import { silentLogger } from '#shared/logger.ts';
import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { TambloStandIn } from '../../tamblo/test/tamblo-stand-in.ts';
import { DorpaGateway } from '../gateway/dorpa-gateway.ts';
import { createDorpaChannel } from '../plugin.ts';
import { DorpaStandIn } from './dorpa-stand-in.ts';

describeChannelBehaviours('The staff robot', async () => {
  const service = await DorpaStandIn.start();
  const tamblo = await TambloStandIn.start();
  service.platformOrigin = tamblo.origin;
  const gateway = new DorpaGateway({
    findBaseUrl: () => service.origin,
    getAccountToken: async () => 'account',
    requestWithAccessTokenRefresh: (token, send) => send(token),
    getMachineId: () => 'machine',
    getOsName: () => 'Linux',
    fetch,
    log: silentLogger,
  });
  const isDelivery = (path: string) => /^\/(webhook|v1\.0\/(card|robot))/.test(path);
  const isWelcome = (text: string) => text.includes('/new');
  return {
    plugin: createDorpaChannel({
      loadGateway: async () => gateway,
      endpoints: tamblo.endpoints,
    }),
    config: { enabled: true },
    say: (text) => service.say(text),
    repeat: () => service.repeat(),
    shown: () => tamblo.shown().filter((text) => !isWelcome(text)),
    readQuestion() {
      const { variables, text } = tamblo.messages.at(-1)!;
      return variables?.detail ?? text;
    },
    files: () => Array.from(tamblo.uploads.values(), ({ name }) => name),
    connections: () => service.connections,
    cut: () => service.cut(),
    limitRate() {
      tamblo.intercept = ({ path }) => {
        if (!isDelivery(path)) return undefined;
        tamblo.intercept = undefined;
        return { status: 429, headers: { 'Retry-After': '0.05' } };
      };
    },
    refuse() {
      tamblo.intercept = ({ path }) =>
        isDelivery(path) ? { status: 403, body: { code: 'refused' } } : undefined;
    },
    async close() {
      service.close();
      await tamblo.close();
    },
  };
});
