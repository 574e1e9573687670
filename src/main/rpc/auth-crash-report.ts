import {
  crashReportChoiceSchema,
  crashReportSubmissionSchema,
} from '#shared/diagnostics/crash-report.ts';
import { publicProcedure } from './trpc.ts';

const loadReports = async () =>
  (await import('#main/lib/diagnostics/health/crash-reports.ts')).getCrashReports();

/** The procedures of the `auth` router that offer a report after a crash, also before the sign-in. */
export const crashReportProcedures = {
  /** Returns null if there is nothing to report, or if the user has already decided. */
  crashReportOffer: publicProcedure.query(async () => (await loadReports()).getOffer()),

  /** Collects the diagnostic package of the report, for the user to read. */
  crashReportPackageCreate: publicProcedure
    .input(crashReportChoiceSchema)
    .mutation(async ({ input }) => (await loadReports()).createPackage(input.withMemoryDump)),

  crashReportSend: publicProcedure
    .input(crashReportSubmissionSchema)
    .mutation(async ({ input }) => (await loadReports()).send(input)),

  crashReportDismiss: publicProcedure.mutation(async () => (await loadReports()).dismiss()),
};
