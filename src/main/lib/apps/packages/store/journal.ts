import * as z from 'zod';
import { isAppId } from '#shared/apps/structure.ts';
import { installationRecordSchema, operationIdSchema } from './installation-record.ts';

const common = {
  schemaVersion: z.literal(2),
  operationId: operationIdSchema,
  appId: z.custom<string>(isAppId),
  createdAt: z.iso.datetime(),
};

const installJournalSchema = z.object({
  ...common,
  operation: z.literal('install'),
  phase: z.enum(['prepared', 'state-committed']),
  /** The installation that is replaced. */
  previousApp: installationRecordSchema.optional(),
});

const uninstallJournalSchema = z.object({
  ...common,
  operation: z.literal('uninstall'),
  phase: z.enum(['prepared', 'state-committed']),
  previousApp: installationRecordSchema,
  suppressBuiltinInstall: z.literal(true).optional(),
  /** The user has also asked to delete what the application has stored. */
  removeData: z.literal(true).optional(),
});

export const journalSchema = z.discriminatedUnion('operation', [
  installJournalSchema,
  uninstallJournalSchema,
]);

export type InstallJournal = z.infer<typeof installJournalSchema>;
export type UninstallJournal = z.infer<typeof uninstallJournalSchema>;
/** Says what a change of the store is about to do, so that an interrupted one is finished or undone. */
export type OperationJournal = z.infer<typeof journalSchema>;
