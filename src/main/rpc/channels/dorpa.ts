import * as z from 'zod';
import type { StaffRobotEligibility } from '#shared/im-channels/staff-robot.ts';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('dorpa');

/** The code of the channels loads with the first call. */
const load = async () => {
  const [{ getImChannels }, gateways] = await Promise.all([
    import('#main/lib/im-channels/im-channels.ts'),
    import('#main/lib/im-channels/dorpa/gateway/current-gateway.ts'),
  ]);
  return { ...gateways, channelManager: getImChannels().channelManager };
};

/** Procedures for the robot that employees of the maker's organisation share. */
export const dorpaProcedures = {
  getDorpaConfig: procedure.query(async () => {
    const config = (await load()).channelManager.getConfig('dorpa');
    return config ? { enabled: config.enabled === true } : null;
  }),
  /** Switching the robot off also removes this computer from its gateway. */
  saveDorpaConfig: procedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(async ({ input: { enabled } }): Promise<{ success: true }> => {
      const { channelManager, getDorpaGateway } = await load();
      await channelManager.saveConfig('dorpa', { enabled });
      if (!enabled) await getDorpaGateway().unbindFromGateway();
      return { success: true };
    }),
  checkDorpaEligibility: procedure.query(async (): Promise<StaffRobotEligibility> => {
    const gateway = (await load()).getDorpaGateway();
    if (!gateway.isAvailable) return { eligible: false, reason: 'service-unavailable' };
    return gateway.checkStaffIdentityEligibility();
  }),
};
