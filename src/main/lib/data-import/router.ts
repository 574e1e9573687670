import * as z from 'zod';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { importRequestSchema, type ImportSource } from '#shared/data-import/import-page.ts';
import { OLD_ACCOUNT_SOURCE } from '#shared/data-import/old-account.ts';
import { type AvailableSource, findAvailableSources } from './available-sources.ts';
import { getDataImports } from './data-imports.ts';
import { readImportPreview } from './import-preview.ts';
import { createOldAccountStrategy } from './old-account/old-account-strategy.ts';
import { getOldAccounts } from './old-account/old-accounts.ts';

/** Imports data of other products into the identity of the page that asks. */
export const migrationProcedures = router({
  listSources: identityProcedure.query(async (): Promise<ImportSource[]> => {
    const sources = await findSources();
    return sources.map(({ id, strategy: { name } }) => ({ id, name }));
  }),
  getPreview: identityProcedure
    .input(z.object({ source: z.string() }))
    .query(async ({ input, signal = new AbortController().signal }) =>
      readImportPreview(await requireSource(input.source), signal),
    ),
  startDataImport: identityProcedure.input(importRequestSchema).mutation(async ({ input }) => {
    getDataImports().start(await requireSource(input.source), input);
  }),
  /** Yields the import that runs or has ended, and again after each change. */
  onDataImportProgress: identityProcedure.subscription(async function* ({ signal }) {
    yield* getDataImports().watch(signal);
  }),
  controlDataImport: identityProcedure
    .input(z.enum(['pause', 'resume', 'cancel', 'close']))
    .mutation(({ input }) => getDataImports().control(input)),
  getOldAccountOffer: identityProcedure.query(() => getOldAccounts().getOffer()),
  /** The window learns the outcome of a sign-in from an event. */
  controlOldAccountSignIn: identityProcedure
    .input(z.enum(['start', 'cancel']))
    .mutation(({ input, ctx: { caller } }) => {
      if (input === 'cancel') getOldAccounts().forget();
      else if (caller) void getOldAccounts().signIn(caller.window);
    }),
});

/** Returns the products on this computer, and the old account that the user has signed in with. */
async function findSources(): Promise<AvailableSource[]> {
  const sources = await findAvailableSources();
  const { verified } = getOldAccounts();
  if (!verified) return sources;
  return [...sources, { id: OLD_ACCOUNT_SOURCE, strategy: createOldAccountStrategy(verified) }];
}

async function requireSource(id: string): Promise<AvailableSource> {
  const sources = await findSources();
  const source = sources.find((each) => each.id === id);
  if (!source) throw new DataImportDomainError({ code: 'UNSUPPORTED_CAPABILITY' });
  return source;
}
