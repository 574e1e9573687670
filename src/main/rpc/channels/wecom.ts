import * as z from 'zod';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('wecom-bot');

const settingsSchema = z.object({
  enabled: z.boolean(),
  botId: z.string().trim().min(1),
  secret: z.string().trim().min(1),
  wsUrl: z.string().trim().min(1).optional(),
});

async function loadSettings() {
  const [{ getImChannels }, { WecomBotSettings }, { createWecomBotCreation }, mcp] =
    await Promise.all([
      import('#main/lib/im-channels/im-channels.ts'),
      import('#main/lib/im-channels/wecom/bot/bot-settings.ts'),
      import('#main/lib/app-connectors/self-control/families/channels/wecom-bot-service.ts'),
      import('#main/lib/im-channels/wecom/mcp/wecom-mcp.ts'),
    ]);
  const { channelManager: configs, registrations } = getImChannels();
  const { refreshWecomMcpProvider } = mcp;
  const bots = createWecomBotCreation();
  return new WecomBotSettings({ configs, registrations, bots, refreshWecomMcpProvider });
}

/** Procedures for the WeCom bot. Its secret is masked in both directions. */
export const wecomProcedures = {
  getWecomBotConfig: procedure.query(async () => (await loadSettings()).read()),
  saveWecomBotConfig: procedure
    .input(settingsSchema)
    .mutation(async ({ input }) => (await loadSettings()).save(input)),
  /** Returns the address at which an administrator creates the bot, to be shown as a QR code. */
  startWecomBotQr: procedure.mutation(async () => (await loadSettings()).startCreation()),
  pollWecomBotQr: procedure
    .input(z.object({ scode: z.string().min(1) }))
    .mutation(async ({ input }) => (await loadSettings()).pollCreation(input.scode)),
};
