import * as z from 'zod';
import type { TeamsSetUp } from '#main/lib/im-channels/msteams/set-up/teams-set-up.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('msteams');
const settingsSchema = z.object({
  enabled: z.boolean(),
  appId: z.string().trim().min(1),
  credentialTenantId: z.string().trim().min(1),
  appPassword: z.string().optional(),
  keepExistingPassword: z.boolean().optional(),
  gatewayUrl: z.string().optional(),
  autoApproveGroupAdmission: z.boolean().default(false),
  acceptedGateway: z.string().optional(),
});

let setUp: Promise<TeamsSetUp> | undefined;
/** The code of the channels loads with the first call. */
const getSetUp = () => (setUp ??= loadSetUp());

async function loadSetUp(): Promise<TeamsSetUp> {
  const [channels, credentials, { getDovriAuthToken }, { getMachineId }, { TeamsSetUp }] =
    await Promise.all([
      import('#main/lib/im-channels/im-channels.ts'),
      import('#main/lib/im-channels/credentials/channel-credentials.ts'),
      import('#main/lib/im-channels/msteams/gateway/account-token.ts'),
      import('#main/lib/observability/machine-id.ts'),
      import('#main/lib/im-channels/msteams/set-up/teams-set-up.ts'),
    ]);
  return new TeamsSetUp({
    channels: channels.getImChannels().channelManager,
    password: { load: credentials.loadTeamsBotPassword, save: credentials.saveTeamsBotPassword },
    getAccountToken: getDovriAuthToken,
    getInstanceId: getMachineId,
    fetch: (...request) => fetch(...request),
    log: createCategoryLogger('IM'),
  });
}

/** The set-up of Microsoft Teams. The bot's password never reaches the pages. */
export const msteamsProcedures = {
  /** Returns the address that the user enters at Microsoft, for the deployment's gateway or a typed one. */
  getMSTeamsSetUp: procedure
    .input(z.object({ gatewayUrl: z.string().optional() }).default({}))
    .query(async ({ input }) => (await getSetUp()).describe(input.gatewayUrl)),
  getMSTeamsConfig: procedure.query(async () => (await getSetUp()).read()),
  saveMSTeamsConfig: procedure
    .input(settingsSchema)
    .mutation(async ({ input }) => (await getSetUp()).save(input)),
};
