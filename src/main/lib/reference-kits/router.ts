import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { referenceKitLabelSchemas } from '#shared/reference-kits/records.ts';
import { removeKit } from './editing/remove-kit.ts';
import { addFromMarket } from './market/add-market-kit.ts';
import { referenceKitMarketClient as market } from './market/market-client.ts';
import { readMarketPicture } from './market/market-picture.ts';
import { settle } from './market/settle.ts';
import { getReferenceKitRepository, onReferenceKitsChanged } from './repositories.ts';
import { toMarketDetailView } from './views.ts';

const nameSchema = z.object({ name: z.string().max(500) });
const marketIdSchema = z.object({ id: z.string().min(1).max(500) });

/** The reference kits of the e-commerce edition, and their market. Failures are part of the results. */
export const referenceKitProcedures = router({
  list: identityProcedure.query(() =>
    settle(() => getReferenceKitRepository().list(), 'readFailed', 'list'),
  ),
  detail: identityProcedure
    .input(nameSchema)
    .query(({ input }) =>
      settle(() => getReferenceKitRepository().readDetail(input.name), 'readFailed', 'detail'),
    ),
  rename: identityProcedure
    .input(nameSchema.extend(referenceKitLabelSchemas))
    .mutation(({ input: { name, ...labels } }) =>
      settle(
        () => getReferenceKitRepository().renamePersonal(name, labels),
        'saveFailed',
        'rename',
      ),
    ),
  remove: identityProcedure.input(nameSchema).mutation(({ input }) =>
    settle(
      async () => {
        const repository = getReferenceKitRepository();
        await removeKit(repository, input.name);
        return repository.list();
      },
      'saveFailed',
      'remove',
    ),
  ),
  listCategories: identityProcedure.query(() =>
    settle(() => market.listCategories(), 'unavailable', 'listCategories'),
  ),
  listMarket: identityProcedure
    .input(
      z.object({
        /** The page to read, beginning with 1. */
        cursor: z.int().min(1).default(1),
        query: z.string().max(200).optional(),
        categoryCode: z.string().max(200).optional(),
      }),
    )
    .query(({ input: { cursor: page, ...search } }) =>
      settle(() => market.list({ page, ...search }), 'unavailable', 'listMarket'),
    ),
  marketDetail: identityProcedure
    .input(marketIdSchema)
    .query(({ input }) =>
      settle(
        async () => toMarketDetailView(await market.getDetail(input.id)),
        'unavailable',
        'marketDetail',
      ),
    ),
  /** Returns a picture of the market as a data address, because pages do not load files of others by themselves. */
  marketPicture: identityProcedure
    .input(z.object({ url: z.string().max(4000) }))
    .query(({ input, signal }) =>
      settle(() => readMarketPicture(input.url, signal), 'downloadFailed', 'marketPicture'),
    ),
  addFromMarket: identityProcedure
    .input(marketIdSchema)
    .mutation(({ input }) =>
      settle(
        () => addFromMarket(getReferenceKitRepository, market, input.id),
        'saveFailed',
        'addFromMarket',
      ),
    ),
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<unknown>(onReferenceKitsChanged, signal),
  ),
});
