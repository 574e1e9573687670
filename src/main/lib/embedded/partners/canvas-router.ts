import * as z from 'zod';
import { identityProcedure, publicProcedure, router, type RpcContext } from '#main/rpc/trpc.ts';
import type { Sender } from '#platform/shell/api.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type CanvasGuestEvent,
  canvasPlacementSchema,
  canvasPresentationSchema,
} from '#shared/partners/canvas.ts';
import { getCanvasGuests } from './start.ts';

const guest = z.object({ id: z.string().min(1) });
const epoch = z.int().min(1);

/** The partner's canvas in the page that calls. */
export default router({
  prepareGuest: identityProcedure
    .input(z.object({ presentation: canvasPresentationSchema }))
    .mutation(({ ctx, input }) =>
      getCanvasGuests().prepareGuest(callerOf(ctx), input.presentation),
    ),
  configureGuest: identityProcedure
    .input(guest.extend({ presentation: canvasPresentationSchema }))
    .mutation(({ ctx, input: { id, presentation } }) =>
      getCanvasGuests().configureGuest(ownerOf(ctx, id), presentation),
    ),
  presentGuest: identityProcedure
    .input(guest.extend({ placement: canvasPlacementSchema }))
    .mutation(({ ctx, input: { id, placement } }) =>
      getCanvasGuests().presentGuest(ownerOf(ctx, id), placement),
    ),
  /** Returns null if the guest cannot be seen, or a newer picture was asked for. */
  captureGuest: identityProcedure
    .input(guest.extend({ epoch }))
    .mutation(({ ctx, input }) =>
      getCanvasGuests().captureGuest(ownerOf(ctx, input.id), input.epoch),
    ),
  freezeGuest: identityProcedure
    .input(guest.extend({ epoch, snapshotId: z.string() }))
    .mutation(({ ctx, input }) => getCanvasGuests().freezeGuest(ownerOf(ctx, input.id), input)),
  restoreGuest: identityProcedure
    .input(guest.extend({ epoch }))
    .mutation(({ ctx, input }) =>
      getCanvasGuests().restoreGuest(ownerOf(ctx, input.id), input.epoch),
    ),
  onGuestEvent: identityProcedure.input(guest).subscription(({ ctx, input, signal }) => {
    const owner = ownerOf(ctx, input.id);
    return eventStream<CanvasGuestEvent>(
      (listener) => getCanvasGuests().follow(owner, listener),
      signal,
    );
  }),
  /** It is no identity's own procedure, so that a page can release a guest after its identity has left. */
  releaseGuest: publicProcedure
    .input(guest)
    .mutation(({ input }) => getCanvasGuests().release(input.id)),
});

function callerOf({ caller }: RpcContext): Sender {
  if (!caller) throw new CodedError('FLICKO_GUEST_RELEASED');
  return caller;
}

function ownerOf(context: RpcContext, id: string) {
  return { id, owner: callerOf(context).page };
}
