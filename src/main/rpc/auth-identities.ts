import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { withAccessToken } from '#main/auth/api/open-api.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { requestedIdentitySchema } from '#shared/account/identity-switch.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { identityProcedure, publicProcedure } from './trpc.ts';

/** The procedures of the `auth` router for choosing an identity and being admitted to an organisation. */
export const identityProcedures = {
  listIdentities: identityProcedure.query(async () => {
    const identities = await getAuthManagerV2().listIdentities();
    return identities
      .filter(({ target, memberStatus }) => target === 'c' || memberStatus === 'active')
      .map(({ target, userId, orgId, teamId, orgName }) => ({
        identity: { target, userId, orgId, teamId },
        orgName,
      }));
  }),

  getIdentitySwitchTaskImpact: identityProcedure.query(({ ctx }) =>
    identitySwitchTasks.getIdentitySwitchTaskImpact(ctx.scope),
  ),

  stopIdentitySwitchTasks: identityProcedure.mutation(({ ctx }) =>
    identitySwitchTasks.stopIdentitySwitchTasks(ctx.scope),
  ),

  /** Throws `IDENTITY_SWITCH_TASKS_RUNNING` until the running tasks have been stopped. */
  switchIdentity: publicProcedure
    .input(requestedIdentitySchema)
    .mutation(async ({ ctx, input }) => {
      const scope = captureLocalIdentityScope(ctx.expectedScope);
      const { runningTasks } = await identitySwitchTasks.getIdentitySwitchTaskImpact(scope);
      if (runningTasks > 0) throw new CodedError('IDENTITY_SWITCH_TASKS_RUNNING');
      return getAuthManagerV2().switchIdentity(input);
    }),

  /** Asks the organisation for a seat. The member has no identity scope until it is granted. */
  requestSeat: publicProcedure.mutation(async () => {
    const { requests } = getAccountServices();
    const { admissionTokens } = getAuthManagerV2();
    try {
      const seat = await withAccessToken(admissionTokens, (token) =>
        requests.requestBizSeat(token),
      );
      trackingService.track({ event_type: AUTH_EVENTS.SEAT_REQUEST, status: seat.status });
      return seat;
    } catch (error) {
      const failure = { event_type: AUTH_EVENTS.SEAT_REQUEST_FAILED, error_code: errorCode(error) };
      trackingService.track(failure);
      throw error;
    }
  }),

  getTrustedDeviceStatus: identityProcedure.query(() => getAccountServices().trustedDevice.status),

  /** Returns false if the organisation could not be asked. */
  checkTrustedDevice: identityProcedure.mutation(() =>
    getAccountServices().trustedDevice.checkAccess(),
  ),

  requestTrustedDevice: identityProcedure.mutation(() =>
    getAccountServices().trustedDevice.submitRequest(),
  ),
};
