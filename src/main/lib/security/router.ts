import * as z from 'zod';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { recordQuerySchema, securitySettingsSchema } from '#shared/security/security-center.ts';
import { securityScreenEventSchema } from '#shared/tracking-events/security.ts';
import { getSecurityCenterOverview } from './records/overview.ts';
import {
  listSecurityApprovalRecords,
  listSecurityProtectionRecords,
} from './records/security-records.ts';
import { isSecurityCenterEnabled } from './security-gate.ts';
import {
  getSecurityCenterSettings,
  listManagedSettings,
  updateSecurityCenterSettings,
} from './security-settings.ts';
import { getSensitiveMessageDisplay } from './vault/protected-history.ts';

const onRecords = identityProcedure.input(recordQuerySchema);

export const securityProcedures = router({
  getSettings: identityProcedure.query(() => ({
    ...getSecurityCenterSettings(),
    isCenterEnabled: isSecurityCenterEnabled(),
    managed: listManagedSettings(),
  })),
  /** Throws `SECURITY_SETTING_MANAGED`, and changes nothing, if the organisation has fixed one of the fields. */
  updateSettings: identityProcedure
    .input(securitySettingsSchema.partial())
    .mutation(({ input }) => updateSecurityCenterSettings(input)),
  getOverview: identityProcedure.query(() => getSecurityCenterOverview()),
  listApprovals: onRecords.query(({ input }) => listSecurityApprovalRecords(input)),
  listProtections: onRecords.query(({ input }) => listSecurityProtectionRecords(input)),
  /** Returns a message's parts with the user's own secrets in them, or null. */
  getMessageDisplay: identityProcedure
    .input(z.object({ subChatId: z.string(), messageId: z.string() }))
    .query(({ ctx, input }) =>
      getSensitiveMessageDisplay(input.subChatId, input.messageId, ctx.caller),
    ),
  track: identityProcedure
    .input(securityScreenEventSchema)
    .mutation(({ input }) => trackingService.track(input)),
});
