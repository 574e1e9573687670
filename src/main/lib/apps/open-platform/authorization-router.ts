import { TRPCError } from '@trpc/server';
import * as z from 'zod';
import { identityProcedure, router, type RpcContext } from '#main/rpc/trpc.ts';
import { openPlatformAppIdSchema } from '#shared/apps/open-platform.ts';
import {
  AuthorizationDiagnosticError,
  localAuthorizationDiagnostic,
} from '#shared/rpc/authorization-diagnostic.ts';
import { appAuthorizationError } from './authorization-workflow.ts';
import { getOpenPlatform } from './open-platform.ts';
import { runForCaller, type Work } from './rpc-caller.ts';

const operation = z.object({ operationId: z.uuid() });

function runAuthorization<Result>(
  context: Pick<RpcContext, 'caller'>,
  work: Work<Result>,
  stage = 'authorization-query',
): Promise<Result> {
  return runForCaller(context, work, (error) => {
    const message = appAuthorizationError(error);
    const diagnostic = localAuthorizationDiagnostic(error, stage);
    const cause = new AuthorizationDiagnosticError(diagnostic, message);
    return new TRPCError({ code: 'BAD_REQUEST', message, cause });
  });
}

/** What applications of the open platform may do for the user. */
export const appAuthorizationProcedures = router({
  begin: identityProcedure
    .input(
      z.object({
        appId: openPlatformAppIdSchema,
        installId: z.uuid().optional(),
        action: z.enum(['approve', 'revoke']),
      }),
    )
    .mutation(({ ctx, input }) =>
      runAuthorization(ctx, (owner) => getOpenPlatform().authorization.begin(input, owner)),
    ),
  get: identityProcedure
    .input(operation)
    .query(({ ctx, input }) =>
      runAuthorization(ctx, (owner) =>
        getOpenPlatform().authorization.get(input.operationId, owner),
      ),
    ),
  approve: identityProcedure
    .input(operation.extend({ emptyScopesOnly: z.boolean().optional() }))
    .mutation(({ ctx, input: { operationId, emptyScopesOnly } }) =>
      runAuthorization(
        ctx,
        (owner) =>
          getOpenPlatform().authorization.submit(operationId, 'approve', owner, emptyScopesOnly),
        'approve',
      ),
    ),
  revoke: identityProcedure
    .input(operation)
    .mutation(({ ctx, input }) =>
      runAuthorization(
        ctx,
        (owner) => getOpenPlatform().authorization.submit(input.operationId, 'revoke', owner),
        'revoke',
      ),
    ),
  retry: identityProcedure
    .input(operation)
    .mutation(({ ctx, input }) =>
      runAuthorization(ctx, (owner) =>
        getOpenPlatform().authorization.retry(input.operationId, owner),
      ),
    ),
});
