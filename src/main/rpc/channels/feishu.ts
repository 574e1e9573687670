import * as z from 'zod';
import { channelProcedure } from './channel-procedure.ts';

const brands = ['feishu', 'lark'] as const;
type Brand = (typeof brands)[number];

const accessPolicySchema = z.enum(['open', 'pairing']);
const configSchema = z.object({
  enabled: z.boolean(),
  appId: z.string().trim().min(1),
  appSecret: z.string().trim().min(1),
  accessPolicy: accessPolicySchema,
  botName: z.string().optional(),
});
const registrationSchema = z.object({ channelId: z.enum(brands) });

/** The code of the channels loads with the first call. */
async function load() {
  const [{ getImChannels }, { createFeishuSettings }] = await Promise.all([
    import('#main/lib/im-channels/im-channels.ts'),
    import('#main/lib/im-channels/feishu/settings/create-settings.ts'),
  ]);
  return createFeishuSettings(getImChannels());
}

const read = (brand: Brand) =>
  channelProcedure(brand).query(async () => (await load()).settings.getConfig(brand));
const save = (brand: Brand) =>
  channelProcedure(brand)
    .input(configSchema)
    .mutation(async ({ input }) => (await load()).settings.save(brand, input));

/** The settings of the Feishu and Lark channels. Secrets are masked in both directions. */
export const feishuProcedures = {
  getFeishuConfig: read('feishu'),
  getLarkConfig: read('lark'),
  saveFeishuConfig: save('feishu'),
  saveLarkConfig: save('lark'),

  /** Returns the address that the user opens by scanning it as a code. */
  startFeishuRegistration: channelProcedure(brands)
    .input(registrationSchema)
    .mutation(async ({ input }) => (await load()).registration.start(input.channelId)),
  /** On "confirmed", the channel is set up and starts. */
  pollFeishuRegistration: channelProcedure(brands)
    .input(
      registrationSchema.extend({
        deviceCode: z.string().min(1),
        accessPolicy: accessPolicySchema,
      }),
    )
    .mutation(async ({ input: { channelId, deviceCode, accessPolicy } }) =>
      (await load()).registration.poll(channelId, deviceCode, accessPolicy),
    ),
};
