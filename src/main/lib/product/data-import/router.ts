import * as z from 'zod';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { importRequestSchema, type ImportSource } from '#shared/data-import/import-page.ts';
import { type AvailableSource, findAvailableSources } from './available-sources.ts';
import { getDataImports } from './data-imports.ts';
import { readImportPreview } from './import-preview.ts';

/** Imports data of other products into the identity of the page that asks. */
export const migrationProcedures = router({
  listSources: identityProcedure.query(async (): Promise<ImportSource[]> => {
    const sources = await findAvailableSources();
    return sources.map(({ entry: { id }, strategy: { name } }) => ({ id, name }));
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
});

async function requireSource(id: string): Promise<AvailableSource> {
  const sources = await findAvailableSources();
  const source = sources.find(({ entry }) => entry.id === id);
  if (!source) throw new DataImportDomainError({ code: 'UNSUPPORTED_CAPABILITY' });
  return source;
}
