import * as z from 'zod';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type LocalInferenceSetup,
  setupControlActions,
} from '#shared/local-inference/setup-state.ts';
import {
  LOCAL_INFERENCE_DIALOG_EVENTS,
  localInferenceDialogEventSchema,
} from '#shared/tracking-events/local-inference.ts';
import { getLocalInferenceProduct } from './exposure/start.ts';
import type { LocalInferenceProduct } from './workflow/types.ts';

export const localInferenceProcedures = router({
  getDebugSettings: identityProcedure.query(async () => ({
    available: (await getLocalInferenceProduct()) !== undefined,
  })),

  /** Emits the state of the set-up, and again after each change. */
  watch: identityProcedure.subscription(async function* ({ signal }) {
    const product = await requireProduct();
    const changes = eventStream<LocalInferenceSetup>(product.onSetupChanged, signal);
    yield product.getSetup();
    yield* changes;
  }),
  setModelSource: identityProcedure
    .input(z.object({ address: z.string().trim().min(1).max(2048) }))
    .mutation(async ({ input }) => (await requireProduct()).setModelSource(input.address)),
  run: identityProcedure.mutation(async () => (await requireProduct()).run()),
  cancel: identityProcedure.mutation(async () => (await requireProduct()).cancel()),
  control: identityProcedure
    .input(z.object({ action: z.enum(setupControlActions) }))
    .mutation(async ({ input }) => (await requireProduct()).control(input.action)),

  track: identityProcedure.input(localInferenceDialogEventSchema).mutation(async ({ input }) => {
    const event = { ...input, tracking_kind: 'ui' };
    const isOutcome = input.event_type === LOCAL_INFERENCE_DIALOG_EVENTS.OUTCOME;
    if (isOutcome) await trackingService.trackImmediate(event);
    else trackingService.track(event);
  }),
});

async function requireProduct(): Promise<LocalInferenceProduct> {
  const product = await getLocalInferenceProduct();
  if (!product) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
  return product;
}
