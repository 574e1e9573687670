import { describeChannelBehaviours } from '../../test/channel-behaviours.ts';
import { createLinkedAccount } from './linked-account.ts';
import { clientError } from './whatsapp-stand-in.ts';

describeChannelBehaviours('WhatsApp', async () => {
  const { whatsapp, plugin, config } = await createLinkedAccount();
  return {
    plugin,
    config,
    say: (text) => void whatsapp.say(text),
    repeat: () => whatsapp.repeat(),
    shown: () => whatsapp.shown(),
    files: () => whatsapp.sent.filter(({ content }) => !content.text).map(({ id }) => id),
    connections: () => whatsapp.openSockets.length,
    cut: () => whatsapp.socket.close(clientError(408, 'Connection was lost')),
    limitRate() {
      whatsapp.onSend = () => {
        whatsapp.onSend = () => {};
        throw new Error('rate-overlimit');
      };
    },
    refuse() {
      whatsapp.onSend = () => {
        throw clientError(403, 'forbidden');
      };
    },
    close() {},
  };
});
