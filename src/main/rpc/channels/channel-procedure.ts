import { TRPCError } from '@trpc/server';
import { imChannelAvailability } from '#main/lib/im-channels/framework/availability/current-availability.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { identityProcedure } from '../trpc.ts';

/**
 * A procedure for one channel. It fails with FORBIDDEN if the user cannot have the channel. With a list, the input's
 * `channelId` says which one is meant.
 */
export function channelProcedure(channelIds: string | readonly string[]) {
  return identityProcedure.use(async ({ getRawInput, next }) => {
    const input: unknown = await getRawInput();
    const named = isRecord(input) ? input.channelId : undefined;
    const channelId =
      typeof channelIds === 'string' ? channelIds : channelIds.find((id) => id === named);
    assertChannelAvailable(channelId ?? String(named));
    return next();
  });
}

/** Throws FORBIDDEN if the product does not have the platform or does not offer it to the user yet. */
export function assertChannelAvailable(channelId: string): void {
  try {
    imChannelAvailability.assertChannelOffered(channelId);
  } catch (cause) {
    throw new TRPCError({ code: 'FORBIDDEN', message: errorMessage(cause), cause });
  }
}
