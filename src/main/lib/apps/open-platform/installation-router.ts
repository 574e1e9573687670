import { TRPCError } from '@trpc/server';
import * as z from 'zod';
import { identityProcedure, router, type RpcContext } from '#main/rpc/trpc.ts';
import { openPlatformAppIdSchema } from '#shared/apps/open-platform.ts';
import { OpenPlatformHttpError } from './http-client.ts';
import { getOpenPlatform } from './open-platform.ts';
import { runForCaller, type Work } from './rpc-caller.ts';
import { getWebAppLaunches } from './web-launches.ts';

const app = z.object({ appId: openPlatformAppIdSchema });
const operation = z.object({ operationId: z.uuid() });

function runInstallation<Result>(
  context: Pick<RpcContext, 'caller'>,
  work: Work<Result>,
): Promise<Result> {
  return runForCaller(context, work, (cause) => {
    const message = cause instanceof OpenPlatformHttpError ? cause.code : 'platform_unavailable';
    return new TRPCError({ code: 'BAD_REQUEST', message, cause });
  });
}

/** Applications of the open platform, as users find, install and remove them. */
export const openPlatformAppsProcedures = router({
  detail: identityProcedure
    .input(app)
    .query(({ ctx, input }) =>
      runInstallation(ctx, (owner) => getOpenPlatform().installs.readDetail(input.appId, owner)),
    ),
  prepare: identityProcedure
    .input(app.extend({ expectedOrigin: z.url().optional() }))
    .mutation(({ ctx, input }) =>
      runInstallation(ctx, (owner) => getOpenPlatform().installs.prepare(input, owner)),
    ),
  get: identityProcedure
    .input(operation)
    .query(({ ctx, input }) =>
      runInstallation(ctx, (owner) => getOpenPlatform().installs.get(input.operationId, owner)),
    ),
  start: identityProcedure
    .input(
      operation.extend({
        confirmReplacement: z.boolean().optional(),
        confirmManifest: z.boolean().optional(),
      }),
    )
    .mutation(({ ctx, input: { operationId, confirmReplacement, confirmManifest } }) =>
      runInstallation(ctx, (owner) =>
        getOpenPlatform().installs.start(operationId, owner, confirmReplacement, confirmManifest),
      ),
    ),
  /**
   * Gives up an installation. With `withdraws`, the application loses the access to the account that it was given for it.
   * The result says whether the application is installed all the same.
   */
  cancel: identityProcedure
    .input(app.extend({ operationId: z.uuid(), withdraws: z.boolean() }))
    .mutation(({ ctx, input: { appId, operationId, withdraws } }) =>
      runInstallation(ctx, async (owner) => {
        const { installs, authorization } = getOpenPlatform();
        installs.assertOperation(operationId, appId, owner);
        const isInstalled = !(await installs.cancel(operationId, owner));
        const isOver = withdraws && !isInstalled;
        const warnings = isOver ? await authorization.revokeForUninstall(appId, owner) : [];
        return { isInstalled, warnings };
      }),
    ),
  /** Returns the web applications that the user has added. */
  listWeb: identityProcedure.query(({ ctx }) =>
    runInstallation(ctx, (owner) => getOpenPlatform().installs.capture(owner).web.list()),
  ),
  /** Call it before the application's page opens in this window, which can then ask to sign the user in. */
  launchWeb: identityProcedure
    .input(app.extend({ revision: z.uuid() }))
    .mutation(({ ctx, input }) =>
      runInstallation(ctx, async (owner) => {
        const { web, origin } = getOpenPlatform().installs.capture(owner);
        const opened = (await web.list()).find(({ revision }) => revision === input.revision);
        if (!opened || !ctx.caller) throw new OpenPlatformHttpError('installation_changed');
        getWebAppLaunches().add(ctx.caller.window.id, origin, opened);
      }),
    ),
  removeWeb: identityProcedure
    .input(app.extend({ revision: z.uuid() }))
    .mutation(({ ctx, input }) =>
      runInstallation(ctx, async (owner) => {
        const { installs, authorization } = getOpenPlatform();
        const { web, origin } = installs.capture(owner);
        await web.remove(input.appId, input.revision);
        getWebAppLaunches().forget(input.appId, origin);
        return { warnings: await authorization.revokeForUninstall(input.appId, owner) };
      }),
    ),
});
