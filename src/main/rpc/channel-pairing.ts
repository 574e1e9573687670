import * as z from 'zod';
import {
  channelSchema,
  ownAccountSchema,
  type PairingEntry,
  type PairingRequestEntry,
  pairingDecisionSchema,
  pairingSchema,
} from '#shared/im-channels/pairing.ts';
import { identityProcedure, router } from './trpc.ts';

const selectionSchema = z.object({ channelId: z.string().optional() });

const loadInbound = async () =>
  (await import('#main/lib/im-channels/im-channels.ts')).getImChannels().inbound;

/** Procedures that decide who may write to the agent through the chat platforms. */
export const channelPairingRouter = router({
  /** Lists the senders and groups that wait for permission, newest first. */
  listPendingRequests: identityProcedure
    .input(selectionSchema)
    .query(async ({ input }): Promise<PairingRequestEntry[]> => {
      const { pairingManager } = await loadInbound();
      return pairingManager
        .listIdentityPendingRequests(input.channelId)
        .map((request) => ({ ...request, requestTimestamp: request.timestamp }));
    }),
  /** Lists who may write to the agent: those whom the user has approved, and the latest others on open channels. */
  listPairings: identityProcedure
    .input(selectionSchema)
    .query(async ({ input }): Promise<PairingEntry[]> =>
      (await loadInbound()).listPeople(input.channelId),
    ),
  /** Marks an account as the user's own, or no longer. Its messages then have the rights of the user. */
  setOwnAccount: identityProcedure
    .input(ownAccountSchema)
    .mutation(async ({ input: { channelId, bindingKey, isOwn } }) =>
      (await loadInbound()).setOwnAccount(channelId, bindingKey, isOwn),
    ),
  /** Pairs who has asked. The messages that have waited are then answered. */
  approve: identityProcedure
    .input(pairingDecisionSchema)
    .mutation(async ({ input: { channelId, bindingKey, ...seen } }) =>
      (await loadInbound()).approvePendingRequest(channelId, bindingKey, seen),
    ),
  ignore: identityProcedure
    .input(pairingDecisionSchema)
    .mutation(async ({ input: { channelId, bindingKey, ...seen } }) =>
      (await loadInbound()).pairingManager.ignore(channelId, bindingKey, seen),
    ),
  /** Returns a code by which somebody can pair themselves. */
  generateCode: identityProcedure
    .input(channelSchema)
    .mutation(async ({ input }) =>
      (await loadInbound()).pairingManager.generateCode(input.channelId),
    ),
  unpair: identityProcedure
    .input(pairingSchema)
    .mutation(async ({ input }) => (await loadInbound()).pairingRemoval.unpair(input.pairingId)),
});
