import * as z from 'zod';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';
import { commandLineToolsChanged } from './tool-owner.ts';
import { listCommandLineTools, listToolMentions, runCommandLineToolAction } from './tools.ts';

const actionSchema = z.enum([
  'install',
  'remove',
  'update',
  'enable',
  'disable',
  'sign-in',
  'cancel-sign-in',
  'sign-out',
]);

/** Control characters would answer further questions of the tool. */
const botTextSchema = z
  .string()
  .trim()
  .regex(/^[^\p{Cc}]{1,500}$/u);

/** The command-line tools that the agent can use. */
export const cliConnectorProcedures = router({
  list: identityProcedure.query(() => listCommandLineTools()),
  /** Returns the tools that a message can mention. */
  listMentionable: identityProcedure.query(async () => {
    const available = (await listToolMentions()).filter(({ commands }) => commands.length > 0);
    return Promise.all(
      available.map(async ({ id, name, commands, listSkillNames }) => ({
        id,
        name,
        commands,
        skillNames: await listSkillNames(),
      })),
    );
  }),
  run: identityProcedure
    .input(z.object({ toolId: z.string().max(200), action: actionSchema }))
    .mutation(({ input }) => runCommandLineToolAction(input.toolId, input.action)),
  /** Adds the tool of a ZIP file on the web, and returns its name. */
  addFromAddress: identityProcedure
    .input(z.object({ address: z.string().trim().max(2000) }))
    .mutation(async ({ input }) =>
      (await import('./packages/tools.ts')).commandLineTools.add(input),
    ),
  /** Adds a tool that the connector market lists, and returns its name. */
  addFromMarket: identityProcedure
    .input(z.object({ resourceId: hubResourceIdSchema }))
    .mutation(async ({ input }) => {
      const { resourceId } = input;
      const source = await getConnectorMarkets().readCliPackage(resourceId);
      return (await import('./packages/tools.ts')).commandLineTools.add({ ...source, resourceId });
    }),
  /** Signs in to WeCom as a bot that exists already. */
  signInWithBot: identityProcedure
    .input(z.object({ botId: botTextSchema, secret: botTextSchema }))
    .mutation(async ({ input }) => (await import('./wecom/tools.ts')).signInToWecom(input)),
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(commandLineToolsChanged.on, signal),
  ),
});
