import * as z from 'zod';
import type { TambloChannelId } from '#main/lib/im-channels/tamblo/plugin.ts';
import type { TambloChannelSettings } from '#main/lib/im-channels/tamblo/registration/channel-settings.ts';
import { channelProcedure } from './channel-procedure.ts';

const settingsSchema = z.object({
  enabled: z.boolean(),
  clientId: z.string().trim().min(1),
  clientSecret: z.string().trim().min(1),
  accessPolicy: z.enum(['open', 'pairing']),
});
const family = ['tamblo', 'tamblo-global', 'corp-tamblo'] as const;
const channelSchema = z.object({ channelId: z.enum(family) });

let settings: Promise<TambloChannelSettings> | undefined;
/** The code of the channels loads with the first call. */
const getSettings = () => (settings ??= loadSettings());

async function loadSettings(): Promise<TambloChannelSettings> {
  const [{ getImChannels }, { TambloChannelSettings }] = await Promise.all([
    import('#main/lib/im-channels/im-channels.ts'),
    import('#main/lib/im-channels/tamblo/registration/channel-settings.ts'),
  ]);
  return new TambloChannelSettings(getImChannels());
}

const read = (channelId: TambloChannelId) =>
  channelProcedure(channelId).query(async () => (await getSettings()).read(channelId));
const save = (channelId: TambloChannelId) =>
  channelProcedure(channelId)
    .input(settingsSchema)
    .mutation(async ({ input }) => (await getSettings()).save(channelId, input));

/** The settings of the Tamblo channels. Secrets are masked in both directions. */
export const tambloProcedures = {
  getTambloConfig: read('tamblo'),
  getTambloGlobalConfig: read('tamblo-global'),
  getCorpTambloConfig: read('corp-tamblo'),
  saveTambloConfig: save('tamblo'),
  saveTambloGlobalConfig: save('tamblo-global'),
  saveCorpTambloConfig: save('corp-tamblo'),

  startTambloRegistration: channelProcedure(family)
    .input(channelSchema)
    .mutation(async ({ input }) => (await getSettings()).startRegistration(input.channelId)),
  pollTambloRegistration: channelProcedure(family)
    .input(channelSchema.extend({ deviceCode: z.string().min(1) }))
    .mutation(async ({ input }) =>
      (await getSettings()).pollRegistration(input.channelId, input.deviceCode),
    ),
};
