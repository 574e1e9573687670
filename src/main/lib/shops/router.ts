import { identityProcedure, router } from '#main/rpc/trpc.ts';
import {
  evidencePickSchema,
  evidencePreviewSchema,
  shopUpdateSchema,
} from '#shared/shops/update-schema.ts';
import { MerchantError } from './errors.ts';
import { describeCaller, readShops, update } from './merchants.ts';
import { getMerchantOffer } from './offer.ts';

/** Refuses pages that are still open after the user has left the e-commerce edition. */
const merchantProcedure = identityProcedure.use(({ ctx, next }) => {
  if (!getMerchantOffer()) throw new MerchantError('unavailable');
  return next({ ctx: { merchant: describeCaller(ctx.scope) } });
});

export const shopProcedures = router({
  get: merchantProcedure.query(({ ctx }) => readShops(ctx.merchant)),

  update: merchantProcedure
    .input(shopUpdateSchema)
    .mutation(({ ctx, input }) => update(input, ctx.merchant)),

  getEvidencePreview: merchantProcedure
    .input(evidencePreviewSchema)
    .query(({ ctx, input }) => update(input, ctx.merchant)),

  /** Lets the user pick a picture in the desktop's dialog, and uploads it. */
  pickEvidence: merchantProcedure
    .input(evidencePickSchema)
    .mutation(({ ctx, input }) => update(input, ctx.merchant)),
});
