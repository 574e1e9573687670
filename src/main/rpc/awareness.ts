import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { clearMemory } from '#main/lib/memory/awareness-files/clear-memory.ts';
import {
  deleteDailyEntry,
  listDailyEntries,
  updateDailyEntry,
} from '#main/lib/memory/awareness-files/daily-entries.ts';
import {
  addMemoryEntry,
  deleteMemoryEntry,
  listMemoryEntries,
  updateMemoryEntry,
} from '#main/lib/memory/awareness-files/entry-list.ts';
import {
  listMemoryDocuments,
  readMemoryDocument,
  saveMemoryDocument,
} from '#main/lib/memory/awareness-files/memory-documents.ts';
import { exportAwarenessArchive } from '#main/lib/memory/export/export-archive.ts';
import { getMemoryChart, getNudgeLogs, getNudgeStats } from '#main/lib/memory/nudges/nudge-log.ts';
import { importanceSchema, memoryTargetSchema } from '#shared/memory/memory-records.ts';
import { awarenessCloudProcedures } from './awareness-cloud.ts';
import { awarenessSuggestionProcedures } from './awareness-suggestions.ts';
import { identityProcedure, router } from './trpc.ts';

const entrySchema = z.object({ target: memoryTargetSchema, text: z.string() });
const dailyEntrySchema = z.object({
  date: z.iso.date(),
  chatId: z.string().nullable(),
  text: z.string(),
});
const maxPageSize = 100;

export const awarenessProcedures = router({
  ...awarenessCloudProcedures,
  ...awarenessSuggestionProcedures,

  listEntries: identityProcedure.query(listMemoryEntries),
  addEntry: identityProcedure
    .input(entrySchema.extend({ importance: importanceSchema.optional() }))
    .mutation(({ input }) => addMemoryEntry(input)),
  updateEntry: identityProcedure
    .input(entrySchema.extend({ newText: z.string(), importance: importanceSchema.optional() }))
    .mutation(({ input }) => updateMemoryEntry(input)),
  deleteEntry: identityProcedure
    .input(entrySchema)
    .mutation(({ input }) => deleteMemoryEntry(input.target, input.text)),

  listDailyEntries: identityProcedure
    .input(z.object({ query: z.string().max(500).default(''), limit: z.int().min(1).max(5000) }))
    .query(({ input }) => listDailyEntries(input)),
  updateDailyEntry: identityProcedure
    .input(dailyEntrySchema.extend({ newText: z.string() }))
    .mutation(({ input: { newText, ...entry } }) => updateDailyEntry(entry, newText)),
  deleteDailyEntry: identityProcedure
    .input(dailyEntrySchema)
    .mutation(({ input }) => deleteDailyEntry(input)),
  /** Deletes everything that was remembered. The persona and the instructions stay. */
  deleteEverything: identityProcedure.mutation(clearMemory),

  listFiles: identityProcedure.query(listMemoryDocuments),
  readFile: identityProcedure
    .input(z.object({ name: z.string() }))
    .query(({ input }) => readMemoryDocument(input.name)),
  saveFile: identityProcedure
    .input(z.object({ name: z.string(), content: z.string(), revision: z.string() }))
    .mutation(({ input }) => saveMemoryDocument(input)),
  /** Returns null if the user cancels. */
  exportArchive: identityProcedure.mutation(async ({ ctx: { scope, caller } }) => {
    const savePath = await getShell().dialogs.save(caller?.window ?? null, {
      name: 'memory.zip',
      title: t('desktop.saveAs'),
      filters: [{ name: 'ZIP', extensions: ['zip'] }],
    });
    return savePath === null ? null : exportAwarenessArchive({ confirmedScope: scope, savePath });
  }),

  getNudgeLogs: identityProcedure
    .input(
      z
        .object({
          limit: z.int().min(1).max(maxPageSize).default(10),
          offset: z.int().min(0).default(0),
          excludeInactive: z.boolean().default(true),
        })
        .prefault({}),
    )
    .query(({ input }) => getNudgeLogs(input)),
  getNudgeStats: identityProcedure.query(getNudgeStats),
  getMemoryChart: identityProcedure
    .input(z.object({ days: z.int().min(1).max(366).default(30) }).prefault({}))
    .query(({ input }) => getMemoryChart(input.days)),
});
