import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { createTambloPlugin } from '../plugin.ts';
// Loads the channel's code before the tests, whose time is limited.
import '../runtime/start.ts';
import { type StandInRequest, TambloStandIn } from './tamblo-stand-in.ts';

const isDelivery = ({ path }: StandInRequest) => /^\/(webhook|v1\.0\/(card|robot))/.test(path);

describeChannelBehaviours('Tamblo', async () => {
  const tamblo = await TambloStandIn.start();
  return {
    plugin: createTambloPlugin('tamblo'),
    config: tamblo.config,
    say: (text) => void tamblo.say(text),
    repeat: () => tamblo.repeat(),
    shown: () => tamblo.shown(),
    readQuestion() {
      const { variables, text } = tamblo.messages.at(-1)!;
      return variables?.detail ?? text;
    },
    files: () => Array.from(tamblo.uploads.values(), ({ name }) => name),
    connections: () => tamblo.connections,
    cut: () => tamblo.cut(),
    limitRate() {
      tamblo.intercept = (request) => {
        if (!isDelivery(request)) return undefined;
        tamblo.intercept = undefined;
        return { status: 429, headers: { 'Retry-After': '0.05' } };
      };
    },
    refuse() {
      const refusal = { status: 403, body: { code: 'robot.notInConversation' } };
      tamblo.intercept = (request) => (isDelivery(request) ? refusal : undefined);
    },
    close: () => tamblo.close(),
  };
});
