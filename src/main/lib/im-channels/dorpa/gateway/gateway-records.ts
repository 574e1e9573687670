import * as z from 'zod';

/** The gateway's answer to the binding of this computer. */
export const sessionSchema = z.object({
  sessionToken: z.string().min(1),
  /** In milliseconds. */
  expiresAt: z.number(),
  /** The shared robot, in whose name messages are sent. */
  robotCode: z.string().min(1),
});

export const tokenSchema = z.object({
  accessToken: z.string().optional(),
  /** In seconds. */
  expireIn: z.number().optional(),
  expiresIn: z.number().optional(),
});

export interface GatewaySession {
  gatewaySessionToken: string;
  expiresAt: number;
  robotCode: string;
}

export type StaffIdentityEligibility =
  | { eligible: true }
  | { eligible: false; reason: 'auth-required' | 'staff-identity-missing' };
