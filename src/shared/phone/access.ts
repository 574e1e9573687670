import * as z from 'zod';
import { deviceViewSchema } from '#shared/device-sync/gateway-frames.ts';

/** Where the application controls which phones have access. */
export const PHONE_SERVICE_PATH = '/phone/v1';

/** The https origin under which phones reach this computer's page. */
export const phoneAddressSchema = z
  .url({ protocol: /^https$/ })
  .refine((address) => {
    const { origin, href } = new URL(address);
    return href === `${origin}/`;
  })
  .transform((address) => new URL(address).origin);

export const phoneAccessSchema = z.object({
  /** Whether phones of this identity are admitted. */
  isOpen: z.boolean(),
  /** Null until the user has named it. */
  address: z.string().nullable(),
  /** Where the address has to lead. Null while no identity admits phones. */
  localAddress: z.string().nullable(),
  devices: z.array(deviceViewSchema),
});
export type PhoneAccess = z.infer<typeof phoneAccessSchema>;

export const changePhoneAccessSchema = z.object({
  isOpen: z.boolean().optional(),
  address: phoneAddressSchema.optional(),
});

/**
 * Where the address for phones leads.
 * - `elsewhere`: something else than this computer's page answers.
 * - `unknown`: there is no such name.
 * - `untrusted`: its certificate is not valid.
 * - `silent`: nothing answers.
 */
export const phoneAddressStateSchema = z.enum([
  'here',
  'elsewhere',
  'unknown',
  'untrusted',
  'silent',
]);
export type PhoneAddressState = z.infer<typeof phoneAddressStateSchema>;

export const phonePairingSchema = z.object({
  id: z.string(),
  /** What the phone opens. It works once. */
  link: z.string(),
  /**
   * - `waiting`: nobody has opened the link yet.
   * - `asking`: a phone has, and the user has to decide about it.
   */
  state: z.enum(['waiting', 'asking', 'allowed', 'refused', 'expired']),
  phoneName: z.string().optional(),
  /** The phone shows the same. Somebody else may have opened the link first. */
  digits: z.string().optional(),
});
export type PhonePairing = z.infer<typeof phonePairingSchema>;

export const deviceNameSchema = z.string().trim().min(1).max(64);
