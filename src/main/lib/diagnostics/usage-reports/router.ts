import { setSetting } from '#main/lib/data/settings/settings.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { usageReportChoiceSchema } from '#shared/diagnostics/usage-reports.ts';
import { usageReportSetting } from './settings.ts';
import { readUsageReportState } from './start.ts';

/** The switch for usage reports, and the address that they go to. */
export const usageReportProcedures = router({
  get: identityProcedure.query(() => readUsageReportState()),
  set: identityProcedure.input(usageReportChoiceSchema).mutation(({ input }) => {
    setSetting(usageReportSetting, input);
    return readUsageReportState();
  }),
});
