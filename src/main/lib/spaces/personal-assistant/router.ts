import * as z from 'zod';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import {
  assistantConnectorActionSchema,
  assistantConnectorCancellationSchema,
  assistantRequestSchema,
  profileLoadSchema,
} from '#shared/spaces/assistant-requests.ts';
import { spaceScopeSchema } from '#shared/spaces/scope.ts';
import { personalAssistantEventSchema } from '#shared/tracking-events/personal-assistant.ts';
import { getSpaceConnectors } from './space-connectors.ts';

export const personalAssistantRouter = router({
  request: identityProcedure
    .input(assistantRequestSchema)
    .mutation(({ input, signal }) => getSpaceConnectors().assistant.request(input, signal)),

  performConnectorAction: identityProcedure
    .input(assistantConnectorActionSchema)
    .mutation(({ input, ctx, signal }) =>
      getSpaceConnectors().assistantConnectors.perform(input, ctx.caller!, signal),
    ),
  cancelConnectorAuthorization: identityProcedure
    .input(assistantConnectorCancellationSchema)
    .mutation(({ input, ctx }) =>
      getSpaceConnectors().assistantConnectors.cancelAuthorization(input, ctx.caller!),
    ),

  recordProfileLoad: identityProcedure
    .input(z.object({ scope: spaceScopeSchema, ...profileLoadSchema.shape }))
    .mutation(({ input: { scope, ...report } }) =>
      getSpaceConnectors().assistant.recordPersonalAssistantProfileLoad(scope, report),
    ),
  track: identityProcedure
    .input(personalAssistantEventSchema)
    .mutation(({ input }) =>
      trackingService.trackEvent({ ...input, module: 'personal_assistant' }),
    ),
});
