import * as z from 'zod';
import { activeLogin } from '#main/lib/im-channels/whatsapp/login/active-login.ts';
import type {
  WhatsAppAddOnState,
  WhatsAppLoginProgress,
} from '#shared/im-channels/whatsapp-set-up.ts';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('whatsapp');

const openAddOn = async () =>
  (await import('#main/lib/im-channels/whatsapp/add-on/current-add-on.ts')).getWhatsAppAddOn();

const openChannels = async () =>
  (await import('#main/lib/im-channels/im-channels.ts')).getImChannels().channelManager;

async function openSetUp() {
  const { getWhatsAppSetUp } = await import('#main/lib/im-channels/whatsapp/login/set-up.ts');
  return getWhatsAppSetUp(await openChannels());
}

/** Sets up WhatsApp, whose client is an add-on that the user installs. */
export const whatsappProcedures = {
  getWhatsAppAddOn: procedure.query(async (): Promise<WhatsAppAddOnState> =>
    (await openAddOn()).getState(),
  ),
  /** Begins the installation. The add-on's state tells how far it is. */
  installWhatsAppAddOn: procedure
    .input(z.object({ acceptedLicence: z.literal(true) }))
    .mutation(async () => {
      // A failure becomes part of the state.
      (await openAddOn()).install().catch(() => {});
    }),
  cancelWhatsAppAddOn: procedure.mutation(async () => (await openAddOn()).cancel()),
  /** Also turns the channel off. The account stays linked. */
  removeWhatsAppAddOn: procedure.mutation(async () => {
    const channels = await openChannels();
    activeLogin.current?.cancelWhatsAppLogin();
    await channels.stopChannel('whatsapp', 'add-on-removed');
    await channels.updateConfigOnly(
      'whatsapp',
      (config) => config && { ...config, enabled: false },
    );
    await (await openAddOn()).remove();
  }),
  getWhatsAppConfig: procedure.query(async () => {
    const config = (await openChannels()).getConfig('whatsapp');
    if (!config) return null;
    const { enabled, phone } = config;
    return { enabled: enabled === true, ...(typeof phone === 'string' && { phone }) };
  }),
  startWhatsAppLogin: procedure.mutation(async () => (await openSetUp()).start()),
  pollWhatsAppLogin: procedure.mutation(async (): Promise<WhatsAppLoginProgress> =>
    (await openSetUp()).poll(),
  ),
  cancelWhatsAppLogin: procedure.mutation(async () => (await openSetUp()).cancel()),
};
