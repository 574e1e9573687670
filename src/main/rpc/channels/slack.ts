import * as z from 'zod';
import type { SlackSetUp } from '#main/lib/im-channels/slack/set-up/slack-set-up.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('slack');
const settingsSchema = z.object({
  enabled: z.boolean(),
  accessPolicy: z.enum(['open', 'pairing']).optional(),
  botToken: z.string().optional(),
  appToken: z.string().optional(),
});

let setUp: Promise<SlackSetUp> | undefined;
/** The code of the channels loads with the first call. */
const getSetUp = () => (setUp ??= loadSetUp());

async function loadSetUp(): Promise<SlackSetUp> {
  const [{ getImChannels }, { loadToken, saveToken }, { SlackSetUp }] = await Promise.all([
    import('#main/lib/im-channels/im-channels.ts'),
    import('#main/lib/im-channels/credentials/channel-credentials.ts'),
    import('#main/lib/im-channels/slack/set-up/slack-set-up.ts'),
  ]);
  return new SlackSetUp({
    channels: getImChannels().channelManager,
    tokens: { load: loadToken, save: saveToken },
    fetch: (...request) => fetch(...request),
    log: createCategoryLogger('IM'),
  });
}

/** The set-up of Slack. The tokens never reach the pages. */
export const slackProcedures = {
  /** Returns the manifest of the app that the user creates in the workspace, and the page that creates it. */
  getSlackAppManifest: procedure.query(async () => {
    const { createSlackAppManifest } =
      await import('#main/lib/im-channels/slack/set-up/app-manifest.ts');
    return createSlackAppManifest();
  }),
  getSlackConfig: procedure.query(async () => (await getSetUp()).read()),
  saveSlackConfig: procedure
    .input(settingsSchema)
    .mutation(async ({ input }) => (await getSetUp()).save(input)),
};
