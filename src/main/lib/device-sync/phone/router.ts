import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { deviceIdSchema } from '#shared/device-sync/gateway-frames.ts';
import { deviceNameSchema, phoneAddressSchema } from '#shared/phone/access.ts';
import {
  changePhoneAccess,
  checkPhoneAddress,
  getRemoteAccess,
  phonePairings,
  remoteDevices,
  setRemoteAccess,
} from './phone-access.ts';

const pairingSchema = z.object({ id: z.string() });
const deviceSchema = z.object({ deviceId: deviceIdSchema });

export const phoneProcedures = router({
  getAccess: identityProcedure.query(getRemoteAccess),
  setEnabled: identityProcedure.input(z.boolean()).mutation(({ input }) => setRemoteAccess(input)),
  setAddress: identityProcedure
    .input(phoneAddressSchema)
    .mutation(({ input: address }) => changePhoneAccess({ address })),
  checkAddress: identityProcedure.query(checkPhoneAddress),

  startPairing: identityProcedure.mutation(phonePairings.start),
  getPairing: identityProcedure
    .input(pairingSchema)
    .query(({ input }) => phonePairings.get(input.id)),
  decidePairing: identityProcedure
    .input(pairingSchema.extend({ isAllowed: z.boolean() }))
    .mutation(({ input }) => phonePairings.decide(input.id, input.isAllowed)),
  cancelPairing: identityProcedure
    .input(pairingSchema)
    .mutation(({ input }) => phonePairings.cancel(input.id)),

  renameDevice: identityProcedure
    .input(deviceSchema.extend({ name: deviceNameSchema }))
    .mutation(({ input }) => remoteDevices.rename(input.deviceId, input.name)),
  removeDevice: identityProcedure
    .input(deviceSchema)
    .mutation(({ input }) => remoteDevices.remove(input.deviceId)),
});
